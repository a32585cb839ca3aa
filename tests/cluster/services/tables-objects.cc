// Rows of the object store: each is a version of an object, and its put says what to do with it.
#include <cstdio>

#include "tests/cluster/services/tables.h"

namespace vexa::cluster {

// A put of tags replaces only those that its client knew.
int TableServer::CheckTags(const fs::CompressedRow& row, std::string_view key, const Schema& schema,
                           Tablet* tablet) {
  const fs::MSIRowInfo& info = row.msirowinfo();
  if (!info.has_chkqual()) return 0;
  std::string current;
  const auto place = tablet->rows.find(key);
  if (place != tablet->rows.end()) {
    if (const int error = place->second.Settle(schema)) return error;
    for (const auto& [family, cells] : place->second.cells()) {
      const auto column = cells.columns().find(info.chkqual());
      if (column != cells.columns().end() && !column->second.empty()) {
        current = column->second.front().value.bytes;
      }
    }
  }
  return current == info.chkvalue() ? 0 : fs::MSIErrRetryTagUpdate;
}

int TableServer::NameVersion(const fs::CompressedRow& row, Piece* bytes,
                             fs::MSIPutResponse* response) {
  if (!(row.msirowinfo().actions() & fs::MPTGenerateVersionId)) return 0;
  const std::string room = "#W" + std::string(10, '\0');
  const std::string_view key = bytes->bytes.substr(0, row.compressedkeylength());
  if (!key.ends_with(room)) return fs::MSIErrInvalidVersionId;
  char id[11];
  snprintf(id, sizeof id, "%010u", ++lastVersion_);
  std::string named(bytes->bytes);
  named.replace(key.size() - 10, 10, id);
  *bytes = Piece::Of(std::move(named));
  response->set_versionid(id);
  return 0;
}

}  // namespace vexa::cluster
