// The arguments of a filter in a filter text: how they are cut out, and what they can mean.
//
// Functions that return false have refused the argument. Where they leave a trace, it says why.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace vexa::fs {

class ComparatorProto;
class FilterComparatorProto;

// `text` begins behind the filter's name and ends with its closing parenthesis. Arguments stand in
// single quotes, where two quotes mean one, or end at a blank, comma or parenthesis. Any number of
// blanks and commas may part them.
bool getFilterArguments(std::string_view text, std::vector<std::string>* args);

// Traces why, and returns false.
bool RefuseFilter(const char* why);

bool getBool(std::string_view arg, bool* out);  // true or false, in any case
// Digits only; an empty argument is 0.
bool getLong(std::string_view arg, int64_t* out);
// As strtol reads them: what follows the digits doesn't count, and no digits are 0.
bool getInt(std::string_view arg, int32_t* out);
bool getFloat(std::string_view arg, float* out);

// One of < <= = != >= >
bool setCompareOp(FilterComparatorProto* filter, std::string_view arg);
// "binary:VALUE", or binaryprefix, regexstring, substring.
bool setComparatorProto(ComparatorProto* comparator, std::string_view arg);

// How messages name the kinds of filters and comparators.
std::string FilterId(uint32_t id);

}  // namespace vexa::fs
