// What a stream's table says about its topics. Each has a row, whose document holds the topic below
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
// False for a row that isn't a topic's, or has impossible partitions. Scalar fields that are
// missing, or of another type, are absent in the entry, and so is an invalid tag.
bool JsonRecToTopicMeta(const Document& row, OndrelTopicMetaEntry* entry);

// `topicMeta` is what the row has below that name. False without a valid tag.
bool ExtractOndrelTopicMetaEntryTag(const Document& topicMeta, OndrelTopicMetaEntryTag* tag);

// Fills in the statuses of the partitions that the row has, up to the first invalid one. False when
// there is one.
bool JsonRecToLcStats(const Document& row, LogCompactionProgress* progress);

}  // namespace vexa::fs
