// Uses a cluster while it is being loaded.
#include "fs/client/fileclient/cc/libhdfs/hdfs.h"

const hdfsFS fs = hdfsConnect("default", 0);
extern "C" const int connectingPluginFoundRoot = fs && hdfsExists2(fs, "/") == 0;
