// The gateway's calls for accounts and buckets, as gateway.h tells of them: they start what
// admin/accounts.h and admin/buckets.h do on a thread that may wait.
//
// EINVAL comes at once, without an error text, for names that are missing or longer than 63
// characters, or a parent above 1,023.
#pragma once

#include <type_traits>

#include "fs/client/fileclient/cc/objectstore/gateway.h"

namespace vexa::fs {

std::remove_pointer_t<decltype(GniFileClientCalls::createBucket)> CreateS3Bucket;
std::remove_pointer_t<decltype(GniFileClientCalls::removeBucket)> RemoveS3Bucket;
std::remove_pointer_t<decltype(GniFileClientCalls::createAccount)> CreateS3Account;
std::remove_pointer_t<decltype(GniFileClientCalls::deleteAccount)> DeleteS3Account;

}  // namespace vexa::fs
