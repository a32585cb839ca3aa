// Puts and deletes of rows.
#include <cerrno>

#include "fs/proto/programs.h"
#include "tests/cluster/services/tables.h"
#include "tests/cluster/store/blocks.h"
#include "tests/cluster/wire/seal.h"

namespace vexa::cluster {

// Without a key the data passes as it came, unless this call has to be sealed. Opened data gets a
// piece of its own, which the rows then share.
int TableServer::Unseal(const Call& call, const Target& target, const fs::Key* key, Piece* data) {
  *data = call.data;
  if (!key) return WantsSealing(call, *target.table) ? EILSEQ : 0;
  std::string plain;
  if (!Open(key->key(), call.data.bytes, &plain)) return EIO;
  *data = Piece::Of(std::move(plain));
  return 0;
}

// The lengths have to add up exactly, because Write later cuts the bytes by them without checking.
// A key of 3 bytes with families of 4 and 5 needs 12 bytes. The checksum covers the key as the
// client sent it.
int TableServer::Check(const User& user, const fs::CompressedRow& row, std::string_view bytes,
                       const Schema& schema) {
  if (BlockSum(bytes, 0) != row.crc()) return EINVAL;
  uint64_t length = row.compressedkeylength();
  for (const fs::FamilyValueIndex& family : row.families()) {
    if (!schema.Find(family.id())) return EINVAL;
    length += family.length();
  }
  if (length != bytes.size() || row.compressedkeylength() == 0) return EINVAL;
  return MayWrite(user, schema, row) ? 0 : EACCES;
}

// `bytes`: the row's bytes, with the key from the client.
static void Write(const fs::CompressedRow& row, const Piece& bytes, const Stamp& stamp,
                  const Schema& schema, Tablet* tablet, Row* stored) VEXA_REQUIRES(tablet->mutex) {
  size_t at = row.compressedkeylength();
  for (const fs::FamilyValueIndex& family : row.families()) {
    // Each value is a slice that shares the owner of the request's bytes. With a key of 3 bytes
    // and families of 4 and 5, the slices begin at 3 and 7.
    stored->Write(family.id(), {bytes.owner, bytes.bytes.substr(at, family.length())}, stamp,
                  schema);
    at += family.length();
  }
  tablet->bytes += bytes.bytes.size();
}

// Deletes first and writes after, so a row that asks for both ends up with just the new values
// where the delete applies. The change is queued for replicas under the same stamp that the write
// uses.
void TableServer::Apply(const fs::CompressedRow& row, const Piece& bytes, const Schema& schema,
                        Tablet* tablet) {
  const std::string_view key = bytes.bytes.substr(0, row.compressedkeylength());
  Stamp stamp = tablet->Now();
  if (schema.attr.json() && row.has_timestamp()) stamp = {row.timestamp(), row.msuniq()};
  const auto table = schema.replicas.empty() ? nullptr : tablet->table.lock();
  if (table) table->changes.Add(row, bytes.bytes, stamp, schema);
  auto place = tablet->rows.find(key);
  if (row.isdelete() && place != tablet->rows.end()) {
    place->second.Delete(row.has_timestamp() ? row.timestamp() : kLatest, schema);
    // A row with nothing left is erased, and the iterator is reset so that a following write
    // creates the row anew.
    if (place->second.empty()) {
      tablet->rows.erase(place);
      place = tablet->rows.end();
    }
  }
  // A plain delete ends here; going on would create an empty row for a key that isn't stored.
  if (row.families().empty()) return;
  if (place == tablet->rows.end()) place = tablet->rows.emplace(key, Row()).first;
  Write(row, bytes, stamp, schema, tablet, &place->second);
}

// The feeds decide what the row is. A negative number means that it is no message, and it is
// applied like a row of any table. A message gets its number and time in the reply.
int TableServer::ApplyToStream(const fs::CompressedRow& row, const Piece& bytes,
                               const Target& target, Tablet* tablet, fs::PutResponse* response) {
  const std::string_view key = bytes.bytes.substr(0, row.compressedkeylength());
  const std::string_view value = bytes.bytes.substr(key.size());
  Feeds::Place place;
  if (const int status = store_.feeds.Take(target.table->fid, key, value, &place)) return status;
  if (place.seq < 0) {
    Apply(row, bytes, *target.schema, tablet);
    return 0;
  }
  Stamp stamp = tablet->Now();
  if (row.has_timestamp()) stamp = {row.timestamp(), row.msuniq()};
  // Put has just appended -1 for this row, so the last entry is the one to fill in. Rows that are
  // no messages keep the -1.
  const int last = response->ondrelseqnum_size() - 1;
  response->set_ondrelseqnum(last, place.seq);
  response->set_ondreltimestamp(last, stamp.time);
  // The row is stored under the key from the feeds, not the client's. With an empty key the
  // message has a number but nothing is stored.
  if (!place.key.empty()) {
    Write(row, bytes, stamp, *target.schema, tablet, &tablet->rows[place.key]);
  }
  return 0;
}

// Works in three passes. The first, without the lock, cuts the data into rows and gives each a
// status. The second, under the lock, can still refuse the whole request, so it must end before
// anything is written. The third writes the rows that have no error yet.
int TableServer::Put(const Call& call, const fs::PutRequest& request, fs::PutResponse* response) {
  Target target;
  if (const int error = Begin(request, response, &target)) return error;
  Piece data;
  const fs::Key* const key = request.has_putkey() ? &request.putkey() : nullptr;
  if (const int error = Unseal(call, target, key, &data)) return error;

  // First the checks that need no lock.
  const User user(request.creds());
  size_t at = 0;
  for (const fs::CompressedRow& row : request.compressedrows()) {
    // The offset never exceeds the size, so the subtraction can't wrap, as a sum with a huge
    // length could. With 10 bytes and an offset of 6, a length of 5 is refused because only 4 are
    // left.
    if (row.payloadlength() > data.bytes.size() - at) return EINVAL;
    const std::string_view bytes = data.bytes.substr(at, row.payloadlength());
    const int status = statuses_.Next();
    response->add_row_status(status != 0 ? status : Check(user, row, bytes, *target.schema));
    at += row.payloadlength();
  }
  if (at != data.bytes.size()) return EINVAL;

  const bool isStream = target.schema->attr.isondreltable();
  const std::string_view firstKey =
      request.compressedrows().empty()
          ? std::string_view()
          : data.bytes.substr(0, request.compressedrows(0).compressedkeylength());
  // The key of the first row decides for the whole request.
  const bool isLate = isStream && IsOfFormerTopic(*target.table, firstKey);
  if (isLate) response->set_topicmetaold(true);
  if (isStream) response->set_dbstreamsv6supportenabled(store_.feeds.isVersion6);

  Tablet& tablet = *target.tablet;
  fs::MutexLock lock(tablet.mutex);
  // The tablet may have gone since Begin found it, so this is tested again under the lock.
  if (tablet.gone) return ESTALE;
  bool hasObjects = false;
  at = 0;
  for (const fs::CompressedRow& row : request.compressedrows()) {
    const std::string_view key = data.bytes.substr(at, row.compressedkeylength());
    // If one object is refused, all rows of the request are.
    if (const int error = CheckTags(row, key, *target.schema, &tablet)) return error;
    hasObjects |= row.has_msirowinfo();
    at += row.payloadlength();
  }
  // Rows of objects have to come through the program of the object store, and a request there has
  // to contain some.
  if (hasObjects != (call.program == fs::MSIServerProgramId)) return EINVAL;
  at = 0;
  for (int i = 0; i < request.compressedrows_size(); ++i) {
    const fs::CompressedRow& row = request.compressedrows(i);
    fs::MSIPutResponse* const told = hasObjects ? response->add_msiresponses() : nullptr;
    Piece piece = {data.owner, data.bytes.substr(at, row.payloadlength())};
    // The offset and the entries of the reply advance before a failed row is skipped. Otherwise
    // the rows after it would get the wrong bytes, and the entries would no longer match the rows
    // by index.
    at += row.payloadlength();
    if (isStream) {
      response->add_ondrelseqnum(-1);
      response->add_ondreltimestamp(-1);
    }
    if (response->row_status(i) != 0) continue;
    if (!tablet.Holds(piece.bytes.substr(0, row.compressedkeylength()))) {
      response->set_row_status(i, ERANGE);
    } else if (isLate) {
      response->set_row_status(i, ENOENT);
    } else if (isStream) {
      response->set_row_status(i, ApplyToStream(row, piece, target, &tablet, response));
    } else if (const int error = NameVersion(row, &piece, told)) {
      response->set_row_status(i, error);
    } else {
      Apply(row, piece, *target.schema, &tablet);
    }
  }
  response->set_putts(static_cast<uint64_t>(tablet.Now().time));
  return 0;
}

}  // namespace vexa::cluster
