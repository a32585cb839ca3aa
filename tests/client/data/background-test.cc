// What a client does besides requests: periodic threads, the helper for referrals, virtual
// interfaces, threads in the Java virtual machine.

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <ifaddrs.h>
#include <sys/stat.h>

#include <atomic>
#include <filesystem>
#include <fstream>
#include <thread>

#include "fs/client/fileclient/cc/async/java_vm.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/client_threads.h"
#include "fs/client/fileclient/cc/node/referrals.h"
#include "fs/client/fileclient/cc/node/vip_interfaces.h"
#include "fs/common/clock.h"
#include "fs/proto/common.pb.h"
#include "tests/support/eventually.h"
#include "tests/support/jvm.h"
#include "tests/support/tempdir.h"

namespace vexa::fs {
namespace {

TEST(ClientThreads, PassesUntilTheClientCloses) {
  clk::TestTime time;
  std::atomic<int> passes = 0, others = 0;
  {
    VexClient client({.clusterName = "c"});
    client.threads().StartPeriodic("a", 600, [&] { ++passes; });
    // The name is taken, so this function must never run, though its interval is shorter.
    client.threads().StartPeriodic("a", 1, [&] { ++others; });  // runs already
    for (int n = 1; n < 5; ++n) {
      ASSERT_TRUE(test::Eventually([&] {
        // Time moves in each attempt, not once, since the thread may begin to wait only after an
        // earlier step.
        time.Advance(10'000);
        return passes >= n;
      }));
    }
  }  // doesn't wait for the next pass
  EXPECT_EQ(others, 0);
}

TEST(Referrals, HelperLearnsTheFirstSixteen) {
  const std::string home = test::MakeHome(), helper = home + "/server/getexportsinfo";
  std::filesystem::create_directory(home + "/server");
  // The helper writes down how many arguments it got and the first three. It moves the finished
  // file into place, so the test can't read half of it.
  std::ofstream(helper) << "#!/bin/sh\nprintf '%s\\n' \"$#\" \"$1\" \"$2\" \"$3\" > " << home
                        << "/new && mv " << home << "/new " << home << "/out\n";
  chmod(helper.c_str(), 0755);

  // The shell's special characters in the second name must reach the helper as plain text within
  // one argument.
  std::vector<Referral> referrals = {
      {"a", "10.0.0.1,10.0.0.2"}, {"b; rm x", "10.0.0.3"}, {"c", "10.0.0.4"}};
  // Set before the monitor starts, which takes its list from here.
  SetReferrals(std::make_unique<ReferralSet>(referrals));
  {
    VexClient client({.clusterName = "c"});
    StartReferralMonitor(client, "/tmp/extnfs1");
    ASSERT_TRUE(test::Eventually([&] { return std::filesystem::exists(home + "/out"); }));
  }
  std::ifstream out(home + "/out");
  std::string line, text;
  while (std::getline(out, line)) text += line + "\n";
  EXPECT_EQ(text, "3\n/tmp/extnfs1\n30\na,10.0.0.1,b; rm x,10.0.0.3,c,10.0.0.4\n");
  // The set and the variable belong to the process and would reach later tests.
  SetReferrals(nullptr);
  unsetenv("VEXA_HOME");

  // Of 20 referrals 16 are listed, each with a name and addresses: 32 items with 31 commas between
  // them.
  referrals.resize(20, {"x", "1"});
  const std::string list = ReferralList(referrals);
  EXPECT_EQ(std::count(list.begin(), list.end(), ','), 31);
}

TEST(VipInterfaces, AliasesOfOneKind) {
  const auto address = [](const char* text) {
    sockaddr_in in{};
    in.sin_family = AF_INET;
    inet_pton(AF_INET, text, &in.sin_addr);
    return in;
  };
  sockaddr_in ip = address("10.1.2.3"), mask = address("255.255.255.0");
  sockaddr_in6 ip6{};
  ip6.sin6_family = AF_INET6;
  // One usable alias of each kind. The first name isn't an alias, and the last three lack an IPv4
  // address or a netmask, as set below.
  const char* names[] = {"eth0", "eth0:1", "eth0:~mc1", "eth0:2", "eth0:3", "eth0:4"};
  ifaddrs list[6] = {};
  for (int i = 0; i < 6; ++i) {
    list[i].ifa_next = i < 5 ? &list[i + 1] : nullptr;
    list[i].ifa_name = const_cast<char*>(names[i]);
    list[i].ifa_addr = reinterpret_cast<sockaddr*>(&ip);
    list[i].ifa_netmask = reinterpret_cast<sockaddr*>(&mask);
  }
  list[3].ifa_addr = nullptr;
  list[4].ifa_addr = reinterpret_cast<sockaddr*>(&ip6);
  list[5].ifa_netmask = nullptr;

  ListInterfaceInfo others, objectStore;
  AddVipInterfaces(list, false, &others);
  // The flag selects the aliases with "~mc" in their name; without it these are left out.
  AddVipInterfaces(list, true, &objectStore);
  ASSERT_EQ(others.devices_size(), 1);
  EXPECT_EQ(others.devices(0).devicename(), "eth0:1");
  EXPECT_EQ(others.devices(0).ip(), 0x0A010203u);
  EXPECT_EQ(others.devices(0).netmask(), 0xFFFFFF00u);
  EXPECT_TRUE(others.devices(0).alias());
  ASSERT_EQ(objectStore.devices_size(), 1);
  EXPECT_EQ(objectStore.devices(0).devicename(), "eth0:~mc1");
}

TEST(JavaVm, ThreadsAreAttachedWhileTheyLive) {
  // Has to come before TestJvm, while the process has no virtual machine.
  EXPECT_EQ(GetJniEnv(), nullptr);  // a process without Java
  JNIEnv* const env = test::TestJvm();
  InitGlobalJVM(env);
  EXPECT_EQ(GetJniEnv(), env);
  const auto numAttached = [&] {
    jclass thread = env->FindClass("java/lang/Thread");
    const int count =
        env->CallStaticIntMethod(thread, env->GetStaticMethodID(thread, "activeCount", "()I"));
    env->ExceptionClear();
    return count;
  };
  const int before = numAttached();
  std::thread([&] {
    EXPECT_NE(GetJniEnv(), nullptr);
    // A second call on the same thread gives the same environment.
    EXPECT_EQ(GetJniEnv(), GetJniEnv());
  }).join();
  // The thread has ended, so Java must no longer count it; one left attached would make this one
  // higher.
  EXPECT_EQ(numAttached(), before);
}

}  // namespace
}  // namespace vexa::fs
