// The C API's increments, and the outcome of conditional updates.
#pragma once

#include "fs/client/fileclient/cc/tables/objects/vexa_c_put.h"

namespace vexa::fs {

class VexaCIncrement final : public VexaCMutation, public ApiCommonIncrement {
 public:
  explicit VexaCIncrement(const StringRef& key) : VexaCMutation(key) {}

  void addAmount(const StringRef& family, const StringRef& qualifier, int64_t amount);

  StringRef getKey() override { return rowKey; }
  void encodeRowConstraintMsg(RowConstraint* message, bool isJson, bool isOndrel) override;
  void encodeIncDeltas(IncrementRequest* request) override;
  // `result` has the new values of all columns, even if some have failed.
  int processResponse(const IncrementResponse& response) override;
};

struct VexaCUpdateAndGet final : public ApiCommonUpdateAndGet {
  void setStatus(int err) override { updateStatus = err; }
  void setConditionSuccess(bool held) override;
  void processResponse(const UpdateAndGetResponse& response) override;

  int updateStatus = 0;
  int condStatus = 0;  // 0: the condition held
};

}  // namespace vexa::fs
