// How fast the local cluster serves reads, compared with a program that only sends bytes. The
// cluster has to be fast enough that other benchmarks measure the library.
#include <netinet/in.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <string>
#include <vector>

#include "bench/ratio.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/fileserver_procs.h"
#include "fs/proto/programs.h"
#include "fs/proto/zuve.pb.h"
#include "fs/proto/zuve_procs.h"
#include "tests/support/cluster.h"
#include "tests/support/rawclient.h"

namespace vexa::test {
namespace {

constexpr uint32_t kBlock = 8192;
constexpr uint32_t kPiece = 128 << 10;
constexpr uint64_t kFileSize = 64 << 20;

// Takes the frames of requests and answers each with `head` and the next `size` bytes of its
// memory.
uint16_t StartBareProgram(const std::string& head, uint32_t size) {
  const int listener = socket(AF_INET, SOCK_STREAM, 0);
  sockaddr_in address = {};
  address.sin_family = AF_INET;
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  socklen_t length = sizeof address;
  bind(listener, reinterpret_cast<sockaddr*>(&address), length);
  listen(listener, 4);
  getsockname(listener, reinterpret_cast<sockaddr*>(&address), &length);
  if (fork() == 0) {
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    const int peer = accept(listener, nullptr, nullptr);
    std::vector<char> request(1 << 20), memory(kFileSize);
    unsigned char length[4];
    for (size_t at = 0; recv(peer, length, 4, MSG_WAITALL) == 4; at = (at + size) % kFileSize) {
      recv(peer, request.data(), length[2] << 8 | length[3], MSG_WAITALL);
      send(peer, head.data(), head.size(), MSG_NOSIGNAL | MSG_MORE);
      for (size_t sent = 0; sent < size;) {
        sent += send(peer, &memory[at + sent], size - sent, MSG_NOSIGNAL);
      }
    }
    _exit(0);
  }
  close(listener);
  return ntohs(address.sin_port);
}

// The id of a file with kFileSize bytes.
fs::FidMsg MakeFile(RawClient* zuve, RawClient* server) {
  fs::zuve::ContainerRootLookupRequest lookup;
  fs::zuve::ContainerRootLookupResponse root;
  lookup.set_rootpath("vexa.cluster.root");
  zuve->Ask(fs::ZuveProgramId, fs::zuve::ContainerRootLookupProc, lookup, &root);
  fs::CreateRequest create;
  fs::CreateResponse created;
  create.mutable_parent()->set_cid(root.container().containerid());
  create.mutable_parent()->set_cinum(16);
  create.set_name("file");
  create.mutable_sattr()->set_chunksize(0);
  server->Ask(fs::FileServerProgramId, fs::CreateProc, create, &created);
  fs::WriteFileRequest write;
  fs::WriteFileResponse written;
  *write.mutable_fid() = created.child();
  write.set_count(kPiece);
  write.set_isremote(true);
  for (uint32_t i = 0; i < kPiece / kBlock; ++i) write.add_blockinfo()->set_length(kBlock);
  const std::string data(kPiece, '\0');  // has the checksum 0
  for (uint64_t offset = 0; offset < kFileSize; offset += kPiece) {
    write.set_offset(offset);
    if (server->Ask(fs::FileServerProgramId, fs::FileWriteMCProc, write, &written, data) != 0) {
      fprintf(stderr, "the write fails\n");
      exit(1);
    }
  }
  return created.child();
}

// Reads the file in pieces of `size`, with `atATime` requests under way.
void ReadAll(RawClient* client, const fs::FidMsg& file, uint32_t size, int atATime) {
  fs::ReadFileRequest request;
  *request.mutable_fid() = file;
  request.set_count(size);
  request.set_isremote(true);
  RawClient::Reply reply;
  uint64_t received = 0;
  for (uint64_t offset = 0; offset < kFileSize + atATime * uint64_t{size}; offset += size) {
    if (offset < kFileSize) {
      request.set_offset(offset);
      client->Send(fs::FileServerProgramId, fs::FileReadMCProc, request.SerializeAsString());
    }
    if (offset >= (atATime - 1) * uint64_t{size} && received < kFileSize) {
      if (!client->Receive(&reply)) exit(1);
      received += reply.data.size();
    }
  }
}

void Run() {
  LocalCluster cluster;
  RawClient zuve(cluster.Port("zuve0")), server(cluster.Port("fs0"));
  const fs::FidMsg file = MakeFile(&zuve, &server);
  for (const uint32_t size : {64u << 10, 256u << 10, 1u << 20}) {
    // The bare program sends the same answer as the cluster.
    fs::ReadFileRequest request;
    *request.mutable_fid() = file;
    request.set_count(size);
    request.set_isremote(true);
    std::string frame;
    RawClient recorder(cluster.Port("fs0"));
    recorder.Send(fs::FileServerProgramId, fs::FileReadMCProc, request.SerializeAsString());
    if (!recorder.ReceiveFrame(&frame)) exit(1);
    RawClient bare(StartBareProgram(frame.substr(0, frame.size() - size), size));
    for (const int atATime : {1, 8}) {
      char what[64];
      snprintf(what, sizeof what, "reads of %u KiB, %d at a time", size >> 10, atATime);
      fs::bench::Compare(
          what, "a bare socket program", kFileSize, [&] { ReadAll(&server, file, size, atATime); },
          [&] { ReadAll(&bare, file, size, atATime); });
    }
  }
}

}  // namespace
}  // namespace vexa::test

int main() { vexa::test::Run(); }
