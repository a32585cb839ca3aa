// Rows that a Java program puts, compared with the same rows of a C program.
#include <jni.h>

#include <cstdio>
#include <deque>
#include <string>
#include <vector>

#include "bench/program.h"
#include "bench/ratio.h"
#include "bench/tablerows.h"
#include "fs/client/fileclient/cc/api_support/connect.h"
#include "fs/client/fileclient/cc/java/jni_common.h"
#include "tests/support/jvm.h"
#include "tests/support/tablenatives.h"

namespace vexa::fs {
namespace {

// Times rounds in which a Java class and plain C objects each put the same 8192 rows of ten cells
// into one table. Run makes the keys, the table and the C puts once. JavaRows has the class Speed
// build its rows beforehand, so a round only sends rows that exist already. Both sides get the
// numeric id of the table's first family and write to the same table.
constexpr int kRows = 8192;

class JavaRows {
 public:
  JavaRows(const InodeRef& table, int family)
      : client_(static_cast<jlong>(NumberOfClient(table->client()))), table_(HandOut(table)) {
    test::RegisterTableNatives(env_);
    speed_ = env_->FindClass("com/vexa/fs/jni/Speed");
    env_->CallStaticVoidMethod(speed_, env_->GetStaticMethodID(speed_, "makeRows", "(II)V"),
                               jint{family}, jint{kRows});
    put_ = env_->GetStaticMethodID(speed_, "putRows", "(JJ)V");
  }
  void Put() {
    env_->CallStaticVoidMethod(speed_, put_, client_, table_);
    // A JNI call only leaves a Java exception pending, so without this check a failed round would
    // be timed like a good one.
    if (env_->ExceptionCheck()) env_->FatalError("putRows");
  }

 private:
  JNIEnv* const env_ = test::TestJvm(false);
  const jlong client_, table_;
  jclass speed_;
  jmethodID put_;
};

void Run() {
  bench::OwnCluster cluster;
  VexClient* const client = cluster.client;
  const std::vector<std::string> keys = bench::MakeKeys(kRows);
  const InodeRef table = bench::MakeTable(*client, keys, 100);
  const int family = static_cast<int>(Table::Of(*table).schema().Get()->families.at(0).id);

  std::vector<std::string> columns;
  for (int i = 0; i < 10; ++i) columns.push_back("column" + std::to_string(i));
  // A deque doesn't move its elements when it grows at the end, so the puts stay where they were
  // built.
  std::deque<VexaCPut> own;
  for (const std::string& key : keys) {
    VexaCPut& put = own.emplace_back(key, TYPE_PUT_ROW);
    for (const std::string& column : columns) {
      put.addCell("f", column, "val", kRowColDefaultVersion, false);
    }
    // The cells were added under the family's name. All of them share family "f", so the put has
    // one family entry, and its id is filled in here.
    put.rc.columnFamilies[0].id = family;
  }

  JavaRows java(table, family);
  bench::Compare(
      "Java's rows of ten cells (0.3)", "C objects", kRows, [&] { java.Put(); },
      [&] {
        // The list of pointers is built anew in each round and counts towards the C side's time;
        // the puts themselves are reused.
        std::vector<ApiCommonPut*> puts;
        for (VexaCPut& put : own) puts.push_back(&put);
        if (apiCommonPutOrDelete(&puts, table.get(), {.shouldFlush = true, .shouldBlock = true})) {
          printf("the rows weren't put\n");
        }
      },
      "million rows/s");
}

}  // namespace
}  // namespace vexa::fs

int main() { vexa::fs::bench::RunAndExit(vexa::fs::Run); }
