// Natives of com.vexa.fs.jni.VexaClient that create and open tables, and those for their attributes
// and column families.
#include "fs/client/fileclient/cc/java/jni_VexaClient-tables.h"

#include <cerrno>
#include <string>
#include <utility>
#include <vector>

#include "fs/client/fileclient/cc/api_support/file_blocks.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/java/fidtext.h"
#include "fs/client/fileclient/cc/java/jni_arrays.h"
#include "fs/client/fileclient/cc/java/jni_objects.h"
#include "fs/client/fileclient/cc/tables/dbclient/admin.h"
#include "fs/client/fileclient/cc/tables/dbclient/attributes.h"
#include "fs/client/fileclient/cc/tables/dbclient/families.h"
#include "fs/client/fileclient/cc/tables/dbclient/open.h"
#include "fs/client/fileclient/cc/tables/dbclient/table.h"
#include "fs/client/fileclient/cc/tables/puts/puts.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/dbserver.pb.h"

namespace vexa::fs {

// ---- Messages

bool ReadMessage(JNIEnv* env, NativeCall* call, jbyteArray bytes, MessageLite* message,
                 const char* missing, const char* broken) {
  // FromJava fails when there are no bytes to read, and ParseFromString when they aren't a
  // complete message of this type, which includes a required field that is unset. The && keeps the
  // parser away from a text that was never filled.
  std::string text;
  return call->Require(FromJava(env, bytes, &text), missing) &&
         call->Require(message->ParseFromString(text), broken);
}

// The last step of both ways to answer Java. An earlier error wins over the bytes, and an array
// that can't be made counts as ENOMEM.
static jbyteArray Give(JNIEnv* env, NativeCall* call, std::string_view bytes) {
  if (call->err()) return nullptr;
  const jbyteArray array = ToJavaBytes(env, bytes);
  if (!array) call->Fail(ENOMEM);
  return array;
}

jbyteArray GiveMessage(JNIEnv* env, NativeCall* call, const MessageLite& message) {
  // Checking the error first saves the serializing of a reply that would be dropped. The temporary
  // string lives until Give has returned, so the view of it stays valid.
  return call->err() ? nullptr : Give(env, call, message.SerializeAsString());
}

jbyteArray GiveAnswer(JNIEnv* env, NativeCall* call, std::string_view answer) {
  // EBADF is set only if there is no error yet, so an empty answer after a failed operation keeps
  // the real reason. Give then sees the error and returns null.
  if (!call->err() && answer.empty()) call->Fail(EBADF);
  return Give(env, call, answer);
}

// ---- Operations

int ErrorOf(int err, const ExtendedError& eerror, NativeCall* call) {
  // `err` decides whether there is a failure at all, and the server's code only refines it. An
  // `err` of 0 stays 0 whatever `eerror` holds, 5 with ErrNoError stays 5, and 5 with a code of 13
  // becomes 13.
  if (!err || eerror.ecode() == ErrNoError) return err;
  call->securityPolicyId = static_cast<int>(eerror.esecuritypolicyid());
  return eerror.ecode();
}

// The common end of RunOnTable and RunOnTableWithFid, once they have tried to open the table. A
// null `table` means that this failed, and then `openErr` is the result and `op` doesn't run.
static int Run(NativeCall* call, const InodeRef& table, int openErr, const TableOp& op,
               AtEnd atEnd) {
  if (!table) return call->Fail(openErr);
  call->Fail(op(table));
  // The flush comes after `op` and happens even if `op` failed. putsIfAny may give null, in which
  // case there is nothing to send. What the flush returns isn't looked at, so the result is that
  // of the operation.
  TablePuts* const puts = Table::Of(*table).putsIfAny();
  if (puts && atEnd == AtEnd::kFlush) puts->FlushPutBuffers();
  return call->err();
}

int RunOnTable(NativeCall* call, jlong handle, jobject userInfo, const JavaText& path,
               const TableOp& op, AtEnd atEnd) {
  // The user and the client have to be set before the table is opened, because OpenTable works
  // with call->client().
  if (!call->ActFor(handle, userInfo)) return call->err();
  int err = 0;
  // The reference is local, so this method's hold on the table ends when it returns. An operation
  // that needs the table for longer must copy the reference, as opentable does.
  const InodeRef table = OpenTable(call->client(), path.str(), &call->trailPath, &err);
  return Run(call, table, err, op, atEnd);
}

int RunOnTableWithFid(NativeCall* call, jlong handle, jobject userInfo, const JavaText& text,
                      const TableOp& op, AtEnd atEnd) {
  Fid fid;
  // The id is parsed after ActFor and before the table is opened. Any result but 0 from the parser
  // is a failure, and the call keeps it.
  if (!call->ActFor(handle, userInfo) || call->Fail(createFidFromStr(text.str().c_str(), &fid))) {
    return call->err();
  }
  int err = 0;
  const InodeRef table = OpenTableWithFid(call->client(), fid, nullptr, false, &err);
  return Run(call, table, err, op, atEnd);
}

// No table is opened here, so nothing is flushed either. There is no user info to pass, hence
// ActOn in place of ActFor.
int RunOnTablet(NativeCall* call, jlong handle, const JavaText& text, const char* unreadable,
                const char* empty, const std::function<int(const Fid& tablet)>& op) {
  Fid tablet;
  // Accept has to come first: it refuses a text that is unreadable or empty before the parser gets
  // to see it.
  if (!call->Accept(text, unreadable, empty) || !call->ActOn(handle) ||
      call->Fail(createFidFromStr(text.get(), &tablet))) {
    return call->err();
  }
  return call->Fail(op(tablet));
}

}  // namespace vexa::fs

using namespace vexa::fs;

// ---- Opening: Java keeps the table as a number, until closeFile --------------------------------

VEXA_CLIENT_NATIVE(jlong, opentable)
(JNIEnv* env, jobject, jlong handle, jstring jpath, jobject errorValue, jobject userInfo) {
  const JavaText path(env, jpath);
  NativeCall call(env, "OpenTable", path.get(), errorValue);
  // Java gets 0 in place of a table when the path can't be read.
  if (!call.Require(path.get(), "OpenTable failed, could not get path name ")) return 0;
  InodeRef opened;
  // The operation does nothing but copy the reference, which keeps the table open after RunOnTable
  // has dropped its own. The comma makes the lambda return 0, which counts as success.
  const auto keep = [&](const InodeRef& table) { return opened = table, 0; };
  // kLeave, because opening a table is no reason to send the rows that are buffered for it.
  RunOnTable(&call, handle, userInfo, path, keep, AtEnd::kLeave);
  // If the table couldn't be opened, `keep` never ran and `opened` is still empty here. Otherwise
  // the move passes this reference on to the number that Java holds.
  return HandOut(std::move(opened));
}

// The same as opentable for a table or an index named by its id. It goes by the same call name,
// "OpenTable".
VEXA_CLIENT_NATIVE(jlong, opentablewithfid)
(JNIEnv* env, jobject, jlong handle, jstring indexFid, jobject errorValue, jobject userInfo) {
  const JavaText fid(env, indexFid);
  NativeCall call(env, "OpenTable", fid.get(), errorValue);
  if (!call.Require(fid.get(), "OpenTable failed, could not get indexFid ")) return 0;
  InodeRef opened;
  const auto keep = [&](const InodeRef& table) { return opened = table, 0; };
  RunOnTableWithFid(&call, handle, userInfo, fid, keep, AtEnd::kLeave);
  return HandOut(std::move(opened));
}

// ---- Creating ----------------------------------------------------------------------------------

static bool ReadKeys(JNIEnv* env, jobjectArray array, std::vector<std::string>* keys) {
  // No array means no split keys, which is fine: `keys` stays empty and the table is created
  // without them.
  if (!array) return true;
  keys->resize(static_cast<size_t>(env->GetArrayLength(array)));
  for (size_t i = 0; i < keys->size(); ++i) {
    // LocalRef lets go of each element at the end of its turn. Otherwise one JNI local reference
    // per key would pile up until the native returns.
    const LocalRef<jbyteArray> key(env, ElementOf(env, array, i));
    // One key that can't be read fails the whole array, so a table is never created with only a
    // part of its splits.
    if (!FromJava(env, key.get(), &(*keys)[i])) return false;
  }
  return true;
}

// With `needServerInfo` it returns the master of the new table's container, as "host:port". Null
// without an error means that the table exists but its master couldn't be found.
VEXA_CLIENT_NATIVE(jstring, createtable)
(JNIEnv* env, jobject, jlong handle, jstring jpath, jstring juser, jbyteArray jattr,
 jbyteArray jaces, jint mode, jobjectArray jsplitKeys, jboolean needServerInfo, jint auditValue,
 jobject errorValue, jobject userInfo) {
  const JavaText path(env, jpath), user(env, juser);
  NativeCall call(env, "CreateTable", path.get(), errorValue);
  constexpr char kNoAttr[] = "CreateTable failed, TableAttr could not be parsed.";
  constexpr char kNoAces[] = "CreateTable failed, TableAces could not be parsed.";
  std::vector<std::string> keys;
  TableAttr attr;
  TableAces aces;
  // A null user is allowed, but one that was given and can't be read is refused, which is why
  // `juser` is tested along with its text. ActFor is the last link in the chain, so nothing is
  // done for the user until the arguments have been read.
  if (!call.Require(path.get(), "CreateTable failed, could not get path name ") ||
      !call.Require(!juser || user.get(), "CreateTable failed, could not get user name") ||
      !call.Require(ReadKeys(env, jsplitKeys, &keys),
                    "CreateTable failed, could not get split keys") ||
      !ReadMessage(env, &call, jattr, &attr, kNoAttr, kNoAttr) ||
      !ReadMessage(env, &call, jaces, &aces, kNoAces, kNoAces) || !call.ActFor(handle, userInfo)) {
    return nullptr;
  }
  const std::vector<StringRef> splitKeys(keys.begin(), keys.end());
  Fid fid;
  ExtendedError eerror;
  const int err = apiCommonCreateTable(call.client(), path.str(),
                                       {.mode = static_cast<uint32_t>(mode),
                                        .user = user.get(),
                                        .attr = &attr,
                                        .aces = &aces,
                                        .auditValue = auditValue},
                                       splitKeys, &fid, &eerror);
  // Null is returned in two cases: with an error when the creation failed, and without one when
  // the caller doesn't want the server. ErrorOf puts the server's own code before `err`.
  if (call.Fail(ErrorOf(err, eerror, &call)) || !needServerInfo) return nullptr;
  CidCache::HostPort master;
  // A lookup that fails and a master with port 0 are treated alike. Neither is recorded with
  // call.Fail, since the table has been created by now.
  if (call.client().cidCache().GetHostsPortsForCid(fid.cid, nullptr, &master) || !master.port) {
    TRACE(JniCommon, ERROR, "CreateTable, Could not get server info for cid %u", fid.cid);
    return nullptr;
  }
  return ToJava(env, HostAndPort(master).c_str());
}

// ---- Attributes --------------------------------------------------------------------------------

VEXA_CLIENT_NATIVE(jbyteArray, gettablebasicattrs)
(JNIEnv* env, jobject, jlong handle, jstring jtablePath, jobject errorValue, jobject userInfo) {
  const JavaText path(env, jtablePath);
  NativeCall call(env, "GetTableBasicAttrs", path.get(), errorValue);
  // The first check is for a path that Java passed as null, the second for a string whose text
  // couldn't be read, so that each gets its own message.
  if (!call.Require(jtablePath, "GetTableBasicAttrs failed, table path cannot be null") ||
      !call.Require(path.get(), "GetTableBasicAttrs failed, could not get table path")) {
    return nullptr;
  }
  OpenBasicAttrs attrs;
  RunOnTable(&call, handle, userInfo, path, [&](const InodeRef& table) {
    // The local SchemaRef holds on to the schema while the attributes are read from it.
    const SchemaRef schema = Table::Of(*table).schema().Get();
    if (!schema) return ESTALE;  // somebody has just found out that the table is gone
    schema->getTableBasicAttrs(&attrs);
    return 0;
  });
  return GiveMessage(env, &call, attrs);
}

VEXA_CLIENT_NATIVE(jbyteArray, gettableattr)
(JNIEnv* env, jobject, jlong handle, jstring jtpath, jobject errorValue, jobject userInfo) {
  const JavaText path(env, jtpath);
  NativeCall call(env, "ListTableAttr", path.get(), errorValue);
  if (!call.Require(path.get(), "ListTableAttr failed, could not get path name ")) return nullptr;
  GetTableSchemaResponse reply;
  RunOnTable(&call, handle, userInfo, path, [&](const InodeRef& table) {
    const int err = GetTableAttr(call.client(), table->primaryFid(), false, false, &reply);
    // Without attributes a table of documents would pass for another kind.
    if (!err && reply.has_attr()) Table::Of(*table).schema().setTableAttr(reply.attr());
    return err;
  });
  // A failed call gives null here, and a reply that serializes to no bytes becomes EBADF.
  return GiveAnswer(env, &call, reply.SerializeAsString());
}

// ---- Column families ---------------------------------------------------------------------------

VEXA_CLIENT_NATIVE(void, createcolumnfamily)
(JNIEnv* env, jobject, jlong handle, jstring jtpath, jstring jcfname, jbyteArray jschfamily,
 jobject errorValue, jobject userInfo) {
  const JavaText path(env, jtpath), name(env, jcfname);
  NativeCall call(env, "CreateColumnFamily", path.get(), errorValue);
  ColumnFamilyAttr family;
  if (!call.Require(path.get(), "CreateColumnFamily failed, could not get path name ") ||
      !call.Require(name.get(), "CreateColumnFamily failed, could not get column name ") ||
      !ReadMessage(env, &call, jschfamily, &family,
                   "CreateColumnFamily failed, could not get SchemaFamily",
                   "CreateColumnFamily failed, schemaFamily could not be parsed.")) {
    return;
  }
  RunOnTable(&call, handle, userInfo, path, [&](const InodeRef& table) {
    // `eerror` lives only inside the operation, so ErrorOf has to take the code and the policy
    // from it here. Run then records the returned code in the call.
    ExtendedError eerror;
    const int err =
        CreateColumnFamily(call.client(), table->primaryFid(), name.str(), family, &eerror);
    return ErrorOf(err, eerror, &call);
  });
}

VEXA_CLIENT_NATIVE(void, modifycolumnfamily)
(JNIEnv* env, jobject, jlong handle, jstring jtpath, jstring jcfname, jbyteArray jcfattr,
 jint jsecuritypolicyop, jobject errorValue, jobject userInfo) {
  const JavaText path(env, jtpath), name(env, jcfname);
  NativeCall call(env, "ModifyColumnFamily", path.get(), errorValue);
  ColumnFamilyAttr family;
  if (!call.Require(path.get(), "ModifyColumnFamily failed, could not get path name ") ||
      !call.Require(name.get(), "ModifyColumnFamily failed, could not get column name ") ||
      !ReadMessage(env, &call, jcfattr, &family,
                   "ModifyColumnFamily failed, could not get SchemaFamily",
                   "ModifyColumnFamily failed, schemaFamily could not be parsed.")) {
    return;
  }
  RunOnTable(&call, handle, userInfo, path, [&](const InodeRef& table) {
    ExtendedError eerror;
    // Java passes the operation as the number of the enum value, so the two sides have to agree on
    // the numbering.
    const auto op = static_cast<SecurityPolicyOperation>(jsecuritypolicyop);
    const int err =
        ModifyColumnFamily(call.client(), table->primaryFid(), name.str(), family, op, &eerror);
    return ErrorOf(err, eerror, &call);
  });
}

VEXA_CLIENT_NATIVE(void, deletecolumnfamily)
(JNIEnv* env, jobject, jlong handle, jstring jtpath, jstring jcfname, jobject errorValue,
 jobject userInfo) {
  const JavaText path(env, jtpath), name(env, jcfname);
  NativeCall call(env, "DeleteColumnFamily", path.get(), errorValue);
  if (!call.Require(path.get(), "DeleteColumnFamily failed, could not get path name ") ||
      !call.Require(name.get(), "DeleteColumnFamily failed, could not get column name ")) {
    return;
  }
  // DeleteColumnFamily gives no ExtendedError, so its plain result is the error of the call.
  RunOnTable(&call, handle, userInfo, path, [&](const InodeRef& table) {
    return DeleteColumnFamily(call.client(), table->primaryFid(), name.str());
  });
}

// `wantAces`: asks the server, for the access expressions, too. Otherwise the schema that this
// client has cached is enough, if the caller allows that.
VEXA_CLIENT_NATIVE(jbyteArray, listcolumnfamily)
(JNIEnv* env, jobject, jlong handle, jstring jtpath, jboolean wantAces, jboolean useCached,
 jobject errorValue, jobject userInfo) {
  const JavaText path(env, jtpath);
  NativeCall call(env, "ListColumnFamily", path.get(), errorValue);
  if (!call.Require(path.get(), "ListColumnFamily failed, could not get path name ")) {
    return nullptr;
  }
  std::string answer;
  const auto list = [&](const InodeRef& table) {
    // This way always asks the server, whatever `useCached` says.
    if (wantAces) {
      ColumnFamilyScanResponse reply;
      const int err = ListColumnFamily(call.client(), table->primaryFid(), true, false, &reply);
      // The id of the table is put into the reply on the client's side, and it must be there
      // before the reply is serialized.
      table->primaryFid().CopyTo(reply.mutable_tablefid());
      if (!err) answer = reply.SerializeAsString();
      return err;
    }
    SchemaCache& cache = Table::Of(*table).schema();
    // The flag is turned round: the argument is true when the caller doesn't accept the cached
    // schema. `useCached` false thus passes true.
    const int err = cache.UseCachedOrGetSchema(!useCached);
    const SchemaRef schema = cache.Get();
    // The schema may be null even without an error. `answer` then stays empty, and GiveAnswer
    // turns that into EBADF, so Java doesn't take it for a table without families.
    if (!err && schema) answer = schema->serialized;
    return err;
  };
  // Listing leaves the buffered rows where they are, unlike the natives that change a family,
  // which flush them at the end.
  RunOnTable(&call, handle, userInfo, path, list, AtEnd::kLeave);
  return GiveAnswer(env, &call, answer);
}
