// What the natives of com.vexa.fs.jni.RpcNative share. Through them Java programs call remote
// programs and serve some of their own. Requests and replies are the bytes of messages; bindings
// and calls are numbers to Java, 0 for none.
#pragma once

#include <jni.h>

#include "fs/rpc/rpcbinding.h"

#define VEXA_RPC_NATIVE(type, name) \
  extern "C" JNIEXPORT type JNICALL Java_com_vexa_fs_jni_RpcNative_##name

namespace vexa::fs {

inline RpcBinding* BindingOf(jlong handle) { return reinterpret_cast<RpcBinding*>(handle); }

inline bool IsServerIndex(jint index) { return index >= 0 && index < kServersPerInstance; }

}  // namespace vexa::fs
