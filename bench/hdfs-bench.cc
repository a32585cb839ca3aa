// The C file API, compared with bare connections that do the same.
#include <fcntl.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <mutex>
#include <string>
#include <vector>

#include "bench/bare.h"
#include "bench/program.h"
#include "bench/ratio.h"
#include "fs/client/fileclient/cc/config/settings.h"
#include "fs/client/fileclient/cc/libhdfs/hdfs.h"
#include "fs/proto/fileserver_procs.h"
#include "fs/proto/programs.h"
#include "tests/support/cluster.h"
#include "tests/support/rawclient.h"
#include "tests/support/storedfile.h"

namespace vexa::fs {
namespace {

using bench::BareConnection;

// A tSize because hdfsWrite and hdfsRead take and return that type; the largest product made from
// it alone, 64 MiB, still fits.
constexpr tSize kMiB = 1 << 20;
constexpr size_t kThreads = 8;

// perror describes the last error of the thread, so this has to come right after the failed call.
// _exit doesn't flush stdio, hence the fflush: the results printed so far would be lost in a pipe
// or a file.
void Check(bool good, const char* what) {
  if (good) return;
  perror(what);
  fflush(stdout);
  _exit(1);
}

// ---- File data

void Write(hdfsFS fs, const std::string& path, size_t bytes) {
  // The pieces come from 64 MiB of data used in a circle: the piece at 65 MiB starts at 1 MiB.
  // Both sizes are multiples of 1 MiB, so a piece never runs over the end.
  static const std::string data = test::SomeBytes(64 * kMiB);
  hdfsFile file = hdfsOpenFile(fs, path.c_str(), O_WRONLY, 0, 0, 0);
  Check(file, "create");
  // Writes whole pieces, so `bytes` should be a multiple of 1 MiB. With 0 the loop is skipped and
  // the file is left empty, which FileData uses to drop data it no longer needs.
  for (size_t at = 0; at < bytes; at += kMiB) {
    Check(hdfsWrite(fs, file, &data[at % data.size()], kMiB) == kMiB, "write");
  }
  Check(hdfsCloseFile(fs, file) == 0, "close");
}

void Read(hdfsFS fs, const std::string& path, size_t bytes, tSize step) {
  std::vector<char> buffer(static_cast<size_t>(step));
  hdfsFile file = hdfsOpenFile(fs, path.c_str(), O_RDONLY, 0, 0, 0);
  Check(file, "open");
  size_t done = 0;
  for (tSize n; (n = hdfsRead(fs, file, buffer.data(), step)) > 0;) done += static_cast<size_t>(n);
  // The loop ends at the end of the file and on an error alike; the sum tells them apart, and also
  // finds a file that is too short.
  Check(done == bytes, "read");
  Check(hdfsCloseFile(fs, file) == 0, "close");
}

void FileData(hdfsFS fs, BareConnection* bare) {
  // All rounds together move 2 GiB.
  constexpr size_t kFile = size_t{256} << 20, kEach = size_t{32} << 20, kAll = kThreads * kEach;
  const auto name = [](size_t i) { return "/bench/file" + std::to_string(i); };
  bench::Compare(
      "write by 1 MiB (0.6)", "bare", kFile, [&] { Write(fs, name(0), kFile); },
      [&] { bare->Move(BareConnection::kWrite, kFile, kMiB, 1); });
  // Reads the file that the write comparison has just left, as does the comparison after this one.
  bench::Compare(
      "read by 1 MiB (0.6)", "bare", kFile, [&] { Read(fs, name(0), kFile, kMiB); },
      [&] { bare->Move(BareConnection::kRead, kFile, kMiB, 1); });
  bench::Compare(
      "read by 4 KiB (0.5)", "by 1 MiB", kFile, [&] { Read(fs, name(0), kFile, 4096); },
      [&] { Read(fs, name(0), kFile, kMiB); });
  // Empties the 256 MiB file before the threads write files of their own.
  Write(fs, name(0), 0);
  // The library's own requests carry up to 128 KiB.
  for (const uint32_t request : {128u << 10, 1u << 20}) {
    const std::string other = "bare, 8 x " + std::to_string(request >> 10) + " KiB";
    bench::Compare(
        "8 threads write a file each (0.7)", other.c_str(), kAll,
        [&] { bench::InThreads(kThreads, [&](size_t i) { Write(fs, name(i), kEach); }); },
        [&] { bare->Move(BareConnection::kWrite, kAll, request, kThreads); });
  }
  // Needs the eight files of 32 MiB from the comparisons above, so the order can't change.
  bench::Compare(
      "8 threads read a file each (0.7)", "bare, 8 at a time", kAll,
      [&] { bench::InThreads(kThreads, [&](size_t i) { Read(fs, name(i), kEach, kMiB); }); },
      [&] { bare->Move(BareConnection::kRead, kAll, kMiB, kThreads); });
  for (size_t i = 0; i < kThreads; ++i) Write(fs, name(i), 0);
}

// ---- Small files

constexpr size_t kFiles = 10'000;

// Spreads the files over 100 directories with 100 files each: number 1234 is /small/34/1234.
std::string SmallFile(size_t i) {
  return "/small/" + std::to_string(i % 100) + '/' + std::to_string(i);
}

// Goes through every step-th file from `first`: (0, 1) covers them all, and (3, 8) takes 3, 11, 19
// and so on, so 8 threads share the files without overlap.
void OpenReadClose(hdfsFS fs, size_t first, size_t step) {
  char buffer[100];
  for (size_t i = first; i < kFiles; i += step) {
    hdfsFile file = hdfsOpenFile(fs, SmallFile(i).c_str(), O_RDONLY, 0, 0, 0);
    Check(file && hdfsRead(fs, file, buffer, 100) == 100 && hdfsCloseFile(fs, file) == 0,
          "small file");
  }
}

void SmallFiles(hdfsFS fs, test::LocalCluster* cluster) {
  for (size_t i = 0; i < kFiles; ++i) {
    hdfsFile file = hdfsOpenFile(fs, SmallFile(i).c_str(), O_WRONLY, 0, 0, 0);
    Check(file && hdfsWrite(fs, file, std::string(100, 'x').data(), 100) == 100, "small file");
    Check(hdfsCloseFile(fs, file) == 0, "close");
  }
  // A new connection has nothing about them in its caches.
  hdfsFS fresh = hdfsConnectNewInstance("local", 0);
  Check(fresh, "connect");
  // The log starts after the connection is made and ends with the pass over the files, so it holds
  // what that one pass asked of the file servers.
  cluster->Log();
  OpenReadClose(fresh, 0, 1);
  const std::vector<test::Request> requests = cluster->Requests(FileServerProgramId);
  cluster->Order("log off");
  printf("%-36s %5.2f (4)\n", "requests for a small file",
         static_cast<double>(requests.size()) / kFiles);
  // Shows the requests of about one file, taken from the middle of the log, away from what is
  // asked just once at the start. With 40,000 requests these are numbers 20,000 to 20,003.
  for (size_t i = 0; i < requests.size() / kFiles; ++i) {
    printf("  procedure %d\n", requests[requests.size() / 2 + i].procedure);
  }

  test::RawClient raw(cluster->Port("fs0"));
  // Two locks, so that one thread can send while another waits for a reply.
  std::mutex sending, receiving;
  bench::Compare(
      "small files from 8 threads (0.67)", "a shared bare connection", kFiles,
      [&] { bench::InThreads(kThreads, [&](size_t i) { OpenReadClose(fresh, i, kThreads); }); },
      [&] {
        bench::InThreads(kThreads, [&](size_t first) {
          test::RawClient::Reply reply;
          // Sends the recorded requests again, shared out among the threads. Each thread has one
          // request unanswered at a time, so up to 8 are on their way together.
          for (size_t i = first; i < requests.size(); i += kThreads) {
            {
              std::lock_guard lock(sending);
              Check(raw.Send(FileServerProgramId, requests[i].procedure, requests[i].body), "send");
            }
            std::lock_guard lock(receiving);
            // The reply may belong to another thread's request. That doesn't matter: each thread
            // takes one reply for each request it sent, so the numbers come out even.
            Check(raw.Receive(&reply) && reply.program == FileServerProgramId, "receive");
          }
        });
      },
      "million files/s");
  hdfsDisconnect(fresh);
}

void Run() {
  BareConnection bare;
  test::LocalCluster cluster;
  // Has to come before hdfsConnect, which is to find this cluster's settings there.
  setenv("VEXA_HOME", cluster.home().c_str(), 1);
  hdfsFS fs = hdfsConnect("default", 0);
  Check(fs, "connect");
  SmallFiles(fs, &cluster);
  for (const bool local : {false, true}) {
    // A global setting, changed while `fs` stays connected, so both passes use the same
    // connection.
    g_clientSettings.configuredLocalIO = local;
    printf("%s\n", local ? "Through shared memory" : "Over the network");
    FileData(fs, &bare);
  }
}

}  // namespace
}  // namespace vexa::fs

int main() { vexa::fs::bench::RunAndExit(vexa::fs::Run); }
