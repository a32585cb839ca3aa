// Reads data of the tier through the gateway.
#pragma once

#include <sys/uio.h>

#include <cstdint>
#include <memory>

#include "fs/client/fileclient/cc/async/steps.h"
#include "fs/client/fileclient/cc/servers/tiering_gateway_call.h"
#include "fs/client/fileclient/cc/tiers/tierrecord.h"
#include "fs/proto/sorngateway.pb.h"

namespace vexa::fs {

// The gateway encrypts the data if necessary.
class TieredGatewayReadWA : public AsyncOp<TieredGatewayReadWA> {
 public:
  Fid chunk;
  sorngateway::VcdDataReadRequest request;  // credentials are added
  uint8_t* to = nullptr;  // null: the gateway only gets the data ready for a later read
  uint32_t length = 0;

  // These say what to read: bytes of a tier's file, or a cluster's data wherever it is. The first
  // isn't possible for all files.
  static bool CanAskForObject(const TierFragRead& read);
  void AskForObject(const TierFragRead& read);
  void AskForVcd(const StripeletTokenParam& token);

 private:
  friend AsyncOp;
  void Run(int);
  void Send(int err);
  void Replied(int err);
  // Called on an RPC thread.
  static int Receive(void* op, int length, bool hasRdmaPayload, int* numIov, iovec** iov);

  int tries_ = 0;
  sorngateway::VcdDataReadResponse reply_;
  std::unique_ptr<uint8_t[]> sealed_;
  iovec iov_ = {};
  SendReqToSORNGwWA gateway_;
};

}  // namespace vexa::fs
