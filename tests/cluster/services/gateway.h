// The tiering gateway's program (38): jobs that move a file's data to the tier and back, and reads
// of the data there.
#pragma once

#include <map>
#include <set>
#include <string>
#include <tuple>

#include "fs/common/fid.h"
#include "fs/common/mutex.h"
#include "fs/proto/sorngateway.pb.h"
#include "tests/cluster/wire/program.h"

namespace vexa::cluster {

class Gateway : public Program {
 public:
  Gateway();

  void AddOrders(Orders* orders) override;

 private:
  using Piece = std::tuple<uint64_t, uint64_t, uint32_t>;

  int TransferFile(const Call&, const fs::sorngateway::FileTransferRequest&,
                   fs::sorngateway::FileTransferResponse*) VEXA_EXCLUDES(mutex_);
  int ReadData(const Call&, const fs::sorngateway::VcdDataReadRequest&,
               fs::sorngateway::VcdDataReadResponse*, Reply*) VEXA_EXCLUDES(mutex_);
  int IsPresent(const Call&, const fs::sorngateway::IsVcdPresentRequest&,
                fs::sorngateway::IsVcdPresentResponse*) VEXA_EXCLUDES(mutex_);

  fs::Mutex mutex_;
  std::set<fs::Fid> offloaded_ VEXA_GUARDED_BY(mutex_);
  uint64_t lastJob_ VEXA_GUARDED_BY(mutex_) = 0;
  std::map<Piece, std::string> pieces_ VEXA_GUARDED_BY(mutex_);
};

}  // namespace vexa::cluster
