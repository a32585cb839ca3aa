// Changes of rows of binary tables.
#include "fs/client/fileclient/cc/tables/cfidpathmap.h"
#include "fs/client/fileclient/cc/tables/objects/vexa_c_result.h"
#include "fs/client/ondrel/cc/listener/cdcrow.h"
#include "fs/client/ondrel/cc/listener/cdctext.h"
#include "fs/common/rowfmt/rowcol.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/dbserver.pb.h"

namespace vexa::fs {

static void AddCell(const VexaCResult::Cell& cell, const std::string& family, int64_t rowTime,
                    CDCText* text) {
  text->Add("{\"$fieldPath\":\"");
  text->AddEscaped(family);
  if (!cell.qualifier.empty()) {
    text->Add('.');
    text->AddEscaped(cell.qualifier);
  }
  text->Add("\",\"$fieldOp\":\"");
  // A delete without a qualifier is one of the whole family.
  text->Add(cell.isDeleteExact ? "$DELETE_EXACT" : cell.isDelete ? "$DELETE" : "$PUT");
  text->Add("\",\"$fieldVersion\":");
  text->AddNumber(static_cast<uint64_t>(cell.ts == kRowColDefaultVersion ? rowTime : cell.ts));
  if (!cell.isDelete && !cell.isDeleteExact) {
    text->Add(",\"$fieldValue\":");
    text->AddBinary(cell.value);
  }
  text->Add('}');
}

bool AddCellChanges(const CDCRow& row, CDCText* text) {
  VexaCResult result(row.key(), 0);
  ParsedRow work;
  if (result.extractResult(row.bytes, row.crow, &work) != 0) return false;
  const int64_t rowTime = row.crow.timestamp();
  AddRowOp(row, "$RECORD_UPDATE", static_cast<uint64_t>(rowTime), text);
  text->Add(",\"$mutations\":[");
  bool isFirst = true;
  for (const VexaCResult::Family& family : result.families()) {
    const std::string* const name = row.families.Lookup(static_cast<uint32_t>(family.id));
    if (!name) {
      TRACE(StreamsListener, ERROR, "A change has the unknown family %d", family.id);
      return false;
    }
    for (uint32_t i = 0; i < family.numCells; ++i) {
      if (!isFirst) text->Add(',');
      isFirst = false;
      AddCell(result.cells()[family.firstCell + i], *name, rowTime, text);
    }
  }
  text->Add(']');
  return true;
}

}  // namespace vexa::fs
