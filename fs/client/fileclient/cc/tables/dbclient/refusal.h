// Servers may say more about a refusal than an errno does.
#pragma once

#include "fs/common/fid.h"

namespace vexa::fs {

class ExtendedError;

// The request, for traces: "ColumnFamilyCreate" " for column family " "cf1".
struct Refused {
  const char* request;
  const char* relation = "";
  const char* name = "";
};

// Returns the error for the caller: the extended one, if there is one and `eerror` isn't null.
// `given` is the one from the reply, or null.
int TakeExtendedError(const Refused& what, const Fid& fid, int err, const ExtendedError* given,
                      ExtendedError* eerror);

template <typename Reply>
int TakeExtendedError(const Refused& what, const Fid& fid, int err, const Reply& reply,
                      ExtendedError* eerror) {
  return TakeExtendedError(what, fid, err, reply.has_eerror() ? &reply.eerror() : nullptr, eerror);
}

}  // namespace vexa::fs
