/*
 * Chooses between the errno of a refused request and the more exact code a server may have added.
 * The extended code wins only if the caller passed a place for it and it isn't ErrNoError; then
 * the whole message is copied there as well.
 */
#include "fs/client/fileclient/cc/tables/dbclient/refusal.h"

#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/dbserver.pb.h"

namespace vexa::fs {

int TakeExtendedError(const Refused& what, const Fid& fid, int err, const ExtendedError* given,
                      ExtendedError* eerror) {
  // Nothing is traced on this path, and `eerror` keeps what it held, so callers must not read it
  // as a result of this request.
  if (err == 0 || !given) return err;
  if (!eerror || given->ecode() == ErrNoError) {
    TRACE(Client, ERROR, "%s failed%s%s, error %s(%d) for fid %u.%u.%u", what.request,
          what.relation, what.name, STRERROR(err), err, fid.cid, fid.cinum, fid.uniq);
    return err;
  }
  err = given->ecode();
  TRACE(Client, ERROR, "%s failed%s%s, extended error %s (%d) for fid %u.%u.%u", what.request,
        what.relation, what.name,
        err == ErrSecurityPolicyTaggingNotAllowed ? "Tagging not allowed for security policy"
                                                  : STRERROR(err),
        err, fid.cid, fid.cinum, fid.uniq);
  *eerror = *given;
  return err;
}

}  // namespace vexa::fs
