// Blocking and asynchronous reads of offloaded files, compared with the bytes that were written.

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <random>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/data/inodewrite.h"
#include "fs/client/fileclient/cc/data/readrpc.h"
#include "fs/client/fileclient/cc/names/open.h"
#include "fs/client/fileclient/cc/names/setattr.h"
#include "fs/client/fileclient/cc/tiers/tierplan.h"
#include "fs/client/fileclient/cc/tiers/tiertokens.h"
#include "fs/common/clock.h"
#include "fs/common/compressor.h"
#include "fs/common/errors.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/fileserver_procs.h"
#include "fs/proto/gateway_procs.h"
#include "fs/proto/zuve.pb.h"
#include "fs/proto/zuve_procs.h"
#include "tests/support/clienttest.h"
#include "tests/support/storedfile.h"

namespace vexa::fs {
namespace {

// Checks that reads of offloaded files return the bytes that were written, whatever goes wrong on
// the way. A table first drives JudgeTierRead alone, from error to error. The other tests run
// twice, with blocking and with asynchronous reads: Make stores a file and keeps its expected
// bytes in content_, Offload has the cluster move the data and drops what the client knew of it,
// and ExpectRight compares a range. Between these steps, tests inject faults, move the clock, or
// let another client change the file.
constexpr int kGateway = SORNGatewayServerProgramId;
constexpr int kServer = FileServerProgramId;

// Has to be called after JudgeTierRead, since that updates the state which is named here. Errors
// and new tokens go first, because in those cases the state isn't the next step.
std::string Name(const TierVerdict& verdict, const TierTries& tries) {
  if (verdict.error) return "error " + std::to_string(verdict.error);
  if (verdict.newTokens) return verdict.newAttrs ? "attributes" : "tokens";
  // Indexed by the value of the state, so the order has to be that of the enum.
  static const char* const names[] = {"clean", "crc", "gateway", "vcd"};
  const std::string name = names[static_cast<int>(tries.state)];
  return verdict.delayMs ? name + " in " + std::to_string(verdict.delayMs) : name;
}

TEST(TierReadRules, WaysToTheData) {
  // The errors of a case come one after the other, as if each way had been tried and failed. Bad
  // data leads to crc, then vcd, then to new tokens, after which the ways are gone through once
  // more before EIO, which is 5, is returned. An erasure coded tier has the gateway between crc
  // and vcd. If the gateway can't rebuild, a soft read turns to vcd after the third refusal, while
  // a hard one goes on with delays of 1000, 2000 and 3000.
  const struct {
    const char* what;
    bool isECTier, hard;
    std::vector<int> errors;
    const char* expected;
  } cases[] = {
      {"bad data",
       false,
       true,
       {EIO, EIO, EIO, EIO, EIO, EIO},
       "crc, vcd, tokens, crc, vcd, error 5"},
      {"bad data, erasure coded",
       true,
       true,
       {EIO, EIO, EIO, EIO, EIO, EIO, EIO, EIO},
       "crc, gateway, vcd, tokens, crc, gateway, vcd, error 5"},
      {"server away", true, true, {ENODEV, EIO}, "gateway, vcd"},
      {"refused for ever",
       false,
       true,
       {EACCES, EMOVED2, EACCES, EACCES},
       "tokens, tokens, crc, vcd"},
      {"too short for ever", false, true, {EFAULT, EFAULT, EFAULT}, "attributes, attributes, vcd"},
      {"no rebuild, soft",
       true,
       false,
       {ENODEV, 10033, ENODEV, 10033, ENODEV, 10033},
       "gateway, crc in 1000, gateway, crc in 1000, gateway, vcd"},
      {"no rebuild, hard",
       true,
       true,
       {ENODEV, 10033, ENODEV, 10033, ENODEV, 10033},
       "gateway, crc in 1000, gateway, crc in 2000, gateway, crc in 3000"},
  };
  for (const auto& c : cases) {
    // One object for the whole case: it carries the state and the fetches left from one error to
    // the next.
    TierTries tries = {.isECTier = c.isECTier, .tokenFetches = 3};
    std::string ways;
    for (const int err : c.errors) {
      const TierVerdict verdict = JudgeTierRead(err, c.hard, &tries);
      ways += (ways.empty() ? "" : ", ") + Name(verdict, tries);
    }
    EXPECT_EQ(ways, c.expected) << c.what;
  }
}

class TierReadTest : public test::ClientTest, public testing::WithParamInterface<bool> {
 protected:
  // Retries may ask for delays of a second and more, which the tests shouldn't have to sit out.
  void SetUp() override { time_.SkipSleeps(); }
  void TearDown() override {
    // Takes back "tier seal" and "tier scan 2", which some tests order, so that they don't carry
    // over to the next test.
    cluster_->Order("tier clear");
    cluster_->Order("tier scan 1000");
    ClientTest::TearDown();
  }

  // With holes, and a piece at the end.
  void Make(const test::StoredAs& as) {
    // Starts as zeros, and what no piece covers stays so: 300'000 to 390'000, 800'000 to 1'000'000
    // and 1'100'000 to 1'450'000 are never written and have to be read as zeros. The odd size puts
    // the end inside a block.
    content_.assign(1'500'001, '\0');
    file_ = test::NewFile(*client_, as);
    const std::string bytes = test::SomeBytes(content_.size());
    for (const auto& [start, end] : {std::pair<size_t, size_t>{0, 300'000},
                                     {390'000, 800'000},
                                     {1'000'000, 1'100'000},
                                     {1'450'000, content_.size()}}) {
      content_.replace(start, end - start, bytes, start, end - start);
      test::Store(*client_, file_.get(), start, content_.substr(start, end - start), as);
    }
  }
  void Offload(int keep) {
    cluster_->Order("offload " + file_->primaryFid().ToString() + " " + std::to_string(keep));
    // Makes the next read ask again where the data lies. Tests that want the client to go by an
    // outdated record send the order themselves and leave this out.
    StripeletTokenCache::Of(file_.get()).Forget();
  }

  // A negative errno, or the number of bytes.
  int64_t Read(uint64_t start, uint32_t length, std::string* bytes) {
    return test::Read(*client_, file_.get(), start, length, GetParam(), bytes);
  }
  void ExpectRight(uint64_t start, uint32_t length) {
    std::string bytes;
    // The start is limited because substr throws behind the end. The length is cut by substr
    // itself, so reading 1'600'000 bytes from 0 expects 1'500'001.
    const std::string expected = content_.substr(std::min(start, content_.size()), length);
    EXPECT_EQ(Read(start, length, &bytes), static_cast<int64_t>(expected.size()));
    EXPECT_TRUE(bytes == expected) << start << " " << length;
  }

  clk::TestTime time_;
  InodeRef file_;
  std::string content_;
};

INSTANTIATE_TEST_SUITE_P(Roads, TierReadTest, testing::Bool(), [](const auto& info) {
  return std::string(info.param ? "Asynchronous" : "Blocking");
});

TEST_P(TierReadTest, AnyRangeOfAnyFile) {
  std::mt19937 random(7);
  // The int{} gives both values one type, without which the list couldn't be looped over.
  for (const int compressor : {-1, int{CompressionType::LZ4}}) {
    for (const bool inPrimary : {true, false}) {
      for (const int keep : {0, 3}) {
        Make({.chunkSize = 1 << 19, .dataInPrimaryFid = inPrimary, .compressor = compressor});
        SCOPED_TRACE(std::to_string(compressor) + (inPrimary ? " primary " : " ") +
                     std::to_string(keep));
        cluster_->Order(keep ? "tier scan 2" : "tier scan 1000");
        Offload(keep);
        // Goes beyond the end, and is also the read by which the client learns that the file is
        // offloaded, as checked next.
        ExpectRight(0, 1'600'000);
        EXPECT_TRUE(file_->isOffloaded);
        for (int i = 0; i < 25; ++i) {
          // Long and short reads take turns: up to 600'000 bytes for even i, up to 20'000 for odd.
          // The fixed seed above makes a failure repeatable.
          ExpectRight(random() % content_.size(), 1 + random() % (i % 2 ? 20'000 : 600'000));
        }
      }
    }
  }
}

// Servers tell of a stretch without data by naming none of its clusters, while more follow.
TEST_P(TierReadTest, ALongHole) {
  content_.assign(9'300'000, '\0');
  file_ = test::NewFile(*client_, {.chunkSize = 1 << 24});
  // Everything lies in one chunk of 16 MiB, with 8'700'000 bytes of hole between the two pieces.
  // The reads below start in the data and end in the hole, stay within the hole, or, from
  // 8'800'000, cross 200'000 bytes of it into the data.
  for (const size_t start : {0, 9'000'000}) {
    const std::string bytes = test::SomeBytes(300'000);
    content_.replace(start, bytes.size(), bytes);
    test::Store(*client_, file_.get(), start, bytes);
  }
  Offload(0);
  for (const uint64_t start : {0, 200'000, 5'000'000, 8'800'000}) ExpectRight(start, 400'000);
}

TEST_P(TierReadTest, EveryWayLeadsToTheData) {
  const struct {
    const char* what;
    std::vector<test::Fault> faults;
    bool seals;
    int err;
  } cases[] = {
      {"damaged data", {{.program = kServer, .procedure = FileReadMCProc, .flip = 77}}, false, 0},
      {"the tier's files can't be read",
       {{.program = kServer, .procedure = FileReadMCProc, .times = -1, .status = EIO}},
       false,
       0},
      {"nor in clear",
       {{.program = kServer, .procedure = FileReadMCProc, .times = -1, .status = EIO}},
       true,
       0},
      {"the gateway is busy, too",
       {{.program = kServer, .procedure = FileReadMCProc, .times = -1, .status = EIO},
        {.program = kGateway,
         .procedure = sorngateway::VcdDataReadProc,
         .times = 2,
         .status = EAGAIN}},
       false,
       0},
      {"nor by the gateway",
       {{.program = kServer, .procedure = FileReadMCProc, .times = -1, .status = EIO},
        {.program = kGateway,
         .procedure = sorngateway::VcdDataReadProc,
         .times = -1,
         .status = EIO}},
       false,
       EIO},
      {"the gateway sends too little",
       {{.program = kServer, .procedure = FileReadMCProc, .times = -1, .status = EIO},
        {.program = kGateway, .procedure = sorngateway::VcdDataReadProc, .times = -1, .data = -1}},
       false,
       EIO},
  };
  Make({.compressor = CompressionType::LZ4});
  Offload(0);
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    // Ends the faults of the case before, many of which have no limit. The file is shared by all
    // cases.
    cluster_->Heal();
    cluster_->Order(c.seals ? "tier seal" : "tier clear");
    ExpectRight(0, 1);  // from now on the file is known to be offloaded
    for (const test::Fault& fault : c.faults) cluster_->Inject(fault);
    if (c.err == 0) {
      // The range lies within the first piece, which ends at 300'000, so zeros in place of the
      // data would be noticed.
      ExpectRight(60'000, 200'000);
    } else {
      std::string bytes;
      EXPECT_EQ(Read(60'000, 200'000, &bytes), -c.err);
    }
  }
}

// Files of such a tier have one size. What lies in smaller ones has to be rebuilt by the gateway.
TEST_P(TierReadTest, AnErasureCodedTier) {
  zuve::VolumeTierGatewayResponse tier;
  tier.set_isectier(true);
  tier.set_ecstripedepthmb(1);
  cluster_->Inject(
      {.procedure = zuve::VolumeTierGatewayProc, .times = -1, .merge = tier.SerializeAsString()});
  Make({});
  // Gives up the old client's handle but keeps the fid, by which the new client opens the file.
  const Fid fid = std::exchange(file_, {})->primaryFid();
  // Connected after the reply has been changed, so that this client learns of an erasure coded
  // tier.
  VexClient* client = connectCluster("local", {.newInstance = true}, nullptr);
  ASSERT_NE(client, nullptr);
  // The helpers work with client_ and file_, so the new client takes that place until the end of
  // the test.
  std::swap(client_, client);
  int err = 0;
  file_ = Open(*client_, fid, true, &err);
  for (const bool isWhole : {true, false}) {
    // 1048576 bytes are the 1 MB of the stripe depth set above, and such files are read without
    // the gateway. Those of 300000 bytes fall short of it.
    cluster_->Order(isWhole ? "tier file 1048576" : "tier file 300000");
    Offload(0);
    cluster_->Log();
    ExpectRight(0, 1'600'000);
    const auto rebuilt = cluster_->Requests(kGateway, sorngateway::VcdDataReadProc);
    EXPECT_EQ(rebuilt.empty(), isWhole);
    for (const test::Request& r : rebuilt) {
      EXPECT_TRUE(r.As<sorngateway::VcdDataReadRequest>().has_objtoken());
    }
  }
  // The handle belongs to the new client and has to go before that is released.
  file_.reset();
  std::swap(client_, client);
  ReleaseClient(client, WhenUnused::kPurge);
}

TEST_P(TierReadTest, WhatHasMovedSince) {
  Make({.chunkSize = 1 << 19});
  Offload(2);
  ExpectRight(0, 500'000);
  cluster_->Order("tier expire");
  ExpectRight(0, 500'000);

  // The client believes that the data is with its server, but it has left.
  cluster_->Order("offload " + file_->primaryFid().ToString() + " 0");
  ExpectRight(0, 500'000);

  // A write brings the data back, and is seen at once.
  content_.replace(70'000, 5, "fresh");
  // Points into content_, which already has the new bytes, so what is written and what is expected
  // can't differ.
  const iovec iov = {content_.data() + 70'000, 5};
  ASSERT_EQ(
      file_->writes().WriteBuffered({.startOff = 70'000, .iov = &iov, .numIov = 1, .length = 5}),
      5);
  ASSERT_EQ(file_->writes().FlushBuffers(), 0);
  ExpectRight(0, 700'000);
}

// Clients that have the file open learn of it within seconds.
TEST_P(TierReadTest, WhatAnotherClientHasChanged) {
  Make({.chunkSize = 1 << 19});
  Offload(0);
  ExpectRight(0, 500'000);
  VexClient* const other = connectCluster("local", {.newInstance = true}, nullptr);
  ASSERT_NE(other, nullptr);
  content_.replace(70'000, 5, "fresh");
  {
    int err = 0;
    const InodeRef file = Open(*other, file_->primaryFid(), true, &err);
    ASSERT_EQ(err, 0);
    // Written through the other client, so the one under test isn't told by its own write.
    test::Store(*other, file.get(), 70'000, "fresh", {.chunkSize = 1 << 19});
  }
  time_.Advance(3000);
  ExpectRight(0, 500'000);

  const struct {
    uint64_t size;
    uint32_t length;  // to read from a little before that
    bool isKnown;     // where the data lies
  } cuts[] = {{1'000'001, 500'000, true}, {700'001, 500'000, false}, {400'001, 130'000, false}};
  // The sizes fall, so each round really cuts the file. The first reads from 900'001 and gets
  // 100'000 of the 500'000 bytes it asks for, as the file now ends there.
  for (const auto& [size, length, isKnown] : cuts) {
    Offload(0);
    if (isKnown) ExpectRight(size - 100'000, length);
    content_.resize(size);
    VexClntFileAttr cut;
    cut.mask = TruncateBit;
    cut.fileSize = size;
    EXPECT_EQ(SetAttr(*other, file_->primaryFid(), cut, false, true, nullptr), 0);
    cluster_->Order("offload " + file_->primaryFid().ToString() + " 0");
    // A client that knows where the data lies gets time to notice the cut. One that has just
    // forgotten it has to get the new end right without the clock moving.
    if (isKnown) time_.Advance(3000);
    ExpectRight(size - 100'000, length);
  }
  ReleaseClient(other, WhenUnused::kPurge);
}

// The data can be read without the file's attributes. But if those are refused, the data's servers
// have to check again who may read.
TEST_P(TierReadTest, NobodyTellsOfChanges) {
  Make({});
  Offload(0);
  ExpectRight(0, 500'000);
  cluster_->Inject({.procedure = GetattrProc, .status = EIO});
  const auto numAsked = [this] {
    const auto requests = cluster_->Requests(kServer, GetattrProc);
    return std::count_if(requests.begin(), requests.end(), [this](const test::Request& r) {
      // Requests for other fids, such as files of the tier, don't count.
      return Fid(r.As<GetattrRequest>().node()) == file_->primaryFid();
    });
  };
  cluster_->Log();
  time_.Advance(3000);
  ExpectRight(0, 500'000);
  EXPECT_EQ(numAsked(), 1);
  time_.Advance(3000);
  ExpectRight(0, 500'000);
  EXPECT_EQ(numAsked(), 1);

  cluster_->Heal();
  cluster_->Inject({.procedure = GetattrProc, .status = EACCES});
  cluster_->Inject({.procedure = FileClusterScanProc, .status = EACCES});
  time_.Advance(60'000);
  std::string bytes;
  // The refusal must reach the reader, but must not stick: the same read is expected to work right
  // after it.
  EXPECT_EQ(Read(0, 500'000, &bytes), -EACCES);
  ExpectRight(0, 500'000);
}

TEST_P(TierReadTest, DataMovesUnderReaders) {
  Make({.chunkSize = 1 << 19, .compressor = CompressionType::LZ4});
  std::atomic<bool> stop{false};
  std::atomic<int> reads[4] = {};
  std::vector<std::thread> readers;
  for (uint32_t i = 0; i < std::size(reads); ++i) {
    // The number is copied, as the loop goes on changing its own i while the thread runs. Until
    // the threads are joined, nothing may leave this test early, since destroying a std::thread
    // that wasn't joined ends the program.
    readers.emplace_back([&, i] {
      std::mt19937 random(i);
      while (!stop) {
        ExpectRight(random() % content_.size(), 1 + random() % 300'000);
        ++reads[i];
      }
    });
  }
  const std::string fid = file_->primaryFid().ToString();
  const std::string orders[] = {"offload " + fid + " 0", "tier expire", "offload " + fid + " 3",
                                "recall " + fid};
  for (int i = 0; i < 40; ++i) {
    cluster_->Order(orders[i % 4]);
    // Waits until all readers have got over it.
    for (const std::atomic<int>& count : reads) {
      // Two more reads are needed. The one under way may have begun before the order, so if the
      // count was 7, 8 can be that read, and 9 is one that began after it. A failed check ends the
      // waiting.
      const int before = count;
      while (count < before + 2 && !HasFailure()) std::this_thread::yield();
    }
  }
  stop = true;
  for (std::thread& reader : readers) reader.join();
}

}  // namespace
}  // namespace vexa::fs
