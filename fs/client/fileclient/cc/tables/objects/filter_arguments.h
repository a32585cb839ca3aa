// The arguments of filters in filter texts: how to split them and what their values may be.
//
// Functions that return false reject the argument. If they write a trace, it says why.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace vexa::fs {

class ComparatorProto;
class FilterComparatorProto;

// `text` starts after the filter's name and ends with its closing parenthesis. An argument is
// either in single quotes, with two quotes for one inside it, or ends at a blank, comma or
// parenthesis. Any number of blanks and commas may separate arguments.
bool getFilterArguments(std::string_view text, std::vector<std::string>* args);

// Traces why, and returns false.
bool RefuseFilter(const char* why);

bool getBool(std::string_view arg, bool* out);  // true or false, in any case
// Digits only; an empty argument is 0.
bool getLong(std::string_view arg, int64_t* out);
// Like strtol: ignores what follows the digits, and without digits gives 0.
bool getInt(std::string_view arg, int32_t* out);
bool getFloat(std::string_view arg, float* out);

// One of < <= = != >= >
bool setCompareOp(FilterComparatorProto* filter, std::string_view arg);
// "binary:VALUE"; also with binaryprefix, regexstring or substring.
bool setComparatorProto(ComparatorProto* comparator, std::string_view arg);

// What messages call a kind of filter or comparator.
std::string FilterId(uint32_t id);

}  // namespace vexa::fs
