// The functions of the Java virtual machine that the library brings for programs without one.
#include <dlfcn.h>
#include <gtest/gtest.h>

#include <filesystem>

#include "tests/support/jvm.h"

// Loads the client library by hand and calls its two JNI functions, at first with no Java virtual
// machine in the process and then with a real one.
TEST(StubJniTest, AnswersOnlyWithoutJvm) {
  const auto folder = std::filesystem::read_symlink("/proc/self/exe").parent_path();
  void* library = dlopen((folder.parent_path() / "fs/libVexaClient.so").c_str(), RTLD_LAZY);
  ASSERT_TRUE(library) << dlerror();
  const auto getVms =
      reinterpret_cast<decltype(&JNI_GetCreatedJavaVMs)>(dlsym(library, "JNI_GetCreatedJavaVMs"));
  const auto createVm =
      reinterpret_cast<decltype(&JNI_CreateJavaVM)>(dlsym(library, "JNI_CreateJavaVM"));
  ASSERT_TRUE(getVms && createVm);
  JavaVM* found = nullptr;
  jsize count = -1;
  EXPECT_EQ(getVms(&found, 1, &count), JNI_ERR);
  EXPECT_EQ(createVm(&found, nullptr, nullptr), JNI_ERR);
  EXPECT_EQ(count, -1);

  // Must come after the checks above, for from here on a JVM exists, and the same function pointer
  // has to report it.
  JavaVM* real = nullptr;
  vexa::test::TestJvm()->GetJavaVM(&real);
  EXPECT_EQ(getVms(&found, 1, &count), JNI_OK);
  EXPECT_EQ(count, 1);
  EXPECT_EQ(found, real);
}
