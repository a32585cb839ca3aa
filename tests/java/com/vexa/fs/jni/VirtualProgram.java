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
}
