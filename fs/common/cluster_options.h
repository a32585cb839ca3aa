// What the cluster list says about the security of each cluster, as items like "secure=false".
#pragma once

#include <array>
#include <atomic>
#include <map>
#include <optional>
#include <string>

#include "fs/common/mutex.h"

namespace vexa::fs {

enum ClusterConfKeyType {
  SecurityKey,
  ZuveHttpsPortKey,
  UseKerberoseKey,
  DisableReplayDetectionKey,
  ZuvePrincipalKey,
  IPv6Support,
  OpMaxKeyType
};

// Any thread may call it. Upper and lower case matter in cluster names here, unlike in the cluster
// list. An option that a cluster doesn't set has its default; for instance, clusters are secure
// unless the list says otherwise. Before a list has been read, queries return false and -1.
//
// Functions that return an int give 0 or an errno, and say on standard error what is wrong.
class VexaClusterOptions {
 public:
  // An option keeps its first value, except IPv6Support. Setting the same value again is fine.
  int SetClusterOption(const char* clusterName, const char* key, const char* value);
  // ENOMEM when `value`, of `n` bytes, is too small.
  int GetClusterOption(const char* clusterName, const char* key, char* value, int n);
  // Numbers, and booleans as 0 and 1; -1 when nothing is known.
  int GetIntValue(const char* clusterName, ClusterConfKeyType key);

  bool IsSecurityEnabled(const char* clusterName);
  bool IsUseKerberoseEnabled(const char* clusterName);
  bool IsReplayDetectionDisabled(const char* clusterName);
  int GetZuveHttpsPort(const char* clusterName);
  int GetZuvePrincipal(const char* clusterName, char* value, int n);

  bool IsParsingDone() const { return isParsingDone_.load(std::memory_order_acquire); }
  void SetParsingDone() { isParsingDone_.store(true, std::memory_order_release); }

 private:
  std::string Get(const std::string& clusterName, int key);

  std::atomic<bool> isParsingDone_{false};
  Mutex mtx_;
  std::map<std::string, std::array<std::optional<std::string>, OpMaxKeyType>> options_
      VEXA_GUARDED_BY(mtx_);
};

// The options of the calling thread's RPC instance.
VexaClusterOptions& MyClusterOptions();

// For readers of a cluster list: `option` is one of a cluster's items, "name=value".
int ParseClusterOptions(const char* clusterName, const char* option);
void SetClusterConfParsingDone();

}  // namespace vexa::fs
