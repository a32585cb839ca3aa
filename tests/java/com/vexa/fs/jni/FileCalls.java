package com.vexa.fs.jni;

import java.util.Arrays;

// Programs that use the file client. Each method returns what went wrong, or an empty text.
public class FileCalls {
  static final byte[][] ZUVES = {{127, 0, 0, 1}, {1, 2, 3, 4, 5}};
  static int port;

  static void load(String library, int zuvePort) {
    System.load(library);
    port = zuvePort;
  }

  static long open(String cluster, Object params, ErrorValue error) {
    return VexaClient.OpenClient2(cluster, ZUVES, new int[] {port, port}, new long[] {2},
        "local:7222", false, params, null, null, false, error);
  }

  // When one user closes a shared client, the others can still use it.
  static String shared() throws Exception {
    ErrorValue error = new ErrorValue();
    long[] clients = new long[8];
    Thread[] threads = new Thread[clients.length];
    for (int i = 0; i < threads.length; i++) {
      int mine = i;
      threads[i] =
          new Thread(() -> clients[mine] = open("local", new ClientInitParams(), new ErrorValue()));
      threads[i].start();
    }
    for (Thread t : threads) t.join();
    long client = open("local", new OldClientInitParams(), error);
    if (client == 0 || error.error != 0) return "open: " + error.error;
    for (long c : clients) {
      if (c != client) return "clients of one cluster: " + Arrays.toString(clients);
      VexaClient.CloseClient(c);
    }
    VexaClient.forceLocalResolution(client);
    String path = new VexaClient().getPathFromFid(client, null, 2049, 16, 2, null, true, false);
    VexaClient.CloseClient(client);
    if (!"/".equals(path)) return "path of the root: " + path;
    long again = open("local", new ClientInitParams(), error);
    VexaClient.CloseClient(again);
    return again == client ? "" : "the client was not kept";
  }

  static String refused() {
    long[][] counts = {{3}, {-1}, {1, 2}, {Long.MAX_VALUE, 2}, null};
    for (long[] count : counts) {
      ErrorValue error = new ErrorValue();
      long client = VexaClient.OpenClient2("local", ZUVES, new int[] {port, port}, count, null,
          false, new ClientInitParams(), "", "", false, error);
      if (client != 0 || error.error != 22) return Arrays.toString(count) + ": " + error.error;
    }
    ErrorValue error = new ErrorValue();
    if (open(null, new ClientInitParams(), error) != 0 || error.error != 22) return "no name";
    ErrorValue untouched = new ErrorValue();
    if (VexaClient.OpenClient2("local", ZUVES, new int[] {port, port}, new long[] {2}, null, false,
            new ClientInitParams(), "0.0", "0", true, untouched) != 0
        || untouched.error != -1) {
      return "another version: " + untouched.error;
    }
    VexaClient.CloseClient(0);
    VexaClient.forceLocalResolution(0);
    if (VexaClient.GetUserInfo(0, new VexaUserInfo()) != 22) return "user without a client";
    return "";
  }

  // The name isn't in any list, so each open gets a separate client.
  static long openUnlisted(ErrorValue error) {
    // By default it would count as secure, and need a ticket.
    com.vexa.security.JNISecurity.SetClusterOption("elsewhere", "secure", "false");
    return open("elsewhere", new ClientInitParams(), error);
  }

  static String unlisted() {
    ErrorValue error = new ErrorValue();
    long a = openUnlisted(error);
    if (a == 0) return "first: " + error.error;
    long b = openUnlisted(error);
    if (b == 0 || b == a) return "second: " + error.error;
    // A file may be closed after its client, without losing data.
    Files files = new Files(a, null, 1), others = new Files(b, null, 1);
    long file = files.create("/outlives", false, false);
    byte[] data = {1, 2, 3};
    if (files.write(file, data, 0, false) != 0) return "write";
    VexaClient.CloseClient(a);
    if (files.natives.closeFile(a, file, true) != 0) return "close after the client";
    InodeAttributes again = others.open("/outlives");
    if (again == null || !Arrays.equals(others.read(again.filePtr), data)) return "its data";
    others.natives.closeFile(b, again.filePtr, true);
    String path = new VexaClient().getPathFromFid(b, null, 2049, 16, 2, null, false, false);
    if (!"/".equals(path)) return "path of the root: " + path;
    for (int i = 0; i < 2; i++) VexaClient.CloseClient(b);
    return others.open("/outlives") == null && others.err() == 22 ? "" : "a closed client";
  }

  static String paths() {
    VexaClient natives = new VexaClient();
    long client = open("local", new ClientInitParams(), new ErrorValue());
    // The root's path is known already.
    String[][] steps = {{"/a", "false", "/"}, {"/b", "true", "/b"}, {"/", "true", "/"}};
    for (String[] step : steps) {
      int err = natives.NewFidPath(
          client, null, 2049, 16, 2, null, step[0], Boolean.parseBoolean(step[1]));
      String path = natives.getPathFromFid(client, null, 2049, 16, 2, null, true, true);
      if (err != 0 || !step[2].equals(path)) return Arrays.toString(step) + ": " + path;
    }
    if (natives.getPathFromFid(client, null, 2049, 16, 2, null, false, true) != null) return "skip";
    if (natives.getPathFromFid(client, null, 2049, 99999, 2, null, true, false) != null) {
      return "a file that isn't there";
    }
    if (natives.getPathFromFid(0, null, 2049, 16, 2, null, true, true) != null) return "no client";
    if (natives.NewFidPath(client, null, 2049, 16, 2, null, null, true) != 22) return "null path";
    if (natives.NewFidPath(client, null, 2049, 16, 2, "no user", "/c", true) != -1) return "user";
    VexaClient.CloseClient(client);
    return "";
  }

  static String pages() {
    for (boolean inShm : new boolean[] {true, false}) {
      int available = VexaClient.getNumAvailRAPages();
      if (available != VexaClient.getNumRAPages() || available == 0) return "read-ahead pages";
      Page page = new Page();
      if (page.allocateByteBuf(8192, inShm, true) != inShm) return "source of the memory";
      if (VexaClient.getNumAvailRAPages() != available - (inShm ? 1 : 0)) return "not counted";
      java.nio.ByteBuffer buffer = page.bbuf;
      for (int i = 0; i < 8192; i++) buffer.put(i, (byte) i);
      if (page.allocateByteBuf(8192, inShm, false) || page.bbuf != buffer) return "second buffer";
      for (int j = 0; j < 2; j++) {
        if (page.releaseMemory(buffer, inShm, true) != 0) return "release";
      }
      if (VexaClient.getNumAvailRAPages() != available) return "not given back";
    }
    Page page = new Page();
    if (page.allocateByteBuf(8193, true, false) || page.bbuf != null) return "more than a page";
    if (page.allocateByteBuf(-1, true, false) || page.bbuf != null) return "less than nothing";
    return page.releaseMemory(null, true, true) == 0 ? "" : "release of nothing";
  }
}
