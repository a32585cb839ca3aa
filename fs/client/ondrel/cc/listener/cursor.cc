/*
 * Reads and writes the row in which a consumer group keeps its position in a partition. Both ways
 * build the same key with CursorKey and act as the stream's user while they talk to the table.
 * FetchCursor gets the row and lets ReadCursor copy the fields out. PutCursor writes a new row
 * made by MakeRow, and for an assigned partition it attaches the filter of BuildCondition, so that
 * the check and the write are one operation and a member that lost the partition can't overwrite
 * its successor's commit.
 */
#include "fs/client/ondrel/cc/listener/cursor.h"

#include <algorithm>
#include <cerrno>
#include <span>
#include <vector>

#include "fs/client/fileclient/cc/tables/api_common/api_common.h"
#include "fs/client/fileclient/cc/tables/dbclient/table.h"
#include "fs/client/fileclient/cc/tables/jsonops.h"
#include "fs/client/fileclient/cc/tables/jsonrecord.h"
#include "fs/client/ondrel/cc/conditions.h"
#include "fs/client/ondrel/cc/topicfeed.h"
#include "fs/common/arena.h"
#include "fs/common/ondrel/keyformat.h"
#include "fs/common/ondrel/names.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/ondrel.pb.h"

namespace vexa::fs {

// Only the offset is required: if it is missing or below -1, the record is refused. Missing
// metadata reads as an empty string and a missing assignment number as 0, so rows without these
// fields stay readable.
static int ReadCursor(const JsonRecord& row, int64_t* offset, std::string* metadata,
                      int64_t* assignSeqNum) {
  const std::string family = OndrelNames().cfcursors() + ".";
  if (row.getLong(family + OndrelNames().fcursor(), offset) != 0 || *offset < -1) return EINVAL;
  *offset = std::max<int64_t>(*offset, 0);  // some clients write -1 for it
  const StringValue* const text = row.getString(family + OndrelNames().fmetadata());
  if (metadata) *metadata = text ? text->Ref().view() : "";
  if (assignSeqNum && row.getLong(family + OndrelNames().fassignseqnum(), assignSeqNum) != 0) {
    *assignSeqNum = 0;
  }
  return 0;
}

// The encoded key lies in the local arena, so it is copied before that goes away.
std::string CursorKey(const OndrelTopicFeed& feed, int32_t topicUniq, const std::string& groupId) {
  Arena arena(ArenaDbg::TagOndrel);
  return std::string(
      OndrelKeyFormat(&arena)
          .EncodeListenerCommitOffsetKey(feed.topicName(), topicUniq, feed.topicFeedID(), groupId)
          .view());
}

int FetchCursor(const OndrelStreamInfo& stream, const OndrelTopicFeed& feed, int32_t topicUniq,
                const std::string& groupId, int64_t* offset, std::string* metadata,
                int64_t* assignSeqNum) {
  *offset = 0;
  const ActAs user(stream.user_);
  Arena arena(ArenaDbg::TagOndrel);
  const std::string row = CursorKey(feed, topicUniq, groupId);
  const StringRef key(row);
  const StringRef field(OndrelNames().cfcursors());
  std::vector<JsonRow> rows;
  int err =
      jsonGet(&arena, stream.inode_.get(), std::span(&key, 1), std::span(&field, 1), false, &rows);
  // The call as a whole and the single row can fail separately. The record is looked at only when
  // both went well, and a null one then means that nothing was committed.
  if (err == 0) err = rows.front().err;
  if (err) {
    TRACE(Ondrel, ERROR, "GET operation on stream %s failed with err %s (%d)",
          stream.streamName_.c_str(), STRERROR(err), err);
  } else {
    err = rows.front().record ? ReadCursor(*rows.front().record, offset, metadata, assignSeqNum)
                              : ENOMSG;
  }
  // Comes after ReadCursor, which has copied the metadata into the caller's string by now.
  apiCommonFreeArenas(arena.getNext());
  TRACE(Ondrel, DEBUG, "FetchCursor exit. err %d. offset %ld", err, *offset);
  return err;
}

// ---- Commits

static int BuildCondition(const OndrelStreamInfo& stream, const NewCursor& cursor,
                          FilterMsg* filter) {
  // The filter passes if the stored assignment number is at most the cursor's. With 7 in the row,
  // a commit under 7 or 8 is written, and one under 6 is refused. The filter names the column
  // family by its id, which is why the schema is needed first.
  SchemaRef schema;
  const TableSchema::Family* family = nullptr;
  const int err =
      Table::Of(*stream.inode_).schema().GetFamily(OndrelNames().cfcursors(), &schema, &family);
  if (err) return err;
  *filter = BuildFilterForLongValueMatch(LESS_OR_EQUAL, static_cast<int32_t>(family->id),
                                         OndrelNames().fassignseqnumwithv(), cursor.assignSeqNum);
  // A group's first commit finds no row whose number could be compared, so a missing row must pass
  // as well.
  if (cursor.previous == -1) {
    *filter = BuildFilterUnion(BuildFilterForDocExistence(false), *filter);
  }
  return 0;
}

// The row refers to the cursor's strings.
static Document* MakeRow(Arena* arena, const NewCursor& cursor) {
  Document* const row = Document::Alloc(arena, true, false);
  Document* const doc = Document::Alloc(arena, false, false);
  row->set(OndrelNames().cfcursors(), doc);
  doc->set(OndrelNames().fcursor(), cursor.offset);
  doc->set(OndrelNames().ftimestamp(), cursor.timestamp);
  doc->set(OndrelNames().fassignseqnum(), cursor.assignSeqNum);
  // Without metadata the field is left out, and ReadCursor later gives an empty string for it.
  if (cursor.metadata) doc->set(OndrelNames().fmetadata(), *cursor.metadata);
  return row;
}

int PutCursor(const OndrelStreamInfo& stream, const OndrelTopicFeed& feed, int32_t topicUniq,
              const std::string& groupId, const NewCursor& cursor) {
  const ActAs user(stream.user_);
  FilterMsg condition;
  if (cursor.isAssigned) {
    if (const int err = BuildCondition(stream, cursor, &condition)) return err;
  }
  Arena arena(ArenaDbg::TagOndrel);
  const std::string key = CursorKey(feed, topicUniq, groupId);
  // The record, the condition and the cursor's strings are only referred to, so they all have to
  // stay in place until the put returns.
  JsonRecord record(key, &arena, MakeRow(&arena, cursor));
  JsonChange change{.record = &record, .condition = cursor.isAssigned ? &condition : nullptr};
  jsonCheckAndPut(&arena, stream.inode_.get(), std::span(&change, 1), stream.isChangelog_);
  apiCommonFreeArenas(arena.getNext());
  // The outcome is in `change`, not in a return value. An error comes first; if there is none and
  // the change still wasn't executed, the condition has refused it, which callers see as EPERM.
  if (change.err) {
    TRACE(Ondrel, ERROR, "Cursor updates failed with err %d", change.err);
  } else if (!change.executed) {
    TRACE(Ondrel, ERROR,
          "Cursor updates failed due to checkAndPut condition for key %s on fid %s assignSeq %ld "
          "prevCommitOffset %ld curCommitOff %ld",
          key.c_str(), stream.fid().ToString().c_str(), cursor.assignSeqNum, cursor.previous,
          cursor.offset);
    return EPERM;
  }
  return change.err;
}

}  // namespace vexa::fs
