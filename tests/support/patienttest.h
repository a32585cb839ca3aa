// For tests in which many threads work at once, while servers stop and answers get lost.
#pragma once

#include "fs/client/fileclient/cc/client.h"
#include "fs/common/clock.h"
#include "fs/rpc/rpcbinding.h"
#include "tests/support/clienttest.h"

namespace vexa::test {

// Time is the test's, and requests never give up. On a secure cluster.
class PatientTest : public ClientTest {
 protected:
  static void SetUpTestSuite() {
    time_ = new fs::clk::TestTime;  // first: waits that began without it don't notice
    SetUpSecure();
    // Lost replies are known by their closed connections, even where this machine is busy.
    fs::RpcBinding::timeoutSeconds_ = 3000;
  }
  static void TearDownTestSuite() {
    ClientTest::TearDownTestSuite();
    delete time_;
  }

  static inline fs::clk::TestTime* time_ = nullptr;
};

}  // namespace vexa::test
