package com.vexa.kvstore;

// Stands in for the platform's class.
class KvStoreClient {
  static native long OpenClientWithCid(String cluster, int rootCid, byte[] locData, int zuvePort,
      int numRpcThreads, String coreSiteXmlPath);
  static native void CloseClient(long client);
  static native void setNoDelete(long client, int cid, boolean val);
  static native void setLogLevel(String logLevel);
  static native byte[] lookup(long client, String path);
  static native int gettype(long client, byte[] fid);
  static native int getfiletype(long client, byte[] fid);
  static native int create(long client, String path, int mode, int keytype);
  static native int createdirs(long client, String path, int mode);
  static native int remove(long client, String path);
  static native int rename(long client, String src, String dst);
}
