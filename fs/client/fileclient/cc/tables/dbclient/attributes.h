// Attributes of a table, as its server stores them. The functions wait and act for the thread's
// user. They return 0 or an error.
#pragma once

#include <cstdint>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/common/fid.h"

namespace vexa::fs {

class ExtendedError;
class GetTableOpenAttrsResponse;
class GetTableSchemaResponse;
class S3BucketVnInfo;
class TableAces;
class TableAttr;
enum SecurityPolicyOperation : int;

// Only the table's kind and size.
int FetchOpenTableAttrs(VexClient& client, const Fid& table, bool wantBasicAttrs,
                        bool wantBasicStats, GetTableOpenAttrsResponse* reply);

// Everything except the column families: see families.h. `wantLcFields`: replicas instead of access
// expressions and upstreams.
int GetTableAttr(VexClient& client, const Fid& table, bool wantUpstreams, bool wantLcFields,
                 GetTableSchemaResponse* reply);

struct TableAttrChange {
  const TableAttr* attr = nullptr;  // null: unchanged; the same goes for the others
  const TableAces* aces = nullptr;
  bool genUuid = false;                          // the table gets a new one
  SecurityPolicyOperation op{};                  // what to do with the policies in `attr`
  const S3BucketVnInfo* verifyVnInfo = nullptr;  // change only if the bucket's versions are these
};
// `vn`: the schema version that contains the change.
int ModifyTableAttr(VexClient& client, const Fid& table, const TableAttrChange& change,
                    uint64_t* vn, ExtendedError* eerror);

}  // namespace vexa::fs
