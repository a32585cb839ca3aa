// Where trace lines go: a log file that is rotated, or a stream of the host program's.
#pragma once

#include <cstdint>
#include <cstdio>
#include <functional>
#include <string>

namespace vexa::fs {

// Not locked: it belongs to a trace buffer and is used under that buffer's lock.
//
// A full file P becomes P.1, what was P.1 becomes P.2 and so on, and the oldest is dropped. All
// files can be read by their owner only. When a log file cannot be opened again, lines go to
// standard error.
class TraceLog {
 public:
  // At most `maxMb` in all files together. Returns 0, or EINVAL when the file cannot be created.
  int OpenFile(const char* path, uint32_t maxMb);

  // From now on lines go to this stream. It stays the caller's, who also decides how it is
  // buffered.
  void UseStream(FILE* stream);

  // Called when a new file starts, for the first line in it.
  void SetHeader(std::function<std::string()> header) { header_ = std::move(header); }

  void Write(const char* text, size_t length);
  void Flush();
  FILE* stream() const { return out_; }
  bool IsFile() const { return own_ != nullptr; }

 private:
  bool Open();
  void Rotate();

  FILE* out_ = stderr;
  FILE* own_ = nullptr;  // the log file, to be closed; null when out_ is the host program's
  std::string path_;
  bool isRegular_ = false;  // devices such as /dev/null aren't rotated
  int64_t bytes_ = 0;       // in the file
  int64_t maxBytes_ = 0;
  int maxFiles_ = 0;
  std::function<std::string()> header_;
};

}  // namespace vexa::fs
