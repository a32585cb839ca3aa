/*
 * Holds what is needed to reach KMIP servers: the protocol version, the list of servers, and the
 * certificates and client key, which come from PEM files. fields() ties the tags of the stored
 * configuration to the addresses of the members, so its result must not outlive the object. The
 * setters for files share ReadPem, which replaces a member only once the whole file has been read;
 * the writers share WritePem.
 */
#include "fs/hsm/src/common/kmip_configuration.h"

#include <fcntl.h>
#include <string.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>

#include "fs/common/util.h"
#include "fs/hsm/src/common/log.h"
#include "fs/hsm/src/common/text.h"

namespace vexa::fs::hsm {

// ---- Versions --------------------------------------------------------------------------------

constexpr const char* kVersions[] = {"1.0", "1.1", "1.2", "1.3", "1.4"};

// The version is used as an index, so the enumerators below KMIP_2_0 must count from 0 in the
// order of kVersions. The cast in getKMIPVersionEnum needs the same order. Later versions give an
// empty string.
std::string getKMIPVersionString(kmip_version v) { return v < KMIP_2_0 ? kVersions[v] : ""; }

int getKMIPVersionEnum(const char* v, kmip_version* version) {
  if (!v || !version) return EINVAL;
  for (uint32_t i = 0; i < std::size(kVersions); ++i) {
    if (strcmp(v, kVersions[i]) == 0) {
      *version = static_cast<kmip_version>(i);
      return 0;
    }
  }
  return EINVAL;
}

bool isValidKMIPVersionString(const char* kmipVersion) {
  kmip_version unused;
  // Null passes here, although getKMIPVersionEnum refuses it.
  return !kmipVersion || getKMIPVersionEnum(kmipVersion, &unused) == 0;
}

// ---- Fields ----------------------------------------------------------------------------------

KMIPConfiguration::~KMIPConfiguration() { explicit_bzero(_clientKey.data(), _clientKey.size()); }

std::vector<StoreConfiguration::Field> KMIPConfiguration::fields() {
  std::vector<Field> all = {
      {DATA_IP, &_ipStr},
      {DATA_PORT, &_port},
      {DATA_CACERT, &_caCert},
      {DATA_CLIENTCERT, &_clientCert},
      {DATA_CLIENTKEY, &_clientKey},
      {DATA_KMIP_VERSION, nullptr, &_kmipVersion},
  };
  const std::vector<Field> common = StoreConfiguration::fields();
  all.insert(all.end(), common.begin(), common.end());
  return all;
}

std::vector<std::string> KMIPConfiguration::ipList() const {
  std::vector<std::string> servers;
  // "a, b" gives "a" and, from start 2, "b"; then start is 5, beyond the size of 4, and the loop
  // ends. Empty parts stay in the list, so "a," gives "a" and "", but an empty string gives no
  // servers at all.
  for (size_t start = 0; !_ipStr.empty() && start <= _ipStr.size();) {
    const size_t end = std::min(_ipStr.find(',', start), _ipStr.size());
    servers.push_back(trim_whitespace(std::string_view(_ipStr).substr(start, end - start)));
    start = end + 1;
  }
  return servers;
}

std::string KMIPConfiguration::getIp(size_t index) const {
  const std::vector<std::string> servers = ipList();
  return index < servers.size() ? servers[index] : "";
}

// ---- Files of certificates and keys ----------------------------------------------------------

static int ReadPem(const char* what, const char* path, std::string* text) {
  constexpr size_t kMaxSize = 16 << 20;
  struct stat status;
  if (stat(path, &status) != 0) {
    HSM_LOG(kHsmError, "KMIP %s file %s does not exist", what, path);
    return -1;
  }
  Secret content;
  content.reserve(static_cast<size_t>(status.st_size));
  if (ReadFileHead(path, kMaxSize, &content) != 0) {
    HSM_LOG(kHsmError, "Unable to open KMIP %s file", what);
    return -1;
  }
  // Guards against taking a part of a file for the whole, for instance when its size has changed
  // since stat.
  if (content.size() != static_cast<size_t>(status.st_size)) {
    HSM_LOG(kHsmError, "Error reading KMIP %s: Expected %lu bytes, read %lu bytes", what,
            static_cast<unsigned long>(status.st_size), content.size());
    return -1;
  }
  text->swap(content);
  return 0;
}

int KMIPConfiguration::setCaCertFromFile(const char* path) {
  return ReadPem("CA certificate", path, &_caCert);
}
int KMIPConfiguration::setClientCertFromFile(const char* path) {
  return ReadPem("client certificate", path, &_clientCert);
}
int KMIPConfiguration::setClientKeyFromFile(const char* path) {
  return ReadPem("client key", path, &_clientKey);
}

static int WritePem(const char* what, const char* path, const std::string& text) {
  // Returns before fopen, which would empty an existing file.
  if (text.empty()) return ENOENT;
  FILE* const file = fopen(path, "we");
  if (!file) {
    HSM_LOG(kHsmError, "Unable to open KMIP %s file for writing", what);
    return -1;
  }
  const bool written = fwrite(text.data(), 1, text.size(), file) == text.size();
  // fclose comes first in the condition, so that the file is closed even after a short write. Its
  // result matters as well: buffered data may reach the file only now, and fail to.
  if (fclose(file) == 0 && written) return 0;
  HSM_LOG(kHsmError, "Error writing KMIP %s to file %s", what, path);
  return EIO;
}

int KMIPConfiguration::writeCaCertToFile(const char* path) const {
  return WritePem("CA certificate", path, _caCert);
}
int KMIPConfiguration::writeClientCertToFile(const char* path) const {
  return WritePem("client certificate", path, _clientCert);
}

}  // namespace vexa::fs::hsm
