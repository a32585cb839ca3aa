/*
 * Gathers amounts as counter cells, encodes columns and amounts into separate lists, and turns the
 * reply into a result. The lists match only by position: both encoders walk `rc` in the same
 * order, so it must not be sorted or extended between the two calls. The reply's cells are matched
 * to the columns in that order too.
 */
#include "fs/client/fileclient/cc/tables/objects/vexa_c_inc.h"

#include <cerrno>

#include "fs/proto/dbserver.pb.h"

namespace vexa::fs {

void VexaCIncrement::addAmount(const StringRef& family, const StringRef& qualifier,
                               int64_t amount) {
  VexaCKeyValue& kv = rc.FindOrAddFamily(family).kvs.emplace_back();
  kv.qualifier = qualifier;
  kv.longValue = amount;
  kv.longValueSet = true;
}

void VexaCIncrement::encodeRowConstraintMsg(RowConstraint* message, bool isJson, bool isOndrel) {
  rc.encodeRowConstraintMsg(message, isJson, isOndrel);
  message->set_readallcfs(false);
}

void VexaCIncrement::encodeIncDeltas(IncrementRequest* request) {
  for (const VexaCColumnFamily& family : rc.columnFamilies) {
    for (const VexaCKeyValue& kv : family.kvs) request->add_amount(kv.longValue);
  }
}

int VexaCIncrement::processResponse(const IncrementResponse& response) {
  result = std::make_unique<VexaCResult>(rowKey, 0);
  return result->extractResult(rc, response);
}

void VexaCUpdateAndGet::setConditionSuccess(bool held) { condStatus = held ? 0 : EINVAL; }

void VexaCUpdateAndGet::processResponse(const UpdateAndGetResponse& response) {
  // If there are several rows, the last one's statuses stay; without rows, both keep their earlier
  // values.
  for (const UpdateAndGetResponse::Row& row : response.rows()) {
    condStatus = row.condition_status();
    updateStatus = row.update_status();
  }
}

}  // namespace vexa::fs
