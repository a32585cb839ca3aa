#include "tests/support/storedfile.h"

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <vector>

#include "fs/client/fileclient/cc/async/executor.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/data/fidmap.h"
#include "fs/client/fileclient/cc/data/pagepool.h"
#include "fs/client/fileclient/cc/data/readrpc.h"
#include "fs/client/fileclient/cc/inodetab.h"
#include "fs/client/fileclient/cc/servers/fileserver_call.h"
#include "fs/common/clock.h"
#include "fs/common/compressor.h"
#include "fs/common/xorcrc32.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/fileserver_procs.h"

namespace vexa::test {
namespace {

void Require(int err, const char* what) {
  if (err == 0) return;
  fprintf(stderr, "%s: error %d\n", what, err);
  exit(1);
}

class StoreOp : public fs::FileServerOp {
 public:
  fs::Fid fid;
  uint64_t offset = 0;
  std::string_view bytes;
  int compressor = -1;

 protected:
  int Prepare(fs::VexClient& client) override {
    route = {.procId = fs::FileWriteMCProc, .fid = fid, .isUpdate = true, .name = "store"};
    auto& request = Messages<fs::WriteFileRequest, fs::WriteFileResponse>();
    fid.CopyTo(request.mutable_fid());
    request.set_offset(offset);
    request.set_count(static_cast<uint32_t>(bytes.size()));
    request.set_isremote(true);
    request.set_compressortype(static_cast<uint32_t>(std::max(compressor, 0)));
    data_.clear();
    for (size_t at = 0; at < bytes.size();) {
      const uint32_t start = fs::OffsetInPage(offset + at);
      const std::string_view block = bytes.substr(at, fs::kPageSize - start);
      auto* const info = request.add_blockinfo();
      char packed[fs::kPageSize];
      const iovec out = {packed, sizeof packed};
      uint16_t length = 0;
      uint32_t crc = 0;
      const auto* in = reinterpret_cast<const uint8_t*>(block.data());
      if (compressor >= 0 && block.size() == fs::kPageSize &&
          fs::Compressor::Compress(static_cast<uint32_t>(compressor), in, fs::kPageSize, &out, 1,
                                   &length, &crc) == 0) {
        info->set_iscompressed(true);
        data_.append(packed, length);
      } else {
        length = static_cast<uint16_t>(block.size());
        crc = fs::XorCrc32::Compute(in, block.size(), start);
        info->set_iscompressed(false);
        data_ += block;
      }
      info->set_length(length);
      info->set_crc(crc);
      at += block.size();
    }
    return client.AddCredentials(request.mutable_creds());
  }
  int PrepareTry(fs::VexClient&, const fs::ServerChoice&, fs::CallPayload* payload) override {
    iov_ = {data_.data(), data_.size()};
    payload->out = &iov_;
    payload->numOut = 1;
    return 0;
  }
  int Finish(fs::VexClient&, int err) override { return err; }

 private:
  std::string data_;
  iovec iov_ = {};
};

std::atomic<int> numFiles{0};

}  // namespace

std::string LastName() { return "stored" + std::to_string(numFiles); }

fs::InodeRef NewFile(fs::VexClient& client, const StoredAs& as) {
  fs::CreateRequest request;
  const fs::Fid root = client.GetRootFid();
  root.CopyTo(request.mutable_parent());
  request.set_name("stored" + std::to_string(++numFiles));
  request.set_needrespattrs(true);
  request.mutable_sattr()->set_chunksize(as.chunkSize);
  request.mutable_sattr()->set_datainprimaryfid(as.dataInPrimaryFid);
  request.mutable_sattr()->set_cancompress(as.compressor >= 0);
  if (as.compressor >= 0) {
    request.mutable_sattr()->set_compressortype(static_cast<uint32_t>(as.compressor));
  }
  request.mutable_sattr()->set_wiresecurityenabled(as.sealed);
  Require(client.AddCredentials(request.mutable_creds()), "credentials");
  fs::CreateResponse reply;
  Require(fs::CallFileServer(client, {.procId = fs::CreateProc, .fid = root, .isUpdate = true},
                             request, &reply),
          "create");
  fs::InodeRef file =
      client.itab().CreateOrUpdate(reply.child(), reply.postchildattr(), fs::clk::MonoNs());
  file->encryptOnWire = as.sealed;
  return file;
}

fs::InodeRef NewFileOf(fs::VexClient& client, uint64_t size, const StoredAs& as) {
  const std::string piece = SomeBytes(1 << 20);
  fs::InodeRef file = NewFile(client, as);
  for (uint64_t at = 0; at < size; at += piece.size()) Store(client, file.get(), at, piece, as);
  return file;
}

void Store(fs::VexClient& client, fs::Inode* file, uint64_t offset, std::string_view bytes,
           const StoredAs& as) {
  const uint64_t end = offset + bytes.size();
  while (!bytes.empty()) {
    const fs::ChunkSlice slice =
        fs::SliceAt(fs::LayoutOf(*file), offset, std::min<size_t>(bytes.size(), 1 << 20));
    fs::ChunkFid chunk;
    Require(client.fidmap().GetFidForOffset(file, offset, true, &chunk, nullptr), "chunk");
    StoreOp op;
    op.fid = chunk.fid;
    op.offset = slice.offset;
    op.bytes = bytes.substr(0, slice.length);
    op.compressor = as.compressor;
    Require(op.Wait(client), "store");
    offset += slice.length;
    bytes.remove_prefix(slice.length);
  }
  file->set_filesize(end);
}

int64_t Read(fs::VexClient& client, fs::Inode* file, uint64_t offset, uint32_t length, bool isAsync,
             std::string* bytes) {
  bytes->assign(length, 'x');
  std::vector<iovec> iov(static_cast<size_t>(fs::PagesIn(offset, length)));
  fs::fillIov(iov.data(), static_cast<int>(iov.size()), bytes->data(), offset, length);
  fs::FileRead read = {{.inode = file,
                        .startOff = offset,
                        .length = length,
                        .iov = iov.data(),
                        .numIov = static_cast<int>(iov.size())}};
  int64_t result;
  if (isAsync) {
    fs::SyncWrapper done;
    read.Start(client, &fs::SyncWrapper::Signal, &done);
    result = done.Wait();
  } else {
    result = read.Wait(client);
  }
  bytes->resize(static_cast<size_t>(std::max<int64_t>(result, 0)));
  return result;
}

std::string SomeBytes(size_t count, uint32_t seed) {
  std::string bytes(count, '\0');
  uint32_t state = seed * 2654435761u + 1;
  for (size_t i = 0; i < count; ++i) {
    if (i % 2 == 0) state = state * 1664525 + 1013904223;
    bytes[i] = static_cast<char>(i % 64 < 32 ? state >> 24 : i / 64 % 3);
  }
  return bytes;
}

}  // namespace vexa::test
