package com.vexa.fs.jni;

import java.nio.ByteBuffer;

// Stands in for the platform's class.
class Page {
  boolean isCompressed;
  ByteBuffer bbuf;
  int validStart, validLen;
  long pageId;

  native boolean allocateByteBuf(int size, boolean inShm, boolean allocateForRA);
  native int releaseMemory(Object bbuf, boolean inShm, boolean allocatedForRA);
  native int decompress();
}
