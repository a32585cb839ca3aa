// For faces with kinds of puts and deletes that hbase.h doesn't have.
#pragma once

#include <memory>

#include "fs/client/fileclient/cc/libhbase/handles.h"
#include "fs/client/fileclient/cc/tables/objects/vexa_c_put.h"

namespace vexa::db {

hb_mutation_t NewMutation(std::unique_ptr<fs::VexaCPut> put);

// `missing`: what to trace when `mutation` is null.
template <typename Put>
int CreateMutation(const byte_t* key, size_t keyLen, hb_mutation_t* mutation, const char* missing,
                   fs::PutType type) {
  if (const int err = FirstFault(
          {{!key, "row key is NULL"}, {!keyLen, "row key len is 0"}, {!mutation, missing}})) {
    return err;
  }
  *mutation = NewMutation(std::make_unique<Put>(Ref(key, keyLen), type));
  return 0;
}

// Null for increments.
fs::VexaCPut* PutOf(hb_mutation_t mutation);

}  // namespace vexa::db
