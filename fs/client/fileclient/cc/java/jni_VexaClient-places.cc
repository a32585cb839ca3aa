// Natives of com.vexa.fs.jni.VexaClient that tell where data lies and how servers are reached.
#include <cerrno>

#include "fs/client/fileclient/cc/api_support/file_blocks.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/inode.h"
#include "fs/client/fileclient/cc/java/jni_arrays.h"
#include "fs/client/fileclient/cc/java/jni_call.h"
#include "fs/client/fileclient/cc/java/jni_ids.h"
#include "fs/client/fileclient/cc/names/open.h"
#include "fs/client/fileclient/cc/servers/cidcache.h"
#include "fs/client/fileclient/cc/servers/zuve_queries.h"
#include "fs/common/clock.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/zuve.pb.h"

using namespace vexa::fs;

// ---- The blocks of a file ----------------------------------------------------------------------

// What the block takes on disk. 0 when that can't be found out.
static uint64_t DiskBlocks(VexClient& client, const Inode& file, const FileBlock& block) {
  // The inode already holds the attributes of the primary fid, so nothing has to be asked. The
  // count is that of the whole fid, not of the block's range alone.
  if (block.inPrimaryFid) return file.fattr().nblocks;
  // A hole has no data on disk, so no attributes are fetched for it.
  if (block.isHole) return 0;
  VexClntFileAttr attr;
  const int err = GetAttr(client, block.fid, &attr);
  if (!err) return attr.nblocks;
  TRACE(JniCommon, ERROR,
        "getBlockInfo: failed for file %s, Error %s( %d), Could not get attributes for fid at "
        "offset%lu",
        file.name()->c_str(), STRERROR(err), err, block.offset);
  return 0;
}

// Null when the JVM has no memory.
static jobject createJNIBlockLocation(JNIEnv* env, const JavaClasses& classes,
                                      const FileBlock& block, uint64_t diskBlocks) {
  if (!classes.blockLocationCtor) {
    TRACE(JniCommon, ERROR, "Could not find JNIBlockLocation constructor");
    return nullptr;
  }
  const size_t numHosts = block.replicas.size();
  // The two arrays run in parallel: entry i of names is "host:port" and entry i of hosts the host
  // alone, both for replica i. Three replicas give two arrays of three.
  const jobjectArray names = NewObjectArray(env, numHosts, classes.stringClass);
  const jobjectArray hosts = NewObjectArray(env, numHosts, classes.stringClass);
  const jstring master = ToJava(env, HostAndPort(block.master).c_str());
  // The three allocations are checked together here. After a failure the loop doesn't run, no
  // object is built, and only the cleanup is left.
  bool ok = names && hosts && master;
  for (size_t i = 0; ok && i < numHosts; ++i) {
    const CidCache::HostPort& server = block.replicas[i];
    // The first element that can't be made or stored ends the loop, so the constructor never gets
    // arrays with gaps.
    ok = PutElement(env, names, i, ToJava(env, HostAndPort(server).c_str())) &&
         PutElement(env, hosts, i, ToJava(env, HostOf(server).c_str()));
  }
  jobject result = nullptr;
  if (ok) {
    // NewObject takes variable arguments, which the compiler can't match against the constructor.
    // Each number is therefore cast to the exact JNI type, or the JVM would read wrong sizes.
    result =
        env->NewObject(classes.vexablockLocationClass, classes.blockLocationCtor, names, hosts,
                       master, static_cast<jlong>(block.offset), static_cast<jlong>(block.length),
                       static_cast<jint>(block.fid.cid), static_cast<jint>(block.fid.cinum),
                       static_cast<jint>(block.fid.uniq), static_cast<jlong>(diskBlocks));
    // An exception of the constructor must not stay pending while more JNI calls follow, so it is
    // cleared and becomes a null result.
    if (ClearException(env)) result = nullptr;
  }
  // Local references otherwise live until the native returns, and a file with many blocks would
  // pile up three for each. They are released after a failure too, with those that were never made
  // left out.
  for (const jobject local : std::initializer_list<jobject>{names, hosts, master}) {
    if (local) env->DeleteLocalRef(local);
  }
  return result;
}

// Builds the Java array one block at a time. If an element fails, the whole array is given up and
// the call gets ENOMEM, so Java never sees a partly filled one.
static jobjectArray ToJava(JNIEnv* env, NativeCall* call, const Inode& file,
                           const std::vector<FileBlock>& blocks, bool needDiskBlocks) {
  const JavaClasses* const classes = JavaClasses::Get();
  // Missing classes and a failed allocation both leave the array null. The loop is then skipped,
  // and the test at the end reports ENOMEM.
  const jobjectArray array =
      classes ? NewObjectArray(env, blocks.size(), classes->vexablockLocationClass) : nullptr;
  for (size_t i = 0; array && i < blocks.size(); ++i) {
    // DiskBlocks may need a query for each block outside the primary fid, so it is asked only on
    // demand; otherwise Java gets 0.
    const uint64_t onDisk = needDiskBlocks ? DiskBlocks(call->client(), file, blocks[i]) : 0;
    if (!PutElement(env, array, i, createJNIBlockLocation(env, *classes, blocks[i], onDisk))) {
      return call->Fail(ENOMEM), nullptr;
    }
  }
  if (!array) call->Fail(ENOMEM);
  return array;
}

// Null, without an error, for a file that can't be opened and for a range outside the file.
// `fullBlockInfo`: lists the file's own id even when it holds no data.
VEXA_CLIENT_NATIVE(jobjectArray, getBlockInfo)
(JNIEnv* env, jobject, jlong handle, jstring jpath, jlong start, jlong len, jboolean usePrimaryFid,
 jboolean needDiskBlocks, jboolean fullBlockInfo, jobject errorValue) {
  const JavaText path(env, jpath);
  if (!path) {
    TRACE(JniCommon, ERROR, "getBlockInfo failed, could not get name for path");
    return nullptr;
  }
  NativeCall call(env, "getBlockInfo", path.get(), errorValue);
  if (!call.Accept(path, "", "getBlockInfo failed, invalid path, path name length of 0") ||
      !call.ActOn(handle)) {
    return nullptr;
  }
  // Java's numbers are signed but the range below is unsigned: a start of -1 would become 2^64 -
  // 1. The comma stores the error first and then yields null.
  if (start < 0 || len < 0) return call.Fail(EINVAL), nullptr;
  int err = 0;
  const InodeRef file = Open(call.client(), path.str(), nullptr, false, &call.trailPath, &err);
  if (!file) {
    TRACE_FAILURE(JniCommon, err, "getBlockInfo failed, Could not open file %s", path.get());
    return nullptr;
  }
  std::vector<FileBlock> blocks;
  // The flags are compared with JNI_FALSE because a jboolean is a byte and braces allow no
  // narrowing to bool.
  err = FindBlocks(call.client(), file.get(),
                   {.start = static_cast<uint64_t>(start),
                    .length = static_cast<uint64_t>(len),
                    .usePrimaryFid = usePrimaryFid != JNI_FALSE,
                    .withEmptyPrimary = fullBlockInfo != JNI_FALSE},
                   &blocks);
  if (call.Fail(err)) {
    TRACE(JniCommon, ERROR, "getBlockInfo failed for file %s, could not get fidmap", path.get());
    return nullptr;
  }
  return blocks.empty() ? nullptr : ToJava(env, &call, *file, blocks, needDiskBlocks);
}

// ---- Containers --------------------------------------------------------------------------------

// Each replica as one number: its IPv4 address in the upper half and its port in the lower.
// Replicas without an IPv4 address are left out.
VEXA_CLIENT_NATIVE(jlongArray, getFidServers)(JNIEnv* env, jclass, jlong handle, jint cid) {
  // There is no NativeCall here, as Java passes neither a user nor an object for errors. A handle
  // without a client simply gives null.
  const JavaClient client = ClientOf(handle);
  if (!client) return nullptr;
  std::vector<CidCache::HostPort> replicas;
  // The result code isn't used: a lookup that fills in nothing leaves the list empty, which ends
  // as null below.
  client->cidCache().GetHostsPortsForCid(static_cast<uint32_t>(cid), &replicas, nullptr);
  std::vector<uint64_t> packed;
  for (const CidCache::HostPort& replica : replicas) {
    if (replica.ip.family() == IPV4) {
      // The address is widened before the shift, as 32 bits can't be shifted by 32. Address
      // 0x0A000001 with port 0x1000 gives 0x0A00000100001000. An address with its top bit set
      // becomes a negative long in Java, so the upper half has to be taken out with an unsigned
      // shift.
      packed.push_back(uint64_t{replica.ip.ipv4()} << 32 | replica.port);
    }
  }
  TRACE(JniCommon, DEBUG, " -- Exit JNI getFidServers -- cid = %u, numHosts  = %zu",
        static_cast<uint32_t>(cid), packed.size());
  return packed.empty() ? nullptr : ToJavaLongs(env, packed);
}

// The master, as "host:port".
VEXA_CLIENT_NATIVE(jstring, getServerForCid)
(JNIEnv* env, jobject, jlong handle, jint cid, jobject errorValue) {
  NativeCall call(env, "getServerForCid", nullptr, errorValue);
  if (!call.ActOn(handle)) return nullptr;
  CidCache::HostPort master;
  // Only the master is wanted, so null is passed for the list of replicas.
  const int err = call.Fail(
      call.client().cidCache().GetHostsPortsForCid(static_cast<uint32_t>(cid), nullptr, &master));
  // A port of 0 means that no master is known even though the lookup gave no error. Java then gets
  // null while the stored code is 0.
  if (!err && master.port) return ToJava(env, HostAndPort(master).c_str());
  TRACE(JniCommon, ERROR, "getServerForCid Could not get server info for cid %u",
        static_cast<uint32_t>(cid));
  return nullptr;
}

// The ZUVE's answer as it came.
VEXA_CLIENT_NATIVE(jbyteArray, getContainerInfo)
(JNIEnv* env, jobject, jlong handle, jintArray cidArray, jobject errValue, jobject userInfo) {
  NativeCall call(env, "getContainerInfo", nullptr, errValue);
  std::vector<uint32_t> cids;
  // The ids are read before the user is set, so an array that can't be read gives EINVAL whatever
  // the handle is.
  if (!FromJava(env, cidArray, &cids)) return call.Fail(EINVAL), nullptr;
  if (!call.ActFor(handle, userInfo)) return nullptr;
  zuve::ContainerLookupResponse reply;
  if (const int err = call.Fail(call.client().cidCache().getContainerInfo(cids, &reply))) {
    TRACE(JniCommon, ERROR, "Failed to get the container info err %d", err);
    return nullptr;
  }
  // The bytes are the protobuf encoding of ContainerLookupResponse, so Java has to parse them as
  // that message.
  const jbyteArray bytes = ToJavaBytes(env, reply.SerializeAsString());
  if (!bytes) call.Fail(ENOMEM);
  return bytes;
}

// ---- The coordination service ------------------------------------------------------------------

// With `cached` an answer of the last half hour will do.
VEXA_CLIENT_NATIVE(jstring, getZkConnectString)
(JNIEnv* env, jclass, jlong handle, jboolean cached) {
  constexpr int64_t kGoodMs = 1'800'000;
  const JavaClient client = ClientOf(handle);
  if (!client) return nullptr;
  int64_t toldMs = 0;
  std::string text = client->zkConnectString(&toldMs);
  // The age is measured on a monotonic clock, so setting the system time doesn't change it. An
  // answer told at 1,000,000 is still good at 2,800,000, as the difference isn't above the limit,
  // and is asked for again from 2,800,001 on.
  if (!cached || text.empty() || clk::MonoMs() - toldMs > kGoodMs) {
    // When nobody answers, the old one is better than none.
    if (std::string fresh = GetZkConnectString(*client); !fresh.empty()) {
      // The copy has to come first, because the next line moves the string away.
      text = fresh;
      client->SetZkConnectString(std::move(fresh));
    }
  }
  return text.empty() ? nullptr : ToJava(env, text.c_str());
}
