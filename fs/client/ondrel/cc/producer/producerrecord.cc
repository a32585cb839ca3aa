#include "fs/client/ondrel/cc/producer/producerrecord.h"

namespace vexa::fs {

void ProducerRecordC::DoCallbacks(std::span<const BatchResult> batches, int partition) {
  for (const BatchResult& batch : batches) {
    int64_t offset = batch.err ? -1 : batch.offset;
    for (const RecordCallbackCtx* next = batch.records; next;) {
      const RecordCallbackCtx ctx = *next;
      next = ctx.next_;
      // From here on the program may send the record again, or destroy it.
      static_cast<ProducerRecordC*>(ctx.record_)->ClearInUse();
      ctx.cb_(batch.err, ToHandle(ctx.record_), partition, offset, ctx.ctx_);
      if (offset >= 0) ++offset;
    }
  }
}

}  // namespace vexa::fs
