// Servers may say more about a refusal than an errno does.
#pragma once

#include "fs/common/fid.h"

namespace vexa::fs {

class ExtendedError;

// Which request it was, for traces: "ColumnFamilyCreate" " for column family " "cf1".
struct Refused {
  const char* request;
  const char* relation = "";
  const char* name = "";
};

// The error that the caller gets: the extended one, if there is one and he takes it. `given` comes
// from the reply; null: it had none.
int TakeExtendedError(const Refused& what, const Fid& fid, int err, const ExtendedError* given,
                      ExtendedError* eerror);

template <typename Reply>
int TakeExtendedError(const Refused& what, const Fid& fid, int err, const Reply& reply,
                      ExtendedError* eerror) {
  return TakeExtendedError(what, fid, err, reply.has_eerror() ? &reply.eerror() : nullptr, eerror);
}

}  // namespace vexa::fs
