// A program's copy of a table, which it updates only from the texts of the table's changes. A JSON
// parser of another library reads them.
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
  // False, with a message, if this isn't the text of a change.
  bool Take(std::string_view change);

  // By the key's text, or its bytes in base64.
  std::map<std::string, fs::Document*> documents;
  std::map<std::string, std::map<std::string, std::string>> cells;  // by row, then by path

 private:
  bool TakeMutation(const std::string& key, const JsonNode& mutation);

  fs::Arena arena_{fs::ArenaDbg::TagMisc};
};

}  // namespace vexa::test
