// The user for whom a connection of the C API acts.
#pragma once

#include <string>
#include <vector>

#include "fs/client/fileclient/cc/users/user_info.h"

namespace vexa::fs {

// Filled while the connection is made; only read afterwards.
class VexaCUserInfo final : public ApiCommonUserInfo {
 public:
  VexaCUserInfo(std::string userName, bool impersonated)
      : userName_(std::move(userName)), impersonated_(impersonated) {}

  bool isImpersonatedUser() override { return impersonated_; }
  uid_t getUserID() override { return uid_; }
  void setUserID(uid_t uid) override { uid_ = uid; }
  gid_t* getGroupIDList() override { return gids_.data(); }
  uint32_t getNumGroupIDs() override { return static_cast<uint32_t>(gids_.size()); }
  int setGroupIDList(gid_t* gids, uint32_t numGids) override {
    gids_.assign(gids, gids + numGids);
    return 0;
  }
  int setEncryptedImpersonationMsg(const uint8_t* impMsg, int len) override {
    message_.assign(impMsg, impMsg + len);
    return 0;
  }
  const uint8_t* getEncryptedImpMsg() override { return message_.data(); }
  int getEncryptedLen() override { return static_cast<int>(message_.size()); }
  const char* getUserName() override { return userName_.c_str(); }
  const char* getFullUserName() override { return userName_.c_str(); }

 private:
  const std::string userName_;
  const bool impersonated_;  // otherwise it is the user who runs the process
  uid_t uid_ = 0;
  std::vector<gid_t> gids_;
  std::vector<uint8_t> message_;
};

}  // namespace vexa::fs
