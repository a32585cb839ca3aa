// Volumes of the object store. They are made and removed by operators' commands, which run on a
// node of the cluster (servers/hoststats.h).
//
// The functions wait, also for a while after a success, until the cluster knows the volume. They
// return 0, an errno, or what became of a command: -1 nobody could run it or it tells nothing, -2
// it was done in part, -3 it failed. `why` gets a text for the caller's user.
#pragma once

#include <string>
#include <string_view>

#include "fs/client/fileclient/cc/fwd.h"

namespace vexa::fs {

namespace clustermetrics {
class ExecuteCommandResponse;
}
namespace zuve {
class AeObjectStoreProperties;
}  // namespace zuve

// A text that a command takes as one word. Others could add options to it.
bool IsCommandWord(std::string_view text);
// The domain of an account is a directory in the paths of its volumes. Others would lead elsewhere.
bool IsDomain(std::string_view text);

struct NewVolume {
  std::string name = {};
  std::string path = {};  // where it is mounted
  int accountId = 0;
  bool isAccountRoot = false;
  bool needsWorm = false;  // write once
  bool isInlineEc = false;
};
// The arguments of the command that makes it. EINVAL for texts that aren't words.
int FillCreateCommandRequest(const NewVolume& volume, const zuve::AeObjectStoreProperties& props,
                             std::string* args);

// Makes and mounts it with these arguments. One of that name will do, too.
int volumeCreate(VexClient& client, const NewVolume& volume, const std::string& args,
                 std::string* why);
int removeVolume(VexClient& client, const std::string& name, std::string* why);

// 0 or -1 to -3, as above.
int getExecCmdStatus(const clustermetrics::ExecuteCommandResponse& reply);

}  // namespace vexa::fs
