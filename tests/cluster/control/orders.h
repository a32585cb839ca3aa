// The orders that tests can give to the cluster. An order is a line: a verb and its words. Each
// part of the cluster adds its own orders with Add(); `help` lists them all.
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
  // Takes the words after the verb, and may add lines to the answer. Returns an error text, or an
  // empty one.
  using Handler = std::function<std::string(std::istream& words, Lines* answer)>;

  // `usage` is the verb with names for its words. Call it before the first Obey().
  void Add(const std::string& usage, const std::string& meaning, Handler handler);

  // Returns the answer: lines that begin with "- ", then "ok" or "error" with the reason. From any
  // thread; orders run one at a time.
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
