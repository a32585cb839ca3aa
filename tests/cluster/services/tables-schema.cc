// Creates and describes tables.
#include <algorithm>
#include <cerrno>

#include "tests/cluster/services/tables.h"
#include "tests/cluster/wire/seal.h"

namespace vexa::cluster {
namespace {

// Counts a document table's default family too. With 63 families CreateFamily still adds one, with
// 64 it answers E2BIG.
constexpr size_t kMostFamilies = 64;
constexpr char kDefaultFamily[] = "default";  // of document tables, for all other fields

// Replaces whatever id the caller's family carries by the next free number: with lastFamily at 3,
// the new family gets 4. DeleteFamily leaves lastFamily as it is, so the id of a deleted family
// isn't given to a later one.
void AddFamily(fs::ColumnFamilyAttr family, Schema* schema) {
  family.mutable_schfamily()->set_id(++schema->lastFamily);
  schema->families.push_back(std::move(family));
}

// Null when the schema has no family of that name. The cast only drops the const that Find adds;
// the schema itself is the caller's to change, so call this inside Table::Update.
fs::ColumnFamilyAttr* FindFamily(Schema* schema, const std::string& name) {
  return const_cast<fs::ColumnFamilyAttr*>(schema->Find(name));
}

// Sums up what Table::Describe told. The caller has to describe the table from its first key and
// without a limit, or rows and size would cover only some tablets, while the number of tablets
// comes from the separate total.
void DescribeStats(const fs::TabletLookupResponse& tablets, fs::TableBasicStats* stats) {
  int64_t rows = 0, blocks = 0;
  for (const fs::TabletDesc& tablet : tablets.desc()) {
    rows += tablet.spaceusage().numrows();
    blocks += tablet.spaceusage().numlogicalblocks();
  }
  stats->set_numrows(static_cast<uint64_t>(rows));
  // Blocks count 8192 bytes each, so 3 blocks make a size of 24576.
  stats->set_size(static_cast<uint64_t>(blocks) * 8192);
  stats->set_numtablets(tablets.numtotaltablets());
}

}  // namespace

// Makes the node, its schema and the first tablet in one go. The tree's mutex is held from the
// look at the parent to the link, so nobody can take the name in between or see a table without
// its content.
int TableServer::Create(const Call&, const fs::TableCreateRequest& request,
                        fs::TableCreateResponse* response) {
  const User user(request.creds());
  fs::MutexLock lock(tree_.mutex);
  int error = 0;
  Node* parent = nullptr;
  // Without a link to a directory the name plays no part, so only the parent is looked up and the
  // checks of ForNewEntry are left out.
  if (request.skipdirconnect()) {
    parent = tree_.Find(request.parent(), &error);
  } else {
    Node* existing = nullptr;
    parent = tree_.ForNewEntry(request.parent(), request.name(), user, &existing, &error);
  }
  // Has to come before Make, so that a refused request leaves no node in the tree.
  if (!parent || error != 0) return error;
  // The node lives in its parent's container; the tablet below gets a container of its own from
  // NextForData.
  Node* const node = tree_.Make(parent->fid.cid, fs::FTKvstore, request.sattr(), user, parent);
  node->attr.set_subtype(request.isindextable() ? fs::FSTKvIndexTable : fs::FSTKvTable);
  const auto table = std::make_shared<Table>(node->fid, &store_.tablets);
  table->Update([&](Schema* schema) {
    schema->attr = request.tattr();
    schema->aces = request.tableaces();
    schema->uuid = RandomBytes(16);
    // A document table gets its default family here, as the first one, so it takes the table's
    // first family id.
    if (schema->attr.json()) {
      fs::ColumnFamilyAttr family;
      family.mutable_schfamily()->set_name(kDefaultFamily);
      family.set_jsonfamilypath("");
      AddFamily(family, schema);
    }
    return 0;
  });
  const fs::Fid tablet = tree_.NewFid(places_.NextForData(node->fid.cid));
  // The first tablet begins at the lowest key. If the request gives an end key, the keys from
  // there on have no tablet until Craft adds some; CreateStream builds its partitions that way.
  table->AddTablet(tablet, "", request.endkeyforinitialtablet());
  // FindTable casts this content back to a Table, which is how later requests get from a file id
  // to the table.
  node->content = table;
  if (request.skipdirconnect()) {
    // No directory entry leads to this node, so it has to remember its parent itself and is marked
    // as dangling.
    node->parent = parent->fid;
    node->dangling = true;
  } else {
    tree_.Link(parent, request.name(), node);
  }
  node->fid.CopyTo(response->mutable_child());
  tablet.CopyTo(response->mutable_tablet());
  return 0;
}

// Adds one more tablet for the given range of keys, placed with regard to the container of the
// previous one. AddTablet judges the range, and its result is the answer.
int TableServer::Craft(const Call&, const fs::TabletCraftRequest& request,
                       fs::TabletCraftResponse* response) {
  int error = 0;
  const std::shared_ptr<Table> table = FindTable(request.table(), &error);
  if (!table) return error;
  const fs::Fid fid = tree_.NewFid(places_.Another(request.prevcid()));
  // The id is filled in before AddTablet has accepted the range, so it means something only when
  // the call returns 0.
  fid.CopyTo(response->mutable_tablet());
  return table->AddTablet(fid, request.startkey(), request.endkey());
}

int TableServer::GetOpenAttrs(const Call&, const fs::GetTableOpenAttrsRequest& request,
                              fs::GetTableOpenAttrsResponse* response) {
  int error = 0;
  const std::shared_ptr<Table> table = FindTable(request.table(), &error);
  if (!table) return error;
  if (request.wantbasicattrs()) {
    const fs::TableAttr& attr = table->schema()->attr;
    fs::OpenBasicAttrs* const basic = response->mutable_basicattrs();
    basic->set_isjson(attr.json());
    basic->set_hassecondaryindex(attr.hassecondaryindex());
    basic->set_isondrel(attr.isondreltable());
    basic->set_isolt(attr.isolt());
  }
  if (request.wantbasicstats()) {
    fs::TabletLookupResponse tablets;
    // The empty key and SIZE_MAX ask for all tablets from the first one on, as DescribeStats needs
    // them.
    table->Describe("", SIZE_MAX, &tablets);
    DescribeStats(tablets, response->mutable_basicstats());
  }
  return 0;
}

int TableServer::GetSchema(const Call&, const fs::GetTableSchemaRequest& request,
                           fs::GetTableSchemaResponse* response) {
  int error = 0;
  const std::shared_ptr<Table> table = FindTable(request.table(), &error);
  if (!table) return error;
  // The one pointer serves the whole answer, so version, uuid, attributes and families are read
  // from the same schema object.
  const std::shared_ptr<const Schema> schema = table->schema();
  response->set_version(schema->version);
  response->set_uuid(schema->uuid);
  if (request.wantattr()) *response->mutable_attr() = schema->attr;
  if (request.wantaces()) *response->mutable_tableaces() = schema->aces;
  if (request.wantcfs()) {
    // Each family goes out twice, whole and as its inner part alone. Both lists keep the same
    // order, so an index fits both.
    for (const fs::ColumnFamilyAttr& family : schema->families) {
      *response->add_cfattrlist() = family;
      *response->add_sflist() = family.schfamily();
    }
  }
  if (request.wantreplicas()) {
    for (const auto& replica : schema->replicas) *response->add_replicas() = replica;
  }
  if (request.wantupstreams()) {
    for (const auto& upstream : schema->upstreams) *response->add_upstreams() = upstream;
  }
  response->set_dbstreamsv6supportenabled(store_.feeds.isVersion6);
  response->set_dbstreamsv6dot1supportenabled(true);
  // The rest comes from the node, not from the schema. FindTable has already released this mutex,
  // so the node must be looked up again; if it went away in between, the client gets the error of
  // that lookup.
  fs::MutexLock lock(tree_.mutex);
  const Node* const node = tree_.Find(table->fid, &error);
  if (!node) return error;
  response->set_mode(node->attr.mode());
  response->set_uid(node->attr.uid());
  response->set_gid(node->attr.gid());
  response->set_wiresecurityenabled(node->attr.wiresecurityenabled());
  response->set_audit(node->attr.audit());
  // Follows from the subtype that Create chose; the schema doesn't hold it.
  response->set_isindextable(node->attr.subtype() == fs::FSTKvIndexTable);
  node->parent.CopyTo(response->mutable_parent());
  node->fid.CopyTo(response->mutable_tablefid());
  return 0;
}

// All checks run inside Update and before the first assignment, so a refused request leaves the
// schema as it was.
int TableServer::ModifyAttr(const Call&, const fs::AttrModifyRequest& request,
                            fs::AttrModifyResponse* response) {
  int error = 0;
  const std::shared_ptr<Table> table = FindTable(request.table(), &error);
  if (!table) return error;
  const User user(request.creds());
  return table->Update([&](Schema* schema) {
    if (!MayChange(user, *schema, fs::AccessControlExpression::TableSchemaAceAdmin)) return EACCES;
    const fs::TableAttr& wanted = request.attr();
    // The format of rows can't change once there may be some.
    if ((wanted.has_json() && wanted.json() != schema->attr.json()) ||
        (wanted.has_isondreltable() && wanted.isondreltable() != schema->attr.isondreltable())) {
      return EOPNOTSUPP;
    }
    // Lets a client change the attributes only if they are still those it has read. If it expects
    // policyvn 4 and the table has 5, it gets EAGAIN; numbers that it leaves out aren't compared.
    const fs::S3BucketVnInfo& expected = request.verifys3bucketvninfo();
    const fs::S3BucketVnInfo& current = schema->attr.s3bucketvninfo();
    if ((expected.has_propertiesvn() && expected.propertiesvn() != current.propertiesvn()) ||
        (expected.has_policyvn() && expected.policyvn() != current.policyvn()) ||
        (expected.has_corsvn() && expected.corsvn() != current.corsvn())) {
      return EAGAIN;
    }
    // Merging overwrites only the single fields that the request sets and keeps the others. The
    // access expressions below are replaced as a whole instead.
    schema->attr.MergeFrom(wanted);
    if (request.has_tableaces()) schema->aces = request.tableaces();
    if (request.genuuid()) schema->uuid = RandomBytes(16);
    response->set_vn(schema->version);
    return 0;
  });
}

int TableServer::CreateFamily(const Call&, const fs::ColumnFamilyCreateRequest& request,
                              fs::ColumnFamilyCreateResponse*) {
  int error = 0;
  const std::shared_ptr<Table> table = FindTable(request.table(), &error);
  if (!table) return error;
  fs::ColumnFamilyAttr family = request.cfattr();
  // A request can describe the family in two places. Where both set a single field, schfamily
  // wins, and the name is read only after the merge.
  family.mutable_schfamily()->MergeFrom(request.schfamily());
  const std::string& name = family.schfamily().name();
  if (name.empty()) return EINVAL;
  const User user(request.creds());
  return table->Update([&](Schema* schema) {
    if (!MayChange(user, *schema, fs::AccessControlExpression::SchemaAddRenameFamily))
      return EACCES;
    if (fs::ColumnFamilyAttr* const known = FindFamily(schema, name)) {
      // Document tables have their default family from the start; creating it only sets its
      // options.
      if (!schema->attr.json() || name != kDefaultFamily) return EEXIST;
      // The next assignment replaces the whole entry, so the family's id has to be carried over.
      // Otherwise it would change to the request's, or be lost.
      family.mutable_schfamily()->set_id(known->schfamily().id());
      *known = family;
      return 0;
    }
    // Comes after the search for a known name, so the default family's options can be set even
    // when the table is full.
    if (schema->families.size() == kMostFamilies) return E2BIG;
    AddFamily(family, schema);
    return 0;
  });
}

int TableServer::ModifyFamily(const Call&, const fs::ColumnFamilyModifyRequest& request,
                              fs::ColumnFamilyModifyResponse*) {
  int error = 0;
  const std::shared_ptr<Table> table = FindTable(request.table(), &error);
  if (!table) return error;
  const User user(request.creds());
  return table->Update([&](Schema* schema) {
    if (!MayChange(user, *schema, fs::AccessControlExpression::SchemaAddRenameFamily))
      return EACCES;
    fs::ColumnFamilyAttr* const family = FindFamily(schema, request.cfname());
    if (!family) return ENOENT;
    const std::string& name = request.schfamily().name();
    // An empty name or the old one means no renaming. Otherwise the new name must be free:
    // renaming "a" to "b" fails with EEXIST while there is a "b".
    if (!name.empty() && name != request.cfname() && schema->Find(name)) return EEXIST;
    // Both merges below may bring an id from the request. The family's own is kept here and put
    // back after them.
    const int32_t id = family->schfamily().id();
    // Merging appends to repeated fields: a list of x merged with y would give x and y. Clearing
    // first makes the request's list replace the old one. An empty list in the request leaves the
    // old one alone, so it can't be used to remove the entries.
    if (request.cfattr().aces_size() > 0) family->clear_aces();
    if (request.cfattr().columnattr_size() > 0) family->clear_columnattr();
    family->MergeFrom(request.cfattr());
    // Carries out the renaming. It is merged last, so its name prevails over one in cfattr.
    family->mutable_schfamily()->MergeFrom(request.schfamily());
    family->mutable_schfamily()->set_id(id);
    return 0;
  });
}

int TableServer::DeleteFamily(const Call&, const fs::ColumnFamilyDeleteRequest& request,
                              fs::ColumnFamilyDeleteResponse*) {
  int error = 0;
  const std::shared_ptr<Table> table = FindTable(request.table(), &error);
  if (!table) return error;
  const User user(request.creds());
  return table->Update([&](Schema* schema) {
    if (!MayChange(user, *schema, fs::AccessControlExpression::SchemaRemoveFamily)) return EACCES;
    // The number of erased entries also tells whether the family existed, which saves a search
    // beforehand.
    const size_t gone = std::erase_if(schema->families, [&](const fs::ColumnFamilyAttr& family) {
      return family.schfamily().name() == request.cfname();
    });
    return gone > 0 ? 0 : ENOENT;
  });
}

int TableServer::ListFamilies(const Call&, const fs::ColumnFamilyScanRequest& request,
                              fs::ColumnFamilyScanResponse* response) {
  int error = 0;
  const std::shared_ptr<Table> table = FindTable(request.table(), &error);
  if (!table) return error;
  const std::shared_ptr<const Schema> schema = table->schema();
  response->set_version(schema->version);
  response->set_versionpri(schema->version);
  for (const fs::ColumnFamilyAttr& family : schema->families) {
    fs::ColumnFamilyAttr* const told = response->add_cfattrlist();
    *told = family;
    // Clears the expressions in the answer's copy only; the schema keeps them.
    if (!request.wantaces()) told->clear_aces();
  }
  fs::TabletLookupResponse tablets;
  // Needed even without statistics, because the version of the tablet map comes from Describe. A
  // limit of 0 then keeps the tablets themselves out.
  table->Describe("", request.wantbasicstats() ? SIZE_MAX : 0, &tablets);
  if (request.wantbasicstats()) DescribeStats(tablets, response->mutable_tablebasicstats());
  response->set_tabletmapversion(tablets.version());
  *response->mutable_attr() = schema->attr;
  if (request.wantaces()) *response->mutable_tableaces() = schema->aces;
  response->set_uuid(schema->uuid);
  table->fid.CopyTo(response->mutable_tablefid());
  return 0;
}

int TableServer::RefreshSchema(const Call&, const fs::SchemaRefreshRequest& request,
                               fs::SchemaRefreshResponse*) {
  Target target;  // nothing to refresh: all servers see a change at once
  return Find(request.tablet(), &target);
}

}  // namespace vexa::cluster
