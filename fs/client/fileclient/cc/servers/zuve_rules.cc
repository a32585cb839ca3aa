// How to react to a ZUVE's answers, and how to read its lists of nodes, without I/O.
#include <algorithm>
#include <cerrno>

#include "fs/client/fileclient/cc/servers/reply_policy.h"
#include "fs/client/fileclient/cc/servers/server_address.h"
#include "fs/client/fileclient/cc/servers/zuve_client.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/zuve.pb.h"

namespace vexa::fs {

namespace {

constexpr int64_t kSecond = 1000;

// For a node that needs time: the next try asks it again.
ZuveVerdict SameZuve(int error, bool hard, ZuveTries* tries) {
  tries->count = hard ? std::min(tries->count + 1, kHardTries - 1) : tries->count + 1;
  if (!hard && (tries->allZuvesChecked || tries->count >= kSoftTries)) {
    return {.step = ZuveStep::kDone, .error = error};
  }
  return {.step = ZuveStep::kSameZuve,
          .error = error,
          .delay = {.ms = ZuveBackoffSecs(tries->count, hard) * kSecond}};
}

}  // namespace

ZuveVerdict JudgeZuveReply(int rpcError, int status, const ZuveRules& rules, bool hard,
                           ZuveTries* tries) {
  if (rpcError) {
    const bool final = FatalError(rpcError) || rpcError == ErrInvalidTicket ||
                       IsOutOfRoom(rpcError) || (rpcError == ENOSYS && rules.oldZuveIsAnswer);
    return {
        .step = final ? ZuveStep::kDone : ZuveStep::kNextZuve, .error = rpcError, .noAnswer = true};
  }
  switch (status) {
    case ESRCH:
      if (tries->toMaster) return SameZuve(status, hard, tries);
      return {.step = ZuveStep::kNextZuve, .error = status};
    case EROFS:
      tries->toMaster = true;
      return {.step = ZuveStep::kNextMaster, .error = status};
    case ErrServerRetry:
      if (rules.retryServerBusy) return {.step = ZuveStep::kNextZuve, .error = status};
      break;
    case ENOENT:
      if (rules.retryNotFound) return SameZuve(status, hard, tries);
      break;
    case EAGAIN:
      if (rules.retryNotFound || rules.retryAgain) return SameZuve(status, hard, tries);
      break;
    default:
      break;
  }
  return {.step = ZuveStep::kDone, .error = status};
}

ZuveVerdict AfterMove(const ZuveVerdict& before, bool allZuvesChecked, const ZuveRules& rules,
                      bool hard, ZuveTries* tries) {
  tries->allZuvesChecked = allZuvesChecked;
  // Waiting doesn't help when no node knows the procedure.
  if (allZuvesChecked && before.noAnswer && before.error == ENOSYS) {
    return {.step = ZuveStep::kDone, .error = ENOSYS};
  }
  if (allZuvesChecked && !hard) {
    const bool away = before.noAnswer || before.error == ESRCH;
    return {.step = ZuveStep::kDone, .error = away && !rules.tellWhy ? EAGAIN : before.error};
  }
  int seconds = 0;
  if (before.noAnswer && hard) {
    seconds = ZuveFastBackoffSecs(allZuvesChecked, tries->count, hard);
  } else if (allZuvesChecked) {
    seconds = 1;  // the nodes are reachable, and will soon have a master
  }
  return {.step = ZuveStep::kSameZuve, .error = before.error, .delay = {.ms = seconds * kSecond}};
}

// ---- Lists of nodes

std::vector<ZuveAddress> ZuveAddressesOf(const ClusterConfEntry& cluster) {
  std::vector<ZuveAddress> zuves;
  uint32_t node = 0;
  for (const ZUVEHost& host : cluster.hosts) {
    zuves.push_back({.ips = host.ips, .port = host.port, .node = node++});
  }
  return zuves;
}

std::vector<ZuveAddress> WithNextPorts(const std::vector<ZuveAddress>& zuves, int additionalPorts) {
  std::vector<ZuveAddress> all;
  for (const ZuveAddress& zuve : zuves) {
    if (zuve.ips.empty()) continue;
    for (int port = zuve.port; port <= std::min(zuve.port + additionalPorts, UINT16_MAX); ++port) {
      all.push_back(zuve);
      all.back().port = static_cast<uint16_t>(port);
    }
  }
  return all;
}

namespace {

using IPPorts = google::protobuf::RepeatedPtrField<IPPort>;

void Append(const IPPort& server, uint32_t node, bool reachable, bool isExternal,
            std::vector<ZuveAddress>* out) {
  ZuveAddress zuve{.node = node, .reachable = reachable};
  for (const int32_t ip : server.hosts()) zuve.ips.emplace_back(static_cast<uint32_t>(ip));
  for (const IpAddrMsg& msg : server.hostipaddrs()) {
    IpAddr ip;
    ip.CopyFrom(msg);
    if (ip.valid()) zuve.ips.push_back(ip);
  }
  if (zuve.ips.empty()) return;
  const auto append = [&](int32_t port) {
    if (port <= 0 || port > UINT16_MAX) return;
    zuve.port = static_cast<uint16_t>(port);
    out->push_back(zuve);
  };
  if (!isExternal) {  // the further ports are internal ones
    for (const int32_t port : server.additionalports()) append(port);
  }
  append(server.port());
}

}  // namespace

std::vector<ZuveAddress> ZuveAddressesOf(const zuve::ContainerRootLookupResponse& reply,
                                         int clientClass) {
  std::vector<ZuveAddress> zuves;
  uint32_t node = 0;
  const auto take = [&](const IPPorts& servers, const IPPorts& unreachable, bool reachable) {
    const int numReachable = std::max(servers.size() - unreachable.size(), 0);
    const int begin = reachable ? 0 : numReachable;
    const int end = reachable ? numReachable : servers.size();
    const bool isExternal = &servers == &reply.externalipports();
    for (int i = begin; i < end; ++i) Append(servers[i], node++, reachable, isExternal, &zuves);
  };
  for (const bool reachable : {true, false}) {
    if (clientClass & kInternalAddresses) {
      take(reply.ipports(), reply.unreachableipports(), reachable);
    }
    if (clientClass & kExternalAddresses) {
      take(reply.externalipports(), reply.unreachableextipports(), reachable);
    }
  }
  return zuves;
}

}  // namespace vexa::fs
