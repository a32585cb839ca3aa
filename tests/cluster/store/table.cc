/*
 * Keeps a table's rows in tablets that divide the keys among them without gaps. Puts gather in a
 * row and are applied later by Settle, as merged documents or as cells, depending on the schema.
 * Split, Merge and Move change the map of tablets under the table's lock, then lock the tablets,
 * and update the index so that ids lead to the current ones. A tablet that was replaced is marked
 * as gone, so whoever still holds a pointer to it can tell and look again.
 */
#include "tests/cluster/store/table.h"

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <utility>

#include "fs/common/ondrel/keyformat.h"
#include "fs/proto/ondrel.pb.h"
#include "tests/cluster/store/documents.h"

namespace vexa::cluster {

// The result points into this schema, so callers have to hold on to the schema while they use it.
const fs::SchemaFamily* Schema::Find(int32_t family) const {
  for (const fs::ColumnFamilyAttr& one : families) {
    if (one.schfamily().id() == family) return &one.schfamily();
  }
  return nullptr;
}

const fs::ColumnFamilyAttr* Schema::Find(std::string_view name) const {
  for (const fs::ColumnFamilyAttr& one : families) {
    if (one.schfamily().name() == name) return &one;
  }
  return nullptr;
}

// ---- Rows

void Row::Write(int32_t family, Piece bytes, const Stamp& stamp, const Schema& schema) {
  // Rows that are overwritten again and again mustn't take more and more memory.
  if (fresh_.size() >= 2 * schema.families.size()) Settle(schema);
  // With three families, six waiting changes are applied before a seventh is added.
  fresh_.push_back({family, stamp, std::move(bytes)});
}

void Row::Delete(int64_t until, const Schema& schema) {
  if (until == kLatest) {
    *this = Row();
    return;
  }
  // Waiting puts have to become cells first, or older ones among them would survive the deletion
  // and show up later.
  Settle(schema);
  for (auto family = cells_.begin(); family != cells_.end();) {
    family->second.Delete(until);
    family = family->second.columns().empty() ? cells_.erase(family) : std::next(family);
  }
}

// Also counts puts that wait in fresh_, so it needs no Settle before it.
bool Row::Has(int32_t family) const {
  return cells_.contains(family) || documents_.contains(family) ||
         std::any_of(fresh_.begin(), fresh_.end(),
                     [=](const Change& change) { return change.family == family; });
}

int Row::Settle(const Schema& schema) {
  if (schema.attr.json()) {
    // Merges each family once, however many versions were written.
    std::stable_sort(fresh_.begin(), fresh_.end(),
                     [](const Change& a, const Change& b) { return a.family < b.family; });
    // The stable sort keeps the order of writes within a family: changes to families 2, 1, 2
    // become 1, 2, 2 and need two merges. The document from earlier merges goes in before the new
    // versions.
    for (auto first = fresh_.begin(); first != fresh_.end();) {
      const int32_t family = first->family;
      std::vector<DocVersion> versions;
      if (const auto old = documents_.find(family); old != documents_.end()) {
        versions.push_back({old->second});
      }
      for (; first != fresh_.end() && first->family == family; ++first) {
        versions.push_back({first->bytes.bytes, first->stamp.time, first->stamp.uniq});
      }
      std::string merged;
      if (MergeDocuments(versions, {}, schema.attr.insertionorder(), &merged) != 0) error_ = EIO;
      documents_.erase(family);
      // An empty result leaves no entry, so that Has() and empty() stop counting the family.
      if (!merged.empty()) documents_[family] = std::move(merged);
    }
  } else {
    for (const Change& change : fresh_) {
      Cells& cells = cells_[change.family];
      if (!cells.Apply(change.bytes, change.stamp.time)) error_ = EIO;
      const fs::SchemaFamily* const family = schema.Find(change.family);
      // Keeps at least one version, also when the schema no longer has the family.
      cells.KeepVersions(std::max(1, family ? family->maxversions() : 1));
      if (cells.columns().empty()) cells_.erase(change.family);
    }
  }
  fresh_.clear();
  // The error stays until the whole row is deleted, even if later puts are well formed.
  return error_;
}

// ---- Tablets

Stamp Tablet::Now() {
  using std::chrono::milliseconds;
  const auto now = std::chrono::system_clock::now().time_since_epoch();
  const int64_t time = std::chrono::duration_cast<milliseconds>(now).count();
  // Stamps rise even if the clock stands still or goes back. After {1000, 0}, a clock at 1000
  // gives {1000, 1}, one at 990 gives {1000, 2}, and one at 1001 gives {1001, 0}.
  last = time > last.time ? Stamp{time, 0} : Stamp{last.time, last.uniq + 1};
  return last;
}

void Tablet::Describe(fs::SpaceUsage* usage) const {
  // Rounds up to blocks of 8 KiB: 8192 bytes are one block, 8193 are two.
  const auto blocks = static_cast<int64_t>((bytes + 8191) / 8192);
  usage->set_numlogicalblocks(blocks);
  usage->set_numphysicalblocks(blocks);
  usage->set_numrows(static_cast<int64_t>(rows.size()));
}

void TabletIndex::Add(const std::shared_ptr<Tablet>& tablet) {
  fs::WriteLock lock(mutex_);
  tablets_[tablet->fid] = tablet;
}

void TabletIndex::Remove(const fs::Fid& fid) {
  fs::WriteLock lock(mutex_);
  tablets_.erase(fid);
}

std::shared_ptr<Tablet> TabletIndex::Find(const fs::Fid& fid) const {
  fs::ReadLock lock(mutex_);
  const auto found = tablets_.find(fid);
  // The index doesn't keep tablets alive, so this is also null for one that is already destroyed.
  return found == tablets_.end() ? nullptr : found->second.lock();
}

// ---- Tables

Table::~Table() { Table::Removed(); }

// Runs again in the destructor, which does no harm as ids that are already gone are simply not
// found.
void Table::Removed() {
  fs::ReadLock lock(mutex_);
  for (const auto& [start, tablet] : tablets_) index_->Remove(tablet->fid);
}

std::shared_ptr<const Schema> Table::schema() const {
  fs::ReadLock lock(mutex_);
  // Update replaces the schema instead of changing it, so the caller's copy of the pointer stays
  // consistent without the lock.
  return schema_;
}

Table::Map::const_iterator Table::PlaceOf(std::string_view key) const {
  // With tablets that start at "", "g" and "p", the key "g" finds "p" as the upper bound and steps
  // back to "g". There has to be at least one tablet.
  return std::prev(tablets_.upper_bound(key));  // the first one begins with the empty key
}

std::shared_ptr<Tablet> Table::Find(std::string_view key) const {
  fs::ReadLock lock(mutex_);
  return PlaceOf(key)->second;
}

void Table::Describe(std::string_view key, size_t most, fs::TabletLookupResponse* list) const {
  fs::ReadLock lock(mutex_);
  for (auto next = PlaceOf(key); next != tablets_.end() && most > 0; ++next, --most) {
    Tablet& tablet = *next->second;
    fs::MutexLock tabletLock(tablet.mutex);
    fs::TabletDesc* const desc = list->add_desc();
    tablet.fid.CopyTo(desc->mutable_fid());
    desc->set_startkey(tablet.start);
    desc->set_endkey(tablet.end);
    tablet.Describe(desc->mutable_spaceusage());
  }
  list->set_version(mapVersion_);
  // Counts all tablets, also those that `most` left out of the list.
  list->set_numtotaltablets(static_cast<uint32_t>(tablets_.size()));
}

std::shared_ptr<Content> Table::Copy(const MovedId& moved) const {
  const auto copy = std::make_shared<Table>(moved(fid), index_);
  fs::ReadLock lock(mutex_);
  fs::WriteLock copyLock(copy->mutex_);
  copy->schema_ = schema_;
  for (const auto& [start, tablet] : tablets_) {
    const auto another = std::make_shared<Tablet>(moved(tablet->fid), copy);
    fs::MutexLock oldLock(tablet->mutex);
    fs::MutexLock newLock(another->mutex);
    another->start = tablet->start;
    another->end = tablet->end;
    another->rows = tablet->rows;
    another->bytes = tablet->bytes;
    copy->tablets_[start] = another;
    // Only now can others find the tablet by its id, when its range and rows are filled in.
    index_->Add(another);
  }
  return copy;
}

int Table::AddTablet(const fs::Fid& id, const std::string& start, const std::string& end) {
  fs::WriteLock lock(mutex_);
  if (!end.empty() && end <= start) return EINVAL;
  if (!tablets_.empty()) {
    Tablet& last = *tablets_.rbegin()->second;
    fs::MutexLock lastLock(last.mutex);
    // An empty end means no limit, so nothing can follow such a tablet. It would equal an empty
    // start, which is therefore refused separately.
    if (last.end != start || start.empty()) return EINVAL;
  }
  const auto tablet = std::make_shared<Tablet>(id, shared_from_this());
  {
    fs::MutexLock tabletLock(tablet->mutex);
    tablet->start = start;
    tablet->end = end;
  }
  tablets_[start] = tablet;
  index_->Add(tablet);
  ++mapVersion_;
  return 0;
}

// Compares pointers only, so it needs no tablet lock and finds nothing for a tablet that has left
// the map.
Table::Map::iterator Table::PlaceOf(Tablet* tablet) {
  return std::find_if(tablets_.begin(), tablets_.end(),
                      [=](const auto& entry) { return entry.second.get() == tablet; });
}

// A message is sent to the tablet that holds the last possible key of its partition, but the
// message's own key has to be in that tablet, too. So a tablet mustn't begin at a number that no
// message has reached. Rows of other families say nothing of that.
static bool IsAheadOfMessages(const Tablet::Rows& rows, std::string_view key,
                              const Schema& schema) {
  fs::StringRef partition;
  if (!fs::OndrelKeyFormat::DecodeSeqPrefix(key, nullptr, nullptr, nullptr, &partition)) {
    return false;
  }
  const auto& names = fs::OndrelInternalDefaults::default_instance();
  const fs::ColumnFamilyAttr* const messages = schema.Find(names.cfmessages());
  // One row with a message at or after the key, within the same partition, shows that messages
  // have reached it.
  for (auto row = rows.lower_bound(key);
       row != rows.end() && row->first.starts_with(partition.view()); ++row) {
    if (messages && row->second.Has(messages->schfamily().id())) return false;
  }
  return true;
}

bool Table::Split(Tablet* tablet, const std::string& key, const fs::Fid& id) {
  fs::WriteLock lock(mutex_);
  if (PlaceOf(tablet) == tablets_.end()) return false;
  const auto upper = std::make_shared<Tablet>(id, shared_from_this());
  fs::MutexLock lowerLock(tablet->mutex);
  fs::MutexLock upperLock(upper->mutex);
  // A split at the start would leave the lower tablet without keys, and both would have the same
  // place in the map.
  if (!tablet->Holds(key) || key == tablet->start) return false;
  if (schema_->attr.isondreltable() && IsAheadOfMessages(tablet->rows, key, *schema_)) return false;
  upper->start = key;
  // Splitting a tablet without limits at "m" leaves it with "" to "m", and the new one goes from
  // "m" on without a limit.
  upper->end = std::exchange(tablet->end, key);
  // Moves the nodes without copying rows. The iterator advances before extract, which would
  // invalidate it.
  for (auto row = tablet->rows.lower_bound(key); row != tablet->rows.end();) {
    upper->rows.insert(upper->rows.end(), tablet->rows.extract(row++));
  }
  // Sizes aren't kept by row, so each half is assumed to be equal: 101 becomes 50 and 50.
  upper->bytes = tablet->bytes /= 2;
  // The new tablet continues after the last stamp, so it doesn't repeat one that its rows may
  // already have.
  upper->last = tablet->last;
  tablets_[key] = upper;
  index_->Add(upper);
  ++mapVersion_;
  return true;
}

bool Table::Merge(Tablet* tablet) {
  fs::WriteLock lock(mutex_);
  const auto place = PlaceOf(tablet);
  if (place == tablets_.end() || std::next(place) == tablets_.end()) return false;
  // Keeps the tablet alive after it leaves the map, until its lock is released.
  const std::shared_ptr<Tablet> upper = std::next(place)->second;
  fs::MutexLock lowerLock(tablet->mutex);
  fs::MutexLock upperLock(upper->mutex);
  // The ranges don't overlap, so no row stays behind.
  tablet->rows.merge(upper->rows);
  tablet->bytes += upper->bytes;
  tablet->end = upper->end;
  if (upper->last.time >= tablet->last.time) tablet->last = upper->last;
  upper->gone = true;
  tablets_.erase(std::next(place));
  index_->Remove(upper->fid);
  ++mapVersion_;
  return true;
}

bool Table::Move(Tablet* tablet, const fs::Fid& id) {
  fs::WriteLock lock(mutex_);
  const auto place = PlaceOf(tablet);
  if (place == tablets_.end()) return false;
  const std::shared_ptr<Tablet> old = place->second;
  // A tablet's id is constant, so another id takes a new tablet that gets the rows.
  const auto moved = std::make_shared<Tablet>(id, shared_from_this());
  fs::MutexLock oldLock(old->mutex);
  fs::MutexLock movedLock(moved->mutex);
  moved->start = old->start;
  moved->end = old->end;
  moved->rows.swap(old->rows);
  moved->bytes = old->bytes;
  moved->last = old->last;
  old->gone = true;
  place->second = moved;
  // The old id goes first; in the other order, a move to the same id would remove the new entry.
  index_->Remove(old->fid);
  index_->Add(moved);
  ++mapVersion_;
  return true;
}

}  // namespace vexa::cluster
