#include "fs/client/ondrel/cc/listener/cursor.h"

#include <cerrno>
#include <span>
#include <vector>

#include "fs/client/fileclient/cc/tables/api_common/api_common.h"
#include "fs/client/fileclient/cc/tables/jsonops.h"
#include "fs/client/fileclient/cc/tables/jsonrecord.h"
#include "fs/client/ondrel/cc/topicfeed.h"
#include "fs/common/arena.h"
#include "fs/common/ondrel/keyformat.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/ondrel.pb.h"

namespace vexa::fs {

static int ReadCursor(const JsonRecord& row, int64_t* offset, std::string* metadata) {
  const auto& names = OndrelInternalDefaults::default_instance();
  const std::string family = names.cfcursors() + ".";
  if (row.getLong(family + names.fcursor(), offset) != 0 || *offset < 0) return EINVAL;
  const StringValue* const text = row.getString(family + names.fmetadata());
  if (metadata) *metadata = text ? text->Ref().view() : "";
  return 0;
}

int FetchCursor(const OndrelStreamInfo& stream, const OndrelTopicFeed& feed, int32_t topicUniq,
                const std::string& groupId, int64_t* offset, std::string* metadata) {
  *offset = 0;
  const ActAs user(stream.user_);
  Arena arena(ArenaDbg::TagOndrel);
  const StringRef key = OndrelKeyFormat(&arena).EncodeListenerCommitOffsetKey(
      feed.topicName(), topicUniq, feed.topicFeedID(), groupId);
  const StringRef field(OndrelInternalDefaults::default_instance().cfcursors());
  std::vector<JsonRow> rows;
  int err =
      jsonGet(&arena, stream.inode_.get(), std::span(&key, 1), std::span(&field, 1), false, &rows);
  if (err == 0) err = rows.front().err;
  if (err) {
    TRACE(Ondrel, ERROR, "GET operation on stream %s failed with err %s (%d)",
          stream.streamName_.c_str(), STRERROR(err), err);
  } else {
    err = rows.front().record ? ReadCursor(*rows.front().record, offset, metadata) : ENOMSG;
  }
  apiCommonFreeArenas(arena.getNext());
  TRACE(Ondrel, DEBUG, "FetchCursor exit. err %d. offset %ld", err, *offset);
  return err;
}

}  // namespace vexa::fs
