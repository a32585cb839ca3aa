// Natives of com.vexa.fs.jni.VexaCLINative, which the platform's command line tools call.
#include <jni.h>

#include <cstdlib>

#include "fs/client/fileclient/cc/java/jni_common.h"
#include "fs/common/ace/roleresolver.h"

extern "C" JNIEXPORT jboolean JNICALL
Java_com_vexa_fs_jni_VexaCLINative_validateRolePresence(JNIEnv* env, jclass, jstring role) {
  std::string name;
  if (!vexa::fs::FromJava(env, role, &name)) return JNI_FALSE;
  vexa::fs::RoleResolver roles(getenv("VEXA_ROLES_LIB_PATH"));
  return roles.ValidateRolePresence(name.c_str()) ? JNI_TRUE : JNI_FALSE;
}
