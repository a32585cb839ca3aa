/*
 * Turns a filter's name and argument strings into a message that holds the filter's id and its
 * serialized state. FindFilterKind looks the name up in kKinds; BuildFilter checks the number of
 * arguments against that row, sets the id and calls the row's Build, which has the matching Fill
 * overload set the fields of a typed message and then serializes it. Fill functions index their
 * arguments unchecked, so they rely on the limits in kKinds. Lists and wrappers have no row there;
 * they are built from finished messages.
 */
#include "fs/client/fileclient/cc/tables/objects/vexa_c_filter.h"

#include <algorithm>
#include <cstring>

#include "fs/client/fileclient/cc/tables/objects/filter_arguments.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/dbfilters.pb.h"

namespace vexa::fs {

using Args = std::vector<std::string>;

// A row of kKinds. A number of arguments is allowed if it lies between minArgs and maxArgs and
// exceeds minArgs by a multiple of step: 4, 6 and 2 allow 4 and 6, but not 5.
struct FilterKind {
  std::string_view name;
  uint32_t id;
  size_t minArgs, maxArgs, step;
  const char* counts;  // the allowed numbers in words
  bool (*build)(const Args& args, std::string* state);
};

namespace {

constexpr size_t kAny = SIZE_MAX;

// Unless a comment says otherwise, an empty argument leaves its field unset.

template <typename Filter>
bool FillCompareOp(const std::string& op, Filter* filter) {
  // Comes before the check for an empty operator, so the submessage is present even if nothing is
  // set in it.
  FilterComparatorProto* comparator = filter->mutable_filtercomparator();
  return op.empty() || setCompareOp(comparator, op);
}

template <typename Filter>
bool FillComparator(const std::string& op, const std::string& comparator, Filter* filter) {
  if (!FillCompareOp(op, filter)) return false;
  return comparator.empty() ||
         setComparatorProto(filter->mutable_filtercomparator()->mutable_comparator(), comparator);
}

// Needs at least two arguments, which the rows of the kinds that use it ensure.
template <typename Filter>
void FillColumn(const Args& args, Filter* filter) {
  if (!args[0].empty()) filter->set_columnfamily(args[0]);
  if (!args[1].empty()) filter->set_columnqualifier(args[1]);
}

bool Fill(const Args& args, ColumnCountGetFilterProto* filter) {
  int32_t limit;
  if (args[0].empty()) return true;
  // Refuses only what is too long or doesn't fit, since getInt reads text without digits as 0.
  if (!getInt(args[0], &limit)) return RefuseFilter("Could not retrieve limit");
  filter->set_limit(limit);
  return true;
}

bool Fill(const Args& args, ColumnPaginationFilterProto* filter) {
  int32_t number;
  // Limit and offset are independent: ('', 20) sets only the offset.
  if (!args[0].empty()) {
    if (!getInt(args[0], &number)) return RefuseFilter("Could not retrieve limit");
    filter->set_limit(number);
  }
  if (!args[1].empty()) {
    if (!getInt(args[1], &number)) return RefuseFilter("Could not retrieve offset");
    filter->set_offset(number);
  }
  return true;
}

template <typename Filter>
bool FillPrefix(const Args& args, Filter* filter) {
  if (!args[0].empty()) filter->set_prefix(args[0]);
  return true;
}
bool Fill(const Args& args, ColumnPrefixFilterProto* filter) { return FillPrefix(args, filter); }
bool Fill(const Args& args, PrefixFilterProto* filter) { return FillPrefix(args, filter); }

// Ignores the flag of an end that isn't given.
bool Fill(const Args& args, ColumnRangeFilterProto* filter) {
  bool inclusive;
  // An open end still needs its flag, because the row asks for four arguments: ('b', true, '',
  // false) sets an inclusive minimum of b and no maximum.
  if (!args[0].empty()) {
    if (!getBool(args[1], &inclusive)) return RefuseFilter("Could not retrieve minInclusive");
    filter->set_mincolumn(args[0]);
    filter->set_mincolumninclusive(inclusive);
  }
  if (!args[2].empty()) {
    if (!getBool(args[3], &inclusive)) return RefuseFilter("Could not retrieve maxInclusive");
    filter->set_maxcolumn(args[2]);
    filter->set_maxcolumninclusive(inclusive);
  }
  return true;
}

// Ignores arguments after the fifth.
bool Fill(const Args& args, DependentColumnFilterProto* filter) {
  FillColumn(args, filter);
  // Makes the submessage present even with two or three arguments, when FillCompareOp isn't
  // called.
  filter->mutable_filtercomparator();
  if (args.size() >= 3) {
    bool drop;
    if (!getBool(args[2], &drop)) return RefuseFilter("Could not retrieve dropDependentColumn");
    filter->set_dropdependentcolumn(drop);
  }
  if (args.size() >= 4 && !FillCompareOp(args[3], filter)) return false;
  return args.size() != 5 ||
         setComparatorProto(filter->mutable_filtercomparator()->mutable_comparator(), args[4]);
}

bool Fill(const Args& args, FamilyFilterProto* f) { return FillComparator(args[0], args[1], f); }
bool Fill(const Args& args, QualifierFilterProto* f) { return FillComparator(args[0], args[1], f); }
bool Fill(const Args& args, RowFilterProto* f) { return FillComparator(args[0], args[1], f); }
bool Fill(const Args& args, ValueFilterProto* f) { return FillComparator(args[0], args[1], f); }

// Its row allows any number of arguments, and all are ignored.
bool Fill(const Args&, FirstKeyOnlyFilterProto*) { return true; }

bool Fill(const Args& args, FirstKeyValueMatchingQualifiersFilterProto* filter) {
  // Empty arguments are added too, as empty qualifiers.
  for (const std::string& arg : args) filter->add_qualifiers(arg);
  return true;
}

// Pairs of a key and its mask, which has a 0 or 1 for each byte of the key.
bool Fill(const Args& args, FuzzyRowFilterProto* filter) {
  for (size_t i = 0; i < args.size(); i += 2) {
    // The row's minimum and step of 2 keep i + 1 within the arguments.
    const std::string &key = args[i], &mask = args[i + 1];
    if (key.empty() || mask.empty()) {
      TRACE(Client, ERROR, "Unable to read row-key(length: %d), fuzzy info(length: %d)",
            static_cast<int>(key.size()), static_cast<int>(mask.size()));
      return false;
    }
    if (key.size() != mask.size()) {
      TRACE(Client, ERROR,
            "The length of row-key(length: %d) and fuzzy info byte array(length: %d) are not equal",
            static_cast<int>(key.size()), static_cast<int>(mask.size()));
      return false;
    }
    if (mask.find_first_not_of("01") != mask.npos) {
      return RefuseFilter("Fuzzy info byte array incorrect, only '0's and '1's allowed");
    }
    BytesBytesPairProto* pair = filter->add_fuzzykeysdata();
    pair->set_first(key);
    // Turns the digits into bytes of value 0 or 1: the mask 0011 becomes the bytes 0, 0, 1, 1.
    for (const char c : mask) pair->mutable_second()->push_back(static_cast<char>(c - '0'));
  }
  return true;
}

bool Fill(const Args& args, InclusiveStopFilterProto* filter) {
  if (!args[0].empty()) filter->set_stoprowkey(args[0]);
  return true;
}

bool Fill(const Args& args, KeyOnlyFilterProto* filter) {
  if (args.empty()) return true;
  bool lenAsVal;
  // Leaving the argument out is fine, but an empty one is refused, as getBool takes only the two
  // words.
  if (!getBool(args[0], &lenAsVal)) return RefuseFilter("Could not lenAsVal");
  filter->set_lenasval(lenAsVal);
  return true;
}

// Repeatedly takes the smallest of the remaining prefixes. A prefix of another one doesn't count as
// smaller: "abc", "ab", "abb" give "abb", "abc", "ab".
bool Fill(const Args& args, MultipleColumnPrefixFilterProto* filter) {
  std::vector<bool> taken(args.size());
  // `first` moves only past prefixes already taken, so each round starts from one that remains,
  // and the loop ends when all are taken.
  for (size_t first = 0; first < args.size();) {
    if (taken[first]) {
      ++first;
      continue;
    }
    size_t least = first;
    for (size_t i = 0; i < args.size(); ++i) {
      if (taken[i] || i == least) continue;
      const size_t common = std::min(args[i].size(), args[least].size());
      // On a tie over the common length the present choice stays. Duplicates are therefore kept,
      // each taken in its own round.
      if (memcmp(args[i].data(), args[least].data(), common) < 0) least = i;
    }
    taken[least] = true;
    filter->add_sortedprefixes(args[least]);
  }
  return true;
}

bool Fill(const Args& args, PageFilterProto* filter) {
  if (!args[0].empty()) {
    int64_t size;
    if (!getLong(args[0], &size)) return RefuseFilter("Could not retrieve page size");
    filter->set_pagesize(size);
  }
  // Set whether or not a page size was given.
  filter->set_rowsaccepted(0);
  return true;
}

bool Fill(const Args& args, RandomRowFilterProto* filter) {
  float chance;
  if (args[0].empty()) return true;
  if (!getFloat(args[0], &chance)) return RefuseFilter("Could not retrieve chance");
  filter->set_chance(chance);
  return true;
}

bool Fill(const Args& args, SingleColumnValueFilterProto* filter) {
  FillColumn(args, filter);
  if (!FillComparator(args[2], args[3], filter)) return false;
  // The row allows four or six arguments, so from here on both flags exist. Neither may be empty,
  // since getBool refuses that.
  if (args.size() == 4) return true;
  bool flag;
  if (!getBool(args[4], &flag)) return RefuseFilter("Could not retrieve filterIfMissing");
  filter->set_filterifmissing(flag);
  if (!getBool(args[5], &flag)) return RefuseFilter("Could not retrieve latestVersionOnly");
  filter->set_latestversiononly(flag);
  return true;
}

bool Fill(const Args& args, SingleColumnValueExcludeFilterProto* filter) {
  // The message nests that of the plain filter, so the same arguments, checks and traces apply.
  return Fill(args, filter->mutable_singlecolumnvaluefilter());
}

bool Fill(const Args& args, TimestampsFilterProto* filter) {
  for (const std::string& arg : args) {
    int64_t timestamp;
    // getLong would read an empty argument as 0, so it has to be refused separately.
    if (arg.empty() || !getLong(arg, &timestamp))
      return RefuseFilter("Could not retrieve timestamp");
    filter->add_timestamps(timestamp);
  }
  return true;
}

bool Fill(const Args& args, UniquePrefixLenFilterProto* filter) {
  int32_t length;
  if (args[0].empty()) return true;
  if (!getInt(args[0], &length)) return RefuseFilter("Could not retrieve uniqueLen");
  filter->set_uniqprefixlen(length);
  return true;
}

// The Fill overloads must be declared above this template: they are in an unnamed namespace, where
// the lookup at instantiation wouldn't find later ones. When Fill refuses, `state` isn't touched.
template <typename Filter>
bool Build(const Args& args, std::string* state) {
  Filter filter;
  return Fill(args, &filter) && filter.SerializeToString(state);
}

// A new kind needs a Fill overload and a row here, whose minArgs must cover each index that Fill
// reads unchecked. The name must be a literal or otherwise terminated, as BuildFilter traces it
// with %s.
constexpr FilterKind kKinds[] = {
    {"ColumnCountGetFilter", 0x186c38c3, 1, 1, 1, "1", Build<ColumnCountGetFilterProto>},
    {"ColumnPaginationFilter", 0x8285f556, 2, 2, 1, "2", Build<ColumnPaginationFilterProto>},
    {"ColumnPrefixFilter", 0x9c81c84e, 1, 1, 1, "1", Build<ColumnPrefixFilterProto>},
    {"ColumnRangeFilter", 0x1aad36f1, 4, 4, 1, "4", Build<ColumnRangeFilterProto>},
    {"DependentColumnFilter", 0x1327171f, 2, kAny, 1, "2", Build<DependentColumnFilterProto>},
    {"FamilyFilter", 0x80e32faa, 2, 2, 1, "2", Build<FamilyFilterProto>},
    {"FirstKeyOnlyFilter", 0xf1482e61, 0, kAny, 1, "0", Build<FirstKeyOnlyFilterProto>},
    {"FirstKeyValueMatchingQualifiersFilter", 0x27a7bb52, 0, kAny, 1, "0",
     Build<FirstKeyValueMatchingQualifiersFilterProto>},
    {"FuzzyRowFilter", 0xd5cd0f36, 2, kAny, 2, "non-zero multiple of 2",
     Build<FuzzyRowFilterProto>},
    {"InclusiveStopFilter", 0xe73dbdb8, 1, 1, 1, "1", Build<InclusiveStopFilterProto>},
    {"KeyOnlyFilter", 0xbe2b7415, 0, 1, 1, "1", Build<KeyOnlyFilterProto>},
    {"MultipleColumnPrefixFilter", 0x4705b87e, 0, kAny, 1, "0",
     Build<MultipleColumnPrefixFilterProto>},
    {"PageFilter", 0x36affe15, 1, 1, 1, "1", Build<PageFilterProto>},
    {"PrefixFilter", 0xe560ec58, 1, 1, 1, "1", Build<PrefixFilterProto>},
    {"QualifierFilter", 0xe56c8254, 2, 2, 1, "2", Build<QualifierFilterProto>},
    {"RandomRowFilter", 0x69918e01, 1, 1, 1, "1", Build<RandomRowFilterProto>},
    {"RowFilter", 0x469dbd04, 2, 2, 1, "2", Build<RowFilterProto>},
    {"SingleColumnValueFilter", 0x3d83d73d, 4, 6, 2, "4 or 6", Build<SingleColumnValueFilterProto>},
    {"SingleColumnValueExcludeFilter", 0x8f3d668d, 4, 6, 2, "4 or 6",
     Build<SingleColumnValueExcludeFilterProto>},
    {"TimestampsFilter", 0xf97998a3, 0, kAny, 1, "0", Build<TimestampsFilterProto>},
    {"UniquePrefixLenFilter", 0xef8e637c, 1, 1, 1, "1", Build<UniquePrefixLenFilterProto>},
    {"ValueFilter", 0xac0ecadb, 2, 2, 1, "2", Build<ValueFilterProto>},
};

}  // namespace

// Compares the whole name, including case. The result points into the constant table, so it stays
// valid.
const FilterKind* FindFilterKind(std::string_view name) {
  for (const FilterKind& kind : kKinds) {
    if (kind.name == name) return &kind;
  }
  return nullptr;
}

bool BuildFilter(const FilterKind& kind, const Args& args, FilterMsg* filter) {
  // The minimum is tested first because the subtraction is unsigned and would wrap around below
  // it.
  if (args.size() < kind.minArgs || args.size() > kind.maxArgs ||
      (args.size() - kind.minArgs) % kind.step) {
    TRACE(Client, ERROR, "Filter '%s' num args %d invalid, expected %s", kind.name.data(),
          static_cast<int>(args.size()), kind.counts);
    return false;
  }
  // The id is set before the arguments are read, so after a failure the message is incomplete and
  // the caller has to drop it.
  filter->set_id(FilterId(kind.id));
  return kind.build(args, filter->mutable_serializedstate());
}

void BuildFilterList(bool mustPassAll, std::vector<FilterMsg>* children, FilterMsg* filter) {
  FilterListProto list;
  list.set_operator_(mustPassAll ? FilterListProto::MUST_PASS_ALL : FilterListProto::MUST_PASS_ONE);
  // Each child gets the new element's empty message in exchange, so `children` holds nothing
  // useful afterwards. The order is kept.
  for (FilterMsg& child : *children) list.add_filters()->Swap(&child);
  filter->set_id(FilterId(0xa42ebf64));
  list.SerializeToString(filter->mutable_serializedstate());
}

void BuildFilterWrapper(FilterWrapper kind, FilterMsg* child, FilterMsg* filter) {
  SkipFilterProto wrapper;  // the message for WHILE has the same field
  wrapper.mutable_filter()->Swap(child);
  // Only the id tells the two wrappers apart, since their serialized states have the same form.
  filter->set_id(FilterId(kind == FilterWrapper::kSkip ? 0xf3df8d05 : 0xa96ebe5a));
  wrapper.SerializeToString(filter->mutable_serializedstate());
}

}  // namespace vexa::fs
