// Thin locks that clang can check (-Wthread-safety). Every lock of the library is one of these.
// Declare it beside what it guards, and mark that with VEXA_GUARDED_BY(lock).
//
// All of them are constant-initialised, so a global lock is usable before main(). The code of waits
// is in clock.cc.
#pragma once

#include <pthread.h>

#include <cstdint>

#if defined(__clang__)
#define VEXA_TSA(x) __attribute__((x))
#else
#define VEXA_TSA(x)
#endif
#define VEXA_CAPABILITY(x) VEXA_TSA(capability(x))
#define VEXA_SCOPED_CAPABILITY VEXA_TSA(scoped_lockable)
#define VEXA_GUARDED_BY(x) VEXA_TSA(guarded_by(x))
#define VEXA_PT_GUARDED_BY(x) VEXA_TSA(pt_guarded_by(x))
#define VEXA_REQUIRES(...) VEXA_TSA(requires_capability(__VA_ARGS__))
#define VEXA_REQUIRES_SHARED(...) VEXA_TSA(requires_shared_capability(__VA_ARGS__))
#define VEXA_EXCLUDES(...) VEXA_TSA(locks_excluded(__VA_ARGS__))
#define VEXA_ACQUIRE(...) VEXA_TSA(acquire_capability(__VA_ARGS__))
#define VEXA_ACQUIRE_SHARED(...) VEXA_TSA(acquire_shared_capability(__VA_ARGS__))
#define VEXA_RELEASE(...) VEXA_TSA(release_capability(__VA_ARGS__))
#define VEXA_RELEASE_SHARED(...) VEXA_TSA(release_shared_capability(__VA_ARGS__))
#define VEXA_RELEASE_GENERIC(...) VEXA_TSA(release_generic_capability(__VA_ARGS__))
#define VEXA_TRY_ACQUIRE(...) VEXA_TSA(try_acquire_capability(__VA_ARGS__))
#define VEXA_RETURN_CAPABILITY(x) VEXA_TSA(lock_returned(x))
#define VEXA_NO_TSA VEXA_TSA(no_thread_safety_analysis)

namespace vexa::fs {

class VEXA_CAPABILITY("mutex") Mutex {
 public:
  constexpr Mutex() = default;
#if defined(__SANITIZE_THREAD__)
  ~Mutex() { pthread_mutex_destroy(&m_); }
#else
  // Frees nothing, so a global lock still works for threads that run during exit.
  ~Mutex() = default;
#endif
  Mutex(const Mutex&) = delete;
  Mutex& operator=(const Mutex&) = delete;

  void Lock() VEXA_ACQUIRE() { pthread_mutex_lock(&m_); }
  void Unlock() VEXA_RELEASE() { pthread_mutex_unlock(&m_); }
  bool TryLock() VEXA_TRY_ACQUIRE(true) { return pthread_mutex_trylock(&m_) == 0; }

 private:
  friend class CondVar;
  pthread_mutex_t m_ = PTHREAD_MUTEX_INITIALIZER;
};

// Holds a mutex for a scope; Unlock() releases it early, Lock() takes it again.
class VEXA_SCOPED_CAPABILITY MutexLock {
 public:
  explicit MutexLock(Mutex& m) VEXA_ACQUIRE(m) : m_(m) { m_.Lock(); }
  ~MutexLock() VEXA_RELEASE() {
    if (held_) m_.Unlock();
  }
  MutexLock(const MutexLock&) = delete;
  MutexLock& operator=(const MutexLock&) = delete;

  void Unlock() VEXA_RELEASE() {
    held_ = false;
    m_.Unlock();
  }
  void Lock() VEXA_ACQUIRE() {
    m_.Lock();
    held_ = true;
  }

 private:
  Mutex& m_;
  bool held_ = true;
};

// Keeps the thread from being cancelled while an object of this class lives. A program may cancel
// its threads, and the system would then end them inside the library, for instance with a lock
// held.
class NoCancel {
 public:
  NoCancel() { pthread_setcancelstate(PTHREAD_CANCEL_DISABLE, &former_); }
  ~NoCancel() { pthread_setcancelstate(former_, nullptr); }
  NoCancel(const NoCancel&) = delete;
  NoCancel& operator=(const NoCancel&) = delete;

 private:
  int former_;
};

// Destroying one waits for the threads that still wait on it, so a global one would keep the
// process from exiting: make it part of an object that is created with new and never deleted.
class CondVar {
 public:
  CondVar();
  ~CondVar() { pthread_cond_destroy(&c_); }
  CondVar(const CondVar&) = delete;
  CondVar& operator=(const CondVar&) = delete;

  void Wait(Mutex& m) VEXA_REQUIRES(m) {
    const NoCancel wait;
    pthread_cond_wait(&c_, &m.m_);
  }
  // Waits until notified or until clk::MonoMs() reaches `deadlineMs`. May return early, as
  // any wait may: test the condition in a loop. False once the deadline has passed.
  bool WaitUntil(Mutex& m, int64_t deadlineMs) VEXA_REQUIRES(m);
  void NotifyOne() { pthread_cond_signal(&c_); }
  void NotifyAll() { pthread_cond_broadcast(&c_); }

 private:
  pthread_cond_t c_;
};

// Many readers or one writer.
class VEXA_CAPABILITY("mutex") SharedMutex {
 public:
  constexpr SharedMutex() = default;
  ~SharedMutex() { pthread_rwlock_destroy(&m_); }
  SharedMutex(const SharedMutex&) = delete;
  SharedMutex& operator=(const SharedMutex&) = delete;

  void Lock() VEXA_ACQUIRE() { pthread_rwlock_wrlock(&m_); }
  void Unlock() VEXA_RELEASE() { pthread_rwlock_unlock(&m_); }
  void LockShared() VEXA_ACQUIRE_SHARED() { pthread_rwlock_rdlock(&m_); }
  void UnlockShared() VEXA_RELEASE_SHARED() { pthread_rwlock_unlock(&m_); }

 private:
  pthread_rwlock_t m_ = PTHREAD_RWLOCK_INITIALIZER;
};

class VEXA_SCOPED_CAPABILITY WriteLock {
 public:
  explicit WriteLock(SharedMutex& m) VEXA_ACQUIRE(m) : m_(m) { m_.Lock(); }
  ~WriteLock() VEXA_RELEASE() { m_.Unlock(); }
  WriteLock(const WriteLock&) = delete;
  WriteLock& operator=(const WriteLock&) = delete;

 private:
  SharedMutex& m_;
};

class VEXA_SCOPED_CAPABILITY ReadLock {
 public:
  explicit ReadLock(SharedMutex& m) VEXA_ACQUIRE_SHARED(m) : m_(m) { m_.LockShared(); }
  ~ReadLock() VEXA_RELEASE_GENERIC() { m_.UnlockShared(); }
  ReadLock(const ReadLock&) = delete;
  ReadLock& operator=(const ReadLock&) = delete;

 private:
  SharedMutex& m_;
};

}  // namespace vexa::fs
