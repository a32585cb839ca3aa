// Memory for file data. Released memory stays with the process and is used again: fresh memory
// would cost more than everything else that is done for a write.
#pragma once

#include <cstddef>
#include <memory>

namespace vexa::cluster {

// `size` bytes of any content.
std::shared_ptr<char[]> NewBuffer(size_t size);

}  // namespace vexa::cluster
