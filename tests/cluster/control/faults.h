// Faults that tests ask for. The rules are checked before any handler runs, so they work for every
// procedure of every server.
#pragma once

#include <atomic>
#include <cstdint>
#include <list>
#include <optional>
#include <string>

#include "fs/common/mutex.h"

namespace vexa::cluster {

struct Fault {
  // Which requests it hits. An empty name and 0 stand for any.
  std::string server;
  int program = 0;
  int procedure = 0;
  int skip = 0;   // first lets this many pass,
  int every = 1;  // then hits every n-th one,
  int times = 1;  // and this many at most; -1: no limit

  // What happens. The request takes effect unless `apply` is off or there is a status.
  std::optional<int> status;
  bool apply = true;
  bool reply = true;
  int delayMs = 0;  // delays the reply
  // Delays the request itself, so that others overtake it; on clear connections only. Both delays
  // end early when the rule is removed.
  int holdMs = 0;
  int reject = 0;  // answers with this rejection code: 2, 3 or 4

  // Changes to the reply.
  std::string merge;                // a serialised message, merged into the body
  std::optional<std::string> body;  // instead of the body
  int64_t data = 0;                 // this many bytes of data more, or less
  int64_t flip = -1;                // damages this byte of the data
  int epoch = 0;                    // added to the reply's epoch
  int repeat = 0;                   // sends the reply this many times more
  bool bytewise = false;            // sends every byte in a write of its own

  int64_t cut = -1;    // closes the connection after this many bytes of the frame,
  bool close = false;  // or after the whole frame

  int id = 0;  // the rule's

  // Reads "name=value" words. Returns an error text, or an empty one.
  std::string Parse(const std::string& words);
};

class Later;
class Orders;

class Faults {
 public:
  // `later` holds the delayed answers.
  void AddOrders(Orders* orders, Later* later);
  int Add(const Fault& fault) VEXA_EXCLUDES(mutex_);
  // 0 removes all. Returns the last id that it has removed.
  int Remove(int id) VEXA_EXCLUDES(mutex_);
  bool empty() const { return count_ == 0; }

  // The first rule that hits this request, in the order in which they were added.
  std::optional<Fault> Hit(const std::string& server, int program, int procedure)
      VEXA_EXCLUDES(mutex_) {
    if (count_.load(std::memory_order_relaxed) == 0) return std::nullopt;
    return Find(server, program, procedure);
  }

 private:
  struct Rule {
    Fault fault;
    int seen = 0;
  };

  std::optional<Fault> Find(const std::string& server, int program, int procedure)
      VEXA_EXCLUDES(mutex_);

  fs::Mutex mutex_;
  std::list<Rule> rules_ VEXA_GUARDED_BY(mutex_);
  int lastId_ VEXA_GUARDED_BY(mutex_) = 0;
  std::atomic<size_t> count_{0};  // the size of rules_; most requests check only this
};

}  // namespace vexa::cluster
