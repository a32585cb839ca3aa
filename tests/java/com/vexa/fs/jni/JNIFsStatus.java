package com.vexa.fs.jni;

// Stands in for the platform's class.
class JNIFsStatus {
  final long capacity, used, remaining;

  JNIFsStatus(long capacity, long used, long remaining) {
    this.capacity = capacity;
    this.used = used;
    this.remaining = remaining;
  }
}
