#include "fs/client/fileclient/cc/java/jni_initparams.h"

#include <algorithm>
#include <string>
#include <string_view>
#include <type_traits>

#include "fs/client/fileclient/cc/config/options.h"
#include "fs/client/fileclient/cc/java/jni_common.h"
#include "fs/common/tracepoint.h"

namespace vexa::fs {

namespace {

// Options that the Java class doesn't have.
constexpr std::string_view kNotInJava[] = {"maxRAThreads", "maxRWClientSlabBufs",
                                           "tableOpenThresholdSec", "zelkDirectTieredDataRead",
                                           "scanDisableBackgroundFetch"};

class Reader {
 public:
  Reader(JNIEnv* env, jobject object)
      : env_(env), object_(object), class_(object ? env->GetObjectClass(object) : nullptr) {
    if (class_) return;
    ok_ = false;
    TRACE(JniCommon, ERROR,
          "VexClientInitParams: Unable to get the VexClientInitParams class from Java");
  }
  ~Reader() {
    if (class_) env_->DeleteLocalRef(class_);
  }
  Reader(const Reader&) = delete;
  Reader& operator=(const Reader&) = delete;

  bool ok() const { return ok_; }

  template <typename T>
  void Read(const char* name, T* value) {
    if (!ok_ || std::ranges::count(kNotInJava, name) > 0) return;
    constexpr bool kIsText = std::is_same_v<T, std::string>;
    constexpr bool kIsFlag = std::is_same_v<T, bool>;
    const jfieldID id = env_->GetFieldID(class_, name,
                                         kIsText   ? "Ljava/lang/String;"
                                         : kIsFlag ? "Z"
                                                   : "I");
    if (ClearException(env_)) {
      ok_ = false;
      TRACE(JniCommon, ERROR, "VexClientInitParams: Unable to get %s fieldID from Java", name);
      return;
    }
    if constexpr (kIsText) {
      const auto text = static_cast<jstring>(env_->GetObjectField(object_, id));
      if (!FromJava(env_, text, value)) value->clear();
      if (text) env_->DeleteLocalRef(text);
    } else if constexpr (kIsFlag) {
      *value = env_->GetBooleanField(object_, id);
    } else {
      const jint number = env_->GetIntField(object_, id);
      if (std::is_signed_v<T> || number >= 0) *value = static_cast<T>(number);
    }
  }

 private:
  JNIEnv* const env_;
  const jobject object_;
  const jclass class_;
  bool ok_ = true;
};

}  // namespace

void ReadInitParams(JNIEnv* env, jobject object, VexClientInitParams* params) {
  Reader reader(env, object);
  VexClientInitParams read;
#define VEXA_READ_OPTION(type, name, defaultValue, key, rule, help) reader.Read(#name, &read.name);
  VEXA_CLIENT_OPTIONS(VEXA_READ_OPTION)
#undef VEXA_READ_OPTION
  if (reader.ok()) *params = read;
}

}  // namespace vexa::fs
