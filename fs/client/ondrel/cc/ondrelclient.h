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

// An open stream, which is a table. Never changes: all users of the stream share it, on any thread,
// and it stays open until the last one releases it.
struct OndrelStreamInfo {
  std::string streamName_;                // normalized: without the path of the default cluster
  std::shared_ptr<VexClient> vexclient_;  // of the stream's cluster
  IdentityRef user_;                      // the user for whom its client acts there: ActAs(user_)
  bool isChangelog_ = false;              // its client writes the changes of a table
  InodeRef inode_;
  // Id of the column family with the messages. Other families have other writers, who may put rows
  // anywhere.
  int32_t messagesFamily_ = 0;

  const Fid& fid() const { return inode_->primaryFid(); }
};
using OndrelStreamRef = std::shared_ptr<const OndrelStreamInfo>;

// How a stream was set up.
struct OndrelStreamDefaults {
  int32_t topicMetaFamily = 0;    // id of the column family
  bool autoCreateTopics = false;  // for producers that name a missing topic
  int32_t numFeeds = 0;           // for topics that are created without a number
  OndrelTimestampType timestampType{};
  bool compactionEnabled = false;
};

// Any thread may call it. While openStreamMutex_ is held, no server is asked and no object of a
// caller is released.
class OndrelClient : public OndrelMagic {
 public:
  // Keeps a copy of the configuration; null: the defaults.
  OndrelClient(Tag tag, const OndrelConfig* config);
  ~OndrelClient() override;

  // To be called first: connects to the default cluster as the user that the face names. It gives
  // one of the two arguments, or neither for the process's own user, whoever the thread has served
  // last. A configuration without a client id gets the user's name. Returns 0 or an errno.
  //
  // The first client of the process decides on time-outs and the mount mode.
  int Connect(ApiCommonUserInfo* userInfo, const CredentialsMsg* creds);

  const OndrelConfig& config() const { return config_; }
  VexClient& GetDefaultVexClient() const { return *defaultClient_; }
  // For OndrelTopicFeed::Normalize and GetNormalizedStreamName.
  const std::string& clusterPath() const;
  // The user for whom threads of the library act on the default cluster: ActAs(user()).
  const IdentityRef& user() const { return user_; }
  // True when it writes the changes of a table, which servers treat as replication.
  virtual bool isChangelog() const { return false; }
  // The cluster that a path names, and the path there. Null when it can't be reached.
  std::shared_ptr<VexClient> LookupOrAddCluster(std::string_view name,
                                                std::string_view* path) const;
  // The calling thread acts for this client's user on the cluster that a path names, until it is
  // told otherwise. 0 or an errno.
  int BindThreadUser(std::string_view name) const;
  // The uniq of the topic if this is a consumer that reads the partition at present, else 0.
  virtual int32_t UniqIfReading(const OndrelTopicFeed& feed) { return 0; }

  // ---- Streams. These calls wait for servers.

  // Any failure gives EINVAL, as callers of the library expect. `cause`, which may be null, gets
  // the real error, so that IsStreamGone can tell a stream that is gone from one out of reach. With
  // `mayCache` the stream stays open for the next caller.
  int OpenStream(std::string_view name, bool mayCache, OndrelStreamRef* stream,
                 int* cause = nullptr);
  int OpenStreamAndCache(std::string_view name, OndrelStreamRef* stream, int* cause = nullptr) {
    return OpenStream(name, true, stream, cause);
  }
  // For the thread's user instead of this client's. EINVAL, as above.
  int OpenStreamForThread(std::string_view name, OndrelStreamRef* stream) const;
  // Closes nothing: takes the result of an operation on the stream. After ESTALE, the next open
  // reads the table again.
  void CloseStream(const OndrelStreamRef& stream, int err);
  // The stream is set whenever it could be opened, also when its attributes couldn't be read.
  int GetStreamInodeAndDefaults(std::string_view name, bool mayCache, OndrelStreamRef* stream,
                                OndrelStreamDefaults* defaults);

  // Only forgets the cached streams: the client can go on, and streams in use stay open for their
  // users.
  void CloseClient();

 protected:
  OndrelConfig config_;  // changed by Connect only

 private:
  int SetUser(ApiCommonUserInfo* userInfo, const CredentialsMsg* creds);
  int UserOn(VexClient* client, IdentityRef* user) const;
  std::shared_ptr<OndrelStreamInfo> NewStream(std::string_view name) const;
  // `stream` must have the cluster's client and the user.
  static int OpenTableOf(std::string_view name, std::string_view path, OndrelStreamInfo* stream);

  std::shared_ptr<VexClient> defaultClient_;
  std::unique_ptr<ApiCommonUserInfo> userInfo_;  // a copy of the face's; null without one
  IdentityRef user_;

  Mutex openStreamMutex_;  // innermost
  std::unordered_map<std::string_view, OndrelStreamRef> openStreams_
      VEXA_GUARDED_BY(openStreamMutex_);  // keyed by normalized name, which the stream owns
};

// The calling thread acts for this user on the cluster of the stream, until it is told otherwise.
// For natives, which bind the user before they call. 0 or an errno.
int SetThreadUserInfo(ApiCommonUserInfo* userInfo, std::string_view streamName);

// Whether the `cause` of a failed open means that the stream doesn't exist.
bool IsStreamGone(int cause);
// Whether the error means that the user lacks the right.
bool LacksRight(int err);

}  // namespace vexa::fs
