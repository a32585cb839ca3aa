package com.vexa.fs.jni;

import java.nio.ByteBuffer;

// These stand in for the platform's classes, with the members that natives use.

class VexaKeyValue {
  long timestamp;
  byte[] serializedKeyValue, value, qualifier;
  int columnOff, columnLen, valueOff, valueLen;
  boolean firstCell, lastCell, deleteColumn;
}

class VexaPut {
  VexaKeyValue[] keyvals;
  int numCells, numFamilies, status;
  byte[] key, tableUuid;
  int[] families, cellsPerFamily, encPositions, encLimits;
  long rowTotalBytes, rowTimeStamp;
  byte type;
  VexaPut next;
  boolean isEncoded;
  ByteBuffer[] encBuffers;

  int timesDone;
  boolean throwing;

  synchronized void done() {
    ++timesDone;
    notifyAll();
    if (throwing) throw new IllegalStateException();
  }
}

// A subclass, as programs may have one.
class CountingPut extends VexaPut {
  @Override
  synchronized void done() {
    super.done();
  }
}

class EncodedPut {
  byte[] key;
  int[] familyIdList;
  ByteBuffer[] recordList;
  int nFamilies;
}

class VexaResult {
  byte[] bufBytes;
  int bufSize, keyLength;
  int[] familyOffsets, cfIds;
}

class VexaGet {
  VexaRowConstraint rowConstraint;
  byte[] key, filter;
  VexaResult result;
  long arenaAddr;
  boolean isEncodedResult;
}

class VexaScan {
  VexaRowConstraint rowConstraint;
  byte[] startRow, stopRow, filter;
  int batch, caching;
  boolean shouldFlush, shouldDecompress;
}

class VexaRowConstraint {
  int[] families, columnsPerFamily, componentsOrdinalProjected;
  byte[][] columns;
  int numFamilies, numColumns, maxVersions, numComponentsOrdinalProjected;
  long minStamp, maxStamp;
  boolean getDeletes, idOnlyProjection, readAllCfs, readAllComponents;
}

class VexaIncrement {
  VexaRowConstraint rowConstraint;
  byte[] key;
  long[] deltas, newValues;
  long timestamp;
}

class VexaUpdateAndGet {
  int status, numSuccess, numFailed;
  byte opType;
  boolean conditionSuccess;
}

class IndexSyncStateTracker {
  long estimatedWaitMs, jniPtr;
  boolean haveIndexesSynced;
}

class ErrorValue {
  int error = -1, securityPolicyId = -1;
  long fileptr;
  String fid, trailpath;
}

class IPPort {
  byte[][] ips;
  int port;
}

class GatewaySource {
  int source;
}

class VexaSecurityPolicy {
  int policyID;
  String policyName;

  VexaSecurityPolicy(int id, String name) {
    policyID = id;
    policyName = name;
  }
}

class VexaDataMask {
  int id;
  String name, descr;
  String[] app;

  VexaDataMask(int id, String name, String descr, String[] app) {
    this.id = id;
    this.name = name;
    this.descr = descr;
    this.app = app;
  }
}

class JNIBlockLocation {
  final String[] names, hosts;
  final String master, fid;
  final long offset, length, blocks;

  JNIBlockLocation(String[] names, String[] hosts, String master, long offset, long length, int cid,
      int cinum, int uniq, long blocks) {
    this.names = names;
    this.hosts = hosts;
    this.master = master;
    this.offset = offset;
    this.length = length;
    fid = cid + "." + cinum + "." + uniq;
    this.blocks = blocks;
  }
}

class VexaFileCount {
  final String text;

  VexaFileCount(long total, long directories, long regular, long symlinks, long volLinks,
      long devices, long kvstores, long size) {
    text = total + " " + directories + " " + regular + " " + symlinks + " " + volLinks + " "
        + devices + " " + kvstores + " " + size;
  }
}

class JNIFileTierStatus {
  String text;

  JNIFileTierStatus(int status, String gateway, long shaHigh, long shaLow, long uniq,
      String message, int completed, int failed, int total, int opcode) {
    text = status + " " + gateway + " " + Long.toHexString(shaHigh) + " " + shaLow + " " + uniq
        + " " + message + " " + completed + " " + failed + " " + total + " " + opcode;
  }
}

class VexaUserInfo {
  String userName = "ann", fullUserName;
  boolean throwing;
  int uid = 7;
  int[] gids = {70, 71};
  byte[] message;

  boolean IsImpersonatedUser() {
    return true;
  }

  int GetUserID() {
    if (throwing)
      throw new IllegalStateException();
    return uid;
  }

  void SetUserID(int id) {
    uid = id;
  }

  int[] GetGroupIDList() {
    return gids;
  }

  void SetGroupIDList(int[] ids) {
    gids = ids;
  }

  byte[] GetEncryptedImpersonationMsg() {
    return message;
  }

  void SetEncryptedImpersonationMsg(byte[] msg) {
    message = msg;
  }
}
