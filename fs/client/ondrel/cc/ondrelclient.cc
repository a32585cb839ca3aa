/*
 * Connects a client to its default cluster, works out the identity under which it acts on each
 * cluster, and opens streams as tables under that identity. Connect has to succeed before the
 * other calls, since paths are resolved against the default cluster. An open resolves the path to
 * a cluster, gets the user there, opens the table and checks that it's a stream. Opened streams
 * can be kept in a map guarded by a mutex, which is released while servers are asked. An ESTALE
 * result passed to CloseStream takes a stream out of that map.
 */
#include "fs/client/ondrel/cc/ondrelclient.h"

#include <atomic>
#include <cerrno>
#include <utility>

#include "fs/client/fileclient/cc/api_support/connect.h"
#include "fs/client/fileclient/cc/api_support/startup.h"
#include "fs/client/fileclient/cc/config/options.h"
#include "fs/client/fileclient/cc/tables/dbclient/attributes.h"
#include "fs/client/fileclient/cc/tables/dbclient/open.h"
#include "fs/client/fileclient/cc/tables/dbclient/table.h"
#include "fs/client/fileclient/cc/tables/objects/vexa_c_user_info.h"
#include "fs/client/fileclient/cc/users/id_names.h"
#include "fs/client/ondrel/cc/topicname.h"
#include "fs/common/ondrel/names.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/dbserver.pb.h"
#include "fs/proto/ondrel.pb.h"
#include "fs/proto/security.pb.h"

namespace vexa::fs {
namespace {

using ClientRef = std::shared_ptr<VexClient>;

// Gives the reference back through ReleaseClient when the last owner goes. Null is handled apart,
// because a shared_ptr made from a null pointer and a deleter would still call the deleter.
ClientRef Share(VexClient* client) {
  return client ? ClientRef(client, [](VexClient* c) { ReleaseClient(c); }) : nullptr;
}

// The library reads these settings when it starts or makes its first client, so those of the first
// stream client decide.
ClientRef ConnectDefaultCluster(const OndrelConfig& config, int* err) {
  constexpr int kFlushers = 64;
  // Set only after a connection succeeds. If the first client fails to connect, the next one
  // passes its own settings again.
  static std::atomic<bool> isDecided{false};
  if (!isDecided.load(std::memory_order_acquire)) {
    MutexLock lock(clientInitMutex);
    // The time-out goes from milliseconds to whole seconds, rounded down: 30500 becomes 30.
    SetDBClientOptions(kFlushers, 0, config.rpcTimeoutMs_ / 1000, &config.hardMount_, nullptr);
  }
  ClientRef client = Share(connectVexaDBClusterDefault(nullptr, err));
  if (client) isDecided.store(true, std::memory_order_release);
  return client;
}

// The client needs the user's data whenever it opens a stream on some cluster, long after the
// caller may have freed its object. The groups and the encrypted message are passed on only if
// there are any.
std::unique_ptr<ApiCommonUserInfo> CopyOf(ApiCommonUserInfo* user) {
  const char* const name = user->getUserName();
  // A std::string can't be made from a null pointer, so a missing name becomes an empty one.
  auto copy = std::make_unique<VexaCUserInfo>(name ? name : "", user->isImpersonatedUser());
  copy->setUserID(user->getUserID());
  if (gid_t* const gids = user->getGroupIDList()) {
    copy->setGroupIDList(gids, user->getNumGroupIDs());
  }
  if (const uint8_t* const message = user->getEncryptedImpMsg()) {
    copy->setEncryptedImpersonationMsg(message, user->getEncryptedLen());
  }
  return copy;
}

}  // namespace

OndrelClient::OndrelClient(Tag tag, const OndrelConfig* config)
    : OndrelMagic(tag), config_(config ? *config : OndrelConfig()) {}

OndrelClient::~OndrelClient() = default;

int OndrelClient::Connect(ApiCommonUserInfo* userInfo, const CredentialsMsg* creds) {
  int err = 0;
  defaultClient_ = ConnectDefaultCluster(config_, &err);
  if (!defaultClient_) {
    // A null client without an error code must not look like success to the caller.
    if (!err) err = EIO;
    TellNoConnection(nullptr, err);
    return err;
  }
  // Needs the default client, and must come before the client id is derived, which depends on the
  // user.
  if ((err = SetUser(userInfo, creds))) return err;
  if (!config_.clientId().empty()) return 0;
  // Makes the uid below that of the client's user, not of whomever the thread served before.
  const ActAs self(user_);
  uint32_t uid = 0;
  if (const int uidErr = defaultClient_->GetCallerUid(&uid)) {
    TRACE(Ondrel, ERROR, "get creds failed, err:%d", uidErr);
    // The name is a convenience: without it the client works on with an empty client id.
    return 0;
  }
  config_.SetClientId(apiCommonGetUserName(uid));
  return 0;
}

// Credentials win if both arguments are given. They leave `userInfo_` null, and so does having
// neither argument, in which case `user_` keeps its initial value.
int OndrelClient::SetUser(ApiCommonUserInfo* userInfo, const CredentialsMsg* creds) {
  if (creds) {
    user_ = MakeIdentity(*creds);
    return 0;
  }
  if (!userInfo) return 0;
  const int err = apiCommonGetUserInfo(defaultClient_.get(), userInfo);
  if (err) return err;
  // Copied after apiCommonGetUserInfo, so that the copy includes what that call fills in.
  userInfo_ = CopyOf(userInfo);
  return UserOn(defaultClient_.get(), &user_);
}

// Each cluster may have its own rules on the users for whom this client may act.
int OndrelClient::UserOn(VexClient* client, IdentityRef* user) const {
  // Without user info there's nothing to work out for each cluster, and the same identity serves
  // everywhere.
  if (!userInfo_) {
    *user = user_;
    return 0;
  }
  // apiCommonSetThreadUser changes the thread's user, which is needed here just to read the
  // result. The scope puts the former user back on every way out.
  const ActAs scope(ThreadUser());
  const int err = apiCommonSetThreadUser(client, userInfo_.get());
  if (err) return err;
  *user = ThreadUser();
  // An impersonated user must not end up with an empty identity, so ServedAsOwn() stands in for
  // it.
  if (!*user && userInfo_->isImpersonatedUser()) *user = ServedAsOwn();
  return 0;
}

// Needs a successful Connect, as the default client is null before.
const std::string& OndrelClient::clusterPath() const { return defaultClient_->clusterPath(); }

// The resulting path is a view into `name`, which has to outlive it. It's set even when the
// cluster can't be reached and the result is null.
ClientRef OndrelClient::LookupOrAddCluster(std::string_view name, std::string_view* path) const {
  *path = name.substr(GetNormalizedStreamName(name, clusterPath()));
  bool hasCluster = false;
  const std::string cluster = parseClusterName(*path, &hasCluster);
  if (!hasCluster) return defaultClient_;
  *path = path->substr(GetIndexOfStreamPath(*path));
  // The error to be logged when the path has a cluster part with an empty name, in which case no
  // connection is tried.
  int err = EINVAL;
  ClientRef client = cluster.empty() ? nullptr : Share(connectCluster(cluster.c_str(), {}, &err));
  if (!client) {
    TRACE(Ondrel, ERROR, "Cannot open cluster, %s: %s(%d)", cluster.c_str(), STRERROR(err), err);
  }
  return client;
}

// UserOn restores the thread's user before it returns, so the identity is set here explicitly.
// After an error the thread keeps the user it had.
int OndrelClient::BindThreadUser(std::string_view name) const {
  std::string_view path;
  const ClientRef client = LookupOrAddCluster(name, &path);
  IdentityRef user;
  const int err = client ? UserOn(client.get(), &user) : EINVAL;
  if (err == 0) SetThreadUser(std::move(user));
  return err;
}

// ---- Streams

int OndrelClient::OpenTableOf(std::string_view name, std::string_view path,
                              OndrelStreamInfo* stream) {
  // The table is opened under the stream's user, which is why the caller has to fill in `user_`
  // and `vexclient_` first.
  const ActAs user(stream->user_);
  // A string_view need not end in a zero byte, so the messages print it with an explicit length,
  // which has to be an int.
  const int nameLen = static_cast<int>(name.size());
  int err = 0;
  stream->inode_ = OpenTable(*stream->vexclient_, path, nullptr, &err);
  if (!stream->inode_) {
    TRACE(Ondrel, ERROR, "%.*s does not exist: %s(%d)", nameLen, name.data(), STRERROR(err), err);
    return err;
  }
  // The reference keeps the schema alive while `messages` points into it. A table without a
  // schema, without the stream mark or without the messages family is refused with EINVAL.
  const SchemaRef schema = Table::Of(*stream->inode_).schema().Get();
  const TableSchema::Family* const messages =
      schema && schema->ondrel ? schema->FindFamily(OndrelNames().cfmessages()) : nullptr;
  if (messages) {
    stream->messagesFamily_ = static_cast<int32_t>(messages->id);
    return 0;
  }
  TRACE(Ondrel, ERROR, "%.*s is not a stream, cannot open", nameLen, name.data());
  return EINVAL;
}

// The stream gets its own copy of the normalized name, on which the keys of `openStreams_` rely.
// It can still be changed here; callers receive it as const once it's complete.
std::shared_ptr<OndrelStreamInfo> OndrelClient::NewStream(std::string_view name) const {
  auto stream = std::make_shared<OndrelStreamInfo>();
  stream->streamName_ = name.substr(GetNormalizedStreamName(name, clusterPath()));
  stream->isChangelog_ = isChangelog();
  return stream;
}

// Goes past the cache in both directions, because cached streams belong to this client's user.
// After a failure `*stream` is left as it was.
int OndrelClient::OpenStreamForThread(std::string_view name, OndrelStreamRef* stream) const {
  const auto opened = NewStream(name);
  std::string_view path;
  opened->vexclient_ = LookupOrAddCluster(name, &path);
  opened->user_ = ThreadUser();
  if (!opened->vexclient_ || OpenTableOf(name, path, opened.get()) != 0) return EINVAL;
  *stream = opened;
  return 0;
}

int OndrelClient::OpenStream(std::string_view name, bool mayCache, OndrelStreamRef* stream,
                             int* cause) {
  // Gives `cause` a target when the caller passes null, so the steps below can write to it without
  // checks.
  int ignored;
  if (!cause) cause = &ignored;
  *cause = name.empty() ? EINVAL : 0;
  // Ensures that no failure leaves an earlier stream in the caller's reference.
  stream->reset();
  if (name.empty()) return EINVAL;
  const std::string_view normalized = name.substr(GetNormalizedStreamName(name, clusterPath()));
  {
    // Held for the lookup alone, since opening waits for servers. An open stream is also used when
    // `mayCache` is false.
    MutexLock lock(openStreamMutex_);
    const auto it = openStreams_.find(normalized);
    if (it != openStreams_.end()) {
      *stream = it->second;
      return 0;
    }
  }
  const auto opened = NewStream(name);
  std::string_view path;
  // The order matters: the user is worked out on the cluster's client, and opening the table needs
  // both.
  opened->vexclient_ = LookupOrAddCluster(name, &path);
  *cause = opened->vexclient_ ? UserOn(opened->vexclient_.get(), &opened->user_) : EHOSTUNREACH;
  if (*cause == 0) *cause = OpenTableOf(name, path, opened.get());
  // The real error remains in `*cause`.
  if (*cause) return EINVAL;
  *stream = opened;
  if (mayCache) {
    // Another thread may have been faster: then both use its stream.
    MutexLock lock(openStreamMutex_);
    *stream = openStreams_.try_emplace(opened->streamName_, opened).first->second;
  }
  return 0;
}

void OndrelClient::CloseStream(const OndrelStreamRef& stream, int err) {
  // Other errors say nothing against the open table, so the stream stays cached.
  if (err != ESTALE || !stream) return;
  OndrelStreamRef dropped;  // released after the lock
  MutexLock lock(openStreamMutex_);
  const auto it = openStreams_.find(stream->streamName_);
  // Compares the stream itself, not just its name: another thread may already have cached a newer
  // one, which must stay.
  if (it == openStreams_.end() || it->second != stream) return;
  // The map's key is a view into the stream's name. Moving the reference out first keeps that name
  // alive until the entry is erased.
  dropped = std::move(it->second);
  openStreams_.erase(it);
}

void OndrelClient::CloseClient() {
  // Declared before the lock, so the streams are released after the mutex is free.
  decltype(openStreams_) dropped;
  MutexLock lock(openStreamMutex_);
  openStreams_.swap(dropped);
}

static int ReadDefaults(const OndrelStreamInfo& stream, const char* name,
                        OndrelStreamDefaults* defaults) {
  const ActAs user(stream.user_);
  GetTableSchemaResponse reply;
  // The attributes are asked from the cluster, so this is where a table that was replaced since it
  // was opened can show up as ESTALE.
  int err = GetTableAttr(*stream.vexclient_, stream.fid(), false, false, &reply);
  if (err) {
    TRACE(Ondrel, ERROR, "GetTableAttr() for inode %s failed %d", name, err);
    return err;
  }
  if (!reply.attr().isondreltable()) {
    TRACE(Ondrel, ERROR, "File %s is not a ondrel table", name);
    return EINVAL;
  }
  const std::string& familyName = OndrelInternalDefaults::default_instance().cftopicmeta();
  // Must live as long as `family`, which points into it. The defaults are written in one go at the
  // end, so an error leaves them untouched.
  SchemaRef schema;
  const TableSchema::Family* family = nullptr;
  if ((err = Table::Of(*stream.inode_).schema().GetFamily(familyName, &schema, &family))) {
    TRACE(Ondrel, ERROR, "GetFamilyId() for stream %s family %s failed with err %d", name,
          familyName.c_str(), err);
    return err;
  }
  const OndrelTableAttr& attr = reply.attr().ondrelattr();
  *defaults = {.topicMetaFamily = static_cast<int32_t>(family->id),
               .autoCreateTopics = attr.autocreatetopics(),
               .numFeeds = attr.defaultnumfeedspertopic(),
               .timestampType = attr.defaulttimestamptype(),
               .compactionEnabled = attr.compactionconfig() != CompactionDisable};
  return 0;
}

int OndrelClient::GetStreamInodeAndDefaults(std::string_view name, bool mayCache,
                                            OndrelStreamRef* stream,
                                            OndrelStreamDefaults* defaults) {
  // The log calls need a text that ends in a zero byte.
  const std::string nameText(name);
  // Two tries at most. When the first read gives ESTALE, CloseStream drops the cached stream, so
  // the second open reaches the table that has the name now.
  for (bool isSecondTry = false;; isSecondTry = true) {
    if (const int err = OpenStream(name, mayCache, stream)) {
      TRACE(Ondrel, ERROR, "OpenStream for stream %s failed with err %d", nameText.c_str(), err);
      return err;
    }
    const int err = ReadDefaults(**stream, nameText.c_str(), defaults);
    CloseStream(*stream, err);
    // The stream that was open is gone, but there may be a new one of that name.
    if (err != ESTALE || isSecondTry) return err;
  }
}

// ----

int SetThreadUserInfo(ApiCommonUserInfo* userInfo, std::string_view streamName) {
  int err = 0;
  // Takes the cluster from the stream's name as given, without a client whose default path could
  // be removed first.
  const std::string cluster = parseClusterName(streamName);
  const ClientRef client = Share(connectCluster(cluster.c_str(), {}, &err));
  return client ? apiCommonSetThreadUser(client.get(), userInfo) : EINVAL;
}

// EINVAL is included because OpenTableOf gives it for a table that isn't a stream. EHOSTUNREACH,
// which OpenStream sets when there's no client for the cluster, isn't, so an unreachable stream
// doesn't pass for a deleted one.
bool IsStreamGone(int cause) {
  return cause == ENOENT || cause == ENOTDIR || cause == ESTALE || cause == EINVAL;
}

bool LacksRight(int err) { return err == EACCES || err == EPERM; }

}  // namespace vexa::fs
