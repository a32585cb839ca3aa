// Tables: their schema, tablets and rows. A table is the content of its node in the tree. Lock
// order: table, tablet (of two, the one with the smaller keys first), index or change log.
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

// One version of a table's description; each change makes a new one.
struct Schema {
  uint64_t version = 1;
  fs::TableAttr attr;
  fs::TableAces aces;
  std::vector<fs::ColumnFamilyAttr> families;
  int32_t lastFamily = 0;
  std::vector<fs::TableReplicaDesc> replicas;  // also indexes
  std::vector<fs::TableUpstreamDesc> upstreams;
  uint32_t lastReplica = 0;
  std::string uuid;  // 16 bytes

  const fs::SchemaFamily* Find(int32_t family) const;
  const fs::ColumnFamilyAttr* Find(std::string_view name) const;
};

// The time of a change, unique within a tablet.
struct Stamp {
  int64_t time = 0;  // in milliseconds
  uint32_t uniq = 0;
};

class Row {
 public:
  // Adds a put's bytes of one family. They are kept as they came, usually until the row is read.
  void Write(int32_t family, Piece bytes, const Stamp& stamp, const Schema& schema);
  // Deletes what was written up to this time; kLatest: everything.
  void Delete(int64_t until, const Schema& schema);

  bool Has(int32_t family) const;
  // Applies the puts; has to be called before the functions below. If one of the puts is malformed,
  // it returns EIO from then on.
  int Settle(const Schema& schema);
  bool empty() const { return cells_.empty() && documents_.empty() && fresh_.empty(); }
  const std::map<int32_t, Cells>& cells() const { return cells_; }  // in binary tables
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
  // Keys from `start` up to `end`; an empty `end` is no limit.
  std::string start VEXA_GUARDED_BY(mutex), end VEXA_GUARDED_BY(mutex);
  Rows rows VEXA_GUARDED_BY(mutex);
  uint64_t bytes VEXA_GUARDED_BY(mutex) = 0;  // put since the tablet was made
  bool gone VEXA_GUARDED_BY(mutex) = false;   // merged or moved

  bool Holds(std::string_view key) const VEXA_REQUIRES(mutex) {
    return !gone && key >= start && (end.empty() || key < end);
  }
  Stamp last VEXA_GUARDED_BY(mutex);  // the last one that was given out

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
  void Removed() override VEXA_EXCLUDES(mutex_);  // from then on its tablets can't be found

  std::shared_ptr<const Schema> schema() const VEXA_EXCLUDES(mutex_);
  // `change` gets a copy of the schema and returns an errno value; only with 0 the copy replaces
  // the schema.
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
  // Lists at most `most` tablets, from the one that holds the key on.
  void Describe(std::string_view key, size_t most, fs::TabletLookupResponse* list) const
      VEXA_EXCLUDES(mutex_);

  // Adds a tablet after the last one, which has to end where this one starts; else EINVAL.
  int AddTablet(const fs::Fid& fid, const std::string& start, const std::string& end)
      VEXA_EXCLUDES(mutex_);
  // These return false when the tablet doesn't exist any more, or can't do it. The rows from `key`
  // on move to a new tablet.
  bool Split(Tablet* tablet, const std::string& key, const fs::Fid& fid) VEXA_EXCLUDES(mutex_);
  // Merges the next tablet into this one.
  bool Merge(Tablet* tablet) VEXA_EXCLUDES(mutex_);
  // Gives the tablet another id.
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
