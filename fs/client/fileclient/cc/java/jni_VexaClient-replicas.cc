// Natives of com.vexa.fs.jni.VexaClient for a table's replicas and upstreams.
#include "fs/client/fileclient/cc/inode.h"
#include "fs/client/fileclient/cc/java/jni_VexaClient-tables.h"
#include "fs/client/fileclient/cc/tables/dbclient/replicas.h"
#include "fs/client/fileclient/cc/tables/dbclient/schemarefresh.h"
#include "fs/client/fileclient/cc/tables/dbclient/table.h"
#include "fs/proto/dbserver.pb.h"

using namespace vexa::fs;

namespace {

// The natives below turn their Java arguments into text and protobuf messages, refuse the call
// when a needed one is missing or broken, and then run one operation through RunOnTable on the
// table at the path. Those that only pass one descriptor on share Tell, which takes its call name
// and its error texts from a Texts. Adding and editing a replica take more arguments and refresh
// the schema afterwards, so they do these steps themselves. The two listings fill a reply inside
// the operation and give it to Java with GiveMessage, which yields null if the call has failed.
struct Texts {
  const char *name, *noPath, *noDesc, *broken;
};

}  // namespace

// Tells a table's server of a replica or an upstream.
template <typename Desc, typename Op>
static void Tell(JNIEnv* env, jlong handle, jstring jtpath, jbyteArray jdesc, jobject errorValue,
                 jobject userInfo, const Texts& texts, Op op) {
  const JavaText path(env, jtpath);
  NativeCall call(env, texts.name, path.get(), errorValue);
  Desc desc;
  // The checks run from left to right and stop at the first that fails, so only one text is
  // reported and the table isn't opened for a call with bad arguments.
  if (!call.Require(path.get(), texts.noPath) ||
      !ReadMessage(env, &call, jdesc, &desc, texts.noDesc, texts.broken)) {
    return;
  }
  // The lambda may capture by reference because RunOnTable runs it before it returns. What `op`
  // returns becomes the error of the call. Rows that this client has buffered for the table are
  // flushed afterwards, as `atEnd` is left at its default.
  RunOnTable(&call, handle, userInfo, path,
             [&](const InodeRef& table) { return op(call.client(), table->primaryFid(), desc); });
}

// ---- Replicas ----------------------------------------------------------------------------------

// What the servers could do for a replica of this kind.
static jint OutcomeOf(const TableReplicaDesc& desc, const ReplicaSupport& support) {
  // The names to compare with are the defaults of fields in DBInternalDefaults, so they come from
  // the proto definition and aren't repeated here.
  const auto& names = DBInternalDefaults::default_instance();
  const std::string& kind = desc.replicaclassname();
  if (kind == names.replicaclassnameforchangelog()) return support.cloginfo;
  if (kind == names.replicaclassnameforsindex()) return support.siinfo;
  // Any class name that equals neither of the two ends up here, also one that this client doesn't
  // know.
  return support.dcinfo;
}

// Returns 0 when an argument is refused, and otherwise the part of the servers' answer that fits
// the kind of replica. The number is no error code: the error is kept by the call.
VEXA_CLIENT_NATIVE(jint, addtablereplica)
(JNIEnv* env, jobject, jlong handle, jstring jtpath, jbyteArray jreplicadesc,
 jbyteArray jautosetupinfo, jobject errorValue, jobject userInfo) {
  const JavaText path(env, jtpath);
  NativeCall call(env, "AddTableReplica", path.get(), errorValue);
  TableReplicaDesc desc;
  TableReplAutoSetupInfo setup;
  // The setup info is optional: a null array skips its ReadMessage and the call goes on, while an
  // array that is there but can't be parsed refuses the call.
  if (!call.Require(path.get(), "AddTableReplica failed, could not get path name ") ||
      !ReadMessage(env, &call, jreplicadesc, &desc,
                   "AddTableReplica failed, could not get TableReplicaDesc",
                   "AddTableReplica failed, TableReplicaDesc could not be parsed.") ||
      (jautosetupinfo &&
       !ReadMessage(env, &call, jautosetupinfo, &setup,
                    "AddTableReplica failed, could not get TableRepAutoSetupInfo",
                    "AddTableReplica failed, TableReplAutoSetupInfo could not be parsed."))) {
    return 0;
  }
  ReplicaSupport support;
  RunOnTable(&call, handle, userInfo, path, [&](const InodeRef& table) {
    const Fid& fid = table->primaryFid();
    uint64_t vn = 0;
    // A null setup tells the operation that Java gave none, which an empty message wouldn't. `vn`
    // and `support` are filled by this call.
    const int err =
        AddTableReplica(call.client(), fid, desc, jautosetupinfo ? &setup : nullptr, &vn, &support);
    // `vn` counts only after a success, so the refresh depends on that. Nothing that happens in
    // the refresh changes the result, because the replica has been added by then.
    if (!err) RefreshSchemaOnAllTablets(call.client(), fid, vn);
    return err;
  });
  return OutcomeOf(desc, support);
}

VEXA_CLIENT_NATIVE(void, edittablereplica)
(JNIEnv* env, jobject, jlong handle, jstring jtpath, jstring jcname, jstring jrpath,
 jstring jtopicname, jboolean jallowallcfs, jbyteArray jreplicadesc, jobject errorValue,
 jobject userInfo) {
  const JavaText path(env, jtpath), cluster(env, jcname), replica(env, jrpath),
      topic(env, jtopicname);
  NativeCall call(env, "EditTableReplica", path.get(), errorValue);
  TableReplicaDesc desc;
  // The descriptor is parsed before the three names are checked. With a good descriptor, a null
  // cluster and a null topic, Java gets the text about the cluster and the replica path, not the
  // one about the topic.
  if (!call.Require(path.get(), "EditTableReplica failed, could not get path name ") ||
      !ReadMessage(env, &call, jreplicadesc, &desc,
                   "EditTableReplica failed, could not get TableReplicaDesc",
                   "EditTableReplica failed, TableReplicaDesc could not be parsed.") ||
      !call.Require(cluster && replica,
                    "EditTableReplica failed, either clustername or replica-path not provided") ||
      !call.Require(topic.get(), "EditTableReplica failed, topic name not provided")) {
    return;
  }
  RunOnTable(&call, handle, userInfo, path, [&](const InodeRef& table) {
    const Fid& fid = table->primaryFid();
    uint64_t vn = 0;
    const int err = EditTableReplica(
        call.client(), fid, {cluster.str(), replica.str(), topic.str()}, jallowallcfs, desc, &vn);
    // As after adding a replica, the tablets are brought to the schema version that the edit gave,
    // and a failed edit leaves them alone.
    if (!err) RefreshSchemaOnAllTablets(call.client(), fid, vn);
    return err;
  });
}

VEXA_CLIENT_NATIVE(void, removetablereplica)
(JNIEnv* env, jobject, jlong handle, jstring jtpath, jbyteArray jreplicadesc, jobject errorValue,
 jobject userInfo) {
  constexpr Texts kTexts = {"RemoveTableReplica",
                            "RemoveTableReplica failed, could not get path name ",
                            "RemoveTableReplica failed, could not get TableReplicaDesc",
                            "RemoveTableReplica failed: TableReplicaDesc could not be parsed."};
  // RemoveTableReplica already takes client, table id and descriptor in the order in which Tell
  // calls its `op`, so it needs no lambda around it.
  Tell<TableReplicaDesc>(env, handle, jtpath, jreplicadesc, errorValue, userInfo, kTexts,
                         RemoveTableReplica);
}

VEXA_CLIENT_NATIVE(jbyteArray, listtablereplicas)
(JNIEnv* env, jobject, jlong handle, jstring jtpath, jboolean wantStats,
 jboolean skipFieldsReadPermCheck, jboolean refreshNow, jboolean getSindexes,
 jboolean getCompactInfo, jobject errorValue, jobject userInfo) {
  const JavaText path(env, jtpath);
  NativeCall call(env, "ListTableReplicas", path.get(), errorValue);
  if (!call.Require(path.get(), "ListtableReplicas failed, could not get path name ")) {
    return nullptr;
  }
  // The reply is declared outside the lambda because it is serialized only after RunOnTable has
  // returned.
  TableReplicaListResponse reply;
  RunOnTable(&call, handle, userInfo, path, [&](const InodeRef& table) {
    // A jboolean is a byte, and the comparison with JNI_FALSE makes every value but 0 true. The
    // schema version is the one that this client holds for the open table at this moment.
    return ListTableReplicas(call.client(), table->primaryFid(),
                             {.getSindexes = getSindexes != JNI_FALSE,
                              .skipFieldsReadPermCheck = skipFieldsReadPermCheck != JNI_FALSE,
                              .getCompactInfo = getCompactInfo != JNI_FALSE,
                              .wantStats = wantStats != JNI_FALSE,
                              .refreshNow = refreshNow != JNI_FALSE,
                              .schemaVersion = Table::Of(*table).schema().version()},
                             &reply);
  });
  return GiveMessage(env, &call, reply);
}

// ---- Upstreams ---------------------------------------------------------------------------------

VEXA_CLIENT_NATIVE(void, addtableupstream)
(JNIEnv* env, jobject, jlong handle, jstring jtpath, jbyteArray jupstreamdesc, jobject errorValue,
 jobject userInfo) {
  constexpr Texts kTexts = {"AddTableUpstream", "AddTableUpstream failed, could not get path name ",
                            "AddTableUpstream failed, could not get TableUpstreamDesc",
                            "AddTableUpstream failed, TableUpstreamDesc could not be parsed."};
  Tell<TableUpstreamDesc>(env, handle, jtpath, jupstreamdesc, errorValue, userInfo, kTexts,
                          [](VexClient& client, const Fid& table, const TableUpstreamDesc& desc) {
                            // AddTableUpstream has a version to give back, which doesn't fit the
                            // three arguments that Tell passes, hence the lambda. The version ends
                            // here: no schema refresh follows, unlike after adding a replica.
                            uint64_t vn = 0;
                            return AddTableUpstream(client, table, desc, &vn);
                          });
}

VEXA_CLIENT_NATIVE(void, removetableupstream)
(JNIEnv* env, jobject, jlong handle, jstring jtpath, jbyteArray jupstreamdesc, jobject errorValue,
 jobject userInfo) {
  constexpr Texts kTexts = {"RemoveTableUpstream",
                            "RemoveTableUpstream failed, could not get path name ",
                            "RemoveTableUpstream failed, could not get TableUpstreamDesc",
                            "RemoveTableUpstream failed: TableUpstreamDesc could not be parsed."};
  Tell<TableUpstreamDesc>(env, handle, jtpath, jupstreamdesc, errorValue, userInfo, kTexts,
                          RemoveTableUpstream);
}

VEXA_CLIENT_NATIVE(jbyteArray, listtableupstreams)
(JNIEnv* env, jobject, jlong handle, jstring jtpath, jobject errorValue, jobject userInfo) {
  const JavaText path(env, jtpath);
  NativeCall call(env, "ListTableUpstreams", path.get(), errorValue);
  if (!call.Require(path.get(), "ListtableUpstreams failed, could not get path name ")) {
    return nullptr;
  }
  TableUpstreamListResponse reply;
  RunOnTable(&call, handle, userInfo, path, [&](const InodeRef& table) {
    return ListTableUpstreams(call.client(), table->primaryFid(), &reply);
  });
  // If the table couldn't be opened or listed, the reply is dropped and Java gets null.
  return GiveMessage(env, &call, reply);
}
