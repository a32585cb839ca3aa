// Memory for file data. It stays with the process when it was given back, and is used again: fresh
// memory costs more than all else that is done for a write.
#pragma once

#include <cstddef>
#include <memory>

namespace vexa::cluster {

// `size` bytes of any content.
std::shared_ptr<char[]> NewBuffer(size_t size);

}  // namespace vexa::cluster
