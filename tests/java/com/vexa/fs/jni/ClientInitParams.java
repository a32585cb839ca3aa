package com.vexa.fs.jni;

// Stands in for the platform's class: the options of a client, with their defaults.
class ClientInitParams {
  String spoofedUser = "root", spoofedGroup = "root", ssoTokenPath, allTrace;
  boolean resolveUserAtServer, bindRetries, disableRdmaTransport = true, hardMount = true,
      shuffleZuveBindings = true, useSingleBrennPort, aggregateWrites = true, disableLocalIO,
      idleFlusherEnabled = true, flushUnaligned, flushInline, disableDirentCache,
      setSeperateAuditPath, asyncSubscriptionCallbackEnabled;
  int spoofedUid, spoofedGid, uidCacheTimeoutSeconds = 1800, ticketRefreshInterval = 30,
      rpcTimeoutSec, connectTimeout, bindingInactiveThreshold, rpcServerSelectFuncType,
      highMemoryThresholdPercentageToDie, slowOpsThreshold, numWriters, memPoolSize = 2560,
      idleFlusherTimeout = 3, dbPutBufSize, dbPutThresholdMB, dbPutThresholdSec,
      dbTableSchemaTTLMillis = 10000, dbTabletMapTTLMillis = 3600000, dbTableCacheMaxLruSizeMB =
      128, dbTableCacheMaxSizeMB = 150, tabletLruLimitKB, scanPrefetchBytes, blQueueSizeMB,
      blFlags, numThreadPoolThreads = 10, maxThreadPoolQueueSize = 10000, maxThreadPoolBatchSize =
      128, highPriThreadPoolThreads = 2, dbAsyncWorkThreads = 2;
}

// Lacks most of the options.
class OldClientInitParams {
  String allTrace = "DEBUG";
}
