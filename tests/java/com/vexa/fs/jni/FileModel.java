package com.vexa.fs.jni;

import java.util.Arrays;
import java.util.Map;
import java.util.Random;
import java.util.TreeMap;

// Each user does random things in a directory of its own, while a model in memory predicts the
// results. Names begin with the user's number, so that the test can check the users in the
// cluster's log.
//
//   java com.vexa.fs.jni.FileModel LIBRARY PORT SEED ROUNDS
public class FileModel extends Thread {
  static final int USERS = 8, FIRST_UID = 2000;
  static final int ENOENT = 2, EPERM = 1, EACCES = 13, EEXIST = 17, ENOTDIR = 20, EISDIR = 21,
      EINVAL = 22, ENOTEMPTY = 39;

  static class Node {
    byte[] data;              // a file's
    Map<String, Node> names;  // a directory's
    String target;            // a link's; it leads nowhere
    boolean isDir() {
      return names != null;
    }
  }

  static class Failure extends RuntimeException {
    Failure(String text) {
      super(text);
    }
  }

  final int uid;
  final Random random;
  final int rounds;
  final Files files;
  final Node root = new Node();
  final String home;
  String failure;
  String step = "";

  FileModel(long client, int number, long seed, int rounds) {
    uid = FIRST_UID + number;
    random = new Random(seed * 100 + number);
    this.rounds = rounds;
    VexaUserInfo user = new VexaUserInfo();
    user.uid = uid;
    user.gids = new int[] {uid};
    files = new Files(client, user, 70);
    root.names = new TreeMap<>();
    home = "/model/" + uid;
  }

  // ---- The model

  // Where a path below the user's directory leads. `node` is null for names that don't exist.
  static class Place {
    Node dir;
    String name;
    Node node;
    int err;
    boolean inFile;  // with ENOTDIR: the last directory of the path is a file
  }

  Place find(String path) {
    Place place = new Place();
    place.dir = root;
    String[] names = path.substring(1).split("/");
    for (int i = 0; i < names.length; i++) {
      if (!place.dir.isDir()) {
        place.err = ENOTDIR;
        place.inFile = i == names.length - 1;
        return place;
      }
      place.name = names[i];
      place.node = place.dir.names.get(names[i]);
      if (i == names.length - 1) return place;
      if (place.node == null) {
        place.err = ENOENT;
        return place;
      }
      place.dir = place.node;
    }
    return place;
  }

  String randomPath() {
    String path = "";
    for (int depth = random.nextInt(3); depth >= 0; depth--) {
      path += "/" + uid + "-" + "abcd".charAt(random.nextInt(4));
    }
    return path;
  }

  void check(boolean ok, String what) {
    if (!ok) throw new Failure(step + ": " + what);
  }

  void same(int err, int expected) {
    check(err == expected, "error " + err + " instead of " + expected);
  }

  // ---- What the user does

  void write() {
    String path = randomPath();
    boolean append = random.nextBoolean(), overwrite = !append && random.nextBoolean();
    step = "write " + path + (append ? " append" : overwrite ? " overwrite" : "");
    Place at = find(path);
    long file = files.create(home + path, append, overwrite);
    int err = files.err();
    if (at.err == ENOENT) {  // missing directories are created
      String parent = path.substring(0, path.lastIndexOf('/'));
      makeDirs(parent);
      at = find(path);
    }
    if (at.err != 0) {
      same(err, at.err);
      check(file == 0, "a file");
      return;
    }
    boolean opens = at.node == null || (at.node.data != null && (append || overwrite));
    same(err, at.node == null ? 0 : EEXIST);
    check((file != 0) == opens, "file " + file);
    if (!opens) return;
    if (at.node == null) {
      at.node = new Node();
      at.node.data = new byte[0];
      at.dir.names.put(at.name, at.node);
    } else if (overwrite) {
      at.node.data = new byte[0];
    }
    int from = at.node.data.length;
    byte[] data = Arrays.copyOf(at.node.data, from + random.nextInt(random.nextBoolean() ? 600_000 : 9000));
    for (int i = from; i < data.length; i++) data[i] = (byte) (i * 31 + uid + i / 8192);
    same(files.write(file, data, from, random.nextBoolean()), 0);
    same(files.natives.closeFile(files.client, file, true), 0);
    at.node.data = data;
  }

  void makeDirs(String path) {
    Node at = root;
    for (String name : path.substring(1).split("/")) {
      Node next = at.names.get(name);
      if (next == null) {
        next = new Node();
        next.names = new TreeMap<>();
        at.names.put(name, next);
      }
      at = next;
    }
  }

  void look(String path, Place at) {
    JNIFileStatus status = files.status(home + path);
    int err = files.err();
    same(err, at.err != 0 ? at.err : at.node == null ? ENOENT : 0);
    check((status != null) == (err == 0), "status " + status);
    if (status == null) return;
    check(status.isDir == at.node.isDir() && status.isFile == (at.node.data != null), status.type);
    check(status.path.equals(home + path), status.path);
    check(java.util.Objects.equals(status.target, at.node.target), "target " + status.target);
    if (at.node.data != null) check(status.size == at.node.data.length, "size " + status.size);
  }

  void read() {
    String path = randomPath();
    step = "read " + path;
    Place at = find(path);
    look(path, at);
    InodeAttributes file = files.open(home + path);
    int err = files.err();
    boolean isFile = at.err == 0 && at.node != null && at.node.data != null;
    boolean isDir = at.err == 0 && at.node != null && at.node.isDir();
    same(err, at.err != 0 ? at.err : isFile ? 0 : isDir ? EINVAL : ENOENT);
    check((file != null) == isFile, "file " + file);
    if (file == null) return;
    check(file.filesize == at.node.data.length, "size " + file.filesize);
    check(Arrays.equals(files.read(file.filePtr), at.node.data), "data");
    same(files.natives.closeFile(files.client, file.filePtr, true), 0);
  }

  void mkdirs() {
    String path = randomPath();
    step = "mkdirs " + path;
    int err = files.mkdirs(home + path);
    Place at = find(path);
    boolean behindLink = at.err == 0 && at.node != null && at.node.target != null;
    int expected = at.err == ENOTDIR || (at.node != null && at.node.data != null && at.err == 0)
        ? ENOTDIR
        : behindLink ? ENOENT : 0;
    same(err, expected);
    if (err == 0) makeDirs(path);
  }

  void remove() {
    String path = randomPath();
    boolean recursive = random.nextBoolean();
    step = "remove " + path + (recursive ? " with all" : "");
    Place at = find(path);
    int err = files.natives.remove(files.client, home + path, recursive, true, files.error, files.user);
    int expected = at.err != 0 ? at.err
        : at.node == null      ? ENOENT
        : at.node.isDir() && !recursive && !at.node.names.isEmpty() ? ENOTEMPTY
                                                                    : 0;
    same(err, expected);
    if (err == 0) at.dir.names.remove(at.name);
  }

  boolean holds(Node dir, Node node) {
    if (dir == node) return true;
    if (!dir.isDir()) return false;
    for (Node child : dir.names.values()) {
      if (holds(child, node)) return true;
    }
    return false;
  }

  int expectRename(Place from, Place to) {
    if (from.err != 0 && !from.inFile) return from.err;
    if (to.err != 0 && !to.inFile) return to.err;
    if (from.inFile) return ENOTDIR;
    if (from.node == null) return ENOENT;
    if (to.inFile) return ENOTDIR;
    if (from.node == to.node) return 0;
    if (to.node != null && to.node.isDir()) {
      to.dir = to.node;
      to.name = from.name;
      to.node = to.dir.names.get(to.name);
      if (from.node == to.node) return 0;
    }
    if (from.node.isDir() && holds(from.node, to.dir)) return EINVAL;
    if (to.node != null) {
      if (from.node.isDir() && !to.node.isDir()) return ENOTDIR;
      if (!from.node.isDir() && to.node.isDir()) return EISDIR;
      if (to.node.isDir() && !to.node.names.isEmpty()) return ENOTEMPTY;
    }
    from.dir.names.remove(from.name);
    to.dir.names.put(to.name, from.node);
    return 0;
  }

  void rename() {
    String from = randomPath(), to = randomPath();
    step = "rename " + from + " to " + to;
    int err = files.natives.rename(files.client, home + from, home + to, files.error, files.user);
    same(err, expectRename(find(from), find(to)));
  }

  void link() {
    String from = randomPath(), to = randomPath();
    step = "link " + from + " to " + to;
    files.err();
    files.natives.createHardlink(files.client, home + from, home + to, files.error, files.user);
    int err = files.err();
    Place source = find(from), at = find(to);
    int expected = source.err != 0 ? source.err
        : source.node == null      ? ENOENT
        : source.node.isDir()      ? EISDIR
        : at.err != 0              ? at.err
                                   : 0;
    if (expected == 0 && at.node != null && at.node.isDir()) {
      at.dir = at.node;
      at.name = source.name;
      at.node = at.dir.names.get(at.name);
    }
    if (expected == 0 && at.node != null) expected = EEXIST;
    // When an answer was lost, the next try can't tell that this link had been there before.
    if (expected == EEXIST && at.node == source.node && err == 0) return;
    same(err, expected);
    if (err == 0) at.dir.names.put(at.name, source.node);
  }

  void symlink() {
    String path = randomPath().substring(0, 7) + "-link", target = "/nowhere/" + random.nextInt();
    step = "symlink " + path;
    files.err();
    files.natives.createSymlink(
        files.client, target, home + path, false, 0, 0700, 0, files.error, files.user);
    int err = files.err();
    Place at = find(path);
    same(err, at.node != null ? EEXIST : 0);
    if (err == 0) {
      at.node = new Node();
      at.node.target = target;
      root.names.put(at.name, at.node);
    }
    String found = files.natives.readlink(files.client, home + path, files.error);
    check(at.node.target.equals(found), "leads to " + found);
    if (random.nextBoolean()) {
      same(files.natives.remove(files.client, home + path, true, true, files.error, files.user), 0);
      root.names.remove(at.name);
    }
  }

  void truncate() {
    String path = randomPath();
    step = "truncate " + path;
    Place at = find(path);
    boolean isFile = at.err == 0 && at.node != null && at.node.data != null;
    int old = isFile ? at.node.data.length : 0, size = random.nextInt(old + 1) + random.nextInt(2);
    int err = files.natives.truncate(files.client, home + path, size, files.error, files.user);
    int expected = at.err != 0                ? at.err
        : at.node == null || at.node.target != null ? ENOENT
        : at.node.isDir()                     ? EISDIR
        : size > old                          ? EPERM
                                              : 0;
    same(err, expected);
    if (err == 0) at.node.data = Arrays.copyOf(at.node.data, size);
  }

  static final String SECRET = "/model/secret";  // root's

  // Users can't enter the directories of others, nor open files that they may not read or write.
  void intrude() {
    step = "intrude into " + SECRET;
    InodeAttributes file = files.open(SECRET);
    check(file == null || files.read(file.filePtr) == null, "read");
    if (file != null) files.natives.closeFile(files.client, file.filePtr, true);
    check(files.create(SECRET, false, true) == 0, "overwritten");
    same(files.err(), EACCES);
    String other = "/model/" + (FIRST_UID + (uid - FIRST_UID + 1 + random.nextInt(USERS - 1)) % USERS);
    step = "intrude into " + other;
    check(files.open(other + "/x") == null, "a file");
    same(files.err(), EACCES);
    check(files.create(other + "/x", false, true) == 0, "a file");
    same(files.err(), EACCES);
  }

  void compare(Node dir, String path) {
    for (Map.Entry<String, Node> entry : dir.names.entrySet()) {
      String child = path + "/" + entry.getKey();
      step = "in the end " + child;
      look(child, find(child));
      Node node = entry.getValue();
      if (node.isDir()) compare(node, child);
      if (node.data == null) continue;
      InodeAttributes file = files.open(home + child);
      check(file != null && Arrays.equals(files.read(file.filePtr), node.data), "data");
      same(files.natives.closeFile(files.client, file.filePtr, true), 0);
    }
  }

  @Override
  public void run() {
    try {
      Runnable[] steps = {this::write, this::write, this::read, this::read, this::mkdirs,
          this::remove, this::rename, this::rename, this::link, this::symlink, this::truncate,
          this::intrude};
      for (int i = 0; i < rounds; i++) steps[random.nextInt(steps.length)].run();
      compare(root, "");
    } catch (Throwable e) {
      failure = "user " + uid + ": " + e;
    }
    files.close();
  }

  // Who appends to another user's file has to be allowed to write, but not to read.
  static void mayAppend(Files root, FileModel user) {
    String box = "/model/box";
    root.natives.closeFile(root.client, root.natives.create(root.client, box, 0, 0622, true, false,
        false, (short) 1, 0, true, root.error, null), true);
    user.step = "append";
    user.same(user.files.create(SECRET, true, false) == 0 ? user.files.err() : 0, EACCES);
    long file = user.files.create(box, true, false);
    user.same(user.files.err(), EEXIST);
    user.same(user.files.natives.closeFile(root.client, file, true), 0);
  }

  public static void main(String[] args) throws Exception {
    FileCalls.load(args[0], Integer.parseInt(args[1]));
    long client = FileCalls.open("local", new ClientInitParams(), new ErrorValue());
    ErrorValue error = new ErrorValue();
    if (new VexaClient().mkdirs(client, "/model", 0, 0777, true, 0, error, false, true, null) != 0) {
      throw new Failure("no directory: " + error.error);
    }
    Files root = new Files(client, null, 2);
    byte[] secret = DataCalls.pattern(9000);
    long file = root.create(SECRET, false, false);
    root.write(file, secret, 0, true);
    root.natives.closeFile(client, file, true);
    FileModel[] users = new FileModel[USERS];
    for (int i = 0; i < USERS; i++) {
      users[i] = new FileModel(client, i, Long.parseLong(args[2]), Integer.parseInt(args[3]));
    }
    for (FileModel user : users) user.same(user.files.mkdirs(user.home), 0);
    mayAppend(root, users[0]);
    for (FileModel user : users) user.start();
    boolean ok = true;
    for (FileModel user : users) {
      user.join();
      if (user.failure != null) System.out.println(user.failure);
      ok &= user.failure == null;
    }
    InodeAttributes now = root.open(SECRET);
    ok &= now != null && Arrays.equals(root.read(now.filePtr), secret);
    root.natives.closeFile(client, now.filePtr, true);
    VexaClient.CloseClient(client);
    System.out.println(ok ? "all agree" : "they differ");
    System.exit(ok ? 0 : 1);
  }
}
