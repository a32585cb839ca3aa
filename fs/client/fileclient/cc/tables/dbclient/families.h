// Column families of a table. The functions wait and act for the thread's user. They return 0 or an
// error.
//
// After a change, this client sees the new schema at once; others see it when theirs expires.
#pragma once

#include <string>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/common/fid.h"

namespace vexa::fs {

class ColumnFamilyAttr;
class ColumnFamilyScanResponse;
class ExtendedError;
enum SecurityPolicyOperation : int;

// Uses `name`, even if the attributes have another one. EINVAL when the table already has 64
// families.
int CreateColumnFamily(VexClient& client, const Fid& table, const std::string& name,
                       const ColumnFamilyAttr& family, ExtendedError* eerror);
// The attributes may contain a new name.
int ModifyColumnFamily(VexClient& client, const Fid& table, const std::string& name,
                       const ColumnFamilyAttr& family, SecurityPolicyOperation op,
                       ExtendedError* eerror);
int DeleteColumnFamily(VexClient& client, const Fid& table, const std::string& name);

// The families are always in `cfattrlist`, even if the server is old.
int ListColumnFamily(VexClient& client, const Fid& table, bool wantAces, bool wantBasicStats,
                     ColumnFamilyScanResponse* reply);

}  // namespace vexa::fs
