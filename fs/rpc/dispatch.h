// The scheduler: every asynchronous step of the library is a callback on one of its queues.
//
// A step is `void (*)(void* arg, int err)`. To run one, fill a GlobalDispatchWA that is part of the
// operation's own work area, so posting never allocates and cannot fail:
//
//   GlobalDispatch::ExecuteAt(qid, &FileReadWA::Next, wa, 0, &wa->globWA);
//
// Each queue is served by exactly one thread, so steps on one queue never run at the same time
// and need no locks among themselves; they must not block. Posts from one thread to one queue
// run in the order in which they were made.
//
// Queues 1 and 24 to 26 belong to the RPC server threads, which wait in epoll rather than here:
// they call Dispatch once in each round of their loop and are woken through SetServerPoke.
//
// Queue 0 stands for all threads that serve no queue, such as the program's own. The steps of an
// operation that such a thread began run on the worker pool. There they may block, and steps of
// different operations run in no particular order.
#pragma once

#include <cstdint>

#include "fs/common/cpuq.h"
#include "fs/common/workarea.h"

namespace vexa::fs {

// All functions act for the queue that the calling thread is bound to.
class GlobalDispatch {
 public:
  enum CpuQid : uint16_t {
    CpuQ_None = 0,  // threads that serve no queue; the worker pool
    CpuQ_Rpc = 1,   // RPC server 0
    CpuQ_Min = CpuQ_Rpc,
    CpuQ_IOMgr1 = 2,
    CpuQ_FS = 3,
    CpuQ_IOMgr = 4,  // the workers of ZUVE requests start here,
    CpuQ_DBMain = 5,
    CpuQ_DBHelper1 = 6,  // those of file-server requests here
    CpuQ_DBHelper2 = 7,
    CpuQ_DBHelper3 = 8,
    CpuQ_DBHelperMax = CpuQ_DBHelper3,
    CpuQ_DBFlush1 = 9,
    CpuQ_DBFlush6 = 14,
    CpuQ_DBFlushMax = CpuQ_DBFlush6,
    CpuQ_Compress1 = 15,  // compression and sealing threads, when a host starts them
    CpuQ_Compress5 = 19,
    CpuQ_CompressMax = CpuQ_Compress5,
    CpuQ_SysCalls = 20,
    CpuQ_SysCalls1 = 21,
    CpuQ_SysCalls2 = 22,
    CpuQ_SysCallsMAX = CpuQ_SysCalls2,
    CpuQ_ExtInstance = 23,
    CpuQ_Rpc1 = 24,  // RPC servers 1 to 3
    CpuQ_Rpc2 = 25,
    CpuQ_Rpc3 = 26,
    CpuQ_Kafka = 27,
    CpuQ_Rdma = 28,
    CpuQ_RdmaLstn = 29,
    CpuQ_RdmaFreen = 30,
    CpuQ_Max = kQueuesPerInstance,
  };

  // Makes the calling thread the one that serves the queue, until it ends or binds itself to
  // another. False when another thread serves it already: then the caller isn't needed and should
  // end. Any number of threads may be bound to queue 0, which stands for no queue.
  [[nodiscard]] static bool SetMyCpuQid(int qid, int instance = 0);

  // Runs cb(arg, err) on a queue of the caller's instance; never at once, not even on the
  // caller's own queue. Any thread may call it.
  static void ExecuteAt(int qid, DispatchCallback cb, void* arg, int err, GlobalDispatchWA* wa,
                        CodeLine at = CodeLine::Here());
  static void ExecuteAtInstance(int instance, int qid, DispatchCallback cb, void* arg, int err,
                                GlobalDispatchWA* wa, CodeLine at = CodeLine::Here());

  // The same, but first stores the caller's queue, so that the callee can answer there.
  static void SaveCpuQidAndExecuteAt(int qid, uint16_t* srcCpuQid, DispatchCallback cb, void* arg,
                                     int err, GlobalDispatchWA* wa,
                                     CodeLine at = CodeLine::Here()) {
    *srcCpuQid = MyCpuQid();
    ExecuteAt(qid, cb, arg, err, wa, at);
  }

  // Posts a chain linked through `next`, callbacks and arguments filled in, as one unit.
  static void ExecuteBatch(int qid, GlobalDispatchWA* first, GlobalDispatchWA* last);

  // Runs the step on the caller's own queue,
  static void Execute(DispatchCallback cb, void* arg, int err, GlobalDispatchWA* wa,
                      CodeLine at = CodeLine::Here());
  // or on that queue once `ms` have passed. Steps due at the same time run in the order of these
  // calls. A timer cannot be cancelled: its operation has to live until it has run.
  static void AddTimed(uint64_t ms, DispatchCallback cb, void* arg, int err, GlobalDispatchWA* wa,
                       CodeLine at = CodeLine::Here());

  // Runs what is posted to the queue that the caller serves.
  // A worker thread calls it with `forever`, and it never returns. Otherwise it returns false once
  // nothing is left to run.
  // On an RPC server's queue it runs at most 31 steps and returns whether more are waiting: then
  // check the sockets without waiting, and call it again.
  static bool Dispatch(bool forever);

  // Milliseconds until the first timer of the caller's queue is due, at least 1; -1 without one.
  // Pass it through clk::WaitSliceMs before waiting in a system call.
  static int TimeTillFirstEvent();

  // For an RPC server that wants to sleep. If it returns true, nothing is left to run and new posts
  // will wake the server. So it can wait in epoll for as long as TimeTillFirstEvent says; then it
  // calls MarkInDispatch.
  static bool MarkIdle();
  static void MarkInDispatch();

  // How a sleeping RPC server is woken. Called by any thread that posts; it must make that server's
  // present or next wait in epoll return. Set once, before any server runs.
  static void SetServerPoke(void (*poke)(int instance, int serverIndex));

  // RPC servers 0 to 3 and their queues. A higher index is a broken invariant and ends the
  // process; a queue that belongs to no server gives -1.
  static int ServerQid(int serverIndex);
  static int ServerIndex(int qid);

  // The callbacks that were started last on a queue of the caller's instance, oldest first, at most
  // eight. For diagnosis only, because the queue goes on meanwhile.
  static int GetDispatchHistory(int qid, DispatchCallback* out, int capacity);
};

// Kernel ids of the threads that serve queues, in memory that a host program provides and may share
// with other processes. The layout is part of its interface.
struct BrennTidDB {
  int32_t tid[kMaxInstances][kQueuesPerInstance];  // 0 where no thread is bound
  int32_t brennPid;
  int32_t numInstances;
};
static_assert(sizeof(BrennTidDB) == 3976);

// From now on, records the threads that bind themselves.
void ThreadIdDBInit(BrennTidDB* db, int numInstances);
void ThreadIdDBSetBrennPID(int pid);

}  // namespace vexa::fs
