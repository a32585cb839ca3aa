package com.vexa.fs.jni;

import java.util.ArrayList;
import java.util.List;

// Stands in for the platform's class, which declares the natives of producers and gets their
// callbacks.
class OndrelJniProducer {
  native long OpenProducer(String clientid, int rpcTimeoutMs, boolean hardMount,
      boolean parallelFlushersPerPartition, boolean isIdempotent, long bufferMaxSize,
      long bufferMaxMillis, long metadataMaxAgeMillis, String producerDefaultStreamName,
      Object userInfo);
  native void CloseProducer(long producer);
  native int Flush(long producer);
  native int GetTopicInfo(long producer, String topic);
  native String GetDefaultClusterPath(long producer);
  native int Send(long producer, long producerId, byte[] topicKeyValueHdrs,
      int topicKeyValueHdrsSz, int[] offsets, int[] feedids, long[] jtimestamps,
      int[] jnumheaders, OndrelProducerResult[] ctxs, int numrecords);

  // ---- Its callbacks

  final List<String> calls = new ArrayList<>(); // "records partition error"
  boolean throwing;

  synchronized void handleJniCallbacks(int count, long[] offsets, long[] timestamps,
      OndrelProducerResult[] results, int partition, int error) {
    calls.add(count + " " + partition + " " + error);
    for (int i = 0; i < count; i++) {
      results[i].set(this, offsets[i], timestamps[i], partition, error);
    }
    if (throwing) throw new IllegalStateException("thrown by a callback");
  }

  synchronized void handleJniCallbacks(
      long[] offsets, OndrelProducerResult[] results, int error, int alsoError) {
    calls.add("all " + offsets.length + " " + error + " " + alsoError);
    for (int i = 0; i < offsets.length; i++) {
      results[i].set(this, offsets[i], -1, -1, error);
    }
  }

  synchronized void handleJniTopicMetadata(
      String names, int[] lengths, int[] numFeeds, int count) {
    int at = 0;
    for (int i = 0; i < count; i++) {
      calls.add(names.substring(at, at + lengths[i]) + " had " + numFeeds[i]);
      at += lengths[i];
    }
  }
}

class OndrelProducerResult {
  OndrelJniProducer producer;
  long offset, timestamp;
  int partition, error, timesSet;

  synchronized void set(
      OndrelJniProducer from, long offset, long timestamp, int partition, int error) {
    producer = from;
    this.offset = offset;
    this.timestamp = timestamp;
    this.partition = partition;
    this.error = error;
    timesSet++;
  }
}
