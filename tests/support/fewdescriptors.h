#pragma once

#include <gtest/gtest.h>
#include <sys/resource.h>

namespace vexa::test {

// While it lives, this process has at most so many descriptors.
class FewDescriptors {
 public:
  explicit FewDescriptors(rlim_t limit) {
    EXPECT_EQ(0, getrlimit(RLIMIT_NOFILE, &before_));
    const rlimit little = {limit, before_.rlim_max};
    EXPECT_EQ(0, setrlimit(RLIMIT_NOFILE, &little));
  }
  ~FewDescriptors() { EXPECT_EQ(0, setrlimit(RLIMIT_NOFILE, &before_)); }

 private:
  rlimit before_ = {};
};

}  // namespace vexa::test
