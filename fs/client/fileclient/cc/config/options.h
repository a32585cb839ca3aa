// What can be set before a process first connects. There are two records, each built from a list
// that has the name, default, key, range and meaning of every option (OPTIONS.md is made from these
// lists):
//
// - VexClientInitParams, the tunables of the client. They come from the core-site file or, for Java
//   callers, from a Java object. Each subsystem reads its own fields, when it starts or when a
//   client is created.
// - CoreSiteSettings, which always come from the core-site file, for all callers.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>

#include "fs/client/fileclient/cc/config/table_mapping.h"

namespace vexa::fs {

// X(type, field, default, key in the core-site file, rule for its value, meaning). The rules are in
// options.cc; a value that breaks its rule leaves the field as it was.
//
// An option that the platform's Java class doesn't know belongs in kNotInJava (jni_initparams.cc),
// or Java programs lose all their options.
// clang-format off
#define VEXA_CLIENT_OPTIONS(X)                                                                     \
  /* Identity and tickets. Nothing uses the spoofed user. */                                       \
  X(std::string, spoofedUser, "root", "hadoop.spoofed.user.username", Text, "")                    \
  X(int, spoofedUid, 0, "hadoop.spoofed.user.uid", Any, "")                                        \
  X(std::string, spoofedGroup, "root", "hadoop.spoofed.user.groupname", Text, "")                  \
  X(int, spoofedGid, 0, "hadoop.spoofed.user.gid", Any, "")                                        \
  X(bool, resolveUserAtServer, false, "fs.vexa.server.resolve.user", OnlyTrue,                     \
    "let the cluster look up users and groups")                                                    \
  X(uint64_t, uidCacheTimeoutSeconds, 1800, "fs.vexa.uid.cache.timeout.seconds", AtLeast(0),       \
    "how long to remember users; 0 for not at all")                                                \
  X(int, ticketRefreshInterval, 30, "fs.vexa.ticket.refresh.interval", AtLeast(1),                 \
    "seconds between looks for a newer ticket")                                                    \
  X(std::string, ssoTokenPath, "", "fs.vexa.sso.tokenpath", Text,                                  \
    "file with the web token of single sign-on")                                                   \
  /* Remote calls */                                                                               \
  X(int, rpcTimeoutSec, 0, "fs.vexa.rpc.timeout", AtLeast(30),                                     \
    "seconds that a call may take with all its tries; 0 or more than 904 for 300")                 \
  X(int, connectTimeout, 0, "fs.vexa.connect.timeout", AtLeast(1),                                 \
    "milliseconds that a connection may take; 0 for the usual time")                               \
  X(uint32_t, bindingInactiveThreshold, 0, "fs.vexa.binding.inactive.threshold", AtLeast(1),       \
    "seconds after which servers close idle connections; this side closes them before")            \
  X(bool, bindRetries, false, "fs.vexa.bind.retries", OnlyTrue,                                    \
    "wait at start-up while the port is in use")                                                   \
  X(bool, disableRdmaTransport, true, "fs.vexa.disable.rdma.transport", OnlyFalse,                 \
    "never use RDMA")                                                                              \
  /* Finding servers */                                                                            \
  X(bool, hardMount, true, "fs.vexa.hardmount", OnlyFalse,                                         \
    "retry without end while servers are away; but reads of tiered data give up after 30 s when "  \
    "the gateway of the volume was never known")                                                   \
  X(int, rpcServerSelectFuncType, 0, "fs.vexa.rpc.server.select.func", Between(0, 2),              \
    "which port of a server gets a container's requests. 0: it may differ between hosts; 1: it "   \
    "is the same for all; 2: it may differ between processes")                                     \
  X(bool, shuffleZuveBindings, true, "shuffle.zuve.bindings", OnlyFalse,                           \
    "ask the ZUVE servers in random order")                                                        \
  X(bool, useSingleBrennPort, false, nullptr, Any, "use one port of each file server")             \
  X(uint32_t, highMemoryThresholdPercentageToDie, 0,                                               \
    "fs.vexa.high.memory.threshold.percent.to.die", Between(1, 69).WhenEmpty(20),                  \
    "share of the machine's memory above which a registered client ends itself; 0 for never")      \
  /* Trace */                                                                                      \
  X(std::string, allTrace, "", "fs.vexa.trace", Text,                                              \
    "the least serious level that is traced: FATAL, ERROR, WARN, INFO, DEBUG or DEFAULT; without " \
    "a trace file, traces then come at once, not each minute")                                     \
  X(int, slowOpsThreshold, 0, "fs.vexa.slowops.threshold", AtLeast(1),                             \
    "milliseconds from which an operation is traced as slow; 0 for never. Each gets a line, so "   \
    "slow servers can fill the trace file's disk")                                                 \
  /* File data */                                                                                  \
  X(bool, aggregateWrites, true, "fs.vexa.aggregate.writes", OnlyFalse,                            \
    "collect small writes before they are sent")                                                   \
  X(int, numWriters, 0, "fs.vexa.threads", Any,                                                    \
    "writes that a server gets at a time, or more if it is slow; 0 for 16, or 64 when writes "     \
    "aren't collected. More than 64 change nothing")                                               \
  X(bool, disableLocalIO, false, "fs.vexa.io.remoteonly", OnlyTrue,                                \
    "reach servers on this host like remote ones")                                                 \
  X(int, memPoolSize, 2560, "fs.vexa.shmpool.size", AtLeast(1),                                    \
    "shared memory for file data, in pages of 8 KiB; at least 2560 are taken")                     \
  X(int, maxRAThreads, 0, "fs.vexa.rathreads", AtLeast(1),                                         \
    "threads that read ahead, at most 64; 0 for 16")                                               \
  X(bool, idleFlusherEnabled, true, "fs.vexa.write.idleflush.timeout", ZeroIsFalse, "")            \
  X(int, idleFlusherTimeout, 3, "fs.vexa.write.idleflush.timeout", AtLeast(0),                     \
    "seconds after which written data is sent; 0 for never")                                       \
  X(bool, flushUnaligned, false, "fs.vexa.flush.unaligned", OnlyTrue,                              \
    "send buffers that don't end at a block")                                                      \
  X(bool, flushInline, false, "fs.vexa.write.flush.inline", IsTrue,                                \
    "send written data on the thread that flushes")                                                \
  X(uint16_t, maxRWClientSlabBufs, 1024, "fs.vexa.async.rw.slab.max.bufs",                         \
    AtLeast(1).CappedAt(65535, "Capping max slots async client slabs for rw to %d\n"),             \
    "asynchronous reads and writes whose memory is kept for others")                               \
  X(bool, zelkDirectTieredDataRead, true, "fs.vexa.zelk.direct.tiered.data.read", OnlyFalse,       \
    "read tiered data from the object store directly")                                             \
  /* Names */                                                                                      \
  X(bool, disableDirentCache, false, "fs.vexa.disable.dirent.cache", IsTrue,                       \
    "don't remember directory entries")                                                            \
  X(bool, setSeperateAuditPath, false, nullptr, Any, "send paths for the audit log by themselves") \
  /* Tables */                                                                                     \
  X(int, dbPutBufSize, 0, nullptr, Any, "bytes that a put buffer collects; 0 for the usual size")  \
  X(int, dbPutThresholdMB, 0, "db.vexa.putbuffer.threshold.mb", Any,                               \
    "MiB that a table's put buffers may take; 0 for the usual size")                                     \
  X(int, dbPutThresholdSec, 0, "db.vexa.putbuffer.threshold.sec", Any,                             \
    "seconds between flushes of put buffers; 0 for the usual time")                                \
  X(int, dbTableSchemaTTLMillis, 10000, "db.vexa.tableschema.ttl.millis", Any,                     \
    "milliseconds for which a table's schema is trusted")                                          \
  X(int, dbTabletMapTTLMillis, 3600000, "db.vexa.tabletmap.ttl.millis", Any,                       \
    "milliseconds for which the places of tablets are trusted")                                    \
  X(int, dbTableCacheMaxLruSizeMB, 128, "db.vexa.tablecache.max_lrusize.mb", Any,                  \
    "MiB of unused tables that are remembered")                                                    \
  X(int, dbTableCacheMaxSizeMB, 150, "db.vexa.tablecache.max_size.mb", Any,                        \
    "MiB of all tables that are remembered")                                                       \
  X(int, tabletLruLimitKB, 0, nullptr, Any, "KiB of unused tablets that are remembered")           \
  X(int, tableOpenThresholdSec, 3600, "db.vexa.table.threshold.sec", Any,                          \
    "seconds for which an open table is trusted")                                                  \
  X(bool, scanDisableBackgroundFetch, false, "db.vexa.scan.disable.background.fetch", OnlyTrue,    \
    "scan without fetching ahead")                                                                 \
  X(size_t, scanPrefetchBytes, 0, "db.vexa.scan.prefetch.bytes", AtLeast(1),                       \
    "bytes that a scan fetches ahead; 0 for the usual size")                                       \
  X(int, blQueueSizeMB, 0, nullptr, Any, "MiB that wait in bulk loads; 0 for the usual size")      \
  X(int, blFlags, 0, nullptr, Any, "flags of bulk loads")                                          \
  /* Threads of tables and streams */                                                              \
  X(int, numThreadPoolThreads, 10, "fs.vexa.pool.threads", Any,                                    \
    "table requests that a server gets at a time, or more if it is slow; more than 64 change "     \
    "nothing. With 1 or 0, all begin in their order, unless one takes 100 ms or its server is "    \
    "silent")                                                                                      \
  X(int, maxThreadPoolQueueSize, 10000, "fs.vexa.pool.queue.max_size", Any,                        \
    "requests that may wait for one container; for 100 of them, ten times as many in all. 0 for "  \
    "no limit")                                                                                    \
  X(int, maxThreadPoolBatchSize, 128, "fs.vexa.pool.batch.size",                                   \
    Any.CappedAt(1024, "Capping the thread pool batch size to %d\n"),                              \
    "urgent callbacks that a thread takes at a time")                                              \
  X(uint32_t, highPriThreadPoolThreads, 2, "fs.vexa.highpri.pool.threads", Any,                    \
    "threads for urgent callbacks")                                                                \
  X(uint32_t, dbAsyncWorkThreads, 2, "fs.vexa.db.async.work.threads", Any,                         \
    "threads for asynchronous table work")                                                         \
  X(bool, asyncSubscriptionCallbackEnabled, false, "streams.async.subscription.callback.enabled",  \
    OnlyTrue, "call consumers on a thread of their own when their subscription changes")

#define VEXA_CORE_SITE_SETTINGS(X)                                                                 \
  X(std::string, defaultName, "", "fs.default.name", Text,                                         \
    "URI of the default file system; its cluster is the default one")                              \
  X(std::string, workingDir, "", "fs.vexa.working.dir", Text,                                      \
    "folder where relative paths begin; $USERNAME stands for the user")                            \
  X(bool, disableNameCache, false, "fs.vexa.disable.namecache", OnlyTrue,                          \
    "don't remember the names of files")                                                           \
  X(uint64_t, blockSize, 0, "fs.vexa.block.size", AtLeast(65536),                                  \
    "bytes in each chunk of new files")                                                            \
  X(uint64_t, dfsBlockSize, 0, "dfs.block.size", AtLeast(65536),                                   \
    "the same, when that isn't given")                                                             \
  X(int, umaskMode, 0, "dfs.umaskmode", ModeBits,                                                  \
    "mode bits that new files don't get: octal with a leading 0, else decimal; 0 for 022")         \
  X(int, dfsUmask, 0, "dfs.umask", ModeBits, "the same, when that isn't given")                    \
  X(uint64_t, fuseChunkSize, 2097152, "fs.vexa.fuseshard.chunksize", Between(1, 268435456),        \
    "bytes in each shard of a mounted file system")                                                \
  X(int, staleClientCleanInt, 0, "fs.vexa.stale.client.cleanup.interval", AtLeast(1),              \
    "seconds between looks for clients that nobody uses any more; 0 for never")                    \
  X(bool, bailOutOnLibMismatch, true, "fs.vexa.bailout.on.library.mismatch", OnlyFalse,            \
    "refuse Java callers of another version")                                                      \
  X(std::string, mappingRuleImpl, kTableMappingClass, "hbase.mappingrule.impl", TextOrNone,        \
    "any other class switches the table mapping off")                                              \
  X(std::string, tableMappings, "", "hbase.table.namespace.mappings", TextOrNone,                  \
    "where tables lie whose names are no paths: pattern:path,...")
// clang-format on

#define VEXA_OPTION_FIELD(type, name, defaultValue, key, rule, help) type name = defaultValue;

struct VexClientInitParams {
  VEXA_CLIENT_OPTIONS(VEXA_OPTION_FIELD)

  // The host program's own choices, which the core-site file doesn't change.
  bool rpcTimeoutOverridden = false;
  bool hardMountOverridden = false;
  int overriddenDefaultNumberOfThreads = 0;  // writers, unless numWriters is given

  // Negative counts are ignored.
  void OverrideDefaultNumberOfThreads(int n) {
    if (n >= 0) overriddenDefaultNumberOfThreads = n;
  }
  int WriterThreads() const {
    if (numWriters > 0) return numWriters;
    if (overriddenDefaultNumberOfThreads > 0) return overriddenDefaultNumberOfThreads;
    return aggregateWrites ? 16 : 64;
  }
};

struct CoreSiteSettings {
  VEXA_CORE_SITE_SETTINGS(VEXA_OPTION_FIELD)

  // 0 when the file doesn't set it.
  uint64_t chunkSize() const { return blockSize ? blockSize : dfsBlockSize; }
  int umask() const { return umaskMode ? umaskMode : dfsUmask ? dfsUmask : 022; }

  std::shared_ptr<const VexaTableMappingRules> tableMappingRules;  // null when switched off
  const CoreSiteSettings* former = nullptr;  // kept for threads that still read it
};

// The record of the process, also for clients that are created later. No lock guards it: a program
// sets it up before its first connect, which reads the files into it.
extern VexClientInitParams* const clientInitParams;

// The settings from the last reading of a core-site file, or defaults before that. Never freed; any
// thread may read them.
const CoreSiteSettings& CoreSite();

// Reads the core-site file (see GetCoreSiteXmlPath) into CoreSite() and, unless that is null, into
// `params`. -1 when there is no file. With a broken file, the defaults stay.
int ReadCoreSite(VexClientInitParams* params, const char* coreSitePath);
// The same for the start-up of a process: the environment and the program's own calls override the
// file, and the number of writers becomes final.
int parseOptions(VexClientInitParams* params, const char* coreSitePath);

// Reads conf/dbclient.conf, which is for table clients, into clientInitParams. -1 when there is no
// such file.
int getDbClientConf();

// Sets how many writes a server gets at a time. Returns the former number, or -1 with errno EINVAL.
int setWriterThreads(int threads);

// For stream clients, before the first connect. Zeros and null pointers leave an option as it is.
void SetDBClientOptions(int numThreads, int dbPutBufferMaxMemMb, int rpcTimeoutSec,
                        const bool* doHardMount, const bool* skipCoreSiteXml);
extern bool g_skipCoreSiteXml;  // start up without reading the core-site file

// The content of OPTIONS.md.
std::string DescribeOptions();

}  // namespace vexa::fs
