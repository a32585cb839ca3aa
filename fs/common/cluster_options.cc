/*
 * Keeps, for each RPC instance, a map from cluster name to the option values set for it, as text,
 * with one table of defaults behind it. ParseClusterOptions splits an item and hands it to
 * SetClusterOption, which checks it against the table and stores it under the mutex. Readers go
 * through Get, which takes the same mutex, and GetIntValue converts the text anew on each call.
 * They answer only after the parsing flag is set, by SetClusterOption or by
 * SetClusterConfParsingDone.
 */
#include "fs/common/cluster_options.h"

#include <strings.h>

#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "fs/common/cpuq.h"

namespace vexa::fs {

namespace {

enum class ValueType { Bool, Port, Text };

struct OptionRow {
  const char* name;
  ValueType type;
  const char* defaultValue;
  bool canOverride;
};

// The rows stand in the order of ClusterConfKeyType, because a key is used directly as the index:
// ZuveHttpsPortKey is 1, and row 1 is the port. A new key needs its row at the same place.
// Defaults must pass ToInt, since GetIntValue converts them like values that were set.
constexpr OptionRow kOptions[OpMaxKeyType] = {
    {"secure", ValueType::Bool, "true", false},
    {"zuveHttpsPort", ValueType::Port, "7443", false},
    {"kerberosEnable", ValueType::Bool, "false", false},
    {"disableReplayDetection", ValueType::Bool, "false", false},
    {"zuvePrincipal", ValueType::Text, "", false},
    {"IPv6Support", ValueType::Bool, "false", true},
};

int FindOption(const char* name) {
  int key = 0;
  while (key < OpMaxKeyType && strcasecmp(kOptions[key].name, name) != 0) ++key;
  return key;
}

// -1 for a value that the option can't have. Texts are all valid: 0.
int ToInt(int key, const char* value) {
  switch (kOptions[key].type) {
    case ValueType::Bool:
      return strcasecmp(value, "true") == 0 ? 1 : strcasecmp(value, "false") == 0 ? 0 : -1;
    case ValueType::Port: {
      const long port = strtol(value, nullptr, 10);
      return port >= 0 && port <= 65535 ? static_cast<int>(port) : -1;
    }
    case ValueType::Text:
      break;
  }
  return 0;
}

}  // namespace

int VexaClusterOptions::SetClusterOption(const char* clusterName, const char* key,
                                         const char* value) {
  if (!clusterName || !key || !value) {
    fprintf(stderr, "Invalid Option. Either clusterName or key or value is NULL\n");
    return EINVAL;
  }
  // Set before the item is checked, so queries are answered from the first item on, even if that
  // one is refused below.
  SetParsingDone();
  const int k = FindOption(key);
  if (k == OpMaxKeyType || ToInt(k, value) < 0) {
    fprintf(stderr, "Invalid Option %s=%s for cluster: %s\n", key, value, clusterName);
    return EINVAL;
  }
  MutexLock l(mtx_);
  // For a new cluster this creates a row of empty entries. Those not set stay empty, and Get goes
  // on giving their defaults.
  std::optional<std::string>& stored = options_[clusterName][k];
  // The comparison below ignores case: after "true", "TRUE" returns 0 and the stored text stays
  // "true", while "false" is refused.
  if (!stored || kOptions[k].canOverride) {
    stored = value;
  } else if (strcasecmp(stored->c_str(), value) != 0) {
    fprintf(stderr, "Invalid Option, record already found, cannot override %s=%s for cluster: %s\n",
            key, value, clusterName);
    return EINVAL;
  }
  return 0;
}

// Returns a copy, so the text stays valid if another thread replaces the value once the lock is
// released. `key` is used as an index unchecked and must be below OpMaxKeyType.
std::string VexaClusterOptions::Get(const std::string& clusterName, int key) {
  MutexLock l(mtx_);
  const auto found = options_.find(clusterName);
  if (found != options_.end() && found->second[key]) return *found->second[key];
  return kOptions[key].defaultValue;
}

int VexaClusterOptions::GetClusterOption(const char* clusterName, const char* key, char* value,
                                         int n) {
  if (!clusterName || !key || !value) {
    fprintf(stderr, "Invalid Option. Either clusterName or key or value is NULL\n");
    return EINVAL;
  }
  if (!IsParsingDone()) {
    fprintf(stderr, "Error: GetClusterOption called without parsing Conf file\n");
    return EINVAL;
  }
  const int k = FindOption(key);
  if (k == OpMaxKeyType) {
    fprintf(stderr, "Invalid Key, cluster:%s, key:%s\n", clusterName, key);
    return EINVAL;
  }
  const std::string text = Get(clusterName, k);
  // One byte more for the closing zero: "7443" needs an `n` of 5. With 4 the call fails and
  // `value` isn't touched.
  const int required = static_cast<int>(text.size()) + 1;
  if (n < required) {
    fprintf(stderr, "The size of buffer provided = %d is less than required = %d\n", n, required);
    return ENOMEM;
  }
  memcpy(value, text.c_str(), static_cast<size_t>(required));
  return 0;
}

int VexaClusterOptions::GetIntValue(const char* clusterName, ClusterConfKeyType key) {
  if (!clusterName) {
    fprintf(stderr, "GetIntValue Error: clusterName is NULL\n");
    return -1;
  }
  if (!IsParsingDone()) {
    fprintf(stderr, "Error: GetIntValue called without parsing Conf file\n");
    return -1;
  }
  // Stored values have passed ToInt, so -1 comes only from the checks above. For zuvePrincipal the
  // result is 0, whatever its text.
  return ToInt(key, Get(clusterName, key).c_str());
}

bool VexaClusterOptions::IsSecurityEnabled(const char* clusterName) {
  return GetIntValue(clusterName, SecurityKey) == 1;
}

bool VexaClusterOptions::IsUseKerberoseEnabled(const char* clusterName) {
  return GetIntValue(clusterName, UseKerberoseKey) == 1;
}

bool VexaClusterOptions::IsReplayDetectionDisabled(const char* clusterName) {
  return GetIntValue(clusterName, DisableReplayDetectionKey) == 1;
}

int VexaClusterOptions::GetZuveHttpsPort(const char* clusterName) {
  return GetIntValue(clusterName, ZuveHttpsPortKey);
}

int VexaClusterOptions::GetZuvePrincipal(const char* clusterName, char* value, int n) {
  return GetClusterOption(clusterName, kOptions[ZuvePrincipalKey].name, value, n);
}

VexaClusterOptions& MyClusterOptions() {
  static auto* options = new VexaClusterOptions[kMaxInstances];  // outlives every thread
  return options[MyInstance()];
}

int ParseClusterOptions(const char* clusterName, const char* option) {
  if (!clusterName || !option) {
    fprintf(stderr, "Invalid Option. Either clusterName or Option is NULL\n");
    return EINVAL;
  }
  const char* sign = strchr(option, '=');
  if (!sign) {
    fprintf(stderr, "Invalid Option: %s for cluster: %s\n", option, clusterName);
    return EINVAL;
  }
  // Only the first '=' splits, so a value may contain others. The temporary key lives until
  // SetClusterOption returns.
  return MyClusterOptions().SetClusterOption(clusterName, std::string(option, sign).c_str(),
                                             sign + 1);
}

void SetClusterConfParsingDone() { MyClusterOptions().SetParsingDone(); }

}  // namespace vexa::fs
