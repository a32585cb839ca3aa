/*
 * Parses "pattern:path" rules and turns table names into paths with them. The constructor splits
 * the text and hands each well-formed rule to Add, which compiles it or makes it the default.
 * Lookups try the compiled rules in the order of the text, so the first match wins, and fall back
 * on the default.
 */
#include "fs/client/fileclient/cc/config/table_mapping.h"

#include <algorithm>

#include "fs/client/fileclient/cc/config/options.h"
#include "fs/common/tracepoint.h"

namespace vexa::fs {

VexaTableMappingRules::VexaTableMappingRules(std::string_view text) {
  while (!text.empty()) {
    const std::string_view rule = text.substr(0, text.find(','));
    // The min covers the last rule, which has no comma after it: removing size + 1 would go past
    // the end.
    text.remove_prefix(std::min(rule.size() + 1, text.size()));
    if (rule.empty()) continue;
    const size_t colon = rule.find(':');
    if (colon == std::string_view::npos || colon == 0 || colon + 1 == rule.size() ||
        rule.find(':', colon + 1) != std::string_view::npos) {
      TRACE(LibHdfsApiSupport, ERROR, "Invalid table mapping %s, ignoring",
            std::string(rule).c_str());
      continue;
    }
    Add(rule.substr(0, colon), rule.substr(colon + 1));
  }
}

void VexaTableMappingRules::Add(std::string_view glob, std::string_view uri) {
  if (glob == "*") {
    defaultTablePath_ = uri;
    return;
  }
  auto rule = std::make_unique<Rule>(glob, uri);
  bool duplicate = false;
  for (const auto& old : rules_) {
    // The new pattern's text is tested like a table name against the older patterns, so after
    // "t:/a" a rule "ta:/b" is dropped, because "t" is found in "ta".
    if (!old->Matches(rule->glob)) continue;
    duplicate = true;
    TRACE(LibHdfsApiSupport, ERROR, "Duplicate mapping %s found, ignoring. Original rule '%s:%s'",
          rule->glob.c_str(), old->glob.c_str(), old->uri.c_str());
  }
  if (duplicate) return;
  rule->compiled = regcomp(&rule->pattern, rule->glob.c_str(), REG_EXTENDED | REG_NOSUB) == 0;
  if (rule->compiled) {
    rules_.push_back(std::move(rule));
  } else {
    TRACE(LibHdfsApiSupport, ERROR, "Error compiling regular expression for %s",
          rule->glob.c_str());
  }
}

std::optional<std::string> VexaTableMappingRules::getTablePath(const std::string& tableName) const {
  for (const auto& rule : rules_) {
    if (rule->Matches(tableName)) {
      return rule->uri.ends_with('/') ? rule->uri + tableName : rule->uri;
    }
  }
  if (!defaultTablePath_) return std::nullopt;
  // The default is taken as a folder even without a final "/": "/t" and table x give "/t/x".
  return *defaultTablePath_ + (defaultTablePath_->ends_with('/') ? "" : "/") + tableName;
}

std::optional<std::string> getTablePath(std::string_view tableName) {
  const std::string name(tableName);
  if (name.starts_with('/')) return name;
  const auto& rules = CoreSite().tableMappingRules;
  std::optional<std::string> path;
  if (rules && !name.empty()) path = rules->getTablePath(name);
  if (!path) {
    TRACE(LibHdfsApiSupport, ERROR, "No rule to map table %s to VexaDB table path", name.c_str());
  }
  return path;
}

}  // namespace vexa::fs
