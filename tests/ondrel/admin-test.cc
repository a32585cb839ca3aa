// Creating and changing streams and topics as an administrator.
#include <gtest/gtest.h>
#include <unistd.h>

#include <cerrno>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "fs/client/fileclient/cc/api_support/connect.h"
#include "fs/client/fileclient/cc/names/create.h"
#include "fs/client/fileclient/cc/names/open.h"
#include "fs/client/fileclient/cc/names/remove.h"
#include "fs/client/fileclient/cc/tables/dbclient/attributes.h"
#include "fs/client/fileclient/cc/tables/dbclient/families.h"
#include "fs/client/fileclient/cc/tables/dbclient/lookup.h"
#include "fs/client/fileclient/cc/tables/objects/vexa_c_user_info.h"
#include "fs/client/ondrel/cc/admin/ondreladmin.h"
#include "fs/client/ondrel/cc/admin/streamaces.h"
#include "fs/client/ondrel/cc/ondrelrpc.h"
#include "fs/client/ondrel/cc/producer/producer.h"
#include "fs/proto/fileserver_procs.h"
#include "tests/support/streamtest.h"

namespace vexa::test {
namespace {

using namespace fs;
using Ace = AccessControlExpression;

// ---- Access expressions

template <typename Aces>
std::string Expression(const Aces& aces, Ace::DBAccessType type) {
  // An entry that is missing must look different from one with an empty expression, which is a
  // valid result below.
  std::string found = "(none)";
  for (const Ace& ace : aces) {
    if (ace.accesstype() == type) found = ace.booleanexpression();
  }
  return found;
}

TEST(StreamAces, WhatRolesMeanForFamilies) {
  // Expressions are in postfix form, with all operands first: "u:10 u:20 u:30 u:5 | | |" joins
  // four of them with three bars. An empty role adds no operand, one that repeats another is
  // dropped even if its case differs ("U:5" and u:5), and "p" makes the others needless.
  // Traversing follows one role: produce for default, consume for cursors, topic for topicMeta.
  const struct {
    const char* roles[5];  // produce, consume, topic, copy, admin; null: the creator, 5
    const char* family;
    const char *read, *write, *traverse;
  } cases[] = {
      {{}, "default", "u:5", "u:5", "u:5"},
      {{}, "topicMeta", "u:5", "u:5", "u:5"},
      {{"u:10", "u:20"}, "default", "u:20 u:5 |", "u:10 u:5 |", "u:10"},
      {{"u:10", "u:20"}, "cursors", "u:10 u:20 u:5 | |", "u:20 u:5 |", "u:20"},
      {{"u:10", "u:20", "u:30"}, "topicMeta", "u:10 u:20 u:30 u:5 | | |", "u:30 u:5 |", "u:30"},
      {{"u:10", "u:20"}, "partitionAssigns", "u:10 u:20 u:5 | |", "u:20 u:5 |", "u:5"},
      {{"p"}, "topicMeta", "p", "u:5", "u:5"},
      {{"p"}, "default", "u:5", "p", "p"},
      {{"", "U:5"}, "default", "U:5", "u:5", ""},
      {{nullptr, nullptr, nullptr, ""}, "cursors", "u:5", "u:5", "u:5"},
  };
  for (const auto& c : cases) {
    OndrelStreamDescriptor d;
    // A null role stays unset and falls to the creator, whereas an empty string is set and gives
    // the role to nobody. Copying it without this test would mix up the two.
    if (c.roles[0]) d.set_produceperms(c.roles[0]);
    if (c.roles[1]) d.set_consumeperms(c.roles[1]);
    if (c.roles[2]) d.set_topicperms(c.roles[2]);
    if (c.roles[3]) d.set_copyperms(c.roles[3]);
    if (c.roles[4]) d.set_adminperms(c.roles[4]);
    SCOPED_TRACE(std::string(c.family) + " " + d.ShortDebugString());
    ColumnFamilyAttr family;
    AddCfAces(c.family, RolesOf(d, 5), &family);
    const auto& aces = family.aces();
    // The six are the ones checked below, so an additional or repeated entry would be noticed.
    ASSERT_EQ(aces.size(), 6);
    EXPECT_EQ(Expression(aces, Ace::FamilyReadData), c.read);
    EXPECT_EQ(Expression(aces, Ace::FamilyWriteData), c.write);
    EXPECT_EQ(Expression(aces, Ace::FamilyEncryptData), c.write);
    EXPECT_EQ(Expression(aces, Ace::FamilyTraverseData), c.traverse);
    // No case sets the admin role, so the last two rights stay with the creator whatever the other
    // roles say.
    EXPECT_EQ(Expression(aces, Ace::FamilySetCompressions), "u:5");
    EXPECT_EQ(Expression(aces, Ace::FamilyPinCFInMemory), "u:5");
  }
  OndrelStreamDescriptor d;
  d.set_adminperms("g:7");
  TableAces table;
  AddTableAces(RolesOf(d, 5), &table);
  ASSERT_EQ(table.aces_size(), 8);
  // The position counts here, not just the presence: ForcePack has to come first.
  EXPECT_EQ(table.aces(0).accesstype(), Ace::ForcePack);
  EXPECT_EQ(Expression(table.aces(), Ace::Index), "g:7");
}

// ---- In a cluster

// A user given by name, as the C API does.
VexaCUserInfo Named(const char* name) { return {name, true}; }

class AdminTest : public StreamTest {
 protected:
  // Hides the function of the base class, so that the cluster knows users by name. Below, alice is
  // 2001 and carol is 2003.
  static void SetUpTestSuite() { SetUpWithUsers(); }
  void SetUp() override {
    StreamTest::SetUp();
    // No user is named, so this administrator acts for the process itself. Tests about rights make
    // others with a name.
    admin_ = OndrelAdmin::GetAdmin(nullptr, nullptr);
    ASSERT_NE(admin_, nullptr);
  }
  void TearDown() override {
    // The administrator goes before the base class takes down what it works with.
    admin_.reset();
    SetThreadUser(nullptr);  // natives leave a user in the thread
    StreamTest::TearDown();
  }

  // Anybody may create entries here. Without mode 0777 a stream for alice would already fail at
  // the directory.
  static void MakeOpenDirectory(const std::string& name) {
    MkdirOp op(client_->GetRootFid(), name);
    op.attr.mode = 0777;
    ASSERT_EQ(op.Wait(*client_), 0);
  }
  int Lookup(const std::string& path, WalkResult* found) {
    // The cache is passed over, since the tests want to know what the server has now, also after a
    // failed creation.
    return LookupFid(*client_, path, {.skipCache = true}, found);
  }
  // An error is reported but doesn't end the test, and the caller then gets an empty entry. A
  // deleted topic isn't an error: its entry is still found, marked as deleted.
  OndrelTopicMetaEntry Topic(const std::string& name) {
    OndrelTopicMetaEntry entry;
    EXPECT_EQ(admin_->GetTopicMetaEntry(name, &entry), 0);
    return entry;
  }

  std::unique_ptr<OndrelAdmin> admin_;
};

TEST_F(AdminTest, AStreamIsATableWithFourFamilies) {
  OndrelStreamDescriptor d;
  d.mutable_ondrelattr()->set_defaultnumfeedspertopic(3);
  d.mutable_ondrelattr()->set_compactionconfig(CompactionDisable);
  d.set_ttlsecs(7);
  d.set_compressionalgo(FCT_LZ4);
  d.set_clientcompression(true);
  // The path with the cluster in front and the plain one used below lead to the same stream, which
  // is why the second creation gives EEXIST.
  ASSERT_EQ(admin_->CreateStream("/vexa/local" + path_, d, nullptr), 0);
  WalkResult found;
  ASSERT_EQ(Lookup(path_, &found), 0);
  GetTableSchemaResponse schema;
  ASSERT_EQ(GetTableAttr(*client_, found.fid, false, false, &schema), 0);
  const TableAttr& attr = schema.attr();
  EXPECT_TRUE(attr.json() && attr.isondreltable() && attr.clientcompression());
  EXPECT_EQ(attr.maxvalueszinmemindex(), 4294967295u);
  EXPECT_EQ(attr.ondrelattr().defaultnumfeedspertopic(), 3);
  EXPECT_EQ(found.attr.mode & 0777, 0755u);

  ColumnFamilyScanResponse families;
  ASSERT_EQ(ListColumnFamily(*client_, found.fid, true, false, &families), 0);
  // One line of text per family lets a single comparison check number, order and content: name,
  // path, compression, life in milliseconds and number of access entries.
  std::string seen;
  for (const ColumnFamilyAttr& family : families.cfattrlist()) {
    const SchemaFamily& f = family.schfamily();
    seen += f.name() + "=" + family.jsonfamilypath() + " " + std::to_string(f.compression()) + " " +
            std::to_string(f.ttl()) + " " + std::to_string(family.aces_size()) + "; ";
  }
  // The 7 seconds arrive as 7000 and apply to the messages in default. The other families get 0,
  // so topics and cursors don't take over the messages' life. The chosen compression, too, is that
  // of default alone.
  EXPECT_EQ(seen,
            "default= 2 7000 6; topicMeta=topicMeta 31 0 6; cursors=cursors 31 0 6; "
            "partitionAssigns=partitionAssigns 31 0 6; ");
  TabletLookupResponse tablets;
  ASSERT_EQ(GetTabletsRPC(*client_, found.fid, {}, 100, &tablets), 0);
  // One tablet comes before the partitions and each of the three partitions has its own: 1 + 3 =
  // 4. The plain stream below has one partition by default, hence 2.
  ASSERT_EQ(tablets.desc_size(), 4);
  EXPECT_EQ(tablets.desc(1).startkey(), "\3p000");
  EXPECT_EQ(tablets.desc(3).startkey(), "\3p002");

  EXPECT_EQ(admin_->CreateStream(path_, d, nullptr), EEXIST);
  ASSERT_EQ(admin_->CreateStream(path_ + "_plain", {}, nullptr), 0);
  ASSERT_EQ(Lookup(path_ + "_plain", &found), 0);
  ASSERT_EQ(GetTabletsRPC(*client_, found.fid, {}, 100, &tablets), 0);
  EXPECT_EQ(tablets.desc_size(), 2);
}

TEST_F(AdminTest, RefusesWhatNoStreamCanBe) {
  using Descriptor = OndrelStreamDescriptor;
  // Each case changes one thing in a descriptor that is otherwise fine, so the error can have no
  // other cause. The longest life is INT64_MAX / 1000 seconds, since one more would overflow when
  // turned into milliseconds. Compaction can't be chosen at creation, just switched on later.
  const struct {
    const char *what, *path;
    void (*change)(Descriptor* d);
  } cases[] = {
      {"no path", "s", [](Descriptor*) {}},
      {"no name", "/a/", [](Descriptor*) {}},
      {"a colon in the name", "/a/s:x", [](Descriptor*) {}},
      {"no partitions", "/s",
       [](Descriptor* d) { d->mutable_ondrelattr()->set_defaultnumfeedspertopic(0); }},
      {"too many partitions", "/s",
       [](Descriptor* d) { d->mutable_ondrelattr()->set_defaultnumfeedspertopic(4096); }},
      {"a negative life", "/s", [](Descriptor* d) { d->set_ttlsecs(-1); }},
      {"a life beyond all milliseconds", "/s",
       [](Descriptor* d) { d->set_ttlsecs(INT64_MAX / 1000 + 1); }},
      {"compaction", "/s",
       [](Descriptor* d) { d->mutable_ondrelattr()->set_compactionconfig(CompactionEnable); }},
      {"a negative lag", "/s",
       [](Descriptor* d) { d->mutable_ondrelattr()->set_mincompactionlagms(-1); }},
      {"a negative throttle", "/s",
       [](Descriptor* d) { d->mutable_ondrelattr()->set_compactionthrottlefactor(-1); }},
      {"a negative retention", "/s",
       [](Descriptor* d) { d->mutable_ondrelattr()->set_deleteretentionms(-1); }},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    Descriptor d;
    c.change(&d);
    EXPECT_EQ(admin_->CreateStream(c.path, d, nullptr), EINVAL);
  }
  // The client finds all these mistakes by itself, before it sends anything. The calls after this
  // line may need the servers, so they have to stay behind it.
  EXPECT_TRUE(cluster_->Requests().empty());
  EXPECT_EQ(admin_->CreateStream("/missing/s", {}, nullptr), ENOENT);
  EXPECT_EQ(admin_->CreateStream("/vexa/elsewhere/s", {}, nullptr), EINVAL);
  // The colon separates stream and topic, so it is forbidden in the last name of the path. A
  // directory may have one.
  MakeOpenDirectory("a:b");
  EXPECT_EQ(admin_->CreateStream("/a:b/s", {}, nullptr), 0);
}

TEST_F(AdminTest, AStreamHasItsNameOnlyWhenItIsComplete) {
  // These requests make up a creation, and each is made to fail in turn. A skip of 3 lets three
  // families pass and hits the fourth, when the stream is nearly complete.
  const struct {
    int program, procedure, skip;
  } steps[] = {{DBServerProgramId, TableCreateProc, 0},
               {DBServerProgramId, TabletCraftProc, 0},
               {DBServerProgramId, ColumnFamilyCreateProc, 0},
               {DBServerProgramId, ColumnFamilyCreateProc, 3},
               {DBServerProgramId, AttrModifyProc, 0},
               {FileServerProgramId, DirConnectProc, 0}};
  WalkResult found;
  for (const auto& step : steps) {
    SCOPED_TRACE(std::to_string(step.procedure) + " after " + std::to_string(step.skip));
    cluster_->Inject({.program = step.program,
                      .procedure = step.procedure,
                      .skip = step.skip,
                      .status = ENOSPC});
    // The server's error reaches the caller unchanged. As the failed attempt leaves no name
    // behind, the next round can use the same path again.
    EXPECT_EQ(admin_->CreateStream(path_, {}, nullptr), ENOSPC);
    EXPECT_EQ(Lookup(path_, &found), ENOENT);
    // The fault has to be gone before the second half, which expects success.
    cluster_->Heal();
    // The change was made, but its answer was lost.
    cluster_->Inject({.program = step.program,
                      .procedure = step.procedure,
                      .skip = step.skip,
                      .reply = false,
                      .close = true});
    // This creation succeeds and its name stays, so each round needs another one. The procedure
    // alone wouldn't do, as the creation of families occurs twice in the table.
    const std::string other =
        path_ + "_" + std::to_string(step.procedure) + "_" + std::to_string(step.skip);
    EXPECT_EQ(admin_->CreateStream(other, {}, nullptr), 0);
    EXPECT_EQ(Lookup(other, &found), 0);
    // A topic can be made just in a stream whose families exist, so this proves more than the name
    // does.
    EXPECT_EQ(admin_->CreateTopic(other + ":t", NoTimestampType), 0);
  }
}

TEST_F(AdminTest, AnotherClientHasRemovedOrRenamedTheStream) {
  ASSERT_EQ(admin_->CreateStream(path_, {}, nullptr), 0);
  ASSERT_EQ(admin_->CreateTopic(path_ + ":t", NoTimestampType), 0);
  // A client of its own, so that its changes don't pass through the caches of the one that admin_
  // uses.
  VexClient* const other = connectCluster("local", {.newInstance = true}, nullptr);
  const Fid root = other->GetRootFid();
  ASSERT_EQ(Unlink(*other, root, name_), 0);
  // What is remembered of the first stream must neither give EEXIST here nor lead the next call to
  // the removed table.
  EXPECT_EQ(admin_->CreateStream(path_, {}, nullptr), 0);
  EXPECT_EQ(admin_->CreateTopic(path_ + ":t", NoTimestampType), 0);
  ASSERT_EQ(Rename(*other, root, name_, root, name_ + "-old"), 0);
  ReleaseClient(other, WhenUnused::kPurge);
  // The old name must not reach the renamed stream through a remembered id. If it did, the topic
  // would be gone and the next line would fail with ENOENT.
  EXPECT_NE(admin_->DeleteTopic(path_ + ":t"), 0);
  EXPECT_EQ(admin_->DeleteTopic(path_ + "-old:t"), 0);
}

// Even if the thread has served another user before.
TEST_F(AdminTest, StreamsBelongToWhomTheCallerNames) {
  if (getuid() != 0) GTEST_SKIP() << "only root can allow a process to act for others";
  MakeOpenDirectory(name_);
  const std::string stream = path_ + "/s";
  // Some other user is left in the thread on purpose: the one named in the call has to replace it.
  SetThreadUser(std::make_shared<Identity>(Identity{.uid = 4711, .gids = {4711}}));
  VexaCUserInfo alice = Named("alice"), nobody = Named("no such user");
  EXPECT_NE(admin_->CreateStream(stream, {}, &nobody), 0);
  // A name that can't be resolved ends the call before a table is made, rather than making one for
  // the wrong owner.
  EXPECT_EQ(Requests(TableCreateProc), 0u);

  OndrelStreamDescriptor d;
  d.set_consumeperms("u:2003");  // carol
  ASSERT_EQ(admin_->CreateStream(stream, d, &alice), 0);
  ASSERT_NE(ThreadUser(), nullptr);
  // The named user stays in the thread after the call, which is why TearDown clears it.
  EXPECT_EQ(ThreadUser()->uid, 2001u);
  WalkResult found;
  ASSERT_EQ(Lookup(stream, &found), 0);
  EXPECT_EQ(found.attr.uid, 2001u);

  const auto as = [](const char* name) {
    VexaCUserInfo user = Named(name);
    return OndrelAdmin::GetAdmin(nullptr, &user);
  };
  // The three differ in their rights: alice owns the stream, carol may consume, and bob has no
  // role at all.
  const auto owner = as("alice"), reader = as("carol"), stranger = as("bob");
  ASSERT_TRUE(owner && reader && stranger);
  const std::string topic = stream + ":t";
  EXPECT_EQ(stranger->CreateTopic(topic, 2, CreateTime), EACCES);
  // Consuming allows carol to read the entry of a topic, as seen below, but not to create or edit
  // one. Bob may not even read it.
  EXPECT_EQ(reader->CreateTopic(topic, 2, CreateTime), EACCES);
  ASSERT_EQ(owner->CreateTopic(topic, 2, CreateTime), 0);
  OndrelTopicMetaEntry entry;
  EXPECT_EQ(reader->GetTopicMetaEntry(topic, &entry), 0);
  EXPECT_EQ(reader->EditTopic(topic, 3, NoTimestampType), EACCES);
  EXPECT_EQ(stranger->GetTopicMetaEntry(topic, &entry), EACCES);
  EXPECT_EQ(stranger->DeleteTopic(topic), EACCES);
  EXPECT_EQ(owner->EditTopic(topic, 3, NoTimestampType), 0);
}

TEST_F(AdminTest, Topics) {
  ASSERT_EQ(admin_->CreateStream(path_, {}, nullptr), 0);
  const std::string t = path_ + ":t", u = path_ + ":u";
  // In order: no stream, no topic, an empty topic, a lone dot, a blank in the topic, and a path
  // that isn't absolute, here without a topic too.
  for (const std::string& name :
       {std::string("/:t"), path_, path_ + ":", path_ + ":.", path_ + ":a b", path_.substr(1)}) {
    EXPECT_EQ(admin_->CreateTopic(name, 1, CreateTime), EINVAL) << name;
    EXPECT_EQ(admin_->DeleteTopic(name), EINVAL) << name;
  }
  EXPECT_EQ(admin_->CreateTopic(t, 0, CreateTime), EINVAL);
  EXPECT_EQ(admin_->CreateTopic(t, 1, static_cast<OndrelTimestampType>(4)), EINVAL);
  EXPECT_EQ(admin_->EditTopic(t, 2, CreateTime), ENOENT);
  ASSERT_EQ(admin_->CreateTopic(t, 3, CreateTime), 0);
  EXPECT_EQ(admin_->CreateTopic(t, 3, CreateTime), EEXIST);
  ASSERT_EQ(admin_->CreateTopic(u, NoTimestampType), 0);
  // Without a number the topic gets the stream's default, which is 1 here.
  EXPECT_EQ(Topic(u).feedids_size(), 1);

  // The rows build on each other, as all of them edit the same topic. A refused edit leaves the
  // entry as it was, and so does one that asks for what is already there: 3 partitions stay at
  // update 1. Partitions can't become fewer, a number of 0 leaves them alone, and NoTimestampType
  // leaves the type alone.
  const struct {
    int numFeeds;
    OndrelTimestampType type;
    int err;
    const char* topic;  // update number, partitions, type
  } edits[] = {
      {2, NoTimestampType, EINVAL, "1 3 2"},
      {-1, NoTimestampType, EINVAL, "1 3 2"},
      {4096, NoTimestampType, EINVAL, "1 3 2"},
      {5, static_cast<OndrelTimestampType>(0), EINVAL, "1 3 2"},
      {3, NoTimestampType, 0, "1 3 2"},
      {5, NoTimestampType, 0, "2 5 2"},
      {0, LogAppendTime, 0, "3 5 3"},
      {5, CreateTime, 0, "4 5 2"},  // the type also has an effect if the number is unchanged
  };
  for (const auto& edit : edits) {
    SCOPED_TRACE(edit.topic);
    EXPECT_EQ(admin_->EditTopic(t, edit.numFeeds, edit.type), edit.err);
    const OndrelTopicMetaEntry entry = Topic(t);
    EXPECT_EQ(std::to_string(entry.updateseq()) + " " + std::to_string(entry.feedids_size()) + " " +
                  std::to_string(entry.timestamptype()),
              edit.topic);
  }
  // Ids count from 0, so the fifth partition has id 4.
  EXPECT_EQ(Topic(t).feedids(4), 4);
  EXPECT_EQ(Topic(t).lcprogress().numfeeds(), 5);

  TopicFeedStatInfo info;
  ASSERT_EQ(admin_->StatTopicFeed(t, 4, true, &info), 0);
  EXPECT_EQ(info.feedid(), 4u);
  // An empty partition has no highest number at all. A 0 would mean that there is one message, as
  // the next test shows.
  EXPECT_FALSE(info.has_maxseq());
  EXPECT_EQ(admin_->StatTopicFeed(t, 4, false, &info), 0);

  ASSERT_EQ(admin_->DeleteTopic(t), 0);
  // Deleting marks the entry and keeps it, so it can still be read, while further changes are
  // refused with ENOENT.
  EXPECT_TRUE(Topic(t).isdeleted());
  EXPECT_EQ(admin_->DeleteTopic(t), ENOENT);
  EXPECT_EQ(admin_->EditTopic(t, 9, NoTimestampType), ENOENT);
  EXPECT_EQ(admin_->StatTopicFeed(t, 0, true, &info), ENOENT);
}

TEST_F(AdminTest, StatisticsOfATablet) {
  ASSERT_EQ(admin_->CreateStream(path_, {}, nullptr), 0);
  ASSERT_EQ(admin_->CreateTopic(path_ + ":t", 1, CreateTime), 0);
  OndrelProducer* const producer = OndrelProducer::GetProducer({});
  ASSERT_NE(producer, nullptr);
  OndrelTopicFeed feed(path_, "t", 0, false);
  ProducerRecordC record(&feed, "", "value");
  const auto done = [](int err, OndrelHandle, int, int64_t, void*) { EXPECT_EQ(err, 0); };
  ASSERT_EQ(producer->Send(&record, done, nullptr, true), 0);
  // Closing comes before the statistics are read, because they must already include the message.
  ASSERT_EQ(producer->Close(), 0);

  TopicFeedStatInfo info;
  ASSERT_EQ(admin_->StatTopicFeed(path_ + ":t", 0, true, &info), 0);
  // Messages are numbered from 0, so this is the first and so far the last one.
  EXPECT_EQ(info.maxseq(), 0);
  TopicFeedStatResponse feeds;
  // The id of the tablet comes from the statistics of the partition, so both calls speak of the
  // same tablet and have to agree.
  ASSERT_EQ(admin_->StatFeedsOnTablet(path_, info.fid(), &feeds), 0);
  ASSERT_EQ(feeds.feedinfos_size(), 1);
  EXPECT_EQ(feeds.feedinfos(0).maxseq(), 0);
  EXPECT_EQ(admin_->StatFeedsOnTablet(path_.substr(1), info.fid(), &feeds), EINVAL);
}

TEST_F(AdminTest, CompactsWhereTheStreamDoes) {
  ASSERT_EQ(admin_->CreateStream(path_, {}, nullptr), 0);
  const std::string topic = path_ + ":t";
  ASSERT_EQ(admin_->CreateTopic(topic, 1, CreateTime), 0);
  // The stream doesn't compact yet, so the request is refused.
  EXPECT_EQ(admin_->CompactTopic(topic), EINVAL);
  WalkResult found;
  ASSERT_EQ(Lookup(path_, &found), 0);
  // Compaction is switched on by a direct request, as CreateStream refuses it in the descriptor.
  ASSERT_EQ(AddLogCompactionEvent(*client_, found.fid, CompactionEnable, {}, 0), 0);
  EXPECT_EQ(admin_->CompactTopic(topic), 0);
  const auto events = cluster_->Requests(OndrelServerProgramId, LogCompactionEventProc);
  // One event switched compaction on and the other is from the successful CompactTopic. A third
  // would mean that the refused call had sent something too.
  ASSERT_EQ(events.size(), 2u);
  const auto event = events[1].As<LogCompactionEventRequest>().eventmsgval();
  EXPECT_EQ(event.topicname(), "t");
  EXPECT_EQ(event.topicuniq(), 1);
  ASSERT_EQ(admin_->DeleteTopic(topic), 0);
  EXPECT_EQ(admin_->CompactTopic(topic), ENOENT);
}

TEST_F(AdminTest, EditorsAtTheSameTime) {
  constexpr int kFeeds = 25;
  ASSERT_EQ(admin_->CreateStream(path_, {}, nullptr), 0);
  const std::string topic = path_ + ":t";
  ASSERT_EQ(admin_->CreateTopic(topic, 1, CreateTime), 0);
  std::vector<std::thread> editors;
  // Both threads share one administrator and ask for the same numbers, so they keep overtaking
  // each other. When one asks for 7 partitions and there are already 9, it gets EINVAL; if there
  // are just 7, it gets 0 and nothing changes.
  for (int i = 0; i < 2; ++i) {
    editors.emplace_back([&] {
      for (int feeds = 2; feeds <= kFeeds; ++feeds) {
        const int err = admin_->EditTopic(topic, feeds, NoTimestampType);
        EXPECT_TRUE(err == 0 || err == EINVAL) << err;  // another thread was faster
      }
    });
  }
  for (std::thread& editor : editors) editor.join();
  const OndrelTopicMetaEntry entry = Topic(topic);
  ASSERT_EQ(entry.feedids_size(), kFeeds);
  // Two edits that started from the same old entry could give an id twice or leave a gap. The ids
  // must run from 0 to 24.
  for (int i = 0; i < kFeeds; ++i) EXPECT_EQ(entry.feedids(i), i);
  // Creation is update 1, and growing from 1 to 25 partitions takes at most 24 more. A higher
  // number would mean that an edit without effect was counted.
  EXPECT_LE(entry.updateseq(), kFeeds);
}

TEST_F(AdminTest, AChangeWhoseAnswerWasLostIsMadeOnce) {
  ASSERT_EQ(admin_->CreateStream(path_, {}, nullptr), 0);
  const std::string topic = path_ + ":t";
  ASSERT_EQ(admin_->CreateTopic(topic, 1, CreateTime), 0);
  // The server makes the change, but the connection closes without an answer. The client can't
  // tell this from a request that was lost, so it has to find out whether the change was made.
  const auto loseAnswer = [] {
    cluster_->Inject({.program = DBServerProgramId,
                      .procedure = JsonUpdateAndGetProc,
                      .reply = false,
                      .close = true});
  };
  loseAnswer();
  EXPECT_EQ(admin_->EditTopic(topic, 2, NoTimestampType), 0);
  loseAnswer();
  // A deletion that is simply repeated would find the topic gone and return ENOENT, although it
  // was this call that deleted it.
  EXPECT_EQ(admin_->DeleteTopic(topic), 0);
  // Creation, edit and deletion count one each. A change that was made twice would give a higher
  // number.
  EXPECT_EQ(Topic(topic).updateseq(), 3);
}

}  // namespace
}  // namespace vexa::test
