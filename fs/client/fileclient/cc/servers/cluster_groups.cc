/*
 * Turns a cluster group into two files under the home's conf directory: a global cluster list and
 * a file of root certificates. GetCGInfoAndUpdateGlobalConf fetches the group and hands it to
 * UpdateGlobalNsClusters, which a caller that already has a group can use directly. The list is
 * built as text, with the default cluster at its head, and then installed. Only after that is the
 * parser in `ccp` pointed to it and the certificate file written, so a failed install leaves both
 * as they were.
 */
#include "fs/client/fileclient/cc/servers/cluster_groups.h"

#include <openssl/err.h>
#include <openssl/pem.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <sstream>
#include <vector>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/config/conf_paths.h"
#include "fs/client/fileclient/cc/config/fcclusterconf.h"
#include "fs/client/fileclient/cc/servers/zuve_client.h"
#include "fs/common/ipaddr.h"
#include "fs/common/newfile.h"
#include "fs/common/security.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/common/util.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/zuve.pb.h"
#include "fs/proto/zuve_procs.h"

namespace vexa::fs {

// Looked at in each update before a file is read or written. Setting it doesn't take back a list
// that is already installed.
bool g_ignoreClusterGroup = false;

static constexpr size_t kMaxLine = 4095;  // the longest that readers of the list accept

// ---- The text of the list

std::string ZuveIpsString(const google::protobuf::RepeatedPtrField<ZUVENodeIpPorts>& nodes,
                          size_t maxLen) {
  std::string text;
  bool isWhole = true;
  for (const ZUVENodeIpPorts& node : nodes) {
    bool isFirst = true;
    const auto add = [&](const IpAddr& ip, int32_t port) {
      // The port field is signed; the cast maps a negative value to the upper half of the port
      // range, so -1536 gives 64000.
      const std::string item = ip.toString() + ":" + std::to_string(static_cast<uint16_t>(port));
      if (!ip.valid()) return;
      if (text.size() + 1 + item.size() > maxLen) {
        isWhole = false;
        return;
      }
      // A semicolon begins the next node, a space another address of the same node. Because
      // isFirst changes only when an address was added, a node whose first address is invalid or
      // too long still gets its semicolon.
      if (!text.empty()) text += isFirst ? ' ' : ';';
      text += item;
      isFirst = false;
    };
    for (const auto* servers : {&node.internalipports(), &node.externalipports()}) {
      for (const IPPort& server : *servers) {
        for (const int32_t host : server.hosts()) {
          add(IpAddr(static_cast<uint32_t>(host)), server.port());
        }
        for (const IpAddrMsg& msg : server.hostipaddrs()) {
          IpAddr ip;
          ip.CopyFrom(msg);
          add(ip, server.port());
        }
      }
    }
  }
  if (!isWhole) {
    TRACE(Cidcache, ERROR, "Received Zuves Nodes(%d) Info is more than allocated Len %zu",
          nodes.size(), maxLen);
  }
  return text;
}

// Empty for a cluster that can't be in the list: without servers, or with a text that would break
// the line.
static std::string LineOf(const zuve::ClusterGroupConf& cluster) {
  const std::string start = cluster.clustername() + " secure=true ";
  // The servers may fill what the name leaves of the line: for a cluster "east", `start` has 17
  // characters and 4078 remain. std::min keeps the unsigned difference from wrapping round when
  // `start` alone is too long; the limit is then 0.
  const std::string servers =
      cluster.zuvenodeipports().empty()
          ? cluster.zuveips()
          : ZuveIpsString(cluster.zuvenodeipports(), kMaxLine - std::min(kMaxLine, start.size()));
  const std::string line = start + servers;
  // A name ends at the first space, and a line that starts with # is skipped; GlobalClusterList
  // reads the local list that way, too. Such a name would be cut short or lost.
  const bool isNamed = !cluster.clustername().empty() && cluster.clustername()[0] != '#' &&
                       cluster.clustername().find_first_of(" \t\r\n") == std::string::npos;
  if (isNamed && !servers.empty() && line.size() <= kMaxLine &&
      line.find('\n') == std::string::npos) {
    return line + "\n";
  }
  TRACE(Cidcache, ERROR, "Cluster %s of the group can't be listed, %u characters of servers",
        cluster.clustername().c_str(), static_cast<unsigned>(servers.size()));
  return "";
}

// The default cluster comes first.
static std::vector<const zuve::ClusterGroupConf*> InOrder(const ClusterGroup& group,
                                                          const std::string& defaultCluster) {
  std::vector<const zuve::ClusterGroupConf*> clusters;
  // The first pass takes one cluster with the default name, the second the others in the group's
  // order. Further entries with the default name are dropped. The pointers lead into `group`,
  // which must outlive the result.
  for (const bool isDefault : {true, false}) {
    for (const zuve::ClusterGroupConf& cluster : group) {
      if ((cluster.clustername() == defaultCluster) != isDefault) continue;
      clusters.push_back(&cluster);
      if (isDefault) break;
    }
  }
  return clusters;
}

std::string GlobalClusterList(const ClusterGroup& group, const std::string& defaultCluster,
                              const std::string& localList) {
  std::string list;
  std::vector<std::string> names;
  for (const zuve::ClusterGroupConf* cluster : InOrder(group, defaultCluster)) {
    const std::string line = LineOf(*cluster);
    // A cluster that can't be listed leaves no name here, so the host's own line for it is kept
    // below.
    if (!line.empty()) names.push_back(cluster->clustername());
    list += line;
  }
  std::istringstream lines(localList);
  for (std::string line; std::getline(lines, line);) {
    const size_t start = line.find_first_not_of(' ');
    if (start == std::string::npos || line[start] == '#') continue;
    // In a line with nothing but a name, find gives npos, which std::min turns into the line's
    // length. The rest is then empty.
    const size_t end = std::min(line.find(' ', start), line.size());
    const std::string name = line.substr(start, end - start);
    if (std::find(names.begin(), names.end(), name) != names.end()) continue;
    list += name + " " + line.substr(std::min(end + 1, line.size())) + "\n";
  }
  return list;
}

// ---- Files

namespace {

// Replaces the file `path`, which all users may read. False after a message.
bool Install(const std::string& path, std::string_view content) {
  NewFile file(path);
  int err = file.Write(content);
  // Threads may be reading the list.
  const auto rename = [](const char* from, const char* to) {
    return ccp.load()->RenameGlobalClusterConfFile(from, to);
  };
  // The rename goes through the parser, so `ccp` must be set by now; UpdateGlobalNsClusters has
  // checked that.
  if (!err) err = file.Replace(rename);
  if (err) TRACE(Cidcache, ERROR, "Failed to write to file:%s err: %d", path.c_str(), err);
  return !err;
}

// Appends the first certificate that the cluster names.
void SaveClusterCert(const zuve::ClusterGroupConf& cluster, FILE* truststore) {
  const std::string& text = cluster.rootcacontent();
  if (text.empty() || !truststore) return;
  // A stream opened with "r" doesn't write to its buffer, which is why the const text can be lent
  // to it.
  FILE* const in = fmemopen(const_cast<char*>(text.data()), text.size(), "r");
  if (!in) return;
  X509* const certificate = PEM_read_X509(in, nullptr, nullptr, nullptr);
  if (!certificate || PEM_write_X509(truststore, certificate) != 1) {
    TRACE(Cidcache, ERROR, "%s: err=%lu, cluster %s",
          certificate ? "PEM_write_X509" : "PEM_read_X509", ERR_get_error(),
          cluster.clustername().c_str());
  }
  if (certificate) X509_free(certificate);
  fclose(in);
}

std::string GlobalListPath() { return VexaHome() + "/conf/global-vexa-clusters.conf"; }
std::string TruststorePath() { return VexaHome() + "/conf/global-ssl-truststore"; }

}  // namespace

void UpdateGlobalNsClusters(const ClusterGroup& group, bool isNfs4Server) {
  // Loaded once, so that the default name comes from the same parser that is later given the new
  // list.
  FCClusterConfParser* const clusters = ccp;
  if (g_ignoreClusterGroup || !clusters) return;
  const char* name = clusters->GetDefaultClusterName();
  const std::string defaultCluster = name ? name : "";

  constexpr size_t kMaxList = 16 << 20;
  const std::string localPath = GetClusterConfFile();
  std::string localList;
  // An unreadable local list is logged but doesn't stop the update: the group's clusters are still
  // written.
  if (const int err = ReadFileHead(localPath, kMaxList, &localList)) {
    TRACE(Cidcache, ERROR, "Failed to open %s err: %d", localPath.c_str(), err);
  }
  char* certificates = nullptr;
  size_t length = 0;
  FILE* const truststore = open_memstream(&certificates, &length);
  for (const zuve::ClusterGroupConf* cluster : InOrder(group, defaultCluster)) {
    // On an NFS server, too, a cluster without a ticket has its certificate collected.
    if (isNfs4Server && cluster->has_serverticket()) {
      Security::GetSecurityInstance()->SetTicketAndKeyWithEncodedString(
          cluster->clustername().c_str(), cluster->serverticket().c_str());
    } else {
      SaveClusterCert(*cluster, truststore);
    }
  }
  // The buffer and its length are settled only when the memory stream is flushed or closed, so
  // this must come before their use below. The buffer is then ours to free.
  if (truststore) fclose(truststore);
  if (Install(GlobalListPath(), GlobalClusterList(group, defaultCluster, localList))) {
    clusters->SetNewClusterConfFile(GlobalListPath().c_str());
    // If no certificate was collected, an earlier truststore stays in place.
    if (length > 0) Install(TruststorePath(), {certificates, length});
  }
  free(certificates);
}

void RemoveGlobalNsClusters() {
  // The results aren't looked at, so a file that doesn't exist makes no difference.
  unlink(GlobalListPath().c_str());
  unlink(TruststorePath().c_str());
}

int GetCGInfoAndUpdateGlobalConf(VexClient& client, zuve::ClusterGroupListResponse* reply) {
  zuve::ClusterGroupListRequest request;
  int err = client.AddCredentials(request.mutable_creds());
  if (!err) {
    err = client.zuve().Call(zuve::ClusterGroupListProc, request, reply, {.retryNotFound = true});
  }
  if (err) {
    const std::string text = std::string(
                                 "GetCGInfoAndUpdateGlobalConf: Failed to fetch CGInfo "
                                 "with error ") +
                             STRERROR(err) + " (" + std::to_string(err) + ")";
    TRACE(Cidcache, ERROR, "%s", text.c_str());
    // Drops whatever a failed call may have put in the reply, so that it holds just the error.
    reply->Clear();
    reply->set_status(err);
    reply->set_errmsg(text);
    return err;
  }
  // An empty group leaves the files alone and still counts as success.
  if (!reply->ccconfs().empty()) UpdateGlobalNsClusters(reply->ccconfs(), false);
  return 0;
}

}  // namespace vexa::fs
