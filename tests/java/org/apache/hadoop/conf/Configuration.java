package org.apache.hadoop.conf;

// Stands in for the real class.
public class Configuration {
  public String get(String key) {
    return key.equals("name") ? "värde" : key.equals("number") ? "42" : null;
  }

  public int getInt(String key, int otherwise) {
    String value = get(key);
    return value == null ? otherwise : Integer.parseInt(value);
  }
}
