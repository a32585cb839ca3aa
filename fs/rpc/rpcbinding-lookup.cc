// Finding the binding for a peer, whether we want to call it or it called us.
//
// A server that we know by some of its addresses may appear with others, and a peer may call us
// before we call it. Peers are identified by address, port and process id, so that each still has
// only one binding.
#include <netinet/in.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <vector>

#include "fs/common/cluster_options.h"
#include "fs/common/security.h"
#include "fs/common/socketaddr.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/rpcheader.pb.h"
#include "fs/proto/security.pb.h"
#include "fs/rpc/rdmahelper.h"
#include "fs/rpc/rpcbinding.h"
#include "fs/rpc/rpclog.h"
#include "fs/rpc/rpcserver.h"

namespace vexa::fs {

// Finds or makes the binding that stands for a peer, and gives the sockets that peers open a place
// in one. Shared bindings are reached through a hash table with an entry for each address, guarded
// by wkBindingMtx. Our own calls (GetBindingTo) and incoming connections
// (FindExistingOrCreateAnon) both search it through FindOrMake, where the Asker limits which
// bindings may be shared. For an incoming socket, Accept then takes a slot from MakePlace and
// marks it connected or authenticating. Callers that can't share a binding get their own from
// CreateAnon, which doesn't put it in the table.
std::atomic<bool> isSecurityEnabled{false};

namespace {

// Different addresses, in the order in which they came.
struct IpList {
  IpAddr ips[RpcBinding::MaxIps];
  int count = 0;

  bool Contains(const IpAddr& ip) const {
    for (int i = 0; i < count; ++i) {
      if (ips[i].Equals(ip)) return true;
    }
    return false;
  }
  // Drops invalid addresses, repeats and those beyond MaxIps without notice. A count of 0
  // therefore means that no usable address was given, and ips[0] is the first valid one.
  void Add(const IpAddr& ip) {
    if (count < RpcBinding::MaxIps && ip.valid() && !Contains(ip)) ips[count++] = ip;
  }
  std::string ToString() const {
    std::string text;
    for (int i = 0; i < count; ++i) text += " " + ips[i].toString() + " ";
    return text;
  }
};

IpList AddressesOf(const RpcBinding& binding) {
  IpList list;
  // The acquire load keeps the reads of the slots after the read of their number.
  for (int i = 0; i < binding.numIps_.load(std::memory_order_acquire); ++i) {
    list.Add(binding.conn(i)->ip_);
  }
  return list;
}

// Two absent NAT addresses count as equal, but an absent one doesn't match a present one.
bool SameNat(const IpAddr& a, const IpAddr& b) { return a.valid() ? a.Equals(b) : !b.valid(); }

// The peer for which a binding is looked up.
struct Peer {
  IpList list;
  uint16_t port = 0;
  uint16_t listenPort = 0;
  IpAddr natIp;
  uint64_t peerId = 0;
  uint32_t flags = 0;
  bool isAnon = false;
  bool isSecure = false;
  const char* clusterName = nullptr;
  ServerKeyType keyType = ServerKey;
};

// Logs when a node has moved to another cluster. Its binding stays as it is: if the addresses now
// belong to another server, that is noticed when it connects.
void VerifyBinding(const RpcBinding& binding, const Peer& peer) {
  const char* const cluster = binding.clusterName();
  if (!cluster || !peer.clusterName || strcmp(cluster, peer.clusterName) == 0) return;
  const IpList known = AddressesOf(binding);
  const uint32_t flags = binding.flags_.load(std::memory_order_relaxed);
  // The XOR leaves the flags that differ, and only the external and client ones matter here.
  // Reporting fewer addresses is no change by itself: if A and B are known, a report of A alone
  // from the same process isn't logged.
  bool changed = binding.peerId_ != peer.peerId ||
                 ((flags ^ peer.flags) & (kRpcExternal | kRpcClient)) ||
                 peer.list.count > known.count;
  for (int i = 0; i < peer.list.count; ++i) changed |= !known.Contains(peer.list.ips[i]);
  if (!changed) return;
  RPCLOG(
      0,
      "This node was earlier reported as belonging to cluster %s, with the IP addresses:%s\n"
      "This node is now reported to belong to cluster %s and has the following IP addresses:%s\n",
      cluster, known.ToString().c_str(), peer.clusterName, peer.list.ToString().c_str());
}

bool IsSecure(const Peer& peer) {
  if (peer.isSecure) return true;
  // A named cluster is judged by the global switch or its own options, a peer without a cluster
  // name by whether this server is in a secure cluster.
  return peer.clusterName ? isSecurityEnabled.load(std::memory_order_relaxed) ||
                                MyClusterOptions().IsSecurityEnabled(peer.clusterName)
                          : RpcServer::partOfSecureCluster.load(std::memory_order_relaxed);
}

// Which of two connections that haven't authenticated makes room for another. Peers number their
// connections, and strangers can only repeat what a peer has sent: they have the lower number, or
// the same one later.
bool IsDroppedBefore(const RpcConnection& a, const RpcConnection& b) {
  // Example: of connections with peer numbers 3 and 5, 3 goes first. If both have 5 and our own
  // numbers are 10 and 12, then 12 goes first when knowPeerId_ is set, and 10 when it isn't.
  if (a.peerConnId_ != b.peerConnId_) return a.peerConnId_ < b.peerConnId_;
  return a.knowPeerId_ ? a.myConnId_ > b.myConnId_ : a.myConnId_ < b.myConnId_;
}

void AddRdmaConnection(RpcConnection* conn) {
  if (g_RdmaHelper->AddRdmaConnectionFunc) g_RdmaHelper->AddRdmaConnectionFunc(conn);
}

}  // namespace

// ================ The tables. wkBindingMtx is held

RpcConnection*& RpcBindingInstance::WellKnownChain(const IpAddr& ip, uint16_t port) {
  // The chain depends on the address and the port, so neither may change while a connection is in
  // the table: RemoveFromWKConnections would search another chain and leave the entry behind.
  return wellKnownConnections_[(ip.hash() + port) % kBindingTabSize];
}

// New entries go to the head, so FindWellKnown meets the latest one first. The connection's
// address, binding and port must be set before, as they choose the chain.
void RpcBindingInstance::AddToWKConnections(RpcConnection* conn) {
  RpcConnection*& head = WellKnownChain(conn->ip_, conn->binding_->port_);
  conn->wkNext_ = head;
  head = conn;
}

void RpcBindingInstance::RemoveFromWKConnections(RpcConnection* conn) {
  if (!conn->wellKnown_) return;
  // link is the pointer that leads to the current entry, either the head or a wkNext_, so the
  // first entry needs no special case. If the connection isn't in the chain, nothing is unlinked.
  RpcConnection** link = &WellKnownChain(conn->ip_, conn->binding_->port_);
  while (*link && *link != conn) link = &(*link)->wkNext_;
  if (*link) *link = conn->wkNext_;
  conn->wkNext_ = nullptr;
}

template <typename Accept>
RpcBinding* RpcBindingInstance::FindWellKnown(const IpAddr& ip, uint16_t port, const IpAddr& natIp,
                                              uint16_t listenPort, uint32_t flags, Accept accept) {
  // A chain can hold other addresses and ports with the same hash, and also several bindings for
  // the same address and port that differ in NAT address, listen port or process. Hence everything
  // is compared again, and accept decides what is left.
  for (RpcConnection* conn = WellKnownChain(ip, port); conn; conn = conn->wkNext_) {
    RpcBinding* const binding = conn->binding_;
    // Of the flags only kRpcClient has to agree, so a client and a server at the same address and
    // port have separate bindings.
    const uint32_t differs = binding->flags_.load(std::memory_order_relaxed) ^ flags;
    if (conn->ip_.Equals(ip) && binding->port_ == port && binding->listenPort_ == listenPort &&
        SameNat(binding->natIp_, natIp) && !(differs & kRpcClient) && accept(*binding)) {
      return binding;
    }
  }
  return nullptr;
}

RpcBinding* RpcBindingInstance::LookupWKBindingWithZeroPeerId(const IpAddr* ips, int numIps,
                                                              uint16_t port, const IpAddr& natIp,
                                                              uint16_t listenPort, uint32_t flags,
                                                              const RpcBinding::Asker& asker) {
  // Only bindings made without a process id match. FindOrMake tries this first, so that a peer
  // whose id is now known joins the binding made before that, rather than getting a second one.
  const auto unknownPeer = [&asker](const RpcBinding& binding) {
    return binding.peerId_ == 0 && binding.MayBeFor(asker);
  };
  for (int i = 0; i < numIps; ++i) {
    RpcBinding* const found = FindWellKnown(ips[i], port, natIp, listenPort, flags, unknownPeer);
    if (found) return found;
  }
  return nullptr;
}

RpcBinding* RpcBindingInstance::LookupWKBinding(const IpAddr& ip, uint16_t port,
                                                const IpAddr& natIp, uint16_t listenPort,
                                                uint32_t flags, uint64_t peerId, bool isAnon,
                                                const RpcBinding::Asker& asker) {
  // Several clients on one host share its addresses: only the process id tells them apart.
  const auto samePeer = [=, &asker](const RpcBinding& binding) {
    // This comes before the peer is compared: a binding that the asker may not share is passed
    // over, and the search goes on to others with the same address.
    if (!binding.MayBeFor(asker)) return false;
    // An anonymous request without a process id takes the first binding with this address.
    if (peerId == 0 && isAnon) return true;
    // Without these flags, the address, ports and NAT address are enough to identify a server.
    // FindExistingOrCreateAnon sets kRpcMatchPeerId so that callers are compared by process id as
    // well.
    if (!(flags & (kRpcClient | kRpcMatchPeerId))) return true;
    if (binding.peerId_ == peerId) return true;
    if (binding.anon_.load(std::memory_order_relaxed) || isAnon) return false;
    // Between two sides that aren't anonymous, an id of 0 means unknown and fits any other. Ids 7
    // and 9 never match here, but 7 and 0 do.
    return binding.peerId_ == 0 || peerId == 0;
  };
  return FindWellKnown(ip, port, natIp, listenPort, flags, samePeer);
}

std::vector<RpcConnection*> RpcBindingInstance::WellKnownConnections() {
  std::vector<RpcConnection*> connections;
  // Unlike the lookups above, this takes wkBindingMtx itself. The pointers are copied so that the
  // caller can go through them without holding it.
  MutexLock lock(wkBindingMtx);
  for (RpcConnection* conn : wellKnownConnections_) {
    for (; conn; conn = conn->wkNext_) connections.push_back(conn);
  }
  return connections;
}

std::vector<RpcBinding*> RpcBindingInstance::WellKnownBindings() {
  std::vector<RpcBinding*> bindings;
  for (const RpcConnection* const conn : WellKnownConnections()) bindings.push_back(conn->binding_);
  // A binding is in the table once for each of its well-known addresses. Sorting brings the
  // repeats together for unique; the resulting order is that of the pointers and has no other
  // meaning.
  std::sort(bindings.begin(), bindings.end());
  bindings.erase(std::unique(bindings.begin(), bindings.end()), bindings.end());
  return bindings;
}

// Keeps one copy of each name, so the result doesn't depend on the lifetime of the request from
// which the name came. The copy serves as both key and value, and isn't freed here. FindOrMake
// calls this with wkBindingMtx held.
const char* RpcBindingInstance::GetClusterName(const char* name) {
  if (!name) return nullptr;
  const char* known = clusterNames_.Lookup(name);
  if (!known) {
    known = strdup(name);
    clusterNames_.Insert(known, known);
  }
  return known;
}

// ================ Bindings that are asked for

RpcBinding* RpcBinding::GetBindingTo(const RpcBindingRequest& request) {
  // A request that names a cluster is meant for that cluster's servers, so MayBeFor won't give it
  // a binding that a user's ticket was the first to claim.
  return FindOrMake(request, {.byName = request.has_clustername()});
}

RpcBinding* RpcBinding::FindOrMake(const RpcBindingRequest& request, const Asker& asker) {
  const int serverIndex = request.serverid();
  RpcBindingInstance& rbi = *RpcBindingInstance::Get(MyInstance(), serverIndex);
  RpcServer& server = *RpcServer::Get(MyInstance(), serverIndex);

  Peer peer;
  bool local = false;
  for (const IPAddress& message : request.ip()) {
    IpAddr ip;
    ip.CopyFrom(message);
    peer.list.Add(ip);
    local = local || server.addresses().IsLocalIP(ip);
  }
  peer.port = static_cast<uint16_t>(request.port());
  peer.listenPort = static_cast<uint16_t>(request.srcport());
  // A request without a source port means our own listen port. This has to be filled in before the
  // comparison with our own address below, and before the lookups, which compare it too.
  if (peer.listenPort == 0) peer.listenPort = server.listenPort();
  if (request.has_natip()) peer.natIp.CopyFrom(request.natip());
  peer.peerId = request.peerid();
  peer.flags = request.flags() & ~kRpcClearBody;
  peer.isAnon = request.isanon();
  peer.isSecure = request.issecure();
  peer.clusterName = request.has_clustername() ? request.clustername().c_str() : nullptr;
  peer.keyType = request.keytype();

  // The request is for this very server if one of the addresses is local and both ports are our
  // listen port. Another process on this host has another port and gets an ordinary binding.
  const bool myself = local && peer.port == peer.listenPort && peer.port == server.listenPort();
  if (myself && !(peer.flags & kRpcNotLocal)) {
    // The local binding is made once and then read without the lock. It is checked again under the
    // lock, as another thread may have made it in between.
    if (RpcBinding* const known = server.localBinding.load(std::memory_order_acquire)) return known;
    MutexLock lock(rbi.wkBindingMtx);
    if (!server.localBinding) {
      server.localBinding = MakeLocal(server, GlobalDispatch::ServerQid(serverIndex));
    }
    return server.localBinding;
  }

  const auto lookup = [&](const IpAddr& ip) VEXA_REQUIRES(rbi.wkBindingMtx) {
    return rbi.LookupWKBinding(ip, peer.port, peer.natIp, peer.listenPort, peer.flags, peer.peerId,
                               peer.isAnon, asker);
  };
  // Held from the search until the addresses are entered, so that two threads asking for the same
  // new peer can't both make a binding.
  MutexLock lock(rbi.wkBindingMtx);
  RpcBinding* binding = rbi.LookupWKBindingWithZeroPeerId(
      peer.list.ips, peer.list.count, peer.port, peer.natIp, peer.listenPort, peer.flags, asker);
  for (int i = 0; i < peer.list.count && !binding; ++i) binding = lookup(peer.list.ips[i]);

  const bool known = binding != nullptr;
  if (!known) {
    binding = rbi.AllocRpcBinding();
    binding->anon_ = peer.isAnon;
    binding->port_ = peer.port;
    binding->listenPort_ = peer.listenPort;
    binding->extListenPort_ = server.extListenPort() ? server.extListenPort() : peer.listenPort;
    binding->peerLocal_ = server.addresses().IsLocalIP(peer.list.ips[0]);
    binding->natIp_ = peer.natIp;
    binding->peerId_ = peer.peerId;
    binding->flags_ = peer.flags;
    binding->keyType_ = peer.keyType;
    binding->clusterName_ = rbi.GetClusterName(peer.clusterName);
    binding->secure_ = IsSecure(peer);
    binding->sessionKeyServer_ = true;
    binding->ipStatIdx_ = server.TakeIPStat(peer.list.ips[0], peer.port);
    RPCLOG(5, "GetBindingTo: Created Binding %p to%s port %u\n", static_cast<void*>(binding),
           peer.list.ToString().c_str(), peer.port);
  } else {
    // Flags are only added to a known binding, never taken away here.
    binding->flags_ |= peer.flags;
    VerifyBinding(*binding, peer);
    // A binding made before the cluster was known takes the name and key type now. A name that is
    // already set stays, even if the peer reports another.
    if (!binding->clusterName() && peer.clusterName) {
      binding->keyType_ = peer.keyType;
      binding->clusterName_ = rbi.GetClusterName(peer.clusterName);
    }
  }
  // Only the first caller with a ticket is recorded. MayBeFor compares later callers with it, so
  // it is set under the same lock as the search.
  if (asker.isCaller && asker.ticket && binding->firstCaller_ == Caller::None) {
    binding->firstCaller_ = binding->IsServersTicket(asker) ? Caller::Server : Caller::User;
    binding->firstCallersUid_ = asker.ticket->usercreds().uid();
  }
  // Such a request may use the binding but not add addresses to it. A new binding goes on, since
  // it has no address yet.
  if (known && peer.isAnon && (peer.flags & kRpcAnonDontGrow)) return binding;
  // An address that has a binding already keeps that.
  if (binding->numIps_.load(std::memory_order_relaxed) < peer.list.count) {
    for (int i = 0; i < peer.list.count; ++i) {
      if (lookup(peer.list.ips[i])) continue;
      RpcConnection* const conn = binding->AddIp(peer.list.ips[i], true);
      if (!conn) break;
      rbi.AddToWKConnections(conn);
      AddRdmaConnection(conn);
    }
  }
  // Once somebody asks for the peer by a request that isn't anonymous, the binding stays that way.
  // MakePlace then no longer closes connections to make room, and CloseDuplicates does nothing.
  if (!peer.isAnon) binding->anon_ = false;
  return binding;
}

// Makes a new binding at each call, with the program's own queue, whereas FindOrMake keeps a
// single local binding for each server.
RpcBinding* RpcBinding::GetLocalBindingTo(RpcProgram* program) {
  return MakeLocal(*RpcServer::Get(MyInstance(), 0), program->CpuQ(0));
}

RpcBinding* RpcBinding::MakeLocal(RpcServer& server, int qid) {
  // Loopback is the fallback: when no local address is found, this is logged and the binding is
  // made all the same.
  IpAddr ip(INADDR_LOOPBACK);
  if (server.addresses().GetLocalIpAddresses(&ip, 1) == 0) {
    RPCLOG(0, "Could not find local IP addresses, check VEXA_SUBNETS\n");
  }
  RpcBinding* const binding = server.rbi().AllocRpcBinding();
  binding->firstIp_ = ip;
  binding->peerLocal_ = true;
  binding->doNotTimeout_ = true;
  binding->allowImpersonation_ = true;
  binding->ipStatIdx_ = server.TakeIPStat(ip, 1);
  binding->cpuQ_ = static_cast<uint16_t>(qid);
  // Calls stay within this process, so the binding gets this state without any connection being
  // added.
  binding->connectState_ = ConnectState::Program;
  return binding;
}

// ================ Bindings for those who call us

// Servers show tickets of other types than users, or one for the user that servers run as.
bool RpcBinding::IsServersTicket(const Asker& asker) const {
  const uint32_t uid = asker.ticket->usercreds().uid();
  return asker.keyType != ServerKey || uid == getuid() ||
         (ticketAndKeyToUse_ && uid == ticketAndKeyToUse_->usercreds().uid());
}

// Any caller can claim a server's addresses, and if it joins that server's binding, it gets the
// session key and our calls. So bindings to the servers of a cluster are shared only with servers,
// whichever came first, and all others only with callers that have the first one's ticket.
bool RpcBinding::MayBeFor(const Asker& asker) const {
  if (!asker.isCaller) return !asker.byName || firstCaller_ != Caller::User;
  // Callers with a ticket don't share a binding that isn't secure, nor do callers without one
  // share a secure binding.
  if (!secure_) return !asker.ticket;
  if (!asker.ticket) return false;
  if (clusterName() || isServer_) return IsServersTicket(asker);
  // The uid stands for the ticket here. If the first caller had uid 500, a later one with 500 may
  // join and one with 501 gets another binding.
  return firstCaller_ == Caller::None || firstCallersUid_ == asker.ticket->usercreds().uid();
}

RpcConnection* RpcBinding::FindExistingOrCreateAnon(const RpcHeader& hdr, RpcSocket* socket,
                                                    const Ticket* ticket, ServerKeyType keyType) {
  RpcServer& server = socket->server;
  IpAddr peerIp;
  uint16_t peerPort = 0;
  if (!GetPeer(socket->fd, &peerIp, &peerPort)) return nullptr;
  // A caller without a ticket can't prove its identity.
  const bool stranger = !ticket && RpcServer::partOfSecureCluster.load(std::memory_order_relaxed);
  if (stranger || peerIp.isLoopBack()) return CreateAnon(socket, peerIp, false);

  IpList advertised;
  for (const uint32_t ip : hdr.ipaddr()) advertised.Add(IpAddr(ip));
  for (const std::string& bytes : hdr.ipv6addr()) {
    IpAddr ip;
    if (BytesToIpAddr(reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size(), &ip)) {
      advertised.Add(ip);
    }
  }
  if (advertised.count == 0) {
    RPCLOG_RARELY("Peer sent packet on IP %s sock %d. But, peer did not advertise any ips",
                  peerIp.toString().c_str(), socket->fd);
    return nullptr;
  }
  IpAddr natIp;
  // The socket shows an address that the peer doesn't know as its own, so there is NAT in between.
  // The address seen becomes part of the peer's identity, and the connection is filed under the
  // first advertised one. That remains so even if natIp is cleared below.
  if (!advertised.Contains(peerIp)) {
    natIp = peerIp;
    peerIp = advertised.ips[0];
  }
  const uint32_t flags = hdr.flags();
  if (server.ignoreNatIp() || ((flags & kRpcFileServer) && server.isBrenn())) natIp.Clear();
  uint16_t listenPort = socket->port;
  // Peers that are only external reached us through the external port. The listen port is compared
  // in lookups, so it must be the one that a binding for such peers has.
  if ((flags & (kRpcInternal | kRpcExternal)) == kRpcExternal && server.extListenPort() != 0) {
    listenPort = server.extListenPort();
  }

  RpcBindingRequest request;
  for (int i = 0; i < advertised.count; ++i) advertised.ips[i].toIPAddress(request.add_ip());
  request.set_port(hdr.port());
  request.set_srcport(listenPort);
  if (natIp.valid()) natIp.toIPAddress(request.mutable_natip());
  request.set_isanon(true);
  request.set_keytype(keyType);
  request.set_serverid(server.moduleIdx());
  request.set_flags(flags | kRpcMatchPeerId);
  request.set_peerid(hdr.myid());
  const Asker caller = {.isCaller = true, .ticket = ticket, .keyType = keyType};
  RpcBinding* binding = FindOrMake(request, caller);
  // The peer advertised this server's own address and port. The local binding has no connections
  // to accept into, so the caller gets a separate one.
  if (binding->isLocal()) return CreateAnon(socket, peerIp, false);
  RpcConnection* conn = binding->Accept(socket, peerIp);
  if (binding->connectState_.load(std::memory_order_relaxed) == ConnectState::Unusable) {
    // Making room has ended the binding: the peer gets a new one.
    binding = FindOrMake(request, caller);
    conn = binding->Accept(socket, peerIp);
  }
  binding->SetRdmaPort(static_cast<uint16_t>(hdr.rdmaport()));
  return conn;
}

// Gives a caller's socket a slot: a free one with its address, or a new one. When all are taken, it
// replaces a connection that hasn't authenticated.
RpcConnection* RpcBinding::MakePlace(const IpAddr& peerIp) {
  RpcConnection* unproven = nullptr;
  for (int i = 0; i < numIps_.load(std::memory_order_acquire); ++i) {
    RpcConnection* const c = conn(i);
    if (!c->ip_.Equals(peerIp)) continue;
    // A free slot with this address is used at once, unless it is blacklisted. Otherwise the loop
    // remembers the connection without a key that should go first.
    if (!c->socket_) {
      if (c->connectState_ != ConnectState::BlackList) return c;
    } else if (!c->peerHasKey_ && (!unproven || IsDroppedBefore(*c, *unproven))) {
      unproven = c;
    }
  }
  {
    // AddIp changes the binding's list of addresses, which FindOrMake does under this lock too.
    // The slot isn't entered in the table, so lookups don't find the binding by it.
    MutexLock lock(rbi().wkBindingMtx);
    if (RpcConnection* const added = AddIp(peerIp, false)) return added;
  }
  // Only now, with no slot left, is a connection given up, and only in an anonymous binding. The
  // slot is returned only if closing has really released its socket.
  if (unproven && anon_.load(std::memory_order_relaxed)) unproven->CloseConnection(ECONNRESET);
  return unproven && !unproven->socket_ ? unproven : nullptr;
}

// A caller may have several connections from one address, but no more than hosts have addresses:
// beyond that, the oldest ones are left over from before the peer restarted. Only authenticated
// connections are counted; otherwise strangers could end the connections of others.
void RpcBinding::CloseDuplicates(const RpcConnection& newest) {
  if (!anon_.load(std::memory_order_relaxed)) return;
  std::vector<RpcConnection*> same;
  for (int i = 0; i < numIps_.load(std::memory_order_acquire); ++i) {
    RpcConnection* const c = conn(i);
    if (c->socket_ && c->ip_.Equals(newest.ip_) && (c->peerHasKey_ || !secure_)) same.push_back(c);
  }
  if (same.size() == 1) return;
  const RpcAddresses& addresses = server().addresses();
  IpAddr ips[RpcAddresses::kMaxIps];
  // Our own number of addresses serves as the estimate for the peer's host, with at least 1 so
  // that the newest connection survives.
  const size_t limit = static_cast<size_t>(std::max(
      1, addresses.GetLocalIpAddresses(ips, RpcAddresses::kMaxIps) + addresses.numExternal()));
  // Newest first, as our connection numbers grow. With a limit of 2 and connections 4, 9 and 7,
  // the order is 9, 7, 4 and only 4 is closed.
  std::sort(same.begin(), same.end(), [](const RpcConnection* a, const RpcConnection* b) {
    return a->myConnId_ > b->myConnId_;
  });
  for (size_t i = limit; i < same.size(); ++i) {
    RPCLOG_RARELY("Closing duplicate connection from %s sock %d",
                  SocketAddr(same[i]->ip_, port_).toString().c_str(), same[i]->socket_->fd);
    same[i]->CloseConnection(ECONNRESET);
  }
}

RpcConnection* RpcBinding::Accept(RpcSocket* socket, const IpAddr& peerIp) {
  RpcConnection* const place = MakePlace(peerIp);
  // This has to follow MakePlace, which may close a connection and thereby end the binding.
  // FindExistingOrCreateAnon sees the same state and starts again with a new binding.
  if (connectState_.load(std::memory_order_relaxed) == ConnectState::Unusable) return nullptr;
  if (!place) {
    RPCLOG_RARELY(
        "Dropping connection as there are too many connection in Binding%s port %u. It might be a "
        "case of duplicate Ips or slow connections",
        AddressesOf(*this).ToString().c_str(), port_);
    newIpsDropped_ = true;
    return nullptr;
  }
  const ConnectState state = connectState_.load(std::memory_order_relaxed);
  // A binding that was down or still connecting starts a new epoch, while one that is connected or
  // authenticating keeps its own. The state must be read before it is changed below.
  if (state == ConnectState::Disconnect || state == ConnectState::Connecting) {
    epoch_ = rbi().NextEpoch();
  }
  place->Attach(socket);
  place->openedByPeer_ = true;
  if (isProven()) {
    SetConnected(place);
    if (!secure_) CloseDuplicates(*place);
  } else {
    // Until the caller has authenticated itself.
    place->connectState_ = ConnectState::Authenticating;
    // A further connection that has yet to authenticate must not take a working binding out of its
    // connected state.
    if (!isConnected()) {
      connectState_.store(ConnectState::Authenticating, std::memory_order_relaxed);
    }
  }
  return place;
}

// Makes a binding for this one socket. It isn't entered in the table, so no other caller or call
// of ours can find it by address. ONC callers are never treated as secure.
RpcConnection* RpcBinding::CreateAnon(RpcSocket* socket, const IpAddr& ip, bool isONC) {
  RpcServer& server = socket->server;
  RpcBinding* const binding = server.rbi().AllocRpcBinding();
  binding->anon_ = true;
  binding->isONC_ = isONC;
  binding->peerLocal_ = server.addresses().IsLocalIP(ip);
  binding->listenPort_ = socket->port;
  binding->secure_ = !isONC && RpcServer::partOfSecureCluster.load(std::memory_order_relaxed);
  binding->ipStatIdx_ = server.TakeIPStat(ip, socket->port);
  // The slot has to exist before Accept, where MakePlace finds it free and with the same address.
  AddRdmaConnection(binding->AddIp(ip, false));
  return binding->Accept(socket, ip);
}

// Makes a binding that is connected from the start. There is no socket to accept, so the epoch,
// connection number and states are set here directly.
RpcConnection* RpcBinding::CreateAnonRdmaOnc(const IpAddr& ip, uint16_t listenPort,
                                             uint16_t destPort, int serverIndex, int instance) {
  RpcServer& server = *RpcServer::Get(instance, serverIndex);
  RpcBinding* const binding = server.rbi().AllocRpcBinding();
  binding->anon_ = true;
  binding->isONC_ = true;
  binding->isRdmaOnc_ = true;
  binding->peerLocal_ = server.addresses().IsLocalIP(ip);
  binding->port_ = destPort;
  binding->rdmaPort_ = destPort;
  binding->listenPort_ = listenPort;
  binding->ipStatIdx_ = server.TakeIPStat(ip, listenPort);
  binding->epoch_ = server.rbi().NextEpoch();
  RpcConnection* const conn = binding->AddIp(ip, false);
  conn->myConnId_ = server.rbi().NextConnId();
  // No other thread knows the binding yet, so these needn't be set on the server thread.
  conn->connectState_ = ConnectState::Connected;
  binding->ipsConnected_ = 1;
  binding->connectState_ = ConnectState::Connected;
  return conn;
}

}  // namespace vexa::fs
