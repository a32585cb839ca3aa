// A program's copy of a table that it follows by the texts of its changes alone. They are read with
// another library's JSON parser.
#pragma once

#include <map>
#include <string>
#include <string_view>

#include "fs/common/arena.h"

namespace vexa::fs {
class Document;
}

namespace vexa::test {

struct JsonNode;

class ChangeReader {
 public:
  // False, with a message, for what isn't the text of a change.
  bool Take(std::string_view change);

  // By the key's text, or its bytes in base64.
  std::map<std::string, fs::Document*> documents;
  std::map<std::string, std::map<std::string, std::string>> cells;  // of each row, by their paths

 private:
  bool TakeMutation(const std::string& key, const JsonNode& mutation);

  fs::Arena arena_{fs::ArenaDbg::TagMisc};
};

}  // namespace vexa::test
