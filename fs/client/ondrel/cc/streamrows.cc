#include "fs/client/ondrel/cc/streamrows.h"

#include "fs/client/fileclient/cc/tables/dbclient/table.h"
#include "fs/client/fileclient/cc/tables/jsoncodec.h"
#include "fs/client/fileclient/cc/tables/scanner/scanner.h"
#include "fs/common/tracepoint.h"

namespace vexa::fs {

StringRef FindFamily(const ScannedRow& row, int32_t familyId) {
  const char* value = row.data + row.keyLength;
  for (const ScannedRow::Family& family : row.families) {
    if (family.id() == familyId) return {value, family.length()};
    value += family.length();
  }
  return {};
}

int ForEachRow(const OndrelStreamInfo& stream, const std::string& familyName, ScanArgs range,
               const std::function<int(const StringRef& key, const PerCFRowCol& family)>& take) {
  constexpr size_t kRows = 64;
  const ActAs user(stream.user_);
  SchemaRef schema;
  const TableSchema::Family* family = nullptr;
  if (const int err = Table::Of(*stream.inode_).schema().GetFamily(familyName, &schema, &family)) {
    return err;
  }
  const auto familyId = static_cast<int32_t>(family->id);
  range.constraint.add_qualifiers()->set_family(familyId);
  Scanner scanner(stream.inode_.get(), range);
  for (;;) {
    ScannedRows rows;
    if (const int err = scanner.Next(kRows, &rows)) {
      TRACE(Ondrel, ERROR, "Scanner failed to get a row with error %d, stream %s", err,
            stream.streamName_.c_str());
      return err;
    }
    if (rows.empty()) return 0;
    for (const FetchedRow& row : rows) {
      const StringRef value = FindFamily(row, familyId);
      if (!value.data()) continue;
      const int err = take({row.data, row.keyLength}, {family->id, value});
      if (err) return err;
    }
  }
}

}  // namespace vexa::fs
