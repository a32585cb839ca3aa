#include "tests/cluster/services/streams.h"

#include <cerrno>
#include <istream>

#include "fs/proto/programs.h"
#include "tests/cluster/control/orders.h"

namespace vexa::cluster {

StreamServer::StreamServer(Store* store) : StoreProgram(store) {
  Changes(fs::InitPIDProc, &StreamServer::InitProducerId, &fs::InitPIDRequest::tabletfid);
}

int StreamServer::InitProducerId(const Call&, const fs::InitPIDRequest& request,
                                 fs::InitPIDResponse* response) {
  constexpr uint32_t kWindow = 5;
  const std::shared_ptr<Tablet> tablet = store_.tablets.Find(request.tabletfid());
  if (!tablet) return ESTALE;
  fs::MutexLock lock(tablet->mutex);
  if (!tablet->Holds("")) return ERANGE;
  response->set_producerid(static_cast<uint64_t>(store_.feeds.NewProducer()));
  response->set_windowsize(kWindow);
  return 0;
}

void StreamServer::AddOrders(Orders* orders) {
  orders->Add("streams6 0|1", "whether servers count the messages of a row in its key (1 at first)",
              [this](std::istream& words, Orders::Lines*) {
                bool isOn = true;
                words >> isOn;
                store_.feeds.isVersion6 = isOn;
                return "";
              });
}

}  // namespace vexa::cluster
