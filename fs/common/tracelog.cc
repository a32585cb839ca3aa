/*
 * Writes trace text to a log file that is rotated by size, or to a stream that the caller owns.
 * `out_` is where text goes, while `own_` is set just for a file opened here, which is also closed
 * here. If the file can't be opened, output goes to standard error.
 */
#include "fs/common/tracelog.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <optional>

#include "fs/common/nosigpipe.h"
#include "fs/common/trace.h"

namespace vexa::fs {

int TraceLog::OpenFile(const char* path, uint32_t maxMb) {
  path_ = path;
  // 100 MB make 5 files of 20 MB, and 20480 MB make 10 of 2048 MB. A file gets at least 1 MB, so
  // very small limits are exceeded.
  maxFiles_ = maxMb <= 10240 ? 5 : static_cast<int>(maxMb / 2048);
  maxBytes_ = std::max<int64_t>(maxMb / static_cast<uint32_t>(maxFiles_), 1) << 20;
  return Open() ? 0 : EINVAL;
}

void TraceLog::UseStream(FILE* stream) {
  if (own_) fclose(own_);
  own_ = nullptr;
  out_ = stream;
}

bool TraceLog::Open() {
  const int log = open(path_.c_str(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, 0600);
  own_ = log < 0 ? nullptr : fdopen(log, "a");
  if (!own_) {
    fprintf(stderr, "ERROR(%s) Failed to create log file %s for trace buffer\n", STRERROR(errno),
            path_.c_str());
    out_ = stderr;
    return false;
  }
  out_ = own_;
  const int fd = fileno(own_);
  struct stat st;
  isRegular_ = fstat(fd, &st) == 0 && S_ISREG(st.st_mode);
  // The file is opened for appending, so what it already holds counts towards the limit.
  bytes_ = isRegular_ ? st.st_size : 0;
  // The mode given to open applies only to a new file; this covers an existing one.
  if (isRegular_ && fchmod(fd, 0600) != 0) {
    const int err = errno;
    fprintf(stderr, "Failed to set permissions to file %s, err %s %d\n", path_.c_str(),
            STRERROR(err), err);
  }
  return true;
}

void TraceLog::Write(const char* text, size_t length) {
  const bool toFile = own_ && isRegular_;
  // Checked before writing, so a text is never split between files, and a file may exceed the
  // limit by its last text.
  if (toFile && bytes_ >= maxBytes_) Rotate();
  // Whoever reads the program's standard error may be gone.
  std::optional<NoSigPipe> noSignal;
  if (!toFile) noSignal.emplace();
  fwrite(text, 1, length, out_);
  bytes_ += static_cast<int64_t>(length);
}

void TraceLog::Flush() {
  const NoSigPipe noSignal;
  fflush(out_);
}

void TraceLog::Rotate() {
  const auto old = [this](int i) { return path_ + "." + std::to_string(i); };
  fclose(own_);
  // Starts with the oldest, since each rename replaces its target. With 5 files, ".3" becomes ".4"
  // first, and the former ".4" is gone.
  for (int i = maxFiles_ - 2; i >= 1; --i) rename(old(i).c_str(), old(i + 1).c_str());
  if (rename(path_.c_str(), old(1).c_str()) != 0) {
    fprintf(stderr, "ERROR (%s) Failed to rotate logfile %s to new logfile %s\n", STRERROR(errno),
            path_.c_str(), old(1).c_str());
    if (Open())
      // On failure, goes on in the same file, and tries again when it has grown as much again.
      bytes_ = 0;
    return;
  }
  if (!Open() || !header_) return;
  // Each new file begins with the header, which counts towards its size.
  const std::string line = header_();
  fwrite(line.data(), 1, line.size(), out_);
  bytes_ += static_cast<int64_t>(line.size());
}

}  // namespace vexa::fs
