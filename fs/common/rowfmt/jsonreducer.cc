/*
 * Reduces the versions of a row to one document. The constructor turns the wanted paths into a
 * tree; Reduce checks the input and runs MergeRow, which drops expired versions, then those a row
 * delete covers, and works out the row's times. What is left is returned as it is if a single
 * version needs no change, or goes through MergeVersions and DocumentMerge. ReduceJson decodes
 * serialized versions first and then takes the same path. Errors come back as codes, with no
 * merged document.
 */
#include "fs/common/rowfmt/jsonreducer.h"

#include <cstdio>
#include <utility>

#include "fs/common/arena.h"
#include "fs/common/rowfmt/debug.h"
#include "fs/common/rowfmt/docparser.h"
#include "fs/common/rowfmt/documentmerge.h"
#include "fs/common/rowfmt/rowcoltime.h"

namespace vexa::fs {
namespace {

int64_t UpdatedAt(const Document& doc) {
  return static_cast<int64_t>(doc.Times().GetUpdateTime()->Time());
}

// Drops the versions that have expired. A version that hasn't keeps those that were current within
// `ttl` before its creation.
void DropExpired(const JsonReduceOptions& options, std::vector<Document*>* versions) {
  int64_t minTs = std::max(options.minCellTS, options.reqMinCellTS);
  if (minTs <= 0) return;
  // The versions are in no order, and one that is kept can lower the limit for others, so the scan
  // repeats until nothing changes. With a limit of 1000 and a ttl of 100, a version created at
  // 1050 lowers it to 950; one created at 960 then counts too and lowers it to 860.
  for (bool lowered = true; lowered;) {
    lowered = false;
    for (const Document* const doc : *versions) {
      const int64_t created = static_cast<int64_t>(doc->Times().GetCreateTime()->Time());
      if (created > 0 && created - options.ttl < minTs && UpdatedAt(*doc) >= minTs) {
        minTs = created - options.ttl;
        lowered = true;
      }
    }
  }
  std::erase_if(*versions, [&](const Document* doc) { return UpdatedAt(*doc) < minTs; });
}

// The times of the row as a whole. Drops versions that a later delete of the row covers.
TimeDescriptor MergeRowTimes(std::vector<Document*>* versions) {
  TimeAndUniq created, updated, deleted;
  for (const Document* const doc : *versions) {
    updated = *TimeAndUniq::Max(&updated, doc->Times().GetUpdateTime());
    deleted = *TimeAndUniq::Max(&deleted, doc->Times().GetDeleteTime());
  }
  // Only strictly older versions go: after a delete at 20, one updated at 10 is dropped and one
  // updated at exactly 20 stays. The maximum has to be known first, as the delete can come from
  // any version.
  std::erase_if(*versions, [&](const Document* doc) {
    return doc->Times().GetUpdateTime()->Cmp(&deleted) < 0;
  });
  // Only the remaining versions count, so the creation time of a dropped version can't make a
  // deleted row look created.
  for (const Document* const doc : *versions) {
    const TimeAndUniq* const t = doc->Times().GetCreateTime();
    if (t->IsValid()) created = created.IsValid() ? *TimeAndUniq::Min(&created, t) : *t;
  }
  // With all versions covered, each update was older than the delete, so the delete is the row's
  // last change.
  if (versions->empty()) updated = deleted;
  TimeDescriptor times;
  times.SetCreateTime(&created);
  times.SetUpdateTime(&updated);
  times.SetDeleteTime(&deleted);
  return times;
}

void PrintInput(const JsonReduceOptions& options, std::span<Document* const> versions) {
  for (const StringRef& field : options.fields) {
    printf("Reducer Projection Field #%td, %.*s\n", &field - options.fields.data(),
           static_cast<int>(field.size()), field.data());
  }
  printf("Reduce keepDeletes_ %u\nReducer input numdocs %zu\n", options.keepDeletes,
         versions.size());
  for (size_t i = 0; i < versions.size(); ++i) {
    versions[i]->EnsureFullyDecoded();
    printf("Reducer DOC #%zu\n %s\n", i, versions[i]->ToString(true).c_str());
  }
  fflush(stdout);
}

void PrintOutput(const Document* merged) {
  if (merged) {
    printf("REDUCED DOC %s\n", merged->ToString(true).c_str());
  } else {
    printf("Reducer output is NULL\n");
  }
  fflush(stdout);
}

}  // namespace

std::atomic<bool> printJsonDocs{false};
std::atomic<bool> enableReducerTracesV2{false};

JsonRCRV2::JsonRCRV2(JsonReduceOptions options) : options_(std::move(options)) {
  for (const StringRef& field : options_.fields) {
    // A constructor can't return the error, so it is kept and each Reduce fails with it.
    if (const uint32_t err = projection_.Insert(field)) projectionErr_ = err;
  }
}

int JsonRCRV2::Reduce(Arena* arena, std::span<Document* const> versions, RowMeta* meta,
                      Document** merged) {
  *merged = nullptr;
  if (projectionErr_) return static_cast<int>(projectionErr_);
  if (versions.empty()) return 0;
  if (printJsonDocs) PrintInput(options_, versions);
  const uint32_t err = MergeRow(arena, {versions.begin(), versions.end()}, merged);
  if (err) return static_cast<int>(err);
  if (printJsonDocs) PrintOutput(*merged);
  // Also called with null when nothing is left, which gives each docStartCB_ its end unless an
  // error came between.
  for (const JsonRCRV2Callbacks& cb : callbacks_) {
    if (cb.docEndCB_) cb.docEndCB_(cb.ctx_, *merged);
  }
  // The flags are set here but never cleared, so one RowMeta can collect them over several rows.
  if (*merged && meta) {
    const TimeDescriptor& times = (*merged)->Times();
    meta->isDelete_ |= times.GetDeleteTime()->IsValid() && !times.GetCreateTime()->IsValid();
    meta->hasDeletes_ |= (*merged)->RootTimes().hasDeletes_;
  }
  return 0;
}

uint32_t JsonRCRV2::MergeRow(Arena* arena, std::vector<Document*> versions, Document** merged) {
  DropExpired(options_, &versions);
  const TimeDescriptor times = MergeRowTimes(&versions);
  const TimeAndUniq& created = *times.GetCreateTime();
  const TimeAndUniq& deleted = *times.GetDeleteTime();
  if (options_.cellTSRange && !versions.empty()) {
    if (enableReducerTracesV2) {
      printf("REDUCER adding time to cellTSRange %llx-%llx\n",
             static_cast<unsigned long long>(created.Time()),
             static_cast<unsigned long long>(times.GetUpdateTime()->Time()));
    }
    options_.cellTSRange->Add(static_cast<int64_t>(times.GetUpdateTime()->Time()));
    if (created.IsValid()) options_.cellTSRange->Add(static_cast<int64_t>(created.Time()));
  }
  for (const JsonRCRV2Callbacks& cb : callbacks_) {
    if (cb.docStartCB_) cb.docStartCB_(cb.ctx_, &created, times.GetUpdateTime(), &deleted);
  }

  // A row that wasn't created is only a change or a delete, for later merges.
  const bool tellsDeletes =
      options_.keepDeletes && static_cast<int64_t>(deleted.Time()) >= options_.minDelEntryTS;
  // With keepDeletes and a minDelEntryTS of 50, a row without a creation goes on if it was deleted
  // at 60 but leaves nothing if deleted at 40.
  if (!created.IsValid() && !tellsDeletes) return 0;
  if (versions.empty() && !deleted.IsValid()) return 0;
  if (versions.size() == 1 && IsMergedAlready(*versions[0])) {
    *merged = versions[0];
    return 0;
  }
  return MergeVersions(arena, versions, times, merged);
}

// Would merging this single version give the same?
bool JsonRCRV2::IsMergedAlready(const Document& version) const {
  // With the default minDelEntryTS of 0, a version needs a time of creation to pass. Wanted paths,
  // callbacks or deletes that have to be dropped each call for the full merge.
  const int64_t created = static_cast<int64_t>(version.Times().GetCreateTime()->Time());
  return options_.fields.empty() && callbacks_.empty() && created > options_.minDelEntryTS &&
         (options_.keepDeletes || !version.RootTimes().hasDeletes_);
}

uint32_t JsonRCRV2::MergeVersions(Arena* arena, std::span<Document* const> versions,
                                  const TimeDescriptor& times, Document** merged) {
  const bool isArray = !versions.empty() && versions[0]->IsArray();
  DocumentMerge::Level row{VersionCursor(arena, versions.size()),
                           *times.GetDeleteTime(),
                           Document::Alloc(arena, true, isArray),
                           {}};
  bool hasDeletes = false;
  for (Document* const version : versions) {
    if (version->IsArray() != isArray) return kMalformed;
    if (const uint32_t err = version->EnsureFullyDecoded()) return err;
    hasDeletes |= version->RootTimes().hasDeletes_;
    row.versions.Add(version);
  }
  row.merged->Times() = times;
  RootTimeDescriptor& root = row.merged->RootTimes();
  root.timeStamp_ = *times.GetUpdateTime();
  root.hasDeletes_ = hasDeletes && options_.keepDeletes;
  root.hasOndrelDeletes_ = hasDeletes && options_.isOndrel;

  DocumentMerge merge(options_, callbacks_, arena);
  // A set with just the root starts the walk; an empty set stands for everything. The span refers
  // to `all`, so that has to outlive MergeLevel.
  const FPTreeNodeV2* const all = projection_.root();
  const bool isWanted =
      merge.MergeLevel(&row, options_.fields.empty() ? FPNodes() : FPNodes(&all, 1));
  row.merged->createdWithJsonProjectionWithArray_ = merge.hasPickedElements();
  // A result with nothing wanted stays null, but without versions the document is still needed for
  // its delete time.
  if (isWanted || versions.empty()) *merged = row.merged;
  return 0;
}

int JsonRCRV2::ReduceJson(Arena* arena, std::span<const StringRef> versions,
                          const RowColTime* times, RowMeta* meta, Document** merged) {
  *merged = nullptr;
  std::vector<Document*> docs(versions.size());
  for (size_t i = 0; i < versions.size(); ++i) {
    // Starts unset for each version, and stays so without `times`.
    TimeAndUniq rowTs;
    if (times) rowTs.Set(static_cast<uint64_t>(times[i].EntryTS()), times[i].MsUniq());
    const uint32_t len = static_cast<uint32_t>(versions[i].size());
    const uint32_t err =
        DecodeJsonDocFromBuffer(arena, versions[i].data(), len, true, &rowTs, nullptr, 0, &docs[i]);
    if (err) {
      printf("Failed to decode the document from rowcol, err %u\n", err);
      return static_cast<int>(err);
    }
  }
  return Reduce(arena, docs, meta, merged);
}

}  // namespace vexa::fs
