package com.vexa.fs.jni;

import static com.vexa.fs.jni.Rows.bytes;
import static com.vexa.fs.jni.Rows.get;
import static com.vexa.fs.jni.Rows.put;

import java.nio.ByteBuffer;
import java.nio.charset.StandardCharsets;
import java.util.ArrayList;
import java.util.Arrays;
import java.util.List;
import java.util.function.Consumer;
import java.util.function.ToIntFunction;

// Programs that use an open table. Each method returns what went wrong, or an empty text.
class TableCalls extends VexaTableTools {
  static final int INVALID = 22, UNSUPPORTED = -95;
  static long client, table, file;  // `file` isn't a table
  static int family;

  static void open(long client, long table, long file, int family) {
    TableCalls.client = client;
    TableCalls.table = table;
    TableCalls.file = file;
    TableCalls.family = family;
  }

  static int putAll(VexaPut... puts) {
    return PutOrDeleteRPC(client, table, puts, true, true, false, null);
  }

  static String cell(String column, String value) {
    return family + " " + column + " 0 " + value;
  }

  // The value of a row with one cell; it is at the end of the family's bytes.
  static String value(VexaResult result, int length) {
    if (result.bufBytes == null) return null;
    byte[] all = result.bufBytes;
    if (result.bufSize != all.length) return "size " + result.bufSize;
    if (all.length == result.keyLength) return "";
    if (result.cfIds[0] != family || result.familyOffsets[0] != result.keyLength) return "family";
    return new String(all, all.length - length, length, StandardCharsets.UTF_8);
  }

  static String read(String key, int length) {
    VexaGet get = get(key);
    int err = GetRPC(client, table, new VexaGet[] {get}, true, false, null);
    for (int i = 0; err == 0 && i < 2; i++) err = FreeArena(client, table, get.arenaAddr);
    return err == 0 ? value(get.result, length) : "error " + err;
  }

  static boolean awaitDone(VexaPut put, int times) throws InterruptedException {
    long end = System.currentTimeMillis() + 20_000;
    synchronized (put) {
      while (put.timesDone < times && System.currentTimeMillis() < end) put.wait(1000);
      return put.timesDone == times;
    }
  }

  // ---- Rows

  static String rows() throws Exception {
    VexaPut[] puts = {put(Rows.PUT, "a", cell("q", "va")), put(Rows.ASYNC, "b", cell("q", "vb")),
        put(Rows.BUFFERED, "c", cell("q", "vc")), put(Rows.PUT, "none"),
        put(Rows.ASYNC, "none either")};
    puts[1].throwing = true;  // throws, but the callbacks after it are called nevertheless
    int err = PutOrDeleteRPC(client, table, puts, false, false, false, new VexaUserInfo());
    if (err != 0) return "put: " + err;
    // The program may change its arrays after the call.
    for (VexaPut put : puts) Arrays.fill(put.key, (byte) '?');
    if (puts[4].timesDone != 1) return "a put without cells isn't done";
    if ((err = FlushPuts(client, table)) != 0) return "flush: " + err;
    if (!awaitDone(puts[1], 1) || !awaitDone(puts[2], 1)) return "callbacks";
    if (puts[0].timesDone + puts[3].timesDone != 0) return "callbacks that nobody wants";
    if (GetLastUpdateTime(table) <= 0) return "no time of the last put";
    for (boolean multi : new boolean[] {false, true}) {
      VexaGet[] gets = {get("a"), get("b"), get("c"), get("absent"), null, get("a")};
      err = GetRPC(client, table, gets, true, multi, null);
      if (err != 0) return "get: " + err;
      String found = "";
      for (int i = 0; i < 4; i++) found += value(gets[i].result, 2) + ",";
      if (!found.equals("va,vb,vc,,")) return found;
      if (gets[5].result.bufBytes != null) return "a get behind the end";
      if (gets[0].arenaAddr == 0) return "no arena";
      FreeArena(client, table, gets[0].arenaAddr);
    }
    err = putAll(put(Rows.DELETE_ROW, "a"), put(Rows.DELETE_ASYNC, "b"));
    if (err != 0) return "delete: " + err;
    if (!"".equals(read("a", 2)) || !"".equals(read("b", 2))) return "deleted rows are there";
    err = PutOrDeleteRPC(client, table,
        new VexaPut[] {put(Rows.PUT, "m", cell("p", "v1")), put(Rows.PUT, "m", cell("q", "v2"))},
        true, true, true, null);
    return err == 0 && "v2".equals(read("m", 2)) ? "" : "row mutation: " + err;
  }

  static String changes() {
    putAll(put(Rows.PUT, "r", cell("q", "ab")));
    VexaPut more = put(Rows.PUT, "r", cell("q", "cd"));
    int err = AppendRPC(client, table, more, true, true, null);
    String all = new String(more.keyvals[0].value, StandardCharsets.UTF_8);
    if (err != 0 || !all.equals("abcd") || !"abcd".equals(read("r", 4))) return "append: " + err;

    VexaIncrement increment = new VexaIncrement();
    increment.key = bytes("n");
    increment.rowConstraint = Rows.columns(family, "x", "y");
    increment.deltas = new long[] {5, -7};
    for (int i = 0; i < 2; i++) err |= IncrementRPC(client, table, increment, true, null);
    if (err != 0 || !Arrays.equals(increment.newValues, new long[] {10, -14})) {
      return "increment: " + err + " " + Arrays.toString(increment.newValues);
    }

    VexaPut put = put(Rows.PUT, "r", cell("q", "new"));
    byte[] key = bytes("r"), column = bytes("q");
    err = CheckAndPutOrDeleteRPC(
        client, table, key, true, family, column, bytes("other"), put, true, null);
    if (err != 0 || put.status != 0) return "a condition that doesn't hold: " + err;
    err = CheckAndPutOrDeleteRPC(
        client, table, key, true, family, column, bytes("abcd"), put, true, null);
    if (err != 0 || put.status != 1 || !"new".equals(read("r", 3))) return "checked put: " + err;

    VexaPut[] puts = {put(Rows.PUT, "r", cell("z", "set"))};
    for (int status = 1; status >= 0; status--) {
      err = UpdateAndGetRPC(client, table, key, true, true, Rows.columns(family, "z"), null, puts,
          true, null);
      if (err != 0 || puts[0].status != status) return "update: " + err + " " + puts[0].status;
    }
    return "";
  }

  // Scans rows that this program and C++ have put.
  static String scan(String start, String expected) {
    long scanner = GetScanner(client, table, Rows.scan(start, ""), null);
    if (scanner == 0) return "no scanner";
    String found = "";
    VexaResult[] results = new VexaResult[3];
    do {
      for (int i = 0; i < 3; i++) results[i] = new VexaResult();
      int err = ScanNext(client, table, scanner, 3, results, null);
      if (err != 0) return "next: " + err;
      for (VexaResult row : results) {
        if (row.bufBytes == null) continue;
        found += new String(row.bufBytes, 0, row.keyLength, StandardCharsets.UTF_8) + "="
            + value(row, 2) + ",";
      }
    } while (results[0].bufBytes != null);
    int err = ScannerClose(client, table, scanner);
    if (err == 0) err = ScannerClose(client, table, scanner);
    if (ScanNext(client, table, scanner, 3, results, null) != -INVALID) return "a closed scanner";
    return err == 0 && found.equals(expected) ? "" : "close: " + err + ", found " + found;
  }

  // A scan doesn't skip a row that doesn't fit into the heap.
  static String fullHeap() {
    String large = "v".repeat(1 << 20);
    if (putAll(put(Rows.PUT, "a", cell("q", large)), put(Rows.PUT, "b", cell("q", "v"))) != 0) {
      return "put";
    }
    long scanner = GetScanner(client, table, Rows.scan("", ""), null);
    VexaResult[] results = {new VexaResult()};
    byte[][] ballast = new byte[10_000][];
    try {
      for (int i = 0; i < ballast.length; i++) ballast[i] = new byte[100_000];
      return "the heap is too large";
    } catch (OutOfMemoryError e) {
      int err = ScanNext(client, table, scanner, 1, results, null);
      Arrays.fill(ballast, null);
      if (err != 12) return "first: " + err;
    }
    int err = ScanNext(client, table, scanner, 1, results, null);
    return err == 12 && ScannerClose(client, table, scanner) == 0 ? "" : "then: " + err;
  }

  // The server refuses the next three rows with error 13.
  static String lost() throws Exception {
    VexaPut told = put(Rows.ASYNC, "a", cell("q", "v"));
    VexaPut[] quiet = {put(Rows.PUT, "a", cell("q", "v"))};
    int err = PutOrDeleteRPC(client, table, new VexaPut[] {told}, false, false, false, null);
    if (err != 0 || FlushPuts(client, table) != 0) return "a failure that the callback tells";
    if (!awaitDone(told, 1) || told.status != 13) return "callback: " + told.status;

    for (int expected : new int[] {0, 13, 0}) {
      if (expected == 13) PutOrDeleteRPC(client, table, quiet, false, false, false, null);
      if ((err = FlushPuts(client, table)) != expected) return "flush: " + err;
    }

    PutOrDeleteRPC(client, table, quiet, false, false, false, null);
    if (!"".equals(read("a", 1))) return "the row is there";
    VexaScan scan = Rows.scan("", "");
    if (GetScanner(client, table, scan, null) != 0) return "a scanner right after the loss";
    long scanner = GetScanner(client, table, scan, null);
    if (scanner == 0) return "no scanner at the second time";
    if ((err = putAll(quiet)) != 5) return "the next put: " + err;
    return ScannerClose(client, table, scanner) == 0 ? "" : "it is told twice";
  }

  // The server refuses the next row, which is another user's. Flushes don't say for whom they are
  // made.
  static String lostByAnother(boolean flushFirst) {
    VexaUserInfo ann = new VexaUserInfo();
    VexaPut[] quiet = {put(Rows.PUT, "a", cell("q", "v"))};
    int err = PutOrDeleteRPC(client, table, quiet, false, false, false, ann);
    if (err != 0 || !"".equals(read("a", 1))) return "the row is there";
    err = putAll(put(Rows.PUT, "b", cell("q", "v")));
    if (err != 0) return "a user's loss is told to others: " + err;
    if (flushFirst && (err = FlushPuts(client, table)) != 13) return "flush: " + err;
    for (int expected : new int[] {flushFirst ? 0 : 5, 0}) {
      err = GetRPC(client, table, new VexaGet[] {get("b")}, true, false, ann);
      if (err != expected) return "the user's get: " + err;
    }
    err = FlushPuts(client, table);
    return err == 0 ? "" : "it is told twice: " + err;
  }

  // The server refuses a row of each of two users. A scanner can be closed at the second try.
  static String lostByTwo() {
    long scanner = GetScanner(client, table, Rows.scan("", ""), null);
    VexaPut[] quiet = {put(Rows.PUT, "a", cell("q", "v"))};
    for (VexaUserInfo user : new VexaUserInfo[] {null, new VexaUserInfo()}) {
      if (PutOrDeleteRPC(client, table, quiet, false, false, false, user) != 0) return "put";
    }
    read("a", 1);
    return ScannerClose(client, table, scanner) + " " + ScannerClose(client, table, scanner)
        + ", flush " + FlushPuts(client, table) + " " + FlushPuts(client, table);
  }

  // Makes one call whose request the cluster answers with an error. Returns the program's result.
  static String told(String call) throws Exception {
    return Integer.toString(result(call));
  }

  private static int result(String call) throws Exception {
    byte[] key = bytes("k");
    VexaPut put = put(Rows.PUT, "k", cell("q", "v"));
    switch (call) {
      case "get":
      case "multi-get":
        boolean multi = call.equals("multi-get");
        return GetRPC(client, table, new VexaGet[] {get("k")}, true, multi, null);
      case "scan":
        long scanner = GetScanner(client, table, Rows.scan("", ""), null);
        int err = ScanNext(client, table, scanner, 1, new VexaResult[] {new VexaResult()}, null);
        ScannerClose(client, table, scanner);
        return err;
      case "put":
        return putAll(put);
      case "callback":
        VexaPut later = put(Rows.ASYNC, "k", cell("q", "v"));
        PutOrDeleteRPC(client, table, new VexaPut[] {later}, true, true, false, null);
        return awaitDone(later, 1) ? later.status : 0;
      case "append":
        return AppendRPC(client, table, put, true, true, null);
      case "append of a deletion":
        return AppendRPC(client, table, put(Rows.DELETE_ROW, "k"), true, true, null);
      case "increment":
        VexaIncrement increment = new VexaIncrement();
        increment.key = key;
        increment.rowConstraint = Rows.columns(family, "x");
        increment.deltas = new long[] {1};
        return IncrementRPC(client, table, increment, true, null);
      case "check":
      case "check of a buffered put":
        if (!call.equals("check")) put = put(Rows.BUFFERED, "k", cell("q", "v"));
        return CheckAndPutOrDeleteRPC(
            client, table, key, true, family, bytes("q"), null, put, true, null);
      default:
        return UpdateAndGetRPC(client, table, key, true, true, Rows.columns(family, "z"), null,
            new VexaPut[] {put}, true, null);
    }
  }

  static String schema(String name) {
    ErrorValue error = new ErrorValue();
    int id = GetColumnFamilyId(client, table, name, error);
    if (id != family || error.error != -1) return "id: " + id;
    if (!name.equals(GetColumnFamilyName(client, table, id, error))) return "name";
    if (GetColumnFamilyId(client, table, "absent", error) != 0 || error.error != 2) return "absent";
    error.error = 0;
    if (GetColumnFamilyName(client, table, 999, error) != null || error.error != 2) return "999";
    byte[] schema = GetSchema(client, table, 0);
    if (schema == null || schema.length == 0) return "no schema";
    if (GetSchema(client, table, Long.MAX_VALUE) != null) return "a schema that is known";
    return HasSecondaryIndex(client, table) ? "an index" : "";
  }

  // ---- Calls that are refused before anything is sent

  private static class Refusals {
    final List<String> wrong = new ArrayList<>();

    void expect(String what, int expected, int result) {
      if (result != expected) wrong.add(what + ": " + result);
    }
  }

  static final List<Consumer<VexaPut>> BROKEN_PUTS = List.of(p -> p.type = 29, p -> p.type = 3,
      p -> p.key = null, p -> p.keyvals = null, p -> p.keyvals[1] = null,
      p -> p.families = new int[0], p -> p.cellsPerFamily = null, p -> p.cellsPerFamily[0] = 3,
      p -> p.keyvals[0].serializedKeyValue = null, p -> p.keyvals[0].columnOff = 1000,
      p -> p.keyvals[0].valueLen = -1, p -> p.keyvals[1].valueLen = Integer.MAX_VALUE,
      p -> p.numFamilies = -1);

  static final List<Consumer<VexaGet>> BROKEN_GETS = List.of(g -> g.key = null,
      g -> g.rowConstraint = null, g -> g.result = null, g -> g.filter = bytes("no filter"),
      g -> g.rowConstraint.families = new int[0], g -> g.rowConstraint.columns = new byte[1][],
      g -> g.rowConstraint.columnsPerFamily[0] = 2);

  static String refused() {
    Refusals r = new Refusals();
    VexaPut good = put(Rows.PUT, "k", cell("q", "v"));
    VexaPut[] puts = {good};
    for (long other : new long[] {0, file}) {
      r.expect("get", -INVALID, GetRPC(client, other, new VexaGet[] {get("k")}, true, false, null));
      r.expect("put", INVALID, PutOrDeleteRPC(client, other, puts, true, true, false, null));
      r.expect("append", -INVALID, AppendRPC(client, other, good, true, true, null));
      r.expect("scan", 0, (int) GetScanner(client, other, Rows.scan("", ""), null));
      r.expect("next", -INVALID, ScanNext(client, other, 1, 1, new VexaResult[1], null));
      r.expect("close", -INVALID, ScannerClose(client, other, 1));
      r.expect("arena", -INVALID, FreeArena(client, other, 1));
      r.expect("loader", 0, (int) GetBulkLoader(client, other, null, null));
      r.expect("load", INVALID, BulkLoaderAppend(client, other, 1, puts, null));
      r.expect("load end", -INVALID, BulkLoaderClose(client, other, 1));
      r.expect("flush", INVALID, FlushPuts(client, other));
      r.expect("tracker", 1,
          CreateJNISyncStateTracker(client, other, new IndexSyncStateTracker(), new byte[0][],
              new byte[0][], 0));
    }
    for (int i = 0; i < BROKEN_PUTS.size(); i++) {
      VexaPut put = put(Rows.PUT, "k", cell("p", "v"), cell("q", "v"));
      BROKEN_PUTS.get(i).accept(put);
      r.expect("put " + i, INVALID, putAll(good, put));
    }
    VexaPut large = put(Rows.PUT, "k", cell("q", "v"));
    large.rowTotalBytes = Integer.MAX_VALUE - 7;
    r.expect("large", 7, putAll(large));
    r.expect("null put", INVALID, putAll(good, null));
    r.expect("no puts", 0, putAll());
    r.expect("late column", -1, putAll(put(20, "k", cell("q", ""), cell("-", ""))));
    for (int i = 0; i < BROKEN_GETS.size(); i++) {
      VexaGet get = get("k");
      get.rowConstraint = Rows.columns(family, "q");
      BROKEN_GETS.get(i).accept(get);
      r.expect("get " + i, -INVALID,
          GetRPC(client, table, new VexaGet[] {get}, false, false, null));
    }
    r.expect("no gets", -INVALID, GetRPC(client, table, new VexaGet[0], false, false, null));

    r.expect("null append", -INVALID, AppendRPC(client, table, null, true, true, null));
    VexaIncrement increment = new VexaIncrement();
    r.expect("increment", -INVALID, IncrementRPC(client, table, increment, true, null));
    increment.key = bytes("k");
    increment.rowConstraint = Rows.columns(family, "x", "y");
    increment.deltas = new long[1];
    r.expect("one delta", -INVALID, IncrementRPC(client, table, increment, true, null));
    byte[] key = bytes("k");
    r.expect("null key", -INVALID,
        CheckAndPutOrDeleteRPC(client, table, null, false, 0, null, null, good, true, null));
    r.expect("null put", -INVALID,
        CheckAndPutOrDeleteRPC(client, table, key, false, 0, null, null, null, true, null));
    VexaRowConstraint columns = Rows.columns(family, "q");
    r.expect("filter", -INVALID,
        UpdateAndGetRPC(client, table, key, true, true, columns, key, puts, true, null));
    r.expect("null columns", -INVALID,
        UpdateAndGetRPC(client, table, key, true, true, null, null, puts, true, null));
    r.expect("no update", -INVALID,
        UpdateAndGetRPC(client, table, key, true, true, columns, null, new VexaPut[0], true, null));
    r.expect("null update", INVALID,
        UpdateAndGetRPC(client, table, key, true, true, columns, null, new VexaPut[1], true, null));
    // A request has a single row and contains its key only once.
    VexaPut other = put(Rows.PUT, "other", cell("q", "v"));
    r.expect("put of another row", -INVALID,
        CheckAndPutOrDeleteRPC(client, table, key, false, 0, null, null, other, true, null));
    r.expect("update of another row", -INVALID,
        UpdateAndGetRPC(client, table, key, true, true, columns, null, new VexaPut[] {good, other},
            true, null));
    r.expect("mutation of two rows", INVALID,
        PutOrDeleteRPC(client, table, new VexaPut[] {good, other}, true, true, true, null));
    r.expect("document", UNSUPPORTED,
        UpdateRecordRPC(client, table, null, null, null, null, true, null, null));

    r.expect("null scan", 0, (int) GetScanner(client, table, null, null));
    VexaScan scan = Rows.scan("", "");
    scan.filter = bytes("no filter");
    r.expect("filter of a scan", 0, (int) GetScanner(client, table, scan, null));
    r.expect("no scanner", -INVALID, ScanNext(client, table, 0, 1, new VexaResult[1], null));
    r.expect("no loader", INVALID, BulkLoaderAppend(client, table, 0, puts, null));
    r.expect("ranges", 1,
        CreateJNISyncStateTracker(
            client, table, new IndexSyncStateTracker(), new byte[3][0], new byte[2][0], 0));
    r.expect("null range", INVALID,
        CreateJNISyncStateTracker(
            client, table, new IndexSyncStateTracker(), new byte[1][], new byte[1][0], 0));
    return String.join(", ", r.wrong);
  }

  // ---- Documents

  static ByteBuffer direct(String text) {
    ByteBuffer buffer = ByteBuffer.allocateDirect(bytes(text).length);
    buffer.put(bytes(text)).flip();
    return buffer;
  }

  // `record` belongs to one family.
  static String documents(byte[] record) {
    Refusals r = new Refusals();
    VexaUpdateAndGet outcome = new VexaUpdateAndGet();
    int[] families = {family};
    ByteBuffer heap = ByteBuffer.allocate(record.length + 5);
    heap.position(3);
    heap.put(record).flip().position(3);
    ByteBuffer inPlace = ByteBuffer.allocateDirect(record.length).put(record);
    // The buffers of a call may be of different kinds.
    ByteBuffer[] keys = {direct("d1"), ByteBuffer.wrap(bytes("d2"))};
    ByteBuffer[] records = {heap, inPlace};
    for (int i = 0; i < 2; i++) {
      outcome.status = -1;
      r.expect("replace", 0,
          CheckAndReplaceOrDeleteRPC(client, table, keys[i], new Object[] {records[i]}, families,
              null, null, true, false, outcome, null));
      r.expect("outcome", 0, outcome.status + (outcome.conditionSuccess ? 0 : 1));
      r.expect("successes", 1, outcome.numSuccess);
    }
    VexaPut put = put(Rows.PUT, "d3");
    put.numCells = put.numFamilies = 1;
    put.families = families;
    put.encBuffers = new ByteBuffer[] {heap};
    put.encPositions = new int[] {3};
    put.encLimits = new int[] {3 + record.length};
    r.expect("put", 0, putAll(put));
    put.encLimits[0] = 2;
    r.expect("limit", INVALID, putAll(put));
    put.encBuffers[0] = inPlace;
    put.encLimits[0] = record.length + 1;
    r.expect("direct limit", INVALID, putAll(put));
    put.encBuffers = new ByteBuffer[0];
    r.expect("no buffer", INVALID, putAll(put));

    Object[] two = {heap, heap};
    r.expect("two records", -INVALID,
        UpdateRecordRPC(client, table, keys[0], two, families, null, true, outcome, null));
    Object[] empty = {ByteBuffer.allocate(0)};
    r.expect("empty record", -INVALID,
        UpdateRecordRPC(client, table, keys[0], empty, families, null, true, outcome, null));
    r.expect("null outcome", -INVALID,
        UpdateRecordRPC(client, table, keys[0], new Object[1], families, null, true, null, null));
    r.expect("no records", -INVALID,
        CheckAndReplaceOrDeleteRPC(
            client, table, keys[0], null, families, null, null, true, false, outcome, null));
    r.expect("empty key", -INVALID,
        CheckAndMutateRPC(client, table, ByteBuffer.allocate(0), new Object[1], families, null,
            null, true, outcome, null));
    r.expect("binary", UNSUPPORTED,
        CheckAndPutOrDeleteRPC(client, table, null, false, 0, null, null, null, true, null));
    r.expect("increment", UNSUPPORTED,
        IncrementRPC(client, table, new VexaIncrement(), true, null));
    return String.join(", ", r.wrong);
  }

  // ---- Loads

  static long loader;

  // `record`: an encoded row of one family.
  static String load(byte[] record) {
    Refusals r = new Refusals();
    loader = GetBulkLoader(client, table, bytes("uuid"), null);
    if (loader == 0) return "no loader";
    // Larger than the size that the Java client tells.
    VexaPut large = put(Rows.PUT, "b", cell("q", "v".repeat(100_000)));
    large.rowTotalBytes = 1;
    r.expect("rows", 0,
        BulkLoaderAppend(client, table, loader,
            new VexaPut[] {put(Rows.PUT, "a", cell("q", "va")), large}, null));
    r.expect("no rows", INVALID, BulkLoaderAppend(client, table, loader, new VexaPut[0], null));
    VexaPut wide = put(Rows.PUT, "c");
    wide.numCells = wide.numFamilies = 65;
    wide.families = new int[65];
    wide.cellsPerFamily = new int[65];
    wide.keyvals = new VexaKeyValue[65];
    Arrays.fill(wide.cellsPerFamily, 1);
    Arrays.fill(wide.keyvals, put(Rows.PUT, "c", cell("q", "v")).keyvals[0]);
    r.expect("65 families", INVALID,
        BulkLoaderAppend(client, table, loader, new VexaPut[] {wide}, null));
    wide.rowTotalBytes = 1L << 32;
    r.expect("large row", 7, BulkLoaderAppend(client, table, loader, new VexaPut[] {wide}, null));

    EncodedPut put = new EncodedPut();
    put.nFamilies = 1;
    put.familyIdList = new int[] {family};
    ToIntFunction<String> append = key -> {
      put.key = bytes(key);
      return BulkLoaderAppendEncoded(client, table, loader, new EncodedPut[] {put});
    };
    put.recordList = new ByteBuffer[] {ByteBuffer.wrap(record)};
    r.expect("heap", 0, append.applyAsInt("d"));
    put.recordList[0] = ByteBuffer.allocateDirect(record.length).put(record);
    r.expect("direct", 0, append.applyAsInt("e"));
    put.recordList[0] = ByteBuffer.allocate(0);
    r.expect("empty", -INVALID, append.applyAsInt("f"));
    put.recordList = new ByteBuffer[0];
    r.expect("short", INVALID, append.applyAsInt("f"));
    r.expect("none", 0, BulkLoaderAppendEncoded(client, table, loader, new EncodedPut[0]));
    return String.join(", ", r.wrong);
  }

  // The table has been closed since.
  static String endLoad() {
    Refusals r = new Refusals();
    VexaPut[] late = {put(Rows.PUT, "z", cell("q", "v"))};
    r.expect("late row", INVALID, BulkLoaderAppend(client, table, loader, late, null));
    r.expect("close", 0, BulkLoaderClose(client, table, loader));
    r.expect("second close", -INVALID, BulkLoaderClose(client, table, loader));
    return String.join(", ", r.wrong);
  }

  static String indexes() throws Exception {
    IndexSyncStateTracker tracker = new IndexSyncStateTracker();
    int err = CreateJNISyncStateTracker(
        client, table, tracker, new byte[][] {bytes("a")}, new byte[][] {{}}, Long.MAX_VALUE);
    for (int i = 0; err == 0 && !tracker.haveIndexesSynced && i < 1000; i++) {
      Thread.sleep(10);
      err = CheckIndexSyncState(tracker, tracker.jniPtr);
    }
    if (err != 0 || !tracker.haveIndexesSynced) return "indexes: " + err;
    if (tracker.estimatedWaitMs != Long.MAX_VALUE) return "wait " + tracker.estimatedWaitMs;
    for (int i = 0; i < 2; i++) err += ReleaseJNISyncStateTracker(tracker.jniPtr);
    return err == 0 && CheckIndexSyncState(tracker, tracker.jniPtr) == INVALID ? "" : "release";
  }
}
