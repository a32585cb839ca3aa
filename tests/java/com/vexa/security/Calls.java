package com.vexa.security;

import static com.vexa.security.JNISecurity.*;

import java.util.Arrays;

// Calls the natives of this package like a Java program. Each method returns what went wrong.
class Calls {
  static final int ENOENT = 2, EIO = 5, EINVAL = 22, ETIME = 62, EBADMSG = 74, EKEYREVOKED = 128;

  static final StringBuilder wrong = new StringBuilder();
  static final MutableErr err = new MutableErr();

  static void load(String library) {
    System.load(library);
  }

  static void check(String what, Object expected, Object actual) {
    if (!expected.equals(actual)) {
      wrong.append(what + ": " + actual + " instead of " + expected + "\n");
    }
  }

  // The error of the last native, which has to return null then.
  static int error(Object result) {
    final int value = result == null ? err.value : 0;
    err.value = 0;
    return value;
  }

  interface Call {
    Object run();
  }

  static void checkThrows(String message, Call call) {
    String actual = "nothing";
    try {
      call.run();
    } catch (IllegalArgumentException | SecurityException e) {
      actual = e.getMessage();
    }
    check("exception", message, actual);
  }

  static String report() {
    final String text = wrong.toString();
    wrong.setLength(0);
    return text;
  }

  static String options() {
    check("Initialize", 0, Initialize());
    check("IsParsingDone", false, IsParsingDone());
    final String early = ": called before Parsing Done", none = ": NULL cluster name argument";
    checkThrows("JNISecurity_IsSecurityEnabled" + early, () -> IsSecurityEnabled("c"));
    checkThrows("JNISecurity_GetClusterOption" + early, () -> GetClusterOption("c", "secure"));
    check("SetClusterOption", 0, SetClusterOption("c", "secure", "true"));
    SetParsingDone();
    check("IsParsingDone", true, IsParsingDone());
    check("IsSecurityEnabled", true, IsSecurityEnabled("c"));
    check("IsKerberosEnabled", false, IsKerberosEnabled("c"));
    check("IsReplayDetectionDisabled", false, IsReplayDetectionDisabled("c"));
    check("GetClusterOption", "true", GetClusterOption("c", "secure"));
    check("unknown option", true, GetClusterOption("c", "x") == null);
    GetZuveHttpsPort("c");
    GetZuvePrincipal("c");
    checkThrows("JNISecurity_IsSecurityEnabled" + none, () -> IsSecurityEnabled(null));
    checkThrows("JNISecurity_IsKerberosEnabled" + none, () -> IsKerberosEnabled(null));
    checkThrows("JNISecurity_IsReplayDetectionDisabled" + none,
        () -> IsReplayDetectionDisabled(null));
    checkThrows("JNISecurity_GetZuveHttpsPort" + none, () -> GetZuveHttpsPort(null));
    checkThrows("JNISecurity_GetZuvePrincipal" + none, () -> GetZuvePrincipal(null));
    checkThrows("JNISecurity_GetClusterOption" + none, () -> GetClusterOption("c", null));
    checkThrows("JNISecurity_SetClusterOption" + none, () -> SetClusterOption("c", "x", null));
    return report();
  }

  static String sealing() {
    final byte[] key = new byte[32], data = {1, 2, 3};
    GenerateRandomBlock(key);
    GenerateRandomBlock(null);
    check("random block", false, Arrays.equals(key, new byte[32]));
    check("random numbers", false, GenerateRandomNumber() == GenerateRandomNumber());
    check("sizes", 5, GetDecryptedSize(GetEncryptedSize(5)));
    final byte[] sealed = Encrypt(key, data, err);
    check("sealed size", 35, sealed.length);
    check("opened", true, Arrays.equals(data, Decrypt(key, sealed, err)));
    check("nothing", 0, Decrypt(key, Encrypt(key, new byte[0], err), err).length);
    check("wrong key", EIO, error(Decrypt(new byte[32], sealed, err)));
    check("short key", EINVAL, error(Encrypt(new byte[5], data, err)));
    check("no key", EINVAL, error(Encrypt(null, data, err)));
    check("no data", EINVAL, error(Decrypt(key, null, err)));
    check("short data", EINVAL, error(Decrypt(key, data, err)));
    check("no holder", true, Decrypt(key, data, null) == null);
    check("hash", 32, GetHash(0, data).length);
    check("hash of null", true, GetHash(0, null) == null);
    final byte[] text = EncodeDataForWritingToKeyFile(data, err);
    check("key file", true, Arrays.equals(data, DecodeDataFromKeyFile(text, err)));
    check("bad text", EIO, error(DecodeDataFromKeyFile(data, err)));
    check("no text", EINVAL, error(DecodeDataFromKeyFile(null, err)));
    check("no data", EINVAL, error(EncodeDataForWritingToKeyFile(null, err)));
    return report();
  }

  static String keys() {
    final byte[] key = new byte[32];
    check("empty slot", ENOENT, error(GetKeyInternal(1, err)));
    check("SetKey", 0, SetKeyInternal(1, key));
    check("GetKey", true, Arrays.equals(key, GetKeyInternal(1, err)));
    check("no key", EINVAL, SetKeyInternal(1, null));
    for (int type : new int[] {-1, 4}) {
      check("SetKey", EINVAL, SetKeyInternal(type, key));
      check("GetKey", EINVAL, error(GetKeyInternal(type, err)));
    }
    check("SetKeyFile", EINVAL, SetKeyFileInternal(0, null));
    final String start = "JNISecurity_PopulateServerKeyAndTicket: ";
    checkThrows(start + "NULL cluster name argument",
        () -> PopulateServerKeyAndTicket(new long[1], null));
    checkThrows(start + "No Bindings passed in argument",
        () -> PopulateServerKeyAndTicket(new long[0], "c"));
    check("null binding", EINVAL, PopulateServerKeyAndTicket(new long[1], "c"));
    return report();
  }

  // Makes a ticket that can be renewed for a minute.
  static byte[] make(int type, int[] gids, long expiry, Object[] addresses) {
    return GenerateTicketAndKeyInternal(type, "ann", 7, gids, null, expiry, 60, true, false, false,
        false, addresses, null, null, false, 0, err);
  }

  // The sealed ticket within a serialised TicketAndKey: its first field, shorter than 16384 bytes.
  static byte[] sealedTicket(byte[] ticketAndKey) {
    final boolean twoBytes = ticketAndKey[1] < 0;
    final int length = ticketAndKey[1] & 127 | (twoBytes ? ticketAndKey[2] << 7 : 0);
    final int start = twoBytes ? 3 : 2;
    return Arrays.copyOfRange(ticketAndKey, start, start + length);
  }

  static String tickets(String ticketFile) {
    final int[] gids = {70, 71};
    final long later = System.currentTimeMillis() / 1000 + 1000;
    SetKeyInternal(1, new byte[32]);
    final byte[] ticket = make(1, gids, later, null);
    check("opened", 0, error(DecryptTicketInternal(sealedTicket(ticket), err)));
    check("opened there", 0, error(DecryptTicketInternal2(sealedTicket(ticket), err, 0x0a000001)));
    final byte[] renewed = RenewTicketAndKeyInternal(1, ticket, gids, later + 5, err);
    check("renewed", 0, error(DecryptTicketInternal(sealedTicket(renewed), err)));
    final byte[] clone = CloneAndGenerateTicket(1, renewed, later, 0, false, err);
    check("cloned", 0, error(DecryptTicketInternal(sealedTicket(clone), err)));
    final byte[] other = GenerateTicketAndKeyUsingServerKeyInternal(
        1, new byte[32], null, 7, gids, later, 0, false, 0, err);
    check("with a key", 0, error(DecryptTicketInternal(sealedTicket(other), err)));

    final byte[] bound = sealedTicket(make(1, gids, later, new Object[] {
        new byte[] {10, 0, 0, 1}, new byte[16], new byte[5], null, "text"}));
    check("address", 0, error(DecryptTicketInternal2(bound, err, 0x0a000001)));
    check("other address", EINVAL, error(DecryptTicketInternal2(bound, err, 0x0a000002)));
    check("no address", 0, error(DecryptTicketInternal(bound, err)));
    check("bad addresses", EINVAL, error(make(1, gids, later, new Object[] {new byte[5]})));
    check("expired", ETIME, error(DecryptTicketInternal(sealedTicket(make(1, gids, 5, null)), err)));

    check("no groups", EINVAL, error(make(1, null, later, null)));
    check("no server key", ENOENT, error(make(2, gids, later, null)));
    check("bad type", EINVAL, error(make(9, gids, later, null)));
    check("no ticket", EINVAL, error(DecryptTicketInternal(null, err)));
    final byte[] bad = {1, 2, 3};
    check("bad ticket", EBADMSG, error(RenewTicketAndKeyInternal(1, bad, gids, later, err)));
    check("no groups", EINVAL, error(RenewTicketAndKeyInternal(1, ticket, null, later, err)));
    check("bad ticket", EBADMSG, error(CloneAndGenerateTicket(1, bad, later, 0, false, err)));
    check("no key", EINVAL, error(GenerateTicketAndKeyUsingServerKeyInternal(
        1, null, null, 7, gids, later, 0, false, 0, err)));
    check("a bad type with a key", EINVAL, error(GenerateTicketAndKeyUsingServerKeyInternal(
        9, new byte[32], null, 7, gids, later, 0, false, 0, err)));

    check("store", 0, SetTicketAndKeyInternal(3, "c", ticket));
    check("store a bad one", EBADMSG, SetTicketAndKeyInternal(3, "c", bad));
    check("store for null", EINVAL, SetTicketAndKeyInternal(3, null, ticket));
    check("store for a bad type", EINVAL, SetTicketAndKeyInternal(4, "c", ticket));
    check("use", 0, UseClusterTicketAsServerTicketInternal());
    check("same", true,
        Arrays.equals(ticket, GetTicketAndKeyForClusterInternal(1, "c", err)));
    check("unknown", ENOENT, error(GetTicketAndKeyForClusterInternal(1, "d", err)));
    check("null", EINVAL, error(GetTicketAndKeyForClusterInternal(1, null, err)));
    check("file", ticketFile, GetUserTicketAndKeyFileLocation());
    check("no file", ENOENT, SetTicketAndKeyFileInternal("/nowhere"));
    check("null file", EINVAL, SetTicketAndKeyFileInternal(null));
    return report();
  }

  static void await(String what, int expected, byte[] sealed) throws InterruptedException {
    int actual = -1;
    for (int i = 0; i < 2000 && actual != expected; ++i) {
      actual = error(DecryptTicketInternal(sealed, err));
      Thread.sleep(actual == expected ? 0 : 10);
    }
    check(what, expected, actual);
  }

  // With the library running: the user's older tickets are refused until the user is taken off the
  // blacklist.
  static String blacklist() throws InterruptedException {
    final int[] uids = {7};
    SetKeyInternal(1, new byte[32]);
    final long later = System.currentTimeMillis() / 1000 + 1000;
    final byte[] ticket = sealedTicket(make(1, new int[1], later, null));
    BlacklistAndCloseConnections(uids, new long[] {Long.MAX_VALUE}, false);
    await("blacklisted", EKEYREVOKED, ticket);
    RemoveFromBlacklist(uids);
    await("forgiven", 0, ticket);
    final String start = "JNISecurity_BlacklistAndCloseConnections: ";
    checkThrows(start + "No user ids to be blacklisted.", () -> blacklist(null, new long[1]));
    checkThrows(start + "No blacklisting times specified.", () -> blacklist(uids, null));
    checkThrows(start + "Number of user ids does not equal number of blacklist times passed",
        () -> blacklist(new int[2], new long[1]));
    checkThrows("JNISecurity_RemoveFromBlacklist: No user ids to be removed.", () -> {
      RemoveFromBlacklist(null);
      return null;
    });
    return report();
  }

  static Object blacklist(int[] uids, long[] times) {
    BlacklistAndCloseConnections(uids, times, false);
    return null;
  }

  static String keyStore(byte[] zuveKey, byte[] dareKey) {
    final boolean enabled = zuveKey != null;
    check("enabled", enabled, IsHSMFeatureEnabled());
    check("DARE key", enabled, DoesDareKeyExist());
    final byte[] key = GetKeyFromHSMInternal(false, err);
    check("ZUVE key", enabled ? 0 : ENOENT, error(key));
    check("ZUVE key", true, Arrays.equals(zuveKey, key));
    check("DARE key", true, Arrays.equals(dareKey, GetKeyFromHSMInternal(true, err)));
    error(null);
    return report();
  }

  // With a cluster that knows the user alice, 2001.
  static String users() {
    check("root", 0, UnixUserGroupHelper.getUserId("root"));
    check("name", "root", UnixUserGroupHelper.getUsername(0));
    check("group", 0, UnixUserGroupHelper.getGroupId("root"));
    check("group's name", "root", UnixUserGroupHelper.getGroupname(0));
    check("groups", 0, UnixUserGroupHelper.getGroups("root")[0]);
    check("members", true, UnixUserGroupHelper.getGroupInfo("nogroup") == null);
    check("login", false, UnixUserGroupHelper.getLoggedinUsername().isEmpty());

    check("alice", 2001, UnixUserGroupHelper.getUserId("alice"));
    check("alice's name", "alice", UnixUserGroupHelper.getUsername(2001));
    check("alice's groups", 2001, UnixUserGroupHelper.getGroups("alice")[0]);
    check("alice's group", 2001, UnixUserGroupHelper.getGroupId("alice"));
    check("its name", "alice", UnixUserGroupHelper.getGroupname(2001));

    checkThrows("Missing username", () -> UnixUserGroupHelper.getUserId(null));
    checkThrows("Missing username", () -> UnixUserGroupHelper.getGroups(null));
    checkThrows("Unknown username", () -> UnixUserGroupHelper.getGroups("nobody else"));
    checkThrows("Unknown username", () -> UnixUserGroupHelper.getUserId("nobody else"));
    checkThrows("Unknown uid", () -> UnixUserGroupHelper.getUsername(123456));
    checkThrows("Unknown gid", () -> UnixUserGroupHelper.getGroupname(123456));
    checkThrows("Missing group name", () -> UnixUserGroupHelper.getGroupId(null));
    checkThrows("Unknown groupname", () -> UnixUserGroupHelper.getGroupId("none"));
    checkThrows("Unknown groupname", () -> UnixUserGroupHelper.getGroupInfo("alice"));
    checkThrows("Missing group name", () -> UnixUserGroupHelper.getGroupInfo(null));
    checkThrows("Unknown username", () -> {
      UnixUserGroupHelper.setUID("nobody else");
      return null;
    });
    UnixUserGroupHelper.setUID(UnixUserGroupHelper.getLoggedinUsername());
    return report();
  }
}
