// The local cluster as tests and benchmarks see it: a process of its own (tests/cluster/) that
// lives as long as this object, takes orders, and tells which requests it got.
//
//   LocalCluster cluster;
//   setenv("VEXA_HOME", cluster.home().c_str(), 1);
//   cluster.Inject({.program = 28, .procedure = 22, .status = ESTALE});
#pragma once

#include <cstdint>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

namespace vexa::test {

// What should go wrong with some requests. Everything is optional; by default the next request
// that fits is hit, once.
struct Fault {
  std::string server = {};  // "zuve0", "fs1", ...; empty: any
  int program = 0;          // 0: any
  int procedure = 0;
  int skip = 0;   // lets so many pass first,
  int every = 1;  // then hits each so-manieth
  int times = 1;  // -1: until it is removed

  std::optional<int> status = {};  // answered without applying the request
  bool apply = true;               // false: the request has no effect
  bool reply = true;               // false: silence
  // At the most: both end with Heal(), so no test has to be faster than they are.
  int delayMs = 0;  // of the reply; the request applies at once
  int holdMs = 0;   // the request applies later, and others overtake it
  int reject = 0;   // code of a rejection: 2, 3 or 4

  std::string merge = {};                // a serialised message, merged into the reply's body
  std::optional<std::string> body = {};  // instead of the reply's body
  int64_t data = 0;                      // bytes of data added, or taken away from the end
  int64_t flip = -1;                     // the byte of the data to damage
  int epoch = 0;                         // added to the reply's epoch
  int repeat = 0;                        // copies of the reply sent besides
  bool bytewise = false;                 // the reply comes byte by byte
  int64_t cut = -1;                      // the connection closes after so many bytes of the reply
  bool close = false;                    // the connection closes after the reply, or instead of it
};

struct Request {
  std::string server;
  uint64_t connection = 0;  // a number for each connection
  int program = 0;
  int procedure = 0;
  uint32_t callId = 0;
  uint64_t dataLen = 0;
  bool hit = false;  // by a fault
  std::string body;

  template <typename Message>
  Message As() const {
    Message message;
    message.ParsePartialFromString(body);
    return message;
  }
};

class LocalCluster {
 public:
  // Ends the process with a message when the cluster doesn't start. `options` are words for its
  // command line.
  explicit LocalCluster(const std::vector<std::string>& options = {});
  // Reports what clients did wrong on the wire as a failure of the test.
  ~LocalCluster();
  LocalCluster(const LocalCluster&) = delete;
  LocalCluster& operator=(const LocalCluster&) = delete;

  const std::string& home() const { return home_; }
  uint16_t Port(const std::string& server);
  // This process may act for others, if it is root's. For clients that are made from now on.
  void LetActForOthers() const;
  // Clients that use this one's home find the other cluster, too.
  void Introduce(const LocalCluster& other) const;

  void Stop(const std::string& server) { Order("stop " + server); }
  void Start(const std::string& server) { Order("start " + server); }

  // Rules are tried in the order in which they came. The number is for Heal().
  int Inject(const Fault& fault);
  void Heal(int fault = 0);  // 0: all

  // From now on requests are logged, beginning with none.
  void Log() { Order("log on"); }
  // Those that came since Log(), of one program and procedure or of all (0).
  std::vector<Request> Requests(int program = 0, int procedure = 0);
  // Waits until there are so many; false when that takes longer than `seconds`.
  bool AwaitRequests(size_t count, int program, int procedure, int seconds = 20);

  // What clients did wrong on the wire since the last call.
  std::vector<std::string> Complaints() { return Order("complaints"); }

  // What the topic for changes of the table at this path got since the last call.
  std::vector<std::string> Changes(const std::string& path);

  // Any order (`help` tells of all); the lines of its answer. A refused one fails the test.
  // From any thread, like all others.
  std::vector<std::string> Order(const std::string& order);

 private:
  std::string ReadLine();

  std::string home_;
  std::mutex ordering_;
  int control_ = -1;
  int process_ = -1;
  std::string input_;
};

}  // namespace vexa::test
