// Changes to rows of binary tables.
#include "fs/client/fileclient/cc/tables/dbclient/cfidpathmap.h"
#include "fs/client/fileclient/cc/tables/objects/vexa_c_result.h"
#include "fs/client/ondrel/cc/listener/cdcrow.h"
#include "fs/client/ondrel/cc/listener/cdctext.h"
#include "fs/common/rowfmt/rowcol.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/dbserver.pb.h"

namespace vexa::fs {

namespace {

using namespace std::string_view_literals;

// Writes what happened to the cells of a family. Most cells differ from the one before only in
// column and value, so the rest of the text is copied.
class CellWriter {
 public:
  // The family's name and the text are kept by reference, so both must outlive the writer.
  CellWriter(const std::string& family, int64_t rowTime, CDCText* text)
      : family_(family), rowTime_(rowTime), text_(*text) {}

  // Cells of one family go through one writer, which keeps the path and the last operation between
  // calls. Two puts with the same version to a and b in family cf get the paths cf.a and cf.b; for
  // the second, only b and its value are new.
  void Add(const VexaCResult::Cell& cell);

 private:
  const std::string& family_;
  const int64_t rowTime_;
  CDCText& text_;
  CDCText::Part path_;     // up to the column
  CDCText::Part version_;  // from there up to the value
  std::string_view op_;
  int64_t time_ = 0;
};

void CellWriter::Add(const VexaCResult::Cell& cell) {
  if (path_.size > 0) {
    text_.Repeat(path_);
  } else {
    // Kept as a position and a size, since the buffer may move when the text grows.
    path_.start = text_.size();
    text_.Add("{\"$fieldPath\":\"");
    text_.AddEscaped(family_);
    path_.size = text_.size() - path_.start;
  }
  if (!cell.qualifier.empty()) {
    text_.Add('.');
    text_.AddEscaped(cell.qualifier);
  }
  // A delete without a qualifier deletes the whole family.
  const std::string_view op = cell.isDeleteExact ? "$DELETE_EXACT"sv
                              : cell.isDelete    ? "$DELETE"sv
                                                 : "$PUT"sv;
  const bool isPut = !cell.isDelete && !cell.isDeleteExact;
  // The operation starts out empty, so the first cell of a family takes the other branch. The part
  // begins with the quote that ends the path, as the qualifier comes before it.
  if (op == op_ && cell.ts == time_) {
    text_.Repeat(version_);
  } else {
    op_ = op;
    time_ = cell.ts;
    version_.start = text_.size();
    text_.Add("\",\"$fieldOp\":\"");
    text_.Add(op);
    text_.Add("\",\"$fieldVersion\":");
    // A cell without a version of its own gets the row's time.
    text_.AddNumber(static_cast<uint64_t>(cell.ts == kRowColDefaultVersion ? rowTime_ : cell.ts));
    // The start of the value can belong to the repeated part, because equal operations are either
    // both puts or both not.
    if (isPut) text_.Add(",\"$fieldValue\":{\"$binary\":\"");
    version_.size = text_.size() - version_.start;
  }
  if (isPut) {
    text_.AddBase64(cell.value);
    text_.Add("\"}");
  }
  text_.Add('}');
}

}  // namespace

bool AddCellChanges(const CDCRow& row, CDCText* text) {
  VexaCResult result(row.key(), 0);
  ParsedRow work;
  if (result.extractResult(row.bytes, row.crow, &work) != 0) return false;
  const int64_t rowTime = row.crow.timestamp();
  AddRowOp(row, "$RECORD_UPDATE", static_cast<uint64_t>(rowTime), text);
  text->Add(",\"$mutations\":[");
  // Spans the families, as their mutations share one array, whereas a writer serves one family's
  // path.
  bool isFirst = true;
  for (const VexaCResult::Family& family : result.families()) {
    const std::string* const name = row.families.Lookup(static_cast<uint32_t>(family.id));
    if (!name) {
      TRACE(StreamsListener, ERROR, "A change has the unknown family %d", family.id);
      return false;
    }
    CellWriter writer(*name, rowTime, text);
    for (uint32_t i = 0; i < family.numCells; ++i) {
      // Checked for each cell, because a long family name is repeated with each of them.
      if (text->IsTooLong()) return false;
      if (!isFirst) text->Add(',');
      isFirst = false;
      writer.Add(result.cells()[family.firstCell + i]);
    }
  }
  text->Add(']');
  return true;
}

}  // namespace vexa::fs
