#include "fs/client/ondrel/cc/producer/flushbuffer.h"

#include <algorithm>
#include <cerrno>
#include <limits>
#include <numeric>
#include <utility>

#include "fs/client/fileclient/cc/async/executor.h"
#include "fs/client/fileclient/cc/async/vexa_thread_pool.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/tables/dbclient/putrpc.h"
#include "fs/client/fileclient/cc/tables/dbclient/table.h"
#include "fs/client/ondrel/cc/producer/producer.h"
#include "fs/client/ondrel/cc/producer/sendbuffer.h"
#include "fs/common/clock.h"
#include "fs/common/errors.h"
#include "fs/common/ondrel/keyformat.h"
#include "fs/common/ondrel/messagerow.h"
#include "fs/common/tracepoint.h"
#include "fs/common/xorcrc32.h"
#include "fs/proto/dbserver.pb.h"
#include "fs/proto/ondrel.pb.h"

namespace vexa::fs {

// ---- The rule

int JudgeStreamPut(const PutResponse& reply, bool hasServerTime, std::vector<uint32_t>* sent,
                   std::vector<BatchResult>* results, int* againStatus) {
  // The offsets of the batch's other records follow, and must not overflow.
  constexpr int64_t kLastOffset =
      std::numeric_limits<int64_t>::max() - MessageRowWriter::kMaxMessages;
  const int numRows = static_cast<int>(sent->size());
  if (reply.row_status_size() != numRows || reply.ondrelseqnum_size() != numRows) {
    TRACE(Ondrel, ERROR,
          "FlushWrite: Invalid response: should have rows (%d) == acks (%d) == numseqnums (%d)",
          numRows, reply.row_status_size(), reply.ondrelseqnum_size());
    return EINVAL;
  }
  std::vector<uint32_t> again;
  for (int i = 0; i < numRows; ++i) {
    const uint32_t index = (*sent)[static_cast<size_t>(i)];
    BatchResult& result = (*results)[index];
    switch (const int status = reply.row_status(i)) {
      case 0:
        if (reply.ondrelseqnum(i) > kLastOffset) {
          result.err = EINVAL;
          break;
        }
        result.offset = reply.ondrelseqnum(i);
        if (hasServerTime && i < reply.ondreltimestamp_size()) {
          result.timestamp = reply.ondreltimestamp(i);
        }
        break;
      case EAGAIN:
      case ENODEV:  // the tablet's container isn't on that server
      case ERANGE:  // the tablet doesn't hold the key any more
        again.push_back(index);
        *againStatus = status;
        break;
      case ENOENT:
      case EACCES:
      case EEXIST:
      case EINVAL:
      case ErrTicketExpired:
        result.err = status;
        break;
      default:
        result.err = EINVAL;
    }
  }
  sent->swap(again);
  return 0;
}

// ---- The way of a flush

OndrelFlushBuffer::OndrelFlushBuffer(std::shared_ptr<OndrelSendBuffer> buffer,
                                     ProducerRecordBatch* batches, int numBatches, uint64_t size,
                                     int err)
    : buffer_(std::move(buffer)), batches_(batches), size_(size), err_(err) {
  results_.reserve(static_cast<size_t>(numBatches));
  for (const ProducerRecordBatch* b = batches; b; b = b->next_) {
    results_.push_back({.records = b->records()});
  }
  unsent_.resize(results_.size());
  std::iota(unsent_.begin(), unsent_.end(), 0u);
}

OndrelFlushBuffer::~OndrelFlushBuffer() {
  for (ProducerRecordBatch* b = batches_; b;) delete std::exchange(b, b->next_);
}

WriteBuffer::Target OndrelFlushBuffer::ChooseTarget() {
  if (err_ == 0 && !stream_) err_ = OpenStream();
  if (err_ || unsent_.empty()) return {};
  key_ = MakeKey();
  // The cached one may be newer.
  const TabletRef known = Table::Of(*stream_->inode_).tablets().Find(key_);
  if (known || (tablet_ && !tablet_->Holds(key_))) tablet_ = known;
  return {stream_->vexclient_.get(), (tablet_ ? tablet_->fid_ : stream_->fid()).cid};
}

int OndrelFlushBuffer::FlushWrite(JniEnvSlot) {
  pauseMs_ = Send();
  return err_;
}

// Called when the write queue doesn't use it any more.
void OndrelFlushBuffer::Free(JniEnvSlot) {
  if (pauseMs_ != kDone) return g_WriteQueue.EnqAfter(pauseMs_, this);
  arena_.FreeMem();  // on this thread, which can reuse the memory for its next flush
  AsyncTaskExecutor::Run([this] { RunCallbacks(); });
}

void OndrelFlushBuffer::FailRest(int err) {
  for (const uint32_t i : unsent_) results_[i].err = err;
  unsent_.clear();
}

// Expiry records have another class than the records of Java programs, so they are called
// separately.
void OndrelFlushBuffer::DoCallbacks() {
  const std::span<const BatchResult> all(results_);
  size_t first = 0, end = 0;
  for (const ProducerRecordBatch* b = batches_; b; b = b->next_) {
    ++end;
    if (b->next_ && b->next_->isExpiryMsg() == b->isExpiryMsg()) continue;
    all[first].records->record_->DoCallbacks(all.subspan(first, end - first),
                                             buffer_->target().feedIndex);
    first = end;
  }
}

void OndrelFlushBuffer::RunCallbacks() {
  for (const BatchResult& result : results_) {
    if (err_ == 0 || result.err == ErrTicketExpired) err_ = result.err;
  }
  OndrelProducer& producer = buffer_->producer();
  if (stream_) producer.CloseStream(stream_, err_);
  {
    const RunsCallbacks here;
    DoCallbacks();
  }
  producer.pool().ReleaseClaim(size_);
  buffer_->FlusherDone(this, err_);
  producer.schedule().CheckAndForceFlush();
  delete this;
}

int OndrelFlushBuffer::OpenStream() {
  OndrelProducer& producer = buffer_->producer();
  const SendTarget& target = buffer_->target();
  if (const int err = producer.OpenStreamAndCache(target.streamName(), &stream_)) {
    TRACE(Ondrel, ERROR, "OpenStream in OndrelFlushBuffer constructor failed: %d, topic %s", err,
          target.topicFullName.c_str());
    return err;
  }
  // Another stream may have taken the name.
  return stream_->fid() == target.streamFid ? 0 : ESTALE;
}

// ---- The rows

int OndrelFlushBuffer::Prepare() {
  const ActAs user(stream_->user_);
  SchemaRef schema;
  const TableSchema::Family* family = nullptr;
  const std::string& name = OndrelInternalDefaults::default_instance().cfmessages();
  if (const int err = Table::Of(*stream_->inode_).schema().GetFamily(name, &schema, &family)) {
    TRACE(Ondrel, ERROR, "GetFamilyId in OndrelFlushBuffer constructor failed %d, topic %s", err,
          buffer_->target().topicFullName.c_str());
    return err;
  }
  family_ = static_cast<int32_t>(family->id);
  constexpr uint32_t kNotCompressed = 31;
  const uint32_t compression = schema->clientCompression ? family->compression : kNotCompressed;
  const OndrelTimestampType type = buffer_->timestampType();
  rows_.reserve(results_.size());
  for (const ProducerRecordBatch* b = batches_; b; b = b->next_) {
    BatchResult& result = results_[rows_.size()];
    result.err = Encode(*b, type, compression, &rows_.emplace_back());
    if (b->maxTimestamp() == ProducerRecordBatch::kNoTimestamp && !hasServerTime_) {
      result.timestamp = rows_.back().timestamp;
    }
    if (result.err) {
      TRACE(Ondrel, ERROR, "Error %d during encoding row %zu out of %zu, topic %s", result.err,
            rows_.size(), results_.size(), buffer_->target().topicFullName.c_str());
    }
  }
  std::erase_if(unsent_, [this](uint32_t i) { return results_[i].err != 0; });
  return 0;
}

int OndrelFlushBuffer::Encode(const ProducerRecordBatch& batch, OndrelTimestampType type,
                              uint32_t compression, Row* row) {
  const OndrelConfig& config = buffer_->producer().config();
  MessageRowWriter writer(&arena_, {.timestampType = type,
                                    .maxTimestamp = batch.maxTimestamp(),
                                    .producer = config.clientId(),
                                    .isIdempotent = config.isIdempotentProducer_,
                                    .producerId = batch.idempotentProdId_,
                                    .seqNum = batch.idempotentSeqNum_,
                                    .expiresProducerId = batch.isExpiryMsg(),
                                    .clientCompression = compression});
  for (const RecordCallbackCtx* ctx = batch.records(); ctx; ctx = ctx->next_) {
    ProducerRecordCommon& record = *ctx->record_;
    writer.AddMessage(record.key(), record.value(), record.timestamp());
    for (int i = 0; i < record.numHeaders(); ++i) {
      writer.AddHeader(record.headerKey(i), record.headerVal(i));
    }
  }
  hasServerTime_ = !MessageRowTimestamp(type, batch.maxTimestamp(), clk::WallMs(), &row->timestamp);
  return writer.Finish(&row->value);
}

// The form of keys that servers want may change with every reply.
std::string OndrelFlushBuffer::MakeKey() const {
  const SendTarget& target = buffer_->target();
  Arena arena(ArenaDbg::TagOndrel);
  const StringRef key =
      OndrelKeyFormat(&arena).EncodeMsgKey(target.topicName(), target.feedId, target.topicUniq,
                                           stream_->vexclient_->dbStreamsV6SupportEnabled.load());
  return std::string(key.view());
}

// ---- Sending

int64_t OndrelFlushBuffer::Send() {
  // Not before: many buffers may wait for their servers.
  if (err_ == 0 && rows_.empty()) err_ = Prepare();
  if (err_) {
    if (err_ == ESTALE)
      buffer_->producer().RefreshTopicMetadataForTopic(buffer_->target().topicFullName);
    FailRest(err_);
    return kDone;
  }
  if (unsent_.empty()) return kDone;
  const ActAs user(stream_->user_);
  int err = 0;
  if (!tablet_) {
    // Its server may be another one, so the buffer has to go there through the queue.
    err = Table::Of(*stream_->inode_).tablets().GetTabletEntry(key_, &tablet_);
    if (err == 0) return 0;
    TRACE(Ondrel, ERROR, "GetTabletEntry in OndrelFlushBuffer constructor failed: %d, topic %s",
          err, buffer_->target().topicFullName.c_str());
  } else if (why_.IsFinal(staleTablet_, tablet_->fid_)) {
    err = why_.error;
  }
  if (err == 0) return SendRows();
  // The stream may be gone, or another one may have its name.
  if (IsStreamGone(err)) {
    buffer_->producer().CloseStream(stream_, ESTALE);
    buffer_->producer().RefreshTopicMetadataForTopic(buffer_->target().topicFullName);
  }
  FailRest(err);
  return kDone;
}

void OndrelFlushBuffer::FillRequest(PutRequest* request, std::vector<iovec>* iov) {
  for (const uint32_t index : unsent_) {
    const Row& row = rows_[index];
    CompressedRow& described = *request->add_compressedrows();
    described.set_compressedkeylength(static_cast<uint32_t>(key_.size()));
    described.set_payloadlength(static_cast<uint32_t>(key_.size() + row.value.size()));
    described.set_crc(XorCrc32::Compute(key_.data(), key_.size()) ^
                      XorCrc32::Compute(row.value.data(), row.value.size(), key_.size()));
    if (!hasServerTime_) described.set_timestamp(row.timestamp);
    FamilyValueIndex& family = *described.add_families();
    family.set_id(family_);
    family.set_length(static_cast<uint32_t>(row.value.size()));
    iov->push_back({const_cast<char*>(key_.data()), key_.size()});
    iov->push_back({const_cast<char*>(row.value.data()), row.value.size()});
  }
}

int64_t OndrelFlushBuffer::SendRows() {
  OndrelProducer& producer = buffer_->producer();
  VexClient& client = *stream_->vexclient_;
  SchemaCache& schema = Table::Of(*stream_->inode_).schema();
  PutRequest request;
  PutResponse reply;
  if (const int err = client.AddCredentials(request.mutable_creds())) {
    TRACE(Ondrel, ERROR, "Failed to get credentials for OndrelFlushBuffer: %d, topic %s", err,
          buffer_->target().topicFullName.c_str());
    FailRest(err);
    return kDone;
  }
  if (producer.isChangelog()) request.set_isreplop(true);
  request.set_producerid(producer.config().clientIdNum());
  request.set_schemaversion(schema.version());
  std::vector<iovec> iov;
  FillRequest(&request, &iov);

  int err = DBPutRPC(stream_->inode_.get(), tablet_->fid_, &request, &reply,
                     static_cast<int>(iov.size()), iov.data());
  if (reply.schemaversionold() && request.schemaversion() == schema.version()) {
    schema.StartUpdate(stream_);
  }
  if (reply.dbstreamsv6supportenabled()) client.dbStreamsV6SupportEnabled = true;
  if (reply.topicmetaold()) producer.RefreshTopicMetadataForTopic(buffer_->target().topicFullName);
  const bool isHard = client.mountMode().IsHard();
  if (err) {
    const TabletVerdict verdict = JudgeTabletReply(err, isHard, clk::MonoMs(), &tries_);
    if (verdict.step != TabletStep::kDone) return PauseFor(verdict);
    if (err == EOPNOTSUPP) {
      TRACE(Ondrel, ERROR,
            "FlushWrite: Cannot perform put operation since the bulkload attribute is set on the "
            "stream %s, tablet %u.%u.%u",
            stream_->streamName_.c_str(), tablet_->fid_.cid, tablet_->fid_.cinum,
            tablet_->fid_.uniq);
    } else {
      TRACE(Ondrel, ERROR,
            "FlushWrite: DBPutRPC failed with error %d: calling callbacks, topic %s, partition %d",
            err, buffer_->target().topicFullName.c_str(), buffer_->target().feedIndex);
    }
    FailRest(err);
    return kDone;
  }
  int againStatus = 0;
  const size_t numSent = unsent_.size();
  err = JudgeStreamPut(reply, hasServerTime_, &unsent_, &results_, &againStatus);
  if (err) FailRest(err);
  if (unsent_.empty()) return kDone;
  if (unsent_.size() < numSent) tries_ = {};  // pauses grow only without progress
  const TabletVerdict verdict = JudgeRowStatus(againStatus, isHard, clk::MonoMs(), &tries_);
  if (verdict.step != TabletStep::kDone) return PauseFor(verdict);
  FailRest(verdict.error);
  return kDone;
}

int64_t OndrelFlushBuffer::PauseFor(const TabletVerdict& verdict) {
  why_ = {};
  if (verdict.step == TabletStep::kLookUp) {
    Table::Of(*stream_->inode_).tablets().InvalidateTabletEntry(*tablet_);
    why_ = verdict;
    staleTablet_ = tablet_->fid_;
    tablet_ = nullptr;
  }
  return verdict.delayMs;
}

}  // namespace vexa::fs
