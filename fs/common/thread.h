// The library's own threads.
#pragma once

#include <functional>

namespace vexa::fs {

// Starts a detached thread that runs `body`. Asynchronous signals are blocked in it, so that the
// host program's handlers run on the host's threads; not those of garbage collectors. The system
// cuts names after 15 characters. Returns 0 or an errno value.
[[nodiscard]] int StartThread(const char* name, std::function<void()> body);

}  // namespace vexa::fs
