/*
 * Takes a native from entry to exit: it traces the entry, checks the texts, finds the client, sets
 * the thread's user, runs the operation and, in the destructor, writes the outcome into Java's
 * object. A step that fails leaves its error in err_, where the destructor finds it. ActOn or
 * ActFor has to succeed before RunOnPath, which dereferences client_.
 */
#include "fs/client/fileclient/cc/java/jni_call.h"

#include <algorithm>
#include <cerrno>
#include <cstdarg>
#include <cstdio>
#include <cstring>

#include "fs/client/fileclient/cc/java/jni_ids.h"

namespace vexa::fs {

NativeCall::NativeCall(JNIEnv* env, const char* name, const char* subject, jobject errorValue,
                       Report report)
    : env_(env),
      name_(name),
      subject_(subject ? subject : ""),
      errorValue_(errorValue),
      report_(report),
      threadUser_(env) {
  TraceLongLine(TraceLevel::DEBUG, " -- Enter JNI %s -- %s", name_, subject_);
}

NativeCall::~NativeCall() {
  TraceLongLine(TraceLevel::DEBUG, " -- Exit JNI %s -- %s, err %d", name_, subject_, err_);
  if (report_ == kAll) {
    FillExtendedErrorAndTrailPath(env_, err_, errorValue_, trailPath, fid ? &*fid : nullptr,
                                  securityPolicyId);
  } else if (err_) {
    // After a success this is skipped, as FillError would write the 0 too.
    FillError(env_, err_, errorValue_);
  }
}

// Traces cut each text to 63 characters, and some of these are longer.
static bool Refuse(const char* message) {
  constexpr size_t kTextRoom = 63;
  const size_t first = std::min(strlen(message), kTextRoom);
  // A message of 80 characters is traced as 63 and 17. For one of up to 63, the second part begins
  // at the final zero and is empty.
  TRACE(JniCommon, ERROR, "%.*s%s", static_cast<int>(first), message, message + first);
  return false;
}

bool NativeCall::Require(bool holds, const char* otherwise) {
  if (holds) return true;
  Fail(EINVAL);
  return Refuse(otherwise);
}

bool NativeCall::Accept(const JavaText& text, const char* unreadable, const char* empty) {
  return Require(text && !text.str().empty(), text ? empty : unreadable);
}

bool NativeCall::ActOn(jlong handle) {
  client_ = ClientOf(handle);
  if (!client_) Fail(EINVAL);
  return static_cast<bool>(client_);
}

bool NativeCall::ActFor(jlong handle, jobject userInfo) {
  return ActOn(handle) && Fail(SetThreadUser(env_, client_.get(), userInfo)) == 0;
}

int NativeCall::RunOnPath(std::string_view path, const PathOp& op) {
  return Fail(RunOnPathHere(*client_, path, op, &trailPath));
}

std::atomic<uint64_t> g_callId{0};

void TraceLongLine(TraceLevel level, const char* fmt, ...) {
  if (!TraceOn(TraceModule::JniCommon, level)) return;
  char text[4096];
  va_list args;
  va_start(args, fmt);
  // vsnprintf returns the length that the whole text would have, so it is cut to the 4095
  // characters in the buffer. After a failure it is negative, and the loop traces nothing.
  const int length = std::min<int>(vsnprintf(text, sizeof(text), fmt, args), sizeof(text) - 1);
  va_end(args);

  constexpr int kSlice = 63, kSlices = 3, kMaxEntries = 21;
  char id[17];
  snprintf(id, sizeof(id), "%llx", static_cast<unsigned long long>(++g_callId));
  // An entry holds three slices of 63 characters, so a line of 400 becomes entries of 189, 189 and
  // 22.
  for (int entry = 0; entry < kMaxEntries && entry * kSlices * kSlice < length; ++entry) {
    char slices[kSlices][kSlice + 1];
    for (int i = 0; i < kSlices; ++i) {
      // Slices past the end begin at the final zero and come out empty.
      const int from = std::min((entry * kSlices + i) * kSlice, length);
      snprintf(slices[i], sizeof(slices[i]), "%s", text + from);
    }
    VEXA_TRACE(JniCommon, level, "%s:%s%s%s", id, slices[0], slices[1], slices[2]);
  }
}

}  // namespace vexa::fs
