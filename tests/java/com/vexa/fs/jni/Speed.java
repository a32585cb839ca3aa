package com.vexa.fs.jni;

// The operations that benchmarks measure. They throw when something fails.
class Speed {
  static final VexaClient natives = new VexaClient();
  static Files files;
  static Page[] pages;

  static void open() {
    files = new Files(FileCalls.open("local", new ClientInitParams(), new ErrorValue()), null, 0);
    pages = DataCalls.pages(files, new long[64][3]);
    for (Page page : pages) page.validLen = Files.PAGE;
  }

  static void place(Page[] run, long at) {
    for (int i = 0; i < run.length; i++) run[i].pageId = at / Files.PAGE + i;
  }

  static void check(boolean ok, String what) {
    if (!ok) throw new IllegalStateException(what + ", error " + files.error.error);
  }

  // 64 pages a call.
  static void read(String path, long size) {
    InodeAttributes file = files.open(path);
    check(file != null, "open");
    for (long at = 0; at < size; at += pages.length * Files.PAGE) {
      place(pages, at);
      check(DataCalls.read(files, file.filePtr, pages) == pages.length * Files.PAGE, "read");
    }
    check(natives.closeFile(files.client, file.filePtr, true) == 0, "close");
  }

  // 16 pages a call.
  static void write(String path, long size) {
    Page[] run = java.util.Arrays.copyOf(pages, 16);
    long file = natives.create(files.client, path, 0, 0600, true, false, true, (short) 3, 0, true,
        files.error, null);
    check(file != 0, "create");
    for (long at = 0; at < size; at += run.length * Files.PAGE) {
      place(run, at);
      check(natives.writeRPC(files.client, file, run, 0, false, null) == 0, "write");
    }
    check(natives.closeFile(files.client, file, true) == 0, "close");
  }

  // Opens and closes the files 0, 1, ... of a directory.
  static void openAndClose(String dir, long count) {
    for (long i = 0; i < count; i++) {
      InodeAttributes file = files.open(dir + i);
      check(file != null && natives.closeFile(files.client, file.filePtr, true) == 0, "file");
    }
  }

  static void list(String dir, long count) {
    JNIFileStatus[] all = natives.readdirplus(
        files.client, dir, false, false, false, null, files.error, null);
    check(all != null && all.length == count, "list");
  }

  static VexaPut[] rows;

  // Makes rows of ten cells, with 100 bytes in all.
  static void makeRows(int family, int count) {
    String[] cells = new String[10];
    for (int i = 0; i < cells.length; i++) cells[i] = family + " column" + i + " 0 val";
    rows = new VexaPut[count];
    for (int i = 0; i < count; i++) rows[i] = Rows.put(Rows.PUT, "key" + (100000 + i), cells);
  }

  static void putRows(long client, long table) {
    int err = VexaTableTools.PutOrDeleteRPC(client, table, rows, true, true, false, null);
    if (err != 0) throw new IllegalStateException("put, error " + err);
  }
}
