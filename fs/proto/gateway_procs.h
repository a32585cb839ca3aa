// Procedures of the tiering gateway.
#pragma once

#include <cstdint>

namespace vexa::fs::sorngateway {

// Sixteen-bit numbers that pick a gateway procedure; 0 is a valid one here, so it can't stand for
// "none".
enum SORNGatewayProg : uint16_t {
  TierGatewayCmdProc = 0,
  VcdDataRecallProc = 1,
  GetVcdLocationsProc = 2,
  FidTransferProc = 3,
  VcdDataReadProc = 4,
  FileTransferProc = 5,
  GetVcdCookieProc = 9,
  IsVcdPresentProc = 10,
  CGAllocStripeProc = 1000,
  CGDeleteStripeProc = 1001,
};

}  // namespace vexa::fs::sorngateway
