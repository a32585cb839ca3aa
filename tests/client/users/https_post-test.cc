#include "fs/client/fileclient/cc/users/https_post.h"

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

#include <atomic>
#include <thread>

#include "fs/common/clock.h"
#include "tests/support/eventually.h"

namespace vexa::fs {
namespace {

// How often the system will repeat a connection attempt that this process is making; -1 without
// one.
int RetriesOfAttempt() {
  for (int fd = 0; fd < 256; ++fd) {
    tcp_info info;
    int retries = -1;
    socklen_t size = sizeof info, intSize = sizeof retries;
    if (getsockopt(fd, IPPROTO_TCP, TCP_INFO, &info, &size) == 0 &&
        info.tcpi_state == TCP_SYN_SENT &&
        getsockopt(fd, IPPROTO_TCP, TCP_SYNCNT, &retries, &intSize) == 0) {
      return retries;
    }
  }
  return -1;
}

// Otherwise it takes minutes, or whatever the whole request may take.
TEST(HttpsPost, GivesUpEarlyOnHostsThatAreOff) {
  // A socket whose queue is full answers as little as such a host.
  const int listener = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
  sockaddr_in address = {};
  address.sin_family = AF_INET;
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  socklen_t size = sizeof address;
  auto* const name = reinterpret_cast<sockaddr*>(&address);
  ASSERT_EQ(bind(listener, name, size), 0);
  ASSERT_EQ(listen(listener, 0), 0);
  ASSERT_EQ(getsockname(listener, name, &size), 0);
  const int other = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
  ASSERT_EQ(connect(other, name, size), 0);

  clk::TestTime time;
  HttpsServer server;
  ASSERT_TRUE(server.address.parseString("127.0.0.1"));
  server.port = ntohs(address.sin_port);
  std::string reply, error;
  int result = 0;
  std::thread request(
      [&] { result = HttpsPost(server, "/", "", 30'000, false, [](int64_t) {}, &reply, &error); });
  int retries = -1;
  EXPECT_TRUE(test::Eventually([&] { return (retries = RetriesOfAttempt()) >= 0; }));
  EXPECT_EQ(retries, 2);
  time.Advance(30'000);
  request.join();
  EXPECT_GT(result, 0);
  close(other);
  close(listener);
}

}  // namespace
}  // namespace vexa::fs
