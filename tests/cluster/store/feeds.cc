/*
 * Gives rows of messages their numbers and keys, and tells whether a message belongs to a topic
 * that is gone. Take reads the count and the producer from the document before it locks, then
 * advances the partition's Feed, found by table and key prefix; Next reads the same state.
 * IsOfFormerTopic uses no Feed: it compares the key with the topic's row in the table.
 */
#include "tests/cluster/store/feeds.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>

#include "fs/common/arena.h"
#include "fs/common/ondrel/keyformat.h"
#include "fs/proto/ondrel.pb.h"
#include "tests/cluster/store/documents.h"
#include "tests/cluster/store/table.h"

namespace vexa::cluster {

static const fs::OndrelInternalDefaults& Fields() {
  return fs::OndrelInternalDefaults::default_instance();
}

int Feeds::Take(const fs::Fid& table, std::string_view key, std::string_view document,
                Place* place) {
  *place = {};
  fs::StringRef seqPrefix;
  if (fs::OndrelKeyFormat::DecodeMsgKey(key, nullptr, nullptr, nullptr, &seqPrefix, nullptr) !=
      fs::ONDREL_MSG_KEY_INFINITY) {
    return 0;
  }
  const size_t numberEnd = seqPrefix.size() + Fields().keywidthseq();
  // A key that goes on after the sequence number has room for the count, so the final key gets one
  // too.
  const bool hasRoom = key.size() > numberEnd;
  int64_t count = 0, producer = -1, number = 0, expires = 0;
  const WantedNumber wanted[] = {{Fields().fmsgscount(), &count},
                                 {Fields().fmsgsidempotentprod(), &producer},
                                 {Fields().fmsgsseqnum(), &number},
                                 {Fields().fmsgsexpireidempotentprodid(), &expires}};
  ReadNumbers(document, wanted);
  if (count < 1) return EINVAL;

  fs::MutexLock lock(mutex_);
  Feed& feed = feeds_[{table, std::string(seqPrefix.view())}];
  place->seq = feed.next;
  // Forgets the numbers seen from this producer. The key stays empty, so the row isn't stored, and
  // next doesn't move.
  if (expires) {
    std::erase_if(feed.seen, [&](const auto& entry) { return entry.first.first == producer; });
    return 0;
  }
  if (producer != -1) {
    // Recognizes a repeated put: with next at 10, a new number with 4 messages gets 10 and moves
    // next to 14; sent again, it gets 10 with an empty key, and next stays 14.
    const auto [seen, isNew] = feed.seen.try_emplace({producer, number}, feed.next);
    place->seq = seen->second;
    if (!isNew) return 0;
  }
  char digits[17];
  // Fixed width with leading zeros, so that keys sort as bytes in the order of their numbers: 26
  // becomes 000000000000001a.
  snprintf(digits, sizeof digits, "%016llx", static_cast<unsigned long long>(feed.next));
  place->key = std::string(seqPrefix.view()) + digits;
  if (hasRoom) {
    char text[20];
    place->key.append(text,
                      fs::OndrelKeyFormat::EncodeMsgCount(static_cast<uint64_t>(count), text));
  }
  feed.next += count;
  return 0;
}

int64_t Feeds::Next(const fs::Fid& table, std::string_view seqPrefix) const {
  fs::MutexLock lock(mutex_);
  const auto feed = feeds_.find({table, std::string(seqPrefix)});
  return feed == feeds_.end() ? 0 : feed->second.next;
}

bool IsOfFormerTopic(const Table& table, std::string_view key) {
  fs::StringRef topic;
  int32_t uniq = 0;
  if (fs::OndrelKeyFormat::DecodeMsgKey(key, &topic, nullptr, &uniq, nullptr, nullptr) !=
      fs::ONDREL_MSG_KEY_INFINITY) {
    return false;
  }
  fs::Arena arena(fs::ArenaDbg::TagMisc);
  const std::string topicKey(fs::OndrelKeyFormat(&arena).EncodeTopicMetaKey(topic, false).view());
  const std::shared_ptr<Tablet> tablet = table.Find(topicKey);
  const std::shared_ptr<const Schema> schema = table.schema();
  fs::MutexLock lock(tablet->mutex);
  const auto row = tablet->rows.find(topicKey);
  if (row == tablet->rows.end() || row->second.Settle(*schema) != 0) return false;
  const auto& parts = row->second.documents();
  return std::any_of(parts.begin(), parts.end(), [&](const auto& part) {
    // Starts as the key's own value, so a part without this field shows no change. A key with 7
    // against a row with 9 is of a former topic.
    int64_t present = uniq, isDeleted = 0;
    const WantedNumber wanted[] = {{Fields().ftopicuniqwithv(), &present},
                                   {Fields().ftopicisdeletedwithv(), &isDeleted}};
    ReadNumbers(part.second, wanted);
    return present != uniq || isDeleted != 0;
  });
}

}  // namespace vexa::cluster
