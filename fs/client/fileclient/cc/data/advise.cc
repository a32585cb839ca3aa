// Advice for file servers, and the release of storage.

#include <algorithm>
#include <cerrno>
#include <optional>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/data/fidmap.h"
#include "fs/client/fileclient/cc/data/inodewrite.h"
#include "fs/client/fileclient/cc/data/sync.h"
#include "fs/client/fileclient/cc/inodetab.h"
#include "fs/common/clock.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/fileserver_procs.h"
#include "fs/rpc/rpcthr.h"

namespace vexa::fs {
namespace {

// Sends it once, to any server that has the container: advice isn't worth more.
int SendAdvice(VexClient& client, uint32_t cid, const AdviseFileRequest& request) {
  const ServerChoice server = client.cidCache().GetBinding(cid, false, false);
  if (!server) return server.err;
  AdviseFileResponse reply;
  ClientStatsRpcStart(FileServerProgramId, AdviseFileProc);
  const int err = RpcThr::SendRequest(server.binding, {.program = FileServerProgramId,
                                                       .procedure = AdviseFileProc,
                                                       .request = {.msg = &request},
                                                       .reply = &reply});
  ClientStatsRpcEnd(FileServerProgramId, AdviseFileProc);
  // A failure of the call itself comes first, as the reply holds no status then.
  return err ? err : reply.status();
}

}  // namespace

// Goes through the range chunk by chunk and reuses one message, in which only the id, offset and
// count change. Advice is best effort: failed lookups and failed requests are traced and still
// give 0, so only a failure to add the credentials reaches the caller.
int AdviseFile(VexClient& client, Inode* inode, Advice advice, uint64_t start, uint64_t length,
               const AdviseOptions& options) {
  AdviseFileRequest request;
  request.set_type(static_cast<AdviseFileType>(advice));
  if (const int err = client.AddCredentials(request.mutable_creds())) return err;
  if (!options.accessToken.empty()) {
    request.set_tieredaccesstoken(options.accessToken);
    request.set_tieredtokenexpirytime(options.tokenExpiryTime);
  }
  const uint64_t size = inode->fileSize();
  // Length 0 means up to the end. Comparing the length with what is left avoids the overflow that
  // start + length could have: with size 100, start 40 and length 70, 70 > 60 gives end 100. A
  // start at or after the end leaves nothing to do.
  const uint64_t end = length == 0 || length > size - std::min(start, size) ? size : start + length;
  // The default layout is one undivided piece in the file's own id, so with adviseFid the loop
  // sends a single request and looks nothing up.
  const FileLayout layout = options.adviseFid ? FileLayout() : LayoutOf(*inode);
  while (start < end) {
    const ChunkSlice slice = SliceAt(layout, start, end - start);
    ChunkFid chunk = {.fid = inode->primaryFid()};
    int err = 0;
    if (!options.adviseFid) {
      err = client.fidmap().GetFidForOffset(inode, start, false, &chunk, nullptr);
      if (err || chunk.eof) {
        TRACE(Client, DEBUG, "AdviseFile: GetFidmap failed for file %s at off %lu len %lu error %d",
              inode->name()->c_str(), start, slice.length, err);
        return 0;
      }
    }
    // Has to move on before the test for a hole, or a hole would be looked up again without end.
    start += slice.length;
    if (chunk.fid.cid == 0) continue;
    chunk.fid.CopyTo(request.mutable_fid());
    // Counted from the start of the chunk, not of the file.
    request.set_offset(slice.offset);
    request.set_count(slice.length);
    err = SendAdvice(client, chunk.fid.cid, request);
    if (err) {
      TRACE(Client, DEBUG,
            "AdviseFile: Failed for file %s, error %s(%d), fid %u.%u.%u off %lu len %lu",
            inode->name()->c_str(), STRERROR(err), err, chunk.fid.cid, chunk.fid.cinum,
            chunk.fid.uniq, slice.offset, slice.length);
    }
  }
  return 0;
}

// Unlike AdviseFile, passes errors on. The server is chosen by rwCid, which needn't be the
// container of the id in the request.
int AdviseFidForRanges(VexClient& client, uint32_t rwCid, AdviseFileRequest* request) {
  int err = client.AddCredentials(request->mutable_creds());
  if (err == 0) err = SendAdvice(client, rwCid, *request);
  if (err) {
    TRACE(Client, ERROR, "AdviseFidForRanges: Failed for fid %u.%u.%u with error %d",
          request->fid().cid(), request->fid().cinum(), request->fid().uniq(), err);
  }
  return err;
}

int PunchHole(VexClient& client, const Fid& fid, uint32_t first, uint32_t last,
              VexClntFileAttr* after) {
  constexpr uint64_t kCluster = 65536;
  if (last < first) return EINVAL;
  PunchHoleRequest request;
  PunchHoleResponse reply;
  fid.CopyTo(request.mutable_fid());
  request.set_start(first * kCluster);
  // Both ends are included: clusters 2 to 4 give start 131072 and length 196608. Widening last
  // before the sum keeps the full range, 0 to 4294967295, from wrapping to length 0.
  request.set_length((uint64_t{last} - first + 1) * kCluster);
  request.set_tillend(false);
  request.set_updatesize(false);
  request.set_disize(0);
  if (const int err = client.AddCredentials(request.mutable_creds())) return err;
  // Takes its place in the order of writes to the file.
  const InodeRef inode = client.itab().Lookup(fid);
  // Stays empty when the lookup finds no inode. Declared after the reference to the inode, so it
  // is released before it.
  std::optional<InodeWrites::Cut> turn;
  if (inode) turn.emplace(&inode->writes(), request.start());
  const int64_t beganNs = clk::MonoNs();
  const int err = CallFileServer(
      client, {.procId = PunchHoleProc, .fid = fid, .isUpdate = true, .name = "PunchHoleProc"},
      request, &reply);
  if (err) {
    TRACE_FAILURE(Client, err, "In punchhole %u.%u.%u err %d", fid.cid, fid.cinum, fid.uniq, err);
    return err;
  }
  if (inode) inode->incrVersion(request.start());
  GetAttrFromMsg(reply.attr(), beganNs, after);
  return 0;
}

}  // namespace vexa::fs
