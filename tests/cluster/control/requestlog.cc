/*
 * Gives tests two orders, one for the log of requests and one for complaints about clients.
 * Servers add to both lists from their own threads, so one mutex guards them. The switch on_ is
 * atomic besides, so that on() can be asked without the lock.
 */
#include "tests/cluster/control/requestlog.h"

#include <utility>

#include "tests/cluster/control/hex.h"
#include "tests/cluster/control/orders.h"

namespace vexa::cluster {

void RequestLog::AddOrders(Orders* orders) {
  orders->Add("log WHAT",
              "on begins an empty log, off ends it; read tells of each request: server connection "
              "program procedure callid datalen hit body",
              [this](std::istream& words, Orders::Lines* answer) {
                std::string what;
                words >> what;
                return Obey(what, answer);
              });
  orders->Add("complaints", "what clients did wrong on the wire, each told once",
              [this](std::istream&, Orders::Lines* answer) {
                // Taking the list away also makes room for new complaints under the limit in
                // Complain().
                fs::MutexLock lock(mutex_);
                *answer = std::exchange(complaints_, {});
                return "";
              });
}

std::string RequestLog::Obey(const std::string& what, std::vector<std::string>* answer) {
  fs::MutexLock lock(mutex_);
  if (what == "on" || what == "off") {
    on_ = what == "on";
    // Only "on" clears the log: after "off" the entries can still be read, and reading doesn't
    // remove them.
    if (on_) entries_.clear();
    return "";
  }
  if (what != "read") return "the log is switched on or off, or read";
  for (const Entry& entry : entries_) {
    std::string line = entry.server;
    // The signed fields need the conversion in parentheses, as braces refuse narrowing; hit is
    // printed as 0 or 1.
    for (const uint64_t number :
         {entry.connection, uint64_t(entry.program), uint64_t(entry.procedure),
          uint64_t{entry.callId}, uint64_t{entry.dataLen}, uint64_t{entry.hit}}) {
      line += " " + std::to_string(number);
    }
    answer->push_back(line + " " + Hex(entry.body));
  }
  return "";
}

void RequestLog::Add(Entry entry) {
  fs::MutexLock lock(mutex_);
  entries_.push_back(std::move(entry));
}

void RequestLog::Complain(const std::string& server, std::string_view what) {
  constexpr size_t kEnough = 100;
  fs::MutexLock lock(mutex_);
  // Once 100 complaints wait to be read, further ones are dropped, so the list can't grow without
  // end.
  if (complaints_.size() < kEnough) complaints_.push_back(server + ": " + std::string(what));
}

}  // namespace vexa::cluster
