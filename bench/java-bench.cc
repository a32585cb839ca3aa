// The natives of Java's file client, compared with the same work in C++. Each has a client of its
// own.
#include <fcntl.h>
#include <jni.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <string>
#include <vector>

#include "bench/program.h"
#include "bench/ratio.h"
#include "fs/client/fileclient/cc/api_support/connect.h"
#include "fs/client/fileclient/cc/api_support/path_attr.h"
#include "fs/client/fileclient/cc/data/settled_read.h"
#include "fs/client/fileclient/cc/libhdfs/hdfs.h"
#include "fs/client/fileclient/cc/names/open.h"
#include "tests/support/cluster.h"
#include "tests/support/javaprogram.h"
#include "tests/support/jvm.h"
#include "tests/support/manyfiles.h"

namespace vexa::fs {
namespace {

// Runs each file operation once from Java's natives and once from C++ and compares the times.
// CallJava is the way into the JVM, and Speed uses it to call the Java side with a path and an
// amount. Run starts the cluster, loads the native library and opens the clients, in that order,
// before it measures. Later steps lean on earlier ones: the files to open are made first, and
// reading needs the file that the write comparison leaves.
constexpr uint64_t kFile = uint64_t{1} << 30;
constexpr int kFiles = 10'000;
constexpr int kEntries = 100'000;

// Ends the process without destructors, so neither the JVM nor the cluster object is torn down in
// an orderly way; stdout is flushed by hand because _exit doesn't do it.
void Check(bool good, const char* what) {
  if (good) return;
  perror(what);
  fflush(stdout);
  _exit(1);
}

void CallJava(const char* className, const char* method, const char* signature, ...) {
  JNIEnv* const env = test::TestJvm();
  // Local references made from here on are freed by PopLocalFrame, so many calls from one native
  // thread don't pile them up.
  env->PushLocalFrame(16);
  const jclass type = env->FindClass(className);
  va_list args;
  va_start(args, signature);
  env->CallStaticVoidMethodV(type, env->GetStaticMethodID(type, method, signature), args);
  va_end(args);
  // A Java exception doesn't unwind C++ code but stays pending, so it has to be looked for before
  // the next JNI call.
  if (env->ExceptionCheck()) {
    env->ExceptionDescribe();
    Check(false, method);
  }
  env->PopLocalFrame(nullptr);
}

// `size` means bytes for "read" and "write", and a number of files for "openAndClose" and "list".
void Speed(const char* method, const char* path, uint64_t size) {
  CallJava("com/vexa/fs/jni/Speed", method, "(Ljava/lang/String;J)V",
           test::TestJvm()->NewStringUTF(path), static_cast<jlong>(size));
}

// 64 pages a request, like Java.
void Read(VexClient* client, const char* path) {
  constexpr uint32_t kRequest = 64 * kPageSize;
  static std::vector<char> memory(kRequest);
  iovec iov[64];
  // Cuts the memory into 64 pages that follow one another: iov[2] starts at byte 2 * kPageSize.
  for (size_t i = 0; i < 64; ++i) iov[i] = {&memory[i * kPageSize], kPageSize};
  int err = 0;
  const InodeRef file = Open(*client, path, nullptr, true, nullptr, &err);
  Check(file.get(), "open");
  for (uint64_t at = 0; at < kFile; at += kRequest) {
    SettledRead read;
    read.read.args = {
        .inode = file.get(), .startOff = at, .length = kRequest, .iov = iov, .numIov = 64};
    // A short read counts as a failure, so the file must hold at least the 1 GiB of kFile.
    Check(read.Wait(*client) == kRequest, "read");
  }
}

void Write(hdfsFS fs, const char* path) {
  // 1 GiB in pieces of 128 KiB makes 8,192 calls of hdfsWrite.
  constexpr tSize kPiece = 128 << 10;
  static const std::string data(kPiece, 'x');
  hdfsFile file = hdfsOpenFile(fs, path, O_WRONLY, 0, 0, 0);
  Check(file, "create");
  for (uint64_t at = 0; at < kFile; at += kPiece) {
    Check(hdfsWrite(fs, file, data.data(), kPiece) == kPiece, "write");
  }
  Check(hdfsCloseFile(fs, file) == 0, "close");
}

void OpenAndClose(hdfsFS fs, const std::string& dir) {
  for (int i = 0; i < kFiles; ++i) {
    // The number is put right behind `dir`, which therefore has to end with a slash: "/many/"
    // gives /many/7.
    hdfsFile file = hdfsOpenFile(fs, (dir + std::to_string(i)).c_str(), O_RDONLY, 0, 0, 0);
    Check(file && hdfsCloseFile(fs, file) == 0, "file");
  }
}

void List(hdfsFS fs, const char* dir) {
  int count = 0;
  hdfsFileInfo* const files = hdfsListDirectory(fs, dir, &count);
  // A listing that lacks entries would look fast, so the number has to be exact.
  Check(count == kEntries, "list");
  hdfsFreeFileInfo(files, count);
}

void Run() {
  test::LocalCluster cluster;
  // Set before the clients are made, as they are to find this cluster's settings there.
  setenv("VEXA_HOME", cluster.home().c_str(), 1);
  JNIEnv* const env = test::TestJvm(false);
  // The native library has to be loaded before Speed is opened and its methods are called.
  CallJava("com/vexa/fs/jni/FileCalls", "load", "(Ljava/lang/String;I)V",
           env->NewStringUTF(test::LibraryPath().c_str()), jint{cluster.Port("zuve0")});
  CallJava("com/vexa/fs/jni/Speed", "open", "()V");
  hdfsFS fs = hdfsConnect("default", 0);
  VexClient* const client = connectCluster("local", {}, nullptr);
  Check(fs && client, "connect");

  // Makes the files that both sides open, so creating them isn't part of the measured time.
  for (int i = 0; i < kFiles; ++i) {
    hdfsFile file = hdfsOpenFile(fs, ("/many/" + std::to_string(i)).c_str(), O_WRONLY, 0, 0, 0);
    Check(file && hdfsCloseFile(fs, file) == 0, "file");
  }
  bench::Compare(
      "open and close files (0.8)", "the C API", kFiles,
      [] { Speed("openAndClose", "/many/", kFiles); }, [&] { OpenAndClose(fs, "/many/"); },
      "million files/s");
  // Both sides write the same path, so whichever runs last leaves a full file of 1 GiB for the
  // reads.
  bench::Compare(
      "write by 16 pages (0.85)", "hdfsWrite by 128 KiB", kFile,
      [] { Speed("write", "/file", kFile); }, [&] { Write(fs, "/file"); });
  bench::Compare(
      "read by 64 pages (0.9)", "the same from C++", kFile, [] { Speed("read", "/file", kFile); },
      [&] { Read(client, "/file"); });

  Fid large;
  // The && keeps the order: the directory is created, then its Fid is looked up, and then the
  // 100,000 entries are made under that Fid. The first step that fails ends the run.
  Check(hdfsCreateDirectory(fs, "/large") == 0 &&
            lookupattr(client, "/large", nullptr, &large) == 0 &&
            test::MakeFiles(*client, large, kEntries) == kEntries,
        "large directory");
  bench::Compare(
      "list a large directory (0.5)", "hdfsListDirectory", kEntries,
      [] { Speed("list", "/large", kEntries); }, [&] { List(fs, "/large"); }, "million entries/s");
}

}  // namespace
}  // namespace vexa::fs

int main() { vexa::fs::bench::RunAndExit(vexa::fs::Run); }
