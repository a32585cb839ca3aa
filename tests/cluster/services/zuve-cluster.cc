// The cluster as a whole, its users, and the clients that register.
#include <cerrno>

#include "tests/cluster/services/zuve.h"

namespace vexa::cluster {
namespace {

// 1048576 MB, which is 1 TB.
constexpr uint64_t kCapacityMb = 1 << 20;

// `request` has the user's name or id.
template <typename Request, typename Response>
int Resolve(const Users& users, const Request& request, Response* response) {
  // A name wins if the request has both. Being a template, this serves the two procedures whose
  // messages differ in type but share these fields.
  const std::optional<Person> person = request.has_username()
                                           ? users.Find(request.username())
                                           : users.Find(static_cast<uint32_t>(request.uid()));
  if (!person) return ENOENT;
  fs::CredentialsMsg* const creds = response->mutable_creds();
  creds->set_uid(person->uid);
  creds->set_username(person->name);
  for (const uint32_t gid : person->gids) creds->add_gids(gid);
  return 0;
}

}  // namespace

int Zuve::ClusterInfo(const Call&, const fs::zuve::ClusterInfoRequest&,
                      fs::zuve::ClusterInfoResponse* response) {
  response->set_clustercapacitysizemb(kCapacityMb);
  // Fixed figures that add up: 262144 MB occupied and 786432 MB free make the whole capacity.
  response->set_clusteroccupiedsizemb(kCapacityMb / 4);
  response->set_clusterfreesizemb(kCapacityMb / 4 * 3);
  uint32_t live[2] = {}, dead[2] = {};
  for (const Host& host : places_->Hosts()) {
    // The test for the name gives the index: 1 for hosts whose name starts with "zuve", 0 for the
    // rest, which count as file servers. A stopped "zuve1" thus adds to dead[1].
    ++(host.running ? live : dead)[host.name.starts_with("zuve")];
  }
  response->set_clusternumlivefileservers(live[0]);
  response->set_clusternumdeadfileservers(dead[0]);
  response->set_clusternumlivezuveservers(live[1]);
  response->set_clusternumdeadzuveservers(dead[1]);
  return 0;
}

int Zuve::ConnectString(const Call&, const fs::zuve::GetZkConnectStringRequest&,
                        fs::zuve::GetZkConnectStringResponse* response) {
  response->set_zkconnectstring("127.0.0.1:5181");
  return 0;
}

int Zuve::ClusterGroups(const Call&, const fs::zuve::ClusterGroupListRequest&,
                        fs::zuve::ClusterGroupListResponse* response) {
  response->set_total(0);
  return 0;
}

int Zuve::Register(const Call&, const fs::zuve::FileServerRegisterRequest& request,
                   fs::zuve::FileServerRegisterResponse* response) {
  // Without secrets_ the response has no key, and registering still works.
  if (secrets_) response->mutable_serverkey()->set_key(secrets_->ServerKey(fs::ServerKey));
  return request.has_fileserverid() ? 0 : EINVAL;
}

int Zuve::Heartbeat(const Call&, const fs::zuve::FileServerHeartbeatRequest& request,
                    fs::zuve::FileServerHeartbeatResponse* response) {
  response->set_heartbeatintervalmillisec(1000);
  return request.has_fileserverid() ? 0 : EINVAL;
}

int Zuve::ResolveUser(const Call&, const fs::zuve::ResolveUserRequest& request,
                      fs::zuve::ResolveUserResponse* response) {
  return Resolve(*users_, request, response);
}

int Zuve::ResolveKeyCloakUser(const Call&, const fs::zuve::ResolveKeyCloakUserRequest& request,
                              fs::zuve::ResolveKeyCloakUserResponse* response) {
  return Resolve(*users_, request, response);
}

int Zuve::ResolveCreds(const Call&, const fs::zuve::ResolveCredsRequest& request,
                       fs::zuve::ResolveCredsResponse* response) {
  // Name and group are resolved independently, so a request may have either, both or neither. If
  // the group is unknown, the call fails although the uid is already set.
  if (request.has_username()) {
    const std::optional<Person> person = users_->Find(request.username());
    if (!person) return ENOENT;
    response->set_uid(person->uid);
  }
  if (request.has_groupname()) {
    // Groups have no list of their own: a group's name is looked up as a person's, and that
    // person's first gid is the group's.
    const std::optional<Person> person = users_->Find(request.groupname());
    if (!person) return ENOENT;
    response->set_gid(person->gids.front());
  }
  return 0;
}

int Zuve::ResolveGroup(const Call&, const fs::zuve::ResolveGroupRequest& request,
                       fs::zuve::ResolveGroupResponse* response) {
  // The lookup by name works as in ResolveCreds. Either way the answer is the person's name with
  // their first gid, which need not be the gid that was asked for.
  const std::optional<Person> person =
      request.has_groupname() ? users_->Find(request.groupname())
                              : users_->FindByGroup(static_cast<uint32_t>(request.gid()));
  if (!person) return ENOENT;
  response->set_groupname(person->name);
  response->set_gid(static_cast<int32_t>(person->gids.front()));
  return 0;
}

int Zuve::GetServerKey(const Call& call, const fs::zuve::GetServerKeyRequest&,
                       fs::zuve::GetServerKeyResponse* response) {
  // Comes before the look at the caller's ticket, so a cluster without secrets gives EINVAL to
  // every caller.
  if (!secrets_) return EINVAL;
  // The keys go only to callers whose ticket lets them impersonate others.
  if (!call.ticket->canuserimpersonate()) return EACCES;
  response->mutable_serverkey()->set_key(secrets_->ServerKey(fs::ServerKey));
  response->mutable_clusterkey()->set_key(secrets_->ServerKey(fs::ClusterKey));
  return 0;
}

int Zuve::GetServerTicket(const Call& call, const fs::zuve::GetServerTicketRequest& request,
                          fs::zuve::GetServerTicketResponse* response) {
  // The key type comes from the client, so it is checked against the end of the enum before Issue
  // uses it.
  if (!secrets_ || request.keytype() >= fs::ServerKeyTypeMax) return EINVAL;
  // The new ticket is for the user in the caller's own ticket; the request chooses just the key
  // type.
  const std::optional<Person> person = users_->Find(call.ticket->usercreds().uid());
  if (!person) return ENOENT;
  // In seconds: 86400.
  constexpr int64_t kDay = 24 * 60 * 60;
  *response->mutable_serverticket() = secrets_->Issue(*person, request.keytype(), kDay);
  return 0;
}

}  // namespace vexa::cluster
