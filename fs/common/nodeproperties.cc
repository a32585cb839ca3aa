#include <cstdio>
#include <cstring>

#include "fs/common/util.h"
#include "fs/proto/common.pb.h"

namespace vexa::fs {

NodeProperties GetNodeProperties() {
  constexpr size_t kMaxSize = 1 << 20;  // it holds a few bytes
  NodeProperties props;
  const std::string name = VexaClusterDefaults().nodepropsfilename();
  const std::string path = VexaHome() + "/server/data/" + name;
  std::string content;
  if (const int err = ReadFileHead(path, kMaxSize, &content)) {
    fprintf(stderr, "error opening %s. Using default, err=%s\n", path.c_str(), strerror(err));
  } else if (!props.ParseFromString(content)) {
    fprintf(stderr, "Could not parse nodeProperties. %s might be corrupted, Using default\n",
            name.c_str());
    props.Clear();
  }
  return props;
}

bool GetNodeIsFips() { return GetNodeProperties().isfips(); }

}  // namespace vexa::fs
