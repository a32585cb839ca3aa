// Programs read and write on while an impostor answers on the port of a file server that has
// stopped. Nothing that it says is taken for data, and none of it lasts.
#include <fcntl.h>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <cstring>
#include <functional>
#include <random>
#include <string>
#include <thread>
#include <vector>

#include "fs/client/fileclient/cc/libhdfs/hdfs.h"
#include "fs/proto/rpcheader.pb.h"
#include "fs/rpc/rpcbinding.h"
#include "fs/rpc/rpcheader.h"
#include "fs/rpc/rpcthr.h"
#include "tests/support/cluster.h"
#include "tests/support/eventually.h"

namespace vexa::fs {
namespace {

std::string Random(size_t length) {
  thread_local std::mt19937 random(7);
  std::string bytes(length, '\0');
  for (char& byte : bytes) byte = static_cast<char>(random());
  return bytes;
}

// An answer to the first request in `heard`. It claims that its body is longer by `more`.
std::string Answer(const std::string& heard, const std::string& body, int64_t more) {
  FramePrefix prefix;
  RpcHeader header;
  const auto* const bytes = reinterpret_cast<const uint8_t*>(heard.data());
  if (heard.size() < FramePrefix::kPlainSize || prefix.Read(bytes, false) != 0 ||
      !header.ParseFromArray(bytes + FramePrefix::kPlainSize, static_cast<int>(prefix.hdrLen))) {
    return "";
  }
  header.set_request(false);
  const std::string text = header.SerializeAsString();
  prefix.hdrLen = static_cast<uint32_t>(text.size());
  prefix.hdrXor = ComputeXor(text.data(), text.size());
  prefix.msgLen = static_cast<uint32_t>(body.size());
  prefix.msgXor = ComputeXor(body.data(), body.size());
  prefix.totalLen = static_cast<uint32_t>(FramePrefix::kPlainSize - 4 + prefix.hdrLen +
                                          static_cast<int64_t>(body.size()) + more);
  uint8_t out[FramePrefix::kPlainSize];
  prefix.Write(out, false);
  return std::string(out, out + sizeof(out)) + text + body;
}

struct Lie {
  const char* name;
  std::string (*tell)(const std::string& heard);  // empty: silence
};
const Lie kLies[] = {
    {"silence", [](const std::string&) { return std::string(); }},
    {"noise", [](const std::string&) { return Random(5000); }},
    {"echo", [](const std::string& heard) { return heard; }},
    {"no body", [](const std::string& heard) { return Answer(heard, "", 0); }},
    {"nonsense", [](const std::string& heard) { return Answer(heard, Random(100), 0); }},
    // A success, whose frame seems to go on.
    {"too long",
     [](const std::string& heard) { return Answer(heard, std::string("\x08\x00", 2), 1 << 30); }},
};

class Liar {
 public:
  Liar(uint16_t port, const Lie& lie) : lie_(lie), listener_(socket(AF_INET, SOCK_STREAM, 0)) {
    const int on = 1;
    setsockopt(listener_, SOL_SOCKET, SO_REUSEADDR, &on, sizeof(on));
    sockaddr_in address = {};
    address.sin_family = AF_INET;
    address.sin_port = htons(port);
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    EXPECT_EQ(bind(listener_, reinterpret_cast<sockaddr*>(&address), sizeof(address)), 0)
        << strerror(errno);
    EXPECT_EQ(listen(listener_, 100), 0);
    thread_ = std::thread([this] { Talk(); });
  }
  ~Liar() {
    ends_ = true;
    thread_.join();
  }
  int told() const { return told_; }

 private:
  void Talk() {
    std::vector<pollfd> fds = {{listener_, POLLIN, 0}};
    while (!ends_) {
      if (poll(fds.data(), fds.size(), 5) <= 0) continue;
      if (fds[0].revents) fds.push_back({accept(listener_, nullptr, nullptr), POLLIN, 0});
      for (size_t i = 1; i < fds.size(); ++i) {
        if (!fds[i].revents) continue;
        std::string heard(1 << 16, '\0');
        const ssize_t got = recv(fds[i].fd, heard.data(), heard.size(), MSG_DONTWAIT);
        if (got <= 0) {
          close(fds[i].fd);
          fds[i] = {-1, 0, 0};  // poll passes it over
          continue;
        }
        heard.resize(static_cast<size_t>(got));
        const std::string lie = lie_.tell(heard);
        send(fds[i].fd, lie.data(), lie.size(), MSG_NOSIGNAL | MSG_DONTWAIT);
        ++told_;
      }
    }
    for (const pollfd& fd : fds) close(fd.fd);
  }

  const Lie& lie_;
  const int listener_;
  std::atomic<bool> ends_{false};
  std::atomic<int> told_{0};
  std::thread thread_;
};

// Writes a file again and again, reads it back, and reads those of others as well.
void Work(hdfsFS fs, int number, const std::function<bool()>& goesOn, std::atomic<int>* rounds) {
  const std::string path = "/liars/" + std::to_string(number);
  for (int round = 0; goesOn(); ++round) {
    const std::string text = path + ' ' + Random(static_cast<size_t>(round * 977 % 100000));
    hdfsFile file = hdfsOpenFile(fs, path.c_str(), O_WRONLY, 0, 0, 0);
    ASSERT_NE(file, nullptr) << strerror(errno);
    const auto length = static_cast<tSize>(text.size());
    ASSERT_EQ(hdfsWrite(fs, file, text.data(), length), length) << strerror(errno);
    ASSERT_EQ(hdfsCloseFile(fs, file), 0) << strerror(errno);

    file = hdfsOpenFile(fs, path.c_str(), O_RDONLY, 0, 0, 0);
    ASSERT_NE(file, nullptr) << strerror(errno);
    std::string read(text.size() + 1, '\0');
    tSize got = 0;
    while (got < length) {
      const tSize n = hdfsPread(fs, file, got, read.data() + got, length + 1 - got);
      ASSERT_GT(n, 0) << strerror(errno) << " at " << got << " of " << length;
      got += n;
    }
    read.resize(static_cast<size_t>(got));
    ASSERT_TRUE(read == text) << "wrong data in round " << round;
    ASSERT_EQ(hdfsCloseFile(fs, file), 0);
    hdfsFileInfo* const info = hdfsGetPathInfo(fs, path.c_str());
    ASSERT_NE(info, nullptr) << strerror(errno);
    EXPECT_EQ(info->mSize, length);
    hdfsFreeFileInfo(info, 1);
    ++*rounds;
  }
}

void WorkInThreads(hdfsFS fs, int first, const std::function<bool()>& goesOn,
                   std::atomic<int>* rounds, const std::function<void()>& meanwhile) {
  std::vector<std::thread> workers;
  for (int i = 0; i < 4; ++i) {
    workers.emplace_back([=] { Work(fs, first + i, goesOn, rounds); });
  }
  meanwhile();
  for (std::thread& worker : workers) worker.join();
}

constexpr char kSecond[] = "VEXA_TEST_SECOND_PROCESS";

hdfsFS Connect() {
  const hdfsFS fs = hdfsConnect("default", 0);
  EXPECT_NE(fs, nullptr);
  RpcBinding::timeoutSeconds_ = 2;
  return fs;
}

TEST(Liars, AreNotBelieved) {
  test::LocalCluster cluster;
  setenv("VEXA_HOME", cluster.home().c_str(), 1);
  const hdfsFS fs = Connect();
  IpAddr ip;
  if (RpcThr::GetLocalIpAddresses(&ip, 1) == 0) GTEST_SKIP() << "needs an outside address";
  // Another process does the same, as long as its input is open.
  setenv(kSecond, "1", 1);
  FILE* const second = popen("/proc/$PPID/exe --gtest_filter=Liars.SecondProcess", "w");
  unsetenv(kSecond);
  std::atomic<bool> ends = false;
  std::atomic<int> rounds = 0;
  int heard = 0;  // the lies that a client heard
  WorkInThreads(
      fs, 0, [&] { return !ends; }, &rounds,
      [&] {
        std::string server = "fs0";
        for (const Lie& lie : kLies) {
          SCOPED_TRACE(lie.name);
          // Clients keep to the server that has served them last; it may be the other one.
          bool isHeard = false;
          for (int tries = 0; tries < 4 && !isHeard; ++tries) {
            server = server == "fs0" ? "fs1" : "fs0";
            cluster.Stop(server);
            {
              const Liar liar(cluster.Port(server), lie);
              for (int i = 0; i < 300 && liar.told() == 0; ++i) usleep(10'000);
              usleep(300'000);
              isHeard = liar.told() > 0;
            }
            cluster.Start(server);
            const int before = rounds;
            EXPECT_TRUE(test::Eventually([&] { return rounds >= before + 8; }));
          }
          heard += isHeard;
        }
        ends = true;
      });
  EXPECT_GE(heard, 4);
  EXPECT_EQ(pclose(second), 0);
  EXPECT_EQ(hdfsDisconnect(fs), 0);
}

TEST(Liars, SecondProcess) {
  if (!getenv(kSecond)) GTEST_SKIP() << "started by the other test";
  const hdfsFS fs = Connect();
  std::atomic<bool> ends = false;
  std::atomic<int> rounds = 0;
  WorkInThreads(
      fs, 10, [&] { return !ends; }, &rounds,
      [&] {
        char byte;
        while (read(0, &byte, 1) > 0) {
        }
        ends = true;
      });
  EXPECT_GT(rounds, 8);
  EXPECT_EQ(hdfsDisconnect(fs), 0);
}

}  // namespace
}  // namespace vexa::fs
