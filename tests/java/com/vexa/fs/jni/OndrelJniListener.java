package com.vexa.fs.jni;

// Stands in for the platform's class, which declares the natives of consumers.
class OndrelJniListener {
  native long OpenListener(String clientId, String groupId, int rpcTimeoutMs, boolean hardMount,
      boolean autoCommitEnabled, long autoCommitIntervalMillis, Object autoCommitCb,
      long metadataMaxAgeMillis, int fetchMsgMaxBytesPerPartition, int fetchMsgMaxBytes,
      int fetchMinBytes, int fetchMaxWaitMs, String autoResetEarliest, String defaultStream,
      long bufferMaxSize, boolean negativeOffsetOnEof, Object userInfo, int cdcOFType,
      int maxPollRecords);
  native void CloseListener(long listener, long timeout);
  native void Wakeup(long listener);

  native int SubscribeTopics(long listener, String[] topics, Object callback);
  native int SubscribeRegex(long listener, String regex, Object callback);
  native int AssignFeeds(long listener, String[] topics, int[] feedIds);
  native int Unsubscribe(long listener);
  native int Pause(long listener, String[] topics, int[] feedIds);
  native int Resume(long listener, String[] topics, int[] feedIds);

  native int AssignmentList(long listener, NativeData result);
  native int Paused(long listener, NativeData result);
  native int SubscriptionList(long listener, Object result);
  native int GetTopicsFromStream(long listener, String stream, Object result);
  native int GetTopicInfo(long listener, String topic);
  native int TopicRefresherRegex(long listener, String regex, Object callback);
  native int TopicRefresherList(long listener, String[] topics, Object callback);
  native byte[] Join(long listener, byte[] desc, Object callback);

  native int Poll(long listener, long timeout, NativeData result);
  native int Commit(long listener, String[] topics, int[] feedIds, long[] offsets,
      String[] metadatas, boolean sync, Object callback);
  native int CommitAll(long listener, boolean sync, Object callback);
  native int Seek(long listener, String[] topics, int[] feedIds, long[] offsets);
  native int QueryCursor(long listener, String topic, int feedId, Object result);
  native int QueryPosition(long listener, String topic, int feedId, NativeData result);
  native int EndOffsets(
      long listener, String[] topics, int[] feedIds, long[] offsets, int timeoutMs);
  native int OffsetsForTimes(long listener, String[] topics, int[] feedIds, int timeoutMs,
      long[] times, long[] outOffsets, long[] outTimes);
}
