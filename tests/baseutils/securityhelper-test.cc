/*
 * Tests how SecurityHelper obtains server keys and tickets, with a script in place of the ZUVE
 * servers. The fixture prepares a home directory with a cluster list and the environment. A test
 * writes server tickets, hands the result of Zuves to a Populate call, and then compares the
 * status, the number of requests and what the presence checks find. Zuves starts a new script at
 * each call, while the contents of reply_ and ticketReply_, apart from their status, stay as the
 * test last set them.
 */
#include "baseutils/src/cc/securityhelper.h"

#include <gtest/gtest.h>
#include <stdlib.h>

#include <cerrno>
#include <fstream>
#include <string>
#include <vector>

#include "fs/common/clock.h"
#include "fs/common/mutex.h"
#include "fs/common/security.h"
#include "fs/proto/security.pb.h"
#include "fs/proto/zuve.pb.h"
#include "fs/proto/zuve_procs.h"
#include "tests/support/fasttime.h"
#include "tests/support/tempdir.h"

namespace vexa::fs {
namespace {

using google::protobuf::MessageLite;

// An installation whose default cluster is "home". Each test uses other clusters in addition, as
// fetched keys and tickets are kept.
class SecurityHelperTest : public testing::Test {
 protected:
  SecurityHelperTest() {
    setenv("VEXA_KEYFILE_KEY", "000102030405060708090a0b0c0d0e0f", 1);
    setenv("VEXA_TICKETFILE_LOCATION", (dir_ + "/nouserticket").c_str(), 1);
    std::ofstream(dir_ + "/conf/vexa-clusters.conf") << "home secure=true 127.0.0.1:7222\n";
    SetClusterConfParsingDone();
    zuveKey_.set_key(std::string(32, 'z'));
    reply_.mutable_serverkey()->set_key(std::string(32, 's'));
  }

  // Replaces the file with one line per cluster: its name and an encoded ticket for uid 77 and gid
  // 5, made with zuveKey_. A failing ASSERT leaves just this function, so the test itself goes on.
  void WriteServerTickets(const std::vector<std::string>& clusters) {
    std::ofstream file(dir_ + "/conf/vexaserverticket");
    for (const std::string& cluster : clusters) {
      TicketAndKey ticket;
      std::string text;
      Security::TicketRequest request;
      request.uid = 77;
      request.gids = {5};
      request.expiryTime = Security::MAX_EXPIRY_TIME;
      ASSERT_EQ(security_->GenerateTicketAndKeyUsingServerKey(ZuveKey, zuveKey_, request, &ticket),
                0);
      ASSERT_EQ(Security::EncodeDataForWritingToKeyFile(ticket.SerializeAsString(), &text), 0);
      file << cluster << " " << text << "\n";
    }
  }

  // For each expected request: which ZUVE gets it, and the result, which is a status or (if
  // negative) an error of the transport.
  struct Answer {
    int zuve, result;
  };
  // The returned function refers to this fixture and to its one script, so a second call of Zuves
  // replaces the answers of the first. {1, -ECONNREFUSED} makes the call to ZUVE 1 fail with
  // ECONNREFUSED and leaves the reply untouched; {0, EROFS} is a call that works, with EROFS as
  // the status in the reply.
  ZuveServers Zuves(int count, std::vector<Answer> answers) {
    answers_ = std::move(answers);
    asked_ = 0;
    return {count,
            [this](int zuve, uint16_t procId, const MessageLite& request, MessageLite* reply) {
              EXPECT_LT(asked_, answers_.size());
              // The EXPECT above doesn't end the function, so this keeps an unexpected request
              // from reading past the end of the script.
              if (asked_ >= answers_.size()) return ETIMEDOUT;
              const Answer answer = answers_[asked_++];
              EXPECT_EQ(zuve, answer.zuve);
              if (answer.result < 0) return -answer.result;
              if (procId == zuve::GetServerKeyProc) {
                // The uid comes from the ticket that WriteServerTickets made, which shows that the
                // request carries its credentials.
                EXPECT_EQ(static_cast<const zuve::GetServerKeyRequest&>(request).creds().uid(),
                          77u);
                reply_.set_status(answer.result);
                static_cast<zuve::GetServerKeyResponse&>(*reply) = reply_;
              } else {
                EXPECT_EQ(procId, zuve::GetServerTicketProc);
                ticketReply_.set_status(answer.result);
                static_cast<zuve::GetServerTicketResponse&>(*reply) = ticketReply_;
              }
              return 0;
            },
            nullptr};
  }

  Security* const security_ = Security::GetSecurityInstance();
  const std::string dir_ = test::MakeHome();
  Key zuveKey_;
  zuve::GetServerKeyResponse reply_;
  zuve::GetServerTicketResponse ticketReply_;
  std::vector<Answer> answers_;
  size_t asked_ = 0;
};

// After EROFS or a failed transport, the next ZUVE is asked. ESRCH leads to a wait and another
// request to the same one. EPERM and EIO end the search at once. In case d both ZUVEs fail, and
// the status that one of them sent wins over the error of the transport.
TEST_F(SecurityHelperTest, AsksUntilAZuveDecides) {
  const struct {
    const char* cluster;
    std::vector<Answer> answers;
    int result, waits;
  } cases[] = {
      {"a", {{0, 0}}, 0, 0},
      {"b", {{0, EROFS}, {1, 0}}, 0, 0},
      {"c", {{0, -ETIMEDOUT}, {1, ESRCH}, {1, ESRCH}, {1, 0}}, 0, 2},
      {"d", {{0, EROFS}, {1, -ECONNREFUSED}}, EROFS, 0},
      {"e", {{0, EPERM}}, EPERM, 0},
      {"f", {{0, EIO}}, EIO, 0},
  };
  WriteServerTickets({"a", "b", "c", "d", "e", "f"});
  clk::TestTime time;
  // Sleeps end at once, but their length is still added to SkippedMs.
  time.SkipSleeps();
  for (const auto& c : cases) {
    const int64_t start = test::SkippedMs();
    EXPECT_EQ(SecurityHelper::PopulateVexaServerKeyAwait(Zuves(2, c.answers), c.cluster), c.result)
        << c.cluster;
    // Zuves itself complains about requests beyond the script; this finds the ones that were never
    // made.
    EXPECT_EQ(asked_, c.answers.size()) << c.cluster;
    // A wait takes about 3 s, and the 100 ms make up for one that is a little short: 5,950 ms give
    // 6,050 / 3000 = 2 waits, and a few stray milliseconds give 0.
    EXPECT_EQ((test::SkippedMs() - start + 100) / 3000, c.waits) << c.cluster;
    EXPECT_EQ(SecurityHelper::CheckTicketPresence(c.cluster, ServerKey), c.result ? ENOENT : 0);
    // The key is there, so no ZUVE is asked again.
    if (c.result == 0) {
      // With an empty script, any request would fail the test.
      EXPECT_EQ(SecurityHelper::PopulateVexaServerKeyAwait(Zuves(2, {}), c.cluster), 0);
    }
  }
}

TEST_F(SecurityHelperTest, KeysAreKeptForTheDefaultClusterOnly) {
  WriteServerTickets({"home", "away"});
  reply_.mutable_clusterkey()->set_key(std::string(32, 'c'));
  auto* user = reply_.add_blacklistedaes();
  user->set_id(123);
  user->set_blacklisttime(456);
  EXPECT_EQ(SecurityHelper::PopulateVexaServerKeyAwait(Zuves(1, {{0, 0}}), "away"), 0);
  // The call succeeded, but the key belongs to another cluster and must not pass for this
  // installation's own. The blacklist of the same reply is taken over all the same.
  EXPECT_EQ(SecurityHelper::CheckKeyPresence(ServerKey), ENOENT);
  EXPECT_EQ(security_->GetBlacklistTime(123), 456u);

  // A reply without a key must not count as success forever.
  const Key key = reply_.serverkey();
  reply_.clear_serverkey();
  // The status in the reply is 0, so the missing key alone makes this an error. The reply still
  // has a cluster key, but that isn't kept either, as the checks below show.
  EXPECT_EQ(SecurityHelper::PopulateVexaServerKeyAwait(Zuves(1, {{0, 0}}), "home"), EPROTO);
  EXPECT_EQ(SecurityHelper::CheckTicketPresence("home", ServerKey), ENOENT);
  EXPECT_EQ(SecurityHelper::CheckKeyPresence(ClusterKey), ENOENT);

  *reply_.mutable_serverkey() = key;
  // The failure left nothing behind that would count as a key, so the ZUVE is asked again.
  EXPECT_EQ(SecurityHelper::PopulateVexaServerKeyAwait(Zuves(1, {{0, 0}}), "home"), 0);
  EXPECT_EQ(SecurityHelper::CheckKeyPresence(ServerKey), 0);
  EXPECT_EQ(SecurityHelper::CheckKeyPresence(ClusterKey), 0);
  // This is no type of key, which is told apart from a key that is absent (ENOENT).
  EXPECT_EQ(SecurityHelper::CheckKeyPresence(ServerKeyTypeMax), EINVAL);

  // With the key, the ticket that was made with it can be opened.
  TicketAndKey made;
  Ticket opened;
  ASSERT_EQ(security_->GetTicketAndKeyForCluster(ServerKey, "home", &made), 0);
  const std::string& sealed = made.encryptedticket();
  EXPECT_EQ(security_->DecryptTicket(reinterpret_cast<const uint8_t*>(sealed.data()),
                                     static_cast<int>(sealed.size()), &opened, nullptr),
            0);
  // The ids are those of WriteServerTickets: the ticket made here carries on the identity of the
  // one from the file.
  EXPECT_EQ(opened.usercreds().uid(), 77u);
  EXPECT_EQ(opened.usercreds().gids(0), 5u);

  EXPECT_EQ(SecurityHelper::PopulateBrennUtilsTicket(), 0);
  EXPECT_EQ(SecurityHelper::CheckTicketPresence("home", BrennUtilKey), 0);
}

// Lets a test wait for a callback: Done is the callback and gets the Result as its argument, Wait
// blocks until it has run. The Result has to outlive the callback.
struct Result {
  void Wait() {
    MutexLock l(mtx);
    while (err < 0) cond.Wait(mtx);
  }
  static void Done(void* arg, int err) {
    auto* result = static_cast<Result*>(arg);
    // Held while notifying, too. The Result is on the waiter's stack, and a waiter that saw err
    // after an early unlock could destroy cond before NotifyAll is called.
    MutexLock l(result->mtx);
    result->err = err;
    result->cond.NotifyAll();
  }
  Mutex mtx;
  CondVar cond;
  // Negative means that Done hasn't run yet, so Done must be given 0 or a positive error.
  int err = -1;
};

// The ticket of "near" serves to get one for "far". The function returns nothing; its outcome
// comes through the callback, which fetch turns back into a return value.
TEST_F(SecurityHelperTest, TicketsForOtherClustersComeWithoutWaiting) {
  WriteServerTickets({"near"});
  ASSERT_EQ(SecurityHelper::LoadVexaServerTicketEntries(), 0);
  const auto fetch = [&](std::vector<Answer> answers) {
    Result result;
    SecurityHelper::PopulateVexaServerTicket(Zuves(2, std::move(answers)), "near", "far",
                                             ClusterKey, Result::Done, &result);
    result.Wait();
    return result.err;
  };
  EXPECT_EQ(fetch({{0, 0}}), EPROTO);  // the reply has no ticket
  EXPECT_EQ(SecurityHelper::CheckTicketPresence("far", ClusterKey), ENOENT);
  ticketReply_.mutable_serverticket()->set_encryptedticket("sealed");
  EXPECT_EQ(fetch({{0, EROFS}, {1, 0}}), 0);
  EXPECT_EQ(SecurityHelper::CheckTicketPresence("far", ClusterKey), 0);
  // The ticket is there already, so nobody is asked. The callback has to come even then, or Wait
  // would block forever.
  EXPECT_EQ(fetch({}), 0);
}

// The scripts are empty, so a request would fail the test. A cluster without a ticket gives
// ENOENT, while one with secure=false needs no key and gives 0.
TEST_F(SecurityHelperTest, EndsWithoutAskingWhenItCannotOrNeedNot) {
  EXPECT_EQ(SecurityHelper::PopulateVexaServerKeyAwait(Zuves(1, {}), "unknown"), ENOENT);
  ASSERT_EQ(ParseClusterOptions("open", "secure=false"), 0);
  EXPECT_EQ(SecurityHelper::PopulateVexaServerKeyAwait(Zuves(1, {}), "open"), 0);
  EXPECT_EQ(SecurityHelper::PopulateBrennUtilsTicket(), -1);
}

}  // namespace
}  // namespace vexa::fs
