// Changes that are turned into text, compared with just decoding their messages.
#include <string>
#include <vector>

#include "bench/ratio.h"
#include "fs/client/fileclient/cc/tables/dbclient/cfidpathmap.h"
#include "fs/client/fileclient/cc/tables/jsoncodec.h"
#include "fs/client/fileclient/cc/tables/jsonrecord.h"
#include "fs/client/fileclient/cc/tables/objects/vexa_c_result.h"
#include "fs/client/ondrel/cc/listener/cdcrecord.h"
#include "fs/common/arena.h"
#include "fs/common/rowfmt/rowcol.h"
#include "fs/proto/dbserver.pb.h"

using namespace vexa::fs;

namespace {

constexpr int kFields = 20;
constexpr size_t kRows = 20000;

// The part of a message before its row.
std::string NewChange(bool isJson, size_t rowSize) {
  RawChangeData change;
  change.set_isjson(isJson);
  CompressedRow* const row = change.mutable_crow();
  row->set_compressedkeylength(4);
  row->set_timestamp(1700000000000);
  row->add_families()->set_id(1);
  row->mutable_families(0)->set_length(static_cast<uint32_t>(rowSize));
  return change.SerializeAsString();
}

// A document of texts, numbers and times.
std::string MakeDocument(Arena* arena) {
  Document* const doc = Document::Alloc(arena, true, false);
  for (int i = 0; i < kFields; ++i) {
    StringRef name;
    name.CopyMem("field" + std::to_string(i), arena);
    DocValue* const value = DocValue::Alloc(arena);
    if (i % 4 == 0) value->SetInt64(i * 1234567);
    if (i % 4 == 1) value->SetDouble(i / 7.0);
    if (i % 4 == 2) value->SetTimestamp(1700000000000 + i);
    if (i % 4 == 3) value->SetUtf8(arena, "the value of a field");
    doc->set(name, value);
  }
  std::vector<SerFamInfo> families(1);
  families[0].famId = 1;
  std::vector<PerCFRowCol> shares;
  JsonCoDec::encode(arena, &families, JsonRecord("row1", arena, doc), &shares);
  return std::string(shares.at(0).cfRowCol.view());
}

std::string MakeCells() {
  std::string bytes;
  RowColEncoder encoder;
  encoder.Init([](void* out, const uint8_t* b,
                  size_t n) { static_cast<std::string*>(out)->append(b, b + n); },
               &bytes, 0, false, false, false, nullptr);
  for (int i = 0; i < kFields; ++i) {
    const std::string column = "column" + std::to_string(i);
    encoder.PutColumn(column.data(), column.size());
    encoder.PutValue(1700000000000, true);
    encoder.PutBinary("the value of a cell", 19);
  }
  return bytes;
}

}  // namespace

int main() {
  CfIdPathMap paths, names;
  paths.InsertOrReplace(1, "");
  names.InsertOrReplace(1, "family");
  Arena kept(ArenaDbg::TagMisc), arena(ArenaDbg::TagMisc);

  const std::string doc = MakeDocument(&kept), docRow = "\x03key" + doc;
  const std::string docChange = NewChange(true, doc.size());
  const auto tellDocuments = [&] {
    for (size_t i = 0; i < kRows; ++i, arena.FreeMem()) {
      RawChangeData change;
      change.ParseFromString(docChange);
      bench::Keep(recAsJsonString(&arena, paths, change, docRow).size());
    }
  };
  const auto decodeDocuments = [&] {
    for (size_t i = 0; i < kRows; ++i, arena.FreeMem()) {
      RawChangeData change;
      change.ParseFromString(docChange);
      JsonRecord record("row1", &arena);
      const PerCFRowCol share = {1, doc};
      bench::Keep(JsonCoDec::decode(&arena, paths, {&share, 1}, &record, 1700000000000));
    }
  };
  bench::Compare("Changes of documents as text", "decoding them", kRows, tellDocuments,
                 decodeDocuments, "M/s");

  const std::string cells = MakeCells(), cellRow = "row1" + cells;
  const std::string cellChange = NewChange(false, cells.size());
  const auto tellCells = [&] {
    for (size_t i = 0; i < kRows; ++i, arena.FreeMem()) {
      RawChangeData change;
      change.ParseFromString(cellChange);
      bench::Keep(recAsJsonString(&arena, names, change, cellRow).size());
    }
  };
  const auto decodeCells = [&] {
    for (size_t i = 0; i < kRows; ++i) {
      RawChangeData change;
      change.ParseFromString(cellChange);
      VexaCResult result("row1", 0);
      ParsedRow work;
      bench::Keep(result.extractResult(cellRow, change.crow(), &work));
    }
  };
  bench::Compare("Changes of cells as text", "decoding them", kRows, tellCells, decodeCells, "M/s");
}
