#pragma once

#include <string>

namespace vexa::test {

// A new directory, which goes when the process ends.
std::string MakeTempDir();
// The same, as the process's VEXA_HOME, with an empty folder for its configuration.
std::string MakeHome();

}  // namespace vexa::test
