// Full names of topics: the stream's path, a colon and the topic's own name, as in /apps/s1:orders.
// Remove the cluster's path before you check a name.
#pragma once

#include <cstddef>
#include <string_view>

namespace vexa::fs {

// How many bytes to leave out at the front: the length of `clusterPath`, such as /vexa/alpha for
// the default cluster, if `name` lies below it, else 0.
size_t GetNormalizedStreamName(std::string_view name, std::string_view clusterPath);

// Where the path inside the cluster begins in a name like /vexa/beta/s1; 0 for other names.
size_t GetIndexOfStreamPath(std::string_view name);

// Splits a full name without checking the part for the topic, which may also be a pattern. False
// for a name without a stream in it.
bool CheckStreamPathIsValid(std::string_view fullName, std::string_view* stream,
                            std::string_view* topic);
// 1 to 255 letters, digits, '_', '-' and '.', but neither "." nor "..".
bool CheckTopicNameIsValid(std::string_view topic);
// The same length with any bytes: a regular expression for names.
bool CheckTopicPatternIsValid(std::string_view pattern);
// Checks both parts.
bool CheckFullPathIsValid(std::string_view fullName, std::string_view* stream,
                          std::string_view* topic);

}  // namespace vexa::fs
