// A cloud SDK for tests. An object's key tells where the object lies, "FILE OFFSET LENGTH" for each
// part, or "error N": what asking for it returns.
//
// Calls with a client that doesn't exist end the process.
#include <algorithm>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <mutex>
#include <set>
#include <sstream>

namespace {

struct Fragment {
  uint32_t cid, cinum, uniq;
  uint64_t offset;
  int32_t length;
  uint64_t cookie;
};
struct Location {
  Fragment fragments[2];
  uint8_t numFragments;
  bool isCorrupted;
};

bool hasTrace = false;
std::mutex mutex;
std::set<void*> clients;

void Check(bool good, const char* what) {
  if (good) return;
  fprintf(stderr, "Test cloud SDK: %s\n", what);
  abort();
}

}  // namespace

extern "C" {

void initECClientGTrace(void* trace) { hasTrace = trace != nullptr; }

void* createECClient(uint64_t, bool, uint8_t dataWidth, uint8_t parityWidth, uint8_t,
                     uint32_t stripeDepth, uint32_t groups, uint32_t bindings, void* client) {
  Check(hasTrace && client, "it lacks its surroundings");
  Check(groups == 127 && bindings == 127, "the sizes of its caches are wrong");
  if (dataWidth != 4 || parityWidth != 2 || stripeDepth != 4 << 20) return nullptr;
  void* const made = malloc(1);
  std::lock_guard lock(mutex);
  clients.insert(made);
  return made;
}

void deleteECClient(void* client) {
  std::lock_guard lock(mutex);
  Check(clients.erase(client) == 1, "an unknown client is deleted");
  free(client);
}

int getECObjectLocationInfo(void* client, const char* key, uint32_t offset, uint32_t length,
                            Location* location) {
  {
    std::lock_guard lock(mutex);
    Check(clients.contains(client), "an unknown client is used");
  }
  std::istringstream words(key);
  std::string word;
  if (words >> word && word == "error") {
    int error = 0;
    words >> error;
    return error;
  }
  words = std::istringstream(key);
  Fragment part = {};
  char dot;
  const int64_t end = int64_t{offset} + length;
  for (int64_t at = 0;
       words >> part.cid >> dot >> part.cinum >> dot >> part.uniq >> part.offset >> part.length;
       at += part.length) {
    const int64_t first = std::max<int64_t>(at, offset);
    const int64_t last = std::min<int64_t>(at + part.length, end);
    if (first >= last) continue;
    const int number = location->numFragments++;
    if (number >= 2) continue;
    location->fragments[number] = part;
    location->fragments[number].offset += static_cast<uint64_t>(first - at);
    location->fragments[number].length = static_cast<int32_t>(last - first);
  }
  return 0;
}

// Not part of the SDK: how many clients there are.
size_t testNumECClients() {
  std::lock_guard lock(mutex);
  return clients.size();
}

}  // extern "C"
