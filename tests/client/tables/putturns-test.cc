// The rules by which buffered rows leave, without a cluster.
#include "fs/client/fileclient/cc/tables/puts/putturns.h"

#include <gtest/gtest.h>

#include <cctype>
#include <cerrno>
#include <deque>
#include <map>
#include <numeric>
#include <random>
#include <set>
#include <string>

#include "fs/client/fileclient/cc/tables/objects/vexa_c_put.h"
#include "fs/client/fileclient/cc/tables/puts/putsender.h"
#include "fs/proto/dbserver.pb.h"
#include "fs/proto/msicommon.pb.h"

namespace vexa::fs {
namespace {

using std::string;

// Tests, without a server, what becomes of sent rows after a reply, which buffers may go at the
// same time, and when a buffer is full. Judge builds rows and a PutResponse from short strings,
// passes them to JudgePutReply and writes the verdict as text. The tests of PutTurns play the
// sender: a buffer is marked as left, asks Leave for its turn, and Arrived then names those whose
// turn has come. Buffered rows point to their puts, so the puts are kept in a deque, which moves
// none when it grows at its end.
struct Rows {
  std::deque<VexaCPut> puts;
  std::vector<BufferedRow> rows;

  void Add(const char* key) {
    puts.emplace_back(key, TYPE_PUT_ROW_ASYNC);
    rows.emplace_back(&puts.back(), 7);
  }
};

// "0 refused 13, 3 behind, 12 again 11, 4 moved". A capital: the row goes together with the one
// before. `ids`: the rows that got a version's id.
string Judge(const string& keys, const std::vector<int>& statuses, const string& versioned = "",
             const string& ids = "") {
  Rows rows;
  static const char* const kKeys[] = {"a", "b", "c", "d", "e"};
  for (const char key : keys) {
    rows.Add(kKeys[tolower(key) - 'a']);
    rows.rows.back().joinsFormer = isupper(key);
  }
  for (const char row : versioned) rows.rows[static_cast<size_t>(row - '0')].makesVersionId = true;
  std::vector<uint32_t> sent(keys.size());
  std::iota(sent.begin(), sent.end(), 0u);
  PutResponse reply;
  for (const int status : statuses) reply.add_row_status(status);
  // Responses are matched to rows by their position, so once ids are given each row gets an entry,
  // with or without an id. The search works for one digit per row.
  for (size_t i = 0; !ids.empty() && i < keys.size(); ++i) {
    MSIPutResponse* const response = reply.add_msiresponses();
    if (ids.find(std::to_string(i)) != string::npos) response->set_versionid("id");
  }
  const PutReplyVerdict verdict = JudgePutReply(rows.rows, sent, reply);
  if (verdict.err) return "error " + std::to_string(verdict.err);
  string text;
  for (const auto& [row, status] : verdict.refused) {
    text += std::to_string(row) + " refused " + std::to_string(status) + ", ";
  }
  const auto add = [&text](const std::vector<uint32_t>& list, const string& what) {
    for (const uint32_t row : list) text += std::to_string(row);
    if (!list.empty()) text += what + ", ";
  };
  add(verdict.behind, " behind");
  add(verdict.again, " again " + std::to_string(verdict.againStatus));
  add(verdict.moved, " moved");
  return text.substr(0, text.size() - std::min<size_t>(text.size(), 2));
}

TEST(OndrelKeys, TabletsBeforeTheMessages) {
  // The border lies just behind "p000": as strings, "p000" < "p0001" < "p001" < "p1", though some
  // of these are equal as numbers.
  for (const char* end : {"", "a", "ozzzz", "p", "p0", "p000"}) {
    EXPECT_TRUE(IsOndrelMetadataTablet(end)) << end;
  }
  for (const char* end : {"p0001", "p001", "q", "p1"}) {
    EXPECT_FALSE(IsOndrelMetadataTablet(end)) << end;
  }
}

TEST(PutReply, SaysWhatHasToBeSentAgain) {
  EXPECT_EQ(Judge("abc", {0, 0, 0}), "");
  EXPECT_EQ(Judge("abcde", {0, ERANGE, ERANGE, 0, EAGAIN}), "4 again 11, 12 moved");
  EXPECT_EQ(Judge("abc", {ENODEV, 0, 0}), "0 again 19");
  // Later rows of the same key would be replaced by the older one.
  EXPECT_EQ(Judge("abbbc", {0, 0, EAGAIN, 0, 0}), "23 again 11");
  // All rows of a key take the same way, or they could overtake each other. Row 2 has moved, so
  // row 1 goes with it in spite of its EAGAIN.
  EXPECT_EQ(Judge("abbbc", {0, EAGAIN, ERANGE, 0, 0}), "123 moved");
  // Row 2 has succeeded and makes a version id, so it isn't repeated, although row 1 of the same
  // key is. In the next case row 2 itself was put off, and so it is sent again.
  EXPECT_EQ(Judge("abbbc", {0, EAGAIN, 0, 0, 0}, "2"), "13 again 11");
  EXPECT_EQ(Judge("abbbc", {0, 0, EAGAIN, 0, 0}, "2"), "23 again 11");

  // Behind a refused row, success may only mean that the server hasn't got there.
  EXPECT_EQ(Judge("abcde", {0, EACCES, 0, EAGAIN, EIO}),
            "1 refused 13, 4 refused 5, 2 behind, 3 again 11");
  EXPECT_EQ(Judge("abbbc", {0, EIO, 0, ERANGE, 0}), "1 refused 5, 4 behind, 23 moved");
  EXPECT_EQ(Judge("abbbc", {0, EAGAIN, EIO, 0, 0}), "2 refused 5, 4 behind, 13 again 11");
  // An id proves that a row behind the refused one was written: rows 1 and 3 are done, and only
  // row 2 remains in doubt.
  EXPECT_EQ(Judge("abcd", {EIO, 0, 0, 0}, "123", "13"), "0 refused 5, 2 behind");
  // Nor is the rest of a mutation sent without the row that was refused.
  EXPECT_EQ(Judge("abBBbc", {0, EAGAIN, EIO, 0, 0, 0}),
            "2 refused 5, 1 refused 5, 3 refused 5, 5 behind, 4 again 11");
  EXPECT_EQ(Judge("abc", {0, 0}), "error 74");
}

// Buffers that leave and arrive in any order. Those with a key in common have to go one by one.
TEST(PutTurns, KeepTheOrderOfEachRow) {
  std::minstd_rand random(3);
  std::vector<string> keys;
  for (int i = 0; i < 400; ++i) keys.push_back("row" + std::to_string(i));
  std::deque<VexaCPut> puts;
  for (const string& key : keys) puts.emplace_back(key, TYPE_PUT_ROW);

  PutTurns turns;
  std::deque<DbClntPutBuffer> buffers;
  std::vector<DbClntPutBuffer*> sent;
  std::map<string, int> sendingRow;  // the buffer that is being sent
  std::map<string, int> lastOfRow;   // the one that arrived last
  size_t left = 0, most = 0;
  const auto send = [&](DbClntPutBuffer* buffer) {
    for (const BufferedRow& row : buffer->rows) {
      // A key may be on its way in one buffer only. The second half allows for a buffer that drew
      // the same key twice: try_emplace then finds the buffer's own number.
      ASSERT_TRUE(sendingRow.try_emplace(string(row.key.view()), buffer->ctimeMs).second ||
                  sendingRow[string(row.key.view())] == buffer->ctimeMs);
    }
    sent.push_back(buffer);
  };
  while (left > 0 || buffers.size() < 3000) {
    if (buffers.size() < 3000 && (sent.empty() || random() % 3)) {
      DbClntPutBuffer& buffer = buffers.emplace_back(7, nullptr);
      // Serves as the buffer's number here, counted from 1, so that the 0 which lastOfRow starts
      // with is below each of them.
      buffer.ctimeMs = static_cast<int64_t>(buffers.size());
      for (size_t i = random() % 8 + 1; i > 0; --i) {
        const BufferedRow row(&puts[random() % puts.size()], 7);
        buffer.AddRows({&row, 1}, 10);
      }
      buffer.state = DbClntPutBuffer::kLeft;
      ++left;
      if (turns.Leave(&buffer)) send(&buffer);
    } else {
      // Buffers that wait are in left but not in sent. If none is being sent while some wait, no
      // Arrived could ever wake them.
      ASSERT_FALSE(sent.empty()) << "nobody has a turn, and " << left << " wait";
      most = std::max(most, sent.size());
      std::swap(sent[random() % sent.size()], sent.back());
      DbClntPutBuffer* const buffer = sent.back();
      sent.pop_back();
      for (const BufferedRow& row : buffer->rows) {
        sendingRow.erase(string(row.key.view()));
        // Equal numbers are allowed because a buffer can have a key twice. A smaller one would
        // mean that an older buffer came after a newer one.
        int& last = lastOfRow[string(row.key.view())];
        ASSERT_LE(last, buffer->ctimeMs);
        last = static_cast<int>(buffer->ctimeMs);
      }
      std::vector<DbClntPutBuffer*> next;
      turns.Arrived(buffer, &next);
      --left;
      for (DbClntPutBuffer* b : next) send(b);
    }
  }
  EXPECT_GT(most, 5u);  // others went side by side
}

TEST(PutTurns, FeedsOfStreamsGoOneBufferAtATime) {
  VexaCPut message("t1:5", TYPE_PUT_ROW), compaction("t1:3", TYPE_PUT_ROW);
  compaction.ondrelCompactionOp = true;
  std::deque<DbClntPutBuffer> b;
  PutTurns turns;
  const auto add = [&](VexaCPut* put, const char* feed) {
    const BufferedRow row(put, 7);
    DbClntPutBuffer* const buffer = &b.emplace_back(7, nullptr);
    buffer->AddRows({&row, 1}, 10);
    turns.JoinFeed(buffer, feed);
    return buffer;
  };
  const auto leave = [&](DbClntPutBuffer* buffer) {
    buffer->state = DbClntPutBuffer::kLeft;
    return turns.Leave(buffer);
  };
  DbClntPutBuffer* const first = add(&message, "t1:5");
  DbClntPutBuffer* const second = add(&message, "t1:6");
  DbClntPutBuffer* const third = add(&compaction, "t1:7");
  DbClntPutBuffer* const other = add(&message, "t2:5");
  EXPECT_TRUE(PutTurns::MayLeave(*first) && !PutTurns::MayLeave(*second));
  EXPECT_TRUE(PutTurns::MayLeave(*third) && PutTurns::MayLeave(*other));
  // The order of the calls matters: second has to wait since first, of the same stream t1, left
  // before it. The compaction doesn't wait although it belongs to t1, and neither does t2,
  // although its row has the same key as that of first.
  EXPECT_TRUE(leave(first) && !leave(second) && leave(third) && leave(other));
  std::vector<DbClntPutBuffer*> next;
  turns.Arrived(third, &next);
  turns.Arrived(other, &next);
  EXPECT_TRUE(next.empty());
  turns.Arrived(first, &next);
  EXPECT_EQ(next, std::vector{second});

  string start, end;
  GetOndrelStartAndEndKeyForPutBuffer("", "", "t1:5", &start, &end);
  // Without bounds the range covers the whole stream: ';' is the character after ':', so "t1;" is
  // the end of all keys that begin with "t1:". Bounds that are given stay as they are.
  EXPECT_EQ(start + " " + end, "t1: t1;");
  GetOndrelStartAndEndKeyForPutBuffer("t1:3", "t1:7", "t1:5", &start, &end);
  EXPECT_EQ(start + " " + end, "t1:3 t1:7");
}

// Sizes at which buffers are sent.
TEST(PutBuffer, TakesOneLargeRowAtMost) {
  VexaCPut put("k", TYPE_PUT_ROW);
  const BufferedRow row(&put, 7);
  constexpr size_t kTarget = 131072;
  DbClntPutBuffer buffer(7, nullptr);
  buffer.AddRows({&row, 1}, kTarget - 72);
  EXPECT_FALSE(buffer.shouldFlush(72));
  EXPECT_TRUE(buffer.shouldFlush(73));
  // The buffer holds 131000 bytes, so 72 more just reach the target and 73 exceed it. A row that
  // is larger than the target by itself may still join, unless it reaches kMaxBytes. With one such
  // row inside, the next has to wait for another buffer.
  EXPECT_FALSE(buffer.shouldFlush(200'000));
  EXPECT_TRUE(buffer.shouldFlush(IovBuffer::kMaxBytes));
  buffer.AddRows({&row, 1}, 200'000);
  EXPECT_TRUE(buffer.shouldFlush(200'000));
}

}  // namespace
}  // namespace vexa::fs
