// What tests can tell the cluster to do. An order is a line: a verb and its words. Each part of the
// cluster adds the orders that are for it; `help` lists them all, as they stand in the calls of
// Add().
#pragma once

#include <functional>
#include <istream>
#include <map>
#include <string>
#include <vector>

#include "fs/common/mutex.h"

namespace vexa::cluster {

class Orders {
 public:
  using Lines = std::vector<std::string>;
  // Takes the words after the verb, and may answer with lines. Returns what is wrong, or an empty
  // text.
  using Handler = std::function<std::string(std::istream& words, Lines* answer)>;

  // `usage` is the verb with names for its words. Before the first Obey().
  void Add(const std::string& usage, const std::string& meaning, Handler handler);

  // The answer: lines that begin with "- ", and then "ok" or "error" with the reason. From any
  // thread; one order is obeyed at a time.
  std::string Obey(const std::string& line) VEXA_EXCLUDES(mutex_);

 private:
  struct Entry {
    std::string help;
    Handler handler;
  };

  std::map<std::string, Entry> entries_;
  fs::Mutex mutex_;
};

}  // namespace vexa::cluster
