// A Java program in a process of its own, which loads the library as users do. The machine checks
// what natives do with it, and says so in the output.
#pragma once

#include <string>
#include <thread>
#include <vector>

namespace vexa::test {

class JavaProgram {
 public:
  // `args`: the class, and its arguments. With this process's environment.
  explicit JavaProgram(const std::vector<std::string>& args, bool checkJni = true);
  // Ends a program that still runs.
  ~JavaProgram();
  JavaProgram(const JavaProgram&) = delete;
  JavaProgram& operator=(const JavaProgram&) = delete;

  bool IsRunning();
  // Waits for the end. What it printed; the status is 0 after a success.
  std::string Wait(int* status);

 private:
  int process_ = -1;
  int status_ = 0;
  std::string output_;
  std::thread reader_;
};

// The text with `by` in place of all that matches. Here, since g++ warns of std::regex when there
// is a sanitizer.
std::string Replace(const std::string& text, const char* pattern, const char* by = "");
// What the library logs between a program's own lines.
constexpr char kLogLines[] = "\\d{4}-\\d\\d-\\d\\d [^\n]*\n";

// The library that Java programs load.
std::string LibraryPath();

}  // namespace vexa::test
