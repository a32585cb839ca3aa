// Filter texts of the table API, such as
//   PrefixFilter('row1') AND (ValueFilter(=, 'binary:x') OR SKIP ValueFilter(>, 'binary:y'))
#pragma once

#include <string_view>

namespace vexa::fs {

class FilterMsg;

// Turns the text into the message that table servers understand. SKIP and WHILE bind tighter than
// AND, which binds tighter than OR; parentheses group. Returns false for a text that isn't a
// filter, with a trace, and for an empty text, without one.
bool parseFilter(std::string_view text, FilterMsg* filter);

}  // namespace vexa::fs
