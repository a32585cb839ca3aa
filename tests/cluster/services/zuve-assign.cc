// Containers for new files.
#include <cerrno>

#include "tests/cluster/services/zuve.h"

namespace vexa::cluster {

// Offers the volume's containers in their order and leaves the choice to the client. An unknown
// volume gives ENOENT before anything is put into the response.
int Zuve::AssignContainers(const Call&, const fs::zuve::ContainerAssignRequest& request,
                           fs::zuve::ContainerAssignResponse* response) {
  const std::optional<Volume> volume = places_->FindVolume(request.volumeid());
  if (!volume) return ENOENT;
  for (const uint32_t container : volume->containers) {
    DescribeContainer(*places_, container, response->add_containers());
  }
  response->set_containerbuffersizemb(1024);
  response->set_expireaftersecs(600);
  return 0;
}

}  // namespace vexa::cluster
