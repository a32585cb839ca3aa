// Messages of a topic that holds the changes of a table: from what servers store to what programs
// read.
#pragma once

#include "fs/common/ondrel/messagerow.h"

namespace vexa::fs {

class Arena;
class OndrelTopicFeed;
struct TopicCdcInfo;

// Puts the text of each change, see cdcrecord.h, in the place of the message's value, or E2BIG in
// its `err`. EIO when there is one that can't be read: the row is as it was then.
int DecodeCDCRecord(Arena* arena, const OndrelTopicFeed& feed, const TopicCdcInfo& table,
                    MessageRow* row);

}  // namespace vexa::fs
