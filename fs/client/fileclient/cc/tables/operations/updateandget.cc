/*
 * Sends conditional changes of one row to its tablet and repeats them until the row's answer is
 * final or the tries run out. Both public functions encode the request once into an IovBuffer and
 * then nest two loops: CallForRow finds the tablet, and RowUpdate repeats the request there while
 * the row is busy. An ERANGE status leaves the inner loop, so that the tablet can be looked up
 * again for the same payload. Puts and documents differ in the layout of the payload and in what
 * the caller's object is told.
 */
#include <cerrno>
#include <functional>
#include <string>
#include <string_view>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/tables/api_common/api_common.h"
#include "fs/client/fileclient/cc/tables/dbclient/rowrpc.h"
#include "fs/client/fileclient/cc/tables/operations/row.h"
#include "fs/client/fileclient/cc/tables/operations/row_request.h"
#include "fs/client/fileclient/cc/tables/puts/iovbuffer.h"
#include "fs/common/arena.h"
#include "fs/common/clock.h"
#include "fs/common/rowfmt/docfamilies.h"
#include "fs/common/rowfmt/rowcol.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/dbserver.pb.h"

namespace vexa::fs {
namespace {

// The result of the request, and the row's status if there was an answer.
struct UpdateOutcome {
  int err = 0;
  int status = 0;
};

// Sends an update until the row's status is final, because the server may be busy with the row. If
// its tablet has been split, returns ERANGE, and the caller looks up the new tablet.
class RowUpdate {
 public:
  explicit RowUpdate(VexClient* client) : client_(*client) {}

  // An `err` from `sendOnce` ends the loop at once and isn't counted. Only the statuses EAGAIN and
  // ERANGE count as tries; another status is final and is returned as it is.
  int Send(const std::function<UpdateOutcome()>& sendOnce) {
    constexpr int kMaxRetries = 16;
    TabletTries tries;
    for (;;) {
      const UpdateOutcome outcome = sendOnce();
      if (outcome.err) return outcome.err;
      if (outcome.status != EAGAIN && outcome.status != ERANGE) return outcome.status;
      // The count belongs to the object, not to this call, so it goes on when CallForRow comes
      // back with another tablet. For example, 10 EAGAIN and 5 ERANGE leave one more try, and a
      // 16th such status gives EINVAL.
      if (++retries_ == kMaxRetries) {
        TRACE(ApiCommon, ERROR, "FATAL : Too many retries");
        return EINVAL;
      }
      // Comes after the count, so that a tablet that keeps splitting can't cause endless tries.
      if (outcome.status == ERANGE) return ERANGE;
      const TabletVerdict verdict =
          JudgeRowStatus(outcome.status, client_.mountMode().IsHard(), clk::MonoMs(), &tries);
      if (verdict.step == TabletStep::kDone) return verdict.error;
      clk::SleepMs(verdict.delayMs);
    }
  }

 private:
  VexClient& client_;
  int retries_ = 0;
};

// ---- Binary rows

int FillUpdate(const std::vector<ApiCommonPut*>& puts, const RowCondition& condition,
               const TableSchema& schema, UpdateAndGetRequest_RowWithCondition* row,
               IovBuffer* payload) {
  row->set_checkfornonexist(condition.checkForNonExist);
  RowConstraint* const columns = row->mutable_checkconstraint();
  if (condition.columns) {
    condition.columns->encodeRowConstraintMsg(columns, schema.json, schema.ondrel);
  }
  // Set after the encoding, so that it holds whatever encodeRowConstraintMsg has written.
  columns->set_readallcfs(false);
  return payload->PrepareCompressedRowWithCond(condition.key, condition.filter.view(), puts, row,
                                               false);
}

// ---- Documents

int FillUpdate(const DocumentUpdate& update, UpdateAndGetRequest_RowWithCondition* row,
               IovBuffer* payload) {
  // The payload must be empty here, because a check below compares its size with the key's. It
  // gets the key, the records and the condition, in this order. With a key of 10 bytes, records of
  // 100 and 50 and a condition of 40, the payload length is 200, and the other lengths tell where
  // each part ends.
  CompressedRow* const change = row->add_mutations();
  change->set_isdelete(update.isDelete);
  change->set_compressedkeylength(static_cast<uint32_t>(update.key.size()));
  payload->AddBytes(update.key.data(), update.key.size());
  for (const DocumentUpdate::Part& part : update.parts) {
    // A family without a record gets the content of jsondeleteCFBuf() instead. When the whole
    // document is deleted, this isn't needed, and no families are listed either.
    const bool isGone = part.record.empty() && !update.isDelete;
    const StringRef record = isGone ? jsondeleteCFBuf() : part.record;
    // Compares with the room that is left, because a sum of the sizes might wrap.
    if (record.size() > IovBuffer::kMaxBytes - payload->bytesCopied()) return E2BIG;
    payload->AddBytes(record.data(), record.size());
    if (update.isDelete) continue;
    FamilyValueIndex* const family = change->add_families();
    family->set_id(static_cast<int32_t>(part.family));
    family->set_length(static_cast<uint32_t>(record.size()));
  }
  const StringRef& condition = update.condition;
  // True if there is neither a byte of a record nor a condition, so that the key stands alone.
  // This also refuses to delete a document without any condition or record.
  if (payload->bytesCopied() + condition.size() == update.key.size()) {
    TRACE(ApiCommon, ERROR, "Invalid condition and records fields.");
    return EINVAL;
  }
  if (condition.size() > IovBuffer::kMaxBytes - payload->bytesCopied()) return E2BIG;
  payload->AddBytes(condition.data(), condition.size());
  row->set_ismutation(update.isMutationRecord);
  row->set_filtermsglength(static_cast<uint32_t>(condition.size()));
  // Length and checksum include the condition, unlike those of binary rows.
  change->set_payloadlength(static_cast<uint32_t>(payload->bytesCopied()));
  change->set_crc(payload->ComputeCRC(0));

  const StringRef& wanted = update.readConstraint;
  // Without a constraint the field stays unset, because mutable_readconstraint() would create it.
  if (wanted.empty() || row->mutable_readconstraint()->ParseFromArray(
                            wanted.data(), static_cast<int>(wanted.size()))) {
    return 0;
  }
  TRACE(ApiCommon, ERROR, "Failed to parse the rowconstraint");
  return EINVAL;
}

// Converts the row's status into the error that is reported for documents.
int JudgeDocument(const UpdateAndGetResponse_Row& row) {
  // EAGAIN and ERANGE must pass unchanged, since RowUpdate::Send acts on them. If the condition
  // held, a status outside the list becomes EINVAL, for example ENOSPC. If it didn't hold, the
  // status is returned as it is.
  const int status = row.update_status();
  const bool held = row.condition_status() == 0;
  if (!held || status == 0 || status == EAGAIN || status == ERANGE || status == EACCES) {
    return status;
  }
  return EINVAL;
}

int UpdateDocument(ApiCommonUpdateAndGet* object, Inode* table, bool shouldFlush,
                   const DocumentUpdate& update) {
  const RowCallName name{"UpdateAndGet", table};
  // Comes before the request, so that the condition is checked after the caller's earlier puts.
  if (shouldFlush) FlushRow(table, update.key);
  UpdateAndGetRequest request;
  UpdateAndGetResponse reply;
  IovBuffer payload;
  if (update.isChangelog) request.set_isreplop(true);
  if (const int err = FillUpdate(update, request.add_rows(), &payload)) return err;
  std::vector<iovec> iov;
  payload.Map(0, payload.bytesCopied(), &iov);

  // Created outside the lambda, so that all tablets tried share one count of retries.
  RowUpdate row(table->client());
  return CallForRow(name, update.key, &request, &reply, [&](const Fid& tablet) {
    return row.Send([&]() -> UpdateOutcome {
      const int err = DBJsonUpdateAndGetRPC(table, tablet, &request, &reply,
                                            static_cast<int>(iov.size()), iov.data());
      // Runs for failed tries too, before `err` is looked at.
      object->processResponse(reply);
      if (err) return {.err = err};
      if (reply.rows_size() != 1) {
        TRACE(ApiCommon, ERROR, "Invalid response for table %s, requested  = 1, response = %d",
              table->name()->c_str(), reply.rows_size());
        return {.err = EINVAL};
      }
      // Called even when the condition held, because an earlier try may have reported the opposite.
      object->setConditionSuccess(reply.rows(0).condition_status() == 0);
      return {.status = JudgeDocument(reply.rows(0))};
    });
  });
}

}  // namespace

int apiCommonUpdateAndGetRPC(ApiCommonUpdateAndGet* object, Inode* table, bool shouldFlush,
                             const DocumentUpdate& update) {
  const int err = UpdateDocument(object, table, shouldFlush, update);
  // The object gets the errno itself, while the first put in the function below gets a bool.
  object->setStatus(err);
  return err;
}

int apiCommonUpdateAndGetRPC(const std::vector<ApiCommonPut*>& puts, Inode* table, bool shouldFlush,
                             const RowCondition& condition, bool isChangelog) {
  if (puts.empty()) return EINVAL;
  const RowCallName name{"UpdateAndGet", table};
  UpdateAndGetRequest request;
  UpdateAndGetResponse reply;
  IovBuffer payload;
  std::shared_ptr<const TableSchema> schema;
  if (isChangelog) request.set_isreplop(true);
  int err = GetSchema(&Table::Of(*table), &schema);
  if (err == 0) err = FillUpdate(puts, condition, *schema, request.add_rows(), &payload);
  // Comes after the encoding, so that a request that can't be built doesn't wait for a flush.
  if (err == 0 && shouldFlush) FlushRow(table, condition.key);

  bool held = false;
  if (err == 0) {
    std::vector<iovec> iov;
    payload.Map(0, payload.bytesCopied(), &iov);
    RowUpdate row(table->client());
    err = CallForRow(name, condition.key, &request, &reply, [&](const Fid& tablet) {
      return row.Send([&]() -> UpdateOutcome {
        // Cleared for each try, or a failed send would leave the answer of the try before it.
        held = false;
        const int sendErr = DBUpdateAndGetRPC(table, tablet, &request, &reply,
                                              static_cast<int>(iov.size()), iov.data());
        if (sendErr || reply.rows_size() == 0) return {.err = sendErr};
        held = reply.rows(0).condition_status() == 1;
        // Here 1 means that the condition held, while documents use 0. If it didn't hold, the
        // update status is ignored, and the 0 ends the retries without an error.
        return {.status = held ? reply.rows(0).update_status() : 0};
      });
    });
  }
  // Both are needed, because the condition may have held in a try whose update then failed, for
  // example with EINVAL after too many retries.
  puts.front()->setStatus(held && err == 0);
  return err;
}

}  // namespace vexa::fs
