// What should go wrong. Rules are looked at before any handler runs, so every procedure of every
// server can be told to misbehave in all of these ways.
#pragma once

#include <atomic>
#include <cstdint>
#include <list>
#include <optional>
#include <string>

#include "fs/common/mutex.h"

namespace vexa::cluster {

struct Fault {
  // The requests it is for. An empty name and 0 stand for any.
  std::string server;
  int program = 0;
  int procedure = 0;
  int skip = 0;   // so many of them pass first,
  int every = 1;  // then each so-manieth is hit,
  int times = 1;  // and no more than this number; -1: all

  // What happens. Unless `apply` is off, the request takes effect; with a status it doesn't.
  std::optional<int> status;
  bool apply = true;
  bool reply = true;
  int delayMs = 0;  // of the reply,
  int holdMs = 0;   // or before it takes effect, while others overtake it; on clear connections
                    // only. Both end when the rule is taken back, at the latest
  int reject = 0;   // answers with this code of rejection: 2, 3 or 4

  // What is done to the reply.
  std::string merge;                // a serialised message, merged into the body
  std::optional<std::string> body;  // instead of the body
  int64_t data = 0;                 // so many bytes more, or less, of data
  int64_t flip = -1;                // this byte of the data is damaged
  int epoch = 0;                    // added to the request's
  int repeat = 0;                   // sent so many times more
  bool bytewise = false;            // every byte in a write of its own

  int64_t cut = -1;    // the connection closes after so many bytes of the frame,
  bool close = false;  // or after the whole of it

  int id = 0;  // of the rule

  // Reads "name=value" words. Returns what is wrong, or an empty text.
  std::string Parse(const std::string& words);
};

class Later;
class Orders;

class Faults {
 public:
  // `later` has the answers that rules delay.
  void AddOrders(Orders* orders, Later* later);
  int Add(const Fault& fault) VEXA_EXCLUDES(mutex_);
  // 0 removes all.
  void Remove(int id) VEXA_EXCLUDES(mutex_);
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
  std::atomic<size_t> count_{0};  // of rules_; most requests need no more than this
};

}  // namespace vexa::cluster
