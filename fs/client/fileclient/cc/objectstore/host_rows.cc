/*
 * Sends table requests for callers that hold clients, requests and scanners as numbers, and passes
 * the replies back. Each send function stores the caller's argument in the caller's result area
 * and names a callback that matches the request. That callback fills the area with pointers into
 * the library's results, tells the caller, and only then destroys the results and the request.
 * Nothing is copied, so this order is what keeps the rows readable during the completion.
 */
#include "fs/client/fileclient/cc/objectstore/host_rows.h"

#include <cstdlib>
#include <vector>

#include "fs/client/fileclient/cc/libhbase/mutation.h"
#include "fs/client/fileclient/cc/libhbase/vdb.h"

namespace vexa::db {
namespace {

// Errors of tables may be negative, but the gateway expects positive ones.
void Tell(CallbackFunc* cgoCallback, void* cbarg, int err) { cgoCallback(cbarg, std::abs(err)); }

// Describes a result without copying it: key and cells still point into the result, so the row is
// good only until that is destroyed.
VdbResult Lend(hb_result_t result) {
  VdbResult row = {};
  const hb_cell_t** cells = nullptr;
  vdb_result_get_key(result, &row.key, &row.keyLen);
  vdb_result_get_cells(result, &cells, &row.cellCount);
  row.cells = const_cast<hb_cell_t**>(cells);
  return row;
}

// Completes a request with its rows, then destroys the rows. `wa` may be gone after the callback.
void Complete(int err, const hb_result_t* results, size_t count, GniVdbResultsWA* wa) {
  // The caller sees this array through wa->results, so it too is gone once this function returns.
  std::vector<VdbResult> rows(count);
  for (size_t i = 0; i < count; ++i) rows[i] = Lend(results[i]);
  wa->results = rows.data();
  wa->numResults = static_cast<int>(count);
  // The first row's schema version stands for the whole reply. Without rows, schemaVn keeps its
  // earlier value.
  if (count > 0) vdb_result_get_schemavn(results[0], &wa->schemaVn);
  Tell(gniVdbCalls.cgoCallback, wa->cbarg, err);
  for (size_t i = 0; i < count; ++i) vdb_result_destroy(results[i]);
}

// ---- Puts and deletions

// The schema version with which the row was put.
uint64_t SchemaOf(hb_mutation_t mutation) { return PutOf(mutation)->schemaVn; }

// Either argument may be null, as a failed request may have no result.
void Destroy(hb_mutation_t mutation, hb_result_t result) {
  if (result) vdb_result_destroy(result);  // it refers to the mutation
  if (mutation) vdb_mutation_destroy(mutation);
}

void VdbPutCallback(int32_t err, hb_client_t, hb_mutation_t put, hb_result_t result, void* area) {
  auto* const wa = static_cast<GniVdbResultsWA*>(area);
  // Taken from the mutation, so it must be read before Destroy.
  if (!err) wa->schemaVn = SchemaOf(put);
  Tell(gniVdbCalls.cgoCallback, wa->cbarg, err);
  Destroy(put, result);
}

void VdbMsiPutCallback(int32_t err, hb_client_t, hb_mutation_t put, hb_result_t result,
                       void* area) {
  auto* const wa = static_cast<GniMsiPutResultWA*>(area);
  // Cleared first, so a failed put, or one without a result, shows no version from earlier use of
  // the area.
  wa->version = {};
  if (!err) wa->schemaVn = SchemaOf(put);
  if (!err && result) {
    const char* id = nullptr;
    // The put itself succeeded, but a failure to read its version id becomes the error of the
    // request.
    err = vdb_result_get_versionid(result, &id, &wa->version.iov_len);
    wa->version.iov_base = const_cast<char*>(id);
  }
  Tell(gniVdbMsiCalls.cgoCallback, wa->cbarg, err);
  // The version id points into the result, so this has to wait until the caller has been told.
  Destroy(put, result);
}

// ---- Reads

void VdbGetCallback(int32_t err, hb_client_t, hb_get_t get, hb_result_t result, void* area) {
  // A single result is passed as an array of one. Without a result there are 0 rows, and the error
  // code alone tells whether the request failed.
  Complete(err, &result, result ? 1 : 0, static_cast<GniVdbResultsWA*>(area));
  if (get) vdb_get_destroy(get);
}

void VdbMultiGetCallback(int32_t err, hb_client_t, hb_multiget_t get, hb_result_t* results,
                         void* area) {
  // The reply brings no count, so the request's batch size is used; the request must therefore
  // outlive this call.
  Complete(err, results, results ? vdb_multiget_get_batch_size(get) : 0,
           static_cast<GniVdbResultsWA*>(area));
  if (get) vdb_multiget_destroy(get);
}

void HBaseScannerCallback(int32_t err, hb_scanner_t, hb_result_t* results, size_t count,
                          void* area) {
  // Unlike the other requests, the scanner isn't destroyed here, so it can be asked for the next
  // rows.
  Complete(err, results, results ? count : 0, static_cast<GniVdbResultsWA*>(area));
}

}  // namespace

int32_t VdbMutationSend(uint64_t client, uint64_t mutation, void* cbarg, GniVdbResultsWA* wa) {
  // Stored before sending, because the callback reads it and may run before the send returns.
  wa->cbarg = cbarg;
  return vdb_mutation_send(Handle(client), Handle(mutation), VdbPutCallback, wa);
}

// The result area comes before the argument here, the reverse of the other sends. Both are plain
// pointers for the caller, so mind the order.
int32_t VdbMsiPutSend(uint64_t client, uint64_t put, GniMsiPutResultWA* wa, void* cbarg) {
  wa->cbarg = cbarg;
  return vdb_mutation_send(Handle(client), Handle(put), VdbMsiPutCallback, wa);
}

int32_t VdbGetSend(uint64_t client, uint64_t get, void* cbarg, GniVdbResultsWA* wa) {
  wa->cbarg = cbarg;
  return vdb_get_send(Handle(client), Handle(get), VdbGetCallback, wa);
}

int32_t VdbMultiGetSend(uint64_t client, uint64_t multiget, void* cbarg, GniVdbResultsWA* wa) {
  wa->cbarg = cbarg;
  return vdb_multiget_send(Handle(client), Handle(multiget), VdbMultiGetCallback, wa);
}

int32_t VdbScannerNext(uint64_t scanner, void* cbarg, GniVdbResultsWA* wa) {
  wa->cbarg = cbarg;
  return vdb_scanner_next(Handle(scanner), HBaseScannerCallback, wa);
}

}  // namespace vexa::db
