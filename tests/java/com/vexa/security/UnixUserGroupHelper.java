package com.vexa.security;

// Stands in for the platform's class.
public class UnixUserGroupHelper {
  static native String getLoggedinUsername();

  static native int getUserId(String user);

  static native void setUID(String user);

  static native int[] getGroups(String user);

  static native String getUsername(int uid);

  static native int getGroupId(String group);

  static native String getGroupname(int gid);

  static native String[] getGroupInfo(String group);
}
