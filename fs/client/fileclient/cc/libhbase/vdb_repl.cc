// Descriptors of replicas: setters and getters for programs.

#include <cerrno>
#include <cstdio>
#include <string>
#include <utility>

#include "fs/client/fileclient/cc/libhbase/replication.h"
#include "fs/client/fileclient/cc/tables/dbclient/table.h"
#include "fs/common/tracepoint.h"

namespace vexa::db {

using namespace vexa::fs;

namespace {

// Lets programs fill in and read descriptors of replicas through opaque handles. A descriptor made
// by the program keeps its settings in `param`; one taken from a list also carries the server's
// answer in `tdc`. Setters write only to `param`, while getters look at `tdc` first and use
// `param` or a default when it is empty. Names, uuids, column lists and statistics are handed out
// as pointers that the caller doesn't own, and mustn't be used once the descriptor is destroyed.
constexpr int kNoSuchColumn = -10025;

VexaDBReplHandle* Handle(hb_repl_desc_t desc) { return static_cast<VexaDBReplHandle*>(desc); }

// Changes the program's settings for a replica.
template <typename Change>
int Set(hb_repl_desc_t rp, Change change) {
  if (const int err = FirstFault({{!rp, "hb_repl_t pointer is NULL"}})) return err;
  change(Handle(rp)->param);
  return 0;
}

// Stores a copy, so the program may free its text at once. An empty text is accepted and counts as
// set; only a null one is refused, with the message `missing`.
int SetText(hb_repl_desc_t rp, const char* text, const char* missing,
            std::optional<std::string> VexaDBReplParam::* member) {
  if (const int err = FirstFault({{!rp, "hb_repl_t pointer is NULL"}, {!text, missing}})) {
    return err;
  }
  Handle(rp)->param.*member = text;
  return 0;
}

// A column as programs write it: "cf" is a whole family, "cf:a" one column. `hasQualifier` tells
// "cf" from "cf:", since both leave the qualifier empty.
struct Column {
  std::string family, qualifier;
  bool hasQualifier = false;  // may be empty
};

int ReadColumn(hb_repl_desc_t rp, const char* col, size_t size, Column* column) {
  if (const int err =
          FirstFault({{!rp, "hb_repl_t pointer is NULL"}, {!col, "column pointer is NULL"}})) {
    return err;
  }
  const std::string_view text(col, strnlen(col, size));
  // Only the first colon splits, so "cf:a:b" gives the family "cf" and the qualifier "a:b".
  // Without a colon, substr(0, npos) takes the whole text as the family.
  const size_t colon = text.find(':');
  column->family = text.substr(0, colon);
  column->hasQualifier = colon != std::string_view::npos;
  if (column->hasQualifier) column->qualifier = text.substr(colon + 1);
  return 0;
}

// The entry only points to its texts, which are elements of `famqualset` and have to stay there
// while `cfList` is in use. A null `qualifier` stands for the whole family.
void AddColumn(VexaDBReplHandle* desc, const std::string& family, const std::string* qualifier) {
  auto& texts = desc->famqualset;
  desc->cfList.push_back(
      {&*texts.insert(family).first, qualifier ? &*texts.insert(*qualifier).first : nullptr});
}

// Needs a descriptor with `tdc`. The server names families by number, so the source table is
// opened to find their names in its schema. After an error, columns added so far remain in
// `cfList` until the next vdb_repl_get_columns clears them.
int AddListedColumns(VexaDBReplHandle* desc) {
  const TableDesc& listed = *desc->tdc;
  if (listed.uflag || listed.desc.qualifiers().empty()) return 0;
  if (const int err = FaultOfRequest()) return err;
  constexpr int kSourceNotThere = -10020;
  OpenedTable source;
  if (const int err = OpenPlace(listed.source, *listed.connection, kSourceNotThere, &source)) {
    return err;
  }
  const AsUserOf user(*listed.connection, source.client.get());
  for (const Qualifier& columns : listed.desc.qualifiers()) {
    SchemaRef schema;
    const TableSchema::Family* family = nullptr;
    const auto id = static_cast<uint32_t>(columns.family());
    if (const int err = Table::Of(*source.inode).schema().GetFamily(id, &schema, &family)) {
      return err;
    }
    // If family 5 is called "cf" and has the qualifiers a and b, the entries are (cf, a) and (cf,
    // b); without qualifiers there is one, (cf, null).
    if (columns.qualifiers().empty()) AddColumn(desc, family->name, nullptr);
    for (const std::string& qualifier : columns.qualifiers()) {
      AddColumn(desc, family->name, &qualifier);
    }
  }
  return 0;
}

// Hands out the stored text itself, an element of a set, so the caller may neither change nor free
// it. A missing text gives null and 0, an empty one a valid pointer and 0.
int GiveText(const std::string* text, char** out, size_t* length) {
  *out = text ? const_cast<char*>(text->c_str()) : nullptr;
  *length = text ? text->size() : 0;
  return 0;
}

// Reads a flag from a program's descriptor or a listed replica. Upstreams only have the one for
// pauses.
int GetFlag(hb_repl_desc_t desc, std::optional<bool> VexaDBReplParam::* set,
            bool (TableReplicaDesc::*listed)() const, const char* missing, bool* out) {
  if (const int err = FirstFault({{!desc, "table descriptor is NULL"}})) return err;
  const VexaDBReplHandle& handle = *Handle(desc);
  if (!handle.tdc) {
    *out = (handle.param.*set).value_or(false);
  } else if (!handle.tdc->uflag) {
    *out = (handle.tdc->desc.*listed)();
  } else {
    // Always a fault, as an upstream has no such field. `*out` keeps its value.
    return FirstFault({{true, missing}});
  }
  return 0;
}

template <typename Get, typename Value>
int GetStat(hb_repl_stats_t stats, Value* out, Get get) {
  if (const int err = FirstFault({{!stats, "stats handle is NULL"}})) return err;
  *out = static_cast<Value>(get(*static_cast<const TableReplicaStatus*>(stats)));
  return 0;
}

}  // namespace

}  // namespace vexa::db

using namespace vexa::db;
using namespace vexa::fs;

// ---- Setting

int32_t vexa::db::vdb_create_repl(hb_repl_desc_t* rp) {
  // The new handle has no `tdc`, which marks it as the program's own. The caller has to free it
  // with vdb_repl_destory_config.
  if (const int err = FirstFault({{!rp, "hb_repl_t pointer is NULL"}})) return err;
  *rp = new VexaDBReplHandle;
  return 0;
}

// Also frees descriptors from vdb_repl_list_next_desc. Names, columns and statistics that were
// read from the descriptor end with it.
int32_t vexa::db::vdb_repl_destory_config(hb_repl_desc_t rp) {
  if (const int err = FirstFault({{!rp, "repl handle is NULL"}})) return err;
  delete Handle(rp);
  return 0;
}

int32_t vexa::db::vdb_repl_set_src(hb_repl_desc_t rp, const char* src) {
  return SetText(rp, src, "src pointer is NULL", &VexaDBReplParam::table);
}
int32_t vexa::db::vdb_repl_set_dst(hb_repl_desc_t rp, const char* dst) {
  return SetText(rp, dst, "replica pointer is NULL", &VexaDBReplParam::replica);
}
int32_t vexa::db::vdb_repl_set_new_replica(hb_repl_desc_t rp, const char* replica) {
  return SetText(rp, replica, "new replica pointer is NULL", &VexaDBReplParam::newreplica);
}

// This flag and the next three are optional values: never set and set to false are different
// states, though GetFlag reports false for both.
int32_t vexa::db::vdb_repl_set_sync(hb_repl_desc_t rp, bool sync) {
  return Set(rp, [&](VexaDBReplParam& param) { param.sync = sync; });
}
int32_t vexa::db::vdb_repl_set_pause(hb_repl_desc_t rp, bool ps) {
  return Set(rp, [&](VexaDBReplParam& param) { param.pause = ps; });
}
int32_t vexa::db::vdb_repl_set_throttle(hb_repl_desc_t rp, bool thro) {
  return Set(rp, [&](VexaDBReplParam& param) { param.throttle = thro; });
}
int32_t vexa::db::vdb_repl_set_encrypt(hb_repl_desc_t rp, bool ecrpt) {
  return Set(rp, [&](VexaDBReplParam& param) { param.encrpt = ecrpt; });
}
int32_t vexa::db::vdb_repl_set_mmaster(hb_repl_desc_t rp, bool mm) {
  return Set(rp, [&](VexaDBReplParam& param) { param.multimaster = mm; });
}
int32_t vexa::db::vdb_repl_desc_set_use_existing_replica(hb_repl_desc_t repl, bool exist_replica) {
  return Set(repl, [&](VexaDBReplParam& param) { param.ereplica = exist_replica; });
}
int32_t vexa::db::vdb_repl_set_refreshnow(hb_repl_desc_t rp, bool refresh) {
  return Set(rp, [&](VexaDBReplParam& param) { param.refreshnow = refresh; });
}
int32_t vexa::db::vdb_repl_set_cmprs(hb_repl_desc_t rp, hb_compression_type_t cmprs) {
  return Set(rp, [&](VexaDBReplParam& param) { param.compress = cmprs; });
}

// An empty text asks for all families. Otherwise the family gets a set of qualifiers, and an empty
// set means the whole family. The last call decides: "cf" after "cf:a" widens the choice to the
// family, "cf:a" after "cf" narrows it to that column.
int32_t vexa::db::vdb_repl_add_col(hb_repl_desc_t rp, const char* col, size_t col_size) {
  Column column;
  if (const int err = ReadColumn(rp, col, col_size, &column)) return err;
  VexaDBReplParam& param = Handle(rp)->param;
  if (column.family.empty() && !column.hasQualifier) {
    param.allowAllCf = true;
    return 0;
  }
  const auto [family, isNew] = param.cfmap.try_emplace(column.family);
  if (column.qualifier.empty()) {
    family->second.clear();
  } else {
    family->second.insert(column.qualifier);
  }
  return 0;
}

// Without a colon, the family goes with all its qualifiers. "cf:a" isn't found if the whole family
// was added, because its set is empty.
int32_t vexa::db::vdb_repl_remove_col(hb_repl_desc_t rp, const char* col, size_t col_size) {
  Column column;
  if (const int err = ReadColumn(rp, col, col_size, &column)) return err;
  auto& families = Handle(rp)->param.cfmap;
  const auto family = families.find(column.family);
  if (family == families.end()) return kNoSuchColumn;
  if (column.hasQualifier) {
    if (family->second.erase(column.qualifier) == 0) return kNoSuchColumn;
    if (!family->second.empty()) return 0;
  }
  // Also reached when the last qualifier has been removed. The family can't stay then, since its
  // empty set would suddenly mean all of its columns.
  families.erase(family);
  return 0;
}

int32_t vexa::db::vdb_repl_clear_col(hb_repl_desc_t rp) {
  return Set(rp, [](VexaDBReplParam& param) { param.cfmap.clear(); });
}

// ---- Reading

int32_t vexa::db::vdb_repl_get_columns(hb_repl_column_t desc, hb_repl_column_t** col_list,
                                       size_t* col_list_length) {
  // `desc` is a descriptor, although its type is that of a column. The list belongs to it and
  // lasts until the next call for the same descriptor.
  if (const int err = FirstFault({{!desc, "table descriptor is NULL"}})) return err;
  VexaDBReplHandle* const handle = Handle(desc);
  handle->cfList.clear();
  handle->cfhList.clear();
  if (handle->tdc) {
    if (const int err = AddListedColumns(handle)) return err;
  }
  for (const auto& [family, qualifiers] : handle->param.cfmap) {
    if (qualifiers.empty()) AddColumn(handle, family, nullptr);
    for (const std::string& qualifier : qualifiers) AddColumn(handle, family, &qualifier);
  }
  // Only now that `cfList` is complete: if it grew afterwards, its elements could move and these
  // pointers would dangle.
  for (FamQual& column : handle->cfList) handle->cfhList.push_back(&column);
  *col_list = handle->cfhList.data();
  *col_list_length = handle->cfhList.size();
  return 0;
}

int32_t vexa::db::vdb_repl_desc_get_family(hb_repl_column_t col, char** fam, size_t* fm) {
  return GiveText(static_cast<FamQual*>(col)->fam, fam, fm);
}
int32_t vexa::db::vdb_repl_desc_get_qualifier(hb_repl_column_t col, char** qual, size_t* ql) {
  return GiveText(static_cast<FamQual*>(col)->qual, qual, ql);
}

// The text is kept in the handle and is replaced by the next call for this descriptor.
int32_t vexa::db::vdb_repl_get_table(hb_repl_desc_t desc, char** table) {
  if (const int err = FirstFault({{!desc, "table descriptor is NULL"}})) return err;
  VexaDBReplHandle* const handle = Handle(desc);
  // No slash is put between cluster and path, so the path has to begin with one: "c1" and "/t"
  // give "/vexa/c1/t".
  const auto global = [](const auto& listed) {
    return "/vexa/" + listed.clustername() + listed.tablepath();
  };
  if (!handle->tdc) {
    handle->table = handle->param.table.value_or("");
  } else {
    handle->table = handle->tdc->uflag ? global(handle->tdc->udesc) : global(handle->tdc->desc);
  }
  *table = handle->table.data();
  return 0;
}

// Upstreams are answered here because GetFlag refuses them. It never sees one from here, so its
// message can be empty.
int32_t vexa::db::vdb_repl_get_pause(hb_repl_desc_t desc, bool* ps) {
  if (desc && Handle(desc)->tdc && Handle(desc)->tdc->uflag) {
    *ps = Handle(desc)->tdc->udesc.ispaused();
    return 0;
  }
  return GetFlag(desc, &VexaDBReplParam::pause, &TableReplicaDesc::ispaused, "", ps);
}
int32_t vexa::db::vdb_repl_get_throttle(hb_repl_desc_t desc, bool* thro) {
  return GetFlag(desc, &VexaDBReplParam::throttle, &TableReplicaDesc::throttle,
                 "upstream list has no throttle field", thro);
}
int32_t vexa::db::vdb_repl_desc_get_isencrpted(hb_repl_desc_t desc, bool* encrpt) {
  return GetFlag(desc, &VexaDBReplParam::encrpt, &TableReplicaDesc::encryptonwire,
                 "upstream list has no encryption field", encrpt);
}
int32_t vexa::db::vdb_repl_desc_get_issynchronous(hb_repl_desc_t desc, bool* sync) {
  return GetFlag(desc, &VexaDBReplParam::sync, &TableReplicaDesc::synchronous,
                 "upstream list has no synchronous field", sync);
}

int32_t vexa::db::vdb_repl_get_compress(hb_repl_desc_t desc, hb_compression_type_t* cmprs) {
  // A listed value outside the cases below leaves `*cmprs` unwritten and still returns 0, so
  // callers should initialize it.
  if (const int err = FirstFault({{!desc, "table descriptor is NULL"}})) return err;
  const VexaDBReplHandle& handle = *Handle(desc);
  if (!handle.tdc) {
    *cmprs = handle.param.compress.value_or(off);
    return 0;
  }
  switch (handle.tdc->desc.compressonwire()) {
    case FCT_OFF:
      *cmprs = off;
      break;
    case FCT_LZF:
      *cmprs = lzf;
      break;
    case FCT_LZ4:
      *cmprs = lz4;
      break;
    case FCT_ZLIB:
      *cmprs = zlib;
      break;
    default:  // not set: leave it as it is
      break;
  }
  return 0;
}

int32_t vexa::db::vdb_repl_desc_get_replication_state(hb_repl_desc_t desc,
                                                      hb_replication_state_t* rstate) {
  if (const int err = FirstFault({{!desc, "table descriptor is NULL"}})) return err;
  const std::optional<TableDesc>& listed = Handle(desc)->tdc;
  // The program's own descriptors count as replicating. For a listed replica, every other state is
  // reported as a copy in progress.
  const bool isCopied = !listed || listed->desc.rstate() == REPLICA_STATE_REPLICATING;
  *rstate = isCopied ? REPLICATING : COPY_IN_PROGRESS;
  return 0;
}

// Turns 16 raw bytes into text that the handle keeps until the next call. The program's own
// descriptors have no bytes and fail at the check of the size.
int32_t vexa::db::vdb_repl_stats_get_uuid(hb_repl_desc_t desc, char** uuid) {
  if (const int err = FirstFault({{!desc, "table descriptor is NULL"}})) return err;
  VexaDBReplHandle* const handle = Handle(desc);
  std::string bytes;
  if (handle->tdc) {
    bytes = handle->tdc->uflag ? handle->tdc->udesc.tableuuid() : handle->tdc->desc.tableuuid();
  }
  if (const int err = FirstFault({{bytes.size() != 16, "the table's uuid isn't known"}})) {
    return err;
  }
  handle->uuid.clear();
  for (size_t i = 0; i < bytes.size(); ++i) {
    // Room for two digits and the null byte. Without the cast, a negative char would be widened:
    // 0xff would print as "ffffffff", cut to "fff".
    char digits[4];
    snprintf(digits, sizeof digits, "%02x", static_cast<unsigned char>(bytes[i]));
    // Dashes before bytes 4, 6, 8 and 10 make groups of 8, 4, 4, 4 and 12 digits.
    if (i == 4 || i == 6 || i == 8 || i == 10) handle->uuid += '-';
    handle->uuid += digits;
  }
  *uuid = handle->uuid.data();
  return 0;
}

// ---- Statistics

int32_t vexa::db::vdb_repl_get_stats(hb_repl_desc_t desc, hb_repl_stats_t* stats) {
  if (const int err = FirstFault({{!desc, "table descriptor is NULL"}})) return err;
  const std::optional<TableDesc>& listed = Handle(desc)->tdc;
  if (const int err = FirstFault({{listed && listed->uflag, "upstream list has no stats"}})) {
    return err;
  }
  // A listed replica's status lives in the descriptor. Otherwise this is the default message that
  // the whole process shares, so nothing may write through the pointer, despite the const_cast.
  const TableReplicaStatus& status =
      listed ? listed->status : TableReplicaStatus::default_instance();
  *stats = const_cast<TableReplicaStatus*>(&status);
  return 0;
}

// Depends on the puts alone: with none pending the replica is up to date, whatever the other
// numbers say.
int32_t vexa::db::vdb_repl_stats_get_isuptodate(hb_repl_stats_t stats, bool* isuptodate) {
  return GetStat(stats, isuptodate, [](auto& status) { return status.putspending() == 0; });
}
int32_t vexa::db::vdb_repl_stats_get_minpendingts(hb_repl_stats_t stats, uint64_t* minpendingts) {
  return GetStat(stats, minpendingts, [](auto& status) { return status.minpendingts(); });
}
int32_t vexa::db::vdb_repl_stats_get_maxpendingts(hb_repl_stats_t stats, uint64_t* maxpendingts) {
  return GetStat(stats, maxpendingts, [](auto& status) { return status.maxpendingts(); });
}
int32_t vexa::db::vdb_repl_stats_get_bucketspending(hb_repl_stats_t stats,
                                                    uint64_t* bucketspending) {
  return GetStat(stats, bucketspending, [](auto& status) { return status.bucketspending(); });
}
int32_t vexa::db::vdb_repl_stats_get_bytespending(hb_repl_stats_t stats, uint64_t* bytespending) {
  return GetStat(stats, bytespending, [](auto& status) { return status.bytespending(); });
}
int32_t vexa::db::vdb_repl_stats_get_putspending(hb_repl_stats_t stats, uint64_t* putspending) {
  return GetStat(stats, putspending, [](auto& status) { return status.putspending(); });
}
int32_t vexa::db::vdb_repl_stats_get_copy_percentage(hb_repl_stats_t stats, uint8_t* percent) {
  return GetStat(stats, percent, [](auto& status) { return status.copytablecompletionpct(); });
}
// Reports only the first error of the list, or 0 if it is empty.
int32_t vexa::db::vdb_repl_stats_get_error_code(hb_repl_stats_t stats, int32_t* errorno) {
  return GetStat(stats, errorno, [](auto& status) {
    return status.eerrors().empty() ? 0 : int32_t{status.eerrors(0).ecode()};
  });
}

// An alias needs its target defined in the same translation unit, so these lines have to stay in
// this file. They find it by its unmangled name, which comes from the extern "C" block in vdb.h.
// Here hb_create_repl_desc becomes another name of vdb_create_repl.
VEXA_PUBLIC_AS(create_repl_desc, create_repl)
VEXA_PUBLIC_AS(repl_desc_destroy, repl_destory_config)
VEXA_PUBLIC_AS(repl_desc_set_src, repl_set_src)
VEXA_PUBLIC_AS(repl_desc_set_replica, repl_set_dst)
VEXA_PUBLIC_AS(repl_desc_set_newreplica, repl_set_new_replica)
VEXA_PUBLIC_AS(repl_desc_add_column, repl_add_col)
VEXA_PUBLIC_AS(repl_desc_remove_column, repl_remove_col)
VEXA_PUBLIC_AS(repl_desc_clear_columns, repl_clear_col)
VEXA_PUBLIC_AS(repl_desc_set_synchronous, repl_set_sync)
VEXA_PUBLIC_AS(repl_desc_set_pause, repl_set_pause)
VEXA_PUBLIC_AS(repl_desc_set_throttle, repl_set_throttle)
VEXA_PUBLIC_AS(repl_desc_set_encryption, repl_set_encrypt)
VEXA_PUBLIC_AS(repl_desc_set_compression, repl_set_cmprs)
VEXA_PUBLIC_AS(repl_desc_set_multimaster, repl_set_mmaster)
VEXA_PUBLIC(repl_desc_set_use_existing_replica)
VEXA_PUBLIC_AS(repl_desc_get_table, repl_get_table)
VEXA_PUBLIC(repl_desc_get_replication_state)
VEXA_PUBLIC_AS(repl_desc_get_ispaused, repl_get_pause)
VEXA_PUBLIC_AS(repl_desc_get_compression, repl_get_compress)
VEXA_PUBLIC_AS(repl_desc_get_isthrottled, repl_get_throttle)
VEXA_PUBLIC(repl_desc_get_isencrpted)
VEXA_PUBLIC(repl_desc_get_issynchronous)
VEXA_PUBLIC_AS(repl_desc_get_uuid, repl_stats_get_uuid)
VEXA_PUBLIC_AS(repl_get_column_list, repl_get_columns)
VEXA_PUBLIC(repl_desc_get_family)
VEXA_PUBLIC(repl_desc_get_qualifier)
VEXA_PUBLIC(repl_get_stats)
VEXA_PUBLIC(repl_stats_get_isuptodate)
VEXA_PUBLIC(repl_stats_get_minpendingts)
VEXA_PUBLIC(repl_stats_get_maxpendingts)
VEXA_PUBLIC(repl_stats_get_bucketspending)
VEXA_PUBLIC(repl_stats_get_bytespending)
VEXA_PUBLIC(repl_stats_get_putspending)
VEXA_PUBLIC_AS(repl_stats_get_copy_table_percentage, repl_stats_get_copy_percentage)
VEXA_PUBLIC(repl_stats_get_error_code)
