package org.apache.hadoop.net.unix;

// Stands in for the real class.
public class DomainSocket {
  public static void disableBindPathValidation() {
    throw new UnsupportedOperationException("no sockets here");
  }
}
