/*
 * Gives a test program a network of its own, with a loopback device and on request a veth pair,
 * whose two ends both stay inside. Where the system refuses, a listener skips the tests.
 */
#include "tests/support/network.h"

#include <gtest/gtest.h>
#include <sched.h>
#include <sys/mount.h>

#include <cstdlib>
#include <string>

namespace vexa::test {
namespace {

class SkipTests : public testing::EmptyTestEventListener {
  void OnTestStart(const testing::TestInfo&) override {
    GTEST_SKIP() << "no right to make a network";
  }
};

}  // namespace

// Making /sys private first keeps the new mount from spreading outside. Only the calling thread
// moves, so call this before others start.
bool EnterPrivateNetwork(const char* device, const char* address) {
  // /sys shows the network in which it was mounted, so it has to be mounted again.
  if (unshare(CLONE_NEWNET | CLONE_NEWNS) != 0 ||
      mount(nullptr, "/sys", nullptr, MS_PRIVATE, nullptr) != 0 ||
      mount("sysfs", "/sys", "sysfs", 0, nullptr) != 0) {
    return false;
  }
  std::string orders = "ip link set lo up";
  if (device) {
    const std::string name = device;
    orders += " && ip link add " + name + " type veth peer name peer && ip addr add " + address +
              "/24 dev " + name + " && ip link set " + name + " up && ip link set peer up";
  }
  return system(orders.c_str()) == 0;
}

bool NeedPrivateNetwork(const char* device, const char* address) {
  const bool entered = EnterPrivateNetwork(device, address);
  // GoogleTest owns the listener from here on and deletes it.
  if (!entered) testing::UnitTest::GetInstance()->listeners().Append(new SkipTests);
  return entered;
}

}  // namespace vexa::test
