// Creates and removes volumes of the object store. This is done by operators' commands, which run
// on a node of the cluster (servers/hoststats.h).
//
// The functions wait, and after a success a little longer, until the cluster knows the volume. They
// return 0, an errno, or the result of a command: -1 when it couldn't be run or didn't say
// anything, -2 when it was done in part, -3 when it failed. `why` gets a text for the caller's
// user.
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

// Whether a command takes the text as a single word. Other texts could add options to it.
bool IsCommandWord(std::string_view text);
// Whether the text can be an account's domain. This is a directory in the paths of the account's
// volumes, and other texts would lead elsewhere.
bool IsDomain(std::string_view text);

struct NewVolume {
  std::string name = {};
  std::string path = {};  // where it is mounted
  int accountId = 0;
  bool isAccountRoot = false;
  bool needsWorm = false;  // write once
  bool isInlineEc = false;
};
// Makes the arguments of the command that creates the volume. EINVAL for texts that aren't words.
int FillCreateCommandRequest(const NewVolume& volume, const zuve::AeObjectStoreProperties& props,
                             std::string* args);

// Creates and mounts the volume with these arguments. An existing one of that name will do, too.
int volumeCreate(VexClient& client, const NewVolume& volume, const std::string& args,
                 std::string* why);
int removeVolume(VexClient& client, const std::string& name, std::string* why);

// 0, or -1 to -3 as above.
int getExecCmdStatus(const clustermetrics::ExecuteCommandResponse& reply);

}  // namespace vexa::fs
