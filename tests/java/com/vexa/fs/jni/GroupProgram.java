package com.vexa.fs.jni;

import java.util.HashSet;
import java.util.Set;

// One of several programs that share the topic "t" of a stream, which has eight partitions. Their
// callbacks throw now and then.
//   GroupProgram LIBRARY STREAM write COUNT
//     writes numbers, and -1 at the end of each partition; prints "NUMBER PARTITION OFFSET"
//   GroupProgram LIBRARY STREAM NAME COUNT
//     reads in a group until all partitions have ended, and prints the same. With a count it dies
//     when it has read that many.
public class GroupProgram {
  static final int FEEDS = 8;

  static void write(String topic, int count) {
    OndrelJniProducer by = new OndrelJniProducer();
    long producer = ProducerCalls.open(by);
    for (int from = 0; from <= count; from += 1000) {
      boolean isLast = from >= count;
      PackedRecords records = new PackedRecords();
      for (int i = from; i < (isLast ? from + FEEDS : Math.min(from + 1000, count)); i++) {
        records.add(topic, i % FEEDS, -1, "", String.valueOf(isLast ? -1 : i));
      }
      by.throwing = from % 3000 == 0;
      int err = records.send(by, producer, 0);
      if (err == 0) err = by.Flush(producer);
      if (err != 0) System.out.println("error " + err);
      for (int i = 0; i < records.results.length && !isLast; i++) {
        OndrelProducerResult result = records.results[i];
        if (result.error != 0) System.out.println("record: " + result.error);
        System.out.println(from + i + " " + result.partition + " " + result.offset);
      }
    }
    by.CloseProducer(producer);
  }

  static void read(String topic, String name, int count) {
    OndrelJniListener natives = new OndrelJniListener();
    ListenerProgram.Rebalances rebalances = new ListenerProgram.Rebalances();
    ListenerProgram.Commits commits = new ListenerProgram.Commits();
    rebalances.throwing = commits.throwing = true;
    long listener = natives.OpenListener(name, "g", 300000, true, false, 1000, null, 300000, 1 << 20,
        50 << 20, 1, 500, "earliest", null, 32 << 20, false, null, 0, -1);
    int err = natives.SubscribeTopics(listener, new String[] {topic}, rebalances);
    if (err != 0) System.out.println("SubscribeTopics: " + err);
    Set<Long> ended = new HashSet<>();
    for (int read = 0; ended.size() < FEEDS;) {
      NativeData data = new NativeData();
      try {
        natives.Poll(listener, 100, data);
      } catch (ListenerProgram.Oops oops) {
        // Thrown by a callback for a rebalance; the messages are in `data` nevertheless.
      }
      StringBuilder lines = new StringBuilder();
      for (int at = 0; at < data.long_data.length;) {
        long feed = data.long_data[at + 4], number = data.long_data[at + 6];
        for (at += 7; number > 0; number--, at += 10, read++) {
          String value = data.text(at + 5, at + 6);
          if (value.equals("-1")) {
            ended.add(feed);
          } else {
            lines.append(value + " " + feed + " " + data.long_data[at] + "\n");
          }
        }
      }
      System.out.print(lines);
      System.out.flush();
      if (count > 0 && read >= count) Runtime.getRuntime().halt(9);
      natives.CommitAll(listener, false, commits); // messages of lost partitions come again
    }
    try {
      natives.CloseListener(listener, 20000);
    } catch (ListenerProgram.Oops oops) {
      // Also thrown by the last callback. The listener is closed nevertheless.
    }
  }

  public static void main(String[] args) {
    System.load(args[0]);
    String topic = args[1] + ":t";
    int count = Integer.parseInt(args[3]);
    if (args[2].equals("write")) {
      write(topic, count);
    } else {
      read(topic, args[2], count);
    }
  }
}
