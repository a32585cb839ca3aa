/*
 * Splits and checks names by their bytes alone; nothing is copied, so the parts handed out are
 * views into the caller's text.
 */
#include "fs/client/ondrel/cc/topicname.h"

#include <algorithm>

namespace vexa::fs {
namespace {

constexpr size_t kMaxTopicName = 255;

bool InTopicName(char c) {  // whatever the locale
  return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '_' ||
         c == '-' || c == '.';
}

}  // namespace

size_t GetNormalizedStreamName(std::string_view name, std::string_view clusterPath) {
  // With /vexa/alpha (11 bytes), /vexa/alpha/s1 gives 11. /vexa/alphabet/s1 gives 0 because no
  // slash follows the prefix, and /vexa/alpha/ gives 0 because nothing is left after it.
  const size_t len = clusterPath.size();
  return name.size() > len + 1 && name.starts_with(clusterPath) && name[len] == '/' ? len : 0;
}

size_t GetIndexOfStreamPath(std::string_view name) {
  constexpr std::string_view kClusters = "/vexa/";
  if (!name.starts_with(kClusters)) return 0;
  // The search starts behind /vexa/, so /vexa/beta/s1 gives 10, the slash before s1.
  const size_t slash = name.find('/', kClusters.size());
  return slash == name.npos ? 0 : slash;
}

bool CheckStreamPathIsValid(std::string_view fullName, std::string_view* stream,
                            std::string_view* topic) {
  if (!fullName.starts_with('/')) return false;
  // Folders may have colons in their names, streams and topics not.
  const size_t last = fullName.rfind('/') + 1;
  // In /a:b/s1:orders the colon of the folder is passed over. The first colon behind the last
  // slash counts, so /s1:a:b has the topic a:b, which CheckTopicNameIsValid then refuses.
  const size_t colon = fullName.find(':', last);
  if (colon == fullName.npos || colon == last) return false;
  *stream = fullName.substr(0, colon);
  *topic = fullName.substr(colon + 1);
  return true;
}

bool CheckTopicPatternIsValid(std::string_view pattern) {
  return !pattern.empty() && pattern.size() <= kMaxTopicName && pattern != "." && pattern != "..";
}

bool CheckTopicNameIsValid(std::string_view topic) {
  return CheckTopicPatternIsValid(topic) && std::all_of(topic.begin(), topic.end(), InTopicName);
}

bool CheckFullPathIsValid(std::string_view fullName, std::string_view* stream,
                          std::string_view* topic) {
  return CheckStreamPathIsValid(fullName, stream, topic) && CheckTopicNameIsValid(*topic);
}

}  // namespace vexa::fs
