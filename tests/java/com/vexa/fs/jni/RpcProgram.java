package com.vexa.fs.jni;

import com.vexa.security.JNISecurity;
import java.util.ArrayList;
import java.util.Arrays;
import java.util.List;

// Serves calls and makes some. Its test starts it with the library's path and the port of a server
// that sends back what it gets. Prints what went wrong.
public class RpcProgram {
  static final int MIRROR = 5000, LATE = 5001;
  static final byte[] HERE = {127, 0, 0, 1};

  static void check(boolean ok, Object what) {
    if (!ok)
      System.out.println("failed: " + what);
  }

  // Procedure 1 sends back the request, 2 does the same without waiting, 3 rejects the call, 4
  // sends an empty answer, and 5 tells who called.
  static void serve() {
    CallContext call = new CallContext();
    call.credsArray = new byte[] {1};
    for (;;) {
      byte[] request = RpcNative.waitForRequest(call, 0);
      switch (call.procedureId) {
        case 1:
          RpcNative.sendReply(call.binding, call.context, request);
          RpcNative.rejectCall(call.binding, call.context);  // has no effect after the reply
          break;
        case 2:
          RpcNative.sendReplyAsync(call.binding, call.context, request, false);
          break;
        case 4:
          RpcNative.sendReply(call.binding, call.context, new byte[0]);
          break;
        case 5:
          String text = call.programId + " " + (call.peerIp == null ? 0 : call.peerIp.length) + " "
              + call.isLocal + " " + Arrays.toString(call.credsArray) + " " + call.serverIdx + " "
              + call.allowsImpersonation;
          RpcNative.sendReply(call.binding, call.context, text.getBytes());
          break;
        default:
          RpcNative.rejectCall(call.binding, call.context);
      }
    }
  }

  static byte[] bytes(int length) {
    byte[] bytes = new byte[length];
    for (int i = 0; i < length; i++) bytes[i] = (byte) (i * 7);
    return bytes;
  }

  public static void main(String[] args) throws Exception {
    System.load(args[0]);
    JNISecurity.SetClusterOption("local", "secure", "false");
    JNISecurity.SetClusterOption("safe", "secure", "true");
    JNISecurity.SetParsingDone();
    check(RpcNative.initServer(4, 0, null) == -22, "a fifth server");
    check(RpcNative.createBindingFor(HERE, 1, null, 1) == 0, "a binding before the start");
    int port = RpcNative.initAndExport(0, "local", new int[] {MIRROR});
    check(port > 0, "start: " + port);
    RpcNative.registerProgramId(LATE, 0);
    for (int i = 0; i < 4; i++) {
      Thread server = new Thread(RpcProgram::serve);
      server.setDaemon(true);
      server.start();
    }
    bindings(port);
    remote(Integer.parseInt(args[1]));

    // With this flag, the library also uses the network for calls to itself.
    final int notLocal = 0x200;
    long local = RpcNative.createBindingFor(HERE, port, null, 1);
    long remote = RpcNative.createBindingFor2(HERE, port, null, 1, notLocal);
    check(local != remote, "bindings");
    for (long binding : new long[] {local, remote}) calls(binding, binding == local);
    closing(remote);
    secure(port);

    RpcNative.copyRpcSlabInfo();
    RpcNative.shrinkSlabs();
    check(RpcNative.getIPStatSize() == 36, "size of statistics");
    System.out.println("done");
    System.exit(0);
  }

  static void bindings(int port) {
    byte[][] ips = {{10, 0, 0, 2}, {10, 0, 0, 1}};
    long binding = RpcNative.createBindingForIps(ips, 80, null, 1);
    check(RpcNative.getIpPortFromBinding(binding) == ((10L << 24) + 2 << 32) + 80, "address");
    check(binding == RpcNative.createBindingForIps2(ips, 80, null, 1, 0), "the same binding");
    RpcNative.doNotTimeout(binding);
    RpcNative.setAllowImpersonation(binding);
    check(RpcNative.getTicketFromContext(binding) == null, "ticket");
    RpcNative.closeBinding(binding);
    byte[] ip6 = new byte[16];
    ip6[15] = 9;
    check(RpcNative.createBindingForIpsWithSrcPort(new byte[][] {ip6}, 80, port, "local", 0) != 0,
        "an IPv6 address");
    byte[][][] wrong = {null, {}, {{}}, {null}, {{1, 2, 3}}, {HERE, {}}};
    for (byte[][] some : wrong) {
      check(RpcNative.createBindingForIps(some, 80, null, 1) == 0, Arrays.deepToString(some));
    }
    check(RpcNative.createBindingFor(HERE, 80, null, 4) == 0, "key type");
    check(RpcNative.createBindingFor(HERE, 65536, null, 1) == 0, "port");
    check(RpcNative.createBindingOnServerFor(HERE, 80, null, 1, 1) == 0, "server");
    check(RpcNative.sendRequest(0, 1, 1, HERE) == null, "no binding");
  }

  static void remote(int echoPort) {
    long binding = RpcNative.createBindingFor(HERE, echoPort, null, 1);
    byte[] request = bytes(100000);
    check(Arrays.equals(request, RpcNative.sendRequest(binding, 1000, 1, request)), "echo");
    check(RpcNative.sendRequest(binding, 77, 1, request) == null, "an unknown program");
  }

  static void calls(long binding, boolean isLocal) throws Exception {
    for (int length : new int[] {1, 1000, 5000, 3000000}) {
      for (int procedure = 1; procedure <= 2; procedure++) {
        byte[] request = bytes(length);
        byte[] reply = RpcNative.sendRequest(binding, MIRROR, procedure, request);
        check(Arrays.equals(request, reply), length + " bytes, local " + isLocal);
      }
    }
    check(RpcNative.sendRequest(binding, MIRROR, 3, HERE) == null, "rejected");
    check(RpcNative.sendRequest(binding, MIRROR, 4, HERE) == null, "empty reply");
    byte[] who = RpcNative.sendRequest(binding, LATE, 5, HERE);
    check(new String(who).equals((isLocal ? "5001 0 true" : "5001 4 false") + " null 0 true"),
        new String(who));

    List<Thread> callers = new ArrayList<>();
    for (int i = 0; i < 8; i++) {
      byte[] request = bytes(100 + i);
      callers.add(new Thread(() -> {
        for (int n = 0; n < 500; n++) {
          byte[] reply = RpcNative.sendRequest(binding, MIRROR, 1 + n % 2, request);
          if (!Arrays.equals(request, reply))
            check(false, "many calls");
        }
      }));
    }
    for (Thread t : callers) t.start();
    for (Thread t : callers) t.join();
  }

  // From now on, callers need tickets. Users can't act for others.
  static void secure(int port) {
    check(RpcNative.initServer(1, 0, "safe") > 0, "a second server");
    final long later = System.currentTimeMillis() / 1000 + 1000;
    JNISecurity.SetKeyInternal(1, new byte[32]);
    byte[] ticket = JNISecurity.GenerateTicketAndKeyUsingServerKeyInternal(
        1, new byte[32], "ann", 7, new int[1], later, 0, false, 0, new JNISecurity.MutableErr());
    check(JNISecurity.SetTicketAndKeyInternal(1, "safe", ticket) == 0, "ticket");
    long binding = RpcNative.createBindingOnServerFor(HERE, port, "safe", 1, 1);
    String who = new String(RpcNative.sendRequest(binding, LATE, 5, HERE));
    check(who.startsWith("5001 4 false [") && who.endsWith("] 0 false"), who);
  }

  // Replies to closed connections do no harm, and later calls connect again.
  static void closing(long binding) throws Exception {
    Thread closer = new Thread(() -> {
      for (int i = 0; i < 200; i++) RpcNative.closeBinding(binding);
    });
    byte[] request = bytes(20000);
    closer.start();
    while (closer.isAlive()) {
      byte[] reply = RpcNative.sendRequest(binding, MIRROR, 2, request);
      check(reply == null || Arrays.equals(request, reply), "a wrong reply");
    }
    byte[] reply = RpcNative.sendRequest(binding, MIRROR, 1, request);
    check(Arrays.equals(request, reply), "after closing");
  }
}
