/*
 * Composes the text that explains a refused request. Without access details it is the error's name
 * and number. Otherwise it tells the action, the user and the column, for which the family's id is
 * looked up in the table's schema.
 */
#include "fs/client/fileclient/cc/tables/dbclient/error_string.h"

#include "fs/client/fileclient/cc/tables/dbclient/table.h"
#include "fs/common/trace.h"
#include "fs/proto/dbserver.pb.h"

namespace vexa::fs {

static const char* ActionName(const AccessResponse& access) {
  switch (access.action()) {
    case AccessResponse::READ:
      return "READ";
    case AccessResponse::WRITE:
      return "WRITE";
    case AccessResponse::APPEND:
      return "APPEND";
  }
  return "";
}

std::string ErrorString(Inode* table, const std::string& user, int err,
                        const AccessResponse* access) {
  if (!access) return std::string(STRERROR(err)) + ' ' + std::to_string(err);
  std::string family;
  if (access->has_family()) {
    SchemaRef schema;
    const TableSchema::Family* found = nullptr;
    const auto id = static_cast<uint32_t>(access->family());
    // If the lookup fails, the name stays empty and the rest of the text is still produced.
    if (Table::Of(*table).schema().GetFamily(id, &schema, &found) == 0) family = found->name;
  }
  // For example "Permission denied(13), action=READ, user=u1, family=cf:q".
  return std::string("Permission denied(13), action=") +
         (access->has_action() ? ActionName(*access) : "") + ", user=" + user +
         ", family=" + family + ':' + access->qualifier();
}

}  // namespace vexa::fs
