// The kinds of filters that a filter text can name.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace vexa::fs {

class FilterMsg;

struct FilterKind;

// Null for a name that no text may use.
const FilterKind* FindFilterKind(std::string_view name);

// Turns the arguments into the message of the kind. False when they don't fit, with a trace.
bool BuildFilter(const FilterKind& kind, const std::vector<std::string>& args, FilterMsg* filter);

// Filters around other filters, whose messages these two take.
void BuildFilterList(bool mustPassAll, std::vector<FilterMsg>* children, FilterMsg* filter);
enum class FilterWrapper { kSkip, kWhile };
void BuildFilterWrapper(FilterWrapper kind, FilterMsg* child, FilterMsg* filter);

}  // namespace vexa::fs
