/*
 * Decides when a buffer may be sent, so that rows with the same key go in order. A buffer of a
 * feed waits until it is at the front of the feed's list, unless it has no regular puts. Any other
 * buffer enters its row hashes in rows_ through Leave and waits for the buffers that held them
 * before. Arrived takes a buffer out and returns those whose turn has come. Buffers are plain
 * pointers here and must live until then.
 */
#include "fs/client/fileclient/cc/tables/puts/putturns.h"

#include <algorithm>
#include <utility>

namespace vexa::fs {

// ---- Streams

size_t GetOndrelTopicFeedSize(const StringRef& key) {
  const size_t colon = key.view().find(':');
  return colon == std::string_view::npos ? 0 : colon;
}

void GetOndrelStartAndEndKeyForPutBuffer(const StringRef& tabletStart, const StringRef& tabletEnd,
                                         const StringRef& rowKey, std::string* startKey,
                                         std::string* endKey) {
  // Feed f1 gives the range from "f1:" up to before "f1;", as the semicolon follows the colon in
  // ASCII. The tablet's limits can narrow it.
  const std::string_view feed = rowKey.view().substr(0, GetOndrelTopicFeedSize(rowKey));
  *startKey = std::max(std::string(feed) + ':', std::string(tabletStart.view()));
  *endKey = std::string(feed) + ';';  // the first key after the feed's
  if (!tabletEnd.empty()) *endKey = std::min(*endKey, std::string(tabletEnd.view()));
}

// True if the end key sorts at or before p000: p000 itself passes, p0001 doesn't.
bool IsOndrelMetadataTablet(const StringRef& endKey) {
  const std::string_view messages = "p000", head = endKey.view().substr(0, messages.size());
  return head <= messages.substr(0, head.size()) &&
         (endKey.size() <= messages.size() || head != messages);
}

// ---- RowIndex

size_t RowIndex::Find(uint64_t hash) const {
  // The size must be a power of two, and one slot must be free, or the search might not end.
  // Replace keeps the table at most half full.
  const size_t mask = slots_.size() - 1;
  size_t at = hash & mask;
  while (slots_[at].buffer && slots_[at].hash != hash) at = (at + 1) & mask;
  return at;
}

void RowIndex::Grow() {
  constexpr size_t kFirstSize = 256;
  std::vector<Slot> former = std::exchange(slots_, {});
  slots_.resize(std::max(former.size() * 2, kFirstSize));
  for (const Slot& slot : former) {
    if (slot.buffer) slots_[Find(slot.hash)] = slot;
  }
}

DbClntPutBuffer* RowIndex::Replace(uint64_t hash, DbClntPutBuffer* buffer) {
  if (count_ * 2 >= slots_.size()) Grow();
  Slot& slot = slots_[Find(hash)];
  if (!slot.buffer) ++count_;
  slot.hash = hash;
  return std::exchange(slot.buffer, buffer);
}

void RowIndex::Remove(uint64_t hash, const DbClntPutBuffer* buffer) {
  if (count_ == 0) return;
  size_t hole = Find(hash);
  // Another buffer has taken over the hash since, and its entry must stay.
  if (slots_[hole].buffer != buffer) return;
  // Entries after it may only be there because this slot was taken, so they have to move.
  const size_t mask = slots_.size() - 1;
  for (size_t at = (hole + 1) & mask; slots_[at].buffer; at = (at + 1) & mask) {
    const size_t home = slots_[at].hash & mask;
    // With the hole at 3, an entry at 5 whose home is 4 stays. With home 2 it moves, because a
    // search from 2 would stop at the hole.
    if (((at - home) & mask) < ((at - hole) & mask)) continue;
    slots_[hole] = slots_[at];
    hole = at;
  }
  slots_[hole].buffer = nullptr;
  constexpr size_t kKept = 65536;  // 1 MiB, for half as many rows
  if (--count_ == 0 && slots_.size() > kKept) slots_ = {};
}

// ---- PutTurns

void PutTurns::JoinFeed(DbClntPutBuffer* buffer, const StringRef& key) {
  const std::string_view prefix = key.view().substr(0, GetOndrelTopicFeedSize(key));
  auto feed = feeds_.find(prefix);
  if (feed == feeds_.end()) {
    feed = feeds_.try_emplace(std::string(prefix)).first;
    feed->second.prefix = prefix;
  }
  buffer->feed = &feed->second;
  buffer->feed->buffers.PushBack(buffer);
}

bool PutTurns::MayLeave(const DbClntPutBuffer& buffer) {
  return !buffer.feed || !buffer.hasRegularPuts || buffer.feed->buffers.Front() == &buffer;
}

bool PutTurns::Leave(DbClntPutBuffer* buffer) {
  if (buffer->feed) return buffer->hasTurn = MayLeave(*buffer);
  for (const BufferedRow& row : buffer->rows) {
    // The index knows only the latest buffer of a hash. If A, B and C share a key, C waits for B,
    // and B for A.
    DbClntPutBuffer* const older = rows_.Replace(row.keyHash, buffer);
    if (!older || older == buffer) continue;
    // This buffer's rows are entered in one go, so the last entry shows whether the older buffer
    // was already counted in numOlder.
    if (!older->younger.empty() && older->younger.back() == buffer) continue;
    older->younger.push_back(buffer);
    ++buffer->numOlder;
  }
  return buffer->hasTurn = buffer->numOlder == 0;
}

void PutTurns::Arrived(DbClntPutBuffer* buffer, std::vector<DbClntPutBuffer*>* next) {
  const auto go = [next](DbClntPutBuffer* b) {
    b->hasTurn = true;
    next->push_back(b);
  };
  if (OndrelFeed* const feed = std::exchange(buffer->feed, nullptr)) {
    feed->buffers.Remove(buffer);
    DbClntPutBuffer* const first = feed->buffers.Front();
    if (!first) {
      feeds_.erase(feeds_.find(feed->prefix));
    } else if (first->state != DbClntPutBuffer::kFilling && !first->hasTurn) {
      // A first buffer that is still filling gets its turn from Leave instead.
      go(first);
    }
    return;
  }
  for (const BufferedRow& row : buffer->rows) rows_.Remove(row.keyHash, buffer);
  for (DbClntPutBuffer* b : std::exchange(buffer->younger, {})) {
    if (--b->numOlder == 0) go(b);
  }
}

}  // namespace vexa::fs
