// Turns records into changes of rows.
#include <cerrno>
#include <cstdio>
#include <map>
#include <memory>
#include <string>
#include <utility>

#include "fs/client/fileclient/cc/servers/allatonce.h"
#include "fs/client/fileclient/cc/tables/dbclient/table.h"
#include "fs/client/fileclient/cc/tables/jsoncodec.h"
#include "fs/client/fileclient/cc/tables/jsonops.h"
#include "fs/client/fileclient/cc/tables/jsonrecord.h"
#include "fs/client/fileclient/cc/tables/objects/vexa_c_put.h"
#include "fs/client/fileclient/cc/tables/operations/put.h"
#include "fs/client/fileclient/cc/tables/operations/row.h"
#include "fs/common/arena.h"
#include "fs/common/mutex.h"
#include "fs/proto/dbfilters.pb.h"
#include "fs/proto/dbserver.pb.h"

namespace vexa::fs {
namespace {

// ---- Records to rows

// Encodes the records of one call with the same version of the schema.
class RecordEncoder {
 public:
  // Has to succeed before Encode, which uses the schema. The object keeps its reference to the
  // schema because the families point into it.
  int Begin(Inode* table) {
    if (const int err = GetSchema(&Table::Of(*table), &schema_)) return err;
    families_ = JsonCoDec::FamiliesOf(*schema_);
    return 0;
  }

  // Encodes the record's part for each family. `replace`: if the record replaces its row, delete
  // the families without a part.
  int Encode(Arena* arena, const JsonRecord& rec, bool replace, std::vector<PerCFRowCol>* parts) {
    // The families are passed as mutable because their buffers are filled for this one record. The
    // loop below reads them to see which families got a part, so one encoder can't serve two
    // threads at once.
    const int err = JsonCoDec::encode(arena, &families_, rec, parts);
    // Rows of streams have only one family each, and users may have no rights to the others.
    if (err || parts->empty() || !replace || schema_->ondrel) return err;
    // A valid delete time at the root is what marks a record as replacing its row. Without it the
    // record only changes the row, and families it doesn't mention must keep their data.
    if (!rec.getDocument()->Times().GetDeleteTime()->IsValid()) return 0;
    // With families 1, 2 and 3 and a record that has fields only in 2, the parts become 2, then
    // deletions for 1 and 3. So the parts aren't sorted by family.
    for (const SerFamInfo& f : families_) {
      if (!f.serBuf.data()) parts->push_back({f.famId, jsondeleteCFBuf()});
    }
    return 0;
  }

 private:
  SchemaRef schema_;
  std::vector<SerFamInfo> families_;  // refer to schema_
};

// ---- Puts and deletes that call back

// Shared by the changes of one call. Lives in the caller's arena, which may be freed as soon as the
// last callback has started.
class JsonPutCBCommonCtx {
 public:
  // Both arrays get room for all records up front, so their addresses stay the same while
  // callbacks read earlier ranges.
  JsonPutCBCommonCtx(Arena* arena, size_t numRecords, cbJsonFunc cb, void* ctx)
      : userCB_(cb),
        userCBCtx_(ctx),
        numRecords_(numRecords),
        errs_(reinterpret_cast<int*>(arena->AllocateAligned(numRecords * sizeof(int)))),
        indexes_(reinterpret_cast<int*>(arena->AllocateAligned(numRecords * sizeof(int)))) {}

  // To be called with each record's result.
  void Done(size_t index, int err) {
    // Results are reported in batches. With 25 records, the first 20 results wait, the 21st makes
    // 21 pending and reports them all, and the 25th reports the remaining four because it is the
    // last.
    constexpr size_t kMostPending = 20;
    MutexLock lock(listLock_);
    // The slot is the position of arrival, not the record's index, so each batch is one contiguous
    // range of both arrays.
    errs_[numDone_] = err;
    indexes_[numDone_++] = static_cast<int>(index);
    if (numDone_ - numReported_ <= kMostPending && numDone_ < numRecords_) return;
    // Claims the range while the lock is held. A thread that comes later starts behind it, so no
    // result is reported twice.
    const size_t first = std::exchange(numReported_, numDone_);
    const int count = static_cast<int>(numDone_ - first);
    // The user's code runs without the lock, which would otherwise block the results of other
    // threads and deadlock if the callback led to another result of the same call.
    lock.Unlock();
    userCB_(userCBCtx_, errs_ + first, indexes_ + first, count);
  }

 private:
  const cbJsonFunc userCB_;
  void* const userCBCtx_;
  const size_t numRecords_;
  int* const errs_;     // one for each record, in the order of their results
  int* const indexes_;  // the records' indexes
  Mutex listLock_;
  // Results from numReported_ up to numDone_ have arrived but wait for their batch. numReported_
  // never passes numDone_.
  size_t numDone_ VEXA_GUARDED_BY(listLock_) = 0;
  size_t numReported_ VEXA_GUARDED_BY(listLock_) = 0;
};

// What a put needs to report its result, reached through its cbParam.
struct JsonPutCBCtx {
  size_t putIndex;
  JsonPutCBCommonCtx* jcc;
  VexaCPut* vexaPut;  // in the arena
};

void JsonPutCBImpl(int status, void* arg) {
  // Copied because the original is in the arena, like the put.
  const JsonPutCBCtx ctx = *static_cast<JsonPutCBCtx*>(arg);
  // Must come before Done, which may report the last result, after which the caller may free the
  // arena that holds the put.
  ctx.vexaPut->~VexaCPut();
  ctx.jcc->Done(ctx.putIndex, status);
}

// The put and its context point to each other and are both in the arena. Each put made here has to
// call back once, as `common` waits for all results before it sends the last batch.
VexaCPut* NewPut(Arena* arena, const StringRef& key, PutType type, size_t index,
                 JsonPutCBCommonCtx* common) {
  auto* const put = arena->New<VexaCPut>(key, type);
  put->isJson = true;
  put->vdbCb = &JsonPutCBImpl;
  put->cbParam = arena->New<JsonPutCBCtx>(JsonPutCBCtx{index, common, put});
  return put;
}

// Entries that are still set after the call are the puts that weren't accepted. The list isn't in
// the arena, so it can be walked to its end even when the last callback has freed the arena.
int Submit(std::vector<ApiCommonPut*>* puts, Inode* table) {
  const int err = apiCommonPutOrDelete(puts, table, {});
  if (err) printf("ERROR %d during put submission\n", err);
  // Puts that weren't accepted don't call back by themselves.
  for (ApiCommonPut* const put : *puts) {
    // A put can be left over although the call returned 0. It then gets EINVAL, so that its record
    // isn't reported as written.
    if (put) put->callBack(err ? err : EINVAL);
  }
  return err;
}

}  // namespace

// Each record gets one result, either from `failed` or from its put. Encoding errors reach only
// the callback; the return value is the error of the schema or of the submission. Without records,
// the callback never runs.
int jsonPut(Arena* arena, Inode* table, std::span<JsonRecord* const> records, cbJsonFunc cb,
            void* ctx, const JsonPutOptions& options) {
  auto* const common = arena->New<JsonPutCBCommonCtx>(arena, records.size(), cb, ctx);
  RecordEncoder encoder;
  const int schemaErr = encoder.Begin(table);
  std::vector<ApiCommonPut*> puts;
  std::vector<std::pair<size_t, int>> failed;
  std::vector<PerCFRowCol> parts;
  for (size_t i = 0; i < records.size(); ++i) {
    const JsonRecord& rec = *records[i];
    int err = schemaErr ? schemaErr : encoder.Encode(arena, rec, true, &parts);
    // A put without any family would change nothing, so such a record is refused.
    if (!err && parts.empty()) err = EINVAL;
    if (err) {
      printf("ERROR %d during encoding @ %zu.\n", err, i);
      // Reporting at once could run the user's callback in the middle of the loop, while the arena
      // is still being used for encoding.
      failed.emplace_back(i, err);
      continue;
    }
    VexaCPut* const put = NewPut(arena, rec.getKey(), TYPE_PUT_ROW_ASYNC, i, common);
    put->isPrivilegedOp = options.isPrivilegedOp;
    put->ondrelCompactionOp = rec.getDocument()->RootTimes().hasDeletes_;
    put->userTimestamp = options.userTs;
    // Includes the deletions that Encode added, which travel like the data of other families.
    for (const PerCFRowCol& part : parts) {
      VexaCColumnFamily& family = put->rc.columnFamilies.emplace_back();
      family.id = static_cast<int32_t>(part.cfid);
      family.jsonData = part.cfRowCol;
    }
    puts.push_back(put);
  }
  // From here on, the last callback may run and the arena may be freed.
  for (const auto& [index, err] : failed) common->Done(index, err);
  // If no put was made, all results are out and `common` may be gone. Otherwise the puts' own
  // results are still due, which keeps the last callback from running before Submit.
  return puts.empty() ? schemaErr : Submit(&puts, table);
}

// Needs no schema, since a row is deleted by its key alone.
int jsonDelete(Arena* arena, Inode* table, std::span<const StringRef> keys, cbJsonFunc cb,
               void* ctx) {
  auto* const common = arena->New<JsonPutCBCommonCtx>(arena, keys.size(), cb, ctx);
  std::vector<ApiCommonPut*> deletes;
  for (size_t i = 0; i < keys.size(); ++i) {
    deletes.push_back(NewPut(arena, keys[i], TYPE_DELETE_ROW_ASYNC, i, common));
  }
  return Submit(&deletes, table);
}

int jsonDelete(Inode* table, std::span<const StringRef> keys) {
  // Owns the deletes, which have no callback to destroy them. It must outlive the blocking call
  // below, as the list has only plain pointers.
  std::vector<std::unique_ptr<VexaCPut>> own;
  std::vector<ApiCommonPut*> deletes;
  for (const StringRef& key : keys) {
    own.push_back(std::make_unique<VexaCPut>(key, TYPE_DELETE_ROW));
    own.back()->isJson = true;
    deletes.push_back(own.back().get());
  }
  const int err = apiCommonPutOrDelete(&deletes, table, {.shouldFlush = true, .shouldBlock = true});
  if (err) printf("ERROR: %d during delete.\n", err);
  return err;
}

// ---- Conditional changes

namespace {

// Receives the answer to one conditional change and keeps only whether the condition held.
class Outcome final : public ApiCommonUpdateAndGet {
 public:
  void setStatus(int) override {}  // the call returns it anyway
  void setConditionSuccess(bool held) override { hasHeld = held; }
  void processResponse(const UpdateAndGetResponse&) override {}

  bool hasHeld = false;
};

// A change that any thread can send.
struct EncodedChange {
  // Points into the caller's list, so results are written straight to where the caller reads them.
  JsonChange* change;
  std::vector<DocumentUpdate::Part> parts;
  std::string condition, readConstraint;

  // Runs on the calling thread for one change after another, because the encoder's buffers and the
  // arena are shared. What Send needs is kept in this object.
  void Encode(Arena* arena, RecordEncoder* encoder, bool isDelete) {
    std::vector<PerCFRowCol> encoded;
    // A deletion gets no extra parts for families that the record doesn't mention.
    change->err = encoder->Encode(arena, *change->record, !isDelete, &encoded);
    if (change->err) return;
    // Names the same families as the parts, including those that are only there to be deleted.
    RowConstraint constraint;
    for (const PerCFRowCol& part : encoded) {
      constraint.add_qualifiers()->set_family(static_cast<int32_t>(part.cfid));
      parts.push_back({part.cfid, part.cfRowCol});
    }
    readConstraint = constraint.SerializeAsString();
    if (change->condition) condition = change->condition->SerializeAsString();
  }
  void Send(Inode* table, bool isDelete, bool isChangelog) {
    Outcome outcome;
    change->err = apiCommonUpdateAndGetRPC(&outcome, table, true,
                                           {.key = change->record->getKey(),
                                            .parts = parts,
                                            .condition = condition,
                                            .readConstraint = readConstraint,
                                            .isDelete = isDelete,
                                            .isChangelog = isChangelog});
    // With err 0, false means that the condition didn't hold; with another err, the call itself
    // failed.
    change->executed = change->err == 0 && outcome.hasHeld;
  }
};

void jsonCheckAndHelper(Arena* arena, Inode* table, std::span<JsonChange> changes, bool isDelete,
                        bool isChangelog) {
  RecordEncoder encoder;
  const int err = encoder.Begin(table);
  // The keys are views of the records' keys, so the records must stay in place. Changes of rows A,
  // B, A are grouped as the first and third for A and the second for B.
  std::map<std::string_view, std::vector<EncodedChange>> byRow;
  for (JsonChange& change : changes) {
    change.executed = false;
    change.err = err;
    if (err) continue;
    EncodedChange encoded{&change, {}, {}, {}};
    encoded.Encode(arena, &encoder, isDelete);
    // A change that can't be encoded is dropped with its error; others of the same row are still
    // sent.
    if (!change.err) byRow[change.record->getKey().view()].push_back(std::move(encoded));
  }
  std::vector<std::vector<EncodedChange>> rows;
  for (auto& [key, ofRow] : byRow) rows.push_back(std::move(ofRow));
  // Each row is one task that sends its changes one by one, so a later condition sees the effect
  // of an earlier change. A failed change doesn't stop the next.
  AllAtOnce(&rows, [&](std::vector<EncodedChange>& ofRow) {
    for (EncodedChange& change : ofRow) change.Send(table, isDelete, isChangelog);
  });
}

}  // namespace

void jsonCheckAndPut(Arena* arena, Inode* table, std::span<JsonChange> changes, bool isChangelog) {
  jsonCheckAndHelper(arena, table, changes, false, isChangelog);
}

// The records must be encodable here too, as their parts determine the families that are named in
// the request.
void jsonCheckAndDelete(Arena* arena, Inode* table, std::span<JsonChange> changes,
                        bool isChangelog) {
  jsonCheckAndHelper(arena, table, changes, true, isChangelog);
}

}  // namespace vexa::fs
