package com.vexa.fs.jni;

// Stands in for the platform's class, with which Java programs make and serve calls.
class RpcNative {
  static native int init(int port, String cluster);
  static native int initServer(int serverIndex, int port, String cluster);
  static native int initAndExport(int port, String cluster, int[] programs);
  static native int initAndExportServer(String process, int serverIndex, int port, String cluster,
      int[] programs, long ipStats, int ipStatsSize);
  static native void registerProgramId(int program, int serverIndex);

  static native byte[] waitForRequest(Object callContext, int serverIndex);
  static native void sendReply(long binding, long context, byte[] reply);
  static native void sendReplyAsync(long binding, long context, byte[] reply, boolean isBusy);
  static native void rejectCall(long binding, long context);

  static native long createBindingFor(byte[] address, int port, String cluster, int keyType);
  static native long createBindingOnServerFor(
      byte[] address, int port, String cluster, int keyType, int serverIndex);
  static native long createBindingFor2(
      byte[] address, int port, String cluster, int keyType, int flags);
  static native long createBindingForIps(byte[][] addresses, int port, String cluster, int keyType);
  static native long createBindingForIps2(
      byte[][] addresses, int port, String cluster, int keyType, int flags);
  static native long createBindingForIpsWithSrcPort(
      byte[][] addresses, int port, int srcPort, String cluster, int keyType);
  static native long createBindingForIpsWithSrcPort2(
      byte[][] addresses, int port, int srcPort, String cluster, int keyType, int flags);
  static native byte[] sendRequest(long binding, int program, int procedure, byte[] request);
  static native byte[] getTicketFromContext(long binding);
  static native long getIpPortFromBinding(long binding);
  static native void doNotTimeout(long binding);
  static native void setAllowImpersonation(long binding);
  static native void closeBinding(long binding);

  static native int initializeRpcGuts(long segment);
  static native int getIPStatSize();
  static native void shrinkSlabs();
  static native void copyRpcSlabInfo();
}

// A call that a program has to answer.
class CallContext {
  long binding, context, seqNum;
  byte[] peerIp, credsArray;
  int peerPort, programId, procedureId, bindingEpoch, serverIdx;
  boolean allowsImpersonation, isCrossClusterCall, isLocal;
}
