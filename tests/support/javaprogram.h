// A Java program in a separate process, which loads the library as users do. The Java machine
// checks what natives do with it, and prints mistakes.
#pragma once

#include <string>
#include <thread>
#include <vector>

namespace vexa::test {

class JavaProgram {
 public:
  // `args`: the class and its arguments. The program gets this process's environment.
  explicit JavaProgram(const std::vector<std::string>& args, bool checkJni = true);
  // Ends a program that still runs.
  ~JavaProgram();
  JavaProgram(const JavaProgram&) = delete;
  JavaProgram& operator=(const JavaProgram&) = delete;

  bool IsRunning();
  // Waits for the end, and returns the output. The status is 0 after a success.
  std::string Wait(int* status);

 private:
  int process_ = -1;
  int status_ = 0;
  std::string output_;
  std::thread reader_;
};

// Replaces all matches in the text by `by`. Not inline, since g++ warns about std::regex in builds
// with sanitizers.
std::string Replace(const std::string& text, const char* pattern, const char* by = "");
// Lines that the library logs between the program's own.
constexpr char kLogLines[] = "\\d{4}-\\d\\d-\\d\\d [^\n]*\n";

// The library that Java programs load.
std::string LibraryPath();

}  // namespace vexa::test
