/*
 * Turns the five roles of a stream into access expressions and appends them to the attributes with
 * which its table and families are made. RolesOf comes first and settles each role's expression,
 * with the creator where the descriptor is silent. AddCfAces then joins roles with MergeAces,
 * differently for each family, while AddTableAces gives the table's rights to the admin role. Both
 * only append, so the caller has to pass a fresh message.
 */
#include "fs/client/ondrel/cc/admin/streamaces.h"

#include <algorithm>

#include "fs/common/tracepoint.h"
#include "fs/proto/dbserver.pb.h"
#include "fs/proto/ondrel.pb.h"

namespace vexa::fs {
namespace {

using Ace = AccessControlExpression;

constexpr char kEverybody[] = "p";

// The lengths count too: this form of std::equal is false when one string is only the start of the
// other.
bool EqualButForCase(const std::string& a, const std::string& b) {
  const auto lower = [](char c) {  // whatever the locale
    return c >= 'A' && c <= 'Z' ? static_cast<char>(c - 'A' + 'a') : c;
  };
  return std::equal(a.begin(), a.end(), b.begin(), b.end(),
                    [&](char x, char y) { return lower(x) == lower(y); });
}

void Add(Ace::DBAccessType type, const std::string& expression,
         google::protobuf::RepeatedPtrField<Ace>* aces) {
  Ace& ace = *aces->Add();
  ace.set_accesstype(type);
  ace.set_booleanexpression(expression);
}

}  // namespace

StreamRoles RolesOf(const OndrelStreamDescriptor& d, uint32_t creatorUid) {
  // For user 5 this is "u:5", and a descriptor without any roles gives all five to that user.
  const std::string creator = "u:" + std::to_string(creatorUid);
  return {.produce = d.has_produceperms() ? d.produceperms() : creator,
          .consume = d.has_consumeperms() ? d.consumeperms() : creator,
          .topic = d.has_topicperms() ? d.topicperms() : creator,
          .copy = d.has_copyperms() ? d.copyperms() : creator,
          .admin = d.has_adminperms() ? d.adminperms() : creator};
}

// "u:5" and "u:7" give "u:5 u:7 |", and "u:5" with "p" gives "p". An empty side adds nobody, so
// the other is returned as it is. Whole expressions are compared, not their parts: "u:5 u:7 |"
// with "u:5" still grows to "u:5 u:7 | u:5 |".
std::string MergeAces(const std::string& a, const std::string& b) {
  if (a.empty()) return b;
  if (b.empty() || EqualButForCase(a, b)) return a;
  if (a == kEverybody || b == kEverybody) return kEverybody;
  return a + " " + b + " |";  // the operator follows its operands
}

void AddCfAces(std::string_view family, const StreamRoles& roles, ColumnFamilyAttr* attr) {
  const auto& names = OndrelInternalDefaults::default_instance();
  const std::string& copy = roles.copy;
  // When all roles are the same "u:5", each merge returns it unchanged, so the result is "u:5" as
  // well.
  const std::string all =
      MergeAces(roles.produce,
                MergeAces(roles.consume, MergeAces(roles.topic, MergeAces(copy, roles.admin))));
  // These hold for a family that isn't named below. The cursors family keeps the first two and
  // changes only who may traverse it.
  std::string read = all, write = MergeAces(roles.consume, copy), traverse = copy;
  if (family == names.cfmessages()) {
    read = MergeAces(roles.consume, copy);
    write = MergeAces(roles.produce, copy);
    traverse = roles.produce;
  } else if (family == names.cftopicmeta()) {
    write = MergeAces(roles.topic, copy);
    traverse = roles.topic;
  } else if (family == names.cfcursors()) {
    traverse = roles.consume;
  }

  const std::string name(family);
  const auto trace = [&](const char* kind, const std::string& expression) {
    TRACE(Ondrel, DEBUG, "AddCfAces: cfname = %s, %s = %s", name.c_str(), kind, expression.c_str());
  };
  trace("readperms", read);
  trace("writeperms", write);
  trace("traverseperms", traverse);
  trace("compressionperms", roles.admin);

  auto* const aces = attr->mutable_aces();
  Add(Ace::FamilySetCompressions, roles.admin, aces);
  Add(Ace::FamilyPinCFInMemory, roles.admin, aces);
  Add(Ace::FamilyWriteData, write, aces);
  Add(Ace::FamilyReadData, read, aces);
  // Follows the right to write, so whoever may write data may also write it encrypted.
  Add(Ace::FamilyEncryptData, write, aces);
  Add(Ace::FamilyTraverseData, traverse, aces);
}

void AddTableAces(const StreamRoles& roles, TableAces* aces) {
  TRACE(Ondrel, DEBUG, "AddTableAces: adminperms = %s", roles.admin.c_str());
  // Goes by the bounds of the enum, so a type added between them goes to the admin role with no
  // change here.
  for (int type = Ace::TableSchemaAccessTypeStart; type <= Ace::TableSchemaAccessTypeEnd; ++type) {
    Add(static_cast<Ace::DBAccessType>(type), roles.admin, aces->mutable_aces());
  }
}

}  // namespace vexa::fs
