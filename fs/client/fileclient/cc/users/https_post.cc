#include "fs/client/fileclient/cc/users/https_post.h"

// libcurl's compile-time checks of options would call its functions directly.
#define CURL_DISABLE_TYPECHECK
#include <curl/curl.h>
#include <dlfcn.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

#include <cstdlib>
#include <cstring>
#include <memory>

#include "fs/common/clock.h"
#include "fs/common/libutils.h"
#include "fs/common/mutex.h"
#include "fs/common/nosigpipe.h"
#include "fs/common/ossl_dyn.h"

namespace vexa::fs {

namespace {

struct Curl {
  decltype(&curl_global_init_mem) globalInit;
  decltype(&curl_easy_init) init;
  decltype(&curl_easy_setopt) set;
  decltype(&curl_easy_perform) perform;
  decltype(&curl_easy_strerror) text;
  decltype(&curl_easy_cleanup) cleanup;
  decltype(&curl_slist_append) append;
  decltype(&curl_slist_free_all) freeList;
};

template <typename F>
bool Bind(void* library, const char* name, F* function) {
  *function = reinterpret_cast<F>(dlsym(library, name));
  return *function;
}

bool Load(Curl* curl, std::string* error) {
  // This has to be first: it keeps OpenSSL usable for threads that run while the process ends.
  if (OsslDyn::getInstance()->init(error) != 0) return false;
  // Only if necessary, because libcurl brings libraries that the program may use, too.
  const int deepBind = OsslDyn::getInstance()->HasRival() ? utils::DeepBind() : 0;
  void* library = nullptr;
  for (const char* name : {"libcurl.so.4", "libcurl.so"}) {
    if (!library) library = dlopen(name, RTLD_NOW | deepBind);
  }
  const bool loaded = library && Bind(library, "curl_global_init_mem", &curl->globalInit) &&
                      Bind(library, "curl_easy_init", &curl->init) &&
                      Bind(library, "curl_easy_setopt", &curl->set) &&
                      Bind(library, "curl_easy_perform", &curl->perform) &&
                      Bind(library, "curl_easy_strerror", &curl->text) &&
                      Bind(library, "curl_easy_cleanup", &curl->cleanup) &&
                      Bind(library, "curl_slist_append", &curl->append) &&
                      Bind(library, "curl_slist_free_all", &curl->freeList);
  if (!loaded) {
    const char* const reason = dlerror();
    *error = reason ? reason : "libcurl can't be loaded";
    return false;
  }
  // Never cleaned up, because the program may use libcurl, too.
  // These match each other, even if the program has its own allocator and libcurl is bound deep.
  return curl->globalInit(CURL_GLOBAL_DEFAULT, malloc, free, realloc, strdup, calloc) == CURLE_OK;
}

// Null, with the reason, when it can't be loaded; the next call tries again.
const Curl* GetCurl(std::string* error) {
  static Mutex mtx;
  static Curl curl;
  static bool loaded = false;
  MutexLock l(mtx);
  if (!loaded) loaded = Load(&curl, error);
  return loaded ? &curl : nullptr;
}

size_t TakeReply(char* data, size_t size, size_t count, void* reply) {
  constexpr size_t kMaxReply = 16 << 20;
  auto* const text = static_cast<std::string*>(reply);
  const size_t length = size * count;
  if (length > kMaxReply - text->size()) return 0;  // ends the request
  text->append(data, length);
  return length;
}

struct Wait {
  int64_t timeoutMs;
  const std::function<void(int64_t)>& waits;
  int64_t beginMs = clk::MonoMs();
};

// Called at least once a second.
int CheckTime(void* arg, curl_off_t, curl_off_t, curl_off_t, curl_off_t) {
  const Wait& wait = *static_cast<Wait*>(arg);
  const int64_t ms = clk::MonoMs() - wait.beginMs;
  wait.waits(ms);
  return ms >= wait.timeoutMs;
}

// A host that is switched off takes seconds instead of minutes. libcurl's own limit for connecting
// holds for the TLS handshake, too, which slow servers need time for.
int LimitTries(void*, curl_socket_t socket, curlsocktype) {
  constexpr int kRetries = 2;
  setsockopt(socket, IPPROTO_TCP, TCP_SYNCNT, &kRetries, sizeof kRetries);
  return CURL_SOCKOPT_OK;
}

std::string UrlForm(const IpAddr& address) {
  return address.family() == IPV6 ? "[" + address.toString() + "]" : address.toString();
}

}  // namespace

int HttpsPost(const HttpsServer& server, const std::string& path, const std::string& body,
              int64_t timeoutMs, bool verbose, const std::function<void(int64_t)>& waits,
              std::string* reply, std::string* error) {
  const Curl* const curl = GetCurl(error);
  if (!curl) return -1;
  const std::unique_ptr<CURL, decltype(curl->cleanup)> request(curl->init(), curl->cleanup);
  if (!request) {
    *error = "libcurl can't be used";
    return -1;
  }
  const auto set = [&](CURLoption option, auto value) { curl->set(request.get(), option, value); };

  const std::string port = ":" + std::to_string(server.port);
  const std::string address = UrlForm(server.address);
  const std::string url = "https://" + (server.host.empty() ? address : server.host) + port + path;
  set(CURLOPT_URL, url.c_str());
  // The name is only for the certificate; the server's address is known.
  std::unique_ptr<curl_slist, decltype(curl->freeList)> target(nullptr, curl->freeList);
  if (!server.host.empty()) {
    target.reset(curl->append(nullptr, (server.host + port + ":" + address + port).c_str()));
    set(CURLOPT_CONNECT_TO, target.get());
  }
  set(CURLOPT_SSL_VERIFYHOST, server.host.empty() ? 0L : 2L);
  set(CURLOPT_SSL_VERIFYPEER, 1L);
  set(CURLOPT_CAINFO, server.trustStore.c_str());
  set(CURLOPT_CAPATH, static_cast<char*>(nullptr));  // don't trust the system's authorities, too
  set(CURLOPT_NOPROXY, "*");
  set(CURLOPT_USERAGENT, "libcurl-agent/1.0");
  set(CURLOPT_FAILONERROR, 1L);
  set(CURLOPT_NOSIGNAL, 1L);
  set(CURLOPT_VERBOSE, verbose ? 1L : 0L);
  set(CURLOPT_POSTFIELDSIZE, static_cast<long>(body.size()));
  set(CURLOPT_POSTFIELDS, body.c_str());
  reply->clear();
  set(CURLOPT_WRITEFUNCTION, &TakeReply);
  set(CURLOPT_WRITEDATA, reply);
  set(CURLOPT_SOCKOPTFUNCTION, &LimitTries);
  Wait wait = {timeoutMs, waits};
  set(CURLOPT_XFERINFOFUNCTION, &CheckTime);
  set(CURLOPT_XFERINFODATA, &wait);
  set(CURLOPT_NOPROGRESS, 0L);

  const NoSigPipe noSignal;
  CURLcode result = curl->perform(request.get());
  if (result == CURLE_ABORTED_BY_CALLBACK) result = CURLE_OPERATION_TIMEDOUT;
  if (result != CURLE_OK) *error = curl->text(result);
  return result;
}

}  // namespace vexa::fs
