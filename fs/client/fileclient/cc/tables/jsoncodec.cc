/*
 * Converts JSON records to one buffer per column family and back. Encoding lets the families'
 * paths split the document, then compresses each part as its family wants. Decoding sorts the
 * buffers by path, parses each, takes the default family's document as the root and hangs the
 * others' elements into it at their paths. Where two families hold the same field, the times of
 * their last changes decide. The documents and the maps added to them are allocated in the
 * caller's arena.
 */
#include "fs/client/fileclient/cc/tables/jsoncodec.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <string_view>
#include <unordered_map>

#include "fs/client/fileclient/cc/tables/api_common/api_common.h"
#include "fs/client/fileclient/cc/tables/dbclient/cfidpathmap.h"
#include "fs/client/fileclient/cc/tables/dbclient/table.h"
#include "fs/client/fileclient/cc/tables/jsonrecord.h"
#include "fs/common/arena.h"
#include "fs/common/rowfmt/compresseddoc.h"
#include "fs/common/rowfmt/docparser.h"
#include "fs/common/rowfmt/fieldpath.h"

namespace vexa::fs {
namespace {

constexpr uint32_t kNotCompressed = 31;

// A deleted element may carry both times, so the later one counts.
const TimeAndUniq& LastChange(const DocKeyValue& element) {
  const TimeDescriptor& times = element.Times();
  return *TimeAndUniq::Max(times.GetUpdateTime(), times.GetDeleteTime());
}

void RaiseUpdateTime(TimeDescriptor* times, const TimeAndUniq& t) {
  if (t.Cmp(times->GetUpdateTime()) > 0) times->SetUpdateTime(&t);
}

// For a field that two families hold, which happens when one of them was added later. The last
// change wins. At the same time, a scalar wins over a map, and both win over a delete.
bool Replaces(const DocKeyValue& element, const DocKeyValue& old) {
  const auto rank = [](const DocKeyValue& e) {
    return e.IsDeleteMarker() ? 0 : e.GetType() == FIELD_TYPE_DOCUMENT ? 1 : 2;
  };
  const int64_t later = LastChange(element).Cmp(&LastChange(old));
  // With equal times and ranks the element that comes later replaces the old one.
  return later == 0 ? rank(element) >= rank(old) : later > 0;
}

void JoinMaps(Document* doc, const Document& other);

// `slot`: where the document has a field of that name, or -1. Returns its new place.
int Join(Document* doc, int slot, DocKeyValue* element) {
  if (slot >= 0) {
    DocKeyValue* const old = doc->GetChild(static_cast<uint32_t>(slot));
    // Two maps are merged field by field, whatever their times. For other pairs, Replaces picks
    // one.
    if (element->GetType() == FIELD_TYPE_DOCUMENT && old->GetType() == FIELD_TYPE_DOCUMENT) {
      JoinMaps(old->GetDocument(), *element->GetDocument());
      RaiseUpdateTime(&old->Times(), *element->Times().GetUpdateTime());
      return slot;
    }
    if (!Replaces(*element, *old)) return slot;
    doc->RemoveChild(static_cast<uint32_t>(slot));
  }
  doc->AppendElement(element, true);
  // AppendElement adds at the end, so the last index is the element's place.
  return static_cast<int>(doc->NumChild()) - 1;
}

// Uses an index, because searching for each field would take quadratic time.
void JoinMaps(Document* doc, const Document& other) {
  std::unordered_map<std::string_view, int> slots;
  slots.reserve(doc->NumChild());
  for (uint32_t slot = 0; slot < doc->NumChild(); ++slot) {
    const DocKeyValue* const child = doc->GetChild(slot);
    // Slots can be null and are skipped.
    if (child) slots.try_emplace(child->Key().view(), static_cast<int>(slot));
  }
  for (DocKeyValue* const child : other) {
    if (!child) continue;
    // A new name starts with -1. Being a reference, `slot` stores the place that Join returns, so
    // the index stays right for another field of that name.
    int& slot = slots.try_emplace(child->Key().view(), -1).first->second;
    slot = Join(doc, slot, child);
  }
}

// A map that only leads to a deleted field has no creation time.
Document* AddMap(Arena* arena, Document* doc, const StringRef& name, bool isDelete) {
  Document* const map = Document::Alloc(arena, false, false);
  map->Times().SetUpdateTime(doc->Times().GetUpdateTime());
  if (isDelete) {
    map->Times().SetDeleteTime(doc->Times().GetDeleteTime());
  } else {
    map->Times().SetCreateTime(doc->Times().GetCreateTime());
  }
  DocKeyValue* const element = DocKeyValue::Alloc(arena, false);
  element->SetKey(name);
  element->SetDocument(map);
  // LastChange reads the times of the element, not of the map inside it.
  element->Times() = map->Times();
  doc->AppendElement(element, true);
  return map;
}

// Adds a family's element at its path, and creates the maps on the way.
uint32_t appendCFKV(Arena* arena, Document* doc, const StringRef& path, DocKeyValue* element) {
  const bool isDelete = element->IsDeleteMarker();
  // Families hold fields, not elements of arrays.
  if (path.view().find('[') != std::string_view::npos) return isDelete ? 0 : EINVAL;
  const TimeAndUniq updated = *element->Times().GetUpdateTime();
  // Each map on the way gets an update time at least as late as that of the element below it.
  RaiseUpdateTime(&doc->Times(), updated);
  JsonFieldNameParser parser(path);
  for (;;) {
    StringRef name;
    JsonFieldNameParserFieldType type;
    if (const uint32_t err = parser.GetNextField(&name, &type)) return err;
    if (type == JsonFieldTypeScalar) {
      element->SetKey(name);
      // The name may be taken, for example by a field from the default family, so Join decides
      // which stays.
      Join(doc, doc->FindElement(name), element);
      return 0;
    }
    const int slot = doc->FindElement(name);
    DocKeyValue* const next = slot < 0 ? nullptr : doc->GetChild(static_cast<uint32_t>(slot));
    if (next && next->GetType() == FIELD_TYPE_DOCUMENT) {
      RaiseUpdateTime(&next->Times(), updated);
      doc = next->GetDocument();
      continue;
    }
    if (next) {
      // Another value, or a delete, has replaced the map. If that is newer, the family's data is
      // obsolete.
      if (isDelete || LastChange(*element).Cmp(&LastChange(*next)) <= 0) return 0;
      doc->RemoveChild(static_cast<uint32_t>(slot));
    }
    doc = AddMap(arena, doc, name, isDelete);
    RaiseUpdateTime(&doc->Times(), updated);
  }
}

// The element inside a family's document, or an element that marks it as deleted. Null if neither
// exists.
DocKeyValue* Unwrap(Arena* arena, const Document& wrapper) {
  // Families other than the default one store their single element under a fixed name in a
  // document of its own.
  const int slot = wrapper.FindElement(StringRef(kdummyKeyName));
  DocKeyValue* element;
  if (slot >= 0) {
    element = wrapper.GetChild(static_cast<uint32_t>(slot));
  } else {
    // Without an element, only a valid delete time shows that the field was deleted. The null
    // value then stands for the delete marker.
    if (!wrapper.Times().GetDeleteTime()->IsValid()) return nullptr;
    element = DocKeyValue::Alloc(arena, false);
    element->SetValue(DocValue::Alloc(arena));
    element->GetValue()->SetNull();
  }
  for (int i = 0; i < TimeStampTypeMax; ++i) {
    const TimeAndUniq& t = wrapper.Times().Times()[i];
    // Only the wrapper's valid times are taken over, so the element keeps its own for the rest.
    if (t.IsValid()) element->Times().Times()[i] = t;
  }
  return element;
}

struct Share {
  StringRef path;
  const PerCFRowCol* buffer;
};

// Sorts the shares so that maps come before their fields, and the default family first.
int SortShares(const CfIdPathMap& paths, std::span<const PerCFRowCol> buffers,
               std::vector<Share>* shares) {
  shares->reserve(buffers.size());
  for (const PerCFRowCol& b : buffers) {
    if (b.cfRowCol.empty()) {
      printf("ERROR: Caller needs to provide a valid rowcol (%p/%d) to decode @ idx %d.\n",
             static_cast<const void*>(b.cfRowCol.data()), 0, static_cast<int>(shares->size()));
      return EINVAL;
    }
    const std::string* const path = paths.Lookup(b.cfid);
    if (!path) return EINVAL;
    // The buffer is kept as a pointer into `buffers`, which must stay in place while the shares
    // are used.
    shares->push_back({*path, &b});
  }
  // A path sorts before longer ones that begin with it, so a map is in the document before its
  // fields are joined to it.
  const auto byPath = [](const Share& a, const Share& b) { return a.path.view() < b.path.view(); };
  std::sort(shares->begin(), shares->end(), byPath);
  const auto same = [](const Share& a, const Share& b) { return a.path.view() == b.path.view(); };
  // Sorting has put equal paths next to each other, so comparing neighbours finds the duplicates.
  // Two buffers for one path are refused.
  const bool twice = std::adjacent_find(shares->begin(), shares->end(), same) != shares->end();
  return twice ? EINVAL : 0;
}

struct MemoryLimit {
  const Arena* arena;
  size_t most;  // of the arena's size
};

// Called for each element that is parsed.
int CheckMemory(void* limit, DocKeyValue*, int) {
  const auto& [arena, most] = *static_cast<const MemoryLimit*>(limit);
  // A result other than 0 makes the parser stop with that error.
  return arena->blocksMemSz() > most ? E2BIG : 0;
}

}  // namespace

std::vector<SerFamInfo> JsonCoDec::FamiliesOf(const TableSchema& schema) {
  // The result has the order of `sortedCFIds`. The compression types, if there are any, are read
  // by the same index.
  std::vector<SerFamInfo> families(schema.sortedCFIds.size());
  for (size_t i = 0; i < families.size(); ++i) {
    families[i].famId = schema.sortedCFIds[i];
    if (const auto* const family = schema.FindFamily(families[i].famId)) {
      families[i].jsonPath = family->jsonPath;
    }
    if (!schema.clientCompressionTypes.empty()) {
      families[i].clientCompressionType = schema.clientCompressionTypes[i];
    }
  }
  return families;
}

int JsonCoDec::encode(Arena* arena, std::vector<SerFamInfo>* families, const JsonRecord& rec,
                      std::vector<PerCFRowCol>* out) {
  out->clear();
  if (!rec.getDocument()) {
    printf("ERROR: Caller needs to provide a valid json record to encode.\n");
    return EINVAL;
  }
  if (const uint32_t err = getPerFamilySerBuffers(arena, rec.getDocument(), families)) {
    return static_cast<int>(err);
  }
  for (const SerFamInfo& f : *families) {
    // The record has nothing for this family, so the output has no entry for it. The output can be
    // shorter than `families`, and its entries are told apart by id.
    if (!f.serBuf.data()) continue;
    out->push_back(
        {f.famId, f.clientCompressionType == kNotCompressed
                      ? f.serBuf
                      : CompressSerializedDoc(f.serBuf, f.clientCompressionType, arena)});
  }
  return 0;
}

int JsonCoDec::decode(Arena* arena, const CfIdPathMap& paths, std::span<const PerCFRowCol> buffers,
                      JsonRecord* rec, uint64_t rowTime, size_t most) {
  if (rec->getDocument()) {
    printf("ERROR: Caller should provide a record without a document set.");
    return EINVAL;
  }
  std::vector<Share> shares;
  if (const int err = SortShares(paths, buffers, &shares)) return err;

  // What the arena already holds isn't charged to this record. With 1 MiB in use and `most` at 16
  // MiB, parsing fails once the arena exceeds 17 MiB. All families share the limit, and if `most`
  // is 0, no check is passed to the parser.
  MemoryLimit limit = {arena, arena->blocksMemSz() + most};
  const JsonParserCallbacks check = {&limit, nullptr, &CheckMemory, nullptr, nullptr};
  const JsonParserCallbacks* const checks[] = {&check};

  const TimeAndUniq rowTs{rowTime, 0};
  Document* root = nullptr;
  for (const Share& share : shares) {
    const StringRef& bytes = share.buffer->cfRowCol;
    Document* doc;
    uint32_t err = DecodeJsonDocFromBuffer(arena, bytes.data(), static_cast<uint32_t>(bytes.size()),
                                           true, rowTs.IsValidWithRefTime() ? &rowTs : nullptr,
                                           checks, most ? 1 : 0, &doc);
    if (err) {
      // The shares are sorted, so the caller's index is worked out from the buffer's address.
      printf("cf %d doc parse failed for id=%u with %u.\n",
             static_cast<int>(share.buffer - buffers.data()), share.buffer->cfid, err);
      return static_cast<int>(err);
    }
    if (isDefaultPath(share.path)) {
      // Nothing is lost by this assignment, since the default family comes first.
      root = doc;
      continue;
    }
    // Without a default family, the others need an empty document to be put into.
    if (!root) root = Document::Alloc(arena, true, false);
    DocKeyValue* const element = Unwrap(arena, *doc);
    if (!element) continue;
    // The document may outlive the schema, so its names are copied.
    char* const path = arena->Allocate(share.path.size());
    memcpy(path, share.path.data(), share.path.size());
    err = appendCFKV(arena, root, {path, share.path.size()}, element);
    if (err) return static_cast<int>(err);
  }
  // With no buffers the result is an empty document, so success leaves the record with one. After
  // an error it has none.
  rec->setDocument(root ? root : Document::Alloc(arena, true, false));
  return 0;
}

int JsonCoDec::decode(Arena* arena, Inode* table, std::span<const PerCFRowCol> buffers,
                      JsonRecord* rec) {
  Table& t = Table::Of(*table);
  SchemaRef schema;
  if (const int err = GetSchema(&t, &schema)) {
    printf("ERROR: Failed to get CF map, err %d\n", err);
    return err;
  }
  for (const PerCFRowCol& b : buffers) {
    // The schema at hand may be older than the row. GetFamily may replace it with one that knows
    // the family, so the limit and the paths are read only after this loop.
    if (schema->FindFamily(b.cfid)) continue;
    const TableSchema::Family* family;
    const int err = t.schema().GetFamily(b.cfid, &schema, &family);
    // ENOENT means that the table has no such family, so the buffer is bad input.
    if (err) return err == ENOENT ? EINVAL : err;
  }
  constexpr size_t kMostInStreams = 16 << 20;
  // 16 MiB for a stream's messages; 0 turns the check off for other tables.
  const size_t most = schema->ondrel ? kMostInStreams : 0;
  return schema->paths ? decode(arena, *schema->paths, buffers, rec, 0, most) : EINVAL;
}

}  // namespace vexa::fs
