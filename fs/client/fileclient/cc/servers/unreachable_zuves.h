// A small file in which the clients of this machine record which ZUVE servers were unreachable
// lately, so that a new process asks the others first. It has room for eight clusters; another one
// replaces the oldest.
//
// Any user may have written the file. So impossible values are ignored, and the file only changes
// the order in which known servers are asked.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/servers/zuve_client.h"

namespace vexa::fs {

// The record of one cluster. It has no state of its own; any thread may call it.
class UnreachableZuves {
 public:
  // The default path: the machine's file if it runs a host-statistics service, else the user's.
  static std::string FileOf(bool hostStatsLocal);

  UnreachableZuves(std::string file, std::string clusterName)
      : file_(std::move(file)), clusterName_(std::move(clusterName)) {}

  struct Record {
    std::vector<ZuveAddress> zuves = {};
    // All servers of the cluster also listen on this many ports after their own.
    int additionalPorts = 0;

    bool Has(const ZuveAddress& zuve) const;
  };

  // Empty when there is no valid record.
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
