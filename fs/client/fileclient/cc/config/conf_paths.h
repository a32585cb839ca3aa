// The paths of the client's configuration files.
#pragma once

#include <string>

namespace vexa::fs {

// The cluster list of this installation.
std::string GetClusterConfFile();
// The cluster list that this process uses: its own, if it set one at start-up.
std::string ClusterConfFileInUse();
void SetClusterConfFile(const char* path);  // null changes nothing

// The core-site file: the caller's, relative to the home directory or as a full path, else the one
// of the installed Hadoop. -1 when that doesn't exist; a caller's file that doesn't exist means
// defaults.
int GetCoreSiteXmlPath(const char* coreSitePath, std::string* path);

std::string GetHadoopVersion();

}  // namespace vexa::fs
