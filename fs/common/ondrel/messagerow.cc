/*
 * Packs messages into the document stored as one row, and turns such a row back into messages with
 * offsets and times. While messages and headers are added, an error only clears a flag, and Finish
 * reports it; headers wait in a list until the next message or Finish attaches them. Reading first
 * takes the place and the count from the key, then the time and its type from the document,
 * because the offset and time of a message are worked out from these. One malformed message
 * refuses the whole row.
 */
#include "fs/common/ondrel/messagerow.h"

#include <algorithm>
#include <cerrno>

#include "fs/common/arena.h"
#include "fs/common/ondrel/keyformat.h"
#include "fs/common/ondrel/names.h"
#include "fs/common/rowfmt/compresseddoc.h"
#include "fs/common/rowfmt/docparser.h"
#include "fs/common/rowfmt/docwriter.h"
#include "fs/proto/dbserver.pb.h"
#include "fs/proto/ondrel.pb.h"

namespace vexa::fs {

// ---- Writing

static void SetBytes(Document* doc, const StringRef& field, const StringRef& bytes) {
  doc->set(field, bytes.data(), static_cast<uint32_t>(bytes.size()));
}

// Starts the message that AddHeader will add to. The bytes of key and value must stay in place
// until Finish copies them.
void MessageRowWriter::AddMessage(const StringRef& key, const StringRef& value, int64_t timestamp) {
  // Waiting headers belong to the previous message, so they are attached before message_ changes.
  EndMessage();
  // A 65th message isn't stored, and Finish will return EINVAL.
  if (numMessages_ == messages_.size()) {
    isValid_ = false;
    return;
  }
  message_ = Document::Alloc(arena_, false, false);
  messages_[numMessages_++] = message_->AsDocValue();
  if (!key.empty()) SetBytes(message_, OndrelNames().fmsgskey(), key);
  SetBytes(message_, OndrelNames().fmsgsvalue(), value);
  if (args_.maxTimestamp == OndrelNames().notimestamp() || args_.timestampType == LogAppendTime)
    return;
  // A time is stored as its distance back from the latest one, in the smaller type if it fits:
  // with a latest time of 1000, a message of 900 gets 100 as an int8, one of 700 gets 300 as an
  // int16.
  const int64_t delta = args_.maxTimestamp - timestamp;
  if (delta <= INT8_MAX) {
    message_->set(OndrelNames().fmsgstimestampdelta(), static_cast<int8_t>(delta));
  } else {
    message_->set(OndrelNames().fmsgstimestampdelta(), static_cast<int16_t>(delta));
  }
  // A message later than maxTimestamp, or more than 32767 before it, can't be expressed. The
  // number set above may be cut off, but Finish then refuses the row.
  if (delta < 0 || delta > INT16_MAX) isValid_ = false;
}

// A message must have been added before: EndMessage puts the headers into message_, which is null
// until then.
void MessageRowWriter::AddHeader(const StringRef& key, const StringRef& value) {
  if (key.empty() || ++numHeaders_ > kMostHeaders) isValid_ = false;
  Document* const header = Document::Alloc(arena_, false, false);
  SetBytes(header, OndrelNames().fmsgskey(), key);
  if (!value.empty()) SetBytes(header, OndrelNames().fmsgsvalue(), value);
  headers_.push_back(header->AsDocValue());
}

// Clearing the list lets the next message start without headers and makes a second call do
// nothing.
void MessageRowWriter::EndMessage() {
  if (headers_.empty()) return;
  message_->setArray(OndrelNames().fmsgheaders(), headers_.data(),
                     static_cast<int>(headers_.size()));
  headers_.clear();
}

int MessageRowWriter::Finish(StringRef* value) {
  // No further AddMessage will attach the last message's headers, so it is done here.
  EndMessage();
  if (!isValid_) return EINVAL;
  Document* const row = Document::Alloc(arena_, true, false);
  if (args_.expiresProducerId) row->set(OndrelNames().fmsgsexpireidempotentprodid(), true);
  row->setArray(OndrelNames().fmsgslist(), messages_.data(), static_cast<int>(numMessages_));
  // At most 64, so it fits an int8.
  row->set(OndrelNames().fmsgscount(), static_cast<int8_t>(numMessages_));
  row->set(OndrelNames().fmsgsprod(), args_.producer);
  if (args_.isIdempotent) {
    row->set(OndrelNames().fmsgsidempotentprod(), args_.producerId);
    row->set(OndrelNames().fmsgsseqnum(), args_.seqNum);
  }
  // DecodeMessageRow accepts this field only as an int8.
  row->set(OndrelNames().fmsgstimestamptype(), static_cast<int8_t>(args_.timestampType));

  DocumentWriter writer(row, false);
  const size_t size = writer.ComputeSize();
  if (size == 0) return EINVAL;
  char* const bytes = arena_->Allocate(size);
  ByteWriter out(bytes, size);
  if (const uint32_t err = writer.Write(&out)) return static_cast<int>(err);
  *value = {bytes, size};
  constexpr uint32_t kNotCompressed = 31;
  if (args_.clientCompression != kNotCompressed) {
    *value = CompressSerializedDoc(*value, args_.clientCompression, arena_);
  }
  return 0;
}

bool MessageRowTimestamp(OndrelTimestampType type, int64_t maxTimestamp, int64_t now,
                         int64_t* timestamp) {
  // `timestamp` is left as it was for other types.
  if (type != CreateTime) return false;
  *timestamp = maxTimestamp == OndrelNames().notimestamp() ? now : maxTimestamp;
  return true;
}

// ---- Reading

namespace {

// Null when the document has no such field.
const DocValue* FieldOf(const Document& doc, const std::string& name) {
  const int slot = doc.FindElement(StringRef(name));
  return slot < 0 ? nullptr : doc.GetChild(static_cast<uint32_t>(slot))->GetValue();
}

Document* DocumentIn(const DocKeyValue* element) {
  return element && element->GetType() == FIELD_TYPE_DOCUMENT ? element->GetDocument() : nullptr;
}

// False for a field of another type. One that is absent leaves `bytes` empty.
bool ReadBytes(const Document& doc, const std::string& name, bool isRequired, BinaryValue* bytes) {
  const DocValue* const value = FieldOf(doc, name);
  *bytes = {};
  if (!value) return !isRequired;
  if (value->GetType() != FIELD_TYPE_BINARY) return false;
  value->GetBinaryValue(*bytes);
  return true;
}

// Takes any integer width, since the writer chooses between two. The check relies on the integer
// types standing together in the enum, from INT8 to INT64. An absent field means 0.
inline bool ReadDelta(const Document& doc, const std::string& name, int64_t* delta) {
  const DocValue* const value = FieldOf(doc, name);
  *delta = 0;
  if (!value) return true;
  if (value->GetType() < FIELD_TYPE_INT8 || value->GetType() > FIELD_TYPE_INT64) return false;
  *delta = value->INT64Value();
  return true;
}

// A message without the field has no headers. One bad header refuses the message, and `out` gets
// the headers only after all have been read.
bool ReadHeaders(Arena* arena, const Document& message, StreamMessage* out) {
  const DocValue* const value = FieldOf(message, OndrelNames().fmsgheaders());
  if (!value) return true;
  if (!value->IsArray()) return false;
  const Document& headers = *value->GetDocument();
  const size_t count = headers.NumChild();
  auto* const read = reinterpret_cast<StreamsRecordHeader*>(
      arena->AllocateAligned(count * sizeof(StreamsRecordHeader)));
  for (uint32_t i = 0; i < count; ++i) {
    const Document* const header = DocumentIn(headers.GetChild(i));
    if (!header || !ReadBytes(*header, OndrelNames().fmsgskey(), true, &read[i].hKey) ||
        !ReadBytes(*header, OndrelNames().fmsgsvalue(), false, &read[i].hVal)) {
      return false;
    }
  }
  out->headers = {read, count};
  return true;
}

// How many offsets the server may have given to the row. The row's key comes from the server, its
// value from the writer, who may claim the offsets of others. The number of messages doesn't tell
// it: compaction may have removed some.
int64_t NumOffsets(const MessageRow& row) {
  // A key that says 10 gives 10, one that says 1000 gives 64, and so does one without a count.
  const int64_t count = row.numMsgsInKey;
  return count > 0 ? std::min<int64_t>(count, MessageRowWriter::kMaxMessages)
                   : MessageRowWriter::kMaxMessages;
}

bool ReadMessage(Arena* arena, const MessageRow& row, int64_t index, int64_t numOffsets,
                 const Document& message, StreamMessage* out) {
  int64_t age, gap;
  if (!ReadBytes(message, OndrelNames().fmsgskey(), false, &out->key) ||
      !ReadBytes(message, OndrelNames().fmsgsvalue(), true, &out->value) ||
      !ReadDelta(message, OndrelNames().fmsgstimestampdelta(), &age) ||
      !ReadDelta(message, OndrelNames().fmsgsoffsetdelta(), &gap)) {
    return false;
  }
  // With the server's time, all messages have the same time.
  if (row.timestampType == LogAppendTime) age = 0;
  // With seq 100 and 10 offsets, the message at index 1 gets 104 for a gap of 3. A gap of 50 is
  // cut to 10, and the sum of 11 to 9, which gives 109. Cutting the gap first keeps the sum from
  // overflowing; a negative gap counts as 0.
  if (gap) index += std::clamp<int64_t>(gap, 0, numOffsets);
  out->offset = row.seq + std::min(index, numOffsets - 1);
  // A time that doesn't fit an int64 refuses the message instead of wrapping round.
  return !__builtin_sub_overflow(row.timestamp, age, &out->timestamp) &&
         ReadHeaders(arena, message, out);
}

// Parses the row's document, unless it has more elements than any writer's, with all headers. Those
// would take hundreds of times its size.
Document* ParseRow(Arena* arena, const StringRef& value) {
  constexpr uint32_t kMostElements = 1 << 17;
  // 130500 + 384 + 8 is 130892, just below the 131072 allowed. If the writer's limits grew past
  // this, readers would refuse rows that it can write.
  static_assert(3 * MessageRowWriter::kMostHeaders + 6 * MessageRowWriter::kMaxMessages + 8 <=
                kMostElements);
  uint32_t numElements = 0;
  const auto count = [](void* number, DocKeyValue*, int) {
    return ++*static_cast<uint32_t*>(number) > kMostElements ? E2BIG : 0;
  };
  const JsonParserCallbacks counter = {&numElements, nullptr, count, nullptr, nullptr};
  const JsonParserCallbacks* const callbacks = &counter;
  bool isCompressed;
  size_t size = 0;
  if (ComputeSizePostUncompression(value, &isCompressed, &size) != 0) return nullptr;
  // Such a document can't exceed the limit, so it is parsed without the counter. The size is the
  // one after uncompression, since a small compressed value may expand to a large one.
  const bool isSmall = size <= kMostElements;  // each takes a byte at least
  Document* doc = nullptr;
  const uint32_t err =
      DecodeJsonDocFromBuffer(arena, value.data(), static_cast<uint32_t>(value.size()), true,
                              nullptr, &callbacks, isSmall ? 0 : 1, &doc);
  return err ? nullptr : doc;
}

}  // namespace

int DecodeMessageRow(Arena* arena, const StringRef& key, const StringRef& value, MessageRow* row) {
  *row = {};
  // The infinity key is refused too: it has no sequence number to count offsets from.
  if (OndrelKeyFormat::DecodeMsgKey(key, &row->topic, &row->feedId, &row->topicUniq, nullptr,
                                    &row->seq) != ONDREL_MSG_KEY_SEQNUM) {
    return EINVAL;
  }
  row->numMsgsInKey = static_cast<int32_t>(OndrelKeyFormat::DecodeMsgCount(key));
  const Document* const doc = ParseRow(arena, value);
  if (!doc) return EINVAL;
  row->timestamp = static_cast<int64_t>(doc->Times().GetUpdateTime()->Time());
  const DocValue* const type = FieldOf(*doc, OndrelNames().fmsgstimestamptype());
  // Without a type in the expected form, all messages get the row's own time, and ReadMessage
  // ignores their deltas.
  const bool hasType = type && type->GetType() == FIELD_TYPE_INT8;
  row->timestampType = hasType ? type->value.v_int8 : static_cast<int8_t>(LogAppendTime);
  const DocValue* const producer = FieldOf(*doc, OndrelNames().fmsgsprod());
  if (producer && producer->GetType() == FIELD_TYPE_UTF8)
    row->producer = producer->value.v_utf8->Ref();

  const DocValue* const list = FieldOf(*doc, OndrelNames().fmsgslist());
  if (!list || !list->IsArray()) return EINVAL;
  const Document& messages = *list->GetDocument();
  const size_t count = messages.NumChild();
  if (count > MessageRowWriter::kMaxMessages) return EINVAL;
  const int64_t numOffsets = NumOffsets(*row);
  // The highest offset is seq + numOffsets - 1, so after this check the addition in ReadMessage
  // can't overflow.
  if (row->seq > INT64_MAX - numOffsets) return EINVAL;
  auto* const read =
      reinterpret_cast<StreamMessage*>(arena->AllocateAligned(count * sizeof(StreamMessage)));
  for (uint32_t i = 0; i < count; ++i) {
    // Arena memory is raw, and ReadMessage sets neither `err` nor, for a message without them,
    // `headers`; their defaults come from here.
    new (&read[i]) StreamMessage;
    const Document* const message = DocumentIn(messages.GetChild(i));
    if (!message || !ReadMessage(arena, *row, i, numOffsets, *message, &read[i])) return EINVAL;
  }
  // Set last, so a refused row shows no messages, though its other fields may be filled.
  row->messages = {read, count};
  return 0;
}

}  // namespace vexa::fs
