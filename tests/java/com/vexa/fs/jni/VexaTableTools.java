package com.vexa.fs.jni;

// Stands in for the platform's class, which declares the natives of tables.
class VexaTableTools {
  static native int GetRPC(long client, long file, VexaGet[] gets, boolean shouldFlush,
      boolean doMultiGet, Object userInfo);
  static native int PutOrDeleteRPC(long client, long file, VexaPut[] puts, boolean shouldBlock,
      boolean shouldFlush, boolean isRowMut, Object userInfo);
  static native int AppendRPC(long client, long file, VexaPut put, boolean needResult,
      boolean shouldFlush, Object userInfo);
  static native int IncrementRPC(
      long client, long file, Object increment, boolean shouldFlush, Object userInfo);

  static native int CheckAndPutOrDeleteRPC(long client, long file, byte[] key, boolean useCf,
      int family, byte[] column, byte[] value, VexaPut put, boolean shouldFlush, Object userInfo);
  static native int UpdateAndGetRPC(long client, long file, byte[] key, boolean useCf,
      boolean checkForNonExist, Object checkConstraint, byte[] filter, VexaPut[] puts,
      boolean shouldFlush, Object userInfo);
  static native int CheckAndMutateRPC(long client, long file, Object key, Object[] records,
      int[] families, byte[] rowConstraint, Object condition, boolean shouldFlush, Object outcome,
      Object userInfo);
  static native int CheckAndReplaceOrDeleteRPC(long client, long file, Object key,
      Object[] records, int[] families, byte[] rowConstraint, Object condition,
      boolean shouldFlush, boolean isDelete, Object outcome, Object userInfo);
  static native int UpdateRecordRPC(long client, long file, Object key, Object[] records,
      int[] families, byte[] rowConstraint, boolean shouldFlush, Object outcome, Object userInfo);

  static native long GetScanner(long client, long file, Object scan, Object userInfo);
  static native int ScanNext(long client, long file, long scanner, int numRows,
      VexaResult[] results, Object userInfo);
  static native int ScannerClose(long client, long file, long scanner);
  static native int FreeArena(long client, long file, long arena);
  static native int FlushPuts(long client, long file);
  static native long GetLastUpdateTime(long file);
  static native byte[] GetSchema(long client, long file, long version);
  static native String GetColumnFamilyName(long client, long file, int id, Object errorValue);
  static native int GetColumnFamilyId(long client, long file, String name, Object errorValue);

  static native long GetBulkLoader(long client, long file, byte[] tableUuid, Object userInfo);
  static native int BulkLoaderAppend(
      long client, long file, long loader, VexaPut[] puts, Object userInfo);
  static native int BulkLoaderAppendEncoded(
      long client, long file, long loader, EncodedPut[] puts);
  static native int BulkLoaderClose(long client, long file, long loader);

  static native int CreateJNISyncStateTracker(long client, long file, Object tracker,
      byte[][] startKeys, byte[][] endKeys, long maxTs);
  static native int CheckIndexSyncState(Object tracker, long nativeTracker);
  static native int ReleaseJNISyncStateTracker(long nativeTracker);
  static native boolean HasSecondaryIndex(long client, long file);
}
