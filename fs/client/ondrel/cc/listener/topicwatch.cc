/*
 * Compares which topics exist now with what the previous look found, and calls the program back
 * about a difference. Look gets the names, fixed ones or those that match the pattern, and has
 * ReadTopics ask for their entries; Report then passes on the outcome. Each look sets isNews_
 * afresh, so Report belongs after every look, before the next one.
 */
#include "fs/client/ondrel/cc/listener/topicwatch.h"

#include <cerrno>
#include <string_view>
#include <vector>

#include "fs/client/ondrel/cc/listener/topicpattern.h"
#include "fs/client/ondrel/cc/ondrelclient.h"
#include "fs/client/ondrel/cc/topicmeta.h"
#include "fs/client/ondrel/cc/topicname.h"

namespace vexa::fs {

// The stream or topic doesn't exist, or not for this user. After ESTALE there may be a new one.
static bool IsMissing(int err) { return LacksRight(err) || (err != ESTALE && IsStreamGone(err)); }

// The names are sorted, so those of one stream are adjacent and share requests: 250 topics of a
// stream take three, with 100, 100 and 50. The first name of a round always fits its own stream,
// so each round moves on.
bool TopicWatch::ReadTopics(OndrelClient* client, const Names& names, Topics* existing) const {
  constexpr size_t kMost = 100;  // in a request
  bool isComplete = true;
  for (auto end = names.begin(); end != names.end();) {
    const auto first = end;
    std::string_view streamName, stream, topic;
    CheckFullPathIsValid(*first, &streamName, &topic);
    std::vector<TopicLookup> lookups;
    for (; end != names.end() && lookups.size() < kMost; ++end) {
      CheckFullPathIsValid(*end, &stream, &topic);
      if (stream != streamName) break;
      lookups.push_back({.topicName = topic});
    }
    OndrelStreamRef open;
    int err = 0;
    if (client->OpenStreamAndCache(streamName, &open, &err) == 0) {
      err = LookupTopicMetaEntries(*open, false, &lookups);
      client->CloseStream(open, err);
    }
    // Walks along with `lookups`, which must still be in the order of the names.
    auto name = first;
    for (const TopicLookup& lookup : lookups) {
      const std::string& fullName = *name++;
      // An error of the whole request holds for each of its topics.
      const int topicErr = err ? err : lookup.err;
      if (topicErr == 0) {
        const OndrelTopicMetaEntry& entry = lookup.entry;
        if (!entry.isdeleted()) {
          existing->emplace(fullName, Topic{entry.topicuniq(), entry.feedids_size()});
        }
      } else if (!IsMissing(topicErr)) {
        // An outage must not look like a deletion, so the topic keeps its earlier state. One that
        // was unknown stays out.
        isComplete = false;
        const auto known = existing_.find(fullName);
        if (known != existing_.end()) existing->insert(*known);
      }
    }
  }
  return isComplete;
}

bool TopicWatch::Look(OndrelClient* client) {
  std::vector<std::string> matching;
  if (pattern_) {
    const int err = ListMatchingTopics(client, *pattern_, &matching);
    // When the stream is missing, the look goes on with the names found so far, so its topics can
    // vanish from the result. After another error the earlier state stays.
    if (err && !IsMissing(err)) return false;
  }
  Topics existing;
  const bool isComplete =
      ReadTopics(client, pattern_ ? Names(matching.begin(), matching.end()) : names_, &existing);
  if (pattern_) {
    // Levels out id and partition count, so that a change of these alone isn't news for a pattern.
    for (auto& [name, topic] : existing) topic = {};
  }
  isNews_ = !hasLooked_ || existing != existing_;
  hasLooked_ = true;
  existing_ = std::move(existing);
  return isComplete;
}

void TopicWatch::Report() {
  if (!std::exchange(isNews_, false)) return;
  // Owns the objects for the length of the callback; `feeds` has only their pointers. After a
  // first look that found nothing, the callback gets an empty list.
  std::vector<std::unique_ptr<OndrelTopicFeed>> own;
  TopicFeeds feeds;
  for (const auto& [name, state] : existing_) {
    std::string_view stream, topic;
    CheckFullPathIsValid(name, &stream, &topic);
    own.push_back(std::make_unique<OndrelTopicFeed>(stream, topic, state.numFeeds, false));
    own.back()->Normalize({});
    feeds.push_back(own.back().get());
  }
  callback_->DoUpdateTopicsCallback(feeds);
}

}  // namespace vexa::fs
