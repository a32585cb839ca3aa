// Rows of documents that a stream stores compressed.
#include "fs/client/fileclient/cc/tables/scanner/scanbuffer.h"

#include <gtest/gtest.h>

#include <cstring>
#include <memory>
#include <string>
#include <vector>

#include "fs/common/compressor.h"
#include "fs/common/rowfmt/compresseddoc.h"
#include "fs/common/rowfmt/docwriter.h"
#include "fs/proto/dbserver.pb.h"

namespace vexa::fs {
namespace {

using std::string;

// Builds scan replies by hand and checks what DecompressRows() makes of them. PlainDocument()
// gives a serialized value, BufferOf() packs a key and values into a reply with its payload and
// takes both through TakeRows() and DecompressRows(), and the test compares the lengths and bytes
// of the resulting row.
string PlainDocument(const string& text) {
  Arena arena(ArenaDbg::TagMisc);
  Document* const doc = Document::Alloc(&arena, true, false);
  doc->set("a", text.c_str());
  string bytes(doc->GetRowColSerializedSize(false), '\0');
  ByteWriter w(bytes.data(), bytes.size());
  EXPECT_EQ(doc->RowColSerialize(&w, false), 0u);
  return bytes;
}

// One row with this key and these values.
std::unique_ptr<ScanBuffer> BufferOf(const string& key, const std::vector<string>& values) {
  ScanResponse reply;
  ScanRow* const row = reply.add_rows();
  row->set_keylength(static_cast<uint32_t>(key.size()));
  string bytes = key;
  for (const string& value : values) {
    row->add_values()->set_length(static_cast<uint32_t>(value.size()));
    bytes += value;
  }
  auto buffer = std::make_unique<ScanBuffer>();
  // The payload goes into the buffer's own arena, since the local string ends here while the
  // buffer is returned.
  char* const payload = buffer->arena()->Allocate(bytes.size());
  memcpy(payload, bytes.data(), bytes.size());
  buffer->TakeRows(reply, {payload, bytes.size()});
  buffer->DecompressRows();
  return buffer;
}

// Works because the values follow the key without a gap; rowLength doesn't count the key.
string Bytes(const FetchedRow& row) { return {row.data, row.keyLength + row.rowLength}; }

TEST(ScanBuffer, MakesDocumentsPlain) {
  testing::internal::CaptureStdout();  // damaged documents are reported there
  Arena arena(ArenaDbg::TagMisc);
  const string plain = PlainDocument(string(3000, 'x'));
  const string packed(CompressSerializedDoc(plain, CompressionType::LZ4, &arena).view());
  ASSERT_LT(packed.size(), plain.size());

  const auto mixed = BufferOf("key", {packed, plain, "", packed});
  const FetchedRow& row = mixed->rows().at(0);
  EXPECT_EQ(Bytes(row), "key" + plain + plain + plain);
  EXPECT_EQ(row.err, 0);
  EXPECT_EQ(row.families[0].length(), plain.size());
  EXPECT_EQ(row.families[2].length(), 0u);

  // Whatever a document claims, the row stays whole, and what comes after the document is read.
  int failed = 0;
  // Puts three values in turn at each position; where the byte was the same already, the document
  // stays intact.
  for (size_t i = 0; i < packed.size(); ++i) {
    for (const char c : {'\0', '\x7f', '\xff'}) {
      string damaged = packed;
      damaged[i] = c;
      const auto buffer = BufferOf("key", {damaged, packed});
      const FetchedRow& half = buffer->rows().at(0);
      const size_t first = half.families[0].length();
      // Stops on a mismatch, as the substr() calls below rely on these lengths.
      ASSERT_EQ(half.rowLength, first + half.families[1].length());
      EXPECT_EQ(Bytes(half).substr(3 + first), plain) << i;
      // A change may go unnoticed, and then the first value isn't compared. With an error it must
      // still be the compressed bytes as they came.
      if (half.err == 0) continue;
      ++failed;
      EXPECT_EQ(Bytes(half).substr(3, first), damaged);
    }
  }
  EXPECT_GT(failed, 0);
  testing::internal::GetCapturedStdout();
}

}  // namespace
}  // namespace vexa::fs
