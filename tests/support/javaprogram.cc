/*
 * Runs a Java machine as a child process whose output and errors share one pipe. A thread drains
 * that pipe into a string, so the child can't block on a full one, and Wait() joins the thread
 * before it hands the string out. The process id turns to -1 once the child is reaped, so that no
 * later call waits for it again or kills another process with a reused number.
 */
#include "tests/support/javaprogram.h"

#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <regex>
#include <utility>

namespace vexa::test {

JavaProgram::JavaProgram(const std::vector<std::string>& args, bool checkJni) {
  std::vector<std::string> words = {VEXA_TEST_JAVA,     "-cp",
                                    VEXA_TEST_CLASSES,  "-Xmx64m",
                                    "-XX:+UseSerialGC", "--enable-native-access=ALL-UNNAMED"};
  if (checkJni) words.push_back("-Xcheck:jni");
  words.insert(words.end(), args.begin(), args.end());
  std::vector<char*> argv;
  // These pointers lead into the words, so no word may be added or changed from here on.
  for (std::string& word : words) argv.push_back(word.data());
  argv.push_back(nullptr);

  int ends[2];
  if (pipe(ends) != 0) abort();
  process_ = fork();
  if (process_ == 0) {
    dup2(ends[1], 1);
    dup2(ends[1], 2);
    close(ends[0]);
    close(ends[1]);
    execv(argv[0], argv.data());
    _exit(127);
  }
  // The thread sees the end of the pipe only when no write end is open, this process's own
  // included.
  close(ends[1]);
  reader_ = std::thread([this, from = ends[0]] {
    char buffer[4096];
    for (ssize_t n; (n = read(from, buffer, sizeof buffer)) > 0;) {
      output_.append(buffer, static_cast<size_t>(n));
    }
    close(from);
  });
}

JavaProgram::~JavaProgram() {
  if (IsRunning()) kill(process_, SIGKILL);
  int status;
  Wait(&status);
}

bool JavaProgram::IsRunning() {
  if (process_ > 0 && waitpid(process_, &status_, WNOHANG) == process_) process_ = -1;
  return process_ > 0;
}

std::string JavaProgram::Wait(int* status) {
  if (reader_.joinable()) reader_.join();
  if (process_ > 0) waitpid(std::exchange(process_, -1), &status_, 0);
  *status = status_;
  return output_;
}

std::string Replace(const std::string& text, const char* pattern, const char* by) {
  return std::regex_replace(text, std::regex(pattern), by);
}

std::string LibraryPath() {
  const auto folder = std::filesystem::read_symlink("/proc/self/exe").parent_path();
  return folder.parent_path() / "fs/libVexaClient.so";
}

}  // namespace vexa::test
