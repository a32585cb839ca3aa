// What reserved columns among an object's cells make of its put.
#include "fs/client/fileclient/cc/msi/msiputinfo.h"

#include <gtest/gtest.h>

#include <cerrno>

#include "fs/proto/msicommon.pb.h"

namespace vexa::fs {
namespace {

using std::string;

struct Put {
  MSIRowInfo row;
  MSIPutInfo info{&row};
  bool skipped = false;

  int Add(const string& column, const string& value, int64_t ts = INT64_MAX) {
    return info.AddCell(column, value, ts, false, &skipped);
  }
  int Remove(const string& column) { return info.AddCell(column, {}, INT64_MAX, true, &skipped); }
};

const string kNumber("\0\0\0\0\0\0\x10\1 more", 13);  // 4097

TEST(MSIPutInfo, ColumnsAreActions) {
  const struct {
    string column, value;
    uint64_t added;    // what a value of the column asks for
    uint64_t removed;  // ... and its removal
  } cases[] = {
      {"inProgress", "1", MPTAddInProgress, MPTClearInProgress},
      {"dm", "1", MPTAddDeleteMarker, 0},
      {"pm", "1", MPTMarkedForPurge, 0},
      {"tv", "7", MPTUpdateTags, 0},
      {"acl", "x", MPTUpdateAcl, 0},
      {"olm", "c", MPTObjLockEnableCompliance, 0},
      {"olm", "g", MPTObjLockEnableGovernance, 0},
      {"olm", "x", 0, 0},
      {"olr", kNumber, MPTObjLockSetRetentionTime, MPTObjLockDisableRetention},
      {"oll", "whatever", MPTObjLockEnableLegalHold, MPTObjLockDisableLegalHold},
      {"etag", "abc", MPTETagUpdate, 0},
      {"mpc", "1", MPTMultiPartMarkComplete, 0},
      {"byPassGov", "1", MPTByPassGovernance, 0},
      {"size", kNumber, 0, 0},
      {"objPart", "1", 0, 0},
      {"mtime", "1", 0, 0},
      {"Size", "1", 0, 0},
      {"", "", 0, 0},
  };
  for (const auto& c : cases) {
    Put put, removal, old;
    EXPECT_EQ(put.Add(c.column, c.value), 0) << c.column;
    EXPECT_EQ(put.row.actions(), c.added) << c.column;
    EXPECT_EQ(put.skipped, c.column == "byPassGov") << c.column;
    EXPECT_EQ(removal.Remove(c.column), 0) << c.column;
    EXPECT_EQ(removal.row.actions(), c.removed) << c.column;
    EXPECT_EQ(old.Add(c.column, c.value, 18), 0) << c.column;
    EXPECT_EQ(old.row.actions(), c.removed) << "that time stands for a removal: " << c.column;
  }
}

TEST(MSIPutInfo, ValuesAreChecked) {
  Put put;
  EXPECT_EQ(put.Add("size", kNumber), 0);
  EXPECT_EQ(put.Add("olr", kNumber.substr(0, 8)), 0);
  EXPECT_EQ(put.Add("objPart", "1"), 0);
  EXPECT_EQ(put.row.objsize(), 4097u);
  EXPECT_EQ(put.row.objlockretentiontime(), 4097u);
  EXPECT_TRUE(put.row.isobjectpart());

  const string before = put.row.SerializeAsString();
  for (const char* column : {"size", "olr"}) {
    EXPECT_EQ(put.Add(column, kNumber.substr(0, 7)), EINVAL);
    EXPECT_EQ(put.Add(column, ""), EINVAL);
  }
  EXPECT_EQ(put.Add("tv", ""), EINVAL);
  EXPECT_EQ(put.Add("tv", string(64, '1')), EINVAL);
  EXPECT_EQ(put.row.SerializeAsString(), before);
  EXPECT_EQ(put.Add("tv", string(63, '0')), 0);
}

TEST(MSIPutInfo, NewTagsReplaceThoseBefore) {
  const std::pair<string, string> cases[] = {{"7", "6"}, {"2", "1"}, {"1", ""},
                                             {"0", ""},  {"-5", ""}, {"2147483647", "2147483646"},
                                             {"x", ""}};
  for (const auto& [version, before] : cases) {
    Put put;
    EXPECT_EQ(put.Add("tv", version), 0);
    put.info.PopulateMSICheckRowParams();
    EXPECT_EQ(put.row.chkqual(), "tv");
    EXPECT_EQ(put.row.chkvalue(), before) << version;
  }
  Put fresh, other;
  StringRef key = "k";
  fresh.Add("tv", "7");
  fresh.info.setGenerateVersionId(true, &key);
  fresh.info.PopulateMSICheckRowParams();
  EXPECT_FALSE(fresh.row.has_chkqual()) << "a new version has no tags before";
  other.Add("etag", "7");
  other.info.PopulateMSICheckRowParams();
  EXPECT_FALSE(other.row.has_chkqual());
}

TEST(MSIPutInfo, KeyHasRoomForTheVersion) {
  Put put;
  StringRef key = "name";
  put.info.setGenerateVersionId(false, &key);
  EXPECT_EQ(key.view(), "name");
  EXPECT_FALSE(put.row.has_actions());
  for (int i = 0; i < 2; ++i) {
    put.info.setGenerateVersionId(true, &key);
    EXPECT_EQ(key.view(), "name#W" + string(10, '\0'));
    EXPECT_EQ(put.row.actions(), uint64_t{MPTGenerateVersionId});
  }
}

}  // namespace
}  // namespace vexa::fs
