// Clusters that DNS knows: each text record of the cluster's name is a line of a cluster list.
#include <arpa/nameser.h>
#include <netdb.h>
#include <resolv.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "fs/client/fileclient/cc/config/fcclusterconf.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"

namespace vexa::fs {

namespace {

// Joins the record's strings, each of which comes after its length.
std::string RecordText(const ns_rr& record) {
  const uint8_t* data = ns_rr_rdata(record);
  const int size = ns_rr_rdlen(record);
  std::string text;
  for (int pos = 0; pos < size;) {
    const int len = data[pos++];
    if (len > size - pos) {
      TRACE(LibHdfsFCClusterConf, ERROR,
            "QueryDns: Invalid string length received currstrlen %d, rdlen %d, parsedlen %d", len,
            size, pos);
      break;
    }
    text.append(reinterpret_cast<const char*>(data + pos), static_cast<size_t>(len));
    pos += len;
  }
  return text;
}

}  // namespace

int FCClusterConfParser::LookupClusterInDns(const char* cluster, const sockaddr_in* nameServer) {
  struct Resolver {
    ~Resolver() { res_nclose(&state); }
    struct __res_state state = {};
  } resolver;
  if (!cluster || res_ninit(&resolver.state) != 0) return -1;
  resolver.state.retrans = 2;  // seconds
  if (nameServer) {
    resolver.state.nsaddr_list[0] = *nameServer;
    resolver.state.nscount = 1;
  }

  uint8_t answer[8192];
  // The length is that of the whole answer, whether it fits or not.
  const int len =
      std::min<int>(res_nsearch(&resolver.state, cluster, ns_c_in, ns_t_txt, answer, sizeof answer),
                    sizeof answer);
  if (len < 0) {
    TRACE(LibHdfsFCClusterConf, ERROR, "QueryDns: res_query failed: %s",
          hstrerror(resolver.state.res_h_errno));
    return -1;
  }
  ns_msg message;
  if (ns_initparse(answer, len, &message) != 0) {
    TRACE(LibHdfsFCClusterConf, ERROR, "QueryDns: ns_initparse failed: %s", STRERROR(errno));
    return -1;
  }
  for (int i = 0; i < ns_msg_count(message, ns_s_an); ++i) {
    ns_rr record;
    if (ns_parserr(&message, ns_s_an, i, &record) != 0) {
      TRACE(LibHdfsFCClusterConf, ERROR, "QueryDns: ns_parserr failed: %s", STRERROR(errno));
      return -1;
    }
    if (ns_rr_type(record) != ns_t_txt) continue;
    const std::string line = RecordText(record);
    // Anyone on the network may have forged the answer, so it mustn't change a known cluster.
    const bool known = LookupCluster(std::string(ClusterNameOf(line)).c_str());
    ClusterConfEntry entry;
    if (ParseClusterLine(line, kMaxHosts, !known, &entry)) Add(std::move(entry));
  }
  return 0;
}

}  // namespace vexa::fs
