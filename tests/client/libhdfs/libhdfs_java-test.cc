// The functions of the C file API that programs with a Java virtual machine use, before and after
// the machine starts.
#include <gtest/gtest.h>

#include <cerrno>
#include <cstdlib>
#include <string>

#include "fs/client/fileclient/cc/libhdfs/hdfs.h"
#include "tests/support/cluster.h"
#include "tests/support/jvm.h"
#include "tests/support/storedfile.h"

namespace vexa::fs {
namespace {

// Reads the whole file in pieces, which are never larger than asked for.
std::string ReadAll(hdfsFile file, hadoopRzOptions* options, int32_t piece) {
  std::string content;
  for (int32_t length = -1; length != 0;) {
    hadoopRzBuffer* const buffer = hadoopReadZero(file, options, piece);
    if (!buffer) return strerror(errno);
    length = hadoopRzBufferLength(buffer);
    EXPECT_LE(length, piece);
    EXPECT_EQ(hadoopRzBufferGet(buffer) == nullptr, length == 0);
    if (length) content.append(static_cast<const char*>(hadoopRzBufferGet(buffer)), length);
    hadoopRzBufferFree(file, buffer);
  }
  return content;
}

TEST(LibhdfsJavaTest, WithoutAndWithMachine) {
  test::LocalCluster cluster;
  setenv("VEXA_HOME", cluster.home().c_str(), 1);
  const hdfsFS fs = hdfsConnect("default", 0);
  const std::string content = test::SomeBytes(300'001);
  const auto size = static_cast<tSize>(content.size());
  hdfsFile file = hdfsOpenFile(fs, "/zero", O_WRONLY, 0, 0, 65536);
  ASSERT_NE(file, nullptr);
  ASSERT_EQ(hdfsWrite(fs, file, content.data(), size), size);
  EXPECT_EQ(hadoopReadZero(file, nullptr, 1), nullptr);
  EXPECT_EQ(errno, EINVAL);
  EXPECT_EQ(hdfsFileIsOpenForRead(file), 0);
  EXPECT_EQ(hdfsFileIsOpenForWrite(file), 1);
  ASSERT_EQ(hdfsCloseFile(fs, file), 0);

  file = hdfsOpenFile(fs, "/zero", O_RDONLY, 0, 0, 0);
  EXPECT_EQ(hdfsFileIsOpenForRead(file), 1);
  EXPECT_EQ(hdfsFileUsesDirectRead(file), 0);
  for (const int32_t piece : {10'000, 65'536, INT32_MAX}) {
    ASSERT_EQ(hdfsSeek(fs, file, 0), 0);
    EXPECT_TRUE(ReadAll(file, nullptr, piece) == content) << piece;
  }
  std::string direct(content.size(), '\0');
  ASSERT_EQ(hdfsSeek(fs, file, 1), 0);
  EXPECT_EQ(readDirect(fs, file, direct.data(), size), size - 1);
  EXPECT_TRUE(direct.substr(0, content.size() - 1) == content.substr(1));
  EXPECT_EQ(readDirect(fs, nullptr, direct.data(), size), -1);
  EXPECT_EQ(errno, EBADF);

  int32_t number = 7;
  char* text = nullptr;
  EXPECT_EQ(hdfsConfGetInt("number", &number), 255);
  EXPECT_EQ(number, 7);
  EXPECT_EQ(hdfsConfGetStr("name", &text), 255);
  EXPECT_EQ(hadoopRzOptionsAlloc(), nullptr);
  EXPECT_EQ(errno, 255);
  EXPECT_EQ(hdfsDisableDomainSocketSecurity(), -1);

  JNIEnv* const env = test::TestJvm();
  EXPECT_EQ(hdfsConfGetInt("number", &number), 0);
  EXPECT_EQ(number, 42);
  EXPECT_EQ(hdfsConfGetInt("missing", &number), 0);
  EXPECT_EQ(number, 42);
  EXPECT_EQ(hdfsConfGetInt("name", &number), EINVAL);
  EXPECT_EQ(number, 42);
  EXPECT_EQ(hdfsConfGetStr("name", &text), 0);
  EXPECT_STREQ(text, "värde");
  hdfsConfStrFree(text);
  EXPECT_EQ(hdfsConfGetStr("missing", &text), 0);
  EXPECT_EQ(text, nullptr);
  EXPECT_EQ(hdfsDisableDomainSocketSecurity(), -1);
  EXPECT_EQ(errno, ENOTSUP);

  hadoopRzOptions* const options = hadoopRzOptionsAlloc();
  ASSERT_NE(options, nullptr);
  EXPECT_EQ(hadoopRzOptionsSetSkipChecksum(options, 1), 0);
  EXPECT_EQ(hadoopRzOptionsSetByteBufferPool(options, "java/lang/Object"), 0);
  EXPECT_EQ(hadoopRzOptionsSetByteBufferPool(options, "no/such/Pool"), -1);
  EXPECT_EQ(errno, EINVAL);
  ASSERT_EQ(hdfsSeek(fs, file, 0), 0);
  EXPECT_TRUE(ReadAll(file, options, 100'000) == content);
  EXPECT_EQ(hadoopRzOptionsSetByteBufferPool(options, nullptr), 0);
  hadoopRzOptionsFree(options);
  EXPECT_FALSE(env->ExceptionCheck());

  EXPECT_EQ(hdfsCloseFile(fs, file), 0);
  EXPECT_EQ(hdfsDisconnect(fs), 0);
}

}  // namespace
}  // namespace vexa::fs
