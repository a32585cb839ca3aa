// The user that a Java caller names.
#pragma once

#include <jni.h>

#include <string>
#include <vector>

#include "fs/client/fileclient/cc/users/user_info.h"

namespace vexa::fs {

struct UGIFieldsInfo;  // jni_ids.h

// Wraps the caller's Java object, which must outlive this; for one native call, on its thread.
class VexaJniUserInfo final : public ApiCommonUserInfo {
 public:
  // Reads which user the object stands for. Unless ok(), the object didn't say, and nothing here
  // may be used.
  VexaJniUserInfo(JNIEnv* env, jobject userInfo);
  bool ok() const { return ok_; }

  bool isImpersonatedUser() override { return impersonated_; }
  uid_t getUserID() override { return uid_; }
  void setUserID(uid_t uid) override;
  gid_t* getGroupIDList() override { return gids_.data(); }
  uint32_t getNumGroupIDs() override { return static_cast<uint32_t>(gids_.size()); }
  int setGroupIDList(gid_t* gids, uint32_t numGids) override;
  int setEncryptedImpersonationMsg(const uint8_t* impMsg, int len) override;
  const uint8_t* getEncryptedImpMsg() override;
  int getEncryptedLen() override { return static_cast<int>(impersonationMsg_.size()); }
  const char* getUserName() override;
  const char* getFullUserName() override;

 private:
  const char* ReadText(jfieldID field, std::string* text);

  JNIEnv* const jniEnv_;
  const jobject userInfo_;
  const UGIFieldsInfo* const ids_;
  bool ok_ = false;
  bool impersonated_ = false;
  uid_t uid_ = ~0u;
  std::vector<gid_t> gids_;
  std::string impersonationMsg_;
  std::string userName_;  // these two are read when they are asked for
  std::string fullUserName_;
};

}  // namespace vexa::fs
