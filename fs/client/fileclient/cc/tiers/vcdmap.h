// Finds out where the tier has a volume's data, without the volume's gateway. A table of the
// platform, the volume's vcd map, names the object that holds each piece (vcd). The cloud SDK knows
// the files in which the object is.
//
// Only the object store's gateway does this, and only for erasure-coded tiers. All others ask the
// volume's gateway, and so does the object store's when a volume lacks something for it.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "fs/client/fileclient/cc/inode.h"
#include "fs/client/fileclient/cc/tiers/cloudsdk.h"
#include "fs/client/fileclient/cc/tiers/tierrecord.h"
#include "fs/proto/sorngateway.pb.h"

namespace vexa::fs {

// The open map of one volume, with the SDK's client for it. Lookups share it, so it stays usable
// when the volume is forgotten in the meantime. Any thread may call it.
class VcdMap {
 public:
  // Null, after a trace, when something is missing. Waits.
  static std::shared_ptr<const VcdMap> Open(VexClient& client, uint32_t volId);

  VcdMap(const CloudSdk* sdk, void* ecClient) : sdk_(*sdk), ecClient_(ecClient) {}
  ~VcdMap() { sdk_.deleteECClient(ecClient_); }
  VcdMap(const VcdMap&) = delete;
  VcdMap& operator=(const VcdMap&) = delete;

  // Appends the locations of these pieces, in order and without access tokens. Waits. ENOENT when
  // the map lacks one.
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

// Whether this process looks up locations itself if it can.
bool UsesVcdMaps();
// Gets the map of a file's volume; null when the gateway has to be asked. Waits. The client
// remembers either result for ten minutes.
std::shared_ptr<const VcdMap> GetVcdMap(VexClient& client, const Fid& fid);

}  // namespace vexa::fs
