// Functions of the C file API for programs that also run a Java virtual machine.

#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <string>

#include "fs/client/fileclient/cc/java/jni_common.h"
#include "fs/client/fileclient/cc/libhdfs/handles.h"
#include "fs/client/fileclient/cc/libhdfs/jni_helper.h"

using namespace vexa::fs;

// ---- Java's configuration --------------------------------------------------------------------

constexpr char kConfiguration[] = "org/apache/hadoop/conf/Configuration";

int hdfsConfGetStr(const char* key, char** val) {
  JavaScope java;
  if (!java) return errno;
  if (!key || !val) return Refuse("NULL key or value"), errno;
  const jobject conf = java.New(kConfiguration);
  if (const int err = java.Caught("hdfsConfGetStr(%s): new Configuration", key)) return err;
  const jmethodID get = java.Method(conf, "get", "(Ljava/lang/String;)Ljava/lang/String;");
  const jstring name = get ? java->NewStringUTF(key) : nullptr;
  const jobject found = name ? java->CallObjectMethod(conf, get, name) : nullptr;
  if (const int err = java.Caught("hdfsConfGetStr(%s): hadoopConfGetStr", key)) return err;
  std::string text;
  *val = nullptr;
  if (!found) return 0;
  if (FromJava(java.get(), static_cast<jstring>(found), &text)) *val = strdup(text.c_str());
  return *val ? 0 : errno = ENOMEM;
}

int hdfsConfGetInt(const char* key, int32_t* val) {
  JavaScope java;
  if (!java) return errno;
  if (!key || !val) return Refuse("NULL key or value"), errno;
  const jobject conf = java.New(kConfiguration);
  if (const int err = java.Caught("hdfsConfGetInt(%s): new Configuration", key)) return err;
  const jmethodID get = java.Method(conf, "getInt", "(Ljava/lang/String;I)I");
  const jstring name = get ? java->NewStringUTF(key) : nullptr;
  const jint found = name ? java->CallIntMethod(conf, get, name, jint{*val}) : 0;
  if (const int err = java.Caught("hdfsConfGetInt(%s): hadoopConfGetInt", key)) return err;
  *val = found;
  return 0;
}

void hdfsConfStrFree(char* val) { free(val); }

int hdfsDisableDomainSocketSecurity() {
  JavaScope java;
  if (!java) return -1;
  const jclass socket = java->FindClass("org/apache/hadoop/net/unix/DomainSocket");
  const jmethodID disable =
      socket ? java->GetStaticMethodID(socket, "disableBindPathValidation", "()V") : nullptr;
  if (disable) java->CallStaticVoidMethod(socket, disable);
  return java.Caught("DomainSocket#disableBindPathValidation") ? -1 : 0;
}

// ---- Options of reads --------------------------------------------------------------------------
// They are meant for Java's streams, so they have no effect on this library's files.

struct hadoopRzOptions {};

hadoopRzOptions* hadoopRzOptionsAlloc() {
  const JavaScope java;
  return java ? new hadoopRzOptions : nullptr;
}

int hadoopRzOptionsSetSkipChecksum(hadoopRzOptions*, int) {
  const JavaScope java;
  return java ? 0 : -1;
}

int hadoopRzOptionsSetByteBufferPool(hadoopRzOptions*, const char* className) {
  JavaScope java;
  if (!java) return -1;
  if (!className) return 0;
  java.New(className);
  const int err = java.Caught("hadoopRzOptionsSetByteBufferPool(className=%s)", className);
  return err ? Fail(EINVAL) : 0;
}

void hadoopRzOptionsFree(hadoopRzOptions* opts) { delete opts; }
