package com.vexa.fs.jni;

// Accesses files like a Java client: through pages of native memory. For one thread.
class Files {
  static final int PAGE = 8192;
  static final int EOF = -1, FAILED = Integer.MAX_VALUE;
  static final int CHUNK_SIZE = 128;  // a bit in masks of attributes

  final VexaClient natives = new VexaClient();
  final long client;
  final Object user;
  final ErrorValue error = new ErrorValue();
  private final Page[] pages;

  Files(long client, Object user, int numPages) {
    this.client = client;
    this.user = user;
    pages = new Page[numPages];
    for (int i = 0; i < numPages; i++) {
      pages[i] = new Page();
      pages[i].allocateByteBuf(PAGE, false, false);
      if (pages[i].bbuf == null) throw new OutOfMemoryError("no page");
    }
  }

  void close() {
    for (Page page : pages) page.releaseMemory(page.bbuf, false, false);
  }

  // Writes `data` from `from` on to the same offset of the file. Returns 0 or the error.
  int write(long file, byte[] data, int from, boolean flush) {
    int at = from;
    do {
      int count = 0;
      for (; count < pages.length && at < data.length; count++) {
        Page page = pages[count];
        page.pageId = at / PAGE;
        page.validStart = at % PAGE;
        page.validLen = Math.min(PAGE - page.validStart, data.length - at);
        page.bbuf.clear().position(page.validStart);
        page.bbuf.put(data, at, page.validLen);
        at += page.validLen;
      }
      Page[] full = java.util.Arrays.copyOf(pages, count);
      int err = natives.writeRPC(client, file, full, 0, flush && at == data.length, user);
      if (err != 0) return err;
    } while (at < data.length);
    return 0;
  }

  // Reads the whole file; null after a failure.
  byte[] read(long file) {
    java.io.ByteArrayOutputStream data = new java.io.ByteArrayOutputStream();
    for (int result = 0; result >= 0;) {
      for (int i = 0; i < pages.length; i++) {
        pages[i].pageId = data.size() / PAGE + i;
        pages[i].validStart = 0;
        pages[i].validLen = PAGE;
      }
      result = natives.readRPC(
          client, file, pages, Long.MAX_VALUE, null, null, null, null, null, error, null, user);
      if (result == FAILED) return null;
      int bytes = result < 0 ? ~result : result;
      byte[] part = new byte[PAGE];
      for (int i = 0; bytes > 0; i++, bytes -= PAGE) {
        int count = Math.min(bytes, PAGE);
        pages[i].bbuf.clear();
        pages[i].bbuf.get(part, 0, count);
        data.write(part, 0, count);
      }
    }
    return data.toByteArray();
  }

  // Operations by path. Each returns the error, or 0.
  int err() {
    int err = error.error;
    error.error = 0;
    return err;
  }

  long create(String path, boolean append, boolean overwrite) {
    error.error = 0;
    return natives.create(client, path, CHUNK_SIZE, 0600, true, append, overwrite, (short) 3,
        4 * 65536, true, error, user);
  }

  InodeAttributes open(String path) {
    error.error = 0;
    return natives.open(client, path, 0, error, user);
  }

  JNIFileStatus status(String path) {
    error.error = 0;
    return natives.getattr(client, path, false, null, error, user);
  }

  int mkdirs(String path) {
    error.error = 0;
    return natives.mkdirs(client, path, 0, 0700, true, 0, error, false, true, user);
  }
}
