// The monitor of virtual addresses: a service of a node on a fixed port (32, port 9995).
#pragma once

#include "fs/proto/nfsmon.pb.h"
#include "fs/proto/programs.h"
#include "tests/cluster/wire/program.h"

namespace vexa::cluster {

class AddressMonitor : public Program {
 public:
  AddressMonitor() { On(fs::VirtualIPMonitorProc, &AddressMonitor::Take); }

 private:
  int Take(const Call&, const fs::nfsmon::VirtualIPMonitorRequest&,
           fs::nfsmon::VirtualIPMonitorResponse*) {
    return 0;
  }
};

}  // namespace vexa::cluster
