/*
 * Reads a Java user object into native members and writes changes back to it. LocalRef frees the
 * references on every way out, and FromJava, ToJavaInts and ToJavaBytes do the copying. Each
 * setter updates the Java object first and its own member last, so a failed call leaves the member
 * as it was.
 */
#include "fs/client/fileclient/cc/java/vexa_jni_user_info.h"

#include <cerrno>

#include "fs/client/fileclient/cc/java/jni_ids.h"
#include "fs/client/fileclient/cc/java/jni_objects.h"

namespace vexa::fs {

VexaJniUserInfo::VexaJniUserInfo(JNIEnv* env, jobject userInfo)
    : jniEnv_(env), userInfo_(userInfo), ids_(UGIFieldsInfo::GetInfo(env, userInfo)) {
  if (!ids_) return;
  impersonated_ = env->CallBooleanMethod(userInfo, ids_->JMID_IsImpersonatedUser);
  if (ClearException(env)) return;
  uid_ = env->CallIntMethod(userInfo, ids_->JMID_GetUserID);
  if (ClearException(env)) return;

  const LocalRef<jintArray> gids(env, env->CallObjectMethod(userInfo, ids_->JMID_GetGroupIDList));
  // A null list leaves gids_ empty and goes on. A list that is there but can't be read ends the
  // constructor with ok_ still false.
  if (ClearException(env) || (gids && !FromJava(env, gids.get(), &gids_))) return;
  const LocalRef<jbyteArray> message(
      env, env->CallObjectMethod(userInfo, ids_->JMID_GetEncryptedImpersonationMsg));
  // Set by the last step alone, so ok_ is true just when all of the reads above succeeded. A user
  // without a message is fine.
  ok_ = !ClearException(env) && (!message || FromJava(env, message.get(), &impersonationMsg_));
}

const char* VexaJniUserInfo::ReadText(jfieldID field, std::string* text) {
  const auto value = static_cast<jstring>(jniEnv_->GetObjectField(userInfo_, field));
  // The text is kept in a member because the caller gets a pointer into it.
  const bool read = FromJava(jniEnv_, value, text);
  if (value) jniEnv_->DeleteLocalRef(value);
  return read ? text->c_str() : nullptr;
}

const char* VexaJniUserInfo::getUserName() { return ReadText(ids_->JFID_UGIuserName, &userName_); }

const char* VexaJniUserInfo::getFullUserName() {
  return ReadText(ids_->JFID_UGIfullUserName, &fullUserName_);
}

void VexaJniUserInfo::setUserID(uid_t uid) {
  jniEnv_->CallVoidMethod(userInfo_, ids_->JMID_SetUserID, static_cast<jint>(uid));
  if (!ClearException(jniEnv_)) uid_ = uid;
}

int VexaJniUserInfo::setGroupIDList(gid_t* gids, uint32_t numGids) {
  const std::vector<uint32_t> list(gids, gids + numGids);
  const LocalRef<> array(jniEnv_, list.empty() ? nullptr : ToJavaInts(jniEnv_, list));
  // A null array is expected for an empty list and goes to Java as null; for any other list it
  // means that none could be made.
  if (!array && !list.empty()) return ENOMEM;
  jniEnv_->CallVoidMethod(userInfo_, ids_->JMID_SetGroupIDList, array.get());
  if (ClearException(jniEnv_)) return EIO;
  gids_ = list;
  return 0;
}

int VexaJniUserInfo::setEncryptedImpersonationMsg(const uint8_t* impMsg, int len) {
  if (len <= 0) return 0;
  // Built with its length, since the message is binary and may contain zero bytes.
  const std::string message(reinterpret_cast<const char*>(impMsg), static_cast<size_t>(len));
  const LocalRef<> array(jniEnv_, ToJavaBytes(jniEnv_, message));
  if (!array) return ENOMEM;
  jniEnv_->CallVoidMethod(userInfo_, ids_->JMID_SetEncryptedImpersonationMsg, array.get());
  if (ClearException(jniEnv_)) return EIO;
  impersonationMsg_ = message;
  return 0;
}

const uint8_t* VexaJniUserInfo::getEncryptedImpMsg() {
  return impersonationMsg_.empty() ? nullptr
                                   : reinterpret_cast<const uint8_t*>(impersonationMsg_.data());
}

}  // namespace vexa::fs
