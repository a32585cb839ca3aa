// The program for streams (37), whose rows the table servers keep. Both file servers share this
// object.
#pragma once

#include "fs/proto/ondrel.pb.h"
#include "tests/cluster/services/storeprogram.h"

namespace vexa::cluster {

class StreamServer : public StoreProgram {
 public:
  explicit StreamServer(Store* store);

  void AddOrders(Orders* orders) override;

 private:
  int InitProducerId(const Call&, const fs::InitPIDRequest&, fs::InitPIDResponse*);
};

}  // namespace vexa::cluster
