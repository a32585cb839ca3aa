// Finds out which of some topics exist, for programs that want to know it without reading them.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <utility>

#include "fs/client/ondrel/cc/listener/callbacks.h"

namespace vexa::fs {

class OndrelClient;
struct TopicPattern;  // topicpattern.h

// Used by one thread at a time.
class TopicWatch {
 public:
  using Names = std::set<std::string, std::less<>>;  // full ones, valid

  TopicWatch(Names names, std::shared_ptr<TopicRefresherListCallback> callback)
      : names_(std::move(names)), callback_(std::move(callback)) {}
  // For all topics that match; null: none.
  TopicWatch(std::shared_ptr<const TopicPattern> pattern,
             std::shared_ptr<TopicRefresherRegexCallback> callback)
      : pattern_(std::move(pattern)), callback_(std::move(callback)) {}

  // Asks the servers. False when some couldn't answer: their topics stay as they were known.
  bool Look(OndrelClient* client);
  // Calls back after the first look, and when the last look has found something new.
  void Report();

 private:
  // A change of these is reported. For topics that match a pattern, only their existence counts.
  struct Topic {
    int32_t uniq = 0;
    int32_t numFeeds = 0;
    bool operator==(const Topic&) const = default;
  };
  using Topics = std::map<std::string, Topic, std::less<>>;

  bool ReadTopics(OndrelClient* client, const Names& names, Topics* existing) const;

  const Names names_ = {};
  const std::shared_ptr<const TopicPattern> pattern_ = {};
  const std::shared_ptr<TopicRefresherCallback> callback_;

  Topics existing_;
  bool isNews_ = false;
  bool hasLooked_ = false;
};

}  // namespace vexa::fs
