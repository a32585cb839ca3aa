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

  native JNIFileStatus getattr(long client, String path, boolean needSlashVexa, String authority,
      Object errorValue, Object userInfo);
  native int setattr(long client, String path, int mask, String user, String group, long mtime,
      long atime, int mode, short replication, boolean canCompress, String compressionName,
      long chunkSize, boolean wireSecurityEnabled, boolean audit, boolean diskFlushEnabled,
      Object errorValue, Object userInfo);
  native long getAttrs(long client, long filePtr, Object inodeAttr);
  native JNIFsStatus getStatus(long client);

  native InodeAttributes open(long client, String path, int readWrite, Object errorValue,
      Object userInfo);
  native InodeAttributes openFid(long client, String parentFid, String name, byte[][] ips,
      int[] ports, Object errorValue, Object userInfo);
  native InodeAttributes openFidWithParams(long client, String fid, byte[][] ips, int[] ports,
      long chunkSize, long fileSize, Object errorValue, Object userInfo);
  native int readRPC(long client, long filePtr, Page[] pages, long intendReadTillOffset,
      Object secondaryFid, String parentFid, byte[][] ips, int[] ports, String name,
      Object errorValue, Object inodeAttr, Object userInfo);
  native int writeRPC(long client, long filePtr, Page[] pages, long flushToPos,
      boolean flushToServer, Object userInfo);
  native int flushJniBuffers(long client, long filePtr, long flushToPos);
  native int adviseFile(
      long client, long filePtr, int type, long offset, long count, Object userInfo);
  native int closeFile(long client, long filePtr, boolean doflush);
  native int truncate(long client, String path, long size, Object errorValue, Object userInfo);

  native long create(long client, String path, int mask, int mode, boolean create, boolean append,
      boolean overwrite, short replication, long blockSize, boolean createParent,
      Object errorValue, Object userInfo);
  native long createFid(long client, String parentFid, String name, int mask, int mode,
      long chunkSize, Object errorValue, Object userInfo);
  native long createFid2(long client, String parentFid, String name, int mask, int mode,
      long chunkSize, boolean overwrite, Object errorValue, Object userInfo);
  native int mkdirs(long client, String path, int mask, int mode, boolean compress, long chunkSize,
      Object errorValue, boolean needFid, boolean createParent, Object userInfo);
  native String mkdirsFid(long client, String parentFid, String name, int mask, int mode,
      boolean compress, long chunkSize, Object errorValue, Object userInfo);
  native int remove(long client, String path, boolean recursive, boolean batched,
      Object errorValue, Object userInfo);
  native int removeFid(
      long client, String parentFid, String name, Object errorValue, Object userInfo);
  native int rename(long client, String from, String to, Object errorValue, Object userInfo);
  native void createHardlink(
      long client, String from, String to, Object errorValue, Object userInfo);
  native void createSymlink(long client, String target, String path, boolean createParent,
      int mask, int mode, long chunkSize, Object errorValue, Object userInfo);
  native String readlink(long client, String path, Object errorValue);

  native int NewFidPath(long client, String user, int cid, int cinum, int uniq, Object userInfo,
      String path, boolean forceUpdate);
  native String getPathFromFid(long client, String user, int cid, int cinum, int uniq,
      Object userInfo, boolean useCache, boolean skipFSCall);
}
