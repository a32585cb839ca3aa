/*
 * Turns one change record into a JSON text. recAsJsonString() opens the object and hands the row
 * to AddChange(), which checks the sizes and writes the key. A deleted row ends there with its
 * operation; for others, AddDocumentChange() or AddCellChanges() writes the rest. They append to
 * one CDCText, whose limit comes from MostText(). When a part fails, the unfinished text is
 * dropped, and the reason is worked out afterwards from the text's state and from
 * FindLateFamily().
 */
#include "fs/client/ondrel/cc/listener/cdcrecord.h"

#include <algorithm>
#include <cerrno>

#include "fs/client/fileclient/cc/tables/dbclient/cfidpathmap.h"
#include "fs/client/ondrel/cc/listener/cdcrow.h"
#include "fs/client/ondrel/cc/listener/cdctext.h"
#include "fs/client/ondrel/cc/listener/latefamilies.h"
#include "fs/common/rowfmt/docvalue.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/dbserver.pb.h"

namespace vexa::fs {

// Only valid once HasAllBytes() has agreed, because the length comes from the record itself.
StringRef CDCRow::key() const { return {bytes.data(), crow.compressedkeylength()}; }

// Starts with a comma, so another member must come before it. The type is written without escapes.
void AddRowOp(const CDCRow& row, const char* type, uint64_t time, CDCText* text) {
  text->Add(",\"$opType\":\"");
  text->Add(type);
  text->Add("\",\"$opTime\":");
  // 1 stands for an unknown time.
  text->AddNumber(time == 1 ? static_cast<uint64_t>(row.crow.timestamp()) : time);
}

static bool HasAllBytes(const CDCRow& row) {
  uint64_t size = row.crow.compressedkeylength();
  for (const FamilyValueIndex& family : row.crow.families()) size += family.length();
  return size <= row.bytes.size();
}

// Keys of document rows begin with their type, but tables take others, too: those are told whole.
static void AddKey(const StringRef& key, bool isJson, CDCText* text) {
  text->Add("\"_id\":");
  if (key.empty()) return text->Add("\"\"");
  const StringRef value(key.data() + 1, key.size() - 1);
  const char type = isJson ? key.data()[0] : '\0';
  if (type == FIELD_TYPE_UTF8) return text->AddString(value);
  text->AddBinary(type == FIELD_TYPE_BINARY ? value : key);
}

static bool AddChange(const CDCRow& row, bool isJson, CDCText* text) {
  if (!HasAllBytes(row)) return false;
  AddKey(row.key(), isJson, text);
  if (row.crow.isdelete()) {
    AddRowOp(row, "$RECORD_DELETE", static_cast<uint64_t>(row.crow.rowdelentrytimestamp()), text);
    return true;
  }
  return isJson ? AddDocumentChange(row, text) : AddCellChanges(row, text);
}

const FamilyValueIndex* FindLateFamily(const CompressedRow& change, const CfIdPathMap& families) {
  const auto& all = change.families();
  const auto late = std::find_if(all.begin(), all.end(), [&](const FamilyValueIndex& family) {
    // Families without any bytes don't count as late. The result points into the change and is
    // valid as long as that is.
    return family.length() > 0 && !families.Lookup(static_cast<uint32_t>(family.id()));
  });
  return late == all.end() ? nullptr : &*late;
}

size_t MostText(size_t stored, size_t unpacked) {
  constexpr size_t kGrowth = 64, kAlways = 4 << 20, kUsually = 256 << 20, kEver = 1 << 30;
  if (unpacked > kEver) return 0;
  // 1 MB that wasn't compressed may give 68 MB of text; 200 MB may give 400 MB, twice what was
  // stored. The check above also keeps the product small.
  return std::min({kGrowth * unpacked + kAlways, std::max(2 * stored, kUsually), kEver});
}

StringRef recAsJsonString(Arena* arena, const CfIdPathMap& families, const RawChangeData& change,
                          const StringRef& row, int* err) {
  const size_t expected = 3 * row.size() + 256;  // enough for most changes
  CDCText text(arena, expected, MostText(row.size(), row.size()));
  text.Add('{');
  const CDCRow changed = {arena, families, change.crow(), row, change.initialcopy()};
  const bool isWhole = AddChange(changed, change.isjson(), &text);
  // The length is asked first: functions also return false once the text is too long, and some
  // that cut it return nothing.
  const int result = text.IsTooLong()                         ? E2BIG
                     : isWhole                                ? 0
                     : FindLateFamily(changed.crow, families) ? kFamilyIsLate
                                                              : EIO;
  if (err) *err = result;
  if (result) {
    char key[64];
    // In a damaged row the key's stated length may exceed the bytes that are there, so the smaller
    // of both is used.
    DumpPrintableString(row.data(),
                        std::min<size_t>(row.size(), change.crow().compressedkeylength()), key,
                        sizeof key);
    TRACE(StreamsListener, ERROR, "Fail to decode record %s, err %d: %s, %d families in %zu bytes",
          key, result,
          result == E2BIG ? "it would be too large"
          : result == EIO ? "it is damaged"
                          : "it has a column family that isn't known yet",
          change.crow().families_size(), row.size());
    return {};
  }
  text.Add('}');
  return text.Finish();
}

}  // namespace vexa::fs
