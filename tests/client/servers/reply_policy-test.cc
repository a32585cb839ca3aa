/*
 * Checks what the client decides after a reply from a server: whether to try again, after which
 * pause, with which repair, and how the counts of earlier tries change. A table gives a reply and
 * the tries so far, and Describe turns the verdict and the updated tries into one line that is
 * compared with the expected text. Rows with the result of a failure report go through
 * JudgeReport, the others through JudgeReply. Separate tests follow a Tries object over many
 * replies, where a single step can't show that the retries end or go on, and check the limits of
 * the pauses.
 */
#include "fs/client/fileclient/cc/servers/reply_policy.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <ostream>
#include <string>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/proto/fileserver_procs.h"

namespace vexa::fs {
namespace {

// Writes a verdict as one line, such as "again (11) in 100+400, drop; tries 1": the error, the
// fixed pause and the most that chance adds to it, the repair, and the count after the judgement.
// Parts that are zero or empty are left out. The repair and the unsupported feature are used as
// indexes, so both lists must keep the order of their enums.
std::string Describe(const Verdict& v, const Tries& tries) {
  constexpr const char* kRepairs[] = {"",       ", remove server", ", report server",
                                      ", mark", ", drop",          ", refresh table"};
  constexpr const char* kUnsupported[] = {"", ", no MC", ", no SU", ", no RDMA",
                                          ", no shared memory"};
  std::string text =
      v.again ? "again (" + std::to_string(v.error) + ")" : "done " + std::to_string(v.error);
  if (v.delay.ms) text += " in " + std::to_string(v.delay.ms);
  if (v.delay.randomMs) text += "+" + std::to_string(v.delay.randomMs);
  text += kRepairs[static_cast<int>(v.repair)];
  text += kUnsupported[static_cast<int>(v.unsupported)];
  return text + "; tries " + std::to_string(tries.count);
}

// One reply with its history and the expected line. The last two fields matter only to rows about
// a report; with the default of -1 the reply itself is judged.
struct Row {
  const char* what;
  ServerReply reply;
  Tries tries;
  const char* expected;
  int report = -1;  // what ReportNodeFailure gave
  bool hasNewMaster = false;

  // Lets the test framework print a readable row when one fails, since several rows share the same
  // name.
  friend std::ostream& operator<<(std::ostream& os, const Row& r) {
    return os << r.what << ": " << (r.reply.isUpdate ? "update" : "read") << ", rpc error "
              << r.reply.rpcError << ", status " << r.reply.status << ", procedure "
              << r.reply.progId << '.' << r.reply.procId << ", tries " << r.tries.count
              << (r.tries.hard ? ", hard" : ", soft");
  }
};

// A soft mount gives up at the third failure, a hard one goes on, so most situations appear with
// both and with counts close to those limits.
constexpr Tries Soft(int count) { return {.count = count, .hard = false}; }
constexpr Tries Hard(int count) { return {.count = count, .hard = true}; }

constexpr ServerReply Read(int status) { return {.status = status, .progId = 28, .procId = 1}; }
constexpr ServerReply Update(int status) {
  return {.status = status, .progId = 28, .procId = 11, .isUpdate = true};
}
constexpr ServerReply LostRead(int err) { return {.rpcError = err, .progId = 28, .procId = 1}; }
constexpr ServerReply LostUpdate(int err) {
  return {.rpcError = err, .progId = 28, .procId = 11, .isUpdate = true};
}
// An update whose data exists nowhere else. It is repeated where an ordinary update would end, for
// instance when there are no descriptors left or a ticket was refused many times.
constexpr ServerReply BufferedWrite(int err) {
  return {.rpcError = err, .progId = 28, .procId = 122, .isUpdate = true, .hasOnlyCopy = true};
}
// A server can say that it doesn't know a procedure in the RPC layer or in the status of the
// reply. The difference matters: for FileWriteMCProc the first gives "no MC" and the second "no
// RDMA".
constexpr ServerReply Unknown(int progId, int procId, bool asStatus = false) {
  return {.rpcError = asStatus ? 0 : ENOSYS,
          .status = asStatus ? ENOSYS : 0,
          .progId = static_cast<uint16_t>(progId),
          .procId = static_cast<uint16_t>(procId)};
}
// Without an inode of the table there is nothing to refresh, so the same status is final at once.
constexpr ServerReply PlainText(bool hasTableInode) {
  return {.status = EILSEQ, .progId = 35, .procId = 2, .hasTableInode = hasTableInode};
}

// The numbers are the values of the errors on Linux, such as 11 for EAGAIN. Take a server that is
// away: with Soft(0) and Soft(1) the client waits 1000 ms and tries again, with Soft(2) the third
// failure is the end. With Hard(3) the count becomes 4 and the pause 4000 ms. With Hard(9) the
// count stays at 9, so the pause doesn't grow beyond 9000 ms and the call goes on.
const Row kRows[] = {
    {"success", Read(0), Soft(1), "done 0; tries 1"},
    {"an answer", Update(ENOENT), Hard(0), "done 2; tries 0"},

    {"no ticket", LostRead(ErrTicketExpired), Hard(0), "done 127; tries 0"},
    {"no ticket", LostUpdate(ErrNoTicket), Hard(0), "done 20020; tries 0"},
    {"no ticket", Update(ErrNoTicket), Soft(0), "done 20020; tries 0"},

    {"refused", LostRead(ErrInvalidTicket), Hard(0), "again (20021) in 1000, mark; tries 1"},
    {"refused", LostUpdate(ErrInvalidTicket), Hard(9), "again (20021) in 1000; tries 9"},
    {"refused", LostUpdate(ErrInvalidTicket), Soft(2), "done 20021; tries 3"},
    {"refused", LostUpdate(ErrInvalidTicket), {.refused = 9, .hard = true}, "done 20021; tries 0"},
    {"refused",
     BufferedWrite(ErrInvalidTicket),
     {.refused = 9, .hard = true},
     "again (20021) in 1000; tries 1"},

    {"server away", LostRead(ETIMEDOUT), Soft(0), "again (11) in 1000, remove server; tries 1"},
    {"server away", LostRead(ETIMEDOUT), Soft(1), "again (11) in 1000, remove server; tries 2"},
    {"server away", LostRead(ETIMEDOUT), Soft(2), "done 11, remove server; tries 3"},
    {"server away", LostRead(ETIMEDOUT), Hard(3), "again (11) in 4000, remove server; tries 4"},
    {"server away", LostRead(ETIMEDOUT), Hard(9), "again (11) in 9000, remove server; tries 9"},

    {"no descriptors", LostRead(EMFILE), Hard(0), "done 24; tries 0"},
    {"no descriptors", LostUpdate(ENFILE), Hard(0), "done 23; tries 0"},
    {"no descriptors", BufferedWrite(EMFILE), Hard(9), "again (24) in 9000; tries 9"},
    {"no descriptors", BufferedWrite(EMFILE), Soft(2), "done 24; tries 3"},
    {"none for the ZUVE", LostUpdate(EPIPE), Hard(0), "done 24; tries 0", EMFILE},
    {"none for the ZUVE", BufferedWrite(EPIPE), Hard(9), "again (24) in 9000; tries 9", EMFILE},

    {"master away", LostUpdate(EPIPE), Soft(0), "done 32, report server; tries 0"},
    {"it is no master", Update(ESRCH), Hard(0), "done 3, report server; tries 0"},
    {"it is no master", Update(ENODEV), Hard(0), "done 19, report server; tries 0"},
    {"new master", LostUpdate(EPIPE), Soft(0), "again (11); tries 1", 0, true},
    {"new master", LostUpdate(EPIPE), Soft(2), "done 11; tries 3", 0, true},
    {"masters that refuse in turns", LostUpdate(EPIPE), Hard(8), "again (11) in 100+400; tries 9",
     0, true},
    {"new master soon", LostUpdate(EPIPE), Soft(0), "again (11) in 100+400; tries 1", 0},
    {"new master soon", LostUpdate(EPIPE), Hard(9), "again (11) in 100+400; tries 9", 0},
    {"ZUVE busy", LostUpdate(EPIPE), Hard(1), "again (11) in 2000; tries 2", EAGAIN},
    {"ZUVE busy", LostUpdate(EPIPE), Soft(2), "done 11; tries 3", EAGAIN},
    {"ZUVE away", LostUpdate(EPIPE), Hard(0), "again (104) in 15000; tries 1", ECONNRESET},
    {"ZUVE away", LostUpdate(EPIPE), Hard(1), "again (104) in 5000; tries 2", ECONNRESET},
    {"ZUVE away", LostUpdate(EPIPE), Hard(9), "again (104) in 3000; tries 9", ECONNRESET},
    {"ZUVE away", LostUpdate(EPIPE), Soft(0), "again (104) in 1000; tries 1", ECONNRESET},
    {"ZUVE away", LostUpdate(EPIPE), Soft(2), "done 104; tries 3", ECONNRESET},
    {"ZUVE refuses", LostUpdate(EPIPE), Hard(0), "done 32; tries 0", EACCES},
    {"ZUVE refuses", Update(ENODEV), Hard(0), "done 19; tries 0", EACCES},
    {"ZUVE wants a ticket", LostUpdate(EPIPE), Hard(0), "done 127; tries 0", ErrTicketExpired},
    {"ZUVE wants a ticket", BufferedWrite(EPIPE), Hard(0), "done 20020; tries 0", ErrNoTicket},
    {"ZUVE wants a ticket", LostUpdate(EPIPE), Hard(0), "done 20021; tries 0", ErrInvalidTicket},
    {"ZUVE wants a ticket", BufferedWrite(EPIPE), Hard(0), "again (20021) in 1000; tries 1",
     ErrInvalidTicket},

    {"no master", Read(ESRCH), Soft(0), "again (3) in 100+400, drop; tries 1"},
    {"no master", Read(ESRCH), Soft(2), "done 11; tries 3"},
    {"no master", Read(ESRCH), Hard(9), "again (3) in 100+400, drop; tries 0"},
    {"container moved", Read(ENODEV), Soft(0), "again (11), mark; tries 1"},
    {"container moved", Read(ENODEV), Soft(1), "again (11) in 1000, mark; tries 2"},
    {"container moved", Read(ENODEV), Soft(2), "done 11; tries 3"},
    {"container moved", LostUpdate(ENODEV), Hard(0), "again (11), mark; tries 1"},

    {"stale", Read(ESTALE), Hard(0), "again (11), drop; tries 1"},
    {"stale after another failure", Read(ESTALE), Soft(2), "again (11), drop; tries 2"},
    {"stale again", Read(ESTALE), {.count = 1, .stale = true}, "done 116; tries 1"},

    {"tablet moved", {.status = ESTALE, .staleIsAnswer = true}, Hard(0), "done 116; tries 0"},

    {"busy", Update(ErrServerRetry), Hard(1), "again (11) in 2000; tries 2"},
    {"busy", LostRead(ErrServerBusy), Soft(0), "again (11) in 1000; tries 1"},
    {"busy", Read(ErrServerBusy), Soft(2), "done 11; tries 3"},
    {"busy for a moment", Read(ErrQuickRetry), Hard(3), "again (11) in 40; tries 4"},
    {"in the tier", Read(EMOVED), Hard(0), "again (20022); tries 1"},
    {"in the tier", Read(EMOVED2), Hard(4), "again (20023) in 4000; tries 5"},
    {"in the tier", Read(EMOVED2), Soft(2), "done 11; tries 3"},

    {"old server", Unknown(28, FileReadMCProc), Soft(0), "again (11), no MC; tries 0"},
    {"old server", Unknown(28, FileWriteMCProc), Hard(0), "again (11), no MC; tries 0"},
    {"old server", Unknown(28, MkdirSUProc, true), Hard(0), "again (11), no SU; tries 0"},
    {"old server", Unknown(28, SetattrSUProc), Soft(2), "again (11), no SU; tries 2"},
    {"old server", Unknown(28, SetattrSUProc), Hard(9), "again (11), no SU; tries 9"},
    {"it knows nothing", Unknown(28, SetattrSUProc), {.fallbacks = 2}, "done 38; tries 0"},
    {"old server", Unknown(28, HardLinkProc), Hard(0), "done 38; tries 0"},
    {"old server", Unknown(35, FileReadMCProc), Hard(0), "done 38; tries 0"},
    {"no access",
     {.status = EFAULT, .localTransfer = true},
     Hard(0),
     "again (14), no shared memory; tries 0"},
    {"no access", Update(EFAULT), Hard(0), "done 14; tries 0"},
    {"no RDMA", Unknown(28, FileWriteMCProc, true), Hard(0), "again (11), no RDMA; tries 0"},

    {"plain text", PlainText(true), Soft(0), "again (84), refresh table; tries 1"},
    {"plain text", PlainText(true), Soft(1), "again (84) in 1000, refresh table; tries 2"},
    {"plain text", PlainText(true), Soft(2), "done 84; tries 3"},
    {"plain text", PlainText(false), Soft(0), "done 84; tries 0"},
};

class ReplyPolicyTest : public testing::TestWithParam<Row> {};

// Works on a copy of the tries, because the judgement changes them and the changed count is part
// of the expected text.
TEST_P(ReplyPolicyTest, Judges) {
  const Row& row = GetParam();
  Tries tries = row.tries;
  // 0 is a real result of a report, namely success, so a negative value has to stand for no
  // report.
  const Verdict verdict = row.report < 0
                              ? JudgeReply(row.reply, &tries)
                              : JudgeReport(row.reply, row.report, row.hasNewMaster, &tries);
  EXPECT_EQ(Describe(verdict, tries), row.expected);
}
INSTANTIATE_TEST_SUITE_P(Table, ReplyPolicyTest, testing::ValuesIn(kRows));

// A client that can't seal gets the same answer each time.
TEST(ReplyPolicy, PlainTextIsNotSentForEver) {
  // The count of ordinary failures stays at its limit on a hard mount and would allow retries for
  // ever. Sealing needs a limit of its own that doesn't start from here.
  Tries tries = Hard(9);  // earlier failures don't count
  // The first request is already counted. The bound of 100 in the loop makes the test fail, rather
  // than hang, if the retries don't end.
  int sent = 1;
  while (sent < 100 && JudgeReply(PlainText(true), &tries).again) ++sent;
  EXPECT_EQ(sent, kHardTries);
}

// An older server may be busy for so long that the client tries the newer procedure many times.
TEST(ReplyPolicy, BusyOlderServersDontLoseData) {
  Tries tries = Hard(0);
  // Two fallbacks in a row are enough to end a call, as the row "it knows nothing" shows. Here a
  // busy answer follows each one, so they must not add up over the ten rounds.
  for (int i = 0; i < 10; ++i) {
    EXPECT_TRUE(JudgeReply(Unknown(28, FileWriteMCProc), &tries).again);
    EXPECT_TRUE(JudgeReply(Update(ErrServerRetry), &tries).again);
  }
}

TEST(Backoff, GrowsToALimit) {
  std::string gateway, zuve;
  // Thirteen values, for 0 to 12 failures. The pause reaches its limit of 16 seconds at the ninth
  // and stays there.
  for (int n = 0; n <= 12; ++n) gateway += std::to_string(GatewayBackoffSecs(n)) + ' ';
  EXPECT_EQ(gateway, "0 0 1 2 2 4 4 8 8 16 16 16 16 ");
  // A count far beyond the growing part, so these are the limits themselves: 90 seconds or 1,
  // depending on the flag.
  EXPECT_EQ(ZuveBackoffSecs(120, true), 90);
  EXPECT_EQ(ZuveBackoffSecs(120, false), 1);
  EXPECT_EQ(ZuveFastBackoffSecs(false, 120, true), 1);
  // The delay is random, so many draws are checked against the range that the table writes as
  // 100+400. Both ends belong to it.
  for (int i = 0; i < 1000; ++i) {
    const int64_t ms = kRandomDelay.Draw();
    EXPECT_TRUE(ms >= 100 && ms <= 500) << ms;
  }
}

}  // namespace
}  // namespace vexa::fs
