/*
 * Turns the stored table changes in a row of messages into JSON text. DecodeCDCRecord takes the
 * messages in order; for each, MakeText has ReadLayout split the bytes, parses the description and
 * renders it with the row's bytes into the caller's arena, which must live as long as the texts
 * are used. Values are swapped only after the loop, so the same row can be decoded again after a
 * failure.
 */
#include "fs/client/ondrel/cc/listener/changerow.h"

#include <cerrno>
#include <cstring>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/tables/scanner/scanbuffer.h"
#include "fs/client/ondrel/cc/listener/cdcrecord.h"
#include "fs/client/ondrel/cc/listener/latefamilies.h"
#include "fs/client/ondrel/cc/listener/listenertopicentry.h"
#include "fs/common/clock.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/dbserver.pb.h"

namespace vexa::fs {
namespace {

// The parts of a message: a description of the change, then the changed row.
struct Layout {
  size_t header = 0;
  int32_t description = 0;
  uint32_t row = 0;  // missing in short messages
};

// The lengths must account for each byte: with 12 for the description and 10 for the row, only a
// message of 8 + 12 + 10 = 30 bytes passes. An empty message passes too, with both lengths 0. The
// sign is tested first, since a negative length would turn into a huge size_t.
bool ReadLayout(const StringRef& message, Layout* layout) {
  constexpr size_t kWord = 4;
  *layout = {};
  if (message.size() >= kWord) {
    memcpy(&layout->description, message.data(), kWord);
    layout->header = kWord;
  }
  if (message.size() >= 2 * kWord) {
    memcpy(&layout->row, message.data() + kWord, kWord);
    layout->header = 2 * kWord;
  }
  return layout->description >= 0 &&
         message.size() == layout->header + static_cast<size_t>(layout->description) + layout->row;
}

// Returns 0 or an error of recAsJsonString.
int MakeText(Arena* arena, const OndrelTopicFeed& feed, const TopicCdcInfo& table,
             LateFamilies* late, const StringRef& message, StringRef* text) {
  const std::string stream(feed.streamName()), topic(feed.topicName());
  Layout layout;
  if (!ReadLayout(message, &layout)) {
    TRACE(Ondrel, ERROR,
          "Corrupted length, Feed Stream [%s] Topic: [%s] feedid %d: curLoc %zu rawLen %d iovecLen "
          "%u totalSize %zu",
          stream.c_str(), topic.c_str(), feed.topicFeedID(), layout.header, layout.description,
          layout.row, message.size());
    return EIO;
  }
  RawChangeData change;
  if (!change.ParseFromArray(message.data() + layout.header, layout.description)) {
    TRACE(Ondrel, ERROR, "Failed to parse RawChangeData, Feed Stream [%s] Topic: [%s] feedid %d",
          stream.c_str(), topic.c_str(), feed.topicFeedID());
    return EIO;
  }
  const StringRef row(message.data() + message.size() - layout.row, layout.row);
  const CfIdPathMap& families = change.isjson() ? table.jsonPaths : table.cfNames;
  int err;
  *text = recAsJsonString(arena, families, change, row, &err);
  // With `late`, the message gets what Miss returns as its error. Without it, kFamilyIsLate goes
  // up unchanged and ends the whole row.
  if (err == kFamilyIsLate && late) {
    err = late->Miss(FindLateFamily(change.crow(), families)->id(), clk::MonoMs());
  }
  if (err) {
    TRACE(Ondrel, DEBUG, "Fetched a NULL cdc record, Feed Stream [%s] Topic: [%s] feedid %d",
          stream.c_str(), topic.c_str(), feed.topicFeedID());
  }
  return err;
}

}  // namespace

int DecodeCDCRecord(Arena* arena, const OndrelTopicFeed& feed, const TopicCdcInfo& table,
                    LateFamilies* late, MessageRow* row) {
  const size_t before = arena->blocksMemSz();
  std::vector<StringRef> texts;
  texts.reserve(row->messages.size());
  for (StreamMessage& message : row->messages) {
    // The difference is 0 before the first message, so that one is decoded however long its text
    // gets, and a reader that comes back for the rest moves on.
    if (arena->blocksMemSz() - before >= ScanBuffer::kFull) break;
    message.err = MakeText(arena, feed, table, late, message.value.Ref(), &texts.emplace_back());
    if (message.err == EIO || (message.err == kFamilyIsLate && !late)) return message.err;
  }
  // Drops the messages that the loop didn't reach. The caller can tell by the smaller count.
  row->messages = row->messages.first(texts.size());
  for (size_t i = 0; i < texts.size(); ++i) {
    row->messages[i].value = {.data = reinterpret_cast<const uint8_t*>(texts[i].data()),
                              .len = static_cast<uint32_t>(texts[i].size())};
  }
  return 0;
}

}  // namespace vexa::fs
