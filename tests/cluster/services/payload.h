// Rows as they are put into replies: sealed with a separate key if the table wants that.
#pragma once

#include <string>
#include <utility>

#include "fs/proto/security.pb.h"
#include "tests/cluster/wire/program.h"
#include "tests/cluster/wire/seal.h"

namespace vexa::cluster {

template <typename Response>
void AddPayload(bool sealed, std::string payload, fs::Key* (Response::*key)(), Response* response,
                Reply* reply) {
  if (payload.empty()) return;
  if (sealed) {
    const std::string fresh = RandomBytes(kKeySize);
    std::string closed;
    Seal(fresh, payload, &closed);
    (response->*key)()->set_key(fresh);
    response->set_encryptedlength(static_cast<uint32_t>(closed.size()));
    payload = std::move(closed);
  }
  reply->AddData(std::move(payload));
}

}  // namespace vexa::cluster
