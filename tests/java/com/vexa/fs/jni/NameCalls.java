package com.vexa.fs.jni;

import java.util.Arrays;

// Creates, removes and moves names. Each method returns what went wrong, or an empty text.
public class NameCalls {
  static final VexaClient natives = new VexaClient();

  static boolean close(Files files, long file) {
    return file != 0 && natives.closeFile(files.client, file, true) == 0;
  }

  static String byId() {
    Files files = DataCalls.files();
    files.mkdirs("/ids");
    String dir = files.status("/ids").fid;
    Object[][] cases = {  // name, overwrite, whether it gives a file, error
        {"f", false, true, 0}, {"f", false, false, 17}, {"f", true, true, 0},
        {"a/b/f", false, true, 0}, {"a/b", true, false, 17}, {"a/c/", false, false, 0},
        {"a/c/", false, false, 17}, {"f/x", false, false, 20}, {"f/x/y", true, false, 20},
        {"", false, false, 22}, {null, false, false, 22}};
    for (Object[] c : cases) {
      files.err();
      long file = natives.createFid2(files.client, dir, (String) c[0], 0, 0600, 0, (boolean) c[1],
          files.error, null);
      String what = Arrays.toString(c) + " gives " + file + ", error " + files.error.error;
      if ((file != 0) != (boolean) c[2] || files.error.error != (int) c[3]) return what;
      if (file != 0 && !close(files, file)) return "close";
    }
    if (natives.createFid(files.client, dir, "f", 0, 0600, 0, files.error, null) != 0) return "f";
    if (!files.status("/ids/a/c").isDir) return "no directory";
    files.err();
    String made = natives.mkdirsFid(files.client, dir, "a/d/e", 0, 0700, true, 0, files.error, null);
    if (!files.status("/ids/a/d/e").fid.equals(made)) return "mkdirsFid: " + made;
    String again = natives.mkdirsFid(files.client, dir, "a/d/e/", 0, 0700, true, 0, files.error, null);
    if (!made.equals(again)) return "mkdirsFid again: " + again;
    for (String name : new String[] {"f", "f/x"}) {
      if (natives.mkdirsFid(files.client, dir, name, 0, 0700, true, 0, files.error, null) != null
          || files.err() != 20) {
        return "a file for a directory: " + name;
      }
    }
    // Only names in that directory are accepted.
    for (String name : new String[] {"..", "a/..", "../ids", "/", ".", "a/d", ""}) {
      if (natives.removeFid(files.client, dir, name, files.error, null) != 22) return name;
    }
    if (natives.removeFid(files.client, "7.8", "a", files.error, null) != 22) return "parent";
    if (natives.removeFid(files.client, dir, "a", files.error, null) != 0) return "removeFid";
    files.err();
    return files.status("/ids/a") == null && files.err() == 2 ? "" : "still there";
  }

  // The root can't be removed, however it is written.
  static String root() {
    Files files = DataCalls.files();
    close(files, files.create("/kept", false, false));
    for (String root : new String[] {"/", "//", "/./"}) {
      if (natives.remove(files.client, root, true, true, files.error, null) != 22) return "remove";
      if (natives.rename(files.client, root, "/x", files.error, null) != 22) return "rename";
    }
    if (files.create("/", true, true) != 0 || files.err() != 17) return "create";
    if (files.mkdirs("/") != 0) return "mkdirs";
    natives.createSymlink(files.client, "x", "/", true, 0, 0700, 0, files.error, null);
    if (files.err() != 22) return "symlink";
    files.mkdirs("/deep/er");
    close(files, files.create("/deep/er/f", false, false));
    natives.createHardlink(files.client, "/deep/er/f", "/", files.error, null);
    if (files.err() != 0 || files.status("/f") == null) return "link into it";
    if (natives.rename(files.client, "/deep/er/", "/", files.error, null) != 0) return "move into it";
    if (files.status("/er/f") == null) return "moved";
    // Trailing slashes don't matter.
    if (natives.remove(files.client, "/er//", true, true, files.error, null) != 0) return "slashes";
    return files.status("/er") == null && files.status("/kept") != null ? "" : "too much is gone";
  }

  // Error and result of calls with missing arguments.
  static String refused() {
    Files files = DataCalls.files();
    ErrorValue e = files.error;
    long c = files.client;
    int[] results = {
        natives.remove(c, null, true, true, e, null), files.err(), -1, 22,
        natives.remove(c, "", true, true, e, null), files.err(), 22, 22,
        natives.remove(0, "/x", true, true, e, null), files.err(), 22, 22,
        natives.remove(c, "/x", true, true, e, "nobody"), files.err(), -1, 1,
        natives.rename(c, null, "/x", e, null), files.err(), -1, 1,
        natives.rename(c, "/x", "", e, null), files.err(), 22, 22,
        natives.mkdirs(c, null, 0, 0, true, 0, e, false, true, null), files.err(), 22, 22,
        natives.mkdirs(0, "/x", 0, 0, true, 0, e, false, true, null), files.err(), 22, 22,
        (int) natives.create(c, null, 0, 0, true, true, true, (short) 1, 0, true, e, null),
        files.err(), 0, 22,
        natives.truncate(c, null, 0, e, null), files.err(), 22, 22,
        natives.readlink(c, null, e) == null ? 0 : 1, files.err(), 0, 0,
        natives.readlink(c, "", e) == null ? 0 : 1, files.err(), 0, 22,
        natives.closeFile(c, 0, true), files.err(), 22, 0,
    };
    for (int i = 0; i < results.length; i += 4) {
      if (results[i] != results[i + 2] || results[i + 1] != results[i + 3]) {
        return "case " + i / 4 + ": " + results[i] + ", error " + results[i + 1];
      }
    }
    natives.createHardlink(c, "/x", null, e, null);
    if (files.err() != 1) return "link to null";
    natives.createSymlink(c, null, "/x", true, 0, 0, 0, e, null);
    if (files.err() != 22) return "symlink to null";
    String target = "far/".repeat(2000);  // is returned whole
    natives.createSymlink(c, target, "/far", true, 0, 0, 0, e, null);
    return target.equals(natives.readlink(c, "/far", e)) ? "" : "long target";
  }

  // The Java client continues in the other cluster itself.
  static String otherCluster() {
    Files files = DataCalls.files();
    ErrorValue e = files.error;
    long c = files.client;
    natives.createSymlink(c, "/vexa/there/d", "/out", false, 0, 0700, 0, e, null);
    close(files, files.create("/here", false, false));
    String path = "/out/sub/f";
    Runnable[] calls = {() -> files.status(path), () -> files.open(path),
        () -> files.create(path, true, false), () -> files.mkdirs(path),
        () -> natives.remove(c, path, true, true, e, null),
        () -> natives.rename(c, path, "/x", e, null), () -> natives.rename(c, "/here", path, e, null),
        () -> natives.createHardlink(c, path, "/x", e, null),
        () -> natives.createHardlink(c, "/here", path, e, null),
        () -> natives.createSymlink(c, "x", path, true, 0, 0, 0, e, null),
        () -> natives.readlink(c, path, e), () -> natives.truncate(c, path, 0, e, null),
        () -> DataCalls.change(files, path, 16, null, 0600, null)};
    for (int i = 0; i < calls.length; i++) {
      e.trailpath = null;
      files.err();
      calls[i].run();
      if (files.err() != 136 || !"/vexa/there/d/sub/f".equals(e.trailpath)) {
        return "call " + i + ": " + e.trailpath;
      }
    }
    return "";
  }

  // Another client has replaced a file that this one remembers. Calls have to use the new one.
  static String replaced() {
    Files files = DataCalls.files();
    ErrorValue e = files.error;
    Files others = new Files(FileCalls.openUnlisted(e), null, 1);
    long c = files.client, o = others.client;
    String f = "/replaced", old = "/replaced.old";
    byte[] color = {1}, read = {10, 5, 8, 1, 18, 1, 'r'}, write = {10, 5, 8, 2, 18, 1, 'w'};
    Runnable[] calls = {() -> natives.setxattr(c, f, "user.x", color, e, null),
        () -> natives.setace(c, f, read, true, null, e, null),
        () -> natives.createHardlink(c, f, "/replaced.link", e, null),
        () -> natives.setace(c, f, write, false, null, e, null)};
    for (int i = 0; i < calls.length; i++) {
      close(files, files.create(f, false, true));
      boolean merges = i == 3;
      if (merges) natives.setace(c, f, read, true, null, e, null);
      files.status(f);
      natives.rename(o, f, old, others.error, null);
      close(others, others.create(f, false, false));
      files.err();
      calls[i].run();
      if (files.err() != 0) return "call " + i;
      byte[] aces = natives.getace(o, f, others.error, null, -1);
      if (merges) {  // status 0, the value, and the id of what holds it
        byte[] value = Arrays.copyOfRange(aces, 4, 4 + aces[3]);
        return Arrays.equals(value, write) ? "" : "merged into " + Arrays.toString(value);
      }
      if (natives.getxattr(o, old, "user.x", others.error, null) != null
          || natives.getace(o, old, others.error, null, -1) != null
          || others.status(old).nlink != 1) {
        return "call " + i + " has changed the old file";
      }
      natives.remove(o, f, false, true, others.error, null);
      natives.remove(o, old, false, true, others.error, null);
    }
    return "";
  }

  // For single calls that have to succeed whatever happens to their requests. The files that they
  // need are created before.
  static Files files;

  static String prepare(String call, String dir) {
    files = DataCalls.files();
    if (files.mkdirs(dir) != 0) return "no directory";
    if (!call.equals("create")) close(files, files.create(dir + "/a", false, false));
    if (call.equals("readlink")) {
      natives.createSymlink(
          files.client, "x", dir + "/b", false, 0, 0700, 0, files.error, files.user);
    }
    return files.err() == 0 ? "" : "files";
  }

  static String call(String call, String dir) {
    ErrorValue e = files.error;
    long c = files.client;
    String a = dir + "/a", b = dir + "/b";
    switch (call) {
      case "create": close(files, files.create(a, false, false)); break;
      case "mkdirs": natives.mkdirs(c, b, 0, 0700, true, 0, e, false, false, null); break;
      case "remove": natives.remove(c, a, true, true, e, null); break;
      case "rename": natives.rename(c, a, b, e, null); break;
      case "link": natives.createHardlink(c, a, b, e, null); break;
      case "symlink": natives.createSymlink(c, "x", b, false, 0, 0700, 0, e, null); break;
      case "readlink": natives.readlink(c, b, e); break;
      case "truncate": natives.truncate(c, a, 0, e, null); break;
      case "setattr": DataCalls.change(files, a, 16, null, 0600, null); break;
      default: return "no such call";
    }
    int err = files.err();
    if (err != 0) return "error " + err;
    boolean hasA = files.status(a) != null, hasB = files.status(b) != null;
    boolean moves = call.equals("rename"), makes = "mkdirs link symlink readlink".contains(call);
    return hasA == !(moves || call.equals("remove")) && hasB == (moves || makes) ? "" : "names";
  }
}
