// Rows that are encrypted on their way, as soon as their table wants it.

#include <gtest/gtest.h>

#include <string>

#include "fs/client/fileclient/cc/tables/dbclient/attributes.h"
#include "fs/client/fileclient/cc/tables/dbclient/putrpc.h"
#include "fs/common/xorcrc32.h"
#include "tests/support/tabletest.h"

namespace vexa::fs {
namespace {

using SealedTablesTest = test::SealedTableTest;

TEST_F(SealedTablesTest, ArePutInto) {
  const InodeRef table = Create();
  // Rows without values; their keys take more than a page.
  std::string keys[2] = {std::string(3000, 'a'), std::string(7000, 'b')};
  iovec iov[2];
  PutRequest request;
  PutResponse reply;
  ASSERT_EQ(client_->AddCredentials(request.mutable_creds()), 0);
  for (int i = 0; i < 2; ++i) {
    iov[i] = {keys[i].data(), keys[i].size()};
    CompressedRow& row = *request.add_compressedrows();
    row.set_payloadlength(static_cast<uint32_t>(keys[i].size()));
    row.set_compressedkeylength(row.payloadlength());
    row.set_crc(XorCrc32::Compute(keys[i].data(), keys[i].size(), 0));
  }
  TabletRef tablet;
  ASSERT_EQ(Table::Of(*table).tablets().GetTabletEntry("", &tablet), 0);
  const auto put = [&] { return DBPutRPC(table.get(), tablet->fid_, &request, &reply, 2, iov); };
  cluster_->Log();
  EXPECT_EQ(put(), 0);
  EXPECT_FALSE(request.has_putkey());

  // Another client changes the table: ours learns it from the refusal.
  TableAttr attr;
  attr.set_wiresecurityenabledfrompolicies(true);
  uint64_t vn;
  ASSERT_EQ(ModifyTableAttr(*client_, table->primaryFid(), {.attr = &attr}, &vn, nullptr), 0);
  EXPECT_EQ(put(), 0);
  EXPECT_EQ(put(), 0);
  const auto sent = cluster_->Requests(DBServerProgramId, PutProc);
  ASSERT_EQ(sent.size(), 4u);
  for (size_t i = 0; i < sent.size(); ++i) EXPECT_EQ(sent[i].dataLen, i < 2 ? 10'000u : 10'032u);
  ASSERT_EQ(reply.row_status_size(), 2);
  EXPECT_EQ(reply.row_status(1), 0);

  // And back to plain data, with a request that was last sealed.
  ASSERT_TRUE(request.has_putkey());
  attr.set_wiresecurityenabledfrompolicies(false);
  ASSERT_EQ(ModifyTableAttr(*client_, table->primaryFid(), {.attr = &attr}, &vn, nullptr), 0);
  Table::Of(*table).schema().setTableAttr(attr);
  EXPECT_EQ(put(), 0);
  EXPECT_FALSE(request.has_putkey() || request.has_encryptedlength());
}

}  // namespace
}  // namespace vexa::fs
