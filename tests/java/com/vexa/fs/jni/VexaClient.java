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

  native void modifytableattr(long client, String path, byte[] attr, byte[] aces, boolean genUuid,
      int securityPolicyOp, Object errorValue, Object userInfo);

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

  native JNIFileStatus[] readdirplus(long client, String path, boolean showVols,
      boolean needSlashVexa, boolean showHidden, String authority, Object errorValue,
      Object userInfo);
  native JNIFileStatus[] readdirlite(long client, String path, int cid, int cinum, int uniq,
      int count, long cookie, boolean showHidden, String authority, Object errorValue,
      Object userInfo);
  native int listdirlite(
      long client, String path, String authority, Object errorValue, Object userInfo);
  native VexaFileCount fileCount(long client, String path, Object errorValue, Object userInfo);

  native byte[] scanKV(long client, String path, byte[] start, byte[] end, int maxKeys,
      boolean fromFsck, Object errorValue);
  native byte[] scankvgivenfid(
      long client, byte[] fid, byte[] start, byte[] end, Object errorValue);
  native byte[] lookupkv(long client, String path, byte[] key, Object errorValue);

  native JNIBlockLocation[] getBlockInfo(long client, String path, long start, long length,
      boolean usePrimaryFid, boolean needDiskBlocks, boolean fullBlockInfo, Object errorValue);
  static native long[] getFidServers(long client, int cid);
  native String getServerForCid(long client, int cid, Object errorValue);
  native byte[] getContainerInfo(long client, int[] cids, Object errorValue, Object userInfo);
  static native String getZkConnectString(long client, boolean cached);

  native String getVolName(long client, int volId, Object userInfo);
  native String getVolNameCached(long client, int volId, Object userInfo);
  native int createVolLink(
      long client, String volume, String link, boolean writeable, boolean hidden, Object userInfo);
  native int deleteVolLink(long client, String link, Object userInfo);
  native int mountVolume(
      long client, String volume, String path, String user, Object userInfo, int mode);
  native int unmountVolume(long client, String volume, String path, String user, int cid, int cinum,
      int uniq, Object userInfo);
  native int createSnapshotLite(long client, String volume, int volId, int rootCid, String snapshot,
      boolean isMirror, long expirationTime, String user, Object userInfo, long clusterOps);
  native int createSnapshot(long client, String volume, int volId, int rootCid, String snapshot,
      boolean isMirror, long expirationTime, String user, Object userInfo);

  native byte[] fetchGNSClusters(long client);
  static native IPPort[] getGatewayIps(long client, String file, String cluster, boolean skipCache,
      Object source, Object errorValue, Object userInfo);
  native byte[] creates3bucket(long client, String parent, String bucket, Object errorValue,
      Object userInfo, String domain, int account, boolean worm, long owner);
  native byte[] removes3bucket(
      long client, String bucket, Object errorValue, Object userInfo, String domain);
  native JNIFileTierStatus tierOp(long client, int op, String path, boolean verbose,
      boolean blocking, long shaHigh, long shaLow, long uniq, Object errorValue, Object userInfo);

  native int addsecuritypolicies(
      long client, String path, int[] ids, boolean recursive, Object userInfo);
  native int setsecuritypolicies(
      long client, String path, int[] ids, boolean recursive, Object userInfo);
  native int removesecuritypolicies(
      long client, String path, int[] ids, boolean recursive, Object userInfo);
  native int printsecuritypolicies(long client, String path, boolean recursive, Object userInfo);
  native int[] getsecuritypolicyids(long client, String names, Object errorValue, Object userInfo);
  native String getsecuritypolicynames(long client, int[] ids, Object errorValue, Object userInfo);
  native VexaSecurityPolicy[] getsecuritypolicyinfo(
      long client, Object errorValue, Object userInfo);

  native VexaDataMask[] getalldatamasks(long client, Object errorValue, Object userInfo);
  native VexaDataMask getdatamask(long client, String name, Object errorValue, Object userInfo);
  native String getdatamasknamefromid(long client, int id, Object errorValue, Object userInfo);

  native int setxattr(
      long client, String path, String name, byte[] value, Object errorValue, Object userInfo);
  native byte[] getxattr(long client, String path, String name, Object errorValue, Object userInfo);
  native int removexattr(long client, String path, String name, Object errorValue, Object userInfo);
  native byte[] listxattr(long client, String path, Object errorValue, Object userInfo);
  native int getuserpermission(
      long client, String path, int bits, Object errorValue, Object userInfo);
  native byte[] getace(
      long client, String path, Object errorValue, Object userInfo, int serverIndex);
  native int setace(long client, String path, byte[] aces, boolean isSet, String hintPath,
      Object errorValue, Object userInfo);
  native int delace(long client, String path, Object errorValue, Object userInfo);
}
