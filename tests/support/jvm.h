// A Java virtual machine for tests of the natives, with the classes of tests/java.
#pragma once

#include <jni.h>

namespace vexa::test {

// That of the calling thread; starts the machine at first. Ends the process when that fails. The
// machine checks the calls that natives make, and ends the process at a wrong one; benchmarks start
// one that doesn't.
JNIEnv* TestJvm(bool checked = true);

}  // namespace vexa::test
