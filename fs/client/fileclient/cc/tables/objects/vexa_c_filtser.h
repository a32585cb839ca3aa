// Filter texts of the table API, such as
//   PrefixFilter('row1') AND (ValueFilter(=, 'binary:x') OR SKIP ValueFilter(>, 'binary:y'))
#pragma once

#include <string_view>

namespace vexa::fs {

class FilterMsg;

// Makes the message that table servers know. SKIP and WHILE bind tighter than AND, and that tighter
// than OR; parentheses group. False, after a trace, for a text that isn't a filter, without one for
// an empty text.
bool parseFilter(std::string_view text, FilterMsg* filter);

}  // namespace vexa::fs
