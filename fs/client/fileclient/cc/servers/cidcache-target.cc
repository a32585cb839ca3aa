/*
 * Holds a replica position for each thread; a ReplicaTarget sets it and its destructor restores
 * the former one.
 */
#include "fs/client/fileclient/cc/servers/cidcache.h"

namespace vexa::fs {

static thread_local int replicaTarget = -1;

ReplicaTarget::ReplicaTarget(int position) : former_(replicaTarget) { replicaTarget = position; }

ReplicaTarget::~ReplicaTarget() { replicaTarget = former_; }

int ReplicaTarget::Current() { return replicaTarget; }

}  // namespace vexa::fs
