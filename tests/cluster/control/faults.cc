/*
 * Keeps the rules by which tests disturb replies, and decides which request each rule hits.
 * Fault::Parse() fills a rule from words like "skip=2" through a table of setters. Faults stores a
 * copy under a new id, and Find() counts matching requests and returns the fault that is due, if
 * any. The list and its counters are shared between threads, so Add(), Remove() and Find() all
 * take the mutex.
 */
#include "tests/cluster/control/faults.h"

#include <charconv>
#include <functional>
#include <map>
#include <sstream>

#include "tests/cluster/control/hex.h"
#include "tests/cluster/control/later.h"
#include "tests/cluster/control/orders.h"

namespace vexa::cluster {
namespace {

// The whole text has to be a number that fits T: "12x" fails because parsing ends before the x,
// and empty or overflowing text fails through the error code.
template <typename T>
bool Number(std::string_view text, T* value) {
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), *value);
  return error == std::errc() && end == text.data() + text.size();
}

bool Flag(std::string_view text, bool* value) {
  *value = text == "1";
  return text == "0" || text == "1";
}

using Setter = std::function<bool(Fault*, const std::string&)>;

// Picks the parser by the field's type at compile time. The branches have to be `if constexpr`,
// since the calls for one type don't compile for the others. An optional field is filled with
// emplace(), so a given 0 or empty text differs from a word left out.
template <typename T>
Setter Sets(T Fault::* field) {
  return [field](Fault* fault, const std::string& text) {
    if constexpr (std::is_same_v<T, bool>) {
      return Flag(text, &(fault->*field));
    } else if constexpr (std::is_same_v<T, std::optional<int>>) {
      return Number(text, &(fault->*field).emplace());
    } else if constexpr (std::is_same_v<T, std::optional<std::string>>) {
      return FromHex(text, &(fault->*field).emplace());
    } else {
      return Number(text, &(fault->*field));
    }
  };
}

// Words that aren't in this table are refused. `server` is taken as plain text and `merge` as hex;
// both have setters of their own because Sets() has no branch for a plain string.
const std::map<std::string, Setter>& Setters() {
  static const std::map<std::string, Setter> kSetters = {
      {"server", [](Fault* f, const std::string& text) { return f->server = text, true; }},
      {"program", Sets(&Fault::program)},
      {"procedure", Sets(&Fault::procedure)},
      {"skip", Sets(&Fault::skip)},
      {"every", Sets(&Fault::every)},
      {"times", Sets(&Fault::times)},
      {"status", Sets(&Fault::status)},
      {"apply", Sets(&Fault::apply)},
      {"reply", Sets(&Fault::reply)},
      {"delay", Sets(&Fault::delayMs)},
      {"hold", Sets(&Fault::holdMs)},
      {"reject", Sets(&Fault::reject)},
      {"merge", [](Fault* f, const std::string& text) { return FromHex(text, &f->merge); }},
      {"body", Sets(&Fault::body)},
      {"data", Sets(&Fault::data)},
      {"flip", Sets(&Fault::flip)},
      {"epoch", Sets(&Fault::epoch)},
      {"repeat", Sets(&Fault::repeat)},
      {"bytewise", Sets(&Fault::bytewise)},
      {"cut", Sets(&Fault::cut)},
      {"close", Sets(&Fault::close)},
  };
  return kSetters;
}

}  // namespace

// Each word is cut at its first '=', so a value may hold further ones but no spaces. Words before
// a bad one have already changed the fault, so the caller has to discard it after an error.
std::string Fault::Parse(const std::string& words) {
  std::istringstream in(words);
  for (std::string word; in >> word;) {
    const size_t equals = word.find('=');
    const auto setter = Setters().find(word.substr(0, equals));
    if (equals == std::string::npos || setter == Setters().end() ||
        !setter->second(this, word.substr(equals + 1))) {
      return "not understood: " + word;
    }
  }
  // Find() divides by this, so 0 may not get through.
  if (every < 1) return "every must be positive";
  return "";
}

void Faults::AddOrders(Orders* orders, Later* later) {
  orders->Add("fault WORDS", "a rule, in the words of Fault::Parse; tells its id",
              [this](std::istream& words, Orders::Lines* answer) {
                std::string text;
                std::getline(words, text);
                Fault fault;
                std::string error = fault.Parse(text);
                if (error.empty()) answer->push_back(std::to_string(Add(fault)));
                return error;
              });
  orders->Add("unfault ID", "takes a rule back; 0: all",
              [this, later](std::istream& words, Orders::Lines*) {
                int id = 0;
                words >> id;
                const int last = Remove(id);
                // The rule is gone by now, so no new request can be hit by it. With 3 ids given so
                // far, "unfault 0" passes the range 1 to 3, and "unfault 2" passes 2 to 2.
                later->Hurry(id ? id : 1, last);
                return "";
              });
}

int Faults::Add(const Fault& fault) {
  fs::MutexLock lock(mutex_);
  rules_.push_back({fault});
  // Ids only grow and aren't used again after a removal. Zero has to stay free, as it means all
  // rules in Remove().
  rules_.back().fault.id = ++lastId_;
  count_ = rules_.size();
  return lastId_;
}

int Faults::Remove(int id) {
  fs::MutexLock lock(mutex_);
  rules_.remove_if([id](const Rule& rule) { return id == 0 || rule.fault.id == id; });
  count_ = rules_.size();
  return id ? id : lastId_;
}

// The first rule that matches and is due wins, and rules after it don't count this request. An
// empty server name, or a 0 for program or procedure, matches everything.
std::optional<Fault> Faults::Find(const std::string& server, int program, int procedure) {
  fs::MutexLock lock(mutex_);
  for (auto rule = rules_.begin(); rule != rules_.end(); ++rule) {
    Fault& fault = rule->fault;
    if ((!fault.server.empty() && fault.server != server) ||
        (fault.program != 0 && fault.program != program) ||
        (fault.procedure != 0 && fault.procedure != procedure)) {
      continue;
    }
    // With skip=2 and every=3, requests 1 and 2 are skipped, 3 and 4 leave remainders 1 and 2, and
    // request 5 is the first hit; the next is 8.
    if (++rule->seen <= fault.skip || (rule->seen - fault.skip) % fault.every != 0) continue;
    // Copied because erase() below destroys the rule that `fault` refers to. A rule whose times is
    // 0 from the start never runs out.
    std::optional<Fault> hit = fault;
    if (fault.times > 0 && --fault.times == 0) {
      rules_.erase(rule);
      count_ = rules_.size();
    }
    return hit;
  }
  return std::nullopt;
}

}  // namespace vexa::cluster
