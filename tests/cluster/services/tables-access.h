// What the access expressions of tables and their families let users do. Where there is none, all
// may; root always may.
#pragma once

#include "fs/proto/dbserver.pb.h"
#include "tests/cluster/store/table.h"
#include "tests/cluster/store/user.h"

namespace vexa::cluster {

// The table itself.
bool MayChange(const User& user, const Schema& schema, fs::AccessControlExpression::DBAccessType);
// The families that a reader names, or all.
bool MayRead(const User& user, const Schema& schema, const fs::RowConstraint& wanted);
bool MayWrite(const User& user, const Schema& schema, const fs::CompressedRow& row);

}  // namespace vexa::cluster
