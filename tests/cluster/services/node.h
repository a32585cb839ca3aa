// Services of a node that clients reach on fixed ports: the one that runs operators' commands (33,
// port 1111) and the monitor of virtual addresses (32, port 9995).
#pragma once

#include "fs/proto/clustermetrics.pb.h"
#include "fs/proto/nfsmon.pb.h"
#include "fs/proto/programs.h"
#include "tests/cluster/wire/program.h"

namespace vexa::cluster {

class NodeCommands : public Program {
 public:
  NodeCommands() { On(fs::ExecuteCommandProc, &NodeCommands::Execute); }

 private:
  int Execute(const Call&, const fs::clustermetrics::ExecuteCommandRequest& request,
              fs::clustermetrics::ExecuteCommandResponse* response) {
    response->add_stdoutlines(request.args());
    return request.has_commandid() ? 0 : EINVAL;
  }
};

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
