/*
 * Answers test calls by returning the body and, depending on the procedure, the caller's data or a
 * generated pattern. Unknown procedures and reads of more than kMaxRead bytes are rejected.
 */
#include "tests/cluster/services/echo.h"

namespace vexa::cluster {
namespace {

constexpr size_t kMaxRead = 8u << 20;

const std::shared_ptr<const std::string>& Pattern() {
  // Built once, at the first use. Replies share it and point to a prefix of it, so even large
  // reads copy nothing here.
  static const auto kPattern = [] {
    auto bytes = std::make_shared<std::string>(kMaxRead, '\0');
    for (size_t i = 0; i < kMaxRead; ++i) (*bytes)[i] = EchoByte(i);
    return std::shared_ptr<const std::string>(bytes);
  }();
  return kPattern;
}

// The varint of field 1 when the message begins with it, else 0.
uint64_t FirstField(std::string_view message) {
  uint64_t value = 0;
  if (message.empty() || message[0] != '\x08') return 0;
  // Seven bits per byte, the lowest first: after the tag, the bytes 96 01 (hex) give 0x16 | 1 << 7
  // = 150.
  for (size_t i = 1, shift = 0; i < message.size() && shift < 64; ++i, shift += 7) {
    value |= static_cast<uint64_t>(message[i] & 0x7f) << shift;
    if (!(message[i] & 0x80)) break;
  }
  return value;
}

}  // namespace

void Echo::Answer(const Call& call, Reply* reply) {
  reply->body = call.body;
  if (call.procedure == kBodyAndData) {
    if (!call.data.bytes.empty()) reply->data.push_back(call.data);
  } else if (call.procedure == kRead) {
    const uint64_t wanted = FirstField(call.body);
    if (wanted > kMaxRead) {
      reply->reject = kRejectUnknown;
    } else if (wanted > 0) {
      reply->data.push_back({Pattern(), std::string_view(*Pattern()).substr(0, wanted)});
    }
  } else if (call.procedure != kWrite) {
    reply->reject = kRejectUnknown;
  }
}

}  // namespace vexa::cluster
