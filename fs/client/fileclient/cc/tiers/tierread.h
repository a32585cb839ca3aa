// Reads file data from the tier, past all caches: what TieredRead (data/readrpc.h) does.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "fs/client/fileclient/cc/async/pause.h"
#include "fs/client/fileclient/cc/async/steps.h"
#include "fs/client/fileclient/cc/data/readrpc.h"
#include "fs/client/fileclient/cc/names/open.h"
#include "fs/client/fileclient/cc/servers/gateway.h"
#include "fs/client/fileclient/cc/tiers/tierplan.h"
#include "fs/client/fileclient/cc/tiers/tierrecord.h"
#include "fs/proto/sorngateway.pb.h"

namespace vexa::fs {

// Hands it down; when the library starts.
void UseTiers();

// Bytes of a tier's file, from the server that has it. EFAULT when it ends before them.
class TieredFragReadWA : public AsyncOp<TieredFragReadWA> {
 public:
  Inode* inode = nullptr;  // whose data it is; the caller holds it
  const TierFragRead* read = nullptr;
  uint8_t* to = nullptr;
  bool checkCrc = false;         // the server checks its data
  uint64_t ecStripeletSize = 0;  // 0: the tier isn't erasure coded

 private:
  friend AsyncOp;
  void Run(int);
  void GotAttrs(int err);
  void Open(const VexClntFileAttr& attr);
  void Replied(int err);

  GetAttrOp attrs_;
  InodeRef file_;
  ReadArgs args_;
  std::vector<iovec> iov_;
  ReadChunkOp op_;
};

// Data from the gateway, which encrypts it if need be.
class TieredGatewayReadWA : public AsyncOp<TieredGatewayReadWA> {
 public:
  Fid chunk;
  sorngateway::VcdDataReadRequest request;  // credentials are added
  uint8_t* to = nullptr;
  uint32_t length = 0;

  // Says what to read: bytes of a tier's file, or the cluster's data wherever it is.
  void AskForObject(const TierFragRead& read);
  void AskForVcd(const StripeletTokenParam& token);

 private:
  friend AsyncOp;
  void Run(int);
  void Send(int err);
  void Replied(int err);
  // On an RPC thread.
  static int Receive(void* op, int length, bool hasRdmaPayload, int* numIov, iovec** iov);

  int tries_ = 0;
  sorngateway::VcdDataReadResponse reply_;
  std::unique_ptr<uint8_t[]> sealed_;
  iovec iov_ = {};
  SendReqToSORNGwWA gateway_;
  Pause pause_;
};

}  // namespace vexa::fs
