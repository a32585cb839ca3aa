// Data of the tier, read through the gateway.
#pragma once

#include <sys/uio.h>

#include <cstdint>
#include <memory>

#include "fs/client/fileclient/cc/async/steps.h"
#include "fs/client/fileclient/cc/servers/tiering_gateway_call.h"
#include "fs/client/fileclient/cc/tiers/tierrecord.h"
#include "fs/proto/sorngateway.pb.h"

namespace vexa::fs {

// The gateway encrypts the data if need be.
class TieredGatewayReadWA : public AsyncOp<TieredGatewayReadWA> {
 public:
  Fid chunk;
  sorngateway::VcdDataReadRequest request;  // credentials are added
  uint8_t* to = nullptr;  // null: the gateway only gets the data ready for a later read
  uint32_t length = 0;

  // Says what to read: bytes of a tier's file, or the cluster's data wherever it is. Not all files
  // can be asked for.
  static bool CanAskForObject(const TierFragRead& read);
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
};

}  // namespace vexa::fs
