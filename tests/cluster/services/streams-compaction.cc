// Turns log compaction of a stream on or off. The cluster only remembers that: no message is
// removed.
#include <cerrno>

#include "tests/cluster/services/streams.h"
#include "tests/cluster/services/tables-access.h"

namespace vexa::cluster {

int StreamServer::SwitchCompaction(const Call&, const fs::LogCompactionEventRequest& request,
                                   fs::LogCompactionEventResponse*) {
  const User user(request.creds());
  int error = 0;
  std::shared_ptr<Table> table;
  {
    fs::MutexLock lock(tree_.mutex);
    const Node* const node = tree_.Find(request.streamfid(), &error);
    if (!node) return error;
    table = std::dynamic_pointer_cast<Table>(node->content);
  }
  if (!table || !table->schema()->attr.isondreltable()) return EINVAL;
  if (!MayChange(user, *table->schema(), fs::AccessControlExpression::ForcePack)) return EACCES;
  const fs::LogCompactionEventMsgVal& event = request.eventmsgval();
  if (event.has_topicname()) return 0;  // compact this topic now, whatever the stream's setting
  return table->Update([&](Schema* schema) {
    schema->attr.mutable_ondrelattr()->set_compactionconfig(event.compactionconfig());
    return 0;
  });
}

}  // namespace vexa::cluster
