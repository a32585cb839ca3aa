// The local cluster as tests and benchmarks see it: a separate process (tests/cluster/) that lives
// as long as this object, takes orders, and tells which requests it received.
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

// What should go wrong with some requests. Everything is optional; by default, the next matching
// request is hit, once.
struct Fault {
  std::string server = {};  // "zuve0", "fs1", ...; empty: any
  int program = 0;          // 0: any
  int procedure = 0;
  int skip = 0;   // lets this many pass first,
  int every = 1;  // then hits every n-th one
  int times = 1;  // -1: no limit

  std::optional<int> status = {};  // sent as the answer; the request isn't applied
  bool apply = true;               // false: the request has no effect
  bool reply = true;               // false: no reply is sent
  // These are upper limits: both delays end with Heal(), so no test has to be faster than they are.
  int delayMs = 0;  // delays the reply; the request is applied at once
  int holdMs = 0;   // delays the request, so that others overtake it
  int reject = 0;   // answers with this rejection code: 2, 3 or 4

  std::string merge = {};                // a serialised message, merged into the reply's body
  std::optional<std::string> body = {};  // instead of the reply's body
  int64_t data = 0;                      // bytes of data added, or taken away from the end
  int64_t flip = -1;                     // the byte of the data to damage
  int epoch = 0;                         // added to the reply's epoch
  int repeat = 0;                        // additional copies of the reply
  bool bytewise = false;                 // the reply comes byte by byte
  int64_t cut = -1;                      // closes the connection after this many bytes of the reply
  bool close = false;                    // closes the connection after the reply, or without one
};

struct Request {
  std::string server;
  uint64_t connection = 0;  // different for each connection
  int program = 0;
  int procedure = 0;
  uint32_t callId = 0;
  uint64_t dataLen = 0;
  bool hit = false;  // by a fault rule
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
  // The test fails if clients did something wrong on the wire.
  ~LocalCluster();
  LocalCluster(const LocalCluster&) = delete;
  LocalCluster& operator=(const LocalCluster&) = delete;

  const std::string& home() const { return home_; }
  uint16_t Port(const std::string& server);
  // Lets clients made from now on act for other users, if this process runs as root.
  void LetActForOthers() const;
  // Clients that use this cluster's home find the other cluster, too.
  void Introduce(const LocalCluster& other) const;

  void Stop(const std::string& server) { Order("stop " + server); }
  void Start(const std::string& server) { Order("start " + server); }

  // Rules are checked in the order in which they were added. Returns the number for Heal().
  int Inject(const Fault& fault);
  void Heal(int fault = 0);  // 0: all

  // Clears the log of requests and starts logging.
  void Log() { Order("log on"); }
  // The requests since Log(), for one program and procedure; 0 stands for all.
  std::vector<Request> Requests(int program = 0, int procedure = 0);
  // Waits until there are this many; false when that takes longer than `seconds`.
  bool AwaitRequests(size_t count, int program, int procedure, int seconds = 20);

  // What clients did wrong on the wire since the last call.
  std::vector<std::string> TakeComplaints() { return Order("complaints"); }

  // The messages that the table's topic for changes got since the last call.
  std::vector<std::string> TakeChanges(const std::string& path);

  // Gives any order (`help` lists them), and returns the lines of the answer. If it is refused, the
  // test fails. Like all functions here, it can be called from any thread.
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
