// Changes to rows of documents.
#include <algorithm>
#include <cerrno>
#include <optional>
#include <vector>

#include "fs/client/fileclient/cc/tables/jsoncodec.h"
#include "fs/client/fileclient/cc/tables/jsonrecord.h"
#include "fs/client/ondrel/cc/listener/cdcrow.h"
#include "fs/client/ondrel/cc/listener/cdctext.h"
#include "fs/common/arena.h"
#include "fs/common/rowfmt/compresseddoc.h"
#include "fs/proto/dbserver.pb.h"

namespace vexa::fs {

// An element without a valid update time is merged, so that callers look at what it contains. If
// update and delete are both 5, create 5 gives COP_SET (deleted and written anew) and create 3
// gives COP_DELETE. If only create and update are 5, a whole value gives COP_SET, and a map whose
// other fields may not be in the change gives COP_MERGE.
ChangeOp getOpInfo(const TimeDescriptor& times, bool isWhole) {
  const TimeAndUniq& updated = *times.GetUpdateTime();
  if (!updated.IsValid()) return COP_MERGE;
  const bool created = times.GetCreateTime()->Equals(&updated);
  if (times.GetDeleteTime()->Equals(&updated)) return created ? COP_SET : COP_DELETE;
  return created && isWhole ? COP_SET : COP_MERGE;
}

namespace {

// A field, and the map that contains it.
struct Place {
  // Places lie on the stack of the recursion in AddMutationsOf(), so each is valid only while the
  // calls above it run.
  const Place* outer;  // null at the top
  StringRef name;
};

class ChangeWriter {
 public:
  ChangeWriter(bool initialCopy, CDCText* text) : initialCopy_(initialCopy), text_(*text) {}

  bool AddDocument(const Document& doc);
  bool AddMutations(const Document& doc);

 private:
  ChangeOp OpOf(const DocKeyValue& element) const {
    // Values that contain no others are whole; maps and arrays count as whole only in an initial
    // copy.
    return getOpInfo(element.Times(), initialCopy_ || !element.GetDocument());
  }
  bool AddValue(const DocKeyValue& element);
  bool AddMutationsOf(const Document& doc, const Place* outer);
  bool AddMutation(const DocKeyValue& element, const Place& place, bool isDelete);
  void AddPath(const Place& place);

  const bool initialCopy_;
  CDCText& text_;
};

bool ChangeWriter::AddValue(const DocKeyValue& element) {
  if (const Document* const doc = element.GetDocument()) return AddDocument(*doc);
  text_.AddValue(*element.GetValue());
  return true;
}

bool ChangeWriter::AddDocument(const Document& doc) {
  text_.Add(doc.IsArray() ? '[' : '{');
  bool isFirst = true;
  for (const DocKeyValue* const element : doc) {
    if (!element) continue;
    if (text_.IsTooLong()) return false;
    // Deleted elements leave no trace in a whole document; in an array, the ones after them move
    // up.
    if (OpOf(*element) == COP_DELETE) continue;
    if (!isFirst) text_.Add(',');
    isFirst = false;
    if (!doc.IsArray()) {
      text_.AddString(element->Key());
      text_.Add(':');
    }
    if (!AddValue(*element)) return false;
  }
  text_.Add(doc.IsArray() ? ']' : '}');
  return true;
}

// Goes to the outermost map first: for c in b in a, it writes a.b.c.
void ChangeWriter::AddPath(const Place& place) {
  if (place.outer) {
    AddPath(*place.outer);
    text_.Add('.');
  }
  text_.AddEscaped(place.name);
}

// Adds a comma after each.
bool ChangeWriter::AddMutation(const DocKeyValue& element, const Place& place, bool isDelete) {
  text_.Add("{\"$fieldPath\":\"");
  AddPath(place);
  text_.Add(isDelete ? "\",\"$fieldOp\":\"$DELETE\"" : "\",\"$fieldOp\":\"$SET\",\"$fieldValue\":");
  if (!isDelete && !AddValue(element)) return false;
  text_.Add("},");
  return true;
}

bool ChangeWriter::AddMutationsOf(const Document& doc, const Place* outer) {
  for (const DocKeyValue* const element : doc) {
    if (!element) continue;
    if (text_.IsTooLong()) return false;
    const Place place = {outer, element->Key()};
    const ChangeOp op = OpOf(*element);
    // Only merged maps are entered, and they get no mutation of their own. Anything else that is
    // merged, such as an array, is set with its whole value.
    const bool isMerged = op == COP_MERGE && element->GetType() == FIELD_TYPE_DOCUMENT;
    if (isMerged ? !AddMutationsOf(*element->GetDocument(), &place)
                 : !AddMutation(*element, place, op == COP_DELETE)) {
      return false;
    }
  }
  return true;
}

bool ChangeWriter::AddMutations(const Document& doc) {
  text_.Add('[');
  const size_t start = text_.size();
  if (!AddMutationsOf(doc, nullptr)) return false;
  // Takes off the comma after the last mutation. Without any mutation the text still ends with the
  // bracket, which has to stay.
  if (text_.size() > start) text_.CutTo(text_.size() - 1);
  text_.Add(']');
  return true;
}

}  // namespace

bool AddDocumentChange(const CDCRow& row, CDCText* text) {
  const std::vector<PerCFRowCol> families =
      PartsOf(row.bytes.data() + row.key().size(), row.crow.families());
  // Documents may be compressed. Their sizes are known before any memory is taken for them.
  size_t plainSize = row.key().size();
  for (const PerCFRowCol& family : families) {
    bool isCompressed;
    size_t size;
    if (ComputeSizePostUncompression(family.cfRowCol, &isCompressed, &size) == 0) plainSize += size;
  }
  // Replaces the limit that was set from the stored size alone: 1 MB that unpacks to 10 MB may
  // become 256 MB of text instead of 68 MB.
  text->SetMost(MostText(row.bytes.size(), plainSize));
  if (text->IsTooLong()) return false;
  // Memory grows less than a hundredfold, so only huge documents need a limit. If they weren't
  // compressed, they stay below it.
  constexpr size_t kLarge = 256 << 10, kGrowth = 64, kMostMemory = 512 << 20;
  const bool isHuge = plainSize > CDCText::kHuge;
  if (plainSize > kLarge) text->AwaitTurn(plainSize);

  // A small document stays in memory beside its text, which saves time.
  constexpr size_t kSmall = 4 << 10;
  // The arena of a larger document goes when this function returns, so that only the text outlives
  // it. It is declared before the record that uses it, and so is destroyed after it.
  std::optional<Arena> unpacked;
  Arena* const arena = plainSize > kSmall ? &unpacked.emplace(ArenaDbg::TagOndrel) : row.arena;
  JsonRecord record(row.key(), arena);
  const auto rowTime = static_cast<uint64_t>(row.crow.timestamp());
  // Huge documents get 512 MB or 64 times the stored size, whichever is more: 640 MB for a row of
  // 10 MB.
  const int err = JsonCoDec::decode(arena, row.families, families, &record, rowTime,
                                    isHuge ? std::max(kMostMemory, kGrowth * row.bytes.size()) : 0);
  // Makes the text count as too long, so that recAsJsonString() reports E2BIG and not EIO.
  if (err == E2BIG) text->SetMost(0);
  if (err) return false;

  const Document& doc = *record.getDocument();
  const TimeDescriptor& times = doc.Times();
  const ChangeOp op = row.initialCopy ? COP_SET : getOpInfo(times, false);
  // A document that replaces another one, but has nothing for the default family, only deletes that
  // family.
  const bool isInsert = op == COP_SET || op == COP_DELETE;
  // Zero when the document itself has no update time; the row's time is told then.
  const uint64_t time = times.GetUpdateTime()->time_;
  AddRowOp(row, isInsert ? "$RECORD_INSERT" : "$RECORD_UPDATE", time ? time : rowTime, text);
  text->Add(isInsert ? ",\"$$document\":" : ",\"$mutations\":");
  ChangeWriter writer(row.initialCopy, text);
  return isInsert ? writer.AddDocument(doc) : writer.AddMutations(doc);
}

}  // namespace vexa::fs
