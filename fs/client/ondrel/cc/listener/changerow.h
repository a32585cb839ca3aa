// Messages of a topic that holds the changes of a table: from what servers store to what programs
// read.
#pragma once

#include "fs/common/ondrel/messagerow.h"

namespace vexa::fs {

class Arena;
class LateFamilies;
class OndrelTopicFeed;
struct TopicCdcInfo;

// Replaces each message's value by the text of its change (see cdcrecord.h); a text that would be
// too long gives E2BIG in the message's `err`. Leaves out further messages once the texts would
// fill a ScanBuffer. Returns EIO when a change can't be read: the row is as it was then. The same
// with kFamilyIsLate when a change has a column family that `table` lacks. But if that is the
// latest one, `late` isn't null, and only the message gets an error.
int DecodeCDCRecord(Arena* arena, const OndrelTopicFeed& feed, const TopicCdcInfo& table,
                    LateFamilies* late, MessageRow* row);

}  // namespace vexa::fs
