#include "fs/common/ondrel/metadecoder.h"

#include <gtest/gtest.h>

#include <functional>
#include <string>
#include <vector>

#include "fs/common/arena.h"
#include "fs/common/ondrel/keyformat.h"
#include "fs/common/rowfmt/document.h"
#include "fs/proto/ondrel.pb.h"

namespace vexa::fs {
namespace {

OndrelTopicMetaEntry Topic() {
  OndrelTopicMetaEntry entry;
  entry.set_topicuniq(3);
  entry.set_updateseq(1LL << 40);
  entry.set_isdeleted(true);
  entry.set_timestamptype(LogAppendTime);
  for (const int id : {0, 1, 4094}) entry.add_feedids(id);
  return entry;
}

OndrelTopicMetaEntry ChangeTopic() {
  OndrelTopicMetaEntry entry = Topic();
  OndrelTopicMetaEntryTag& tag = *entry.mutable_tag();
  TableUpstreamDesc& table = *tag.mutable_upstreamdesc();
  table.set_clustername("alpha");
  table.set_tablepath("/t");
  table.set_tableuuid(std::string("\0\1\xff uuid", 8));
  table.set_ispaused(false);
  table.set_idx(~0u);
  table.set_replicaidxinupstream(2);
  table.set_multiversion(true);
  for (const int id : {1, 7}) {
    ColumnFamily& family = *tag.add_srccolumnfamilymap();
    family.set_id(id);
    family.set_name("cf" + std::to_string(id));
    family.set_jsonpath(id == 1 ? "" : "a.b");
  }
  CDCInfo& info = *tag.mutable_cdcinfo();
  info.set_version(1);
  info.set_prevdatatype(CDT_NONE);
  info.set_newdatatype(CDT_ROW);
  info.add_includefields()->set_family(7);
  info.mutable_includefields(0)->add_qualifiers("x");
  info.mutable_includefields(0)->add_qualifiers("y");
  info.add_includefields()->set_family(1);
  return entry;
}

class MetaDecoder : public testing::Test {
 protected:
  std::string ThereAndBack(const OndrelTopicMetaEntry& entry) {
    OndrelTopicMetaEntry read;
    EXPECT_TRUE(JsonRecToTopicMeta(*TopicMetaEntryToJsonRec(entry, &arena_), &read));
    return read.SerializeAsString();
  }

  Arena arena_{ArenaDbg::TagOndrel};
};

TEST_F(MetaDecoder, TopicsThereAndBack) {
  OndrelTopicMetaEntry entry = Topic();
  EXPECT_EQ(ThereAndBack(entry), entry.SerializeAsString());
  entry.mutable_tag();
  EXPECT_EQ(ThereAndBack(entry), entry.SerializeAsString());
  entry = ChangeTopic();
  EXPECT_EQ(ThereAndBack(entry), entry.SerializeAsString());

  // Fields that aren't stored, and settings that may be missing.
  OndrelTopicMetaEntry more = entry;
  more.add_perfeedmaxseqnum(17);
  more.mutable_lcprogress();
  EXPECT_EQ(ThereAndBack(more), entry.SerializeAsString());
  entry.mutable_tag()->mutable_cdcinfo()->Clear();
  more = entry;
  entry.mutable_tag()->clear_cdcinfo();
  EXPECT_EQ(ThereAndBack(more), entry.SerializeAsString());
}

// Rows that other programs have written. Depending on the damage, the whole topic, only its tag, or
// a single field is refused.
TEST_F(MetaDecoder, RowsThatMakeNoSense) {
  enum Left { kNothing, kTopic, kTag };
  const struct {
    const char* field;
    std::function<void(DocValue*)> change;
    Left left;
  } cases[] = {
      {"topicMeta", [](DocValue* v) { v->SetInt64(1); }, kNothing},
      {"topicMeta.feedIds[1]", [](DocValue* v) { v->SetNull(); }, kNothing},
      {"topicMeta.feedIds[1]", [](DocValue* v) { v->SetInt64(4096); }, kNothing},
      {"topicMeta.feedIds[1]", [](DocValue* v) { v->SetInt64(-1); }, kNothing},
      {"topicMeta.feedIds[1]", [](DocValue* v) { v->SetInt64(0); }, kNothing},  // partition 0's
      {"topicMeta.feedIds[1]", [](DocValue* v) { v->SetInt8(1); }, kTag},
      {"topicMeta.tag", [](DocValue* v) { v->SetInt64(1); }, kTopic},
      {"topicMeta.tag.upstreamDesc", [](DocValue* v) { v->SetInt64(1); }, kTopic},
      {"topicMeta.tag.columnFamilyIds[0]", [](DocValue* v) { v->SetInt64(1LL << 32); }, kTopic},
      {"topicMeta.tag.columnFamilyNames[1]", [](DocValue* v) { v->SetInt64(1); }, kTopic},
      {"topicMeta.tag.columnFamilyNames", [](DocValue* v) { v->SetInt64(1); }, kTopic},
      {"topicMeta.tag.cdcInfo", [](DocValue* v) { v->SetInt64(1); }, kTopic},
      {"topicMeta.tag.cdcInfo.version", [](DocValue* v) { v->SetNull(); }, kTopic},
      {"topicMeta.tag.cdcInfo.prevDataType", [](DocValue* v) { v->SetInt64(5); }, kTopic},
      {"topicMeta.tag.cdcInfo.newDataType", [](DocValue* v) { v->SetInt64(0); }, kTopic},
      {"topicMeta.tag.cdcInfo.includeFields[1]", [](DocValue* v) { v->SetNull(); }, kTopic},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.field);
    const OndrelTopicMetaEntry entry = ChangeTopic();
    Document* const row = TopicMetaEntryToJsonRec(entry, &arena_);
    DocValue* const value = row->getValue(c.field);
    ASSERT_NE(value, nullptr);
    c.change(value);
    OndrelTopicMetaEntry read;
    ASSERT_EQ(JsonRecToTopicMeta(*row, &read), c.left != kNothing);
    if (c.left == kNothing) continue;
    EXPECT_EQ(read.feedids_size(), 3);
    EXPECT_EQ(read.has_tag(), c.left == kTag);
  }

  const OndrelTopicMetaEntry entry = ChangeTopic();
  Document* const row = TopicMetaEntryToJsonRec(entry, &arena_);
  row->set("topicMeta.ttype", int64_t{4});
  row->set("topicMeta.topicUniq", int64_t{1} << 31);
  row->set("topicMeta.tag.upstreamDesc.multiversion", int64_t{1});
  OndrelTopicMetaEntry read;
  ASSERT_TRUE(JsonRecToTopicMeta(*row, &read));
  EXPECT_FALSE(read.has_timestamptype());
  EXPECT_FALSE(read.has_topicuniq());
  EXPECT_FALSE(read.tag().upstreamdesc().has_multiversion());
  EXPECT_TRUE(read.tag().upstreamdesc().has_ispaused());
}

TEST_F(MetaDecoder, LogCompaction) {
  LogCompactionProgress progress;
  const auto reset = [&] {
    progress.Clear();
    progress.set_numfeeds(3);
    for (int i = 0; i < 3; ++i) progress.add_topicfeedlcstatus()->set_feedid(i);
  };
  reset();
  Document* const row = Document::Alloc(&arena_, true, false);
  EXPECT_FALSE(JsonRecToLcStats(*row, &progress));
  row->set("partitionAssigns.other", true);
  EXPECT_TRUE(JsonRecToLcStats(*row, &progress));
  EXPECT_EQ(progress.numfeeds(), 3);

  row->set("partitionAssigns.lcStats.lcNumFeeds", int64_t{2});
  Document* const stats = row->getValue("partitionAssigns.lcStats")->GetDocument();
  Document* const feed = Document::Alloc(&arena_, false, false);
  feed->set("lcFeedId", int64_t{1});
  feed->set("lastLcTime", int64_t{100});
  feed->set("lastLcCompactTime", int64_t{90});
  feed->set("lcStatus", int8_t{LC_DONE_SUCCESS});
  stats->set("\3p001", feed);
  EXPECT_TRUE(JsonRecToLcStats(*row, &progress));
  EXPECT_EQ(progress.numfeeds(), 2);
  EXPECT_FALSE(progress.topicfeedlcstatus(0).has_lcstatus());
  EXPECT_EQ(progress.topicfeedlcstatus(1).lastlctimems(), 100u);
  EXPECT_EQ(progress.topicfeedlcstatus(1).lcstatus(), LC_DONE_SUCCESS);

  reset();
  feed->set("lcStatus", int8_t{4});
  EXPECT_FALSE(JsonRecToLcStats(*row, &progress));
  EXPECT_FALSE(progress.topicfeedlcstatus(1).has_lcstatus());
}

}  // namespace
}  // namespace vexa::fs
