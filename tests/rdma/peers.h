// Two peers in one process, with bindings to each other but without a TCP connection: the test
// passes on what their frames would contain.
#pragma once

#include <gtest/gtest.h>
#include <sys/mman.h>

#include <atomic>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <vector>

#include "fs/proto/rdma.pb.h"
#include "fs/rpc/rdma/endpoint.h"
#include "fs/rpc/rdma/helper.h"
#include "fs/rpc/rdma/server.h"
#include "fs/rpc/rpcbinding.h"
#include "tests/rdma/simulated/simulated.h"
#include "tests/support/eventually.h"
#include "tests/support/network.h"

namespace vexa::fs {

constexpr uint32_t kIp = 10 << 24 | 9 << 16 | 1;  // 10.9.0.1
constexpr size_t kPage = 8192;
constexpr size_t kMemory = 4096 * kPage;

class Peers : public testing::Test {
 protected:
  static inline char* memory = nullptr;  // the process's; both peers use it

  static void SetUpTestSuite() {
    if (memory) return;
    if (!test::NeedPrivateNetwork("eth1", "10.9.0.1")) return;
    setenv("SIMULATED_RDMA", "sim0:eth1", 1);
    setenv("VEXA_RDMA_SUPPORT", "true", 1);
    InitRdmaHelper(false);
    ASSERT_TRUE(g_RdmaHelper->isRdmaLibrariesLoaded);
    memory = static_cast<char*>(
        mmap(nullptr, kMemory, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
    g_RdmaHelper->RegisterMemoryFunc(0, memory, kMemory);
    StartServer(0, 0);
    StartServer(1, 6000);
  }
  static void StartServer(int serverId, uint16_t port) {
    rpc_rdma_attrs attrs;
    attrs.rdmaPort = port;
    g_RdmaHelper->InitRdmaServerFunc(0, serverId, 100 + static_cast<uint64_t>(serverId), &kIp, 1,
                                     &attrs);
    ASSERT_TRUE(RdmaServer::Get(0, serverId));
  }

  // Makes a binding to the other server.
  static RpcBinding* Bind(int serverId) {
    RpcBinding* const binding = RpcBindingInstance::Init(0, serverId)->AllocRpcBinding();
    static std::vector<RpcBinding*>& all = *new std::vector<RpcBinding*>;  // they are never freed
    all.push_back(binding);
    const int other = 1 - serverId;
    binding->peerId_ = 100 + static_cast<uint64_t>(other);
    binding->AddIp(IpAddr(kIp), true);
    binding->SetRdmaPort(RdmaServer::Get(0, other)->rdmaPort);
    return binding;
  }

  void SetUp() override {
    client = Bind(0);
    server = Bind(1);
  }
  // Checks that nothing is left of the connections.
  void TearDown() override {
    sim::FailNothing();
    sim::HoldTraffic(false);
    for (RpcBinding* const binding : {client, server}) {
      RdmaServerHelper::RemoveRdmaConnection(binding->conn(0));
    }
    EXPECT_TRUE(test::Eventually([] {
      const sim::Objects objects = sim::CountObjects();
      return objects.queuePairs == 0 && objects.ids == kIdsOfServers;
    })) << sim::CountObjects().queuePairs
        << " queue pairs, " << sim::CountObjects().ids << " ids";
  }
  static constexpr int kIdsOfServers = 3;  // two devices, a listener

  // Passes on what one frame in each direction would contain.
  void ExchangeFrames() {
    RdmaAccessInfo info;
    RdmaServerHelper::GetRdmaAccessInfo(client, &info);
    if (info.ByteSizeLong() > 0) RdmaServerHelper::SetRdmaAccessInfo(server, &info);
    RdmaServerHelper::GetRdmaAccessInfo(server, &info);
    if (info.ByteSizeLong() > 0) RdmaServerHelper::SetRdmaAccessInfo(client, &info);
  }
  // Frames may repeat data of an earlier connection, so the client may be ready too early. A
  // transfer shows whether the connection works.
  bool Connect() {
    RdmaServerHelper::RdmaConnect(client->conn(0));
    return test::Eventually([this] {
      ExchangeFrames();
      if (RdmaServerHelper::IsRdmaReady(client) == 0) return false;
      Result result;
      Transfer(false, 100, 1, &result);
      return result.Wait() == 0;
    });
  }

  void Disconnect() {
    for (RpcBinding* const binding : {client, server}) {
      RdmaServerHelper::RdmaDisconnect(binding->conn(0));
    }
    EXPECT_TRUE(test::Eventually([this] { return RdmaServerHelper::IsRdmaReady(client) == 0; }));
  }

  // Runs the question on the RDMA thread, which owns what it looks at.
  template <typename Question>
  static bool Ask(Question question) {
    struct Call {
      Question* question;
      bool answer = false;
      std::atomic<bool> done{false};
      GlobalDispatchWA wa = {};
    } call{&question};
    const auto run = [](void* arg, int) {
      auto* const call = static_cast<Call*>(arg);
      call->answer = (*call->question)();
      call->done = true;
    };
    GlobalDispatch::ExecuteAtInstance(0, GlobalDispatch::CpuQ_Rdma, run, &call, 0, &call.wa);
    EXPECT_TRUE(test::Eventually([&call] { return call.done.load(); }));
    return call.answer;
  }

  struct Result {
    std::atomic<int> err{-1};
    std::atomic<int> calls{0};

    int Wait() {
      EXPECT_TRUE(test::Eventually([this] { return calls.load() > 0; }));
      return err;
    }
    static void Done(void* arg, int err) {
      static_cast<Result*>(arg)->err = err;
      ++static_cast<Result*>(arg)->calls;
    }
  };

  // The client's pages are in the first half, the server's in the second.
  static char* ClientPage(size_t i) { return memory + i * kPage; }
  static char* ServerPage(size_t i) { return memory + kMemory / 2 + i * kPage; }

  // The server reads or writes pages of the client.
  void Transfer(bool write, size_t first, int pages, Result* result) {
    iovec local[81], remote[81];
    for (int i = 0; i < pages; ++i) {
      const size_t page = first + static_cast<size_t>(i);
      local[i] = {ServerPage(page), kPage};
      remote[i] = {ClientPage(page), kPage};
    }
    if (write) {
      RdmaServerHelper::RdmaWrite(server, pages, local, remote, &Result::Done, result);
    } else {
      RdmaServerHelper::RdmaRead(server->conn(0), pages, local, remote, &Result::Done, result);
    }
  }

  RpcBinding* client = nullptr;
  RpcBinding* server = nullptr;
};

}  // namespace vexa::fs
