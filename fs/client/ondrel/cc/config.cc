#include "fs/client/ondrel/cc/config.h"

#include <strings.h>

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <limits>
#include <string_view>

#include "fs/proto/ondrel.pb.h"
#include "fs/server/common/murmur.h"

namespace vexa::fs {
namespace {

constexpr uint64_t kClientIdSeed = 0x7fffffff;
constexpr int32_t kMinRpcTimeoutMs = 30000;
constexpr int32_t kMaxMessageSize = 1000000000;

int SetString(const char* value, std::string* out) {
  *out = value;
  return 0;
}

const char* ResetName(AutoResetOffset reset) {
  switch (reset) {
    case RESET_LATEST_OFFSET:
      return "latest";
    case RESET_EARLIEST_OFFSET:
      return "earliest";
    case RESET_NONE:
      return "none";
  }
  return "invalid";
}

void PrintLine(const std::string& name, const char* value) {
  printf("%s: \t%s\n", name.c_str(), value);
}
void PrintLine(const std::string& name, const std::string& value) {
  PrintLine(name, value.empty() ? "(null)" : value.substr(0, 127).c_str());
}
void PrintLine(const std::string& name, bool value) { PrintLine(name, value ? "true" : "false"); }
void PrintLine(const std::string& name, int64_t value) {
  PrintLine(name, std::to_string(value).c_str());
}

}  // namespace

int OndrelConfig::SetConfigParam(const char* name, const char* value) {
  if (!name || !value) {
    fprintf(stderr, "OndrelConfig::SetConfigParam param %s, value %s cannot be NULL\n",
            name ? name : "(null)", value ? value : "(null)");
    return EINVAL;
  }
  if (!*name || !*value) {
    fprintf(stderr, "OndrelConfig::SetConfigParam param %s, value %s cannot be empty string\n",
            name, value);
    return EINVAL;
  }
  const OndrelConfigDefaults& keys = OndrelConfigDefaults::default_instance();
  const std::string_view key = name;
  if (key == keys.clientid()) {
    SetClientId(value);
    return 0;
  }
  if (key == keys.rpctimeout()) return SetRpcTimeout(name, value);
  if (key == keys.hardmount()) return GetBool(value, &hardMount_);
  if (key == keys.parallelflushersperpartition()) {
    return GetBool(value, &parallelFlushersPerPartition_);
  }
  if (key == keys.buffermemory()) return GetInt64(value, &bufferMaxSize_);
  if (key == keys.buffertime()) return GetInt64(value, &bufferMaxMillis_);
  if (key == keys.metadatamaxage()) {
    int64_t ms;
    const int err = GetInt64(value, &ms);
    if (!err) SetMetadataMaxAgeMillis(ms);
    return err;
  }
  if (key == keys.producerdefaultstream()) return SetString(value, &producerDefaultStreamName_);
  if (key == keys.maxmessagesize()) return SetMaxMessageSize(value);
  if (key == keys.groupid()) return SetString(value, &groupId_);
  if (key == keys.autocommitenabled()) return GetBool(value, &autoCommitEnabled_);
  if (key == keys.autocommitinterval()) return GetInt64(value, &autoCommitIntervalMS_);
  if (key == keys.fetchmsgmaxbytesperpartition()) {
    return GetInt32(value, &fetchMsgMaxBytesPerPartition_);
  }
  if (key == keys.fetchmsgmaxbytes()) return GetInt32(value, &fetchMsgMaxBytes_);
  if (key == keys.fetchminbytes()) return GetInt32(value, &fetchMinBytes_);
  if (key == keys.autooffsetreset()) return SetAutoOffsetReset(value);
  if (key == keys.consumerdefaultstream()) return SetString(value, &consumerDefaultStreamName_);
  if (key == keys.negativeoffsetoneof()) return GetBool(value, &negativeOffsetOnEof_);
  if (key == keys.maxpollrecords()) return GetInt32(value, &maxPollRecords_);
  fprintf(stderr, "OndrelConfig invalid param_name %s (value %s)\n", name, value);
  return EINVAL;
}

void OndrelConfig::SetClientId(const std::string& id) {
  clientId_ = id;
  clientIdNum_ = MurmurHash64A(id.data(), static_cast<int>(id.size()), kClientIdSeed);
}

void OndrelConfig::SetMetadataMaxAgeMillis(int64_t ms) {
  metadataMaxAgeMillis_ = ms;
  unknownTopicsScanInterval_ = ms < 100000 ? 10000 : ms / 10;
}

int OndrelConfig::SetRpcTimeout(const char* name, const char* value) {
  int32_t ms;
  if (const int err = GetInt32(value, &ms)) return err;
  if (ms < kMinRpcTimeoutMs) {
    fprintf(stderr, "OndrelConfig::SetConfigParam param %s, invalid value %d, must be atleast %d\n",
            name, ms, kMinRpcTimeoutMs);
    return EINVAL;
  }
  rpcTimeoutMs_ = ms;
  return 0;
}

int OndrelConfig::SetMaxMessageSize(const char* value) {
  int32_t size;
  if (const int err = GetInt32(value, &size)) return err;
  if (size > kMaxMessageSize) return EINVAL;
  maxMessageSize_ = size;
  return 0;
}

int OndrelConfig::SetAutoOffsetReset(const char* value) {
  for (const AutoResetOffset reset : {RESET_LATEST_OFFSET, RESET_EARLIEST_OFFSET, RESET_NONE}) {
    if (strcmp(value, ResetName(reset)) == 0) {
      autoOffsetReset_ = reset;
      return 0;
    }
  }
  fprintf(stderr, "OndrelConfig::SetAutoOffsetReset %s is invalid (latest/earliest/none)\n", value);
  return EINVAL;
}

int OndrelConfig::GetBool(const char* value, bool* out) {
  const bool yes = strcasecmp(value, "true") == 0;
  if (!yes && strcasecmp(value, "false") != 0) return EINVAL;
  *out = yes;
  return 0;
}

int OndrelConfig::GetInt64(const char* value, int64_t* out) {
  if (strlen(value) > 19) {
    fprintf(stderr, "OndrelConfig::GetInt64 %s cannot be a long\n", value);
    return EINVAL;
  }
  int64_t number = 0;
  for (const char* c = value; *c; ++c) {
    if (*c < '0' || *c > '9') return EINVAL;
    const int digit = *c - '0';
    if (number > (std::numeric_limits<int64_t>::max() - digit) / 10) {
      fprintf(stderr, "OndrelConfig::GetInt64 value %s, negative value not allowed\n", value);
      return EINVAL;
    }
    number = number * 10 + digit;
  }
  *out = number;
  return 0;
}

int OndrelConfig::GetInt32(const char* value, int32_t* out) {
  int64_t number = std::numeric_limits<int64_t>::max();
  if (strlen(value) <= 10) {
    if (const int err = GetInt64(value, &number)) return err;
  }
  if (number > std::numeric_limits<int32_t>::max()) {
    fprintf(stderr, "OndrelConfig::GetInt32 %s cannot be an int\n", value);
    return EINVAL;
  }
  *out = static_cast<int32_t>(number);
  return 0;
}

void OndrelConfig::Print() const {
  const OndrelConfigDefaults& keys = OndrelConfigDefaults::default_instance();
  printf("***** Printing StreamsConfiguration *****\n");
  PrintLine(keys.clientid(), clientId_);
  PrintLine(keys.rpctimeout(), int64_t{rpcTimeoutMs_});
  PrintLine(keys.hardmount(), hardMount_);
  PrintLine(keys.parallelflushersperpartition(), parallelFlushersPerPartition_);
  PrintLine(keys.buffermemory(), bufferMaxSize_);
  PrintLine(keys.buffertime(), bufferMaxMillis_);
  PrintLine(keys.metadatamaxage(), metadataMaxAgeMillis_);
  PrintLine(keys.producerdefaultstream(), producerDefaultStreamName_);
  PrintLine(keys.maxmessagesize(), int64_t{maxMessageSize_});
  PrintLine(keys.groupid(), groupId_);
  PrintLine(keys.autocommitenabled(), autoCommitEnabled_);
  PrintLine(keys.autocommitinterval(), autoCommitIntervalMS_);
  PrintLine(keys.fetchmsgmaxbytesperpartition(), int64_t{fetchMsgMaxBytesPerPartition_});
  PrintLine(keys.fetchminbytes(), int64_t{fetchMinBytes_});
  PrintLine(keys.autooffsetreset(), ResetName(autoOffsetReset_));
  PrintLine(keys.consumerdefaultstream(), consumerDefaultStreamName_);
  printf("***** Done printing StreamsConfiguration *****\n");
}

}  // namespace vexa::fs
