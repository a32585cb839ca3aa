// The frame of the natives of com.vexa.fs.jni.VexaClient, and of those that take its handles.
#pragma once

#include <jni.h>

#include <string>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/client/fileclient/cc/java/jni_common.h"

#define VEXA_CLIENT_NATIVE(type, name) \
  extern "C" JNIEXPORT type JNICALL Java_com_vexa_fs_jni_VexaClient_##name

namespace vexa::fs {

// Java keeps a client as a number: that of OpenClient2, until CloseClient. Null for 0.
inline VexClient* ClientOf(jlong handle) { return reinterpret_cast<VexClient*>(handle); }

// A text that the caller may leave out.
class JavaText {
 public:
  JavaText(JNIEnv* env, jstring text) : given_(FromJava(env, text, &text_)) {}

  // Null when there is none, or when it can't be read.
  const char* get() const { return given_ ? text_.c_str() : nullptr; }
  explicit operator bool() const { return given_; }

 private:
  std::string text_;
  const bool given_;
};

}  // namespace vexa::fs
