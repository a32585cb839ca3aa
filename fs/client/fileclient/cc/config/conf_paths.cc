/*
 * Builds the paths of the cluster list and the core-site file below the home directory. A
 * process-wide pointer can replace the installation's cluster list; its release store and acquire
 * load let a reader see the whole string. For the core-site file, GetCoreSiteXmlPath tries
 * candidates in order and leaves the last one tried in the caller's string.
 */
#include "fs/client/fileclient/cc/config/conf_paths.h"

#include <unistd.h>

#include <atomic>
#include <cerrno>

#include "fs/common/tracepoint.h"
#include "fs/common/util.h"

namespace vexa::fs {

namespace {

constexpr char kUsualHadoopVersion[] = "3.3.4";

bool CanRead(const std::string& path) { return access(path.c_str(), R_OK) == 0; }

}  // namespace

std::string GetClusterConfFile() {
  const std::string path = VexaHome() + "/conf/vexa-clusters.conf";
  TRACE(LibHdfsApiSupport, DEBUG, "ClusterConf file being used is: %s", path.c_str());
  return path;
}

// Never freed: threads may still read it when the process exits.
static std::atomic<const std::string*> givenClusterConfFile{nullptr};

std::string ClusterConfFileInUse() {
  const std::string* const given = givenClusterConfFile.load(std::memory_order_acquire);
  return given ? *given : GetClusterConfFile();
}

void SetClusterConfFile(const char* path) {
  if (path) givenClusterConfFile.store(new std::string(path), std::memory_order_release);
}

int GetCoreSiteXmlPath(const char* coreSitePath, std::string* path) {
  // The two parts are joined without a slash. With the home /opt/vexa, "/a/site.xml" is first
  // tried as /opt/vexa/a/site.xml, then as it stands.
  if (coreSitePath) {
    *path = VexaHome() + coreSitePath;
    if (CanRead(*path)) return 0;
    TRACE(LibHdfsApiSupport, WARN, "Unable to open file %s, try opening %s", path->c_str(),
          coreSitePath);
    *path = coreSitePath;
    if (!CanRead(*path)) {
      TRACE(LibHdfsApiSupport, WARN, "Unable to open file %s, applying default options",
            coreSitePath);
    }
    // Success even if the file can't be read, so that ReadCoreSite goes on with defaults rather
    // than fail.
    return 0;
  }
  for (const std::string& version : {GetHadoopVersion(), std::string(kUsualHadoopVersion)}) {
    *path = VexaHome() + "/hadoop/hadoop-" + version + "/etc/hadoop/core-site.xml";
    if (CanRead(*path)) return 0;
  }
  TRACE(LibHdfsApiSupport, ERROR, "GetCoreSiteXmlPath: could not open %s errno %d", path->c_str(),
        errno);
  return -1;
}

std::string GetHadoopVersion() {
  std::string version;
  if (ReadFileHead(VexaHome() + "/hadoop/hadoopversion", 80, &version)) return kUsualHadoopVersion;
  // A line break at the end would otherwise become part of the path.
  std::erase_if(version, [](unsigned char c) { return isspace(c); });
  return version;
}

}  // namespace vexa::fs
