// For tests in which many threads work at once, while servers stop and answers get lost.
#pragma once

#include "fs/client/fileclient/cc/client.h"
#include "fs/common/clock.h"
#include "fs/rpc/rpcbinding.h"
#include "tests/support/clienttest.h"

namespace vexa::test {

// The test controls the time, and requests never give up. On a secure cluster.
class PatientTest : public ClientTest {
 protected:
  static void SetUpTestSuite() {
    time_ = new fs::clk::TestTime;  // comes first, as waits that began earlier wouldn't notice
    SetUpSecure();
    // Lost replies are noticed by their closed connections, even on a busy machine.
    fs::RpcBinding::timeoutSeconds_ = 3000;
  }
  static void TearDownTestSuite() {
    ClientTest::TearDownTestSuite();
    delete time_;
  }

  static inline fs::clk::TestTime* time_ = nullptr;
};

}  // namespace vexa::test
