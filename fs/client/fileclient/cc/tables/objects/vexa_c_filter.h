// The kinds of filters that a filter text can name.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace vexa::fs {

class FilterMsg;

struct FilterKind;

// Null when filter texts can't use the name.
const FilterKind* FindFilterKind(std::string_view name);

// Builds the filter's message from its arguments. When they don't fit, traces why and returns
// false.
bool BuildFilter(const FilterKind& kind, const std::vector<std::string>& args, FilterMsg* filter);

// Filters that contain other filters. They take over the messages of those.
void BuildFilterList(bool mustPassAll, std::vector<FilterMsg>* children, FilterMsg* filter);
enum class FilterWrapper { kSkip, kWhile };
void BuildFilterWrapper(FilterWrapper kind, FilterMsg* child, FilterMsg* filter);

}  // namespace vexa::fs
