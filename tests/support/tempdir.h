#pragma once

#include <string>

namespace vexa::test {

// A new directory, which goes when the process ends.
std::string MakeTempDir();
// The same, as the process's VEXA_HOME, with an empty folder for its configuration.
std::string MakeHome();

// The content of a file; empty when it can't be read.
std::string ReadFile(const std::string& path);

}  // namespace vexa::test
