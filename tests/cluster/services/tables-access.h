// What the access expressions of tables and their families allow. Without an expression everybody
// is allowed, and root always is.
#pragma once

#include "fs/proto/dbserver.pb.h"
#include "tests/cluster/store/table.h"
#include "tests/cluster/store/user.h"

namespace vexa::cluster {

// Whether the user may change the table itself.
bool MayChange(const User& user, const Schema& schema, fs::AccessControlExpression::DBAccessType);
// Checks the families that a reader names, or all of them.
bool MayRead(const User& user, const Schema& schema, const fs::RowConstraint& wanted);
bool MayWrite(const User& user, const Schema& schema, const fs::CompressedRow& row);

}  // namespace vexa::cluster
