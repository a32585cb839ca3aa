// Finds topics of one stream by a regular expression for their names, which the servers match.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "fs/client/ondrel/cc/ondrelclient.h"

namespace vexa::fs {

class FilterMsg;

// Never changes.
struct TopicPattern {
  std::string streamName;
  std::string rowKeys;          // expression for the keys of the topics' rows
  std::string excludedRowKeys;  // the same for topics to leave out; empty: none
};

// `pattern` and `blacklist`, which may be empty, consist of the stream's path, a colon and an
// expression for whole names. False for another form. `clusterPath`: see GetNormalizedStreamName.
bool ParseTopicPattern(std::string_view pattern, std::string_view blacklist,
                       std::string_view clusterPath, TopicPattern* parsed);

// For a scan over the rows of topics.
void SetRegexFilter(const TopicPattern& pattern, FilterMsg* filter);

// Finds the full names of the topics that match, deleted ones included. Waits. 0 or an errno;
// `names` may have some even after an error.
int ListMatchingTopics(OndrelClient* client, const TopicPattern& pattern,
                       std::vector<std::string>* topicFullNames);

}  // namespace vexa::fs
