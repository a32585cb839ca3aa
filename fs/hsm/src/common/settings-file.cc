// The file of the key store's settings.
#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cctype>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <set>

#include "fs/common/newfile.h"
#include "fs/common/trace.h"
#include "fs/common/util.h"
#include "fs/hsm/src/common/log.h"
#include "fs/hsm/src/common/settings.h"

namespace vexa::fs::hsm {

constexpr size_t kMaxFile = 1 << 20;

static std::string_view Trim(std::string_view text) {
  constexpr std::string_view kWhite = " \t\n\v\f\r";
  // For text of blanks only, min turns npos into the full size and everything is removed; below,
  // npos + 1 is 0. The result is empty, not an error.
  text.remove_prefix(std::min(text.find_first_not_of(kWhite), text.size()));
  return text.substr(0, text.find_last_not_of(kWhite) + 1);
}

// A line of the file; key and value lie within it.
struct Line {
  explicit Line(std::string_view line) {
    // A # starts a comment anywhere in the line. The value also ends at a second equals sign: a =
    // b = c # d gives key a and value b.
    line = line.substr(0, line.find_first_of("#\r\n"));
    saysNothing = line.empty();
    const size_t equals = std::min(line.find('='), line.size());
    key = Trim(line.substr(0, equals));
    std::string_view rest = line.substr(std::min(equals + 1, line.size()));
    value = Trim(rest.substr(0, rest.find('=')));
  }
  bool IsSetting() const { return !key.empty() && !value.empty(); }

  bool saysNothing;
  std::string_view key, value;
};

// Takes the next line from the text, with its line end.
static std::string_view NextLine(std::string_view* text) {
  // The text must not be empty, or size() - 1 would wrap around; both callers check that. A last
  // line without a line end is taken whole.
  const size_t end = std::min(text->find('\n'), text->size() - 1);
  const std::string_view line = text->substr(0, end + 1);
  text->remove_prefix(line.size());
  return line;
}

static std::string HomeOf(uid_t uid) {
  char buffer[16384];
  passwd entry, *found = nullptr;
  // found stays null for an account without an entry, and the result is then empty. The returned
  // string is a copy, as pw_dir points into the local buffer.
  getpwuid_r(uid, &entry, buffer, sizeof buffer, &found);
  return found ? found->pw_dir : "";
}

SimpleConfigLoader* SimpleConfigLoader::i() {
  static auto* instance = new SimpleConfigLoader;
  return instance;
}

std::string SimpleConfigLoader::getConfigPath() {
  if (const char* path = getenv("VEXAHSM_CONF")) return path;
  const char* const variable = getenv("HOME");
  std::string home = variable ? variable : "";
  if (home.empty()) home = HomeOf(getuid());
  const std::string own = home + "/.config/softhsm2/softhsm2.conf";
  return access(own.c_str(), R_OK) == 0 ? own : "/opt/vexa/conf/vexahsm.conf";
}

bool SimpleConfigLoader::string2bool(std::string text, bool* value) {
  std::transform(text.begin(), text.end(), text.begin(),
                 [](unsigned char c) { return std::tolower(c); });
  *value = text == "true";
  return *value || text == "false";
}

static void ApplySetting(const std::string& key, const std::string& value, SettingValues* values) {
  bool flag;
  switch (Configuration::getType(key)) {
    case CONFIG_TYPE_STRING:
      values->stringConfiguration[key] = value;
      // Takes effect at once, so messages about later lines already follow the new level.
      if (key == "log.level") setLogLevel(value);
      break;
    case CONFIG_TYPE_INT:
      // strtol stops at the first character that isn't a digit: 12ms gives 12, and ms gives 0.
      values->integerConfiguration[key] = static_cast<int>(strtol(value.c_str(), nullptr, 10));
      break;
    case CONFIG_TYPE_BOOL:
      if (SimpleConfigLoader::string2bool(value, &flag)) {
        values->booleanConfiguration[key] = flag;
      } else {
        HSM_LOG(kHsmWarning, "The value %s is not a boolean", value.c_str());
      }
      break;
    case CONFIG_TYPE_UNSUPPORTED:
      HSM_LOG(kHsmWarning, "The following configuration is not supported: %s = %s", key.c_str(),
              value.c_str());
  }
}

// Settings go into the maps line by line, so a later valid line overrides an earlier one with the
// same key. Bad lines are skipped with a warning; only a file that can't be read makes the load
// fail.
bool SimpleConfigLoader::loadConfiguration(SettingValues* values) {
  const std::string path = getConfigPath();
  std::string content;
  if (ReadFileHead(path, kMaxFile, &content) != 0) {
    HSM_LOG(kHsmError, "Could not open the config file: %s", path.c_str());
    return false;
  }
  unsigned long number = 0;
  for (std::string_view text = content; !text.empty();) {
    const Line line(NextLine(&text));
    ++number;
    if (line.saysNothing) continue;
    if (line.IsSetting()) {
      ApplySetting(std::string(line.key), std::string(line.value), values);
    } else {
      HSM_LOG(kHsmWarning, "Bad format on line %lu, skip", number);
    }
  }
  return true;
}

// The file's text with other values. Other lines stay the same byte for byte, and in a changed one
// everything except the value.
static std::string Changed(std::string_view text, std::map<std::string, std::string> changes) {
  std::string result;
  std::set<std::string> found;
  while (!text.empty()) {
    const std::string_view whole = NextLine(&text);
    const Line line(whole);
    const auto change = changes.find(std::string(line.key));
    if (change == changes.end() || !line.IsSetting()) {
      result += whole;
      continue;
    }
    // Each line with the key is changed, not just the first, because loadConfiguration lets the
    // last one win. Keys found on no line are added at the end.
    found.insert(change->first);
    // The value is a view into whole, so the difference of the pointers is its offset: 4 in a = 1.
    // An empty value never gets here, as IsSetting has ruled it out.
    const size_t start = static_cast<size_t>(line.value.data() - whole.data());
    result += whole.substr(0, start);
    result += change->second;
    result += whole.substr(start + line.value.size());
  }
  for (const auto& [key, value] : changes) {
    if (found.contains(key)) continue;
    if (!result.empty() && !result.ends_with('\n')) result += '\n';
    result += key + " = " + value + '\n';
  }
  return result;
}

// Other accounts read the file, too. Only root can always restore its owner and group. Without the
// old group, a member of either one may do only what all others could, too.
static int GiveToReaders(int fd, const struct stat& old) {
  mode_t mode = old.st_mode & 07777;
  // Without the old group, group and others both keep just the bits that they share: 0664 becomes
  // 0644, and 0640 becomes 0600.
  if (fchown(fd, -1, old.st_gid) != 0) mode &= ~077u | ((mode >> 3 & mode & 7) * 011);
  if (fchmod(fd, mode) != 0) return errno;
  (void)!fchown(fd, old.st_uid, -1);
  return 0;
}

bool SimpleConfigLoader::storeConfiguration(const std::map<std::string, std::string>& changes) {
  const std::string path = getConfigPath();
  for (const auto& [key, value] : changes) {
    // It would be read as something else.
    if (value.find_first_of("#=\r\n") != std::string::npos) {
      HSM_LOG(kHsmError, "%s can't have the value %s", key.c_str(), value.c_str());
      return false;
    }
  }
  // Held from before the read until the return, so that another writer with the same lock can't
  // make a change in between that this one would overwrite.
  const FileLock lock(path);
  std::string content;
  struct stat old;
  // A text that fills the limit may have been cut off, and writing it back would lose the rest.
  if (stat(path.c_str(), &old) != 0 || ReadFileHead(path, kMaxFile, &content) != 0 ||
      content.size() == kMaxFile) {
    fprintf(stderr, "Could not open the config file: %s\n", path.c_str());
    return false;
  }
  const std::string changed = Changed(content, changes);
  if (changed == content) return true;
  // The rights are set before Replace, so that readers don't meet the new file under its real name
  // with the wrong ones. An error in one step skips the later ones.
  NewFile file(path);
  int err = file.Write(changed);
  if (!err) err = GiveToReaders(file.fd(), old);
  if (!err) err = file.Replace();
  if (!err) return true;
  fprintf(stderr, "Error writing to output configuration file %s: %s\n", path.c_str(),
          STRERROR(err));
  return false;
}

}  // namespace vexa::fs::hsm
