#pragma once

#include <string>

namespace vexa::test {

// Creates a directory that is removed when the process ends.
std::string MakeTempDir();
// The same, and makes it the process's VEXA_HOME, with an empty folder for the configuration.
std::string MakeHome();

// The content of a file; empty when it can't be read.
std::string ReadFile(const std::string& path);

}  // namespace vexa::test
