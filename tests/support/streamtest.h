// For tests of streams: makes them as an administrator's tool does, and a client of them.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/tables/dbclient/families.h"
#include "fs/client/ondrel/cc/ondrelclient.h"
#include "fs/client/ondrel/cc/topiccreate.h"
#include "fs/proto/dbserver.pb.h"
#include "fs/proto/ondrel.pb.h"
#include "tests/support/tabletest.h"

namespace vexa::test {

class StreamTest : public TableTest {
 protected:
  // The stream /NAME, with a tablet for each partition that its topics have, and one before them.
  static fs::Fid CreateStream(const std::string& name, int numFeeds = 3,
                              bool autoCreateTopics = true,
                              fs::OndrelTimestampType type = fs::CreateTime) {
    fs::TableAttr attr;
    attr.set_json(true);
    attr.set_isondreltable(true);
    fs::OndrelTableAttr& stream = *attr.mutable_ondrelattr();
    stream.set_autocreatetopics(autoCreateTopics);
    stream.set_defaultnumfeedspertopic(numFeeds);
    stream.set_defaulttimestamptype(type);
    std::vector<std::string> keys;
    for (int i = 0; i < numFeeds; ++i) {
      char key[16];
      snprintf(key, sizeof key, "\3p%03x", i);
      keys.push_back(key);
    }
    const std::vector<fs::StringRef> splitKeys(keys.begin(), keys.end());
    fs::Fid fid;
    EXPECT_EQ(
        CreatePreSplitTableRPC(
            *client_, {.name = name, .parent = client_->GetRootFid(), .mode = 0755, .attr = &attr},
            splitKeys, &fid),
        0);
    const auto& names = fs::OndrelInternalDefaults::default_instance();
    fs::ColumnFamilyAttr family;
    EXPECT_EQ(CreateColumnFamily(*client_, fid, names.cfmessages(), family, nullptr), 0);
    for (const std::string& path :
         {names.cftopicmeta(), names.cfcursors(), names.cffeedassigns()}) {
      family.set_jsonfamilypath(path);
      EXPECT_EQ(CreateColumnFamily(*client_, fid, path, family, nullptr), 0);
    }
    return fid;
  }
  // For calls that may go on without their caller; the test outlasts them.
  static std::shared_ptr<fs::OndrelClient> Shared(fs::OndrelClient* client) {
    return {std::shared_ptr<void>(), client};
  }
};

class StreamClientTest : public StreamTest {
 protected:
  void SetUp() override {
    StreamTest::SetUp();
    ASSERT_EQ(streams_.Connect(nullptr, nullptr), 0);
  }
  // As an administrator's tool does.
  void ChangeTopic(const std::string& name,
                   const std::function<void(fs::OndrelTopicMetaEntry*)>& change) {
    fs::OndrelStreamRef stream;
    ASSERT_EQ(streams_.OpenStreamAndCache(path_, &stream), 0);
    const auto rule = [&](const fs::OndrelTopicMetaEntry& old) {
      fs::TopicPlan plan{.mustWrite = true, .entry = old};
      plan.entry.set_updateseq(old.updateseq() + 1);
      change(&plan.entry);
      return plan;
    };
    ASSERT_EQ(fs::ChangeTopic(*stream, name, rule), 0);
  }

  fs::OndrelClient streams_{fs::OndrelMagic::kNone, nullptr};
};

}  // namespace vexa::test
