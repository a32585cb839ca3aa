/*
 * Finds the handler for the first word of a line and joins its lines and error text into one
 * answer, under a lock held throughout.
 */
#include "tests/cluster/control/orders.h"

#include <sstream>

namespace vexa::cluster {

void Orders::Add(const std::string& usage, const std::string& meaning, Handler handler) {
  // The key is the usage up to its first space: "log WHAT" is filed under "log". Without a space,
  // the whole usage is the key.
  entries_[usage.substr(0, usage.find(' '))] = {usage + ": " + meaning, std::move(handler)};
}

std::string Orders::Obey(const std::string& line) {
  fs::MutexLock lock(mutex_);
  std::istringstream words(line);
  std::string verb, error;
  Lines lines;
  words >> verb;
  if (verb == "help") {
    for (const auto& [name, entry] : entries_) lines.push_back(entry.help);
  } else if (const auto entry = entries_.find(verb); entry != entries_.end()) {
    error = entry->second.handler(words >> std::ws, &lines);
  } else {
    error = "unknown order " + verb;
  }
  std::string answer;
  for (const std::string& text : lines) answer += "- " + text + "\n";
  return answer + (error.empty() ? "ok\n" : "error " + error + "\n");
}

}  // namespace vexa::cluster
