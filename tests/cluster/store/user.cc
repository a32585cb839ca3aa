#include "tests/cluster/store/user.h"

#include <unistd.h>

#include <cstdlib>
#include <sstream>

namespace vexa::cluster {

bool User::IsRoot() const {
  static const uint32_t starter = getuid();
  return uid == 0 || uid == starter;
}

bool User::May(int rights, const Access& access) const {
  if (IsRoot()) return true;
  const int shift = uid == access.uid ? 6 : InGroup(access.gid) ? 3 : 0;
  const int mode = static_cast<int>(access.mode >> shift);
  static constexpr struct {
    Right right, inMode;
    fs::FSAccessType ofFile, ofDirectory;
  } kAll[] = {{kExecute, kExecute, fs::AceExecute, fs::AceLookupDir},
              {kWrite, kWrite, fs::AceWrite, fs::AceAddChild},
              {kRead, kRead, fs::AceRead, fs::AceReadDir},
              {kRemove, kWrite, fs::AceWrite, fs::AceDeleteChild}};
  for (const auto& one : kAll) {
    if (!(rights & one.right) || mode & one.inMode) continue;
    if (!access.expressions) return false;
    const auto& aces = access.expressions->aces();
    const fs::FSAccessType type = access.directory ? one.ofDirectory : one.ofFile;
    if (std::none_of(aces.begin(), aces.end(), [&](const fs::FileACE& ace) {
          return ace.accesstype() == type && Fits(ace.boolexp());
        })) {
      return false;
    }
  }
  return true;
}

bool User::Fits(const std::string& expression) const {
  std::vector<bool> stack;
  std::istringstream terms(expression);
  for (std::string term; terms >> term;) {
    const char kind = term[0];
    if (kind == '&' || kind == '|') {
      if (stack.size() < 2) return false;
      const bool last = stack.back();
      stack.pop_back();
      stack.back() = kind == '&' ? stack.back() && last : stack.back() || last;
    } else if (kind == '!') {
      if (stack.empty()) return false;
      stack.back() = !stack.back();
    } else {
      const auto id = term.size() > 2 ? strtoul(term.c_str() + 2, nullptr, 10) : 0;
      stack.push_back(kind == 'p' || (kind == 'u' && id == uid) || (kind == 'g' && InGroup(id)));
    }
  }
  return stack.size() == 1 && stack.back();
}

}  // namespace vexa::cluster
