package com.vexa.fs.jni;

// Stands in for the platform's class.
class InodeAttributes {
  String text;
  int cid, cinum, uniq;
  long filesize, chunksize, filePtr;
  boolean compress;

  InodeAttributes(int cid, int cinum, int uniq, long size, long chunkSize, boolean compress,
      long inode) {
    text = cid + "." + cinum + "." + uniq + " " + size + " " + chunkSize + " " + compress + " "
        + inode;
    this.cid = cid;
    this.cinum = cinum;
    this.uniq = uniq;
    filesize = size;
    chunksize = chunkSize;
    this.compress = compress;
    filePtr = inode;
  }

  InodeAttributes() {}
}

// The last place of a reader.
class SecondaryFid {
  int cid, cinum, uniq;
  long offset;
}
