/*
 * Changes a single row by a conditional put, an increment or an append, each with its own RPC
 * instead of the table's put buffers. An operation checks its input and fills a request, then
 * flushes buffered puts of the same row if asked, and lets CallForRow make the call with a tablet.
 * The flush comes right before the call, so input found invalid leaves the buffers alone, and the
 * row's buffered puts go out ahead of the change.
 */
#include "fs/client/fileclient/cc/tables/operations/row.h"

#include <cerrno>
#include <string>

#include "fs/client/fileclient/cc/tables/api_common/api_common.h"
#include "fs/client/fileclient/cc/tables/api_common/row_writer.h"
#include "fs/client/fileclient/cc/tables/dbclient/rowrpc.h"
#include "fs/client/fileclient/cc/tables/operations/row_request.h"
#include "fs/client/fileclient/cc/tables/puts/puts.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/common/xorcrc32.h"
#include "fs/proto/dbserver.pb.h"

namespace vexa::fs {

// Without buffers there is nothing to flush, so a table that has had no puts is left as it is.
void FlushRow(Inode* table, const StringRef& key) {
  if (TablePuts* const puts = Table::Of(*table).putsIfAny()) puts->FlushRange({key});
}

void TraceRowFailure(const RowCallName& name, int err) {
  if (err == EOPNOTSUPP) {
    TRACE(ApiCommon, ERROR, "Cannot perform %s since the bulkload attribute is set on the table %s",
          name.operation, name.table->name()->c_str());
  } else {
    TRACE(ApiCommon, ERROR, "Error in %s operation for table %s, error: %s(%d)", name.operation,
          name.table->name()->c_str(), STRERROR(err), err);
  }
}

// ---- Check and put

// Fills in the change to make.
static int FillMutation(ApiCommonPut* put, bool isJson, CheckAndPutRequest* request) {
  // The key has to be in the request already, because the checksum covers it.
  const std::string& key = request->key();
  const bool isDelete = IsRowDelete(put->getType());
  request->set_putisdelete(isDelete);
  uint32_t crc = XorCrc32::Compute(key.data(), key.size());
  if (!isDelete) {
    // The writer appends straight to the request, so the encoded row isn't copied once more.
    std::string* const data = request->mutable_putdata();
    data->reserve(put->getRowSize());
    RowWriter writer(AppendToString, data, isJson);
    writer.Reset();
    if (put->encodeRow(&writer) != 0) return EINVAL;
    for (const RowWriter::Family& family : writer.families) {
      FamilyValueIndex* const index = request->add_putfamilies();
      index->set_id(family.id);
      index->set_length(family.length);
    }
    crc ^= XorCrc32::Compute(data->data(), data->size(), key.size());
  }
  // For a delete this is the key's checksum alone; otherwise the encoded row's is mixed in by XOR.
  request->set_putcrc(crc);
  return 0;
}

// The request has one key, condition.key, for both the check and the change. A result of 0 doesn't
// tell whether the condition held; for that, the caller has to look at the put's status, which is
// set here only if the reply says that the put was executed.
int apiCommonCheckAndPutOrDeleteRPC(ApiCommonPut* put, Inode* table, bool shouldFlush,
                                    const CellCondition& condition) {
  const RowCallName name{"checkAndPutOrDelete", table};
  if (IsBufferedPut(put->getType())) {
    TRACE(ApiCommon, ERROR, "CheckAndPutOrDelete does not support buffered put, the put type is %d",
          put->getType());
    return EINVAL;
  }
  std::shared_ptr<const TableSchema> schema;
  if (const int err = GetSchema(&Table::Of(*table), &schema)) return err;

  CheckAndPutRequest request;
  CheckAndPutResponse reply;
  request.set_key(condition.key.data(), condition.key.size());
  if (condition.family) request.set_family(*condition.family);
  if (condition.column) request.set_qualifier(condition.column->data(), condition.column->size());
  if (condition.value) request.set_value(condition.value->data(), condition.value->size());
  if (FillMutation(put, schema->json, &request) != 0) {
    TRACE(ApiCommon, ERROR, "Invalid CheckAndPutOrDelete request for table %s",
          table->name()->c_str());
    return EINVAL;
  }

  if (shouldFlush) FlushRow(table, condition.key);
  const int err = CallForRow(name, condition.key, &request, &reply, [&](const Fid& tablet) {
    return DBCheckAndPutRPC(table, tablet, &request, &reply);
  });
  if (reply.executedput()) put->setStatus(true);
  return err;
}

// ---- Increment and append

int apiCommonIncrement(ApiCommonIncrement* increment, Inode* table, bool shouldFlush) {
  const RowCallName name{"increment", table};
  std::shared_ptr<const TableSchema> schema;
  if (const int err = GetSchema(&Table::Of(*table), &schema)) return err;

  IncrementRequest request;
  IncrementResponse reply;
  const StringRef key = increment->getKey();
  request.set_key(key.data(), key.size());
  increment->encodeRowConstraintMsg(request.mutable_constraint(), schema->json, schema->ondrel);
  increment->encodeIncDeltas(&request);

  if (shouldFlush) FlushRow(table, key);
  int err = CallForRow(name, key, &request, &reply, [&](const Fid& tablet) {
    return DBIncrementRPC(table, tablet, &request, &reply);
  });
  if (err) return err;
  err = increment->processResponse(reply);
  // Only an error from processResponse is traced here; one from CallForRow has already been
  // returned.
  if (err) TraceRowFailure(name, err);
  return err;
}

// Takes only TYPE_PUT_ROW and fetches no schema. Without `needResult`, the reply's values are
// neither counted nor passed to the put.
int apiCommonAppend(ApiCommonPut* put, Inode* table, bool shouldFlush, bool needResult) {
  const RowCallName name{"append", table};
  if (put->getType() != TYPE_PUT_ROW) return EINVAL;
  AppendRequest request;
  AppendResponse reply;
  const StringRef key = put->getKey();
  request.set_key(key.data(), key.size());
  request.set_needresults(needResult);
  if (const int err = put->readKeyValues(request.mutable_constraint(), &request)) {
    TRACE(ApiCommon, ERROR, "Error in reading KeyValues from VexaPut");
    return err;
  }

  if (shouldFlush) FlushRow(table, key);
  const int err = CallForRow(name, key, &request, &reply, [&](const Fid& tablet) {
    return DBAppendRPC(table, tablet, &request, &reply);
  });
  if (err || !needResult) return err;
  // There has to be one new value for each that was sent, so 3 sent and 2 returned is an error.
  // The call itself has succeeded by then, so EBADMSG doesn't mean that nothing was appended.
  if (reply.newvalues_size() != request.values_size()) {
    TRACE(ApiCommon, ERROR, "Invalid response for append requested (%d),returned (%d)",
          request.values_size(), reply.newvalues_size());
    return EBADMSG;
  }
  return put->processResponse(reply);
}

}  // namespace vexa::fs
