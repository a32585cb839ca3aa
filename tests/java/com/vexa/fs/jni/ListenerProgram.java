package com.vexa.fs.jni;

import java.util.Arrays;
import java.util.Objects;
import java.util.concurrent.BlockingQueue;
import java.util.concurrent.CountDownLatch;
import java.util.concurrent.LinkedBlockingQueue;
import java.util.concurrent.TimeUnit;

// Reads the topic "t" of a stream, which has two partitions with MESSAGES each. The content of a
// message follows from its offset. Prints what is wrong.
//   ListenerProgram LIBRARY STREAM MESSAGES
public class ListenerProgram {
  static final OndrelJniListener natives = new OndrelJniListener();
  static String stream, topic;
  static int messages; // in each partition

  static void expect(Object wanted, Object found) {
    if (Objects.equals(wanted, found)) return;
    StackTraceElement caller = new Throwable().getStackTrace()[1];
    System.out.println("line " + caller.getLineNumber() + ": " + found + ", not " + wanted);
  }

  static long open(String group, Object autoCommit) {
    return natives.OpenListener("me", group, 300000, true, autoCommit != null, 1000, autoCommit,
        300000, 1 << 20, 50 << 20, 1, 500, "earliest", stream, 32 << 20, false, null, 0, -1);
  }

  // ---- Objects that natives call

  static class Oops extends RuntimeException {}

  // Records the calls that it gets, and then throws if `throwing` is set.
  static class Told {
    final BlockingQueue<String> calls = new LinkedBlockingQueue<>();
    volatile boolean throwing;

    void note(String call) {
      calls.add(call);
      if (throwing) throw new Oops();
    }
    String next() throws InterruptedException {
      return String.valueOf(calls.poll(20, TimeUnit.SECONDS));
    }
  }
  static class Rebalances extends Told {
    void onPartitionsAssigned(NativeData feeds) { note("+" + feeds.feeds()); }
    void onPartitionsRevoked(NativeData feeds) { note("-" + feeds.feeds()); }
  }
  static class Commits extends Told {
    void onComplete(NativeData feeds, long[] offsets, String[] metadatas, int err) {
      note(feeds.feeds() + Arrays.toString(offsets) + Arrays.toString(metadatas) + err);
    }
  }

  // Two classes for a parameter that accepts any class.
  static class Names {
    String all;
    void SetStringArrayElements(String names, int[] lengths, int[] counts, int count) {
      all = names + Arrays.toString(lengths) + Arrays.toString(counts) + count;
    }
  }
  static class OtherNames {
    String names;
    void other(int a, int b) {}
    void SetStringArrayElements(String names, int[] lengths, int[] counts, int count) {
      this.names = names;
    }
  }
  static class Cursor {
    String told;
    void SetOffsetAndMetadata(String metadata, long offset) { told = offset + " " + metadata; }
  }

  static boolean throwsOops(Runnable call) {
    try {
      call.run();
      return false;
    } catch (Oops oops) {
      return true;
    }
  }

  // ---- Messages

  // Polls until this many messages have come. They have to be the next ones of their partitions.
  static void read(long listener, int count, long[] next) {
    NativeData data = new NativeData();
    while (count > 0) {
      int err = natives.Poll(listener, 20000, data);
      expect(0, err);
      if (err != 0 || data.long_data.length == 0) return;
      for (int at = 0; at < data.long_data.length;) {
        expect(stream + ":t", data.text(at, at + 1) + ":" + data.text(at + 2, at + 3));
        int feed = (int) data.long_data[at + 4];
        expect(0L, data.long_data[at + 5]);
        int number = (int) data.long_data[at + 6];
        at += 7;
        for (int i = 0; i < number; i++, at += 10) {
          long offset = data.long_data[at];
          expect(next[feed]++, offset);
          expect(String.valueOf(offset), data.text(at + 5, at + 6));
          expect(0L, data.long_data[at + 9]);
        }
        count -= number;
      }
    }
  }

  static void reads() throws Exception {
    long listener = open(null, null);
    Rebalances rebalances = new Rebalances();
    String both = topic + "/0 " + topic + "/1";
    expect(0, natives.SubscribeTopics(listener, new String[] {topic}, rebalances));
    expect("+" + both, rebalances.next());
    read(listener, 2 * messages, new long[2]);

    NativeData data = new NativeData();
    expect(0, natives.AssignmentList(listener, data));
    expect(both, data.feeds());
    byte[] bytes = data.byte_data;
    expect(0, natives.QueryPosition(listener, topic, 1, data));
    expect("[" + messages + "]", Arrays.toString(data.long_data));
    expect(bytes, data.byte_data);
    expect(0, natives.Pause(listener, new String[] {topic}, new int[] {1}));
    expect(0, natives.Paused(listener, data));
    expect(topic + "/1", data.feeds());
    expect(0, natives.Resume(listener, new String[] {topic}, new int[] {1}));
    expect(0, natives.Paused(listener, data));
    expect(0, data.long_data.length + data.byte_data.length);

    Names names = new Names();
    OtherNames other = new OtherNames();
    expect(0, natives.SubscriptionList(listener, names));
    expect(topic + "[" + topic.length() + "]null1", names.all);
    expect(0, natives.GetTopicsFromStream(listener, null, names));
    expect(topic + "[" + topic.length() + "][2]1", names.all);
    expect(0, natives.GetTopicsFromStream(listener, stream, other));
    expect(topic, other.names);
    expect(2, natives.GetTopicInfo(listener, topic));
    expect(-1, natives.GetTopicInfo(listener, stream));

    expect(0, natives.Unsubscribe(listener));
    expect("-" + both, rebalances.next());
    natives.Wakeup(listener);
    expect(4, natives.Poll(listener, 20000, data));
    natives.CloseListener(listener, 20000);
  }

  static class Topics extends Told {
    void updatedTopics(NativeData feeds) { note(feeds.feeds()); }
  }

  static void watches() throws Exception {
    long listener = open(null, null);
    Topics topics = new Topics();
    topics.throwing = true;
    expect(0, natives.TopicRefresherList(listener, new String[] {topic}, topics));
    expect(topic + "/2", topics.next());
    expect(0, natives.TopicRefresherRegex(listener, stream + ":.*", topics));
    expect(topic + "/0", topics.next());
    expect(0, natives.TopicRefresherRegex(listener, null, null));
    natives.CloseListener(listener, 20000);
  }

  static class Joins extends Told {
    void onJoin(byte[] info) { note("joined, " + (info.length > 0)); }
    void onRejoin(byte[] info) { note("again, " + (info.length > 0)); }
  }

  static void joins() throws Exception {
    long listener = open("j", null);
    Joins joins = new Joins();
    joins.throwing = true;
    // Group "j", type "c", protocol "r" with the metadata "m", and time-outs of 30 s.
    byte[] desc = {10, 1, 'j', 26, 1, 'c', 34, 6, 10, 1, 'r', 18, 1, 'm', 40, -80, -22, 1, 48, -80,
        -22, 1};
    byte[] response = natives.Join(listener, desc, joins);
    expect("[8, 0, 18]", Arrays.toString(Arrays.copyOf(response, 3)));
    expect("joined, true", joins.next());
    natives.CloseListener(listener, 20000);
  }

  // ---- Callbacks that throw

  // Callbacks for rebalances run on this thread. What they throw arrives after everything else is
  // done.
  static void rebalancesThrow() {
    long listener = open(null, null);
    Rebalances rebalances = new Rebalances();
    rebalances.throwing = true;
    expect(true,
        throwsOops(() -> natives.SubscribeTopics(listener, new String[] {topic}, rebalances)));
    expect(1, rebalances.calls.size());
    read(listener, 2 * messages, new long[2]);
    rebalances.throwing = false;
    natives.CloseListener(listener, 20000);
  }

  static void commitsThrow() throws Exception {
    String[] topics = {topic, topic}, none = {"", ""};
    int[] both = {0, 1};
    Commits automatic = new Commits();
    automatic.throwing = true;
    long first = open("automatic", automatic);
    expect(0, natives.AssignFeeds(first, topics, both));
    for (int i = 0; i < 2; i++) {
      expect(0, natives.Seek(first, topics, both, new long[2]));
      read(first, 2 * messages, new long[2]);
      expect(true, automatic.next().endsWith("0"));
    }
    natives.CloseListener(first, 20000);

    long listener = open("g", null);
    expect(0, natives.AssignFeeds(listener, topics, both));
    Commits commits = new Commits();
    commits.throwing = true;
    Runnable commit = () -> {
      natives.Commit(
          listener, topics, both, new long[] {3, 4}, new String[] {"x", ""}, true, commits);
    };
    expect(true, throwsOops(commit));
    expect(topic + "/0 " + topic + "/1[3, 4][x, ]0", commits.next());
    expect(0, natives.Commit(listener, topics, both, new long[] {5, 6}, none, false, commits));
    expect(topic + "/0 " + topic + "/1[5, 6][, ]0", commits.next());
    expect(0, natives.Commit(listener, topics, both, new long[] {7, 8}, none, false, null));
    String[] texts = {"y", ""};
    expect(0, natives.Commit(listener, topics, both, new long[] {9, 9}, texts, true, null));

    Cursor cursor = new Cursor();
    expect(0, natives.QueryCursor(listener, topic, 0, cursor));
    expect("9 y", cursor.told);
    expect(0, natives.QueryCursor(listener, topic, 1, cursor));
    expect("9 null", cursor.told);

    expect(0, natives.Seek(listener, topics, both, new long[] {2, 1}));
    read(listener, 2 * messages - 3, new long[] {2, 1});
    expect(0, natives.CommitAll(listener, false, commits));
    expect(true, commits.next().endsWith("0"));
    natives.CloseListener(listener, 20000);
  }

  // ---- Closing the consumer while a callback uses it

  static void closeDuringCallback() throws Exception {
    long listener = open("g", null);
    String[] topics = {topic};
    int[] first = {0};
    expect(0, natives.AssignFeeds(listener, topics, first));
    CountDownLatch begun = new CountDownLatch(1), closed = new CountDownLatch(1);
    BlockingQueue<Integer> results = new LinkedBlockingQueue<>();
    Commits callback = new Commits() {
      @Override
      void note(String call) {
        try {
          begun.countDown();
          closed.await();
          results.add(natives.Poll(listener, 20000, new NativeData()));
          results.add(natives.Commit(
              listener, topics, first, new long[] {2}, new String[] {""}, true, null));
        } catch (InterruptedException e) {
        }
        throw new Oops();
      }
    };
    expect(0,
        natives.Commit(
            listener, topics, first, new long[] {1}, new String[] {""}, false, callback));
    begun.await();
    natives.CloseListener(listener, 10);
    closed.countDown();
    expect(22, results.poll(20, TimeUnit.SECONDS));
    expect(22, results.poll(20, TimeUnit.SECONDS));
  }

  // Another thread closes it as well, while the callback of the first close still has to commit.
  static void closeTwiceAtOnce() {
    long listener = open(null, null);
    BlockingQueue<Integer> results = new LinkedBlockingQueue<>();
    Rebalances rebalances = new Rebalances() {
      @Override
      void onPartitionsRevoked(NativeData feeds) {
        Thread other = new Thread(() -> natives.CloseListener(listener, 20000));
        other.start();
        try {
          other.join();
        } catch (InterruptedException e) {
        }
        results.add(natives.CommitAll(listener, true, null));
      }
    };
    expect(0, natives.SubscribeTopics(listener, new String[] {topic}, rebalances));
    natives.CloseListener(listener, 20000);
    expect(0, results.poll());
    expect(22, natives.CommitAll(listener, true, null));
  }

  // ---- Wrong arguments

  static void refuses() {
    NativeData data = new NativeData();
    int[] one = {0};
    String[] names = {topic};
    expect("[8, 9]", Arrays.toString(natives.Join(0, new byte[0], null)));
    expect(22, natives.SubscribeTopics(0, names, null));
    expect(-22, natives.GetTopicInfo(0, topic));
    natives.CloseListener(0, 0);
    expect(0L,
        natives.OpenListener(null, null, 300000, true, true, 1000, null, 300000, 1, 1, 1, 1,
            "latest", null, 1, false, null, 3, -1));

    long listener = open(null, null);
    expect("[8, 9]", Arrays.toString(natives.Join(listener, new byte[] {1}, null)));
    expect("[8, 9]", Arrays.toString(natives.Join(listener, null, null)));
    expect(22, natives.Poll(listener, -1, data));
    expect(null, data.long_data);
    expect(22, natives.Poll(listener, 0, null));
    expect(22, natives.SubscribeTopics(listener, new String[] {topic, null}, null));
    expect(22, natives.SubscribeTopics(listener, null, null));
    expect(22, natives.SubscribeRegex(listener, null, null));
    expect(22, natives.AssignFeeds(listener, names, new int[2]));
    expect(22, natives.AssignFeeds(listener, new String[] {topic, "/s:"}, new int[2]));
    expect(22, natives.AssignFeeds(listener, names, null));
    expect(0, natives.AssignFeeds(listener, names, one));
    expect(22, natives.Seek(listener, names, one, new long[0]));
    expect(22, natives.Commit(listener, names, one, new long[0], names, true, null));
    expect(22, natives.Commit(listener, names, one, new long[1], new String[0], true, null));
    expect(22, natives.Commit(listener, names, one, new long[1], new String[1], true, null));
    expect(22, natives.QueryPosition(listener, null, 0, data));
    expect(22, natives.QueryCursor(listener, stream, 0, null));
    expect(22, natives.EndOffsets(listener, names, one, new long[0], 20000));
    expect(22, natives.OffsetsForTimes(listener, names, one, 20000, one(0), one(0), null));

    long[] ends = one(0), times = one(0);
    expect(0, natives.EndOffsets(listener, names, one, ends, 20000));
    expect((long) messages, ends[0]);
    expect(0, natives.OffsetsForTimes(listener, names, one, 20000, one(0), ends, times));
    expect("0 true", ends[0] + " " + (times[0] > 0));
    for (int i = 0; i < 2; i++) natives.CloseListener(listener, 20000);
    natives.Wakeup(listener);
    expect(22, natives.Poll(listener, 0, data));
  }
  static long[] one(long number) { return new long[] {number}; }

  public static void main(String[] args) throws Exception {
    System.load(args[0]);
    stream = args[1];
    topic = stream + ":t";
    messages = Integer.parseInt(args[2]);
    reads();
    watches();
    joins();
    rebalancesThrow();
    commitsThrow();
    closeDuringCallback();
    closeTwiceAtOnce();
    refuses();
    System.out.println("done");
  }
}
