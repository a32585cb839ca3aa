// Who may do what with a stream. Its creator grants rights to five roles; from these come the
// access expressions of the stream's table and column families.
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
// A role that the descriptor leaves out is for the creator alone; an empty one is for nobody.
StreamRoles RolesOf(const OndrelStreamDescriptor& descriptor, uint32_t creatorUid);

// An expression that lets in the users of both.
std::string MergeAces(const std::string& a, const std::string& b);

// Appends the expressions of the column family with this name.
void AddCfAces(std::string_view family, const StreamRoles& roles, ColumnFamilyAttr* attr);
void AddTableAces(const StreamRoles& roles, TableAces* aces);

}  // namespace vexa::fs
