#include "fs/client/fileclient/cc/java/jni_objects.h"

#include <cerrno>

#include "fs/client/fileclient/cc/java/jni_ids.h"

namespace vexa::fs {

int JavaBuffer::Read(JNIEnv* env, jobject buffer) {
  const JavaClasses* const classes = JavaClasses::Get();
  if (!buffer || !classes) return EINVAL;
  if (const jlong capacity = env->GetDirectBufferCapacity(buffer); capacity >= 0) {
    direct_ = {static_cast<const char*>(env->GetDirectBufferAddress(buffer)),
               static_cast<size_t>(capacity)};
    return direct_.data() ? 0 : EINVAL;
  }
  const jint position = env->CallIntMethod(buffer, classes->bytebufferPositionMethod);
  if (ClearException(env)) return EINVAL;
  const jint limit = env->CallIntMethod(buffer, classes->bytebufferLimitMethod);
  if (ClearException(env)) return EINVAL;
  return Read(env, buffer, position, limit);
}

int JavaBuffer::Read(JNIEnv* env, jobject buffer, jint position, jint limit) {
  const JavaClasses* const classes = JavaClasses::Get();
  if (!buffer || !classes || position < 0 || limit < position) return EINVAL;
  const auto length = static_cast<size_t>(limit - position);
  if (const jlong capacity = env->GetDirectBufferCapacity(buffer); capacity >= 0) {
    const auto* const start = static_cast<const char*>(env->GetDirectBufferAddress(buffer));
    if (!start || limit > capacity) return EINVAL;
    direct_ = {start + position, length};
    return 0;
  }

  // A read-only buffer doesn't give its array away.
  const LocalRef<jbyteArray> array(env,
                                   env->CallObjectMethod(buffer, classes->bytebufferArrayMethod));
  if (ClearException(env) || !array) return EINVAL;
  const jint offset = env->CallIntMethod(buffer, classes->bytebufferArrayOffsetMethod);
  if (ClearException(env)) return EINVAL;
  if (jlong{offset} + limit > env->GetArrayLength(array.get())) return EINVAL;
  copy_.resize(length);
  env->GetByteArrayRegion(array.get(), offset + position, limit - position,
                          reinterpret_cast<jbyte*>(copy_.data()));
  return ClearException(env) ? EINVAL : 0;
}

}  // namespace vexa::fs
