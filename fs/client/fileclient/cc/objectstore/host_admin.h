// The gateway's calls for accounts and buckets: see gateway.h. They run the functions of
// admin/accounts.h and admin/buckets.h on a thread that may wait.
//
// Missing names, names of more than 63 characters and a parent of more than 1,023 give EINVAL at
// once, without an error text.
#pragma once

#include <type_traits>

#include "fs/client/fileclient/cc/objectstore/gateway.h"

namespace vexa::fs {

std::remove_pointer_t<decltype(GniFileClientCalls::createBucket)> CreateS3Bucket;
std::remove_pointer_t<decltype(GniFileClientCalls::removeBucket)> RemoveS3Bucket;
std::remove_pointer_t<decltype(GniFileClientCalls::createAccount)> CreateS3Account;
std::remove_pointer_t<decltype(GniFileClientCalls::deleteAccount)> DeleteS3Account;

}  // namespace vexa::fs
