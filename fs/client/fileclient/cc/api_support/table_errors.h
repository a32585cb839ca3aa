// Inside the library errors are positive. Programs that use tables, through the C table API or
// through Java, know some of them as negative numbers: their faces tell errors with these.
#pragma once

#include <cerrno>

namespace vexa::fs {

// Of any call. EBADMSG: an answer or a row that can't be what was asked for. ENODEV: no server was
// found.
constexpr int TellTableError(int err) {
  if (err == EBADMSG) return -EINVAL;
  return err == ENODEV ? -ENODEV : err;
}

// `isOfRow`: a single row was refused, see apiCommonGet.
constexpr int TellGetError(int err, bool isOfRow) { return isOfRow ? -err : TellTableError(err); }

constexpr int TellScanError(int err) {
  const bool isNegative = err == EINVAL || err == EFBIG || err == EOPNOTSUPP || err == EACCES;
  return isNegative ? -err : TellTableError(err);
}

}  // namespace vexa::fs
