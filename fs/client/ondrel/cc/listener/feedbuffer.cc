/*
 * Sets up the scan of a partition's rows, decodes them as they are fetched, and finds where the
 * partition begins and ends. InitNewScanner starts at the next offset to read and gives the
 * scanner a Follower, which picks the rows, decodes them and names the key to go on from. Decode
 * and NextKey work as a pair: if the texts of a row's changes don't all fit, Decode notes how far
 * it came, and NextKey has the same row read again. FindEnd and FindFirstMessage run apart from
 * that scan and change nothing in the buffer.
 */
#include "fs/client/ondrel/cc/listener/feedbuffer.h"

#include <algorithm>
#include <cerrno>
#include <utility>

#include "fs/client/ondrel/cc/listener/changerow.h"
#include "fs/client/ondrel/cc/ondrelrpc.h"
#include "fs/client/ondrel/cc/streamrows.h"
#include "fs/client/ondrel/cc/topicmeta.h"
#include "fs/common/arena.h"
#include "fs/common/clock.h"
#include "fs/common/ondrel/keyformat.h"
#include "fs/common/ondrel/messagerow.h"
#include "fs/common/tracepoint.h"

namespace vexa::fs {
namespace {

constexpr int64_t kMaxMsgsPerRow = MessageRowWriter::kMaxMessages;

// What servers call the partition is the part of a message key before the sequence number, so it
// is cut out of an encoded key.
std::string SeqPrefixOf(const OndrelTopicFeed& feed, int32_t topicUniq) {
  Arena arena(ArenaDbg::TagOndrel);
  const StringRef key =
      OndrelKeyFormat(&arena).EncodeMsgKey(feed.topicName(), feed.topicFeedID(), topicUniq);
  StringRef prefix;
  OndrelKeyFormat::DecodeSeqPrefix(key, nullptr, nullptr, nullptr, &prefix);
  return std::string(prefix.view());
}

// The partition's rows, from the first one that can hold this offset.
ScanArgs RowsFrom(const OndrelKeyFormat& keys, const FeedBuffer& feed, int64_t offset) {
  const StringRef topic = feed.feedInfo_->topicName();
  const int32_t feedId = feed.feedInfo_->topicFeedID();
  // A row is found by its own offset but may hold later ones, so the scan starts early enough to
  // include the row around `offset`. If rows held up to 64 messages, offset 1000 would start at
  // 936, and offset 10 at 0. Readers must therefore expect messages from before `offset`.
  const int64_t seq = std::max<int64_t>(offset - kMaxMsgsPerRow, 0);
  ScanArgs args{.startKey = keys.EncodeMsgKey(topic, feedId, feed.topicUniq_, seq, false),
                .stopKey = keys.EncodeMsgKey(topic, feedId, feed.topicUniq_)};
  args.constraint.add_qualifiers()->set_family(feed.sinfo_->messagesFamily_);
  return args;
}

}  // namespace

// ---- Decoding

class FeedBuffer::Follower final : public ScanFollower {
 public:
  // Takes only constant members of the buffer, so that decoding on the fetching thread touches
  // nothing that the consumer's lock guards.
  Follower(const FeedBuffer& feed)
      : sinfo_(feed.sinfo_),
        feedInfo_(feed.feedInfo_),
        topic_(feed.parentTopic_),
        topicUniq_(feed.topicUniq_),
        wantsRawChanges_(feed.wantsRawChanges_) {}

  bool Wants(const FetchedRow& row) override;
  int Decode(Arena* arena, FetchedRow* row) override;
  std::string NextKey(const StringRef& key) override;

 private:
  int DecodeSomeChanges(Arena* arena, MessageRow* row);
  int DecodeChanges(Arena* arena, MessageRow* row);
  void ReadFamilies();

  const OndrelStreamRef sinfo_;
  const TopicFeedRef feedInfo_;
  const ListenerTopicRef topic_;
  const int32_t topicUniq_;
  const bool wantsRawChanges_;
  // Monotonic time of the last lookup by this follower; 0 before the first one.
  int64_t familiesReadMs_ = 0;

  // When the last row had more changes than fit: the row's own offset, and the highest one that was
  // decoded.
  int64_t cutRow_ = kInvalidOffset, lastDecoded_ = kInvalidOffset;
};

// Without an offset, the scan couldn't go on after it.
bool FeedBuffer::Follower::Wants(const FetchedRow& row) {
  return FindFamily(row, sinfo_->messagesFamily_).data() &&
         OndrelKeyFormat::DecodeMsgKey(row.key(), nullptr, nullptr, nullptr, nullptr, nullptr) ==
             ONDREL_MSG_KEY_SEQNUM;
}

int FeedBuffer::Follower::Decode(Arena* arena, FetchedRow* row) {
  const StringRef value = FindFamily(*row, sinfo_->messagesFamily_);
  auto* const messages = arena->New<MessageRow>();
  row->decoded = messages;
  if (const int err = DecodeMessageRow(arena, row->key(), value, messages)) {
    TRACE(Ondrel, ERROR, "Decoder failed with err %d, Feed Stream [%s] Topic: [%s] feedid %d", err,
          sinfo_->streamName_.c_str(), topic_->streamTopicName().c_str(), feedInfo_->topicFeedID());
    // If the rest of a cut row can't be decoded, a cut that is still noted would make NextKey ask
    // for this row over and over.
    cutRow_ = kInvalidOffset;
    // It never held messages, or has lost them. Polls tell that once, and go on: otherwise, whoever
    // may write to the stream could keep everybody from reading on.
    auto* const lost = arena->New<StreamMessage>();
    *lost = {.offset = messages->seq, .err = err};
    messages->messages = {lost, 1};
    return 0;
  }
  return wantsRawChanges_ ? 0 : DecodeSomeChanges(arena, messages);
}

// Say row 200 holds offsets 200 to 209 and the texts up to 203 fill the buffer. Then cutRow_ is
// 200 and lastDecoded_ 203, the row is read again, and decoding goes on at 204. The exchange
// clears the note in any case, so it applies to the very next row only. This relies on messages
// being in order of their offsets.
int FeedBuffer::Follower::DecodeSomeChanges(Arena* arena, MessageRow* row) {
  if (std::exchange(cutRow_, kInvalidOffset) == row->seq) {
    const auto isNew = [&](const StreamMessage& m) { return m.offset > lastDecoded_; };
    const auto first = std::find_if(row->messages.begin(), row->messages.end(), isNew);
    row->messages = {first, row->messages.end()};
  }
  const size_t count = row->messages.size();
  const int err = DecodeChanges(arena, row);
  if (row->messages.size() < count) {
    cutRow_ = row->seq;
    lastDecoded_ = row->seq;
    for (const StreamMessage& m : row->messages) lastDecoded_ = std::max(lastDecoded_, m.offset);
  }
  return err;
}

// Within a second of the last lookup, a missing family is charged to the message right away. Later
// than that, the first pass gets no `late` and stops at the family, the topic is looked up, and a
// second pass runs with `late`. With a lookup at 5000 ms, a miss at 5600 causes none, and one at
// 6200 does. The second pass can start over because a failed one leaves the values as they were.
int FeedBuffer::Follower::DecodeChanges(Arena* arena, MessageRow* row) {
  constexpr int64_t kFreshMs = 1000;
  const TopicCdcInfoRef table = topic_->cdc();
  // Such a topic has no table changes to decode, and its messages stay as they are.
  if (table->version <= 0) return 0;
  LateFamilies* const late = &topic_->lateFamilies_;
  const bool isFresh = clk::MonoMs() - familiesReadMs_ < kFreshMs;
  const int err = DecodeCDCRecord(arena, *feedInfo_, *table, isFresh ? late : nullptr, row);
  if (err != kFamilyIsLate) return err;
  // If the topic still doesn't name it, polls stop there, and after a pause, a new follower looks
  // again: this thread has other partitions to serve.
  ReadFamilies();
  // Calls cdc() again, since `table` still refers to what was known before the lookup.
  return DecodeCDCRecord(arena, *feedInfo_, *topic_->cdc(), late, row);
}

void FeedBuffer::Follower::ReadFamilies() {
  OndrelTopicMetaEntry entry;
  const int err = LookupTopicMetaEntry(*sinfo_, feedInfo_->topicName(), &entry);
  // Noted even if the lookup failed, so that failures don't lead to a lookup for each row.
  familiesReadMs_ = clk::MonoMs();
  // A topic created anew under this name has another number, and its families say nothing about
  // the changes read here.
  if (err || entry.isdeleted() || entry.topicuniq() != topicUniq_) return;
  topic_->UpdateTopicCDCInfo(entry.tag());
}

std::string FeedBuffer::Follower::NextKey(const StringRef& key) {
  Arena arena(ArenaDbg::TagOndrel);
  // A step of 0 names the same row again, 1 the one after it. The answer depends on the last
  // Decode, so it has to be asked for before the next row is decoded.
  const bool isCut = cutRow_ != kInvalidOffset;
  return std::string(OndrelKeyFormat(&arena).GetNextMsgKey(key, isCut ? 0 : 1).view());
}

// ----

FeedBuffer::FeedBuffer(const OndrelConfig& config, OndrelStreamRef sinfo, TopicFeedRef feedInfo,
                       ListenerTopicRef parentTopic, const int64_t* startOff)
    : sinfo_(std::move(sinfo)),
      feedInfo_(std::move(feedInfo)),
      parentTopic_(std::move(parentTopic)),
      topicUniq_(parentTopic_->topicUniq_),
      snapshotFeed_(VerifySnapshotInode(sinfo_->inode_.get())),
      seqPrefix_(SeqPrefixOf(*feedInfo_, topicUniq_)),
      startOffsetValid_(startOff != nullptr),
      startOff_(startOff ? *startOff : 0),
      wantsRawChanges_(config.cdcOFType_ == COFT_CDRECORD),
      consumerId_(config.clientIdNum()) {}

// After message 41 was read this gives 42; before the first one, the offset to start at. If it
// returns false, `offset` is untouched.
bool FeedBuffer::GetNextSeqNum(int64_t* offset) const {
  if (lastReadOff_ == kInvalidOffset && !startOffsetValid_) return false;
  *offset = lastReadOff_ == kInvalidOffset ? startOff_ : lastReadOff_ + 1;
  return true;
}

void FeedBuffer::InitNewScanner() {
  constexpr size_t kUnknown = 64 << 10;
  // Moves the start behind what the program has read, so a new scanner doesn't deliver it twice.
  // If neither offset is known, startOff_ keeps its value.
  GetNextSeqNum(&startOff_);
  Arena arena(ArenaDbg::TagOndrel);
  const OndrelKeyFormat keys(&arena);
  auto follower = std::make_shared<Follower>(*this);
  ScanArgs args = RowsFrom(keys, *this, startOff_);
  args.follower = follower.get();
  args.consumerId = consumerId_;
  TRACE(Ondrel, DEBUG, "Constructed start key:[%s] stop key:[%s] startOffset %ld",
        std::string(args.startKey.view()).c_str(), std::string(args.stopKey.view()).c_str(),
        startOff_);
  const ActAs user(sinfo_->user_);
  auto* const scanner = new Scanner(sinfo_->inode_.get(), args);
  // The scanner has only a plain pointer to the follower. The deleter holds a share in it, so the
  // follower outlives the scanner wherever the last reference is dropped.
  scanner_ = {scanner, [follower](Scanner* s) { delete s; }};
  // Until a reply shows the real size, the partition counts as a busy one: by the reckoning of
  // FetchSlots, 65536 / 1024 + 1 = 65 slots, capped at 64, which fills a request.
  expectedSize_ = kUnknown;
}

// ---- The partition's first message and its end

int FindEnd(const FeedBuffer& feed, int64_t* offset) {
  const ActAs user(feed.sinfo_->user_);
  int64_t last = 0;
  const int err = FindLastSeqNum(feed.sinfo_->inode_.get(), feed.feedInfo_->topicName(),
                                 feed.feedInfo_->topicFeedID(), feed.topicUniq_, &last);
  if (err == 0) *offset = last + 1;
  return err;
}

// Scans rows one at a time without a follower and decodes them here. Rows that can't be decoded
// are passed over but count towards the limit; those without the messages family don't count. With
// no rows left, the result is the end, or `from` if that is higher.
int FindFirstMessage(const FeedBuffer& feed, int64_t from, int64_t* offset) {
  // As many as kMaxMsgsPerRow rows may lie before `from`, if each has a single message, so the
  // limit has to be well above that.
  constexpr int64_t kMostRows = 5 * kMaxMsgsPerRow;
  // Find the end first, so that the scan sees what arrives afterwards. Otherwise, a program that
  // commits the result would skip those messages.
  int64_t end = 0;
  if (const int err = FindEnd(feed, &end)) return err;
  const ActAs user(feed.sinfo_->user_);
  Arena arena(ArenaDbg::TagOndrel);
  const OndrelKeyFormat keys(&arena);
  Scanner scanner(feed.sinfo_->inode_.get(), RowsFrom(keys, feed, from));
  for (int64_t i = 0; i < kMostRows;) {
    ScannedRows rows;
    if (const int err = scanner.Next(1, &rows)) {
      TRACE(Ondrel, ERROR,
            "getFirstUnexpiredRecordOffset: Scanner failed to get a row with error %d", err);
      return err;
    }
    if (rows.empty()) {
      *offset = std::max(from, end);
      return 0;
    }
    const FetchedRow& row = rows.front();
    const StringRef value = FindFamily(row, feed.sinfo_->messagesFamily_);
    if (!value.data()) continue;
    ++i;
    // A fresh arena for each row keeps memory from growing with the number of rows.
    Arena rowArena(ArenaDbg::TagOndrel);
    MessageRow messages;
    if (DecodeMessageRow(&rowArena, {row.data, row.keyLength}, value, &messages)) continue;
    for (const StreamMessage& message : messages.messages) {
      // The scan starts before `from`, so the first rows may hold earlier messages.
      if (message.offset < from) continue;
      // One from behind the end is new, and others may have come before it.
      *offset = std::min(message.offset, std::max(from, end));
      return 0;
    }
  }
  TRACE(Ondrel, ERROR, "getFirstUnexpiredRecordOffset: consumed 64 * 5 rows, seq not found");
  return EAGAIN;
}

}  // namespace vexa::fs
