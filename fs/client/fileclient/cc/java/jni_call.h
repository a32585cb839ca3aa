// The frame of the natives of com.vexa.fs.jni.VexaClient, and of those that take its handles. One
// that works on a path is a few lines around its operation:
//
//   VEXA_CLIENT_NATIVE(jint, touch)
//   (JNIEnv* env, jobject, jlong handle, jstring jpath, jobject errorValue, jobject userInfo) {
//     const JavaText path(env, jpath);
//     NativeCall call(env, "touch", path.get(), errorValue);
//     if (!call.Accept(path, "touch failed, could not get name", "touch failed, no name") ||
//         !call.ActFor(handle, userInfo)) {
//       return call.err();
//     }
//     return call.RunOnPath(path.get(), [&](PathTry& at) { return Touch(at); });
//   }
#pragma once

#include <jni.h>

#include <atomic>
#include <optional>
#include <string>

#include "fs/client/fileclient/cc/api_support/path_redirect.h"
#include "fs/client/fileclient/cc/fwd.h"
#include "fs/client/fileclient/cc/java/jni_common.h"
#include "fs/client/fileclient/cc/java/virtualthread.h"
#include "fs/common/fid.h"
#include "fs/common/tracepoint.h"

#define VEXA_CLIENT_NATIVE(type, name) \
  extern "C" JNIEXPORT type JNICALL Java_com_vexa_fs_jni_VexaClient_##name

namespace vexa::fs {

inline Fid MakeFid(jint cid, jint cinum, jint uniq) {
  return {static_cast<uint32_t>(cid), static_cast<uint32_t>(cinum), static_cast<uint32_t>(uniq)};
}

// A text that the caller may leave out.
class JavaText {
 public:
  JavaText(JNIEnv* env, jstring text) : given_(FromJava(env, text, &text_)) {}

  // Null when there is none, or when it can't be read.
  const char* get() const { return given_ ? text_.c_str() : nullptr; }
  const std::string& str() const { return text_; }  // empty then
  explicit operator bool() const { return given_; }

 private:
  std::string text_;
  const bool given_;
};

// One call, from its entry to its exit. When it ends, the error goes into the caller's object;
// after a success that object stays as it was.
class NativeCall {
 public:
  enum Report {
    kAll,        // also the policy, the way into another cluster and the file's id
    kErrorOnly,  // for natives that work on ids
  };

  // `subject`, for the trace, is a path or whatever the call is about. It may be null and has to
  // outlive this, as all texts do.
  NativeCall(JNIEnv* env, const char* name, const char* subject, jobject errorValue = nullptr,
             Report report = kAll);
  ~NativeCall();
  NativeCall(const NativeCall&) = delete;
  NativeCall& operator=(const NativeCall&) = delete;

  // Each of these is false when the call can't go on; err() says why.
  //
  // A text that has to be there: EINVAL. The messages are traced; the first may be null if the text
  // is known to be there.
  bool Accept(const JavaText& text, const char* unreadable, const char* empty);
  // Anything else that has to hold.
  bool Require(bool holds, const char* otherwise);
  // Finds the client, and leaves the thread's user as it is. EINVAL when there is none. The client
  // stays alive as long as this object, so whatever needs it has to be declared later.
  bool ActOn(jlong handle);
  // The same, and the thread acts for this user from now on: see SetThreadUser.
  bool ActFor(jlong handle, jobject userInfo);

  VexClient& client() const { return *client_; }
  const char* name() const { return name_; }

  // Runs the operation on a path of this cluster, and once more when cached names turn out to be
  // out of date. Returns its error and keeps it, with the trail path.
  int RunOnPath(std::string_view path, const PathOp& op);

  // The last error counts. It is -1 when the user object doesn't say which user it means.
  int Fail(int err) { return err_ = err; }
  int err() const { return err_; }

  // Also written into the caller's object.
  std::string trailPath;
  int securityPolicyId = 0;
  std::optional<Fid> fid;  // also after a success

 private:
  JNIEnv* const env_;
  const char* const name_;
  const char* const subject_;
  const jobject errorValue_;
  const Report report_;
  const VirtualThreadUser threadUser_;
  JavaClient client_;
  int err_ = 0;
};

// Traces a line that may be too long for one trace entry, as paths are long. It becomes several
// entries that begin with the same number. Its text is only formatted when the module records
// `level`.
[[gnu::format(printf, 2, 3)]] void TraceLongLine(TraceLevel level, const char* fmt, ...);
extern std::atomic<uint64_t> g_callId;  // of the last such line

}  // namespace vexa::fs
