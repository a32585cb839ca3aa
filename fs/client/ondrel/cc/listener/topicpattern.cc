/*
 * Turns a stream path with an expression for topic names into expressions for row keys, and lets a
 * scan of the stream's topic rows apply them. ParseTopicPattern checks the program's text and
 * fills a TopicPattern, SetRegexFilter packs that into a filter message, and ListMatchingTopics
 * runs the scan with it and decodes the keys it gets into full names.
 */
#include "fs/client/ondrel/cc/listener/topicpattern.h"

#include <cerrno>

#include "fs/client/fileclient/cc/tables/scanner/scanner.h"
#include "fs/client/ondrel/cc/streamrows.h"
#include "fs/client/ondrel/cc/topicname.h"
#include "fs/common/arena.h"
#include "fs/common/ondrel/keyformat.h"
#include "fs/common/ondrel/names.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/dbfilters.pb.h"

namespace vexa::fs {
namespace {

// Leaves both results untouched when the text is invalid.
bool ParseOne(std::string_view text, std::string_view clusterPath, std::string* streamName,
              std::string* rowKeys) {
  text.remove_prefix(GetNormalizedStreamName(text, clusterPath));
  std::string_view stream, names;
  if (!CheckStreamPathIsValid(text, &stream, &names) || !CheckTopicPatternIsValid(names)) {
    TRACE(Ondrel, ERROR, "RegexSubscription for %s failed with %d while checking full path",
          std::string(text).c_str(), EINVAL);
    return false;
  }
  // The name goes behind the start of a row key, where a caret could not match. The finished
  // expression gets its own caret and a dollar sign, so that it has to match the whole key.
  if (names.front() == '^') names.remove_prefix(1);
  // Holds the encoded key only until it is copied into `rowKeys`.
  Arena arena(ArenaDbg::TagOndrel);
  const StringRef key = OndrelKeyFormat(&arena).EncodeTopicMetaKey(names, true);
  *streamName = stream;
  *rowKeys = "^" + std::string(key.view()) + "$";
  return true;
}

// Messages are nested as bytes: the expression is serialized into the comparator, and the row
// filter around it into `filter`.
void PopulateFilterMsgWithRegex(const std::string& expression, CompareOpProto op,
                                FilterMsg* filter) {
  RegexStringComparatorProto comparator;
  comparator.set_pattern(expression);
  comparator.set_isutf8(true);
  RowFilterProto row;
  FilterComparatorProto& compare = *row.mutable_filtercomparator();
  compare.set_compareop(op);
  compare.mutable_comparator()->set_name("e2d7ba40");
  compare.mutable_comparator()->set_serializedcomparator(comparator.SerializeAsString());
  filter->set_id("469dbd04");
  filter->set_serializedstate(row.SerializeAsString());
}

}  // namespace

bool ParseTopicPattern(std::string_view pattern, std::string_view blacklist,
                       std::string_view clusterPath, TopicPattern* parsed) {
  // Only the expression of the blacklist is kept, as a pattern covers a single stream. If the
  // blacklist is invalid, `parsed` already has the values of `pattern`.
  std::string ignored;
  return ParseOne(pattern, clusterPath, &parsed->streamName, &parsed->rowKeys) &&
         (blacklist.empty() ||
          ParseOne(blacklist, clusterPath, &ignored, &parsed->excludedRowKeys));
}

void SetRegexFilter(const TopicPattern& pattern, FilterMsg* filter) {
  if (pattern.excludedRowKeys.empty()) {
    PopulateFilterMsgWithRegex(pattern.rowKeys, EQUAL, filter);
    return;
  }
  // A row has to pass both filters. With pattern a.* and blacklist ab, the topic ab fails the
  // first one, while ac passes both.
  FilterListProto both;
  both.set_operator_(FilterListProto::MUST_PASS_ALL);
  PopulateFilterMsgWithRegex(pattern.excludedRowKeys, NOT_EQUAL, both.add_filters());
  PopulateFilterMsgWithRegex(pattern.rowKeys, EQUAL, both.add_filters());
  filter->set_id("a42ebf64");
  filter->set_serializedstate(both.SerializeAsString());
}

int ListMatchingTopics(OndrelClient* client, const TopicPattern& pattern,
                       std::vector<std::string>* topicFullNames) {
  Arena arena(ArenaDbg::TagOndrel);
  FilterMsg filter;
  SetRegexFilter(pattern, &filter);
  // Refers to `filter` and is used by both tries, so the filter and the arena are made outside the
  // loop.
  ScanArgs range{.filter = &filter};
  OndrelKeyFormat(&arena).EncodeTopicMetaBoundaries(&range.startKey, &range.stopKey);
  for (bool isSecondTry = false;; isSecondTry = true) {
    // Drops names from a first try that broke off, which would otherwise appear twice.
    topicFullNames->clear();
    OndrelStreamRef stream;
    int err = 0;
    // An error here ends the search at once; only a scan that fails with ESTALE is tried again.
    if (client->OpenStreamAndCache(pattern.streamName, &stream, &err)) {
      TRACE(Ondrel, ERROR, "Cannot get inode (err %d), cannot process regex subscription %s", err,
            pattern.rowKeys.c_str());
      return err;
    }
    const auto take = [&](const StringRef& key, const PerCFRowCol&) {
      StringRef name;
      // Rows whose key isn't that of a topic are skipped.
      if (OndrelKeyFormat::DecodeTopicMetaKey(key, &name)) {
        topicFullNames->push_back(pattern.streamName + ":" + std::string(name.view()));
      }
      return 0;
    };
    err = ForEachRow(*stream, OndrelNames().cftopicmeta(), range, take);
    client->CloseStream(stream, err);
    // That stream is gone, but there may be a new one of its name.
    if (err != ESTALE || isSecondTry) return err;
  }
}

}  // namespace vexa::fs
