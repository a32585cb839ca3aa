// Rules from the core-site file that give paths to table names that aren't paths.
#pragma once

#include <regex.h>

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace vexa::fs {

// The rules apply when "hbase.mappingrule.impl" has this value.
inline constexpr char kTableMappingClass[] = "com.vexa.fs.VexaTableMappingRules";

// Rules "pattern:path,pattern:path,...". A pattern is an extended regular expression that may match
// anywhere in the name; "*" alone stands for all names that no other rule matches. A path that ends
// with "/" is a folder for the table, any other is the table itself. Bad rules are traced and
// skipped. Any number of threads may look up names.
class VexaTableMappingRules {
 public:
  explicit VexaTableMappingRules(std::string_view text);

  std::optional<std::string> getTablePath(const std::string& tableName) const;

 private:
  struct Rule {
    Rule(std::string_view g, std::string_view u) : glob(g), uri(u) {}
    ~Rule() {
      if (compiled) regfree(&pattern);
    }
    bool Matches(const std::string& name) const {
      return regexec(&pattern, name.c_str(), 0, nullptr, 0) == 0;
    }

    const std::string glob;
    const std::string uri;
    regex_t pattern;
    bool compiled = false;
  };

  void Add(std::string_view glob, std::string_view uri);

  std::vector<std::unique_ptr<Rule>> rules_;
  std::optional<std::string> defaultTablePath_;
};

// The path of a table by the rules of this process. A name that begins with "/" is already a path.
std::optional<std::string> getTablePath(std::string_view tableName);

}  // namespace vexa::fs
