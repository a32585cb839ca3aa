// What producers, consumers and administration objects of streams have in common: their settings,
// the user for whom they act, and the streams that they have open.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>

#include "fs/client/fileclient/cc/inode.h"
#include "fs/client/fileclient/cc/users/identity.h"
#include "fs/client/ondrel/cc/config.h"
#include "fs/client/ondrel/cc/magic.h"
#include "fs/common/mutex.h"

namespace vexa::fs {

class ApiCommonUserInfo;  // users/user_info.h
class OndrelTopicFeed;    // topicfeed.h
enum OndrelTimestampType : int;

// An open stream, which is a table. Never changes: all who work on the stream share it, on whatever
// threads, and it stays open until the last of them has let go.
struct OndrelStreamInfo {
  std::string streamName_;                // normalized: without the path of the default cluster
  std::shared_ptr<VexClient> vexclient_;  // of the stream's cluster
  IdentityRef user_;                      // for whom its owner acts there: ActAs(user_)
  bool isChangelog_ = false;              // its owner writes the changes of a table
  InodeRef inode_;

  const Fid& fid() const { return inode_->primaryFid(); }
};
using OndrelStreamRef = std::shared_ptr<const OndrelStreamInfo>;

// How a stream was set up.
struct OndrelStreamDefaults {
  int32_t topicMetaFamily = 0;    // id of the column family
  bool autoCreateTopics = false;  // for producers that name a missing one
  int32_t numFeeds = 0;           // of topics that are created without a number
  OndrelTimestampType timestampType{};
  bool compactionEnabled = false;
};

// Any thread may call it. Nothing is asked of a server, and nobody's object released, with
// openStreamMutex_ held.
class OndrelClient : public OndrelMagic {
 public:
  // Keeps a copy of the configuration; null: the defaults.
  OndrelClient(Tag tag, const OndrelConfig* config);
  ~OndrelClient() override;

  // Before anything else: reaches the default cluster, as whom the face names. It gives one of the
  // two, or neither for the process's own user, whomever the thread has served last. A
  // configuration without a client id gets the user's name. 0 or an errno.
  //
  // The first one of the process decides on time-outs and the mount mode.
  int Connect(ApiCommonUserInfo* userInfo, const CredentialsMsg* creds);

  const OndrelConfig& config() const { return config_; }
  VexClient& GetDefaultVexClient() const { return *defaultClient_; }
  // What OndrelTopicFeed::Normalize and GetNormalizedStreamName want.
  const std::string& clusterPath() const;
  // For whom it acts on the default cluster, on threads of the library: ActAs(user()).
  const IdentityRef& user() const { return user_; }
  // Its changes are those of a table: servers treat them as replication.
  virtual bool isChangelog() const { return false; }
  // The cluster that a path names, and the path there. Null when it can't be reached.
  std::shared_ptr<VexClient> LookupOrAddCluster(std::string_view name,
                                                std::string_view* path) const;
  // The calling thread acts for this client's user on the cluster that a path names, until it is
  // told otherwise. 0 or an errno.
  int BindThreadUser(std::string_view name) const;
  // The uniq of the topic, when this is a consumer that reads the partition at present; else 0.
  virtual int32_t ReadTopicUniq(const OndrelTopicFeed& feed) { return 0; }

  // ---- Streams. These calls wait for servers.

  // EINVAL, whatever the reason, as callers of the library know it. `cause`, which may be null, is
  // for those who have to tell a stream that is gone (IsStreamGone) from one out of reach. With
  // `mayCache` the stream stays open for the next one who wants it.
  int OpenStream(std::string_view name, bool mayCache, OndrelStreamRef* stream,
                 int* cause = nullptr);
  int OpenStreamAndCache(std::string_view name, OndrelStreamRef* stream, int* cause = nullptr) {
    return OpenStream(name, true, stream, cause);
  }
  // For the thread's user, whoever this client acts for. EINVAL, as above.
  int OpenStreamForThread(std::string_view name, OndrelStreamRef* stream) const;
  // Tells how an operation on the stream has ended. After ESTALE the next open
  // reads the table afresh.
  void CloseStream(const OndrelStreamRef& stream, int err);
  // The stream is set whenever it could be opened, also when its attributes couldn't be read.
  int GetStreamInodeAndDefaults(std::string_view name, bool mayCache, OndrelStreamRef* stream,
                                OndrelStreamDefaults* defaults);

  // Lets all cached streams go. Those in use stay open for their users.
  void CloseClient();

 protected:
  OndrelConfig config_;  // changed by Connect only

 private:
  int FindUser(ApiCommonUserInfo* userInfo, const CredentialsMsg* creds);
  int UserOn(VexClient* client, IdentityRef* user) const;
  std::shared_ptr<OndrelStreamInfo> NewStream(std::string_view name) const;
  // Needs the cluster's client and the user.
  static int OpenTableOf(std::string_view name, std::string_view path, OndrelStreamInfo* stream);

  std::shared_ptr<VexClient> defaultClient_;
  std::unique_ptr<ApiCommonUserInfo> userInfo_;  // a copy of the face's; null without one
  IdentityRef user_;

  Mutex openStreamMutex_;  // innermost
  std::unordered_map<std::string_view, OndrelStreamRef> openStreams_
      VEXA_GUARDED_BY(openStreamMutex_);  // by normalized name, which the stream owns
};

// The calling thread acts for this user on the cluster of the stream, until it is told otherwise.
// For natives, which bind the user before they call. 0 or an errno.
int SetThreadUserInfo(ApiCommonUserInfo* userInfo, std::string_view streamName);

// By the `cause` of a failed open: there is no such stream (any more).
bool IsStreamGone(int cause);
// The user may not do that.
bool IsRefused(int err);

}  // namespace vexa::fs
