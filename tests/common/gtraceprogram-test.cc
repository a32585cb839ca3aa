/*
 * Sends trace requests over a real RPC connection: the fixture starts one server with the trace
 * program and keeps one client for the tests. Trace levels, mode, size and entries belong to the
 * process, not to a request, so what one request sets is still there for the next. The tables of
 * cases are therefore sequences, in which a row may expect what earlier rows left behind. The last
 * test also moves the standard streams of the process and has to put them back.
 */
#include "fs/common/gtraceprogram.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>

#include "fs/common/gtrace.h"
#include "fs/common/modules.h"
#include "fs/proto/gtrace.pb.h"
#include "fs/rpc/rpcthr.h"
#include "tests/support/rawclient.h"
#include "tests/support/tempdir.h"

namespace vexa::fs {
namespace {

using Request = GTraceRequest;

int LevelOf(TraceModule module) { return GTrace::GetModuleLevel(static_cast<int>(module)); }

class GTraceProgramTest : public testing::Test {
 protected:
  // Runs once, before the first test of the suite. The order matters: the client needs the port
  // that Initialize returns, and the program must be exported before the first request.
  static void SetUpTestSuite() {
    ASSERT_EQ(0, InitGT(nullptr, "/dev/null", 64));
    const int port = RpcThr::Initialize({.numThreads = 2}, 1);
    ASSERT_LT(0, port);
    RpcThr::ExportProgram(new GTraceProgram);
    client = new test::RawClient(static_cast<uint16_t>(port));
  }
  static int Ask(const Request& request, GTraceResponse* response) {
    return client->Ask(GTraceProgramId, GTraceProc, request, response);
  }

  static test::RawClient* client;
};
test::RawClient* GTraceProgramTest::client = nullptr;

// Row order counts: after ALL WARN both levels are 2, and resetting Table alone must leave Fuse at
// 2. Names match in any case, while an unknown module, the number 5 and empty names give EINVAL
// and change neither level.
TEST_F(GTraceProgramTest, SetsLevels) {
  const int table = static_cast<int>(ModuleInfo[static_cast<int>(TraceModule::Table)].defaultLevel);
  const int fuse = static_cast<int>(ModuleInfo[static_cast<int>(TraceModule::Fuse)].defaultLevel);
  const struct {
    const char* module;
    const char* level;
    int status;
    int tableLevel, fuseLevel;  // afterwards
  } cases[] = {
      {"tABLE", "debug", 0, 4, fuse},     {"none", "FATAL", EINVAL, 4, fuse},
      {"Table", "5", EINVAL, 4, fuse},    {"", "", EINVAL, 4, fuse},
      {"ALL", "WARN", 0, 2, 2},           {"Table", "default", 0, table, 2},
      {"all", "Default", 0, table, fuse},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(std::string(c.module) + " " + c.level);
    Request request;
    request.set_reqtype(Request::setLevel);
    request.set_module(c.module);
    request.set_level(c.level);
    GTraceResponse response;
    EXPECT_EQ(c.status, Ask(request, &response));
    EXPECT_EQ(c.tableLevel, LevelOf(TraceModule::Table));
    EXPECT_EQ(c.fuseLevel, LevelOf(TraceModule::Fuse));
  }
}

// Sizes are sent in units of 1024 bytes and reported in bytes: 4 becomes 4096 and 2048 becomes 2
// << 20. The refused 1 << 22 would be 2^32 bytes, more than 32 bits can hold. A refused row must
// still report the mode and size from before it.
TEST_F(GTraceProgramTest, SetsModeAndSize) {
  const struct {
    Request::GTraceRequestType type;
    const char* mode;
    uint32_t size;
    int status;
    const char* newMode;
    int newSize;
  } cases[] = {
      {Request::setMode, "continuous", 0, 0, "CONTINUOUS", 2 << 20},
      {Request::setMode, "NULL", 0, EINVAL, "CONTINUOUS", 2 << 20},
      {Request::setMode, "Default", 0, 0, "DEFAULT", 2 << 20},
      {Request::setSize, "", 0, EINVAL, "DEFAULT", 2 << 20},
      {Request::setSize, "", UINT32_MAX, EINVAL, "DEFAULT", 2 << 20},
      {Request::setSize, "", 1 << 22, EINVAL, "DEFAULT", 2 << 20},
      {Request::setSize, "", 4, 0, "DEFAULT", 4096},
      {Request::setSize, "", 2048, 0, "DEFAULT", 2 << 20},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(testing::Message() << c.mode << " " << c.size);
    Request request;
    request.set_reqtype(c.type);
    request.set_mode(c.mode);
    request.set_size(c.size);
    GTraceResponse response, info;
    EXPECT_EQ(c.status, Ask(request, &response));
    // Only the type changes, so the same request now reads back the state that the row left.
    request.set_reqtype(Request::info);
    EXPECT_EQ(0, Ask(request, &info));
    EXPECT_EQ(c.newMode, info.mode());
    EXPECT_EQ(c.newSize, info.size());
    EXPECT_EQ(5, info.levels_size());
    EXPECT_EQ(kTraceModules, info.modules_size());
  }
}

TEST_F(GTraceProgramTest, PrintsAndForgetsEntries) {
  const auto ask = [](Request::GTraceRequestType type, uint32_t size) {
    Request request;
    request.set_reqtype(type);
    request.set_size(size);
    // One number fills both fields, which lets the lambda serve sizes as well as the slow
    // operation limit.
    request.set_slowopsmillis(size);
    GTraceResponse response;
    EXPECT_EQ(0, Ask(request, &response));
    return response;
  };
  for (int i = 0; i < 2000; ++i) TRACE(Client, ERROR, "entry %d", i);
  // Even a request for UINT32_MAX bytes gets 65536, with the newest entry first.
  const std::string text = ask(Request::print, UINT32_MAX).tracedata();
  EXPECT_EQ(65536u, text.size());
  EXPECT_LT(text.find("entry 1999"), text.find("entry 1998"));
  EXPECT_EQ("", ask(Request::print, 0).tracedata());
  ask(Request::reset, 0);
  EXPECT_EQ(std::string::npos, ask(Request::print, 64).tracedata().find("entry"));
  ask(Request::setSlowOpsMillis, 77);
  EXPECT_EQ(77, ask(Request::info, 0).slowopsmillis());
}

TEST_F(GTraceProgramTest, UnknownRequestsChangeNothing) {
  test::RawClient::Reply reply;
  // No type at all, a broken tag, and field 1 with the value 9. Each must be answered by field 1
  // holding 0; the explicit length keeps that null byte in the expected string.
  for (const char* const request : {"", "\xff", "\x08\x09"}) {
    ASSERT_TRUE(client->Call(GTraceProgramId, GTraceProc, request, "", &reply));
    EXPECT_EQ(std::string("\x08\0", 2), reply.body);
  }
  ASSERT_TRUE(client->Call(GTraceProgramId, 2, "", "", &reply));
  EXPECT_EQ(ReservedProgramId, reply.program);
}

// Has to run last: from then on the process counts as a file server.
TEST_F(GTraceProgramTest, DumpReopensTheLogsOfAFileServer) {
  const std::string home = test::MakeHome();
  // Copies of both streams, because the dump sends stderr to a log file and the test output has to
  // come back afterwards.
  const int out = dup(STDOUT_FILENO), err = dup(STDERR_FILENO);
  new RpcServer({.isBrenn = true});
  Request request;
  request.set_reqtype(Request::dump);
  GTraceResponse response;
  EXPECT_EQ(ENOENT, Ask(request, &response));
  std::filesystem::create_directory(home + "/logs");
  EXPECT_EQ(0, Ask(request, &response));
  fputs("after\n", stderr);
  // Buffered output must leave before descriptor 1 is replaced, or it would end up in the restored
  // stream.
  fflush(stdout);
  dup2(out, STDOUT_FILENO);
  dup2(err, STDERR_FILENO);
  std::string line;
  std::getline(std::ifstream(home + "/logs/brenn.err"), line);
  EXPECT_EQ("after", line);
}

}  // namespace
}  // namespace vexa::fs
