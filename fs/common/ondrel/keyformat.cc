#include "fs/common/ondrel/keyformat.h"

#include <algorithm>
#include <bit>
#include <charconv>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <string_view>

#include "fs/common/arena.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/ondrel.pb.h"

namespace vexa::fs {
namespace {

using std::string_view;

const OndrelInternalDefaults& mDef = OndrelInternalDefaults::default_instance();

char RowType() { return static_cast<char>(mDef.rowkeytypestring()); }

// ---- Writing: a key is put together from pieces, which are measured first.

// A number that is too large for its width makes the key longer: a key that doesn't exist is better
// than one of another partition.
struct Hex {
  uint64_t value;
  size_t width;
};
Hex FeedId(int32_t id) { return {static_cast<uint32_t>(id), mDef.keywidthfeedid()}; }
Hex Uniq(int32_t uniq) { return {static_cast<uint32_t>(uniq), mDef.keywidthtopicuniq()}; }

size_t SizeOf(char) { return 1; }
size_t SizeOf(string_view s) { return s.size(); }
size_t SizeOf(Hex h) {
  return std::max(h.width, (static_cast<size_t>(std::bit_width(h.value)) + 3) / 4);
}

char* Put(char* at, char c) {
  *at = c;
  return at + 1;
}
char* Put(char* at, string_view s) { return std::copy(s.begin(), s.end(), at); }
char* Put(char* at, Hex h) {
  const size_t size = SizeOf(h);
  for (size_t i = size; i-- > 0; h.value >>= 4) at[i] = "0123456789abcdef"[h.value & 15];
  return at + size;
}

template <typename... Pieces>
StringRef Join(Arena* arena, const Pieces&... pieces) {
  const size_t size = (SizeOf(pieces) + ...);
  char* const key = arena ? arena->Allocate(size) : new char[size];
  char* at = key;
  ((at = Put(at, pieces)), ...);
  return {key, size};
}

// A partition's sequence prefix, and what follows.
template <typename... Pieces>
StringRef FeedKey(Arena* arena, StringRef topic, int32_t feedId, Hex uniq, const Pieces&... rest) {
  return Join(arena, RowType(), string_view(mDef.keyprefixfeedid()), FeedId(feedId),
              string_view(mDef.keyprefixtopicname()), topic.view(), string_view(mDef.keytopicend()),
              uniq, rest...);
}

// Rows for each incarnation of a topic.
template <typename... Pieces>
StringRef TopicKey(Arena* arena, string_view prefix, StringRef topic, int32_t uniq,
                   const Pieces&... rest) {
  return Join(arena, RowType(), prefix, string_view(mDef.keyprefixtopicname()), topic.view(),
              string_view(mDef.keytopicend()), Uniq(uniq), rest...);
}

void Boundaries(Arena* arena, string_view first, string_view last, StringRef* start,
                StringRef* end) {
  *start = Join(arena, RowType(), first);
  *end = Join(arena, RowType(), last);
}

// ---- Reading: each function takes its piece off the front of `in`.

template <typename T, typename V>
void Set(T* out, V value) {
  if (out) *out = static_cast<T>(value);
}

bool Skip(string_view* in, string_view piece) {
  if (!in->starts_with(piece)) return false;
  in->remove_prefix(piece.size());
  return true;
}

bool SkipStart(string_view* in, string_view prefix) {
  if (in->empty() || in->front() != RowType()) return false;
  in->remove_prefix(1);
  return Skip(in, prefix);
}

bool TakeHex(string_view* in, size_t width, uint64_t* value) {
  if (!OndrelKeyFormat::DecodeHexString(in->data(), in->size(), width, value)) return false;
  in->remove_prefix(width);
  return true;
}

// Takes the text up to the mark, and removes the mark, too; without a mark, takes everything.
string_view TakeUntil(string_view* in, string_view mark) {
  const string_view taken = in->substr(0, in->find(mark));
  in->remove_prefix(std::min(in->size(), taken.size() + mark.size()));
  return taken;
}

int64_t CountAfter(StringRef key, StringRef seqPrefix) {
  const size_t start = seqPrefix.size() + mDef.keywidthseq();
  if (key.size() <= start) return 0;
  return OndrelKeyFormat::DecodeCount(key.data() + start, key.size() - start);
}

}  // namespace

bool OndrelKeyFormat::DecodeHexString(const char* bytes, size_t len, size_t width,
                                      uint64_t* value) {
  if (len < width || width > 16) return false;
  uint64_t result = 0;
  for (size_t i = 0; i < width; ++i) {
    const char c = bytes[i];
    if (c >= '0' && c <= '9') {
      result = result << 4 | static_cast<uint64_t>(c - '0');
    } else if (c >= 'a' && c <= 'f') {
      result = result << 4 | static_cast<uint64_t>(c - 'a' + 10);
    } else {
      return false;
    }
  }
  *value = result;
  return true;
}

// ---- Messages

StringRef OndrelKeyFormat::EncodeMsgKey(StringRef topic, int32_t feedId, int32_t topicUniq,
                                        int64_t seq, bool countPlaceholder) const {
  const std::string room(countPlaceholder ? mDef.keywidthmsgcountmin() : 0,
                         static_cast<char>(mDef.keymsgcountvalue()));
  return FeedKey(arena_, topic, feedId, Uniq(topicUniq),
                 Hex{static_cast<uint64_t>(seq), mDef.keywidthseq()}, string_view(room));
}

StringRef OndrelKeyFormat::EncodeMsgKey(StringRef topic, int32_t feedId, int32_t topicUniq,
                                        bool countPlaceholder) const {
  return EncodeMsgKey(topic, feedId, topicUniq, mDef.keyseqinfinityvalue(), countPlaceholder);
}

StringRef OndrelKeyFormat::GetNextMsgKey(StringRef msgKey, int64_t n) const {
  StringRef topic;
  int32_t feedId, uniq;
  int64_t seq;
  if (DecodeMsgKey(msgKey, &topic, &feedId, &uniq, nullptr, &seq) == ONDREL_MSG_KEY_INVALID) {
    return {};
  }
  int64_t next;
  if (__builtin_add_overflow(seq, n, &next)) next = mDef.keyseqinfinityvalue();
  return EncodeMsgKey(topic, feedId, uniq, next, false);
}

StringRef OndrelKeyFormat::GetInfinityKeyFromSeqPrefix(StringRef seqPrefix) const {
  StringRef topic;
  int32_t feedId, uniq;
  if (!DecodeSeqPrefix(seqPrefix, &topic, &feedId, &uniq, nullptr)) return {};
  return EncodeMsgKey(topic, feedId, uniq);
}

bool OndrelKeyFormat::DecodeSeqPrefix(StringRef key, StringRef* topic, int32_t* feedId,
                                      int32_t* topicUniq, StringRef* seqPrefix) {
  string_view in = key.view();
  uint64_t feed, uniq;
  if (!SkipStart(&in, mDef.keyprefixfeedid()) || !TakeHex(&in, mDef.keywidthfeedid(), &feed) ||
      !Skip(&in, mDef.keyprefixtopicname())) {
    return false;
  }
  const string_view name = TakeUntil(&in, mDef.keytopicend());
  if (name.empty() || !TakeHex(&in, mDef.keywidthtopicuniq(), &uniq)) return false;
  Set(topic, name);
  Set(feedId, feed);
  Set(topicUniq, uniq);
  Set(seqPrefix, StringRef(key.data(), key.size() - in.size()));
  return true;
}

OndrelMsgKeyType OndrelKeyFormat::DecodeMsgKey(StringRef key, StringRef* topic, int32_t* feedId,
                                               int32_t* topicUniq, StringRef* seqPrefix,
                                               int64_t* seq) {
  StringRef prefix;
  uint64_t number;
  if (!DecodeSeqPrefix(key, topic, feedId, topicUniq, &prefix) ||
      !DecodeHexString(key.data() + prefix.size(), key.size() - prefix.size(), mDef.keywidthseq(),
                       &number)) {
    return ONDREL_MSG_KEY_INVALID;
  }
  Set(seqPrefix, prefix);
  Set(seq, number);
  return static_cast<int64_t>(number) == mDef.keyseqinfinityvalue() ? ONDREL_MSG_KEY_INFINITY
                                                                    : ONDREL_MSG_KEY_SEQNUM;
}

int64_t OndrelKeyFormat::DecodeMsgCount(StringRef key) {
  StringRef prefix;
  if (DecodeMsgKey(key, nullptr, nullptr, nullptr, &prefix, nullptr) == ONDREL_MSG_KEY_INVALID) {
    return 0;
  }
  return CountAfter(key, prefix);
}

bool OndrelKeyFormat::DecodeSeqPrefixAndMsgCount(StringRef key, StringRef* topic, int32_t* feedId,
                                                 int32_t* topicUniq, StringRef* seqPrefix,
                                                 int64_t* count) {
  if (!seqPrefix || !count || !DecodeSeqPrefix(key, topic, feedId, topicUniq, seqPrefix)) {
    return false;
  }
  *count = CountAfter(key, *seqPrefix);
  return true;
}

size_t OndrelKeyFormat::EncodeGetNumBytes(uint64_t count) {
  return 2 * std::max<size_t>(1, (static_cast<size_t>(std::bit_width(count)) + 6) / 7);
}

size_t OndrelKeyFormat::EncodeMsgCount(uint64_t count, char* out) {
  const size_t size = EncodeGetNumBytes(count);
  for (size_t i = 0; i < size; i += 2, count >>= 7) {
    const uint64_t byte = (count & 0x7f) | (count > 0x7f ? 0x80 : 0);
    out[i] = static_cast<char>('0' + (byte & 15));
    out[i + 1] = static_cast<char>('0' + (byte >> 4));
  }
  return size;
}

int64_t OndrelKeyFormat::DecodeCount(const char* chars, size_t len) {
  uint64_t count = 0;
  for (size_t i = 0, shift = 0; i + 1 < len && shift < 63; i += 2, shift += 7) {
    const uint64_t byte = (chars[i] & 15u) | (chars[i + 1] & 15u) << 4;
    count |= (byte & 0x7f) << shift;
    if (byte < 0x80) break;
  }
  return static_cast<int64_t>(count);
}

void OndrelKeyFormat::VerifyBytesForMsgCountKey(StringRef key, uint32_t numRecords) {
  const size_t tail = mDef.keytopicend().size() + mDef.keywidthtopicuniq() + mDef.keywidthseq() +
                      static_cast<size_t>(mDef.keywidthmsgcountmin());
  if (key.size() >= tail && key.view().substr(key.size() - tail).starts_with(mDef.keytopicend())) {
    return;
  }
  fprintf(stderr, "*(rowKey->data() + initColonPos) == ':' (%u records)\n", numRecords);
  abort();
}

StringRef OndrelKeyFormat::EncodeFeedId(int32_t feedId) {
  return Join(nullptr, RowType(), string_view(mDef.keyprefixfeedid()), FeedId(feedId));
}

bool OndrelKeyFormat::DecodeFeedId(StringRef key, int32_t* feedId) {
  string_view in = key.view();
  uint64_t feed;
  if (!SkipStart(&in, mDef.keyprefixfeedid()) || !TakeHex(&in, mDef.keywidthfeedid(), &feed)) {
    return false;
  }
  Set(feedId, feed);
  return true;
}

// ---- Topics

StringRef OndrelKeyFormat::EncodeTopicMetaKey(StringRef topic, bool regex) const {
  const string_view prefix = mDef.keyprefixtopicmeta();
  if (regex) return Join(arena_, RowType(), prefix, '(', topic.view(), ')');
  return Join(arena_, RowType(), prefix, topic.view());
}

void OndrelKeyFormat::EncodeTopicMetaBoundaries(StringRef* start, StringRef* end) const {
  Boundaries(arena_, mDef.keyprefixtopicmeta(), mDef.keyprefixtopicmetaend(), start, end);
}

bool OndrelKeyFormat::DecodeTopicMetaKey(StringRef key, StringRef* topic) {
  string_view in = key.view();
  if (!SkipStart(&in, mDef.keyprefixtopicmeta()) || in.empty()) return false;
  Set(topic, in);
  return true;
}

StringRef OndrelKeyFormat::EncodeTopicLcKey(StringRef topic, int32_t topicUniq) const {
  return TopicKey(arena_, mDef.keyprefixtopiclogcompaction(), topic, topicUniq);
}

void OndrelKeyFormat::EncodeTopicLcBoundaries(StringRef* start, StringRef* end) const {
  Boundaries(arena_, mDef.keyprefixtopiclogcompaction(), mDef.keyprefixtopiclogcompactionend(),
             start, end);
}

bool OndrelKeyFormat::DecodeTopicLcKey(StringRef key, StringRef* topic, StringRef* uniqText) {
  string_view in = key.view();
  if (!SkipStart(&in, mDef.keyprefixtopiclogcompaction()) ||
      !Skip(&in, mDef.keyprefixtopicname()) ||
      in.size() < mDef.keytopicend().size() + mDef.keywidthtopicuniq() + 1) {
    return false;
  }
  Set(topic, TakeUntil(&in, mDef.keytopicend()));
  Set(uniqText, in);
  return true;
}

StringRef OndrelKeyFormat::EncodeTopicKeyFromTopicNameAndUniq(StringRef topic, int32_t topicUniq) {
  return Join(nullptr, topic.view(), string_view(mDef.keytopicend()),
              Hex{static_cast<uint32_t>(topicUniq), 1});
}

// ---- Consumer groups

StringRef OndrelKeyFormat::EncodeTopicAssignKey(StringRef topic, int32_t topicUniq,
                                                StringRef groupId) const {
  return TopicKey(arena_, mDef.keyassignprefix(), topic, topicUniq,
                  string_view(mDef.keyprefixgroup()), groupId.view());
}

void OndrelKeyFormat::EncodeTopicAssignBoundaries(StringRef* start, StringRef* end) const {
  Boundaries(arena_, mDef.keyassignprefix(), mDef.keyassignprefixend(), start, end);
}

bool OndrelKeyFormat::DecodeTopicAssignKey(StringRef key, StringRef* topic, StringRef* uniqText,
                                           StringRef* groupId) const {
  string_view in = key.view();
  constexpr size_t kShortest = 15;  // a name of one byte and a group of one
  if (in.size() < kShortest || !SkipStart(&in, mDef.keyassignprefix()) ||
      !Skip(&in, mDef.keyprefixtopicname())) {
    return false;
  }
  const string_view name = TakeUntil(&in, mDef.keytopicend());
  if (in.find(mDef.keyprefixgroup()) == in.npos) return false;
  Set(topic, name);
  Set(uniqText, TakeUntil(&in, mDef.keyprefixgroup()));
  if (groupId) *groupId = in.empty() ? StringRef() : Join(arena_, in);
  return true;
}

StringRef OndrelKeyFormat::EncodeListenerCommitOffsetKey(StringRef topic, int32_t topicUniq,
                                                         int32_t feedId, StringRef groupId) const {
  return TopicKey(arena_, mDef.keycursorprefix(), topic, topicUniq,
                  string_view(mDef.keyprefixfeedid()), FeedId(feedId),
                  string_view(mDef.keyprefixgroup()), groupId.view());
}

StringRef OndrelKeyFormat::EncodeIdempotentProducerKey() const {
  return Join(arena_, RowType(), string_view(mDef.idempotentproducerkey()));
}

// ---- The index by message key

StringRef OndrelKeyFormat::EncodeIndexRowKey(int32_t feedId, StringRef topic, int32_t topicUniq,
                                             StringRef msgKey, int64_t offset, bool tombstone,
                                             Arena* arena) {
  return FeedKey(arena, topic, feedId, Uniq(topicUniq), msgKey.view(),
                 string_view(mDef.keytopicend()),
                 Hex{static_cast<uint64_t>(offset), mDef.keywidthmsgoffset()},
                 Hex{tombstone, mDef.keywidthmsgtype()});
}

void OndrelKeyFormat::EncodeIndexRowKeyBoundaries(int32_t feedId, StringRef topic,
                                                  int32_t topicUniq, StringRef* start,
                                                  StringRef* end) {
  Hex uniq = Uniq(topicUniq);
  *start = FeedKey(nullptr, topic, feedId, uniq);
  ++uniq.value;
  *end = FeedKey(nullptr, topic, feedId, uniq);
}

bool OndrelKeyFormat::DecodeIndexMsgKeyAndOffset(StringRef key, StringRef topic, StringRef* msgKey,
                                                 int64_t* offset, bool* tombstone) {
  StringRef name, prefix;
  if (!DecodeSeqPrefix(key, &name, nullptr, nullptr, &prefix) || !name.equals(topic)) return false;
  const string_view rest = key.view().substr(prefix.size());
  const size_t tail = mDef.keytopicend().size() + mDef.keywidthmsgoffset() + mDef.keywidthmsgtype();
  if (rest.size() < tail) return false;
  string_view in = rest.substr(rest.size() - tail);
  uint64_t number, type;
  if (!Skip(&in, mDef.keytopicend()) || !TakeHex(&in, mDef.keywidthmsgoffset(), &number) ||
      !TakeHex(&in, mDef.keywidthmsgtype(), &type)) {
    return false;
  }
  Set(msgKey, rest.substr(0, rest.size() - tail));
  Set(offset, number);
  Set(tombstone, type != 0);
  return true;
}

bool OndrelKeyFormat::DecodeKeyIndexPrefixNoAlloc(StringRef key, StringRef* prefix) {
  return DecodeSeqPrefix(key, nullptr, nullptr, nullptr, prefix);
}

// ---- Events of log compaction

StringRef OndrelKeyFormat::EncodeEventMsgKey(const FidMsg& fid) {
  const auto number = [](uint32_t n) { return std::to_string(static_cast<int32_t>(n)); };
  return Join(nullptr, string_view(number(fid.cid())), '.', string_view(number(fid.cinum())), '.',
              string_view(number(fid.uniq())));
}

FidMsg OndrelKeyFormat::DecodeEventMsgKey(StringRef text) {
  string_view in = text.view();
  int32_t numbers[3];
  for (int32_t& n : numbers) {
    const string_view part = TakeUntil(&in, ".");
    const char* const end = part.data() + part.size();
    const auto [stop, err] = std::from_chars(part.data(), end, n);
    if (err != std::errc() || stop != end) return {};
  }
  if (!in.empty()) return {};
  FidMsg fid;
  fid.set_cid(static_cast<uint32_t>(numbers[0]));
  fid.set_cinum(static_cast<uint32_t>(numbers[1]));
  fid.set_uniq(static_cast<uint32_t>(numbers[2]));
  return fid;
}

StringRef OndrelKeyFormat::EncodeEventMsgValue(const LogCompactionEventMsgVal& value) {
  return Join(nullptr, string_view(value.SerializeAsString()));
}

}  // namespace vexa::fs
