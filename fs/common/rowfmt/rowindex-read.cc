// How documents are read with the help of their index.
#include <cstdio>

#include "fs/common/rowfmt/debug.h"
#include "fs/common/rowfmt/docparser.h"
#include "fs/common/rowfmt/jsonreducer.h"
#include "fs/common/rowfmt/rowindex.h"

namespace vexa::fs {
namespace {

TimeAndUniq ToTime(const RowTime& t) { return {t.time(), t.uniq()}; }

void GetTimes(const RowIndexNodeInfo& info, TimeDescriptor* times) {
  const TimeAndUniq created = ToTime(info.createtime()), updated = ToTime(info.updatetime()),
                    deleted = ToTime(info.deletetime());
  times->SetCreateTime(&created);
  times->SetUpdateTime(&updated);
  times->SetDeleteTime(&deleted);
}

// Takes the next name off the front of a key. False at the last one.
bool NextName(StringRef* key, StringRef* name) {
  // No NUL follows the last name, so the element's own name stays in the key: "a", "b", "c" joined
  // by NULs yield "a" and "b", then false.
  const char* const end = static_cast<const char*>(memchr(key->data(), '\0', key->size()));
  if (!end) return false;
  *name = {key->data(), static_cast<size_t>(end - key->data())};
  *key = {end + 1, key->size() - name->size() - 1};
  return true;
}

// The maps that enclose a piece, from the root down, each in the one before it.
uint32_t BuildPath(Document* root, const PartialReadInfo& piece, std::vector<DocKeyValue*>* path) {
  // Works on a copy of the key, since NextName uses it up. The new maps come from the root's arena
  // and hold nothing yet but the way down to the piece.
  StringRef key = piece.startKey, name;
  Document* doc = root;
  while (NextName(&key, &name)) {
    // Times at 0 are those of the element where the piece begins. The enclosing maps follow from 1
    // on, outermost first, as PushAndSave stores them.
    const int i = static_cast<int>(path->size()) + 1;
    // Catches a key with more names than the entry has times, and nesting that is too deep.
    if (i >= piece.startRIE->ancestorsinfo_size() || path->size() == kMaxDocumentDepth) {
      return kMalformed;
    }
    DocKeyValue* const element = DocKeyValue::Alloc(root->GetArena(), false);
    GetTimes(piece.startRIE->ancestorsinfo(i), &element->Times());
    element->SetKey(name);
    element->SetDocument(Document::Alloc(root->GetArena(), false, false));
    doc->AppendElement(element, true);
    doc->SetIsSorted(true);
    path->push_back(element);
    doc = element->GetDocument();
  }
  return 0;
}

// Adds what a piece holds to the root, which has its times already.
uint32_t ParsePiece(const PartialReadInfo& piece, Document* root) {
  ByteReader r(piece.buf.data(), static_cast<uint32_t>(piece.buf.size()), true);
  DocumentParser parser(&r);
  parser.SetQuiet();
  std::vector<DocKeyValue*> path;
  uint32_t err = 0;
  // Only the start of the document has a header. Any other piece begins in the middle of some
  // maps, which have to be rebuilt from its index entry before the parser can fill them.
  if (piece.readOffset == 0) {
    err = parser.ParseDocHeader(root);
    if (!err && root->RootTimes().hasCompression_) err = kMalformed;
  } else {
    err = BuildPath(root, piece, &path);
  }
  const TimeAndUniq rowTs = root->RootTimes().timeStamp_;
  // The innermost map comes first, because the piece begins inside it. Where its elements end, the
  // bytes go on with the rest of the map around it, and at last with the root. For the key above
  // that is b, then a, then the root. An error, or the end of the piece, stops the climb.
  while (!err && !path.empty()) {
    const DocKeyValue& element = *path.back();
    err = parser.ParseDocBody(element.GetDocument(), rowTs, *element.Times().GetUpdateTime());
    path.pop_back();
  }
  if (!err) err = parser.ParseDocBody(root, rowTs, rowTs);
  // What was read before the cut stays in the root and counts as a success.
  return err == kNeedMoreBytes ? 0 : err;  // the piece was cut there
}

}  // namespace

uint32_t DecodeRowIndexHeader(const void* buf, uint32_t len, RowIndexHeader* header) {
  // The root and its arena last only for this call; the header gets copies of the times and is
  // left untouched on an error.
  Arena arena(ArenaDbg::TagRowIndexInfo);
  Document root(&arena, true, false);
  ByteReader r(buf, len);
  const uint32_t err = DocumentParser(&r).ParseDocHeader(&root);
  if (!err) SetRowIndexHeader(root, header);
  return err;
}

// The reverse of SetRowIndexHeader.
Document* DecodeJsonDocFromRowIndexHeader(Arena* arena, const RowIndexHeader& header) {
  Document* const root = Document::Alloc(arena, true, false);
  root->RootTimes().timeStamp_ = ToTime(header.baserowtime());
  root->RootTimes().hasDeletes_ = header.rootinfo().hasdeletes();
  GetTimes(header.rootinfo(), &root->Times());
  return root;
}

uint32_t DecodePartialJsonDocFromBuffer(Arena* arena, const RowIndexHeader& header,
                                        std::span<const PartialReadInfo> pieces,
                                        const std::vector<StringRef>& fields,
                                        const TimeAndUniq* rowTs, bool insOrder, Document** out) {
  *out = nullptr;
  std::vector<Document*> docs;
  for (const PartialReadInfo& piece : pieces) {
    // Each piece gets a root of its own with the same times from the header, and the reducer
    // merges them afterwards.
    docs.push_back(DecodeJsonDocFromRowIndexHeader(arena, header));
    const uint32_t err = ParsePiece(piece, docs.back());
    if (traceRowIndex) {
      printf(" iter: %zu, %zu bytes at %u: err %u, doc %s\n", docs.size() - 1, piece.buf.size(),
             piece.readOffset, err, docs.back()->ToString(true).c_str());
    }
    // One damaged piece fails the whole call, with *out still null.
    if (err) return err;
  }
  JsonReduceOptions options;
  options.fields = fields;
  options.insOrder = insOrder;
  options.isFinalReduce = options.readAllCFs = true;
  const int err = JsonRCRV2(options).Reduce(arena, docs, nullptr, out);
  // Set after the merge, which therefore still sees the row time from the header.
  if (*out && rowTs) (*out)->RootTimes().timeStamp_ = *rowTs;
  return static_cast<uint32_t>(err);
}

}  // namespace vexa::fs
