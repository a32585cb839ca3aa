/*
 * Feeds scripted replies and look-ups to CallTabletOfRow and checks the final error, the number of
 * requests sent and the time waited. Server and look-up are lambdas, and a clock that skips sleeps
 * makes a minute of pauses short. The second test asks JudgeRowStatus about single status codes,
 * each with new tries.
 */
#include "fs/client/fileclient/cc/servers/tablet_moves.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cerrno>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/client.h"
#include "fs/common/clock.h"

namespace vexa::fs {
namespace {

constexpr Fid kA{2050, 40, 2}, kB{2051, 40, 2};

// The answers of servers and look-ups, one after the other. The last one is repeated for ever.
template <typename T>
T Next(const std::vector<T>& answers, size_t n) {
  // The index stops at the last answer, so {ERANGE} answers every request. The list must not be
  // empty: size() - 1 would then wrap around and let the index run past the end.
  return answers[std::min(n, answers.size() - 1)];
}

TEST(TabletMoves, ARowIsFollowed) {
  const struct {
    const char* what;
    std::vector<int> replies;
    std::vector<Fid> tablets;
    bool hard;
    int expected;
    size_t sent;
    int64_t atLeastMs;
  } cases[] = {
      {"it stays", {0}, {kA}, true, 0, 1, 0},
      {"refused", {EOPNOTSUPP}, {kA}, true, EOPNOTSUPP, 1, 0},
      {"the server is busy, though it was patient", {EAGAIN}, {kA}, true, EAGAIN, 1, 0},
      {"moved", {ESTALE, 0}, {kA, kB}, true, 0, 2, 100},
      {"still stale", {ESTALE}, {kA}, true, ESTALE, 1, 100},
      {"split, and not yet known", {ERANGE, ERANGE, ERANGE, 0}, {kA}, true, 0, 4, 600},
      {"pauses stop growing", std::vector<int>(12, ERANGE), {kA}, false, ERANGE, 66, 60'000},
  };
  VexClient client({});
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    clk::TestTime time;
    time.SkipSleeps();
    client.mountMode().Set(c.hard);
    const int64_t began = clk::MonoMs();
    size_t found = 0, forgotten = 0, sent = 0;
    const int err = CallTabletOfRow(client, {.find =
                                                 [&](Fid* tablet) {
                                                   // Each look-up after the first needs a forget before
                                                   // it: 0 and 0 at the first, 1 and 1 at the second.
                                                   EXPECT_EQ(forgotten, found);
                                                   *tablet = Next(c.tablets, found++);
                                                   return 0;
                                                 },
                                             .forget = [&] { ++forgotten; },
                                             .send =
                                                 [&](const Fid& tablet) {
                                                   // found has already been raised, so found - 1 is the
                                                   // latest look-up; in the row "moved" the second
                                                   // request must go to kB.
                                                   EXPECT_EQ(tablet, Next(c.tablets, found - 1));
                                                   return Next(c.replies, sent++);
                                                 }});
    EXPECT_EQ(err, c.expected);
    // The division rounds down: 66 allows 3 more or fewer, while the short rows allow none.
    EXPECT_NEAR(sent, c.sent, c.sent / 20);  // a busy machine needs some of the minute itself
    EXPECT_GE(clk::MonoMs() - began, c.atLeastMs);
  }
}

TEST(TabletMoves, RowsThatFailSingly) {
  const struct {
    int status;
    TabletStep step;
    int64_t delayMs;
  } cases[] = {{0, TabletStep::kDone, 0},          {EACCES, TabletStep::kDone, 0},
               {ERANGE, TabletStep::kLookUp, 100}, {EAGAIN, TabletStep::kSend, 100},
               {ENODEV, TabletStep::kSend, 100},   {EFBIG, TabletStep::kSend, 0}};
  for (const auto& c : cases) {
    TabletTries tries;
    const TabletVerdict verdict = JudgeRowStatus(c.status, false, 7, &tries);
    EXPECT_EQ(verdict.step, c.step) << c.status;
    // The status is passed on even when the step is another try.
    EXPECT_EQ(verdict.error, c.status);
    EXPECT_EQ(verdict.delayMs, c.delayMs) << c.status;
  }
}

}  // namespace
}  // namespace vexa::fs
