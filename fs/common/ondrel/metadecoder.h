// What a stream's table says of its topics. Each has a row, whose document holds the topic below
// "topicMeta", and one for the compaction of its log.
#pragma once

namespace vexa::fs {

class Arena;
class Document;
class LogCompactionProgress;
class OndrelTopicMetaEntry;
class OndrelTopicMetaEntryTag;

// The row's document, in the arena. Refers to the entry's texts.
Document* TopicMetaEntryToJsonRec(const OndrelTopicMetaEntry& entry, Arena* arena);
// False for a row that isn't a topic's, or has partitions that can't be. Scalar fields that are
// missing, or of another type, are absent in the entry, and so is a tag that doesn't make sense.
bool JsonRecToTopicMeta(const Document& row, OndrelTopicMetaEntry* entry);

// `topicMeta`: what the row has below that name. False without a tag that makes sense.
bool ExtractOndrelTopicMetaEntryTag(const Document& topicMeta, OndrelTopicMetaEntryTag* tag);

// Fills the statuses of the partitions that are there, as far as the row makes sense. False when it
// doesn't.
bool JsonRecToLcStats(const Document& row, LogCompactionProgress* progress);

}  // namespace vexa::fs
