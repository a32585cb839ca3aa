// Rows of a stream's table that its servers read and write themselves: descriptions of topics, and
// the readers of partitions in consumer groups.
#pragma once

#include <cstdint>
#include <map>
#include <string>

#include "fs/proto/ondrel.pb.h"
#include "tests/cluster/store/table.h"

namespace vexa::cluster {

// False when there never was a topic of that name, or its row can't be read.
bool ReadTopic(const Table& table, const std::string& name, fs::OndrelTopicMetaEntry* topic);

// `readers`: by partition; when empty, the group doesn't read the topic any more.
void WriteAssignment(const Table& table, const std::string& topic, int32_t topicUniq,
                     const std::string& group, int64_t seq,
                     const std::map<int32_t, std::string>& readers);

}  // namespace vexa::cluster
