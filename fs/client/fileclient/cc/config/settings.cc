/*
 * Holds the process-wide state; constant initialisation makes the counter pointer usable before
 * any constructor runs.
 */
#include "fs/client/fileclient/cc/config/settings.h"

#include "fs/common/stats.h"

namespace vexa::fs {

ClientSettings g_clientSettings;
std::atomic<bool> g_isZelk{false};

static constinit ClientStats ownStats{};
std::atomic<ClientStats*> clientStats{&ownStats};
int g_clientShmid = -1;

}  // namespace vexa::fs
