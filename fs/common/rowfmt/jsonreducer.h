// Merges the versions of a JSON row. Each write stores a document, whose elements have the times
// when they were written and deleted; reading or compacting the row merges them into one document.
// The newest write of each field wins, whatever the order of the versions.
//
//   JsonReduceOptions options;
//   options.isFinalReduce = true;
//   options.fields = {"address.city", "tags[0]"};
//   JsonRCRV2 reducer(options);
//   Document* row;
//   int err = reducer.Reduce(&arena, versions, &meta, &row);
//
// A reducer is for one thread and can merge any number of rows.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "fs/common/rowfmt/document.h"
#include "fs/common/rowfmt/projection.h"
#include "fs/common/rowfmt/rowreducer.h"

namespace vexa::fs {

class RowColTime;

struct JsonReduceOptions {
  // The wanted paths; their bytes have to last as long as the reducer. None stands for everything.
  std::vector<StringRef> fields;

  // Versions that were updated before this time have expired, unless a valid version was created
  // less than `ttl` milliseconds after them. 0: nothing expires.
  int64_t minCellTS = 0;
  int64_t reqMinCellTS = 0;  // the same, for a single request
  int64_t ttl = 0;

  // The result will be merged again, so it has to keep the deletes, at least those since
  // minDelEntryTS.
  bool keepDeletes = false;
  int64_t minDelEntryTS = 0;

  // The result goes to a reader and may have single elements of arrays. If false, arrays stay
  // whole.
  bool isFinalReduce = false;
  bool insOrder = false;               // the table keeps the order in which fields were inserted
  bool readAllCFs = false;             // the result has maps even if nothing in them is wanted
  bool isOndrel = false;               // the row belongs to a stream
  DBTimeRange* cellTSRange = nullptr;  // is widened by the times of each row
};

// Watches a merge. Any function may be null.
struct JsonRCRV2Callbacks {
  void* ctx_ = nullptr;
  void (*docStartCB_)(void* ctx, const TimeAndUniq* createTime, const TimeAndUniq* updateTime,
                      const TimeAndUniq* deleteTime) = nullptr;
  // Called before a field is merged, with one of its versions. The field is left out unless it
  // returns 0.
  int (*kvStartCB_)(void* ctx, const DocKeyValue* field) = nullptr;
  void (*kvEndCB_)(void* ctx, const DocKeyValue* merged) = nullptr;  // null: nothing is left
  void (*docEndCB_)(void* ctx, const Document* merged) = nullptr;
};

class JsonRCRV2 {
 public:
  explicit JsonRCRV2(JsonReduceOptions options);

  void AddCallback(const JsonRCRV2Callbacks& callbacks) { callbacks_.push_back(callbacks); }

  // *merged is null when nothing is left. It lives in the arena, and can be one of the versions or
  // refer to parts of them. `meta` may be null. The errors are those of reading the versions, and
  // EINVAL for a malformed path.
  int Reduce(Arena* arena, std::span<Document* const> versions, RowMeta* meta, Document** merged);
  // The same for serialized documents. `times` may be null; otherwise it has the row's time for
  // each version that was stored without one.
  int ReduceJson(Arena* arena, std::span<const StringRef> versions, const RowColTime* times,
                 RowMeta* meta, Document** merged);

 private:
  uint32_t MergeRow(Arena* arena, std::vector<Document*> versions, Document** merged);
  bool IsMergedAlready(const Document& version) const;
  uint32_t MergeVersions(Arena* arena, std::span<Document* const> versions,
                         const TimeDescriptor& times, Document** merged);

  const JsonReduceOptions options_;
  FPTreeV2 projection_;
  uint32_t projectionErr_ = 0;
  std::vector<JsonRCRV2Callbacks> callbacks_;
};

}  // namespace vexa::fs
