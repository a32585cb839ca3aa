#include "tests/cluster/store/topics.h"

#include <list>

#include "fs/common/arena.h"
#include "fs/common/ondrel/keyformat.h"
#include "fs/common/ondrel/metadecoder.h"
#include "fs/common/rowfmt/document.h"
#include "tests/cluster/store/documents.h"

namespace vexa::cluster {
namespace {

const fs::OndrelInternalDefaults& Names() { return fs::OndrelInternalDefaults::default_instance(); }

// The field of a family's document that has what is below the family's path.
constexpr char kRoot[] = "v";

}  // namespace

bool ReadTopic(const Table& table, const std::string& name, fs::OndrelTopicMetaEntry* topic) {
  fs::Arena arena(fs::ArenaDbg::TagMisc);
  const std::string key(fs::OndrelKeyFormat(&arena).EncodeTopicMetaKey(name, false).view());
  const std::shared_ptr<Tablet> tablet = table.Find(key);
  const std::shared_ptr<const Schema> schema = table.schema();
  const fs::ColumnFamilyAttr* const family = schema->Find(Names().cftopicmeta());
  if (!family) return false;
  fs::MutexLock lock(tablet->mutex);
  const auto row = tablet->rows.find(key);
  if (row == tablet->rows.end() || row->second.Settle(*schema) != 0) return false;
  const auto part = row->second.documents().find(family->schfamily().id());
  if (part == row->second.documents().end()) return false;
  const fs::Document* const document = ParseDocument(&arena, part->second);
  fs::DocValue* const value = document ? document->getValue(kRoot) : nullptr;
  if (!value) return false;
  fs::Document* const whole = fs::Document::Alloc(&arena, true, false);
  whole->set(Names().cftopicmeta(), value);
  return fs::JsonRecToTopicMeta(*whole, topic);
}

void WriteAssignment(const Table& table, const std::string& topic, int32_t topicUniq,
                     const std::string& group, int64_t seq,
                     const std::map<int32_t, std::string>& readers) {
  fs::Arena arena(fs::ArenaDbg::TagMisc);
  const std::string key(
      fs::OndrelKeyFormat(&arena).EncodeTopicAssignKey(topic, topicUniq, group).view());
  const std::shared_ptr<Tablet> tablet = table.Find(key);
  const std::shared_ptr<const Schema> schema = table.schema();
  const fs::ColumnFamilyAttr* const family = schema->Find(Names().cffeedassigns());
  if (!family) return;
  fs::Document* const assignment = fs::Document::Alloc(&arena, false, false);
  assignment->set(Names().fassignseqnum(), seq);
  assignment->set(Names().fassignfeeds(), static_cast<int64_t>(readers.size()));
  std::list<std::string> names;  // documents refer to these texts
  for (const auto& [feed, reader] : readers) {
    char name[16];
    snprintf(name, sizeof name, "p%03x", static_cast<unsigned>(feed));
    assignment->set(names.emplace_back(name), reader);
  }
  fs::Document* const whole = fs::Document::Alloc(&arena, true, false);
  whole->set(fs::StringRef(kRoot), assignment);
  std::string bytes;
  if (WriteDocument(whole, &bytes) != 0) return;
  fs::MutexLock lock(tablet->mutex);
  if (readers.empty()) {
    tablet->rows.erase(key);
  } else {
    tablet->rows[key].Write(family->schfamily().id(), Piece::Of(std::move(bytes)), tablet->Now(),
                            *schema);
  }
}

}  // namespace vexa::cluster
