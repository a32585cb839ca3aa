// Steps that wait for their time.
#pragma once

#include <cstdint>
#include <functional>

namespace vexa::fs {

// Runs it after so many milliseconds, on a thread that may wait, as nobody in particular.
void RunLater(int64_t ms, std::function<void()> step);

}  // namespace vexa::fs
