// Shared libraries that are loaded only when a feature needs them.
#pragma once

#include <string>

namespace vexa::fs::utils {

// Puts a "/" between the two, unless one of them already has it there.
std::string AppendPath(const std::string& parent, const std::string& child);

// A flag for dlopen: the library calls the ones that it was built with, even if the program exports
// functions of the same names. In a program with its own allocator, such a library, and all that it
// brings, can't free what `strdup` returns.
int DeepBind();

// Null, with a line on standard error, when the library can't be loaded.
void* LoadSO(const char* path);
void* LoadSO(const char* folder, const char* file);
// Null, with a line on standard error, when the library doesn't have the function.
void* ResolveFunction(void* handle, const char* name);

}  // namespace vexa::fs::utils
