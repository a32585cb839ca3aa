/*
 * Reads the master keys and the cluster's name from files below VexaHome(). Both key readers check
 * access, read the file, decode it and compare the length with kKeyLength before they touch the
 * caller's string, so a failed call leaves that as it was. They differ in the decoding: the ZUVE
 * key is a serialized Key message inside an encoded file, the DARE key a row of hexadecimal
 * digits.
 */
#include "fs/hsm/src/common/existing_keys.h"

#include <string.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <string_view>

#include "fs/common/security.h"
#include "fs/common/util.h"
#include "fs/hsm/src/common/log.h"
#include "fs/hsm/src/common/osslcrypto.h"
#include "fs/hsm/src/common/text.h"
#include "fs/proto/security.pb.h"

namespace vexa::fs::hsm {

constexpr size_t kMaxKeyFile = 65536;

int getExistingZUVEKey(std::string* key) {
  const std::string path = VexaHome() + "/conf/zuve.key";
  std::string text;
  Secret message;
  if (access(path.c_str(), R_OK) != 0) {
    // Saved at once, since the calls made for the log message may change errno.
    const int err = errno;
    HSM_LOG(kHsmError, "ZUVE key not found in %s or not accessible. Error: %s", path.c_str(),
            strerror(err));
    return err;
  }
  HSM_LOG(kHsmInfo, "ZUVE key found in %s", path.c_str());
  if (const int err = ReadFileHead(path, kMaxKeyFile, &text)) {
    HSM_LOG(kHsmError, "Unable to read ZUVE key in %s. Error: %s", path.c_str(), strerror(err));
    return err;
  }
  if (const int err = Security::DecodeDataFromKeyFile(trim_whitespace(text), &message)) {
    HSM_LOG(kHsmError, "Failed to decrypt ZUVE key, status=%d. Error: %s", err, strerror(err));
    return err;
  }
  Key parsed;
  if (!parsed.ParseFromString(message)) {
    HSM_LOG(kHsmError, "Failed to deserialize ZUVE key");
    return EIO;
  }
  if (!parsed.has_key()) {
    HSM_LOG(kHsmError, "ZUVE key material not found");
    return EIO;
  }
  if (parsed.key().size() != kKeyLength) {
    HSM_LOG(kHsmError, "Invalid ZUVE key size. Expected %u, got %zu", kKeyLength,
            parsed.key().size());
    return EINVAL;
  }
  // Swapped, not copied: `parsed` goes away with the caller's old string instead of the key.
  key->swap(*parsed.mutable_key());
  return 0;
}

bool hasExistingDAREKey(std::string* path) {
  const std::string file = VexaHome() + "/conf/dare.master.key";
  if (access(file.c_str(), R_OK) != 0) return false;
  if (path) *path = file;
  return true;
}

int getExistingDAREKey(std::string* key) {
  std::string path;
  Secret text;
  if (!hasExistingDAREKey(&path)) {
    HSM_LOG(kHsmInfo, "Dare key not found in %s", (VexaHome() + "/conf/dare.master.key").c_str());
    return ENOENT;
  }
  HSM_LOG(kHsmInfo, "Dare key found in %s", path.c_str());
  if (const int err = ReadFileHead(path, kMaxKeyFile, &text)) {
    HSM_LOG(kHsmError, "Error obtaining DARE key from file, errno=%d. Error: %s", err,
            strerror(err));
    return err;
  }
  Secret digits;
  trim_whitespace(text).swap(digits);
  uint8_t bytes[kKeyLength];
  uint32_t length = sizeof bytes;
  // The length is checked as well as the result, so that no shorter key gets through.
  if (hexadecimalToBinary(digits, bytes, &length) != 0 || length != kKeyLength) {
    HSM_LOG(kHsmError, "The DARE key in %s is not 64 upper-case hexadecimal digits", path.c_str());
    return EINVAL;
  }
  key->assign(reinterpret_cast<const char*>(bytes), length);
  // The compiler could drop a plain memset here, as `bytes` isn't read again.
  explicit_bzero(bytes, sizeof bytes);
  return 0;
}

int get_current_cluster_name(std::string* cluster_name) {
  const std::string path = VexaHome() + "/conf/vexa-clusters.conf";
  std::string text;
  if (const int err = ReadFileHead(path, 1 << 16, &text)) {
    HSM_LOG(kHsmError, "Cannot open %s for reading. Error: %s", path.c_str(), strerror(err));
    return ENOENT;
  }
  // The first line that is neither empty nor a comment. Keys are found by this name, so it must not
  // change with a comment.
  std::string_view line, rest = text;
  // With "# old", an empty line and "  c1 x", the first two rounds leave lines that don't count,
  // and the third leaves "c1 x", which ends the loop. Each round shortens `rest`, so a file of
  // comments ends it too.
  while (!rest.empty() && (line.empty() || line[0] == '#')) {
    const size_t end = rest.find('\n');
    line = rest.substr(0, end);
    rest.remove_prefix(end == std::string_view::npos ? rest.size() : end + 1);
    // For a line of blanks the search gives npos; the minimum turns that into the line's length,
    // and the line becomes empty.
    line.remove_prefix(std::min(line.find_first_not_of(" \t"), line.size()));
  }
  // The text may have run out on a comment, which must not be taken for a name.
  if (!line.empty() && line[0] == '#') line = {};
  if (line.empty()) {
    HSM_LOG(kHsmError, "Cannot read cluster name from %s. Error: %s", path.c_str(), strerror(EIO));
    return EIO;
  }
  // A blank or tab has to follow the name: "c1 x" gives "c1", but "c1" alone is refused.
  const size_t end = line.find_first_of(" \t");
  if (end == std::string_view::npos) {
    HSM_LOG(kHsmError, "Invalid format for %s", path.c_str());
    return EIO;
  }
  *cluster_name = line.substr(0, end);
  return 0;
}

}  // namespace vexa::fs::hsm
