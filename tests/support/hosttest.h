// For tests of the object-store gateway's calls: a local cluster, a handle for it, and a way to
// wait for completions.
#pragma once

#include <gtest/gtest.h>
#include <stdlib.h>

#include <condition_variable>
#include <mutex>
#include <string>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/objectstore/host.h"
#include "tests/support/cluster.h"

namespace vexa::test {

// Waits for one call, or for several at once. Must outlive them.
//   Completion done;
//   gniFileClientCalls.fileClose(fh, &Completion::Run, &done);
//   EXPECT_EQ(done.Wait(), 0);
class Completion {
 public:
  static void Run(void* completion, int err) {
    auto* const self = static_cast<Completion*>(completion);
    // The waiting thread destroys the object as soon as it gets the lock.
    const std::lock_guard lock(self->mutex_);
    if (err) self->err_ = err;
    ++self->count_;
    self->changed_.notify_all();
  }

  // Waits for this many calls, however long they take. Returns the last error among them, or 0.
  int Wait(int count = 1) {
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [&] { return count_ >= count; });
    EXPECT_EQ(count_, count);
    return err_;
  }
  int count() {
    const std::lock_guard lock(mutex_);
    return count_;
  }

 private:
  std::mutex mutex_;
  std::condition_variable changed_;
  int count_ = 0;
  int err_ = 0;
};

// What the library passed to the callback, and how often.
struct Copied {
  std::string bytes;
  int count = 0;

  static void Take(int length, uint8_t* data, void* copied) {
    auto* const self = static_cast<Copied*>(copied);
    self->bytes.assign(reinterpret_cast<char*>(data), static_cast<size_t>(length));
    ++self->count;
  }
  template <typename Message>
  Message As() const {
    Message message;
    EXPECT_TRUE(message.ParseFromString(bytes));
    return message;
  }
};

// Makes the call, with a completion as the last arguments, and waits for its result.
template <typename... Params, typename... Args>
int Ask(void (*call)(Params...), Args... args) {
  Completion done;
  call(args..., &Completion::Run, &done);
  return done.Wait();
}

class HostTest : public testing::Test {
 protected:
  // All suites share the cluster, as the gateway's client for it exists until the process ends.
  static void SetUpTestSuite() {
    if (cluster_) return;
    static LocalCluster cluster;
    cluster_ = &cluster;
    setenv("VEXA_HOME", cluster.home().c_str(), 1);
    setenv("VEXA_CLIENT_ADDITIONAL_SHMEM", "67108864", 1);  // 512 pages
    ASSERT_EQ(gniFileClientCalls.fsAsyncInit(4), 0);
    ASSERT_EQ(Ask(gniFileClientCalls.getFS, "DeFault", true, &fs_), 0);
  }
  static void TearDownTestSuite() { EXPECT_TRUE(cluster_->TakeComplaints().empty()); }
  void TearDown() override { cluster_->Heal(); }

  static fs::VexClient& client() { return *fs::ClientOf(fs_); }

  // Creates an object without a name; with `chunkSize` 0 it isn't divided.
  static ::Fid NewObject(int type = 1, int64_t chunkSize = 0) {
    ::Fid fid = {};
    uint64_t snapId = 0;
    const uint32_t cid = client().GetRootFid().cid;
    EXPECT_EQ(Ask(gniFileClientCalls.createDanglingFid, fs_, cid, nullptr, type, 9, 31, int64_t{0},
                  chunkSize, &fid, &snapId),
              0);
    return fid;
  }

  static inline LocalCluster* cluster_ = nullptr;
  static inline uint64_t fs_ = 0;
};

}  // namespace vexa::test
