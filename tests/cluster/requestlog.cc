/*
 * Collects request entries and complaints under one mutex, so that some threads can add to them
 * while others read.
 */
#include "tests/cluster/requestlog.h"

#include <utility>

namespace vexa::cluster {

void RequestLog::Switch(bool on) {
  fs::MutexLock lock(mutex_);
  // Switching on starts with an empty list, while switching off keeps the entries for Read.
  if (on) entries_.clear();
  on_ = on;
}

void RequestLog::Add(Entry entry) {
  fs::MutexLock lock(mutex_);
  entries_.push_back(std::move(entry));
}

std::vector<RequestLog::Entry> RequestLog::Read() {
  fs::MutexLock lock(mutex_);
  return entries_;
}

void RequestLog::Complain(const std::string& server, std::string_view what) {
  constexpr size_t kEnough = 100;
  fs::MutexLock lock(mutex_);
  // After 100 complaints further ones are dropped, until TakeComplaints empties the list.
  if (complaints_.size() < kEnough) complaints_.push_back(server + ": " + std::string(what));
}

std::vector<std::string> RequestLog::TakeComplaints() {
  fs::MutexLock lock(mutex_);
  return std::exchange(complaints_, {});
}

}  // namespace vexa::cluster
