package com.vexa.security;

// Stands in for the platform's class.
public class JNISecurity {
  public static class MutableErr {
    int value;

    void SetValue(int v) {
      value = v;
    }
  }

  static native int Initialize();

  static native boolean IsSecurityEnabled(String cluster);

  static native boolean IsKerberosEnabled(String cluster);

  static native boolean IsReplayDetectionDisabled(String cluster);

  static native int GetZuveHttpsPort(String cluster);

  static native String GetZuvePrincipal(String cluster);

  static native boolean IsParsingDone();

  public static native void SetParsingDone();

  public static native int SetClusterOption(String cluster, String key, String value);

  static native String GetClusterOption(String cluster, String key);

  static native long GenerateRandomNumber();

  static native void GenerateRandomBlock(byte[] block);

  static native byte[] GetHash(int type, byte[] data);

  static native int GetEncryptedSize(int size);

  static native int GetDecryptedSize(int size);

  static native byte[] Encrypt(byte[] key, byte[] data, MutableErr err);

  static native byte[] Decrypt(byte[] key, byte[] data, MutableErr err);

  static native int SetKeyFileInternal(int type, String file);

  static native byte[] EncodeDataForWritingToKeyFile(byte[] data, MutableErr err);

  static native byte[] DecodeDataFromKeyFile(byte[] text, MutableErr err);

  static native int SetTicketAndKeyFileInternal(String file);

  static native int UseClusterTicketAsServerTicketInternal();

  static native String GetUserTicketAndKeyFileLocation();

  static native int PopulateServerKeyAndTicket(long[] bindings, String cluster);

  static native void BlacklistAndCloseConnections(int[] uids, long[] times, boolean reinit);

  static native void RemoveFromBlacklist(int[] uids);

  static native boolean IsHSMFeatureEnabled();

  static native boolean DoesDareKeyExist();

  static native byte[] GetKeyFromHSMInternal(boolean isDare, MutableErr err);

  static native byte[] GetKeyInternal(int type, MutableErr err);

  public static native int SetKeyInternal(int type, byte[] key);

  public static native int SetTicketAndKeyInternal(int type, String cluster, byte[] ticket);

  static native byte[] DecryptTicketInternal(byte[] sealed, MutableErr err);

  static native byte[] DecryptTicketInternal2(byte[] sealed, MutableErr err, int clientIp);

  static native byte[] GetTicketAndKeyForClusterInternal(int type, String cluster, MutableErr err);

  public static native byte[] GenerateTicketAndKeyUsingServerKeyInternal(
      int type, byte[] key, String user, int uid, int[] gids, long expiry, long maxRenewal,
      boolean isExternal, long clusterOps, MutableErr err);

  static native byte[] CloneAndGenerateTicket(
      int type, byte[] ticket, long expiry, long maxRenewal, boolean isExternal, MutableErr err);

  static native byte[] RenewTicketAndKeyInternal(
      int type, byte[] ticket, int[] gids, long expiry, MutableErr err);

  static native byte[] GenerateTicketAndKeyInternal(
      int type, String user, int uid, int[] gids, int[] rids, long expiry, long maxRenewal,
      boolean isExternal, boolean canImpersonate, boolean canGenerateTicket, boolean isTenant,
      Object[] addresses, int[] impersonatedUids, int[] impersonatedGids, boolean isTemporary,
      long clusterOps, MutableErr err);
}
