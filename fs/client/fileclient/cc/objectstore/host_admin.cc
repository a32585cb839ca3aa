/*
 * Runs four blocking account and bucket operations for callers that expect a callback. Each entry
 * point checks its arguments on the calling thread, copies them into a closure and hands that to a
 * work area from its own slab. A task executor then runs the closure, which yields an error code
 * and a text for the caller. Refused arguments are reported through the callback before the
 * function returns, and the error text pointer is then left as it was.
 */
#include "fs/client/fileclient/cc/objectstore/host_admin.h"

#include <cerrno>
#include <cstring>
#include <functional>
#include <memory>
#include <string>
#include <utility>

#include "fs/client/fileclient/cc/async/executor.h"
#include "fs/client/fileclient/cc/async/waslab.h"
#include "fs/client/fileclient/cc/objectstore/admin/accounts.h"
#include "fs/client/fileclient/cc/objectstore/admin/buckets.h"
#include "fs/client/fileclient/cc/objectstore/host.h"
#include "fs/proto/zuves3server.pb.h"

namespace vexa::fs {
namespace {

constexpr size_t kMaxName = 63;
constexpr size_t kMaxParent = 1023;

// One queued operation together with its error text. Start fills it on the caller's thread, and
// Run uses it on an executor thread and gives it back to its slab.
struct AdminWA : SlabWA {
  AsyncTask task;
  CWASlab<AdminWA>* slab = nullptr;  // the slab that it came from
  std::function<int(std::string* why)> operation;
  CallbackFunc* cb = nullptr;
  char errResp[200] = {};  // the gateway may read it until its completion has returned

  // Dropping the closure frees the copied names, and emptying the text keeps an old error from
  // showing up in the next request.
  void Reset() {
    operation = nullptr;
    errResp[0] = '\0';
  }

  // The pointer to the text is handed out before the task is submitted, because the operation may
  // finish, and the callback read the text, before Start returns. For the same reason nothing here
  // touches the work area after SubmitTask.
  static void Start(CWASlab<AdminWA>& slab, std::function<int(std::string* why)> operation,
                    char** errResp, CallbackFunc* cb, void* cbarg, CodeLine at = CodeLine::Here()) {
    AdminWA* const wa = slab.Allocate();
    wa->dbgInfo.Stamp(at);
    wa->slab = &slab;
    wa->operation = std::move(operation);
    wa->cb = cb;
    wa->cbarg = cbarg;
    *errResp = wa->errResp;
    wa->task.Init(&AdminWA::Run, wa);
    AsyncTaskExecutor::SubmitTask(&wa->task);
  }

  static void Run(void* arg, int) {
    auto* const wa = static_cast<AdminWA*>(arg);
    std::string why;
    const int err = wa->operation(&why);
    // copy returns the number of characters copied, which is where the terminator goes. A text of
    // 500 characters is cut to 199 and ends at errResp[199]; an empty one gives an empty string.
    wa->errResp[why.copy(wa->errResp, sizeof wa->errResp - 1)] = '\0';
    wa->cb(wa->cbarg, err);
    // Freed only after the callback, which may still read errResp inside this work area.
    wa->slab->Free(wa);
  }
};

// If a name were cut to size, it would be another name.
bool IsName(const char* text) { return text && strnlen(text, kMaxName + 1) <= kMaxName; }

}  // namespace

void CreateS3Bucket(uint64_t fs, const char* parent, const char* bucketName, const char* domainName,
                    const char* accountName, uint32_t accountId, bool worm, uint64_t ownerUid,
                    bool* isStorageOptimizedEC, char** errResp, CallbackFunc* cb, void* cbarg) {
  if (!fs || !IsName(bucketName) || !IsName(domainName) || !IsName(accountName) ||
      (parent && strnlen(parent, kMaxParent + 1) > kMaxParent)) {
    return cb(cbarg, EINVAL);
  }
  NewBucket bucket = {.name = bucketName,
                      .parent = parent ? parent : "",
                      .domain = domainName,
                      .account = accountName,
                      .accountId = static_cast<int>(accountId),
                      .worm = worm,
                      .ownerUid = ownerUid};
  // The flag is read now, so the pointer needn't outlive this call. A null pointer keeps the
  // default of NewBucket.
  if (isStorageOptimizedEC) bucket.isStorageOptimizedEC = *isStorageOptimizedEC;
  // Made at the first call and never destroyed, so work areas stay valid even while the process
  // exits.
  static auto& slab = *new CWASlab<AdminWA>("CreateBucket", 2);
  AdminWA::Start(
      slab,
      [fs, bucket = std::move(bucket)](std::string* why) {
        // The client is looked up from the handle when the task runs, so the file system must
        // still be open then.
        return createS3Bucket(*ClientOf(fs), bucket, why);
      },
      errResp, cb, cbarg);
}

void RemoveS3Bucket(uint64_t fs, const char* bucketName, const char* domainName, char** errResp,
                    CallbackFunc* cb, void* cbarg) {
  if (!fs || !IsName(bucketName) || !IsName(domainName)) return cb(cbarg, EINVAL);
  static auto& slab = *new CWASlab<AdminWA>("RemoveBucket", 2);
  AdminWA::Start(
      slab,
      [fs, bucket = std::string(bucketName), domain = std::string(domainName)](std::string* why) {
        return removeS3Bucket(*ClientOf(fs), bucket, domain, why);
      },
      errResp, cb, cbarg);
}

void CreateS3Account(uint64_t fs, const char* domainName, const char* accountName,
                     const void* accountProps, int accountPropsLen, char** errResp,
                     CallbackFunc* cb, void* cbarg) {
  if (!fs || !IsName(domainName) || !IsName(accountName) || !accountProps || accountPropsLen < 0) {
    return cb(cbarg, EINVAL);
  }
  // Properties that can't be read are left out.
  auto props = std::make_shared<S3AccountProperties>();
  // The bytes are parsed before returning, so the caller may then reuse its buffer. A length of 0
  // gives empty properties, but a null pointer is refused even then.
  props->ParsePartialFromArray(accountProps, accountPropsLen);
  static auto& slab = *new CWASlab<AdminWA>("CreateAccount", 2);
  AdminWA::Start(
      slab,
      [fs, domain = std::string(domainName), account = std::string(accountName),
       props](std::string* why) {
        return createS3Account(*ClientOf(fs), domain, account, *props, why);
      },
      errResp, cb, cbarg);
}

void DeleteS3Account(uint64_t fs, const char* domainName, const char* accountName, char** errResp,
                     CallbackFunc* cb, void* cbarg) {
  if (!fs || !IsName(domainName) || !IsName(accountName)) return cb(cbarg, EINVAL);
  static auto& slab = *new CWASlab<AdminWA>("DeleteAccount", 2);
  AdminWA::Start(
      slab,
      [fs, domain = std::string(domainName), account = std::string(accountName)](std::string* why) {
        return deleteS3Account(*ClientOf(fs), domain, account, why);
      },
      errResp, cb, cbarg);
}

}  // namespace vexa::fs
