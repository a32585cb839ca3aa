package com.vexa.fs.jni;

// Stands in for the platform's class.
class JNIFileStatus {
  long cookie;

  JNIFileStatus(int cid, int cinum, int uniq, String path, String type, boolean isDir,
      boolean isFile, long mtime, long ctime, long cookie, String authority) {
    this(0, isDir, false, isFile, 0, 0, mtime, 0, (short) 0, null, null, authority, null, path,
        false, null, false, cid, cinum, uniq, null, 0, 0, 0, 0, false, false, 0, type, null, 0, 0,
        0, 0, 0, 0, ctime, 0, false);
    this.cookie = cookie;
  }

  final long size, chunkSize, mtime, atime, blocks, ctime;
  final boolean isDir, isTable, isFile, compress, hasAce, wireSecurity, audit, diskFlush;
  final int replication, nlink, volLinkType, major, minor;
  final int[] volumeLink, parent;
  final short mode;
  final String owner, group, authority, target, path, compression, volume, type, subType;
  final String fid;

  JNIFileStatus(long size, boolean isDir, boolean isTable, boolean isFile, int replication,
      long chunkSize, long mtime, long atime, short mode, String owner, String group,
      String authority, String target, String path, boolean compress, String compression,
      boolean hasAce, int cid, int cinum, int uniq, String volume, int volCid, int volCinum,
      int volUniq, int volLinkType, boolean wireSecurity, boolean audit, int nlink, String type,
      String subType, int parentCid, int parentCinum, int parentUniq, int major, int minor,
      long blocks, long ctime, long unused, boolean diskFlush) {
    this.size = size;
    this.isDir = isDir;
    this.isTable = isTable;
    this.isFile = isFile;
    this.replication = replication;
    this.chunkSize = chunkSize;
    this.mtime = mtime;
    this.atime = atime;
    this.mode = mode;
    this.owner = owner;
    this.group = group;
    this.authority = authority;
    this.target = target;
    this.path = path;
    this.compress = compress;
    this.compression = compression;
    this.hasAce = hasAce;
    this.fid = cid + "." + cinum + "." + uniq;
    this.volume = volume;
    this.volumeLink = volume == null ? null : new int[] {volCid, volCinum, volUniq};
    this.volLinkType = volLinkType;
    this.wireSecurity = wireSecurity;
    this.audit = audit;
    this.nlink = nlink;
    this.type = type;
    this.subType = subType;
    this.parent = new int[] {parentCid, parentCinum, parentUniq};
    this.major = major;
    this.minor = minor;
    this.blocks = blocks;
    this.ctime = ctime;
    this.diskFlush = diskFlush;
  }
}
