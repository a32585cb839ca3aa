// Where the tier has a volume's data, found out without the volume's gateway. A table of the
// platform's, the volume's vcd map, names the object that holds each piece (vcd), and the cloud SDK
// the files in which the object lies.
//
// Only the object store's gateway asks that way, and only for erasure-coded tiers. Everybody else,
// and it as well where a volume lacks something for it, asks the volume's gateway.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "fs/client/fileclient/cc/inode.h"
#include "fs/client/fileclient/cc/tiers/cloudsdk.h"
#include "fs/client/fileclient/cc/tiers/tierrecord.h"
#include "fs/proto/sorngateway.pb.h"

namespace vexa::fs {

// The map of one volume, open, with the SDK's client for it. Whoever looks something up shares it,
// so it stays whole when the volume is forgotten meanwhile. Any thread may call it.
class VcdMap {
 public:
  // Null, with a trace, when something is missing. Waits.
  static std::shared_ptr<const VcdMap> Open(VexClient& client, uint32_t volId);

  VcdMap(const CloudSdk* sdk, void* ecClient) : sdk_(*sdk), ecClient_(ecClient) {}
  ~VcdMap() { sdk_.deleteECClient(ecClient_); }
  VcdMap(const VcdMap&) = delete;
  VcdMap& operator=(const VcdMap&) = delete;

  // Appends the places of these pieces, in order and without access tokens. Waits. ENOENT when the
  // map lacks one.
  int Locate(const std::vector<LocalVcdid>& vcds,
             sorngateway::GetVcdLocationsResponse* locations) const;

 private:
  int BatchGetForLVcdids(const std::vector<LocalVcdid>& vcds,
                         std::vector<sorngateway::ClVcdMapEntryVal>* entries) const;
  int GetObjectLocationInfo(const sorngateway::ClVcdMapEntryVal& entry, VcdLoc* location) const;

  const CloudSdk& sdk_;
  void* const ecClient_;
  InodeRef table_;
};

// Whether this process looks up places itself where it can.
bool UsesVcdMaps();
// The map of a file's volume; null when the gateway has to be asked. Waits. The client remembers
// either answer for ten minutes.
std::shared_ptr<const VcdMap> GetVcdMap(VexClient& client, const Fid& fid);

}  // namespace vexa::fs
