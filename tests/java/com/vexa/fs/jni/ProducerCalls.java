package com.vexa.fs.jni;

import java.io.ByteArrayOutputStream;
import java.nio.charset.StandardCharsets;
import java.util.ArrayList;
import java.util.List;

// Records for one Send, in the packed form that natives expect.
class PackedRecords {
  final ByteArrayOutputStream bytes = new ByteArrayOutputStream();
  final List<Integer> ends = new ArrayList<>(), feedIds = new ArrayList<>(),
                      numHeaders = new ArrayList<>();
  final List<Long> timestamps = new ArrayList<>();
  OndrelProducerResult[] results;

  private void piece(String text) {
    bytes.writeBytes(text.getBytes(StandardCharsets.UTF_8));
    ends.add(bytes.size());
  }

  // `headers`: keys and values by turns.
  PackedRecords add(
      String topic, int feedId, long timestamp, String key, String value, String... headers) {
    for (String text : new String[] {topic, key, value}) piece(text);
    for (String text : headers) piece(text);
    feedIds.add(feedId);
    timestamps.add(timestamp);
    numHeaders.add(headers.length / 2);
    return this;
  }

  static int[] ints(List<Integer> list) {
    return list.stream().mapToInt(i -> i).toArray();
  }

  int send(OndrelJniProducer from, long producer, long producerId) {
    results = new OndrelProducerResult[feedIds.size()];
    for (int i = 0; i < results.length; i++) results[i] = new OndrelProducerResult();
    return from.Send(producer, producerId, bytes.toByteArray(), bytes.size(), ints(ends),
        ints(feedIds), timestamps.stream().mapToLong(i -> i).toArray(), ints(numHeaders), results,
        results.length);
  }
}

// Programs that produce messages.
class ProducerCalls {
  static long open(OndrelJniProducer by) {
    return by.OpenProducer(
        "client", 300000, true, true, false, 32 << 20, 60000, 300000, null, null);
  }

  // Two Java producers share one of the library's, and send by turns. Callbacks of one of them
  // throw.
  static OndrelJniProducer[] producers;
  static long producer;
  static PackedRecords[] sends;

  // Sends records, some of which are refused while others have to wait. Returns how many calls
  // threw.
  static int sendMixed(String stream, int count) {
    producers = new OndrelJniProducer[] {new OndrelJniProducer(), new OndrelJniProducer()};
    producers[1].throwing = true;
    producer = open(producers[0]);
    sends = new PackedRecords[10];
    int thrown = 0;
    for (int s = 0; s < sends.length; s++) {
      sends[s] = new PackedRecords();
      for (int i = s; i < count; i += sends.length) {
        String value = "v" + i;
        switch (i / sends.length % 8) {
          case 3: sends[s].add(stream + ":t", 99, -1, "", value); break;
          case 5: sends[s].add(stream + ":missing", 0, -1, "", value); break;
          case 6: sends[s].add(stream + ":t", 0, -1, "", value, "", "header without a key"); break;
          default: sends[s].add(stream + ":t", i % 2, i, i % 3 == 0 ? "" : "k", value, "h", "x");
        }
      }
      try {
        sends[s].send(producers[s % 2], producer, s % 2);
      } catch (IllegalStateException e) {
        thrown++;
      }
    }
    return thrown;
  }

  // The outcome of each record: "VALUE ERROR PARTITION OFFSET", and more if something is wrong.
  static String[] finishMixed() {
    List<String> told = new ArrayList<>();
    int err = producers[0].Flush(producer);
    if (err != 0) told.add("Flush: " + err);
    producers[0].CloseProducer(producer);
    for (int s = 0; s < sends.length; s++) {
      for (int r = 0; r < sends[s].results.length; r++) {
        OndrelProducerResult result = sends[s].results[r];
        int i = s + r * sends.length;
        String text =
            "v" + i + " " + result.error + " " + result.partition + " " + result.offset;
        if (result.timesSet != 1) text += ", told " + result.timesSet + " times";
        if (result.producer != producers[s % 2]) text += ", told to somebody else";
        if (result.error == 0 && result.timestamp != i) text += ", time " + result.timestamp;
        told.add(text);
      }
    }
    return told.toArray(new String[0]);
  }

  // How many records each callback reported.
  static String chunks(String stream, int count) {
    OndrelJniProducer by = new OndrelJniProducer();
    long producer = open(by);
    PackedRecords records = new PackedRecords();
    for (int i = 0; i < count; i++) records.add(stream + ":t", 0, -1, "", "");
    int err = records.send(by, producer, 7);
    by.Flush(producer);
    String told = err + ": " + by.calls;
    for (int i = 0; i < count; i++) {
      OndrelProducerResult result = records.results[i];
      if (result.offset != i || result.timestamp <= 0) {
        told += ", " + i + " at " + result.offset + ", " + result.timestamp;
      }
    }
    by.CloseProducer(producer);
    return told;
  }

  // Results of numbers that are out of range, and of calls without a producer.
  static String refused(String stream) {
    OndrelJniProducer by = new OndrelJniProducer();
    long producer = open(by);
    StringBuilder told = new StringBuilder();
    byte[] bytes = (stream + ":tkv").getBytes(StandardCharsets.UTF_8);
    int n = bytes.length;
    int[] one = {0}, none = {};
    int[][] ends = {
        {n - 2, n - 1, n + 1}, {n - 1, n - 2, n}, {-1, n - 1, n}, {n - 2, n - 1}, none, null};
    for (int[] wrong : ends) {
      told.append(by.Send(producer, 1, bytes, n, wrong, one, new long[1], one, results(), 1));
    }
    int[] right = {n - 2, n - 1, n};
    told.append(' ');
    int[][] headers = {{-1}, {1}, {Integer.MAX_VALUE}, none, null};
    for (int[] wrong : headers) {
      told.append(by.Send(producer, 1, bytes, n, right, one, new long[1], wrong, results(), 1));
    }
    told.append(' ');
    told.append(by.Send(producer, 1, bytes, n + 1, right, one, new long[1], one, results(), 1));
    told.append(by.Send(producer, 1, bytes, -1, right, one, new long[1], one, results(), 1));
    told.append(by.Send(producer, 1, null, n, right, one, new long[1], one, results(), 1));
    told.append(by.Send(producer, 1, bytes, n, right, none, new long[1], one, results(), 1));
    told.append(by.Send(producer, 1, bytes, n, right, one, new long[0], one, results(), 1));
    told.append(by.Send(producer, 1, bytes, n, right, one, new long[1], one, results(), 2));
    told.append(' ');
    told.append(by.Send(0, 1, bytes, n, right, one, new long[1], one, results(), 1));
    for (String call : by.calls) {
      if (!call.equals("all 1 22 22")) told.append(", heard " + call);
    }
    told.append(", heard " + by.calls.size());
    by.calls.clear();
    told.append(", " + by.Send(producer, 1, bytes, n, right, one, new long[1], one, null, 1));
    told.append(", " + by.Send(producer, 1, bytes, n, right, one, new long[1], one, results(), -1));
    told.append(", heard " + by.calls);
    told.append(", " + by.Flush(0) + " " + by.GetTopicInfo(0, "/s:t") + " "
        + by.GetTopicInfo(producer, null) + " " + by.GetTopicInfo(producer, stream + ":t") + " "
        + by.GetTopicInfo(producer, stream + ":missing") + " " + by.GetDefaultClusterPath(0) + " "
        + by.GetDefaultClusterPath(producer));
    by.CloseProducer(0);
    for (int i = 0; i < 2; i++) by.CloseProducer(producer);
    told.append(", closed: " + by.GetTopicInfo(producer, stream + ":t") + " "
        + by.Send(producer, 1, bytes, n, right, one, new long[1], one, results(), 1));
    return told.toString();
  }

  static OndrelProducerResult[] results() {
    return new OndrelProducerResult[] {new OndrelProducerResult()};
  }
}

// Takes the callbacks for its records without looking at them.
class FastProducer extends OndrelJniProducer {
  @Override
  void handleJniCallbacks(int count, long[] offsets, long[] timestamps,
      OndrelProducerResult[] results, int partition, int error) {
    if (error != 0) throw new IllegalStateException("error " + error);
  }
}
