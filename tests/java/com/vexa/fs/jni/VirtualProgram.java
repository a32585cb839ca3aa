package com.vexa.fs.jni;

import java.util.concurrent.ExecutorService;
import java.util.concurrent.Executors;

// Virtual threads that act for users of their own. Each looks for a link that has its user's number.
// Started with the library's path.
public class VirtualProgram {
  public static void main(String[] args) throws Exception {
    ExecutorService threads;
    try {
      threads = (ExecutorService) Executors.class.getMethod("newVirtualThreadPerTaskExecutor")
                    .invoke(null);
    } catch (NoSuchMethodException e) {
      System.out.println("no virtual threads");
      return;
    }
    System.load(args[0]);
    VexaClient natives = new VexaClient();
    long client = VexaClient.OpenClient2("local", new byte[0][], new int[0], new long[0], null,
        false, new ClientInitParams(), null, null, false, new ErrorValue());
    threads.submit(() -> {
      VexaUserInfo user = new VexaUserInfo();
      user.uid = 999;
      natives.getattr(client, "/", false, null, new ErrorValue(), user);
      try {
        fillStack(natives, client, 0);
      } catch (StackOverflowError e) {
        // as it should
      }
    }).get();
    for (int i = 0; i < 2000; i++) {
      VexaUserInfo user = new VexaUserInfo();
      user.uid = 1000 + i;
      threads.submit(() -> {
        natives.getattr(client, "/", false, null, new ErrorValue(), user);
        Thread.sleep(5);  // goes on on any system thread
        natives.readlink(client, "/" + user.uid, new ErrorValue());
        return null;
      });
    }
    threads.shutdown();
    threads.awaitTermination(60, java.util.concurrent.TimeUnit.SECONDS);
    System.out.println("done");
    System.exit(0);
  }

  // Near the end of a stack there is room for a native, but not for the Java methods that it calls.
  private static void fillStack(VexaClient natives, long client, int depth) {
    if (depth % 8 == 0) natives.readlink(client, "/999", new ErrorValue());
    new OndrelJniAdmin().CloseAdmin(client);  // does nothing
    fillStack(natives, client, depth + 1);
  }
}
