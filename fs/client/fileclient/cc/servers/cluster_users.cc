/*
 * Looks up users and groups by name or number with a function that AskClusterForUsers registers.
 * FindUser and FindGroup build the request and leave it to Ask, which sends it through askZuve and
 * sorts the outcome: the errno of a failed request, ENOENT for a refusal, or 0 with a usable
 * reply. The threads share askZuve, which must be set before the first look-up.
 */
#include "fs/client/fileclient/cc/servers/cluster_users.h"

#include <atomic>
#include <cerrno>

#include "baseutils/src/cc/unix_users.h"
#include "fs/proto/zuve.pb.h"
#include "fs/proto/zuve_procs.h"

namespace vexa::fs {

static std::atomic<int (*)(const ZuveRequest&)> askZuve{nullptr};

// "No such user" and "not a user name" are final answers: sending the request again would be of no
// use.
template <typename Reply>
static int Status(const MessageLite& reply) {
  const int status = static_cast<const Reply&>(reply).status();
  return status == ENOENT || status == EINVAL ? 0 : status;
}

// The sender sees a refusal with ENOENT or EINVAL as 0, because of Status. So the reply's own
// status is read again here: EINVAL in it reaches the caller as ENOENT.
template <typename Request, typename Reply>
static int Ask(uint16_t procId, const Request& request, Reply* reply) {
  const int err = askZuve.load()({.procId = procId,
                                  .request = &request,
                                  .reply = reply,
                                  .status = &Status<Reply>,
                                  .rules = {}});
  if (err) return err;
  return reply->status() == 0 ? 0 : ENOENT;  // a refusal may have ids in it, such as 0
}

static int FindUser(const char* name, uint32_t uid, UnixUser* user) {
  zuve::ResolveKeyCloakUserRequest request;
  if (name) {
    request.set_username(name);
  } else {
    request.set_uid(static_cast<int32_t>(uid));
  }
  zuve::ResolveKeyCloakUserResponse reply;
  if (const int err = Ask(zuve::ResolveKeyCloakUserProc, request, &reply)) return err;
  if (!reply.has_creds()) return ENOENT;
  const CredentialsMsg& creds = reply.creds();
  user->name = creds.username();
  // A number that the reply lacks stays as the caller set it. Of several groups, the first gives
  // the gid.
  if (creds.has_uid()) user->uid = creds.uid();
  if (creds.gids_size() > 0) user->gid = creds.gids(0);
  return 0;
}

static int FindGroup(const char* name, uint32_t gid, UnixGroup* group) {
  zuve::ResolveGroupRequest request;
  if (name) {
    request.set_groupname(name);
  } else {
    // The field is signed: gid 4294967294 goes out as -2, and the cast of the reply's gid below
    // turns it back.
    request.set_gid(static_cast<int32_t>(gid));
  }
  zuve::ResolveGroupResponse reply;
  if (const int err = Ask(zuve::ResolveGroupProc, request, &reply)) return err;
  group->name = reply.groupname();
  if (reply.has_gid()) group->gid = static_cast<uint32_t>(reply.gid());
  return 0;
}

void AskClusterForUsers(int (*ask)(const ZuveRequest& request)) {
  static constexpr ClusterUsers kUsers = {&FindUser, &FindGroup};
  // Stored before the table is registered, so that a look-up through the table finds a function to
  // call.
  askZuve.store(ask);
  SetClusterUsers(&kUsers);
}

}  // namespace vexa::fs
