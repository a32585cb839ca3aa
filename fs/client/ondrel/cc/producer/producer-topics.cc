// What a producer knows of the topics to which it writes.
#include <cerrno>
#include <utility>

#include "fs/client/ondrel/cc/producer/producer.h"
#include "fs/client/ondrel/cc/producer/producertopicentry.h"
#include "fs/client/ondrel/cc/topiccreate.h"
#include "fs/client/ondrel/cc/topicmeta.h"
#include "fs/client/ondrel/cc/topicname.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"

namespace vexa::fs {

// Cuts at the last colon, so earlier ones count as part of the stream's name. What
// GetNormalizedStreamName returns is the number of characters to leave out in front: with 5 of 12,
// the last 7 remain. The result is a view into the argument and mustn't outlive it.
std::string_view OndrelProducer::Normalized(std::string_view topicFullName) const {
  const std::string_view stream = topicFullName.substr(0, topicFullName.rfind(':'));
  return topicFullName.substr(GetNormalizedStreamName(stream, clusterPath()));
}

// The caller gets a share of the entry, so it can go on using it even if another thread drops the
// topic meanwhile.
OndrelProducer::TopicEntryRef OndrelProducer::FindTopic(std::string_view topicFullName) const {
  MutexLock lock(topicHashMapMtx_);
  const auto it = topicHashMap_.find(topicFullName);
  return it == topicHashMap_.end() ? nullptr : it->second;
}

void OndrelProducer::DropTopic(const TopicEntryRef& entry) {
  {
    MutexLock lock(topicHashMapMtx_);
    const auto it = topicHashMap_.find(entry->topicFullName());
    // Another thread may have put a newer entry under this name, and that one must stay.
    if (it != topicHashMap_.end() && it->second == entry) topicHashMap_.erase(it);
  }
  // Runs even if the entry had left the table before, so an entry may be closed more than once.
  entry->Close();
}

// ---- Reading a topic

int OndrelProducer::ReadTopic(std::string_view stream, std::string_view topic, bool create,
                              const TopicSource* source, OndrelTopicMetaEntry* meta) {
  // The traces print with %s, which needs a terminated string, and a view doesn't promise one.
  const std::string name(topic);
  if (!create) {
    OndrelStreamRef open;
    int err = OpenStreamAndCache(stream, &open);
    if (err == 0) err = LookupTopicMetaEntry(*open, topic, meta);
    CloseStream(open, err);
    if (err) {
      TRACE(Ondrel, ERROR, "FetchTopicMetadatAndPossiblyCreateTopic: fetch topic (%s) failed %d",
            name.c_str(), err);
    } else if (meta->isdeleted()) {
      // A lookup can succeed and yield a topic that is marked as deleted; for the caller that is
      // the same as no topic.
      TRACE(Ondrel, ERROR, "fetch topic %s failed, it is deleted", name.c_str());
      return ENOENT;
    }
    return err;
  }
  const int err =
      MatchOrCreateTopic(*this, stream, topic, {.isAutoCreate = true, .source = source}, meta);
  switch (err) {
    case 0:
      return 0;
    case EEXIST:
      // Without a source, any topic of that name will do, so it is no error that it exists. With
      // one, the topic was there but couldn't be reused for that source.
      if (!source) return 0;
      TRACE(Ondrel, ERROR,
            "Adding a topic (%s) that already exists, and failed to reuse it. useExistingTopic "
            "flag (%s)",
            name.c_str(), source->useExistingTopic ? "true" : "false");
      break;
    case EPERM:
      TRACE(Ondrel, ERROR,
            "Cannot send to a topic (%s) that doesn't exist. Can't create topic, autoCreateTopics "
            "disabled.",
            name.c_str());
      break;
    default:
      TRACE(Ondrel, ERROR, "Unexpected error while creating topic %s, err %s (%d)", name.c_str(),
            STRERROR(err), err);
  }
  TRACE(Ondrel, ERROR, "FetchTopicMetadatAndPossiblyCreateTopic: create topic failed %d", err);
  return err;
}

// Checks the name, reads or creates the topic, and puts an entry for it into the table. `entry` is
// set only on success, and may then be one that another thread has installed.
int OndrelProducer::FetchTopicMetadataAndPossiblyCreateTopic(std::string_view topicFullName,
                                                             bool create, const TopicSource* source,
                                                             TopicEntryRef* entry) {
  std::string_view stream, topic;
  if (!CheckFullPathIsValid(topicFullName, &stream, &topic)) {
    TRACE(Ondrel, ERROR, "failed parsing stream/topic(%s) error(%d)",
          std::string(topicFullName).c_str(), EINVAL);
    return EINVAL;
  }
  OndrelTopicMetaEntry meta;
  if (const int err = ReadTopic(stream, topic, create, source, &meta)) return err;
  // The stream is still open from reading the topic.
  OndrelStreamRef open;
  if (const int err = OpenStreamAndCache(stream, &open)) {
    TRACE(Ondrel, ERROR, "FetchTopicMetadatAndPossiblyCreateTopic: error opening stream %s (%d)",
          std::string(stream).c_str(), err);
    return err;
  }
  // The fid ties the entry to this very stream, so that a later stream of the same name can be
  // told from it.
  return InstallTopic(topicFullName, open->fid(), meta, entry);
}

int OndrelProducer::InstallTopic(std::string_view topicFullName, const Fid& streamFid,
                                 const OndrelTopicMetaEntry& meta, TopicEntryRef* entry) {
  // Complete before others find it. If another thread has been faster, its entry stays.
  const auto made =
      std::make_shared<ProducerTopicEntry>(shared_from_this(), topicFullName, streamFid);
  made->UpdateTopicMetaEntry(meta);
  TopicEntryRef former;
  {
    MutexLock lock(topicHashMapMtx_);
    // Close sets this under the same lock when it takes the table away. Without the check, an
    // entry could come in afterwards that nobody closes.
    if (isClosed_) return EINVAL;
    const auto it = topicHashMap_.find(topicFullName);
    if (it != topicHashMap_.end() && it->second->streamFid() != streamFid) {
      former = std::move(it->second);  // of an earlier stream of that name
      // The node has to go, not just its value: its key is a view into the former entry, and
      // try_emplace would keep that key. `former` keeps the characters alive meanwhile.
      topicHashMap_.erase(it);
    }
    *entry = topicHashMap_.try_emplace(made->topicFullName(), made).first->second;
  }
  // The entry was there already and may know an older state than the one just read.
  if (*entry != made) (*entry)->UpdateTopicMetaEntry(meta);
  // Waits until the lock is released, as closing an entry may retire its send buffers.
  if (former) former->Close();
  return 0;
}

// ---- Questions

int OndrelProducer::GetNumPartitions(std::string_view topicFullName, int32_t* numFeeds) {
  int32_t ignored;
  return GetNumPartitionsTopicUniqAndTag(topicFullName, true, false, numFeeds, &ignored, nullptr);
}

// Takes the entry from the table, or fetches it, and asks it for the numbers. These are 0 if it
// fails before an entry could be asked.
int OndrelProducer::GetNumPartitionsTopicUniqAndTag(std::string_view topicFullName, bool create,
                                                    bool fromDatabase, int32_t* numFeeds,
                                                    int32_t* topicUniq,
                                                    OndrelTopicMetaEntryTag* tag) {
  *numFeeds = *topicUniq = 0;
  if (topicFullName.empty()) {
    TRACE(Ondrel, ERROR, "Cannot get number of partitions for empty topic name");
    return EINVAL;
  }
  const std::string_view name = Normalized(topicFullName);
  int err;
  do {
    TopicEntryRef entry = FindTopic(name);
    if (entry && fromDatabase) {
      // With the entry out of the table, the code below has to read the topic from the server.
      // This holds for each further round as well.
      DropTopic(entry);
      entry = nullptr;
    }
    if (!entry) {
      err = FetchTopicMetadataAndPossiblyCreateTopic(name, create, nullptr, &entry);
      if (err) {
        TRACE(Ondrel, ERROR, "Cannot get number of partitions, err %d", err);
        return err;
      }
    }
    err = entry->GetTopic(numFeeds, topicUniq, tag);
  } while (err == ESTALE);  // it has just left the table, so the next one is another
  return err;
}

// Doesn't look into the table first: that a topic is known doesn't tell whether it belongs to this
// source. `topicUniq` is left alone on an error.
int OndrelProducer::MatchAndPossiblyCreateTopic(std::string_view topicFullName,
                                                const TopicSource& source, int32_t* topicUniq) {
  TopicEntryRef entry;
  const int err =
      FetchTopicMetadataAndPossiblyCreateTopic(Normalized(topicFullName), true, &source, &entry);
  if (err == 0) *topicUniq = entry->topicUniq();
  return err;
}

}  // namespace vexa::fs
