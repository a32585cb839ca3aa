// The users and groups that the cluster knows.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "fs/common/mutex.h"

namespace vexa::cluster {

struct Person {
  std::string name;
  uint32_t uid = 0;
  std::vector<uint32_t> gids;  // the first one is the user's own group, of the same name
};

class Users {
 public:
  Users();

  void Add(const Person& person) VEXA_EXCLUDES(mutex_);
  std::optional<Person> Find(const std::string& name) const VEXA_EXCLUDES(mutex_);
  std::optional<Person> Find(uint32_t uid) const VEXA_EXCLUDES(mutex_);
  std::optional<Person> FindByGroup(uint32_t gid) const VEXA_EXCLUDES(mutex_);

 private:
  template <typename Test>
  std::optional<Person> First(Test test) const VEXA_EXCLUDES(mutex_);

  mutable fs::Mutex mutex_;
  std::vector<Person> persons_ VEXA_GUARDED_BY(mutex_);
};

}  // namespace vexa::cluster
