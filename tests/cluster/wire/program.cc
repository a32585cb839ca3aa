/*
 * Looks up a procedure in the program's table and runs it, or builds a bare status reply for it.
 */
#include "tests/cluster/wire/program.h"

namespace vexa::cluster {

void Program::Answer(const Call& call, Reply* reply) {
  const auto entry = procedures_.find(call.procedure);
  if (entry == procedures_.end() || !entry->second.answer(call, reply)) {
    reply->reject = kRejectUnknown;
  }
}

std::string Program::StatusBody(int procedure, int status) const {
  const auto entry = procedures_.find(procedure);
  if (entry != procedures_.end()) return entry->second.statusBody(status);
  // The status is field 1, a varint, in nearly every reply.
  std::string body = "\x08";
  // Widened with its sign, as protobuf encodes an int32: 300 becomes AC 02, and a negative status
  // takes ten bytes.
  auto left = static_cast<uint64_t>(int64_t{status});
  for (; left > 0x7f; left >>= 7) body += static_cast<char>(left | 0x80);
  body += static_cast<char>(left);
  return body;
}

}  // namespace vexa::cluster
