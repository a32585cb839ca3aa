package com.vexa.fs.jni;

import java.util.Arrays;
import java.util.HashSet;
import java.util.Set;

// Lists and describes files that its test has made. Started with the library's path and the name of
// a method; prints what went wrong.
public class TreeProgram {
  static final VexaClient natives = new VexaClient();
  static long client;
  static ErrorValue error = new ErrorValue();

  public static void main(String[] args) throws Exception {
    System.load(args[0]);
    client = VexaClient.OpenClient2("local", new byte[0][], new int[0], new long[0], "local:7222",
        false, new ClientInitParams(), null, null, false, error);
    check(client != 0, "open: " + error.error);
    error.error = 0;
    TreeProgram.class.getDeclaredMethod(args[1]).invoke(null);
    VexaClient.CloseClient(client);
    System.out.println("done");
    System.exit(0);
  }

  static void check(boolean ok, Object what) {
    if (!ok)
      System.out.println("failed: " + what);
  }

  // Compares texts, and the error of the last call.
  static void expect(Object expected, Object found, int err, String what) {
    if (!String.valueOf(expected).equals(String.valueOf(found)) || error.error != err) {
      System.out.println(what + ": " + found + ", error " + error.error);
    }
    error = new ErrorValue();
    error.error = 0;
  }

  // ---- Lists

  // /large has 100,000 files, too many to fit into the heap at once.
  static void large() {
    Set<Integer> names = new HashSet<>();
    long cookie = 0;
    int cid = 0, cinum = 0, uniq = 0, pages = 0;
    for (;; pages++) {
      JNIFileStatus[] page = natives.readdirlite(
          client, "/large", cid, cinum, uniq, 3000, cookie, false, null, error, null);
      if (page == null) {
        check(false, "page " + pages + ": " + error.error);
        return;
      }
      if (page.length == 0)
        break;
      for (JNIFileStatus file : page) {
        names.add(Integer.valueOf(file.path.substring("/large/entry".length())));
        if (!file.isFile || !file.authority.equals("local:7222"))
          check(false, file.path);
      }
      cookie = page[page.length - 1].cookie;
      // From here on, the directory is listed by its id.
      String[] fid = new String[0];
      for (JNIFileStatus file :
          natives.readdirplus(client, "/", false, false, false, null, error, null)) {
        if (file.path.equals("/large"))
          fid = file.fid.split("\\.");
      }
      cid = Integer.parseInt(fid[0]);
      cinum = Integer.parseInt(fid[1]);
      uniq = Integer.parseInt(fid[2]);
    }
    check(names.size() == 100000 && pages == 34, names.size() + " names in " + pages + " pages");
    VexaFileCount count = natives.fileCount(client, "/large", error, null);
    expect("100001 1 100000 0 0 0 0 0", count.text, 0, "count");
  }

  static String describe(JNIFileStatus[] files) {
    if (files == null)
      return "null";
    StringBuilder text = new StringBuilder();
    for (JNIFileStatus file : files) {
      text.append(file.path).append(' ').append(file.type).append(' ').append(file.target);
      text.append(' ').append(file.owner).append(',');
    }
    return text.toString();
  }

  // /d has a file, a directory with a link up and a file, and a link to nowhere.
  static void lists() {
    String all = "/d/f FTRegular null root,/d/e FTDirectory null root,/d/l FTSymLink /none root,";
    for (String path : new String[] {"/d", "/d/", "/d/e/up"}) {
      expect(all.replace("/d/", path.endsWith("/") ? path : path + "/"),
          describe(natives.readdirplus(client, path, false, false, false, null, error, null)), 0,
          path);
    }
    expect("/vexa/local//d/e/g FTRegular null root,/vexa/local//d/e/up FTSymLink .. root,",
        describe(natives.readdirplus(client, "/d/e", false, true, false, null, error, null)), 0,
        "with the cluster");
    expect("",
        describe(natives.readdirplus(client, "/empty", false, false, false, null, error, null)), 0,
        "empty");
    int[] errors = {2, 22, 22};
    String[] wrong = {"/none", "", null};
    for (int i = 0; i < wrong.length; i++) {
      expect(null, natives.readdirplus(client, wrong[i], false, false, false, null, error, null),
          errors[i], "readdirplus " + wrong[i]);
      expect(null, natives.readdirlite(client, wrong[i], 0, 0, 0, 0, 0, false, null, error, null),
          errors[i], "readdirlite " + wrong[i]);
      expect(errors[i], natives.listdirlite(client, wrong[i], null, error, null), errors[i],
          "listdirlite " + wrong[i]);
      expect(null, natives.fileCount(client, wrong[i], error, null), errors[i],
          "fileCount " + wrong[i]);
    }
    expect(null, natives.readdirplus(0, "/d", false, false, false, null, error, null), 22,
        "no client");
    expect(null, natives.readdirlite(client, "/d", 0, 0, 0, -1, 0, false, null, error, null), 22,
        "count");
    expect(0, natives.listdirlite(client, "/d", null, error, null), 0, "listdirlite");
    expect("6 2 2 2 0 0 0 0", natives.fileCount(client, "/d", error, null).text, 0, "fileCount");
    expect("1 0 0 1 0 0 0 0", natives.fileCount(client, "/d/e/up", error, null).text, 0, "a link");
    expect("1 0 1 0 0 0 0 0", natives.fileCount(client, "/d/f", error, null).text, 0, "a file");
    // The link leads to another cluster.
    expect("3 2 1 0 0 0 0 0", natives.fileCount(client, "/d2/away/there", error, null).text, 0,
        "fileCount elsewhere");
    natives.readdirplus(client, "/d2/away/there", false, false, false, null, error, null);
    String trail = error.trailpath;
    expect("/vexa/other/there", trail, 136, "readdirplus elsewhere");
  }

  // ---- Policies: the test has made a tree with links, whose top refuses the first change

  static void policies() {
    String names = "public,secret";
    int[] ids = natives.getsecuritypolicyids(client, names + ",", error, null);
    expect("[1, 3]", Arrays.toString(ids), 0, "ids");
    expect(names, natives.getsecuritypolicynames(client, ids, error, null), 0, "names");
    expect("", natives.getsecuritypolicynames(client, new int[0], error, null), 0, "no names");
    expect("[1]",
        Arrays.toString(natives.getsecuritypolicyids(client, "public,none,secret", error, null)), 2,
        "an unknown name");
    expect("public", natives.getsecuritypolicynames(client, new int[] {1, 99}, error, null), 2,
        "an unknown id");
    expect(null, natives.getsecuritypolicyids(client, "", error, null), 22, "empty text");
    expect(2, natives.getsecuritypolicyinfo(client, error, null).length, 0, "info");

    expect(13, natives.addsecuritypolicies(client, "/tree", ids, true, null), 0, "add");
    expect(0, natives.printsecuritypolicies(client, "/tree/d/f", false, null), 0, "print");
    expect(
        0, natives.removesecuritypolicies(client, "/tree", new int[] {3}, true, null), 0, "remove");
    expect(0, natives.printsecuritypolicies(client, "/tree", true, null), 0, "print all");
    int[][] wrong = {null, {}, {7, 3, 7}};
    for (int[] some : wrong) {
      expect(22, natives.addsecuritypolicies(client, "/tree", some, true, null), 0,
          Arrays.toString(some));
    }
    expect(22, natives.setsecuritypolicies(client, "", new int[0], true, null), 0, "no path");
    expect(22, natives.setsecuritypolicies(client, null, new int[0], true, null), 0, "null path");
    expect(0, natives.setsecuritypolicies(client, "/tree/d/f", new int[0], true, null), 0, "set");
    expect(0, natives.printsecuritypolicies(client, "/tree/d/f", false, null), 0, "print");
  }

  // ---- Everything else, on /x

  static void attributes() {
    byte[] value = {1, 2, 3};
    String name = "user.color", f = "/x/f";
    expect(0, natives.setxattr(client, f, name, value, error, null), 0, "setxattr");
    // As a server sends it: status 0, then the value.
    expect("[8, 0, 18, 3, 1, 2, 3]",
        Arrays.toString(natives.getxattr(client, f, name, error, null)), 0, "getxattr");
    expect("\b\0\22\nuser.color", new String(natives.listxattr(client, f, error, null)), 0,
        "listxattr");
    expect(0, natives.removexattr(client, f, name, error, null), 0, "removexattr");
    expect(null, natives.getxattr(client, f, name, error, null), 61, "a removed one");
    expect(22, natives.setxattr(client, f, "color", value, error, null), 22, "no such kind");
    expect(22, natives.setxattr(client, f, "ace", value, error, null), 22, "ace");
    expect(22, natives.removexattr(client, f, "ace", error, null), 22, "remove ace");
    expect(22, natives.setxattr(client, f, null, value, error, null), 22, "no name");
    expect(22, natives.setxattr(client, f, name, null, error, null), 0, "no value");
    expect(-1, natives.setxattr(client, null, name, value, error, null), 0, "no path");
    expect(22, natives.setxattr(client, "", name, value, error, null), 22, "empty path");
    expect(2, natives.setxattr(client, "/none", name, value, error, null), 2, "no file");
    expect(136, natives.setxattr(client, "/away/f", name, value, error, null), 136, "elsewhere");
    expect(5, natives.getuserpermission(client, f, 5, error, null), 0, "permission");
    expect(-1, natives.getuserpermission(client, null, 5, error, null), 0, "permission of null");

    // Access types 2 ("w") and 1 ("r"), and one that doesn't exist.
    byte[] aces = {10, 5, 8, 2, 18, 1, 'w', 10, 5, 8, 1, 18, 1, 'r', 10, 5, 8, 7, 18, 1, 'x'};
    expect(0, natives.setace(client, f, aces, true, null, error, null), 0, "setace");
    String stored = "10, 5, 8, 1, 18, 1, 114, 10, 5, 8, 2, 18, 1, 119";
    expect("[8, 0, 18, 14, " + stored + "]", aces(f), 0, "getace");
    byte[] more = {10, 5, 8, 1, 18, 1, 'R'};
    expect(0, natives.setace(client, f, more, false, "/x", error, null), 0, "merge");
    expect("[8, 0, 18, 14, " + stored.replace("114", "82") + "]", aces(f), 0, "merged");
    expect(136, natives.setace(client, "/away/f", more, false, null, error, null), 136, "away");
    expect(22, natives.setace(client, f, new byte[] {1}, true, null, error, null), 22, "no aces");
    expect(22, natives.setace(client, f, more, true, "", error, null), 22, "no hint");
    expect(0, natives.delace(client, f, error, null), 0, "delace");
    expect(null, natives.getace(client, f, error, null, -1), 61, "no aces any more");

    VexaDataMask[] masks = natives.getalldatamasks(client, error, null);
    for (VexaDataMask mask : masks) {
      VexaDataMask same = natives.getdatamask(client, mask.name, error, null);
      expect(mask.id + mask.descr + Arrays.toString(mask.app),
          same.id + same.descr + Arrays.toString(same.app), 0, mask.name);
      expect(mask.name, natives.getdatamasknamefromid(client, mask.id, error, null), 0, "by id");
    }
    expect("[String, Array]", Arrays.toString(masks[1].app), 0, masks[1].name);
    expect(null, natives.getdatamask(client, "none", error, null), 2, "mask");
    expect(null, natives.getdatamask(client, null, error, null), 22, "mask null");
    expect(null, natives.getdatamasknamefromid(client, 0, error, null), 2, "mask 0");
  }

  // Leaves out the id of the file.
  static String aces(String path) {
    return Arrays.toString(Arrays.copyOf(natives.getace(client, path, error, null, -1), 18));
  }

  static void volumes() {
    int volId = 1;
    while (volId < 100 && !"extra".equals(natives.getVolName(client, volId, null))) volId++;
    expect("extra", natives.getVolNameCached(client, volId, null), 0, "name");
    expect(null, natives.getVolName(client, 12345, null), 0, "no volume");

    expect(0, natives.createVolLink(client, "extra", "/x/link/", true, false, null), 0, "link");
    expect(17, natives.createVolLink(client, "extra", "/x/link", true, false, null), 0, "again");
    expect(2, natives.createVolLink(client, "extra", "/none/l", true, false, null), 0, "where");
    expect(-1, natives.createVolLink(client, "extra", "l", true, false, null), 0, "no slash");
    expect(22, natives.createVolLink(client, "extra", "//", true, false, null), 0, "the root");
    expect(-1, natives.createVolLink(client, null, "/l", true, false, null), 0, "no volume");
    expect(0, natives.deleteVolLink(client, "/x/link", null), 0, "unlink");
    expect(2, natives.deleteVolLink(client, "/x/link", null), 0, "unlink again");
    expect(-1, natives.deleteVolLink(client, "/none/link", null), 0, "unlink where");

    expect(0, natives.mountVolume(client, "extra", "/x/m", null, null, 0755), 0, "mount");
    String[] d = null;
    for (JNIFileStatus s :
        natives.readdirplus(client, "/", false, false, false, null, error, null)) {
      if (s.path.equals("/x"))
        d = s.fid.split("\\.");
    }
    int[] fid = Arrays.stream(d).mapToInt(Integer::parseInt).toArray();
    expect(22, natives.unmountVolume(client, "extra", "/", null, fid[0], fid[1], fid[2], null), 0,
        "unmount the root");
    expect(0, natives.unmountVolume(client, "extra", "/x/m", null, fid[0], fid[1], fid[2], null), 0,
        "unmount");
    expect(-1, natives.mountVolume(client, "extra", null, null, null, 0755), 0, "mount nowhere");

    expect(0, natives.createSnapshot(client, "root", 1, fid[0], "s1", false, 0, null, null), 0,
        "snapshot");
    expect(-1, natives.createSnapshot(client, "root", 1, fid[0], null, false, 0, null, null), 0,
        "snapshot without a name");
  }

  // /x/big has 1,000,000 bytes in chunks of 262,144.
  static void places() {
    JNIBlockLocation[] blocks =
        natives.getBlockInfo(client, "/x/big", 100, Long.MAX_VALUE, true, true, false, error);
    StringBuilder text = new StringBuilder();
    for (JNIBlockLocation b : blocks) {
      text.append(b.offset).append('+').append(b.length).append(' ');
      check(b.names.length > 0 && b.names[0].startsWith(b.hosts[0] + ":"), b.names[0]);
      check(Arrays.asList(b.names).contains(b.master), b.master);
    }
    expect("100+65436 65536+196608 262144+262144 524288+262144 786432+213568 ", text, 0, "blocks");
    expect(null, natives.getBlockInfo(client, "/x/big", 1000000, 1, true, true, false, error), 0,
        "behind the end");
    expect(null, natives.getBlockInfo(client, "/none", 0, 1, true, true, false, error), 0, "none");
    expect(null, natives.getBlockInfo(client, "/x/big", -1, 1, true, true, false, error), 22, "-1");
    expect(1, natives.getBlockInfo(client, "/x", 0, 1, true, true, false, error).length, 0, "dir");

    int cid = Integer.parseInt(blocks[0].fid.substring(0, blocks[0].fid.indexOf('.')));
    long[] servers = VexaClient.getFidServers(client, cid);
    expect(127L << 24 | 1, servers[0] >>> 32, 0, "address");
    String master = natives.getServerForCid(client, cid, error);
    expect(blocks[0].master, master, 0, "master");
    check(VexaClient.getFidServers(client, 99999) == null, "servers of nothing");
    check(natives.getServerForCid(client, 99999, error) == null && error.error > 0, "master");
    error.error = 0;
    check(natives.getContainerInfo(client, new int[] {cid}, error, null).length > 10, "info");
    expect(null, natives.getContainerInfo(client, null, error, null), 22, "no containers");
    String zk = VexaClient.getZkConnectString(client, false);
    expect(zk, VexaClient.getZkConnectString(client, true), 0, "coordination");
    check(zk != null, "coordination service");

    // The test makes the server answer with two gateways.
    GatewaySource source = new GatewaySource();
    IPPort[] gateways =
        VexaClient.getGatewayIps(client, "/x/f", "other", false, source, error, null);
    expect("[[10, 0, 0, 1], [10, 0, 0, 2]] 7000",
        Arrays.deepToString(gateways[0].ips) + " " + gateways[0].port, 0, "gateway");
    expect(2, source.source, 0, "source");
    expect(null, VexaClient.getGatewayIps(client, null, null, false, null, error, null), 22,
        "gateways of nothing");
    check(natives.fetchGNSClusters(client).length > 0, "clusters");
    expect("[8, 0]",
        Arrays.toString(natives.creates3bucket(client, "/x", "b", error, null, null, 0, false, 0)),
        0, "bucket");
    expect("[8, 0]", Arrays.toString(natives.removes3bucket(client, "b", error, null, null)), 0,
        "removed bucket");
    expect("[8, 22]", Arrays.toString(natives.removes3bucket(client, "", error, null, null)), 22,
        "no bucket");
    expect("0 null 0 0 0 null 0 0 0 0",
        natives.tierOp(client, 7, "/x/f", false, false, 0, 0, 0, error, null).text, 0, "tierOp");
    expect(null, natives.tierOp(client, 0, "", false, false, 0, 0, 0, error, null), 22, "tier");
  }
}
