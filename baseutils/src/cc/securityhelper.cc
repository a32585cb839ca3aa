#include "baseutils/src/cc/securityhelper.h"

#include <string.h>

#include <cerrno>
#include <utility>
#include <vector>

#include "fs/common/clock.h"
#include "fs/common/clusterconf.h"
#include "fs/common/security.h"
#include "fs/common/util.h"
#include "fs/common/workerpool.h"
#include "fs/proto/security.pb.h"
#include "fs/proto/zuve.pb.h"
#include "fs/proto/zuve_procs.h"

namespace vexa::fs {

namespace {

constexpr int64_t kNewMasterWaitMs = 3000;

// Asks one ZUVE after the other, until one gives a final answer.
template <typename Request, typename Reply>
int AskZuves(const ZuveServers& zuves, const char* name, uint16_t procId, const Request& request,
             Reply* reply) {
  for (int zuve = 0; zuve < zuves.count;) {
    reply->Clear();
    const int err = zuves.call(zuve, procId, request, reply);
    const int status = err ? 0 : reply->status();
    if (!err && !status) return 0;
    const std::string peer = zuves.addressOf ? zuves.addressOf(zuve) : std::to_string(zuve);
    if (err) {
      SecurityLog(1, "RPC to ZUVE %s failed with error: %d. Will try the next ZUVE..\n",
                  peer.c_str(), err);
      ++zuve;
      continue;
    }
    switch (status) {
      case ESRCH:  // it is becoming the master
        SecurityLog(1, "%s RPC to ZUVE %s failed with status: %d. Will try again..\n", name,
                    peer.c_str(), status);
        clk::SleepMs(kNewMasterWaitMs);
        break;
      case EROFS:  // it isn't the master
        SecurityLog(1, "%s RPC to ZUVE %s failed with status: %d. Will try the next ZUVE..\n", name,
                    peer.c_str(), status);
        ++zuve;
        break;
      case EPERM:
        SecurityLog(0,
                    "%s RPC to ZUVE %s failed with status: %d. The provided uid %d lacks "
                    "privileges to send this RPC.\n",
                    name, peer.c_str(), status, request.creds().uid());
        return status;
      default:
        SecurityLog(0, "%s RPC to ZUVE %s failed with status: %d. Exiting..\n", name, peer.c_str(),
                    status);
        return status;
    }
  }
  return EROFS;
}

std::string DefaultClusterName() {
  ClusterConfParser parser(nullptr);
  const char* name = parser.GetDefaultClusterName();
  return name ? name : "";
}

// Makes a ticket that never expires, for the user of another ticket.
int MakeTicket(Security* security, ServerKeyType type, const Key& key, const CredentialsMsg& user,
               TicketAndKey* ticket) {
  Security::TicketRequest request;
  request.uid = user.uid();
  request.gids.assign(user.gids().begin(), user.gids().end());
  request.expiryTime = Security::MAX_EXPIRY_TIME;
  return security->GenerateTicketAndKeyUsingServerKey(type, key, request, ticket);
}

void ApplyBlacklist(Security* security, const ZuveServers& zuves,
                    const zuve::GetServerKeyResponse& reply) {
  if (reply.blacklistedaes().empty()) return;
  std::vector<uint32_t> uids;
  std::vector<uint64_t> times;
  for (const zuve::BlacklistedAeMsg& ae : reply.blacklistedaes()) {
    uids.push_back(ae.id());
    times.push_back(ae.blacklisttime());
  }
  if (zuves.blacklist) {
    zuves.blacklist(uids, times);
  } else {
    security->UpdateBlacklistedAe(uids.data(), times.data(), static_cast<int>(uids.size()), false);
  }
}

// Stores all or nothing, because what is stored isn't fetched again as long as the process runs.
int InstallServerKeyAndTicket(Security* security, const std::string& clusterName,
                              const CredentialsMsg& user, const zuve::GetServerKeyResponse& reply) {
  if (reply.serverkey().key().size() != Security::kKeyLen) return EPROTO;
  TicketAndKey ticket;
  if (int err = MakeTicket(security, ServerKey, reply.serverkey(), user, &ticket)) return err;
  // Only the default cluster's keys open the tickets that come to this process.
  if (SameCluster(clusterName, DefaultClusterName())) {
    security->SetKey(ServerKey, reply.serverkey());
    if (reply.has_clusterkey()) security->SetKey(ClusterKey, reply.clusterkey());
  }
  return security->SetTicketAndKey(ServerKey, clusterName.c_str(), ticket);
}

int FetchServerKey(Security* security, const ZuveServers& zuves, const std::string& clusterName,
                   bool checkKeyPresence) {
  if (!security->vexaClusterOptions_.IsSecurityEnabled(clusterName.c_str())) return 0;
  Key key;
  TicketAndKey serverTicket;
  const int absent = checkKeyPresence ? security->GetKey(ServerKey, &key)
                                      : security->GetTicketAndKeyForCluster(
                                            ServerKey, clusterName.c_str(), &serverTicket);
  if (!absent) return 0;
  if (int err =
          security->SetTicketAndKeyFile(SecurityHelper::GetServerTicketFileLocation().c_str())) {
    return err;
  }
  if (int err = security->GetTicketAndKeyForCluster(ZuveKey, clusterName.c_str(), &serverTicket)) {
    return err;
  }

  zuve::GetServerKeyRequest request;
  zuve::GetServerKeyResponse reply;
  *request.mutable_creds() = serverTicket.usercreds();
  request.set_sendblacklistinfo(true);
  if (int err = AskZuves(zuves, "GetServerKeyRequest", zuve::GetServerKeyProc, request, &reply)) {
    return err;
  }
  ApplyBlacklist(security, zuves, reply);
  return InstallServerKeyAndTicket(security, clusterName, serverTicket.usercreds(), reply);
}

int FetchServerTicket(Security* security, const ZuveServers& zuves,
                      const std::string& curClusterName, const std::string& targetClusterName,
                      ServerKeyType type) {
  if (!security->vexaClusterOptions_.IsSecurityEnabled(curClusterName.c_str())) return 0;
  TicketAndKey ticket;
  if (security->GetTicketAndKeyForCluster(type, targetClusterName.c_str(), &ticket) == 0) return 0;
  if (int err = security->GetTicketAndKeyForCluster(ZuveKey, curClusterName.c_str(), &ticket)) {
    return err;
  }

  zuve::GetServerTicketRequest request;
  zuve::GetServerTicketResponse reply;
  *request.mutable_creds() = ticket.usercreds();
  request.set_clustername(targetClusterName);
  request.set_keytype(type);
  if (int err =
          AskZuves(zuves, "GetServerTicketRequest", zuve::GetServerTicketProc, request, &reply)) {
    return err;
  }
  if (reply.serverticket().encryptedticket().empty()) return EPROTO;
  return security->SetTicketAndKey(type, targetClusterName.c_str(), reply.serverticket());
}

}  // namespace

std::string SecurityHelper::GetServerTicketFileLocation() {
  return VexaHome() + "/conf/vexaserverticket";
}

int SecurityHelper::LoadVexaServerTicketEntries() {
  return Security::GetSecurityInstance()->SetTicketAndKeyFile(
      GetServerTicketFileLocation().c_str());
}

int SecurityHelper::AddNewVexaServerTicketEntries() {
  return Security::GetSecurityInstance()->AddNewVexaServerTicketEntries(
      GetServerTicketFileLocation().c_str());
}

int SecurityHelper::CheckTicketPresence(const char* clusterName, ServerKeyType type) {
  TicketAndKey ticket;
  return Security::GetSecurityInstance()->GetTicketAndKeyForCluster(type, clusterName, &ticket);
}

int SecurityHelper::CheckKeyPresence(ServerKeyType type) {
  Key key;
  return Security::GetSecurityInstance()->GetKey(type, &key);
}

int SecurityHelper::PopulateVexaServerKeyAwait(const ZuveServers& zuves,
                                               const std::string& clusterName) {
  return FetchServerKey(Security::GetSecurityInstance(), zuves, clusterName, false);
}

void SecurityHelper::PopulateVexaServerKey(ZuveServers zuves, std::string clusterName,
                                           bool checkKeyPresence, DispatchCallback cb, void* arg) {
  WorkerPool::RunForQueue(
      [security = Security::GetSecurityInstance(), zuves = std::move(zuves),
       clusterName = std::move(clusterName),
       checkKeyPresence] { return FetchServerKey(security, zuves, clusterName, checkKeyPresence); },
      cb, arg);
}

void SecurityHelper::PopulateVexaServerTicket(ZuveServers zuves, std::string curClusterName,
                                              std::string targetClusterName, ServerKeyType type,
                                              DispatchCallback cb, void* arg) {
  WorkerPool::RunForQueue([security = Security::GetSecurityInstance(), zuves = std::move(zuves),
                           cur = std::move(curClusterName), target = std::move(targetClusterName),
                           type] { return FetchServerTicket(security, zuves, cur, target, type); },
                          cb, arg);
}

int SecurityHelper::PopulateBrennUtilsTicket() {
  return PopulateBrennUtilsTicketForKey(GetServerTicketFileLocation(), ZuveKey);
}

int SecurityHelper::PopulateBrennUtilsTicketForKey(const std::string& serverTicketFile,
                                                   ServerKeyType type) {
  Security* const security = Security::GetSecurityInstance();
  if (int err = security->SetTicketAndKeyFile(serverTicketFile.c_str())) {
    SecurityLog(0, "Failed to set the server ticket file %s, err (%d) %s\n",
                serverTicketFile.c_str(), err, strerror(err));
    return -1;
  }
  const std::string clusterName = DefaultClusterName();
  TicketAndKey serverTicket, ticket;
  int err = security->GetTicketAndKeyForCluster(type, clusterName.c_str(), &serverTicket);
  if (err) {
    SecurityLog(0, "Could not find ticketandkey entry err (%d) %s\n", err, strerror(err));
    return -1;
  }
  // The file server knows the server ticket's user key, so that can seal this one.
  const Key& key = serverTicket.userkey();
  err = MakeTicket(security, BrennUtilKey, key, serverTicket.usercreds(), &ticket);
  if (!err) err = security->SetKey(BrennUtilKey, key);
  if (!err) err = security->SetTicketAndKey(BrennUtilKey, clusterName.c_str(), ticket);
  return err ? -1 : 0;
}

}  // namespace vexa::fs
