package com.vexa.security;

// Stands in for the platform's class.
public class JNISecurity {
  public static class MutableErr {
    int value;

    void SetValue(int v) {
      value = v;
    }
  }
}
