/*
 * Runs jobs either directly or on dispatch threads and reports each result through a callback. The
 * public calls store their arguments in the work area and pass a static worker function to Start,
 * which calls it at once or posts RunOnThread to one of the thread queues. RunOnThread calls the
 * worker and sends the completion back to the queue that Fill recorded. The job and its completion
 * travel in the same globWA, so a work area can carry only one job at a time.
 */
#include "fs/common/compression.h"

#include <google/protobuf/message_lite.h>
#include <pthread.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstdio>

#include "fs/common/security.h"
#include "fs/common/thread.h"
#include "fs/common/workerpool.h"
#include "fs/common/xorcrc32.h"

namespace vexa::fs {

int Compression::Initialize(int numThreads, const char* processName, int instance,
                            bool isFileServer) {
  instanceId_ = instance;
  char self[16] = "";
  if (!processName) {
    pthread_getname_np(pthread_self(), self, sizeof(self));
    processName = self;
  }
  // With a count of zero or less no thread starts, numThreads_ stays 0, and Start runs jobs on the
  // caller's thread.
  for (int i = 0; i < std::min(numThreads, kMaxThreads); ++i) {
    char name[64];
    if (isFileServer) {
      snprintf(name, sizeof(name), "brenn%d.Compr%d", instance, i);
    } else {
      snprintf(name, sizeof(name), "%.15sCompr%d", processName, i);
    }
    const int rc = StartThread(name, [instance, i] {
      if (GlobalDispatch::SetMyCpuQid(GlobalDispatch::CpuQ_Compress1 + i, instance)) {
        GlobalDispatch::Dispatch(true);
      }
    });
    if (rc) return rc;
    // Counted one by one, so that after a failed start NextQid picks only queues whose threads
    // were started.
    numThreads_ = i + 1;
  }
  return 0;
}

// Each calling queue uses the threads in turn.
int Compression::NextQid() {
  const uint32_t call = numCalls_[MyCpuQid()].fetch_add(1, std::memory_order_relaxed) + 1;
  return GlobalDispatch::CpuQ_Compress1 + static_cast<int>(call % numThreads_);
}

void Compression::Start(bool atOnce, CompressionWA::Worker worker, void* workerArg,
                        DispatchCallback cb, void* cbarg, CompressionWA* wa) {
  // On this path the work area isn't filled and the job isn't counted as in flight. The callback
  // comes last, since it may free the work area.
  if (atOnce || numThreads_ == 0) {
    const int err = worker(workerArg, CreateCompressScratchMem());
    if (cb) cb(cbarg, err);
    return;
  }
  Fill(worker, workerArg, cb, cbarg, wa);
  // Must be the last step: once posted, the job can finish on the other thread and the work area
  // can be gone before this call returns.
  GlobalDispatch::ExecuteAtInstance(instanceId_, NextQid(), RunOnThread, wa, 0, &wa->globWA);
}

void Compression::Fill(CompressionWA::Worker worker, void* workerArg, DispatchCallback cb,
                       void* cbarg, CompressionWA* wa) {
  wa->worker = worker;
  wa->workerArg = workerArg;
  wa->cb = cb;
  wa->cbarg = cbarg;
  wa->cbQid = MyCpuQid();
  wa->cbInstance = MyInstance();
  wa->service = this;
  // Counted before the job is posted. Otherwise a fast thread could subtract first, and the
  // unsigned count would wrap for a moment.
  ++inflightOps_;
}

void Compression::RunOnThread(void* arg, int) {
  CompressionWA* wa = static_cast<CompressionWA*>(arg);
  const int err = wa->worker(wa->workerArg, CreateCompressScratchMem());
  // The completion may free the work area: nothing may touch it after that.
  --wa->service->inflightOps_;
  if (!wa->cb) return;
  if (wa->cbQid == GlobalDispatch::CpuQ_None) {
    wa->cb(wa->cbarg, err);
  } else {
    GlobalDispatch::ExecuteAtInstance(wa->cbInstance, wa->cbQid, wa->cb, wa->cbarg, err,
                                      &wa->globWA);
  }
}

void Compression::RunWorker(void* workerArg, CompressionWA::Worker worker, DispatchCallback cb,
                            void* cbarg, CompressionWA* wa) {
  Start(false, worker, workerArg, cb, cbarg, wa);
}

// The job counts as in flight during the delay too. ArmTimer receives only the work area, so the
// delay has to be stored there before posting.
void Compression::AddTimed(uint64_t ms, void* workerArg, CompressionWA::Worker worker,
                           DispatchCallback cb, void* cbarg, CompressionWA* wa) {
  Fill(worker, workerArg, cb, cbarg, wa);
  wa->afterMilliSecs = ms;
  // NextQid can't be used without threads, so the worker pool waits and then runs RunOnThread, for
  // which globWA is filled by hand.
  if (numThreads_ == 0) {
    wa->globWA.cb = RunOnThread;
    wa->globWA.arg = wa;
    wa->globWA.err = 0;
    WorkerPool::RunAfter(static_cast<int64_t>(ms), &wa->globWA);
  } else {
    GlobalDispatch::ExecuteAtInstance(instanceId_, NextQid(), ArmTimer, wa, 0, &wa->globWA);
  }
}

// Runs on the chosen compression thread. GlobalDispatch::AddTimed is given no queue, so the timer
// is set from the thread that is to do the work.
void Compression::ArmTimer(void* arg, int) {
  CompressionWA* wa = static_cast<CompressionWA*>(arg);
  GlobalDispatch::AddTimed(wa->afterMilliSecs, RunOnThread, wa, 0, &wa->globWA);
}

void Compression::Compress(uint32_t type, const uint8_t* in, uint32_t inLen, const iovec* out,
                           int nOut, uint16_t* retLen, uint32_t* crc, DispatchCallback cb,
                           void* cbarg, CompressionWA* wa) {
  wa->compressionType = type;
  // The cast is needed because `buf` is the input here but the output in Decompress. DoCompress
  // passes it on as input only.
  wa->buf = const_cast<uint8_t*>(in);
  wa->buflen = inLen;
  wa->iov = out;
  wa->nIov = nOut;
  wa->retlen = retLen;
  wa->crcOut = crc;
  // 16384 bytes are still compressed at once; 16385 are posted if there are threads.
  Start(inLen <= MinLenForCtxSwitch, DoCompress, wa, cb, cbarg, wa);
}

int Compression::DoCompress(void* arg, CompressorScratchMem* scratch) {
  const CompressionWA* wa = static_cast<CompressionWA*>(arg);
  return Compressor::Compress(wa->compressionType, wa->buf, wa->buflen, wa->iov, wa->nIov,
                              wa->retlen, wa->crcOut, scratch);
}

void Compression::Decompress(uint32_t type, const iovec* in, int nIn, uint8_t* out, uint32_t outLen,
                             DispatchCallback cb, void* cbarg, CompressionWA* wa) {
  wa->compressionType = type;
  wa->iov = in;
  wa->nIov = nIn;
  wa->buf = out;
  wa->buflen = outLen;
  // Reset because the work area may have served DecompressAndVerifyCRC before.
  wa->verifyCRC = false;
  // The size of the output decides here, not that of the compressed input.
  Start(outLen <= MinLenForCtxSwitch, DoDecompress, wa, cb, cbarg, wa);
}

void Compression::DecompressAndVerifyCRC(uint32_t type, const iovec* in, int nIn, uint8_t* out,
                                         uint32_t outLen, uint32_t crc, DispatchCallback cb,
                                         void* cbarg, CompressionWA* wa) {
  wa->compressionType = type;
  wa->iov = in;
  wa->nIov = nIn;
  wa->buf = out;
  wa->buflen = outLen;
  wa->verifyCRC = true;
  wa->crc = crc;
  // Goes to a thread whatever the size, unless there are none.
  Start(false, DoDecompress, wa, cb, cbarg, wa);
}

int Compression::DoDecompress(void* arg, CompressorScratchMem* scratch) {
  const CompressionWA* wa = static_cast<CompressionWA*>(arg);
  // The checksum covers the compressed input, so it is checked before anything is written to the
  // output.
  if (wa->verifyCRC && !XorCrc32::VerifyCRC(wa->iov, wa->nIov, wa->crc)) return EBADE;
  const int rc = Compressor::Decompress(wa->compressionType, wa->iov, wa->nIov, wa->buf,
                                        static_cast<int>(wa->buflen), scratch);
  // Turns the codec's negative errors positive: -5 becomes 5. Any other result becomes 0, so a
  // length that the codec returns is not passed on.
  return rc < 0 ? -rc : 0;
}

void Compression::Encrypt(const Key* key, const uint8_t* in, uint32_t inLen, uint8_t* out,
                          uint32_t outCapacity, int* encryptedLength, DispatchCallback cb,
                          void* cbarg, SecurityWA* wa) {
  // The vectors lie in the work area, not on the stack, because a posted job reads them after this
  // function has returned.
  wa->buffers[0] = {const_cast<uint8_t*>(in), inLen};
  wa->buffers[1] = {out, outCapacity};
  Encrypt(key, &wa->buffers[0], 1, &wa->buffers[1], 1, encryptedLength, cb, cbarg, wa);
}

void Compression::Decrypt(const Key* key, const uint8_t* in, uint32_t inLen, uint8_t* out,
                          uint32_t outCapacity, int* decryptedLength, DispatchCallback cb,
                          void* cbarg, SecurityWA* wa) {
  wa->buffers[0] = {const_cast<uint8_t*>(in), inLen};
  wa->buffers[1] = {out, outCapacity};
  Decrypt(key, &wa->buffers[0], 1, &wa->buffers[1], 1, decryptedLength, cb, cbarg, wa);
}

void Compression::EncryptDecryptCommon(bool isEncrypt, const Key* key, const iovec* in, int numIn,
                                       const iovec* out, int numOut, int* retlen,
                                       DispatchCallback cb, void* cbarg, SecurityWA* wa) {
  wa->isEncrypt = isEncrypt;
  wa->key = key;
  wa->inIov = in;
  wa->inIovLen = numIn;
  wa->outIov = out;
  wa->outIovLen = numOut;
  // This is SecurityWA's own `int*` member, which hides the 16-bit `retlen` of the base class.
  wa->retlen = retlen;
  // Summed in 64 bits: two parts of 2 GiB would add up to 0 in 32 bits and run on the caller's
  // thread. Parts count together, so two of 10000 bytes are posted.
  uint64_t len = 0;
  for (int i = 0; i < numIn; ++i) len += in[i].iov_len;
  Start(len <= MinLenForCtxSwitch, DoSeal, wa, cb, cbarg, wa);
}

int Compression::DoSeal(void* arg, CompressorScratchMem*) {
  const SecurityWA* wa = static_cast<SecurityWA*>(arg);
  return wa->isEncrypt ? Security::Encrypt(wa->key, wa->inIov, wa->inIovLen, wa->outIov,
                                           wa->outIovLen, wa->retlen)
                       : Security::Decrypt(wa->key, wa->inIov, wa->inIovLen, wa->outIov,
                                           wa->outIovLen, wa->retlen);
}

void Compression::SerializeResponse(const google::protobuf::MessageLite* msg, uint8_t* buf,
                                    uint32_t bufLen, uint32_t* actualLen, DispatchCallback cb,
                                    void* cbarg, CompressionWA* wa) {
  wa->msgObj = msg;
  wa->buf = buf;
  wa->buflen = bufLen;
  wa->actualLen = actualLen;
  // The size is known only after the worker has walked the message, so the job can't be judged
  // small here and goes to a thread if there is one.
  Start(false, DoSerialize, wa, cb, cbarg, wa);
}

int Compression::DoSerialize(void* arg, CompressorScratchMem*) {
  const CompressionWA* wa = static_cast<CompressionWA*>(arg);
  // Must come before the serialising call, which relies on the sizes that ByteSizeLong caches in
  // the message. The message must not change in between.
  const size_t size = wa->msgObj->ByteSizeLong();
  *wa->actualLen = static_cast<uint32_t>(std::min<size_t>(size, UINT32_MAX));
  // Nothing is written in this case. A message of 5000 bytes with a buffer of 4096 gives ENOMEM
  // and an `actualLen` of 5000, so the caller can retry with enough room.
  if (size > wa->buflen || size > INT_MAX) return ENOMEM;
  wa->msgObj->SerializeWithCachedSizesToArray(wa->buf);
  return 0;
}

}  // namespace vexa::fs
