// The settings of a producer, a consumer or an administration object. Each of them keeps a copy:
// later changes of a configuration don't reach it. Only one thread at a time may change a
// configuration.
#pragma once

#include <cstdint>
#include <string>

#include "fs/client/ondrel/cc/magic.h"

namespace vexa::fs {

// Where a consumer starts without a committed position.
enum AutoResetOffset { RESET_NONE = 0, RESET_LATEST_OFFSET = 1, RESET_EARLIEST_OFFSET = 2 };

// How a consumer gets the changes of tables.
enum CDCOpenFormatType { COFT_NONE = 0, COFT_CDRECORD = 1, COFT_JSON = 2 };

class OndrelConfig : public OndrelMagic {
 public:
  OndrelConfig() : OndrelMagic(kConfig) { SetClientId(""); }

  // Sets the parameter `name`, such as "group.id". EINVAL, mostly with a line on standard error,
  // for unknown names and values that don't fit; nothing changes then.
  int SetConfigParam(const char* name, const char* value);
  // Prints to standard output.
  void Print() const;

  // EINVAL for other texts, and `out` stays as it was. Numbers have no sign, and "" is 0.
  static int GetBool(const char* value, bool* out);
  static int GetInt64(const char* value, int64_t* out);
  static int GetInt32(const char* value, int32_t* out);

  void SetClientId(const std::string& id);
  const std::string& clientId() const { return clientId_; }
  uint64_t clientIdNum() const { return clientIdNum_; }  // a hash of the id

  void SetMetadataMaxAgeMillis(int64_t ms);
  int64_t metadataMaxAgeMillis() const { return metadataMaxAgeMillis_; }
  // How often a consumer looks for topics that it has subscribed to and that don't exist yet.
  int64_t unknownTopicsScanInterval() const { return unknownTopicsScanInterval_; }

  // For the connection to the cluster. The first client of a process decides for all.
  int32_t rpcTimeoutMs_ = 300000;
  bool hardMount_ = true;

  // Producers.
  bool parallelFlushersPerPartition_ = true;
  bool isIdempotentProducer_ = false;
  int64_t bufferMaxSize_ = 32 << 20;  // also for what a consumer fetches ahead
  int64_t bufferMaxMillis_ = 3000;    // a record waits no longer than this
  std::string producerDefaultStreamName_;
  int32_t maxMessageSize_ = 1 << 20;

  // Consumers. Numbers of bytes and records are for one poll.
  std::string groupId_;
  bool autoCommitEnabled_ = true;
  int64_t autoCommitIntervalMS_ = 1000;
  int32_t fetchMsgMaxBytesPerPartition_ = 1 << 20;
  int32_t fetchMsgMaxBytes_ = 50 << 20;
  int32_t fetchMinBytes_ = 1;  // a poll waits for them, but no longer than the next field allows
  int32_t fetchMaxWaitMs_ = 500;
  AutoResetOffset autoOffsetReset_ = RESET_LATEST_OFFSET;
  std::string consumerDefaultStreamName_;
  bool negativeOffsetOnEof_ = false;  // a record with such an offset marks a partition's end
  int32_t maxPollRecords_ = -1;       // no limit
  CDCOpenFormatType cdcOFType_ = COFT_NONE;

 private:
  int SetRpcTimeout(const char* name, const char* value);
  int SetMaxMessageSize(const char* value);
  int SetAutoOffsetReset(const char* value);

  std::string clientId_;
  uint64_t clientIdNum_;
  int64_t metadataMaxAgeMillis_ = 300000;
  int64_t unknownTopicsScanInterval_ = 30000;
};

}  // namespace vexa::fs
