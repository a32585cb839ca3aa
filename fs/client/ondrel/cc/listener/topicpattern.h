// Topics of one stream by a regular expression for their names, which the servers match.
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
  std::string rowKeys;          // expressions for the keys of the topics' rows
  std::string excludedRowKeys;  // empty: none
};

// `pattern`, and `blacklist` unless that is empty, are the stream's path, a colon and an expression
// for whole names. False when one of them isn't; `clusterPath`: see GetNormalizedStreamName.
bool ParseTopicPattern(std::string_view pattern, std::string_view blacklist,
                       std::string_view clusterPath, TopicPattern* parsed);

// For a scan over the rows of topics.
void SetRegexFilter(const TopicPattern& pattern, FilterMsg* filter);

// The full names of the topics that match, deleted ones included. Waits. 0 or an errno, also when
// some have been found.
int ListMatchingTopics(OndrelClient* client, const TopicPattern& pattern,
                       std::vector<std::string>* topicFullNames);

}  // namespace vexa::fs
