// A Java virtual machine for tests of the natives, with the classes of tests/java.
#pragma once

#include <jni.h>

namespace vexa::test {

// The environment of the calling thread. The first call starts the machine; if that fails, the
// process ends. The machine checks the calls that natives make, and ends the process after a wrong
// one; benchmarks start it without these checks.
JNIEnv* TestJvm(bool checked = true);

}  // namespace vexa::test
