// Callbacks of consumers whose programs are Java's. An object that is null isn't called.
#pragma once

#include <jni.h>

#include "fs/client/fileclient/cc/java/jni_callback.h"
#include "fs/client/ondrel/cc/listener/callbacks.h"

namespace vexa::fs {

class ListenerRebalanceCallbackJNI final : public ListenerRebalanceCallback {
 public:
  ListenerRebalanceCallbackJNI(JNIEnv* env, jobject callback);
  void DoPartitionAssignCallback(const TopicFeeds& feeds) override;
  void DoPartitionRevokeCallback(const TopicFeeds& feeds) override;

 private:
  // Declared before the ids, as their initializers look the methods up through it and members are
  // initialized in order of declaration.
  const JavaCallback callback_;
  // Both methods share one signature, so JNI wouldn't notice if the two ids were exchanged.
  const jmethodID assignCbID_, revokeCbID_;
};

class ListenerCommitCallbackJNI final : public ListenerCommitCallback {
 public:
  ListenerCommitCallbackJNI(JNIEnv* env, jobject callback);
  // Runs on the committing thread if that waits for the commit, else on an executor's, and without
  // the consumer's lock either way. `err` is 0, the first error among the partitions, or EINVAL
  // for a refused commit.
  void OnCommitCompletion(const CommittedOffsets& committed, int err) override;

 private:
  const JavaCallback callback_;
  const jmethodID cbID_;
};

class TopicRefresherCallbackJNI final : public TopicRefresherCallback {
 public:
  TopicRefresherCallbackJNI(JNIEnv* env, jobject callback);
  void DoUpdateTopicsCallback(const TopicFeeds& feeds) override;

 private:
  const JavaCallback callback_;
  const jmethodID updateCbID_;
};

class OndrelJoinCallbackJNI final : public OndrelJoinCallback {
 public:
  OndrelJoinCallbackJNI(JNIEnv* env, jobject callback);
  void OnJoin(const JoinGroupInfo& info) override { NotifyEvent(info, joinCbID_); }
  void OnRejoin(const JoinGroupInfo& info) override { NotifyEvent(info, rejoinCbID_); }

 private:
  // `method` must be joinCbID_ or rejoinCbID_, which both take a single byte[].
  void NotifyEvent(const JoinGroupInfo& info, jmethodID method) const;

  const JavaCallback callback_;
  const jmethodID joinCbID_, rejoinCbID_;
};

}  // namespace vexa::fs
