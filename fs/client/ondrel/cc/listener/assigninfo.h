// How the partitions of a topic are shared out in a consumer group.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace vexa::fs {

struct AssignInfo {
  struct Listener {
    std::string clientId;
    std::vector<int32_t> feedIds;
  };

  std::string stream;
  std::string topic;
  std::string groupId;
  int32_t err = 0;  // EIO: the record can't be read, and there are no listeners
  std::vector<Listener> listeners;
};

}  // namespace vexa::fs
