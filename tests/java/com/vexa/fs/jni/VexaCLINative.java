package com.vexa.fs.jni;

// Stands in for the platform's class.
public class VexaCLINative {
  static native boolean validateRolePresence(String role);

  static boolean loadAndValidate(String library, String role) {
    System.load(library);
    return validateRolePresence(role);
  }
}
