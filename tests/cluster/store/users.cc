#include "tests/cluster/store/users.h"

namespace vexa::cluster {

Users::Users() {
  constexpr uint32_t kEverybody = 100;
  persons_ = {{"root", 0, {0}},
              {"alice", 2001, {2001, kEverybody}},
              {"bob", 2002, {2002, kEverybody}},
              {"carol", 2003, {2003, kEverybody}},
              {"dave", 2004, {2004}}};
}

void Users::Add(const Person& person) {
  fs::MutexLock lock(mutex_);
  std::erase_if(persons_, [&](const Person& known) {
    return known.name == person.name || known.uid == person.uid;
  });
  persons_.push_back(person);
}

template <typename Test>
std::optional<Person> Users::First(Test test) const {
  fs::MutexLock lock(mutex_);
  for (const Person& person : persons_) {
    if (test(person)) return person;
  }
  return std::nullopt;
}

std::optional<Person> Users::Find(const std::string& name) const {
  return First([&](const Person& person) { return person.name == name; });
}

std::optional<Person> Users::Find(uint32_t uid) const {
  return First([=](const Person& person) { return person.uid == uid; });
}

std::optional<Person> Users::FindByGroup(uint32_t gid) const {
  return First([=](const Person& person) { return person.gids.front() == gid; });
}

}  // namespace vexa::cluster
