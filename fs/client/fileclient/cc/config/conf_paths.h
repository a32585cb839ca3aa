// Where the configuration files of the client lie.
#pragma once

#include <string>

namespace vexa::fs {

// The cluster list of this installation.
std::string GetClusterConfFile();
// The one that this process goes by: its own, if it brought one when it started.
std::string ClusterConfFileInUse();
void SetClusterConfFile(const char* path);  // null changes nothing

// The core-site file: the caller's, below the home directory or as a path by itself, else the one
// of the installed Hadoop. -1 when that doesn't exist; a caller's file that doesn't exist means
// defaults.
int GetCoreSiteXmlPath(const char* coreSitePath, std::string* path);

std::string GetHadoopVersion();

}  // namespace vexa::fs
