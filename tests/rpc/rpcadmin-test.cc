// What operators' tools can read and change in a running process.
#include <gtest/gtest.h>

#include <cerrno>
#include <string>
#include <vector>

#include "fs/common/clock.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/programs.h"
#include "fs/proto/rpcadmin.pb.h"
#include "fs/proto/security.pb.h"
#include "fs/rpc/rpclog.h"
#include "fs/rpc/rpcthr.h"
#include "tests/support/rawclient.h"

namespace vexa::fs {
namespace {

// Servers run until the process ends. Each test uses a separate one, without bindings of other
// tests.
uint16_t StartServer(int serverIndex) {
  // Two tests pass index 0, so a repeated call for the same index has to return a usable port as
  // well.
  const int port = RpcThr::InitializeServer({.processName = "test"}, serverIndex);
  EXPECT_LT(0, port);
  return static_cast<uint16_t>(port);
}

// Only Response has to be named, as Request follows from the argument. A failed call fails the
// test but still returns the message, so callers go on with whatever it holds.
template <typename Response, typename Request>
Response Ask(test::RawClient* client, int procedure, const Request& request) {
  Response response;
  EXPECT_LE(0, client->Ask(RpcAdminServerProgramId, procedure, request, &response));
  return response;
}

RpcBinding* BindingTo(int serverIndex, uint32_t firstIp, int addresses) {
  RpcBindingRequest request;
  for (int i = 0; i < addresses; ++i) {
    IpAddr(firstIp + static_cast<uint32_t>(i)).toIPAddress(request.add_ip());
  }
  request.set_port(7);
  request.set_serverid(serverIndex);
  return RpcBinding::GetBindingTo(request);
}

// Makes a serialized request with a single field set. Callers can pass {} as the message because
// its type is deduced from the setter.
template <typename Message>
std::string Bytes(Message message, void (Message::*set)(int32_t), int32_t value) {
  (message.*set)(value);
  return message.SerializeAsString();
}

TEST(RpcAdmin, AnswersBadRequests) {
  test::RawClient client(StartServer(0));
  // No errno is negative, so -1 can mark the procedures that are refused by a reply from the
  // reserved program instead of a response with a status.
  constexpr int kRejected = -1;
  // In protobuf's encoding the high bit of a byte says that the number goes on. A lone 0xff thus
  // ends in the middle of a field's tag and can't be parsed.
  const std::string damaged = "\xff";
  const struct {
    int procedure;
    std::string request;
    int status;
  } cases[] = {
      {TraceLevelProc, damaged, EINVAL},
      {QueryBindingProc, damaged, EINVAL},
      {QueryBindingProc, Bytes({}, &QueryBindingsRequest::set_start, -1), EINVAL},
      {QueryBindingProc, Bytes({}, &QueryBindingsRequest::set_start, 1), EINVAL},  // no open list
      {RemoveIpFromBindingProc, damaged, EINVAL},
      {RemoveIpFromBindingProc, "", ENOENT},
      {RemoveIpFromBindingProc, Bytes({}, &RemoveBindingRequest::set_host, 0x0a000001), ENOENT},
      {QueryContextProc, damaged, EINVAL},
      {QueryContextProc, Bytes({}, &QueryContextsRequest::set_start, -1), EINVAL},
      {QueryContextProc, Bytes({}, &QueryContextsRequest::set_count, INT32_MIN), EINVAL},
      {QueryContextProc, Bytes({}, &QueryContextsRequest::set_count, INT32_MAX), 0},
      {RpcShutdownProc, damaged, EINVAL},
      {RpcShutdownProc, "", EINVAL},  // the caller isn't authenticated
      {RdmaDumpServerInfoProc, damaged, EINVAL},
      {RdmaDumpServerInfoProc, "", EOPNOTSUPP},
      {RdmaListEndPointProc, "", EOPNOTSUPP},
      {0, "", kRejected},
      {4, "", kRejected},
      {9, "", kRejected},
      {65535, "", kRejected},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(testing::Message()
                 << "procedure " << c.procedure << ", " << c.request.size() << " bytes");
    test::RawClient::Reply reply;
    ASSERT_TRUE(client.Call(RpcAdminServerProgramId, c.procedure, c.request, "", &reply));
    if (c.status == kRejected) {
      EXPECT_EQ(ReservedProgramId, reply.program);
      EXPECT_EQ(RejectUnknown, reply.procedure);
      continue;
    }
    RpcTraceResponse response;  // the status is the same field in all of them
    EXPECT_EQ(RpcAdminServerProgramId, reply.program);
    EXPECT_TRUE(response.ParseFromString(reply.body));
    EXPECT_EQ(c.status, response.status());
  }
}

TEST(RpcAdmin, ChangesVerbosity) {
  test::RawClient client(StartServer(0));
  RpcTraceRequest request;
  // The level is a global of the whole process, so the test puts it back for those that follow.
  const int before = rpcLogLevel;
  request.set_level(1);
  EXPECT_EQ(1, Ask<RpcTraceResponse>(&client, TraceLevelProc, request).level());
  EXPECT_EQ(1, rpcLogLevel);
  // A negative level only asks: the answer is still 1, the level set before.
  request.set_level(-1);
  EXPECT_EQ(1, Ask<RpcTraceResponse>(&client, TraceLevelProc, request).level());
  rpcLogLevel = before;
}

TEST(RpcAdmin, ListsConnectionsInPages) {
  constexpr int kServer = 1, kConnections = 2500;
  test::RawClient client(StartServer(kServer));
  // Starts at 1 because the client's own connection is the remaining one of the 2500.
  for (uint32_t i = 1; i < kConnections; ++i) BindingTo(kServer, 0x0a000000 + i, 1);

  clk::TestTime time;
  const auto page = [&client](int start) {
    QueryBindingsRequest request;
    if (start != 0) request.set_start(start);
    return Ask<QueryBindingsResponse>(&client, QueryBindingProc, request);
  };
  std::vector<bool> seen(kConnections);
  int start = 0;
  for (const int expected : {1000, 1000, 500}) {
    const QueryBindingsResponse response = page(start);
    ASSERT_EQ(0, response.status());
    ASSERT_EQ(expected, response.connections_size());
    for (const RpcConnectionInfo& info : response.connections()) {
      const auto ip = static_cast<uint32_t>(info.ip());
      const uint32_t number = ip == 0x7f000001 ? 0 : ip - 0x0a000000;  // this client's own, too
      ASSERT_LT(number, seen.size());
      EXPECT_FALSE(seen[number]);
      seen[number] = true;
    }
    start += expected;
    // After the three pages start is 1000, 2000 and 2500. The last page reports no more and a
    // start of 0 rather than 2500.
    EXPECT_EQ(start < kConnections, response.hasmore());
    EXPECT_EQ(start < kConnections ? start : 0, response.start());
  }
  // The list just read is still open, and a request for a new one is turned away until it expires.
  EXPECT_EQ(EAGAIN, page(0).status());
  const QueryBindingsResponse behind = page(INT32_MAX);
  // None of the three is negative, so a sum of 0 means that each is 0: a start far behind the end
  // gives an empty page, not an error.
  EXPECT_EQ(0, behind.status() + behind.connections_size() + behind.hasmore());

  time.Advance(2100);
  while (page(0).status() == EAGAIN) time.Advance(10);  // the timer's thread may be late
  // The page(0) that succeeded has opened a new list. Page 1000 can be read from it until it
  // expires as well, and then fails for want of an open list.
  time.Advance(2100);
  while (page(1000).status() == 0) time.Advance(10);
  EXPECT_EQ(EINVAL, page(1000).status());
}

TEST(RpcAdmin, DescribesTheBindingsOfAHost) {
  constexpr int kServer = 2;
  test::RawClient client(StartServer(kServer));
  RpcBinding* const binding = BindingTo(kServer, 0x0a000001, 3);
  BindingTo(kServer, 0x0b000001, 1);
  binding->errors_ = 5;

  QueryBindingsRequest request;
  const auto list = [&] { return Ask<QueryBindingsResponse>(&client, QueryBindingProc, request); };
  // Three addresses of the first binding, one of the second, and the client's own connection.
  EXPECT_EQ(5, list().connections_size());
  // Asking for one address brings all three of its binding.
  IpAddr(0x0a000002).toIpAddrMsg(request.mutable_hostipaddr());
  QueryBindingsResponse response = list();
  ASSERT_EQ(3, response.connections_size());
  for (int i = 0; i < 3; ++i) {
    const RpcConnectionInfo& info = response.connections(i);
    EXPECT_EQ(0x0a000001 + i, info.ip());
    EXPECT_EQ(7, info.port());
    EXPECT_TRUE(info.wkconnection());
    EXPECT_GT(1u << 20, info.binding()) << "an address in the process";
    EXPECT_FALSE(info.has_errors() || info.has_inbytes());
  }
  request.set_verbose(true);
  // With both flags the answer shrinks to one entry, which carries the 5 errors. The request also
  // clears them, so repeating it finds nothing.
  request.set_clearerrors(true);
  response = list();
  ASSERT_EQ(1, response.connections_size());
  EXPECT_EQ(5, response.connections(0).errors());
  EXPECT_EQ(0, list().connections_size());
}

// Keeps its calls without answering them.
class Keeper : public RpcProgram {
 public:
  Keeper() : RpcProgram(1500) {}
  void RequestArrived(RpcBinding*, RpcCallContext* context, uint16_t, uint32_t,
                      const void*) override {
    kept.push_back(context);
  }
  std::vector<RpcCallContext*> kept;
};

TEST(RpcAdmin, ListsCallsAndDropsTheirConnection) {
  constexpr int kServer = 3;
  const uint16_t port = StartServer(kServer);
  // The server's thread runs until the process ends and keeps using the program, so it must
  // outlive the test.
  static Keeper keeper;
  RpcServer::Get(0, kServer)->ExportProgram(&keeper, GlobalDispatch::ServerQid(kServer));
  // The caller has an address of its own, so that removing that host later doesn't cut off the
  // client, which still needs its answer.
  test::RawClient caller(port, "127.1.0.5"), client(port);
  // Only the third call carries data. The keeper never takes it, which leaves the call in the
  // state WaitingForDataRead.
  for (int i = 1; i <= 3; ++i) caller.Send(1500, i, "", std::string(i == 3 ? 5000 : 0, 'x'));

  // This request is itself an incoming call, and comes last in the list.
  QueryContextsRequest request;
  QueryContextsResponse response;
  // The calls arrive on another thread, so the test asks until it sees all three and the request
  // itself.
  do {
    response = Ask<QueryContextsResponse>(&client, QueryContextProc, request);
  } while (response.contexts_size() < 4);
  EXPECT_FALSE(response.hasmore());
  const RpcContextInfo& info = response.contexts(0);
  EXPECT_EQ(1, info.proc());
  EXPECT_EQ(0x7f010005u, info.peeripaddr().ipv4().addr());
  EXPECT_NEAR(static_cast<double>(info.arrtime()), static_cast<double>(clk::WallMs()), 60000);
  EXPECT_EQ(RpcCallContext::WaitingForDataRead, response.contexts(2).state());

  const struct {
    int start, count, expected;
    bool more;
  } cases[] = {
      {0, 4, 4, false}, {0, 3, 3, true}, {2, 1, 1, true}, {4, 0, 0, false}, {9, 9, 0, false}};
  for (const auto& c : cases) {
    SCOPED_TRACE(testing::Message() << c.start << " " << c.count);
    request.set_start(c.start);
    request.set_count(c.count);
    response = Ask<QueryContextsResponse>(&client, QueryContextProc, request);
    EXPECT_EQ(c.expected, response.contexts_size());
    // In the response, start is the number of calls returned, not a position: start 2 and count 1
    // return one call and a start of 1, with more to come since the fourth is left out.
    EXPECT_EQ(c.expected, response.start());
    EXPECT_EQ(c.more, response.hasmore());
  }

  RemoveBindingRequest removal;
  removal.set_host(0x7f010005);
  EXPECT_EQ(0, Ask<RemoveBindingResponse>(&client, RemoveIpFromBindingProc, removal).status());
  char byte;
  // The read fails because the server has closed the connection. None of the three calls was ever
  // answered, so no reply bytes could come first.
  EXPECT_FALSE(caller.Read(&byte, 1));
}

}  // namespace
}  // namespace vexa::fs
