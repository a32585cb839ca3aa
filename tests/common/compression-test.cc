/*
 * Runs the jobs of the compression service, from packing and sealing to serialising, plain workers
 * and timers, and checks their results and the queue they run on. A job gets a callback, its
 * argument and a work area; Outcome serves as that argument and lets the test wait for the end.
 * The same job helpers run on a service without threads and on one with them, so both ways must
 * give equal results. Other tests look at how jobs are spread over threads and where completions
 * arrive.
 */
#include "fs/common/compression.h"

#include <gtest/gtest.h>

#include <chrono>
#include <semaphore>
#include <thread>
#include <vector>

#include "fs/common/clock.h"
#include "fs/common/security.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/security.pb.h"

namespace vexa::fs {
namespace {

// How a job ended.
struct Outcome {
  // No job here is expected to end with this value, so a result that was never set stands out.
  int err = -1000;
  int qid = -1;
  std::binary_semaphore done{0};

  // The results are written before the release, so a thread that gets past the acquire sees them.
  // The Outcome must live until then.
  static void Done(void* arg, int err) {
    auto* o = static_cast<Outcome*>(arg);
    o->err = err;
    o->qid = MyCpuQid();
    o->done.release();
  }
  int Wait() {
    done.acquire();
    return err;
  }
};

// Writing to the scratch memory shows that the job was given some. The 17 must come back as the
// error passed to the completion.
int NoteQueue(void* arg, CompressorScratchMem* scratch) {
  scratch->codec[0] = 1;
  *static_cast<int*>(arg) = MyCpuQid();
  return 17;
}

// Each test has an instance of its own, as the threads run until the process ends.
void StartThreads(Compression* service, int threads, int instance) {
  ASSERT_EQ(service->Initialize(threads, "test", instance, false), 0);
}

void TryEveryJob(Compression* service) {
  std::vector<uint8_t> data(8192, 3), packed(8192), out(8192, 9);
  iovec iov = {packed.data(), packed.size()};
  uint16_t len = 0;
  uint32_t crc = 0;
  // One work area serves all jobs in turn. That is allowed because each job is waited for before
  // the next one takes it.
  CompressionWA wa;
  Outcome compressed, damaged, verified, refused, tooSmall, serialised, worker, timed;
  service->Compress(CompressionType::LZ4, data.data(), 8192, &iov, 1, &len, &crc, Outcome::Done,
                    &compressed, &wa);
  ASSERT_EQ(compressed.Wait(), 0);
  // Until now the length was the room for packed data; from here it has to be the packed size, as
  // the same iovec becomes the input.
  iov.iov_len = len;
  service->DecompressAndVerifyCRC(CompressionType::LZ4, &iov, 1, out.data(), 8192, crc + 1,
                                  Outcome::Done, &damaged, &wa);
  EXPECT_EQ(damaged.Wait(), EBADE);
  // With a wrong checksum the output must keep its old bytes, all 9.
  EXPECT_EQ(out, std::vector<uint8_t>(8192, 9));
  service->DecompressAndVerifyCRC(CompressionType::LZ4, &iov, 1, out.data(), 8192, crc,
                                  Outcome::Done, &verified, &wa);
  EXPECT_EQ(verified.Wait(), 0);
  EXPECT_EQ(out, data);
  service->Decompress(9, &iov, 1, out.data(), 8192, Outcome::Done, &refused, &wa);
  EXPECT_EQ(refused.Wait(), EINVAL);

  FidMsg fid;
  fid.set_cid(2049);
  uint32_t size = 0;
  // One byte short: the job fails but still reports the size needed, which the next call uses as
  // its capacity.
  service->SerializeResponse(&fid, out.data(), fid.ByteSizeLong() - 1, &size, Outcome::Done,
                             &tooSmall, &wa);
  EXPECT_EQ(tooSmall.Wait(), ENOMEM);
  EXPECT_EQ(size, fid.ByteSizeLong());
  service->SerializeResponse(&fid, out.data(), size, &size, Outcome::Done, &serialised, &wa);
  EXPECT_EQ(serialised.Wait(), 0);
  FidMsg read;
  EXPECT_TRUE(read.ParseFromArray(out.data(), static_cast<int>(size)));
  EXPECT_EQ(read.cid(), 2049u);

  int qid = -1;
  service->RunWorker(&qid, NoteQueue, Outcome::Done, &worker, &wa);
  EXPECT_EQ(worker.Wait(), 17);
  // The timed job waits on this clock, which Advance moves. A timer armed at once needs ten steps
  // of 500 ms, one armed later needs more, so the check below is for at least 5000. A single big
  // step could pass before the timer exists.
  clk::TestTime time;
  const int64_t before = clk::MonoMs();
  service->AddTimed(5000, &qid, NoteQueue, Outcome::Done, &timed, &wa);
  // The timer is armed on another thread, maybe only after the first steps.
  while (!timed.done.try_acquire_for(std::chrono::milliseconds(1))) time.Advance(500);
  EXPECT_EQ(timed.err, 17);
  EXPECT_GE(clk::MonoMs() - before, 5000);
  EXPECT_EQ(service->InFlightOps(), 0u);
}

// The data is large enough to be given to a thread, if there is one.
void TrySealing(Compression* service, uint32_t size) {
  std::vector<uint8_t> data(size, 3), sealed(size + Security::kOverhead), opened(size);
  Key key;
  Security::GenerateRandomKey(&key);
  SecurityWA wa;
  Outcome encrypted, decrypted, refused;
  int len = 0;
  service->Encrypt(&key, data.data(), size, sealed.data(), size + Security::kOverhead, &len,
                   Outcome::Done, &encrypted, &wa);
  ASSERT_EQ(encrypted.Wait(), 0);
  ASSERT_EQ(len, static_cast<int>(sealed.size()));
  // The sealed data is passed in two pieces, 100 bytes and the rest, so decryption has to work
  // across the seam.
  const iovec in[] = {{sealed.data(), 100}, {sealed.data() + 100, sealed.size() - 100}};
  const iovec out = {opened.data(), opened.size()};
  service->Decrypt(&key, in, 2, &out, 1, &len, Outcome::Done, &decrypted, &wa);
  EXPECT_EQ(decrypted.Wait(), 0);
  EXPECT_EQ(len, static_cast<int>(size));
  EXPECT_EQ(opened, data);
  // One changed bit must make the whole job fail with EIO.
  sealed[20] ^= 1;
  service->Decrypt(&key, sealed.data(), static_cast<uint32_t>(sealed.size()), opened.data(), size,
                   &len, Outcome::Done, &refused, &wa);
  EXPECT_EQ(refused.Wait(), EIO);
  EXPECT_EQ(service->InFlightOps(), 0u);
}

TEST(CompressionTest, EveryJobWithoutThreads) {
  Compression service;
  TryEveryJob(&service);
  TrySealing(&service, 20000);
}

TEST(CompressionTest, EveryJobOnThreads) {
  // The service is static because its threads go on using it after the test returns.
  static Compression service;
  StartThreads(&service, 2, 3);
  TryEveryJob(&service);
  TrySealing(&service, 1000);
  TrySealing(&service, 20000);
}

TEST(CompressionTest, ACallersJobsTakeTheThreadsInTurn) {
  static Compression service;
  StartThreads(&service, 9, 4);
  std::vector<int> qids;
  for (int i = 0; i < 6; ++i) {
    CompressionWA wa;
    Outcome outcome;
    int qid = 0;
    service.RunWorker(&qid, NoteQueue, Outcome::Done, &outcome, &wa);
    outcome.Wait();
    qids.push_back(qid);
  }
  // Nine threads run, but this caller's jobs go round five queues, 15 to 19. They start at 16,
  // wrap from 19 to 15, and the sixth job is back at 16.
  EXPECT_EQ(qids, (std::vector<int>{16, 17, 18, 19, 15, 16}));
}

TEST(CompressionTest, CompletionsRunOnTheQueueThatAsked) {
  constexpr int kInstance = 5;
  static Compression service;
  StartThreads(&service, 1, kInstance);
  // A thread of its own takes the queue id, so the main test thread doesn't keep it for later
  // tests.
  std::thread([] {
    ASSERT_TRUE(GlobalDispatch::SetMyCpuQid(GlobalDispatch::CpuQ_FS, kInstance));
    CompressionWA wa;
    Outcome outcome;
    int qid = 0;
    // Wait would block forever here: the completion is queued to this very thread, which has to
    // dispatch it itself. Hence the loop that polls and dispatches by turns.
    service.RunWorker(&qid, NoteQueue, Outcome::Done, &outcome, &wa);
    while (!outcome.done.try_acquire()) GlobalDispatch::Dispatch(false);
    EXPECT_EQ(qid, GlobalDispatch::CpuQ_Compress1);
    EXPECT_EQ(outcome.qid, GlobalDispatch::CpuQ_FS);
  }).join();
}

}  // namespace
}  // namespace vexa::fs
