// What the natives of com.vexa.fs.jni.VexaClient that administer tables share. Most work on a table
// that is open for the time of the call only, and are a few lines around their operation:
//
//   VEXA_CLIENT_NATIVE(void, deletecolumnfamily)
//   (JNIEnv* env, jobject, jlong handle, jstring jtpath, jstring jcfname, jobject errorValue,
//    jobject userInfo) {
//     const JavaText path(env, jtpath), name(env, jcfname);
//     NativeCall call(env, "DeleteColumnFamily", path.get(), errorValue);
//     if (!call.Require(path.get(), "DeleteColumnFamily failed, could not get path name ") ||
//         !call.Require(name.get(), "DeleteColumnFamily failed, could not get column name ")) {
//       return;
//     }
//     RunOnTable(&call, handle, userInfo, path, [&](const InodeRef& table) {
//       return DeleteColumnFamily(call.client(), table->primaryFid(), name.str());
//     });
//   }
#pragma once

#include <jni.h>

#include <functional>
#include <string_view>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/client/fileclient/cc/java/jni_call.h"

namespace vexa::fs {

class ExtendedError;
class InodeRef;

// ---- Messages, which Java passes and gets as bytes

// False, with EINVAL in `call`, when there are no bytes or they can't be parsed. The texts have to
// be literals.
bool ReadMessage(JNIEnv* env, NativeCall* call, jbyteArray bytes, MessageLite* message,
                 const char* missing, const char* broken);
// Null when the call has failed already, and when it fails here.
jbyteArray GiveMessage(JNIEnv* env, NativeCall* call, const MessageLite& message);
// The same for an answer that mustn't be empty: EBADF if it is.
jbyteArray GiveAnswer(JNIEnv* env, NativeCall* call, std::string_view answer);

// ---- Operations. The call keeps their errors.

// The more exact error that the server gave, if any, else `err`. The call also keeps the policy
// that it names.
int ErrorOf(int err, const ExtendedError& eerror, NativeCall* call);

using TableOp = std::function<int(const InodeRef& table)>;

enum class AtEnd { kFlush, kLeave };

// Runs `op` as the user, on the table at a path. Afterwards the rows that this client has buffered
// for the table are sent, unless `atEnd` says otherwise. If any get lost then, the next call that
// can report it does.
int RunOnTable(NativeCall* call, jlong handle, jobject userInfo, const JavaText& path,
               const TableOp& op, AtEnd atEnd = AtEnd::kFlush);
// The same for a table or an index that Java names by its id.
int RunOnTableWithFid(NativeCall* call, jlong handle, jobject userInfo, const JavaText& fid,
                      const TableOp& op, AtEnd atEnd = AtEnd::kFlush);

// Runs `op` on the tablet with this id, as the thread's user, which an earlier call has set. The
// texts have to be literals.
int RunOnTablet(NativeCall* call, jlong handle, const JavaText& fid, const char* unreadable,
                const char* empty, const std::function<int(const Fid& tablet)>& op);

}  // namespace vexa::fs
