// The pages of file data that Java passes to a read or a write.
#pragma once

#include <jni.h>
#include <sys/uio.h>

#include <cstdint>

#include "fs/client/fileclient/cc/data/pagepool.h"

namespace vexa::fs {

// Walks them in runs that one request can take: bytes that follow each other in the file, with one
// piece for each page that they touch. The pieces are Java's own memory. For one native call.
class PageRuns {
 public:
  static constexpr int kMaxPages = 64;

  // At most `maxPages` in a run.
  PageRuns(JNIEnv* env, jobjectArray pages, int maxPages);

  // Moves on to the next run. False at the end of the array, at a null page, and with an err().
  bool Next();
  uint64_t start() const { return start_; }
  uint32_t length() const { return length_; }
  const iovec* iov() const { return iov_; }
  int numIov() const { return numIov_; }

  // EINVAL for a null array, and for a page without a direct buffer, or whose valid bytes lie
  // outside of it.
  int err() const { return err_; }
  bool empty() const { return numPages_ == 0 || (index_ == 0 && atNull()); }
  // Whether a null page has ended the walk or comes next.
  bool atNull() const { return atNull_; }

 private:
  struct Piece {
    uint64_t start = 0;
    iovec iov = {};  // without a length: there is no more
  };
  // The next page that has valid bytes.
  void Advance();
  int Read(jobject page, Piece* piece);

  JNIEnv* const env_;
  const jobjectArray pages_;
  const int maxPages_;
  const jsize numPages_;
  jsize index_ = 0;
  Piece next_;
  int err_ = 0;
  bool atNull_ = false;

  uint64_t start_ = 0;
  uint32_t length_ = 0;
  int numIov_ = 0;
  iovec iov_[kMaxPages];
};

}  // namespace vexa::fs
