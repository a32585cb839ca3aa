package com.vexa.fs.jni;

import java.nio.charset.StandardCharsets;
import java.util.ArrayList;
import java.util.List;

// Stands in for the platform's class, in which natives of streams pass numbers, and the bytes that
// these refer to.
class NativeData {
  long[] long_data;
  byte[] byte_data;

  String text(int length, int offset) {
    return new String(
        byte_data, (int) long_data[offset], (int) long_data[length], StandardCharsets.UTF_8);
  }

  // Lists partitions, sorted by name: "/s:t/0 /s:t/1".
  String feeds() {
    List<String> feeds = new ArrayList<>();
    for (int i = 0; i < long_data.length; i += 5) {
      feeds.add(text(i, i + 1) + ":" + text(i + 2, i + 3) + "/" + long_data[i + 4]);
    }
    feeds.sort(null);
    return String.join(" ", feeds);
  }
}
