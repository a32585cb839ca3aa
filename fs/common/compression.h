// Runs work that would hold up a scheduler queue: compressing, sealing, serialising, or any
// function. Up to five threads do it; they serve queues 15 to 19 of one RPC instance. A host
// program starts them with Initialize; the library itself never does. Small jobs run at once on the
// caller's thread, and so do all jobs while there are no threads.
//
// Each job has a work area, filled by the call, and ends with cb(cbarg, err). If the job ran at
// once, that happens before the call returns; otherwise on the caller's queue, or on the thread
// that did the work if the caller serves no queue. Until then the work area, buffers and vectors
// belong to the job. Errors are positive, except for Compress, which passes on the codec's result.
#pragma once

#include <sys/uio.h>

#include <atomic>
#include <cstdint>

#include "fs/common/compressor.h"
#include "fs/common/cpuq.h"
#include "fs/rpc/dispatch.h"

namespace google::protobuf {
class MessageLite;
}

namespace vexa::fs {

class Key;

class CompressionWA {
 public:
  // Does the work. It may use the scratch memory; what it returns becomes the job's error.
  using Worker = int (*)(void* arg, CompressorScratchMem* scratch);

 private:
  friend class Compression;

  Worker worker = nullptr;
  void* workerArg = nullptr;
  DispatchCallback cb = nullptr;
  void* cbarg = nullptr;
  uint16_t cbQid = 0;
  int cbInstance = 0;
  uint64_t afterMilliSecs = 0;
  class Compression* service = nullptr;
  GlobalDispatchWA globWA;

  // What the jobs below work on.
  uint32_t compressionType = 0;
  uint8_t* buf = nullptr;
  uint32_t buflen = 0;
  const iovec* iov = nullptr;
  int nIov = 0;
  uint16_t* retlen = nullptr;
  uint32_t* crcOut = nullptr;
  uint32_t crc = 0;
  bool verifyCRC = false;
  const google::protobuf::MessageLite* msgObj = nullptr;
  uint32_t* actualLen = nullptr;
};

// The work area of sealing jobs.
class SecurityWA : public CompressionWA {
 private:
  friend class Compression;

  bool isEncrypt = false;
  const Key* key = nullptr;
  const iovec* inIov = nullptr;
  int inIovLen = 0;
  const iovec* outIov = nullptr;
  int outIovLen = 0;
  int* retlen = nullptr;
  iovec buffers[2] = {};  // the vectors, when the caller has plain buffers
};

class Compression {
 public:
  static constexpr int kMaxThreads =
      GlobalDispatch::CpuQ_CompressMax - GlobalDispatch::CpuQ_Compress1 + 1;
  static constexpr uint32_t MinLenForCtxSwitch = 16384;  // jobs up to this size run at once

  // Once, before any job. The threads are named after the process (by default after the calling
  // thread) or, in a file server, after its instance; they run as long as the process does.
  // Returns 0 or the error of starting a thread: then those that started do all the work.
  int Initialize(int numThreads, const char* processName, int instance, bool isFileServer);

  void RunWorker(void* workerArg, CompressionWA::Worker worker, DispatchCallback cb, void* cbarg,
                 CompressionWA* wa);
  // The same after a delay, never on the caller's thread.
  void AddTimed(uint64_t ms, void* workerArg, CompressionWA::Worker worker, DispatchCallback cb,
                void* cbarg, CompressionWA* wa);

  // See Compressor for the arguments.
  void Compress(uint32_t type, const uint8_t* in, uint32_t inLen, const iovec* out, int nOut,
                uint16_t* retLen, uint32_t* crc, DispatchCallback cb, void* cbarg,
                CompressionWA* wa);
  void Decompress(uint32_t type, const iovec* in, int nIn, uint8_t* out, uint32_t outLen,
                  DispatchCallback cb, void* cbarg, CompressionWA* wa);
  // Fails with EBADE and leaves the output alone when the compressed block has another checksum.
  void DecompressAndVerifyCRC(uint32_t type, const iovec* in, int nIn, uint8_t* out,
                              uint32_t outLen, uint32_t crc, DispatchCallback cb, void* cbarg,
                              CompressionWA* wa);

  // See Security for the arguments.
  void Encrypt(const Key* key, const iovec* in, int numIn, const iovec* out, int numOut,
               int* encryptedLength, DispatchCallback cb, void* cbarg, SecurityWA* wa) {
    EncryptDecryptCommon(true, key, in, numIn, out, numOut, encryptedLength, cb, cbarg, wa);
  }
  void Encrypt(const Key* key, const uint8_t* in, uint32_t inLen, uint8_t* out,
               uint32_t outCapacity, int* encryptedLength, DispatchCallback cb, void* cbarg,
               SecurityWA* wa);
  void Decrypt(const Key* key, const iovec* in, int numIn, const iovec* out, int numOut,
               int* decryptedLength, DispatchCallback cb, void* cbarg, SecurityWA* wa) {
    EncryptDecryptCommon(false, key, in, numIn, out, numOut, decryptedLength, cb, cbarg, wa);
  }
  void Decrypt(const Key* key, const uint8_t* in, uint32_t inLen, uint8_t* out,
               uint32_t outCapacity, int* decryptedLength, DispatchCallback cb, void* cbarg,
               SecurityWA* wa);

  // Stores the size of the message in any case; ENOMEM when the buffer is too small for it.
  void SerializeResponse(const google::protobuf::MessageLite* msg, uint8_t* buf, uint32_t bufLen,
                         uint32_t* actualLen, DispatchCallback cb, void* cbarg, CompressionWA* wa);

  // Jobs that threads haven't finished yet.
  uint64_t InFlightOps() const { return inflightOps_; }

 private:
  static int DoCompress(void* arg, CompressorScratchMem* scratch);
  static int DoDecompress(void* arg, CompressorScratchMem* scratch);
  static int DoSerialize(void* arg, CompressorScratchMem* scratch);
  static int DoSeal(void* arg, CompressorScratchMem* scratch);
  static void ArmTimer(void* arg, int err);
  static void RunOnThread(void* arg, int err);

  void EncryptDecryptCommon(bool isEncrypt, const Key* key, const iovec* in, int numIn,
                            const iovec* out, int numOut, int* retlen, DispatchCallback cb,
                            void* cbarg, SecurityWA* wa);
  void Start(bool atOnce, CompressionWA::Worker worker, void* workerArg, DispatchCallback cb,
             void* cbarg, CompressionWA* wa);
  // Counts the job as posted.
  void Fill(CompressionWA::Worker worker, void* workerArg, DispatchCallback cb, void* cbarg,
            CompressionWA* wa);
  int NextQid();

  int instanceId_ = 0;
  int numThreads_ = 0;
  std::atomic<uint32_t> numCalls_[kQueuesPerInstance] = {};  // posted by each queue
  std::atomic<uint64_t> inflightOps_{0};
};

}  // namespace vexa::fs
