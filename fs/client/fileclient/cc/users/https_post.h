// One request to a web server whose certificate is checked.
//
// It uses libcurl, which is loaded at the first request: programs that never make one need neither
// libcurl nor a TLS library.
#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "fs/common/ipaddr.h"

namespace vexa::fs {

struct HttpsServer {
  IpAddr address;
  uint16_t port = 443;
  std::string host;        // the name that its certificate must have; empty: any
  std::string trustStore;  // a file with the trusted authorities
};

// Waits at most `timeoutMs`. An answer with an error status is a failure. 0, or libcurl's error
// code with its text; -1 without libcurl. With `verbose`, libcurl writes what it does to standard
// error. Meanwhile, calls `waits` at least once a second with the milliseconds so far.
int HttpsPost(const HttpsServer& server, const std::string& path, const std::string& body,
              int64_t timeoutMs, bool verbose, const std::function<void(int64_t)>& waits,
              std::string* reply, std::string* error);

}  // namespace vexa::fs
