// Opening streams.
#include <gtest/gtest.h>
#include <unistd.h>

#include <cerrno>
#include <filesystem>

#include "fs/client/fileclient/cc/tables/objects/vexa_c_user_info.h"
#include "fs/client/ondrel/cc/ondrelclient.h"
#include "tests/support/streamtest.h"

namespace vexa::test {
namespace {

using namespace fs;

// Gives the test of an unconfigured client a suite name of its own. It uses the fixture for its
// cluster and makes the client itself.
class NewClientTest : public StreamTest {};

// That file is only for programs that use tables.
TEST_F(NewClientTest, NeedsNoDbclientConf) {
  // remove() returns true only if the file was there, so this also proves that the client really
  // has to do without something.
  EXPECT_TRUE(std::filesystem::remove(cluster_->home() + "/conf/dbclient.conf"));
  OndrelClient streams(OndrelMagic::kNone, nullptr);
  EXPECT_EQ(streams.Connect(nullptr, nullptr), 0);
}

TEST_F(StreamClientTest, OpensStreams) {
  const Fid fid = CreateStream(name_);
  OndrelStreamRef full, shorter, alone, none;
  // The same stream is asked for with and without "/vexa/local" in front. Both names must lead to
  // one cached object.
  ASSERT_EQ(streams_.OpenStreamAndCache("/vexa/local" + path_, &full), 0);
  EXPECT_EQ(full->fid(), fid);
  EXPECT_EQ(full->streamName_, path_);
  ASSERT_EQ(streams_.OpenStreamAndCache(path_, &shorter), 0);
  EXPECT_EQ(full, shorter);

  // Only a stale stream is opened again.
  streams_.CloseStream(full, EIO);
  ASSERT_EQ(streams_.OpenStreamAndCache(path_, &shorter), 0);
  EXPECT_EQ(full, shorter);
  streams_.CloseStream(full, ESTALE);
  // ESTALE drops the cached stream, whereas EIO above kept it. A stream from plain OpenStream
  // stays out of the cache, so the next cached open yields yet another object.
  ASSERT_EQ(streams_.OpenStream(path_, false, &alone), 0);
  ASSERT_EQ(streams_.OpenStreamAndCache(path_, &shorter), 0);
  EXPECT_NE(full, shorter);
  EXPECT_NE(alone, shorter);

  int cause = 0;
  // The result is EINVAL for every failure here. What tells a missing stream from other trouble is
  // the cause, which the caller may leave out.
  EXPECT_EQ(streams_.OpenStream("/missing", true, &none, &cause), EINVAL);
  EXPECT_TRUE(IsStreamGone(cause)) << cause;
  EXPECT_EQ(streams_.OpenStream("/vexa/elsewhere/s", true, &none, &cause), EINVAL);
  EXPECT_FALSE(IsStreamGone(cause)) << cause;
  EXPECT_EQ(streams_.OpenStream("", true, &none), EINVAL);
  name_ += "_table";
  path_ += "_table";
  Create();
  EXPECT_EQ(streams_.OpenStream(path_, true, &none, &cause), EINVAL);
  EXPECT_EQ(none, nullptr);
}

TEST_F(StreamClientTest, ReadsHowAStreamWasSetUp) {
  // 7, false and LogAppendTime must come back unchanged in the defaults.
  CreateStream(name_, 7, false, LogAppendTime);
  OndrelStreamRef stream;
  OndrelStreamDefaults defaults;
  ASSERT_EQ(streams_.GetStreamInodeAndDefaults(path_, true, &stream, &defaults), 0);
  EXPECT_EQ(defaults.numFeeds, 7);
  EXPECT_FALSE(defaults.autoCreateTopics);
  EXPECT_EQ(defaults.timestampType, LogAppendTime);
  EXPECT_FALSE(defaults.compactionEnabled);

  // The stream is open nevertheless.
  cluster_->Inject(
      {.program = DBServerProgramId, .procedure = GetTableSchemaProc, .status = EACCES});
  // Without this reset the stream from the first call would satisfy the check for non-null below.
  stream.reset();
  EXPECT_EQ(streams_.GetStreamInodeAndDefaults(path_, true, &stream, &defaults), EACCES);
  EXPECT_NE(stream, nullptr);
}

TEST_F(StreamClientTest, ActsForItsUser) {
  CredentialsMsg creds;
  // With a uid and no name, the client id falls back to the number as text.
  creds.set_uid(4711);
  OndrelClient other(OndrelMagic::kNone, nullptr);
  ASSERT_EQ(other.Connect(nullptr, &creds), 0);
  EXPECT_EQ(other.user()->uid, 4711u);
  EXPECT_EQ(other.config().clientId(), "4711");  // the user has no name
  EXPECT_EQ(ThreadUser(), nullptr);

  OndrelConfig config;
  // A client id from the configuration takes precedence over one derived from the user.
  config.SetClientId("me");
  OndrelClient named(OndrelMagic::kNone, &config);
  const ActAs another(MakeIdentity(creds));
  ASSERT_EQ(named.Connect(nullptr, nullptr), 0);
  EXPECT_EQ(named.config().clientId(), "me");
  EXPECT_EQ(named.user(), nullptr) << "whom the thread has served last doesn't matter";
}

// Must be the last one, as the process has the right from then on.
TEST_F(StreamClientTest, ServesNobodyAsItselfOnSecureClustersOnceItHasTheRightToActForOthers) {
  CreateStream(name_);
  VexaCUserInfo daemon("daemon", true);
  OndrelClient client(OndrelMagic::kNone, nullptr);
  ASSERT_EQ(client.Connect(&daemon, nullptr), 0);
  OndrelStreamRef stream;
  ASSERT_EQ(client.OpenStreamAndCache(path_, &stream), 0);
  // The user stays in force to the end of the test, so the answers below differ by the remembered
  // right and the cluster's security.
  const ActAs user(stream->user_);
  uint32_t uid = 0;
  EXPECT_EQ(stream->vexclient_->GetCallerUid(&uid), 0);
  EXPECT_EQ(uid, getuid());
  RememberRightToActForOthers();
  // The stream's cluster has no security, so nobody gains anything there.
  EXPECT_EQ(stream->vexclient_->GetCallerUid(&uid), 0);
  EXPECT_EQ(uid, getuid());
  VexClient secure({.clusterName = "another"});
  ASSERT_TRUE(secure.securityEnabled());
  // Before the right was remembered, and on the insecure cluster, the answer was the process's own
  // uid. Here the call must fail instead of falling back to it.
  EXPECT_EQ(secure.GetCallerUid(&uid), EACCES);
}

}  // namespace
}  // namespace vexa::test
