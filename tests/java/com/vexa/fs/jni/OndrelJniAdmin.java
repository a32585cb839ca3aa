package com.vexa.fs.jni;

// Stands in for the platform's class, which declares the natives that administer streams.
class OndrelJniAdmin {
  native long OpenAdmin(Object userInfo);
  native void CloseAdmin(long admin);

  native int CreateStream(long admin, String stream, byte[] descriptor, Object userInfo);
  native int CreateTopic(long admin, String topic, int numFeeds, int timestampType);
  native int CreateTopicWithDefaultFeeds(long admin, String topic, int timestampType);
  native int EditTopic(long admin, String topic, int numFeeds, int timestampType);
  native int DeleteTopic(long admin, String topic);
  native int CompactTopic(long admin, String topic);

  native byte[] GetTopicMetaEntry(long admin, String topic, Object errorValue);
  native byte[] StatTopicFeed(
      long admin, String topic, int feedId, boolean headOnly, Object errorValue);
  native byte[] StatFeedsOnTablet(long admin, String stream, int cid, int cinum, int uniq,
      Object errorValue, Object userInfo);
}

// Natives write errors into any class that has this field.
class OtherErrorValue {
  long before;
  int error = -1;
}
