// Documents through the families of a table as its server tells them.
#include <gtest/gtest.h>

#include <cerrno>

#include "fs/client/fileclient/cc/tables/dbclient/families.h"
#include "fs/client/fileclient/cc/tables/dbclient/table.h"
#include "fs/client/fileclient/cc/tables/jsoncodec.h"
#include "fs/client/fileclient/cc/tables/jsonrecord.h"
#include "fs/common/arena.h"
#include "fs/proto/dbserver.pb.h"
#include "tests/support/tabletest.h"

namespace vexa::test {
namespace {

using JsonTablesTest = TableTest;

TEST_F(JsonTablesTest, RowsPassThroughTheFamiliesOfTheSchema) {
  fs::TableAttr attr;
  attr.set_json(true);
  const fs::InodeRef table = Create({}, &attr);
  fs::SchemaCache& cache = fs::Table::Of(*table).schema();
  ASSERT_EQ(cache.UseCachedOrGetSchema(true), 0);
  const fs::SchemaRef old = cache.Get();
  fs::ColumnFamilyAttr family;
  family.set_jsonfamilypath("a.b");
  ASSERT_EQ(fs::CreateColumnFamily(*client_, table->primaryFid(), "f", family, nullptr), 0);
  ASSERT_EQ(cache.UseCachedOrGetSchema(true), 0);
  const fs::SchemaRef schema = cache.Get();
  ASSERT_EQ(schema->sortedCFIds.size(), old->sortedCFIds.size() + 1);

  fs::Arena arena(fs::ArenaDbg::TagMisc);
  fs::JsonRecord rec("key", &arena, fs::Document::Alloc(&arena, true, false));
  rec.set("a.b.c", int64_t{1});
  rec.set("d", int64_t{2});
  std::vector<fs::SerFamInfo> families = fs::JsonCoDec::FamiliesOf(*schema);
  std::vector<fs::PerCFRowCol> buffers;
  ASSERT_EQ(fs::JsonCoDec::encode(&arena, &families, rec, &buffers), 0);
  ASSERT_EQ(buffers.size(), 2u);

  cache.Forget();
  fs::JsonRecord joined("key", &arena);
  ASSERT_EQ(fs::JsonCoDec::decode(&arena, table.get(), buffers, &joined), 0);
  int64_t value = 0;
  EXPECT_EQ(joined.getLong("a.b.c", &value), 0);
  EXPECT_EQ(value, 1);

  buffers[1].cfid = 12345;
  fs::JsonRecord none("key", &arena);
  EXPECT_EQ(fs::JsonCoDec::decode(&arena, table.get(), buffers, &none), EINVAL);
}

}  // namespace
}  // namespace vexa::test
