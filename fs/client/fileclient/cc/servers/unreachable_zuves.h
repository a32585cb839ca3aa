// The ZUVE servers that were unreachable of late, as the clients of this machine tell each other
// through a small file, so that a new process asks the others first. The file serves eight
// clusters; the ninth takes the place of the oldest one.
//
// Anyone may have written the file: what can't be true in it counts as absent, and it only changes
// the order in which known servers are asked.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/servers/zuve_client.h"

namespace vexa::fs {

// Of one cluster. No state of its own; any thread may call it.
class UnreachableZuves {
 public:
  // The usual file: that of the machine when it runs a host-statistics service, else the user's.
  static std::string FileOf(bool hostStatsLocal);

  UnreachableZuves(std::string file, std::string clusterName)
      : file_(std::move(file)), clusterName_(std::move(clusterName)) {}

  struct Record {
    std::vector<ZuveAddress> zuves = {};
    int additionalPorts = 0;  // all servers of the cluster listen on so many after their own

    bool Has(const ZuveAddress& zuve) const;
  };

  // Empty without a valid record.
  Record Read() const;
  // Whether the file has other addresses or ports after the servers' own.
  bool Differs(const Record& record) const;
  // Replaces the file as a whole. 0 or an errno.
  int Write(const Record& record) const;
  int64_t ModTime() const;  // seconds; 0 when there is none

 private:
  const std::string file_;
  const std::string clusterName_;
};

}  // namespace vexa::fs
