/*
 * Gives native code a view of a Java user object. The constructor copies the ids, groups and
 * impersonation message at once, while the names are fetched when asked for. The setters call the
 * Java object first and change the native copy after it has accepted the value, so that the two
 * agree.
 */
#include "fs/client/fileclient/cc/java/vexa_jni_ui.h"

#include <cerrno>

#include "fs/client/fileclient/cc/java/jni_common.h"
#include "fs/client/fileclient/cc/java/jni_ids.h"

namespace vexa::fs {

VexaJniUserInfo::VexaJniUserInfo(JNIEnv* env, jobject userInfo)
    : jniEnv_(env), userInfo_(userInfo), ids_(UGIFieldsInfo::GetInfo(env, userInfo)) {
  if (!ids_) return;
  impersonated_ = env->CallBooleanMethod(userInfo, ids_->JMID_IsImpersonatedUser);
  // JNI forbids most calls while an exception is pending, so it is cleared after each call into
  // Java. Leaving early skips the line that sets ok_.
  if (ClearException(env)) return;
  uid_ = env->CallIntMethod(userInfo, ids_->JMID_GetUserID);
  if (ClearException(env)) return;

  const auto gids =
      static_cast<jintArray>(env->CallObjectMethod(userInfo, ids_->JMID_GetGroupIDList));
  if (ClearException(env)) return;
  // A null list is no error: the user then has no groups here.
  if (gids) {
    gids_.resize(env->GetArrayLength(gids));
    // Copies the 32 bits as they are: the group 4294967294 is -2 in Java and comes out right
    // again.
    env->GetIntArrayRegion(gids, 0, static_cast<jsize>(gids_.size()),
                           reinterpret_cast<jint*>(gids_.data()));
    env->DeleteLocalRef(gids);
  }
  const auto message = static_cast<jbyteArray>(
      env->CallObjectMethod(userInfo, ids_->JMID_GetEncryptedImpersonationMsg));
  if (ClearException(env)) return;
  if (message) {
    impersonationMsg_.resize(env->GetArrayLength(message));
    env->GetByteArrayRegion(message, 0, static_cast<jsize>(impersonationMsg_.size()),
                            reinterpret_cast<jbyte*>(impersonationMsg_.data()));
    env->DeleteLocalRef(message);
  }
  ok_ = true;
}

// The pointer returned points into `text`, a member of the object, so it holds until the same name
// is read again or the object goes.
const char* VexaJniUserInfo::ReadText(jfieldID field, std::string* text) {
  const auto value = static_cast<jstring>(jniEnv_->GetObjectField(userInfo_, field));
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
  // When Java throws, the old uid stays in both places as far as this copy can tell.
  if (!ClearException(jniEnv_)) uid_ = uid;
}

int VexaJniUserInfo::setGroupIDList(gid_t* gids, uint32_t numGids) {
  // Stays null for an empty list, so Java's setter is called with null and not with an array of
  // length 0.
  jintArray array = nullptr;
  if (numGids > 0) {
    array = jniEnv_->NewIntArray(static_cast<jsize>(numGids));
    if (ClearException(jniEnv_) || !array) return ENOMEM;
    jniEnv_->SetIntArrayRegion(array, 0, static_cast<jsize>(numGids),
                               reinterpret_cast<const jint*>(gids));
  }
  jniEnv_->CallVoidMethod(userInfo_, ids_->JMID_SetGroupIDList, array);
  const bool failed = ClearException(jniEnv_);
  if (array) jniEnv_->DeleteLocalRef(array);
  if (failed) return EIO;
  gids_.assign(gids, gids + numGids);
  return 0;
}

int VexaJniUserInfo::setEncryptedImpersonationMsg(const uint8_t* impMsg, int len) {
  // An empty message counts as success but clears nothing: an earlier one stays in place.
  if (len <= 0) return 0;
  const jbyteArray array = jniEnv_->NewByteArray(len);
  if (ClearException(jniEnv_) || !array) return ENOMEM;
  jniEnv_->SetByteArrayRegion(array, 0, len, reinterpret_cast<const jbyte*>(impMsg));
  jniEnv_->CallVoidMethod(userInfo_, ids_->JMID_SetEncryptedImpersonationMsg, array);
  const bool failed = ClearException(jniEnv_);
  jniEnv_->DeleteLocalRef(array);
  if (failed) return EIO;
  impersonationMsg_.assign(impMsg, impMsg + len);
  return 0;
}

const uint8_t* VexaJniUserInfo::getEncryptedImpMsg() {
  return impersonationMsg_.empty() ? nullptr : impersonationMsg_.data();
}

}  // namespace vexa::fs
