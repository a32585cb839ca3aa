// Tables: what is known of one, its tablets, and their rows. A table is the content of its node in
// the tree. Locks are taken in this order: table, tablet (of two, the one with smaller keys),
// index or change log.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "fs/common/fid.h"
#include "fs/common/mutex.h"
#include "fs/proto/dbserver.pb.h"
#include "tests/cluster/store/cells.h"
#include "tests/cluster/store/changelog.h"
#include "tests/cluster/store/piece.h"
#include "tests/cluster/store/tree.h"

namespace vexa::cluster {

class Table;

// One state of a table's description; a change makes a new one.
struct Schema {
  uint64_t version = 1;
  fs::TableAttr attr;
  fs::TableAces aces;
  std::vector<fs::ColumnFamilyAttr> families;
  int32_t lastFamily = 0;
  std::vector<fs::TableReplicaDesc> replicas;  // indexes, too
  std::vector<fs::TableUpstreamDesc> upstreams;
  uint32_t lastReplica = 0;
  std::string uuid;  // 16 bytes

  const fs::SchemaFamily* Find(int32_t family) const;
  const fs::ColumnFamilyAttr* Find(std::string_view name) const;
};

// When a change was made: no two of a tablet have the same.
struct Stamp {
  int64_t time = 0;  // in milliseconds
  uint32_t uniq = 0;
};

class Row {
 public:
  // A put's bytes of one family. They are kept as they came, usually until somebody reads the row.
  void Write(int32_t family, Piece bytes, const Stamp& stamp, const Schema& schema);
  // What was written up to this time; kLatest: everything.
  void Delete(int64_t until, const Schema& schema);

  // Does what the puts said; to be called before the others. Returns EIO, from then on, when one of
  // them couldn't be read.
  int Settle(const Schema& schema);
  bool empty() const { return cells_.empty() && documents_.empty() && fresh_.empty(); }
  const std::map<int32_t, Cells>& cells() const { return cells_; }  // of binary tables
  std::map<int32_t, Cells>& cells() { return cells_; }
  const std::map<int32_t, std::string>& documents() const { return documents_; }

 private:
  struct Change {
    int32_t family;
    Stamp stamp;
    Piece bytes;
  };

  std::vector<Change> fresh_;
  std::map<int32_t, Cells> cells_;
  std::map<int32_t, std::string> documents_;
  int error_ = 0;
};

struct Tablet {
  using Rows = std::map<std::string, Row, std::less<>>;

  Tablet(const fs::Fid& id, const std::shared_ptr<Table>& owner) : fid(id), table(owner) {}

  const fs::Fid fid;
  const std::weak_ptr<Table> table;

  fs::Mutex mutex;
  // Keys from start until end, which is no limit when it is empty.
  std::string start VEXA_GUARDED_BY(mutex), end VEXA_GUARDED_BY(mutex);
  Rows rows VEXA_GUARDED_BY(mutex);
  uint64_t bytes VEXA_GUARDED_BY(mutex) = 0;  // that were put since it was made
  bool gone VEXA_GUARDED_BY(mutex) = false;   // merged or moved

  bool Holds(std::string_view key) const VEXA_REQUIRES(mutex) {
    return !gone && key >= start && (end.empty() || key < end);
  }
  Stamp last VEXA_GUARDED_BY(mutex);  // that was given

  Stamp Now() VEXA_REQUIRES(mutex);
  void Describe(fs::SpaceUsage* usage) const VEXA_REQUIRES(mutex);
};

// Finds tablets by their ids.
class TabletIndex {
 public:
  void Add(const std::shared_ptr<Tablet>& tablet) VEXA_EXCLUDES(mutex_);
  void Remove(const fs::Fid& fid) VEXA_EXCLUDES(mutex_);
  std::shared_ptr<Tablet> Find(const fs::Fid& fid) const VEXA_EXCLUDES(mutex_);

 private:
  mutable fs::SharedMutex mutex_;
  std::unordered_map<fs::Fid, std::weak_ptr<Tablet>, fs::Fid::Hash> tablets_
      VEXA_GUARDED_BY(mutex_);
};

class Table : public Content, public std::enable_shared_from_this<Table> {
 public:
  Table(const fs::Fid& id, TabletIndex* index) : fid(id), index_(index) {}
  ~Table() override;

  const fs::Fid fid;
  ChangeLog changes;

  std::shared_ptr<Content> Copy(const MovedId& moved) const override VEXA_EXCLUDES(mutex_);
  void Removed() override VEXA_EXCLUDES(mutex_);  // nobody finds its tablets from now on

  std::shared_ptr<const Schema> schema() const VEXA_EXCLUDES(mutex_);
  // `change` gets the next state and returns an errno value; with another one than 0 nothing
  // changes.
  template <typename Change>
  int Update(Change change) VEXA_EXCLUDES(mutex_) {
    fs::WriteLock lock(mutex_);
    auto next = std::make_shared<Schema>(*schema_);
    ++next->version;
    if (const int error = change(next.get())) return error;
    schema_ = std::move(next);
    return 0;
  }

  std::shared_ptr<Tablet> Find(std::string_view key) const VEXA_EXCLUDES(mutex_);
  // Lists the tablets from the one that holds the key on, no more than `most`.
  void Describe(std::string_view key, size_t most, fs::TabletLookupResponse* list) const
      VEXA_EXCLUDES(mutex_);

  // A new tablet behind the last one, which ends where this one starts. EINVAL when it doesn't.
  int AddTablet(const fs::Fid& fid, const std::string& start, const std::string& end)
      VEXA_EXCLUDES(mutex_);
  // These return false when the tablet isn't there any more, or can't do that. The rows from `key`
  // on get a tablet of their own.
  bool Split(Tablet* tablet, const std::string& key, const fs::Fid& fid) VEXA_EXCLUDES(mutex_);
  // Takes over the next tablet.
  bool Merge(Tablet* tablet) VEXA_EXCLUDES(mutex_);
  // The tablet goes on with another id.
  bool Move(Tablet* tablet, const fs::Fid& fid) VEXA_EXCLUDES(mutex_);

 private:
  using Map = std::map<std::string, std::shared_ptr<Tablet>, std::less<>>;  // by start key

  // The tablet that holds the key.
  Map::const_iterator PlaceOf(std::string_view key) const VEXA_REQUIRES_SHARED(mutex_);
  Map::iterator PlaceOf(Tablet* tablet) VEXA_REQUIRES(mutex_);

  TabletIndex* const index_;
  mutable fs::SharedMutex mutex_;
  std::shared_ptr<const Schema> schema_ VEXA_GUARDED_BY(mutex_) = std::make_shared<Schema>();
  Map tablets_ VEXA_GUARDED_BY(mutex_);
  uint64_t mapVersion_ VEXA_GUARDED_BY(mutex_) = 1;
};

}  // namespace vexa::cluster
