// Who may do what with a stream. Its table and column families have access expressions for the
// servers' operations; who creates the stream says it for five roles.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace vexa::fs {

class ColumnFamilyAttr;
class OndrelStreamDescriptor;
class TableAces;

// An access expression for each role.
struct StreamRoles {
  std::string produce, consume, topic, copy, admin;
};
// A role that the descriptor leaves out is the creator's; one that is empty, nobody's.
StreamRoles RolesOf(const OndrelStreamDescriptor& descriptor, uint32_t creatorUid);

// Whom one of the two expressions lets in.
std::string MergeAces(const std::string& a, const std::string& b);

// Appends the expressions of the column family with this name.
void AddCfAces(std::string_view family, const StreamRoles& roles, ColumnFamilyAttr* attr);
void AddTableAces(const StreamRoles& roles, TableAces* aces);

}  // namespace vexa::fs
