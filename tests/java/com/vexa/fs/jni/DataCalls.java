package com.vexa.fs.jni;

import java.util.Arrays;

// Reads and writes file data through pages, and attributes. Each method returns what went wrong, or
// an empty text.
public class DataCalls {
  static final VexaClient natives = new VexaClient();
  static final int PAGE = Files.PAGE;

  static Files files() {
    return new Files(FileCalls.open("local", new ClientInitParams(), new ErrorValue()), null, 72);
  }

  // The content of the shared files.
  static byte[] pattern(int length) {
    byte[] data = new byte[length];
    for (int i = 0; i < length; i++) data[i] = (byte) (i * 31 + i / PAGE);
    return data;
  }

  static Page[] pages(Files files, long[][] ranges) {
    Page[] pages = new Page[ranges.length];
    for (int i = 0; i < pages.length; i++) {
      if (ranges[i] == null) continue;
      pages[i] = new Page();
      pages[i].allocateByteBuf(PAGE, false, false);
      pages[i].pageId = ranges[i][0];
      pages[i].validStart = (int) ranges[i][1];
      pages[i].validLen = (int) ranges[i][2];
    }
    return pages;
  }

  static int read(Files files, long file, Page[] pages) {
    return natives.readRPC(files.client, file, pages, 0, null, null, null, null, null, files.error,
        null, files.user);
  }

  // Another program has written /byC, and reads /byJava.
  static String exchange() {
    Files files = files();
    InodeAttributes file = files.open("/byC");
    if (file == null || file.filesize != 1_000_001) return "open: " + files.error.error;
    byte[] data = pattern(1_000_001);
    if (!Arrays.equals(files.read(file.filePtr), data)) return "its data";
    if (natives.closeFile(files.client, file.filePtr, true) != 0) return "close";

    long made = files.create("/byJava", false, false);
    if (made == 0) return "create: " + files.error.error;
    if (files.write(made, data, 0, false) != 0) return "write";
    if (natives.flushJniBuffers(files.client, made, 0) != 0) return "flush";
    return natives.closeFile(files.client, made, true) == 0 ? "" : "close";
  }

  // Which pages are sent together, and what is read back.
  static String runs() {
    Files files = files();
    long file = files.create("/runs", false, false);
    byte[] data = pattern(72 * PAGE + 100);
    if (files.write(file, data, 0, true) != 0) return "write";
    long[][] many = new long[70][];
    for (int i = 0; i < many.length; i++) many[i] = new long[] {i, 0, PAGE};
    Object[][] cases = {
        {many, 70 * PAGE},
        {new long[][] {{10, 0, PAGE}, {12, 0, PAGE}}, 2 * PAGE},
        {new long[][] {{3, 100, 50}}, 50},
        {new long[][] {{3, 0, 100}, {3, 100, 50}, {3, 150, 0}, {3, 150, PAGE - 150}, {4, 0, 9}},
            PAGE + 9},
        {new long[][] {{3, 0, PAGE}, null, {5, 0, PAGE}}, PAGE},
        {new long[][] {{72, 0, PAGE}}, ~100},
        {new long[][] {{71, 0, PAGE}, {72, 0, PAGE}, {1, 0, PAGE}}, ~(PAGE + 100)},
        {new long[][] {{72, 100, 1}}, ~0},
        {new long[][] {{99, 0, PAGE}}, ~0},
        {new long[][] {}, 0},
        {new long[][] {null, {1, 0, PAGE}}, 0},
        {new long[][] {{1, 0, PAGE + 1}}, Files.FAILED},
        {new long[][] {{1, 0, PAGE}, {2, -1, 5}}, Files.FAILED},
        {new long[][] {{1, 1, -1}}, Files.FAILED},
        {new long[][] {{1, Integer.MAX_VALUE, 1}}, Files.FAILED},
        {new long[][] {{-1, 0, PAGE}}, Files.FAILED},
        {new long[][] {{Long.MAX_VALUE, 0, PAGE}}, Files.FAILED},
    };
    for (Object[] c : cases) {
      long[][] ranges = (long[][]) c[0];
      Page[] pages = pages(files, ranges);
      int result = read(files, file, pages);
      String what = Arrays.deepToString(ranges);
      if (result != (int) c[1]) return what + " gives " + result;
      int left = result < 0 ? ~result : result == Files.FAILED ? 0 : result;
      for (int i = 0; i < pages.length && left > 0; i++) {
        int count = Math.min(left, pages[i].validLen), at = (int) pages[i].pageId * PAGE;
        for (int k = pages[i].validStart; k < pages[i].validStart + count; k++) {
          if (pages[i].bbuf.get(k) != data[at + k]) return what + " byte " + k + " of page " + i;
        }
        left -= count;
      }
    }
    Page[] heap = pages(files, new long[][] {{1, 0, 10}});
    heap[0].bbuf = java.nio.ByteBuffer.allocate(PAGE);
    if (read(files, file, heap) != Files.FAILED) return "a buffer on the heap";
    heap[0].bbuf = java.nio.ByteBuffer.allocateDirect(9);
    if (read(files, file, heap) != Files.FAILED) return "a small buffer";
    heap[0].bbuf = null;
    if (read(files, file, heap) != Files.FAILED) return "no buffer";
    if (natives.writeRPC(files.client, file, heap, 0, true, null) != -22) return "write of nothing";
    Page[] gap = pages(files, new long[][] {{1, 0, 10}, null});
    if (natives.writeRPC(files.client, file, gap, 0, true, null) != -22) return "write with a gap";
    if (read(files, file, null) != Files.FAILED) return "no pages";
    if (natives.writeRPC(files.client, file, null, 0, true, null) != -22) return "write no pages";
    if (natives.adviseFile(files.client, file, 0, 0, 0, null) != 0) return "advice";
    if (natives.adviseFile(files.client, 0, 1, 0, 0, null) != 0) return "unknown advice";
    return natives.closeFile(files.client, file, true) == 0 ? "" : "close";
  }

  // Reads that open the file by its name.
  static String byName() {
    Files files = files();
    String dir = files.status("/").fid;
    for (int size : new int[] {5000, 300_000}) {
      long made = files.create("/named" + size, false, false);
      byte[] data = pattern(size);
      if (files.write(made, data, 0, false) != 0) return "write";
      if (natives.closeFile(files.client, made, true) != 0) return "close";
      for (int from : new int[] {0, 4, 20}) {
        if (from * PAGE > size) continue;
        Page[] pages = pages(files, new long[][] {{from, 0, PAGE}, {from + 1, 0, PAGE},
            {from + 2, 0, PAGE}, {from + 3, 0, PAGE}, {from + 4, 0, PAGE}});
        InodeAttributes attr = new InodeAttributes();
        int expected = size - from * PAGE < 5 * PAGE ? ~(size - from * PAGE) : 5 * PAGE;
        for (String by : new String[] {"name", "handle"}) {
          int result = natives.readRPC(files.client, attr.filePtr, pages, 0, new SecondaryFid(),
              dir, null, null, "named" + size, files.error, attr, null);
          if (result != expected) return size + " from page " + from + " gives " + result;
          if (attr.filesize != size || attr.filePtr != files.error.fileptr) return "no handle";
          for (int i = 0; i < Math.min(5 * PAGE, size - from * PAGE); i++) {
            byte read = pages[i / PAGE].bbuf.get(i % PAGE);
            if (read != data[from * PAGE + i]) return "by " + by + ": byte " + i;
            pages[i / PAGE].bbuf.put(i % PAGE, (byte) ~read);
          }
        }
        if (!Arrays.equals(files.read(attr.filePtr), data)) return "the rest";
        if (natives.closeFile(files.client, attr.filePtr, true) != 0) return "close";
      }
    }
    // Without an error object the handle can't be returned, so the library has to close it.
    if (natives.readRPC(files.client, 0, pages(files, new long[][] {{0, 0, PAGE}}), 0, null, dir,
            null, null, "named5000", null, null, null) != ~5000
        || natives.truncate(files.client, "/named5000", 5000, files.error, null) != 0) {
      return "a handle that nobody knows";
    }
    String[][] wrong = {{dir, "absent"}, {"7.8", "named5000"}, {null, "named5000"}, {dir, null}};
    for (String[] w : wrong) {
      Page[] pages = pages(files, new long[][] {{0, 0, PAGE}});
      int result = natives.readRPC(
          files.client, 0, pages, 0, null, w[0], null, null, w[1], files.error, null, null);
      if (result != Files.FAILED) return Arrays.toString(w) + " gives " + result;
    }
    byte[][] ips = {{127, 0, 0, 1}};
    InodeAttributes file =
        natives.openFid(files.client, dir, "named5000", null, null, files.error, null);
    if (file == null || file.filesize != 5000) return "openFid";
    String fid = file.cid + "." + file.cinum + "." + file.uniq;
    InodeAttributes same = natives.openFidWithParams(
        files.client, fid, null, null, 65536, 5000, files.error, null);
    if (same == null || same.filePtr == file.filePtr) return "openFidWithParams";
    if (natives.openFid(files.client, dir, "named5000", ips, new int[0], files.error, null) != null
        || files.err() != 22) {
      return "an address without a port";
    }
    for (int expected : new int[] {0, 22}) {
      if (natives.closeFile(files.client, file.filePtr, false) != expected) return "close";
    }
    if (files.read(same.filePtr) == null) return "closed for others";
    natives.closeFile(files.client, same.filePtr, false);
    if (files.write(file.filePtr, new byte[1], 0, true) != -22) return "write to a closed file";
    return files.read(file.filePtr) == null ? "" : "read of a closed file";
  }

  // The data of a file from `byName` has moved to the tier: a read has to open the file first.
  static String byNameFromTier() {
    Files files = files();
    Page[] pages = pages(files, new long[][] {{4, 0, PAGE}});
    int result = natives.readRPC(files.client, 0, pages, 0, null, files.status("/").fid, null, null,
        "named300000", files.error, null, null);
    if (result != PAGE) return "gives " + result;
    byte[] data = pattern(300_000);
    for (int i = 0; i < PAGE; i++) {
      if (pages[0].bbuf.get(i) != data[4 * PAGE + i]) return "byte " + i;
    }
    return natives.closeFile(files.client, files.error.fileptr, true) == 0 ? "" : "close";
  }

  static String openFilesStayWhole() {
    Files files = files();
    long file = files.create("/open", false, false);
    if (files.write(file, pattern(10_000), 0, true) != 0) return "write";
    long[][] cases = {{20_000, 1}, {5_000, 16}, {-1, 22}};
    for (long[] c : cases) {
      int err = natives.truncate(files.client, "/open", c[0], files.error, null);
      if (err != c[1] || files.err() != err) return "to " + c[0] + ": " + err;
    }
    InodeAttributes again = files.open("/open");
    natives.closeFile(files.client, again.filePtr, true);
    if (natives.truncate(files.client, "/open", 5_000, files.error, null) != 16) return "still open";
    natives.closeFile(files.client, file, true);
    if (natives.truncate(files.client, "/open", 5_000, files.error, null) != 0) return "closed";
    if (files.status("/open").size != 5_000) return "size";
    return natives.truncate(files.client, "/", 0, files.error, null) == 21 ? "" : "directory";
  }

  // Called while servers are full. The error stays until everyone has closed the file.
  static String noRoom() {
    Files files = files();
    long file = files.create("/full", false, false);
    files.write(file, pattern(10_000), 0, false);
    if (natives.flushJniBuffers(files.client, file, 0) != 28) return "flush";
    natives.closeFile(files.client, files.open("/full").filePtr, false);
    if (natives.flushJniBuffers(files.client, file, 0) != 28) return "forgotten";
    if (files.write(file, pattern(10), 0, true) == 0) return "write";
    return natives.closeFile(files.client, file, true) == 28 ? "" : "close";
  }

  // The server refuses the second data, that of a user whom the program serves. Returns what the
  // program is told. `isShared`: "true" if he writes by the program's own number.
  static String refused(String isShared) {
    Files own = files(), ann = new Files(own.client, new VexaUserInfo(), 1);
    natives.closeFile(own.client, own.create("/refused", false, true), true);
    change(own, "/refused", 16, null, 0666, null);
    long file = own.open("/refused").filePtr;
    long hers = isShared.equals("true") ? file : own.open("/refused").filePtr;
    if (own.write(file, pattern(10), 0, true) != 0) return "own write";
    if (ann.write(hers, pattern(10), 0, false) != 0) return "write";
    own.status("/refused");  // the thread forgets her
    String told = "flush " + natives.flushJniBuffers(own.client, hers, 0) + " "
        + natives.flushJniBuffers(own.client, hers, 0);
    if (hers != file) told += ", close " + natives.closeFile(own.client, hers, true);
    return told + ", own write " + own.write(file, pattern(10), 0, true) + ", close "
        + natives.closeFile(own.client, file, true);
  }

  static String roomAgain() {
    Files files = files();
    long file = files.open("/full").filePtr;
    if (files.write(file, pattern(10_000), 0, true) != 0) return "write";
    if (!Arrays.equals(files.read(file), pattern(10_000))) return "data";
    return natives.closeFile(files.client, file, true) == 0 ? "" : "close";
  }

  static int change(Files files, String path, int mask, String user, int mode, String compression) {
    files.err();
    return natives.setattr(files.client, path, mask, user, null, 1000, 2000, mode, (short) 3, true,
        compression, 65536, false, false, false, files.error, null);
  }

  static String attributes() {
    Files files = files();
    natives.closeFile(files.client, files.create("/attr", false, false), true);
    files.natives.createSymlink(
        files.client, "attr", "/attrLink", false, 0, 0777, 0, files.error, null);
    if (change(files, "/attr", 1 | 4 | 8, "daemon", -1, null) != 0) return "owner";
    if (change(files, "/attrLink", 16, null, 0640, null) != 0) return "mode";
    JNIFileStatus status = natives.getattr(files.client, "attr", true, "me:1", files.error, null);
    if (!status.path.equals("/vexa/local/attr") || !status.authority.equals("me:1")
        || !status.owner.equals("daemon") || status.mode != 0640 || status.mtime != 1000
        || status.atime != 2000 || !status.isFile || status.isDir || status.isTable
        || !status.type.equals("FTRegular") || status.nlink != 1) {
      return status.path + " " + status.owner + " " + status.mode + " " + status.mtime;
    }
    JNIFileStatus link = files.status("/attrLink");
    if (!link.target.equals("attr") || !link.type.equals("FTSymLink")) return "link";
    if (change(files, "/attrLink", 1, "bin", -1, null) != 0) return "owner of a link";
    if (!files.status("/attrLink").owner.equals("bin")) return "the link's owner";
    if (!files.status("/attr").owner.equals("daemon")) return "the file's owner";
    if (change(files, status.fid, 1024 | 16, null, 0600, null) != 0) return "by id";
    if (files.status("/attr").mode != 0600) return "mode by id";

    Object[][] wrong = {{"/attr", 1, "no such user", null, 22}, {"/attr", 0, null, "LZ4", -1},
        {"7.8", 1024 | 16, null, null, 22}, {"", 16, null, null, 22}, {"/absent", 16, null, null, 2}};
    for (Object[] w : wrong) {
      int err = change(files, (String) w[0], (int) w[1], (String) w[2], 0600, (String) w[3]);
      if (err != (int) w[4] || files.error.error != Math.abs(err)) return w[0] + ": " + err;
    }
    files.err();
    if (change(files, null, 16, null, 0600, null) != -1 || files.err() != 0) return "null path";
    if (natives.getattr(files.client, null, false, null, files.error, null) != null
        || files.err() != 0) {
      return "status of null";
    }
    InodeAttributes file = files.open("/attr");
    InodeAttributes seen = new InodeAttributes();
    if (natives.getAttrs(0, file.filePtr, seen) != 0 || seen.cinum != file.cinum) return "refresh";
    if (natives.getAttrs(0, 0, seen) != -1 || natives.getAttrs(0, file.filePtr, null) != -1) {
      return "refresh of nothing";
    }
    natives.closeFile(files.client, file.filePtr, true);
    JNIFsStatus disk = natives.getStatus(files.client);
    return disk.capacity > 0 && disk.used + disk.remaining == disk.capacity ? "" : "disk status";
  }
}
