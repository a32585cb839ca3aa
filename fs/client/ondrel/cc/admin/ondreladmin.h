// Creates streams, and administers their topics. Java tools are its only callers:
// jni_OndrelJniAdmin.cc. The code is in streamcreate.cc and topicadmin.cc.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "fs/client/ondrel/cc/ondrelclient.h"

namespace vexa::fs {

struct Fid;
class OndrelStreamDescriptor;
class OndrelTopicMetaEntry;
class TopicFeedStatInfo;
class TopicFeedStatResponse;

// Any thread may call it, several at a time; all calls wait for servers and return 0 or an errno
// value. Streams don't stay open between them. Topics are given by their full names, as in
// topicname.h.
//
// The operations on topics act for the object's user, and the calling thread does so from then on.
class OndrelAdmin final : public OndrelClient {
 public:
  // Null when the default cluster can't be reached, or the user isn't known. Both arguments may be
  // null: the defaults, and the process's own user.
  static std::unique_ptr<OndrelAdmin> GetAdmin(const OndrelConfig* config,
                                               ApiCommonUserInfo* userInfo);

  // Creates it for this user, or for the thread's user when that is null; the thread acts for the
  // given user from then on. When a step fails, what was already made of the stream stays on the
  // cluster, without a name.
  int CreateStream(std::string_view streamName, const OndrelStreamDescriptor& descriptor,
                   ApiCommonUserInfo* userInfo);

  int CreateTopic(std::string_view fullName, int32_t numFeeds, OndrelTimestampType type);
  // The topic gets as many partitions as the stream's default says.
  int CreateTopic(std::string_view fullName, OndrelTimestampType type);
  // Adds partitions until there are `numFeeds`. 0 and NoTimestampType change nothing.
  int EditTopic(std::string_view fullName, int32_t numFeeds, OndrelTimestampType type);
  int DeleteTopic(std::string_view fullName);
  // Starts it at once, if the stream's log is compacted at all.
  int CompactTopic(std::string_view fullName);
  // Also finds deleted topics, and tells how far the topic's compaction has come.
  int GetTopicMetaEntry(std::string_view fullName, OndrelTopicMetaEntry* entry);
  // `headOnly`: tells only where the partition ends.
  int StatTopicFeed(std::string_view fullName, int32_t feedId, bool headOnly,
                    TopicFeedStatInfo* info);
  // For the partitions in one tablet. Acts for the thread's user.
  int StatFeedsOnTablet(std::string_view streamName, const Fid& tablet,
                        TopicFeedStatResponse* reply);

 private:
  explicit OndrelAdmin(const OndrelConfig* config) : OndrelClient(kNone, config) {}

  using TopicOp =
      std::function<int(const OndrelStreamInfo& stream, const OndrelStreamDefaults& defaults,
                        const std::string& topic)>;

  int Begin(std::string_view fullName, std::string_view* stream, std::string* topic);
  int OnTopic(std::string_view fullName, const TopicOp& op);
  int CreateTopicWith(std::string_view fullName, int32_t numFeeds, OndrelTimestampType type);
};

}  // namespace vexa::fs
