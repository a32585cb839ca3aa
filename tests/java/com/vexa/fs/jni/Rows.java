package com.vexa.fs.jni;

import java.nio.charset.StandardCharsets;

// Rows and reads in the form in which the platform's table client passes them to natives.
class Rows {
  static final int PUT = 0, ASYNC = 1, BUFFERED = 2, DELETE_ROW = 17, DELETE_ASYNC = 18;

  static byte[] bytes(String text) {
    return text.getBytes(StandardCharsets.UTF_8);
  }

  // A cell is a text like "1 column 7 value": family, column, time and value. "-" stands for a
  // column without a name, the time 0 for the latest one, and the value "!" deletes a single
  // version.
  static VexaPut put(int type, String key, String... cells) {
    VexaPut put = new VexaPut();
    put.type = (byte) type;
    put.key = bytes(key);
    put.numCells = cells.length;
    put.keyvals = new VexaKeyValue[cells.length];
    put.families = new int[cells.length];
    put.cellsPerFamily = new int[cells.length];
    put.rowTimeStamp = Long.MAX_VALUE;
    put.rowTotalBytes = key.length();
    String last = "";
    for (int i = 0; i < cells.length; i++) {
      String[] parts = cells[i].split(" ", 4);
      int family = Integer.parseInt(parts[0]);
      if (put.numFamilies == 0 || put.families[put.numFamilies - 1] != family) {
        put.families[put.numFamilies++] = family;
      }
      put.cellsPerFamily[put.numFamilies - 1]++;
      put.keyvals[i] = cell(type, parts);
      put.rowTotalBytes += cells[i].length();
      String column = parts[0] + " " + parts[1];
      put.keyvals[i].firstCell = !column.equals(last);
      if (i > 0) put.keyvals[i - 1].lastCell = !column.equals(last);
      last = column;
    }
    if (cells.length > 0) put.keyvals[cells.length - 1].lastCell = true;
    return put;
  }

  private static VexaKeyValue cell(int type, String[] parts) {
    VexaKeyValue cell = new VexaKeyValue();
    byte[] column = bytes(parts[1].equals("-") ? "" : parts[1]), value = bytes(parts[3]);
    long time = Long.parseLong(parts[2]);
    cell.timestamp = time == 0 ? Long.MAX_VALUE : time;
    cell.deleteColumn = parts[3].equals("!");
    if (type == ASYNC || type == 24 || type == 28) {
      cell.qualifier = column;
      cell.value = value;
      return cell;
    }
    cell.serializedKeyValue = bytes("?" + "?".repeat(column.length + value.length) + "?");
    cell.valueOff = 1;
    cell.valueLen = value.length;
    cell.columnOff = 1 + value.length;
    cell.columnLen = column.length;
    System.arraycopy(value, 0, cell.serializedKeyValue, cell.valueOff, value.length);
    System.arraycopy(column, 0, cell.serializedKeyValue, cell.columnOff, column.length);
    return cell;
  }

  // Requests some families as a whole.
  static VexaRowConstraint families(int... ids) {
    VexaRowConstraint wanted = new VexaRowConstraint();
    wanted.numFamilies = ids.length;
    wanted.families = ids;
    wanted.columnsPerFamily = new int[ids.length];
    wanted.maxVersions = 1;
    wanted.minStamp = -Long.MAX_VALUE;
    wanted.maxStamp = Long.MAX_VALUE;
    return wanted;
  }

  static VexaRowConstraint columns(int family, String... names) {
    VexaRowConstraint wanted = families(family);
    wanted.numColumns = wanted.columnsPerFamily[0] = names.length;
    wanted.columns = new byte[names.length][];
    for (int i = 0; i < names.length; i++) wanted.columns[i] = bytes(names[i]);
    return wanted;
  }

  static VexaGet get(String key) {
    VexaGet get = new VexaGet();
    get.key = bytes(key);
    get.rowConstraint = families();
    get.result = new VexaResult();
    return get;
  }

  static VexaScan scan(String start, String stop) {
    VexaScan scan = new VexaScan();
    scan.startRow = bytes(start);
    scan.stopRow = bytes(stop);
    scan.rowConstraint = families();
    scan.shouldFlush = true;
    return scan;
  }
}
