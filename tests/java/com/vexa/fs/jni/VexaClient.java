package com.vexa.fs.jni;

// Stands in for the platform's class, which declares the natives of the file client.
class VexaClient {
  static native long OpenClient2(String cluster, byte[][] ipaddrs, int[] ports,
      long[] numIpsPerZuve, String auth, boolean dontCache, Object clientInitParams,
      String buildVersion, String patchVersion, boolean bailOutOnLibMismatch, Object errorValue);
  static native void CloseClient(long client);
  static native void forceLocalResolution(long client);
  static native int GetUserInfo(long client, Object userInfo);
  static native int initSpoofedUser(String user, int uid, String group, int gid);
  static native void cleanup();
  static native int getNumAvailRAPages();
  static native int getNumRAPages();

  native int NewFidPath(long client, String user, int cid, int cinum, int uniq, Object userInfo,
      String path, boolean forceUpdate);
  native String getPathFromFid(long client, String user, int cid, int cinum, int uniq,
      Object userInfo, boolean useCache, boolean skipFSCall);
}
