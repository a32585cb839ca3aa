// The native of com.vexa.fs.jni.VexaClient that changes a table's attributes. It is here, and not
// beside the others for tables, because it also switches the log compaction of streams.
#include "fs/client/fileclient/cc/api_support/connect.h"
#include "fs/client/fileclient/cc/inode.h"
#include "fs/client/fileclient/cc/java/jni_VexaClient-tables.h"
#include "fs/client/fileclient/cc/tables/dbclient/attributes.h"
#include "fs/client/fileclient/cc/tables/dbclient/replicas.h"
#include "fs/client/fileclient/cc/tables/dbclient/schemarefresh.h"
#include "fs/client/fileclient/cc/tables/dbclient/table.h"
#include "fs/client/ondrel/cc/ondrelrpc.h"
#include "fs/proto/dbserver.pb.h"
#include "fs/proto/ondrel.pb.h"

using namespace vexa::fs;

// Servers need an index on the messages to compact the log.
static int SwitchLogCompaction(VexClient& client, Inode* stream, CompactionConfig config) {
  const Fid& fid = stream->primaryFid();
  // Comes first whether compaction goes on or off: when it fails, the index is left as it was.
  if (const int err = AddLogCompactionEvent(client, fid, config, {}, 0)) return err;
  TableReplicaDesc index;
  index.set_clustername(parseClusterName({}));
  index.set_replicaclassname(
      DBInternalDefaults::default_instance().replicaclassnameforondrellogcompaction());
  // To remove the index, its cluster and class name are enough. The fields set below are needed
  // only to add one.
  if (config == CompactionDisable) return RemoveTableReplica(client, fid, index);

  SchemaRef schema;
  const TableSchema::Family* messages = nullptr;
  const std::string& name = OndrelInternalDefaults::default_instance().cfmessages();
  // The index refers to the family by its number and not by its name, so the stream's schema has
  // to be asked first.
  if (const int err = Table::Of(*stream).schema().GetFamily(name, &schema, &messages)) return err;
  index.add_qualifiers()->set_family(static_cast<int32_t>(messages->id));
  index.set_rstate(REPLICA_STATE_WAIT_TILL_BULKLOAD);
  index.set_throttle(true);
  const TableReplAutoSetupInfo setup;
  // Both are results that AddTableReplica fills in; nothing here needs them.
  uint64_t vn = 0;
  ReplicaSupport support;
  return AddTableReplica(client, fid, index, &setup, &vn, &support);
}

VEXA_CLIENT_NATIVE(void, modifytableattr)
(JNIEnv* env, jobject, jlong handle, jstring jtpath, jbyteArray jattr, jbyteArray jaces,
 jboolean genUuid, jint jsecuritypolicyop, jobject errorValue, jobject userInfo) {
  const JavaText path(env, jtpath);
  // The native returns nothing to Java, so the call gets errorValue to report through.
  NativeCall call(env, "ModifyTableAttr", path.get(), errorValue);
  constexpr char kNoAces[] = "ModifyTableAttr failed, Aces could not be parsed.";
  TableAttr attr;
  TableAces aces;
  // Both messages are parsed before the table is touched, so a broken one changes nothing. The
  // checks stop at the first failure.
  if (!call.Require(path.get(), "ModifyTableAttr failed, could not get path name ") ||
      !ReadMessage(env, &call, jattr, &attr, "ModifyTableAttr failed, could not get AttrNameValue",
                   "ModifyTableAttr failed, Attr could not be parsed.") ||
      !ReadMessage(env, &call, jaces, &aces, kNoAces, kNoAces)) {
    return;
  }
  RunOnTable(&call, handle, userInfo, path, [&](const InodeRef& table) {
    // For a table without stream attributes this reads the default message and is false.
    // mutable_ondrelattr is called only inside, since it would add an empty part to the attributes
    // of a plain table.
    if (attr.ondrelattr().has_compactionconfig()) {
      OndrelTableAttr* const stream = attr.mutable_ondrelattr();
      // Goes before the other attributes: when it fails, none of them is changed. When a later
      // step fails, the switch stays done.
      const int err = SwitchLogCompaction(call.client(), table.get(), stream->compactionconfig());
      if (err) return err;
      // The switch has been made by now, so the setting is taken out and ModifyTableAttr gets only
      // the rest.
      stream->clear_compactionconfig();
    }
    const Fid& fid = table->primaryFid();
    uint64_t vn = 0;
    ExtendedError eerror;
    const int err = ModifyTableAttr(call.client(), fid,
                                    {.attr = &attr,
                                     .aces = &aces,
                                     .genUuid = genUuid != JNI_FALSE,
                                     .op = static_cast<SecurityPolicyOperation>(jsecuritypolicyop)},
                                    &vn, &eerror);
    // Uses the version that ModifyTableAttr has just returned, so it makes sense only after
    // success. Its own outcome isn't part of the result.
    if (!err) RefreshSchemaOnAllTablets(call.client(), fid, vn);
    // Gives the call the details in `eerror` along with the plain error number.
    return ErrorOf(err, eerror, &call);
  });
}
