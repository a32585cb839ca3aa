/*
 * Decides which rows and cells of a get or scan reach the reader. Passes looks up a filter's id in
 * a table of judges, and Kind wraps each judge so that it gets its message parsed from the
 * filter's serialized state. Some judges rule on the whole row, others remove cells through
 * KeepCells and let the row pass; lists and wrapping filters call Passes again for the filters
 * inside them. State between rows lives in the filter message itself, so a caller must pass the
 * same message for row after row, in ascending key order. An `error` that was set counts for more
 * than the returned bool.
 */
#include "tests/cluster/services/filters.h"

#include <regex.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <functional>
#include <set>
#include <type_traits>
#include <utility>

#include "tests/cluster/store/documents.h"

namespace vexa::cluster {
namespace {

// Turns a three-way result into a verdict. `order` is negative if the row's bytes sort before the
// filter's value, so LESS means that the row's side is the smaller one. An operator outside the
// list holds for nothing.
bool Holds(fs::CompareOpProto op, int order) {
  switch (op) {
    case fs::LESS:
      return order < 0;
    case fs::LESS_OR_EQUAL:
      return order <= 0;
    case fs::EQUAL:
      return order == 0;
    case fs::NOT_EQUAL:
      return order != 0;
    case fs::GREATER_OR_EQUAL:
      return order >= 0;
    case fs::GREATER:
      return order > 0;
    // True whatever the comparison gave.
    case fs::NO_OP:
      return true;
  }
  return false;
}

// Compares bytes of a row with the filter's comparator, chosen by name, and lets Holds apply the
// operator. With an unknown comparator or a malformed pattern `order` stays 1, so NOT_EQUAL still
// returns true; callers must look at `error`.
bool Fits(const fs::FilterComparatorProto& filter, std::string_view bytes, int* error) {
  const std::string& name = filter.comparator().name();
  const std::string& state = filter.comparator().serializedcomparator();
  // Comparators that only know match or no match give 0 or 1, so EQUAL means a match and NOT_EQUAL
  // none.
  int order = 1;
  if (name == "05f39865") {
    fs::BinaryComparatorProto binary;
    binary.ParseFromString(state);
    // Compares bytes as unsigned: 0x80 sorts after 0x7f. A value that is a prefix of the other
    // sorts first.
    order = bytes.compare(binary.comparable());
  } else if (name == "df087157") {
    fs::BinaryPrefixComparatorProto prefix;
    prefix.ParseFromString(state);
    // Only as many bytes as the prefix has take part: "apple" against "app" compares "app" with
    // "app" and gives 0. Shorter bytes, such as "ap", are compared whole and sort before it.
    order = bytes.substr(0, prefix.comparable().size()).compare(prefix.comparable());
  } else if (name == "8543f5eb") {
    // Needs no state: empty bytes count as equal, all others as greater.
    order = bytes.empty() ? 0 : 1;
  } else if (name == "e2d7ba40") {
    fs::RegexStringComparatorProto pattern;
    pattern.ParseFromString(state);
    regex_t expression;
    if (regcomp(&expression, pattern.pattern().c_str(), REG_EXTENDED) == 0) {
      // The view needn't end in a zero byte, so REG_STARTEND makes regexec take the start and end
      // from `range`. It reads them even though the match count passed is 0.
      regmatch_t range = {0, static_cast<regoff_t>(bytes.size())};
      order = regexec(&expression, bytes.data(), 0, &range, REG_STARTEND) == 0 ? 0 : 1;
      // Only a pattern that compiled may be freed, hence inside this branch.
      regfree(&expression);
    } else {
      *error = EINVAL;
    }
  } else if (name == "0f960e99") {
    fs::SubstringComparatorProto part;
    part.ParseFromString(state);
    const auto same = [](char a, char b) { return tolower(a) == tolower(b); };
    const std::string& wanted = part.substr();
    const auto found = std::search(bytes.begin(), bytes.end(), wanted.begin(), wanted.end(), same);
    // std::search returns the beginning for an empty `wanted`, which is also the end if `bytes` is
    // empty. The second test makes the empty substring match there too.
    order = found != bytes.end() || wanted.empty() ? 0 : 1;
  } else {
    *error = EINVAL;
  }
  return Holds(filter.compareop(), order);
}

// Keeps the cells for which `wanted` is true. They come in the order in which they are sent.
void KeepCells(FilteredRow* row,
               const std::function<bool(int32_t, const std::string&, const Cell&)>& wanted) {
  // Cells go first, then columns left without cells, then families left without columns, so that
  // no empty entries remain for later filters.
  for (auto& [family, cells] : row->cells) {
    auto& columns = cells.columns();
    for (auto column = columns.begin(); column != columns.end();) {
      // The standard library may copy this lambda, but it holds `wanted` by reference, so a
      // counter inside `wanted` keeps its state from cell to cell and across families.
      std::erase_if(column->second, [&, family = family](const Cell& cell) {
        return !wanted(family, column->first, cell);
      });
      // erase returns the next valid iterator; advancing an erased one would be undefined.
      column = column->second.empty() ? columns.erase(column) : std::next(column);
    }
  }
  std::erase_if(row->cells, [](const auto& family) { return family.second.columns().empty(); });
}

// Asks once per cell, so all versions of a column get the same verdict as long as `wanted` depends
// on the name alone. The family plays no part.
template <typename Wanted>
void KeepColumns(FilteredRow* row, Wanted wanted) {
  KeepCells(row, [&](int32_t, const std::string& column, const Cell&) { return wanted(column); });
}

// Numbers the columns of a row.
class ColumnCounter {
 public:
  // Numbers start at 0 and all versions of a column share one. Family 1 with a, a, b and then
  // family 2 with b gives 0, 0, 1, 2. Only the previous column is remembered, so the cells of a
  // column must come one after another, as KeepCells passes them.
  int64_t operator()(int32_t family, const std::string& column) {
    if (std::pair(family, column) != last_) ++count_;
    last_ = {family, column};
    return count_ - 1;
  }

 private:
  std::pair<int32_t, std::string> last_{-1, ""};
  int64_t count_ = 0;
};

// Counts versions, not columns, so the skip and while-match kinds notice even a single version
// that was removed.
size_t CountCells(const FilteredRow& row) {
  size_t count = 0;
  for (const auto& [family, cells] : row.cells) {
    for (const auto& [column, versions] : cells.columns()) count += versions.size();
  }
  return count;
}

// Judges the row by the cells of one column. If the family is unknown, or the row lacks the family
// or the column, the row passes unless the filter asks to drop such rows.
bool JudgeColumn(const fs::SingleColumnValueFilterProto& filter, FilteredRow* row, bool exclude,
                 int* error) {
  const fs::ColumnFamilyAttr* const family = row->schema.Find(filter.columnfamily());
  const auto cells = family ? row->cells.find(family->schfamily().id()) : row->cells.end();
  if (cells == row->cells.end()) return !filter.filterifmissing();
  auto& columns = cells->second.columns();
  const auto column = columns.find(filter.columnqualifier());
  if (column == columns.end()) return !filter.filterifmissing();
  // An unset flag means true: only the first cell counts, which is taken to be the latest.
  // Otherwise one fitting version is enough. The column must have at least one cell, which
  // KeepCells ensures by erasing empty columns.
  const size_t versions =
      !filter.has_latestversiononly() || filter.latestversiononly() ? 1 : column->second.size();
  const bool passes = std::any_of(
      column->second.begin(), column->second.begin() + static_cast<ptrdiff_t>(versions),
      [&](const Cell& cell) { return Fits(filter.filtercomparator(), cell.value.bytes, error); });
  // Must follow the comparison, which still reads these cells. The column goes whether or not the
  // row passes.
  if (exclude) columns.erase(column);
  return passes;
}

// Compares one field of the row's document in the given family. A missing document or field
// differs from every value, so it passes NOT_EQUAL and fails all other operators, including LESS.
bool JudgeField(const fs::ConditionFilterProto& filter, const FilteredRow& row) {
  const fs::FilterComparatorProto& comparator = filter.filtercomparator();
  fs::BinaryComparatorProto value;
  value.ParseFromString(comparator.comparator().serializedcomparator());
  const auto document = row.documents.find(filter.familyid());
  int order = 0;
  if (document == row.documents.end() ||
      !CompareField(document->second, filter.fieldpath(), value.comparable(), &order)) {
    return comparator.compareop() == fs::NOT_EQUAL;
  }
  return Holds(comparator.compareop(), order);
}

// Any operator but MUST_PASS_ONE is treated as "all must pass". There each filter sees the row as
// the previous ones left it; with MUST_PASS_ONE each sees the whole row, and the result is the
// union of what the passing ones kept.
bool JudgeList(fs::FilterListProto* list, FilteredRow* row, int* error) {
  if (list->operator_() != fs::FilterListProto::MUST_PASS_ONE) {
    bool passes = true;
    for (fs::FilterMsg& one : *list->mutable_filters()) {
      // After the first refusal the rest aren't called, so their state stands still. A page filter
      // behind a prefix filter thus counts only rows with the prefix.
      passes = passes && Passes(&one, row, error);
    }
    return passes;
  }
  // What any of them lets through.
  const FilteredRow whole = *row;
  // Emptied only after the copy above; the loop puts back what passing filters kept.
  row->cells.clear();
  bool passes = list->filters().empty(), last = !list->filters().empty();
  for (fs::FilterMsg& one : *list->mutable_filters()) {
    // A fresh copy for each filter, so what one removes is still there for the next. All of them
    // run, even after one has passed, so that each one's state moves on with every row.
    FilteredRow part = whole;
    const bool good = Passes(&one, &part, error);
    // The scan may end only when every filter is done with it; one that could still pass a later
    // row keeps it going. Refusing filters count too, hence before the `continue`.
    last = last && part.last;
    passes = passes || good;
    if (!good) continue;
    for (auto& [family, cells] : part.cells) {
      for (auto& [column, versions] : cells.columns()) {
        for (Cell& cell : versions) row->cells[family].Put(column, std::move(cell));
      }
    }
  }
  row->last = last;
  return passes;
}

// A mask byte of 0 means that the key must match there, any other value allows every byte, and
// positions beyond the mask must match. With "abc" and mask 0, 1, 0, the key "axcd" fits, since
// longer keys are allowed, but "ab" is too short.
bool FitsMask(std::string_view key, const fs::BytesBytesPairProto& fuzzy) {
  if (key.size() < fuzzy.first().size()) return false;
  for (size_t i = 0; i < fuzzy.first().size(); ++i) {
    const bool counts = i >= fuzzy.second().size() || fuzzy.second()[i] == 0;
    if (counts && key[i] != fuzzy.first()[i]) return false;
  }
  return true;
}

using Judge = std::function<bool(fs::FilterMsg* filter, FilteredRow* row, int* error)>;

// A kind of filters by its message. What `judge` changes in that is there for the next row.
template <typename Message, typename Function>
Judge Kind(Function judge) {
  // The captured `judge` is const in here, so it can't keep state of its own. That lets requests
  // share one table of judges.
  return [=](fs::FilterMsg* filter, FilteredRow* row, int* error) {
    Message message;
    if (!message.ParseFromString(filter->serializedstate())) {
      *error = EINVAL;
      return false;
    }
    // The judge's first parameter decides: one that takes a const reference leaves the message
    // alone, one that takes a pointer gets its changes written back.
    if constexpr (std::is_invocable_v<Function, const Message&, FilteredRow*, int*>) {
      return judge(message, row, error);
    } else {
      const bool passes = judge(&message, row, error);
      // Written back for refused rows too, as counters and the state of nested filters have moved
      // on by then.
      message.SerializeToString(filter->mutable_serializedstate());
      return passes;
    }
  };
}

// Kinds that rule on the row as a whole, by filter id. Several also set `last` to tell the scan
// that it can stop.
std::map<std::string, Judge> KindsForRows() {
  using namespace fs;
  return {
      {"469dbd04",
       Kind<RowFilterProto>([](const RowFilterProto& filter, FilteredRow* row, int* error) {
         return Fits(filter.filtercomparator(), row->key, error);
       })},
      {"e560ec58",
       Kind<PrefixFilterProto>([](const PrefixFilterProto& filter, FilteredRow* row, int*) {
         // Relies on ascending keys. For the prefix "ab", "aa" is refused but more may come, "abz"
         // passes, and "ac" is refused as `last`, since nothing after it can have the prefix.
         row->last = row->key > filter.prefix() && !row->key.starts_with(filter.prefix());
         return row->key.starts_with(filter.prefix());
       })},
      {"e73dbdb8", Kind<InclusiveStopFilterProto>(
                       [](const InclusiveStopFilterProto& filter, FilteredRow* row, int*) {
                         // With the stop row "m", "m" itself still passes but is already `last`;
                         // if the row doesn't exist, the first key after it is refused and ends
                         // the scan.
                         row->last = row->key >= filter.stoprowkey();
                         return row->key <= filter.stoprowkey();
                       })},
      {"36affe15", Kind<PageFilterProto>([](PageFilterProto* filter, FilteredRow* row, int*) {
         // The count includes the current row. With a page size of 2 the second row brings it to
         // 2, passes and is `last`; a third would bring it to 3 and be refused.
         filter->set_rowsaccepted(filter->rowsaccepted() + 1);
         row->last = filter->rowsaccepted() >= filter->pagesize();
         return filter->rowsaccepted() <= filter->pagesize();
       })},
      {"d5cd0f36",
       Kind<FuzzyRowFilterProto>([](const FuzzyRowFilterProto& filter, FilteredRow* row, int*) {
         const auto& all = filter.fuzzykeysdata();
         // One fitting pattern is enough; without patterns no row passes.
         return std::any_of(all.begin(), all.end(), [&](const BytesBytesPairProto& one) {
           return FitsMask(row->key, one);
         });
       })},
      {"69918e01",
       Kind<RandomRowFilterProto>([](const RandomRowFilterProto& filter, FilteredRow*, int*) {
         // A chance of 0.25 passes about a quarter of the rows; 0 or less passes none, since
         // rand() is never negative.
         return static_cast<float>(rand()) < filter.chance() * static_cast<float>(RAND_MAX);
       })},
      {"3d83d73d", Kind<SingleColumnValueFilterProto>(
                       [](const SingleColumnValueFilterProto& filter, FilteredRow* row,
                          int* error) { return JudgeColumn(filter, row, false, error); })},
      {"8f3d668d",
       Kind<SingleColumnValueExcludeFilterProto>(
           [](const SingleColumnValueExcludeFilterProto& filter, FilteredRow* row, int* error) {
             return JudgeColumn(filter.singlecolumnvaluefilter(), row, true, error);
           })},
      {"8cbdcd12",
       Kind<ConditionFilterProto>([](const ConditionFilterProto& filter, FilteredRow* row, int*) {
         return JudgeField(filter, *row);
       })},
      {"a42ebf64", Kind<FilterListProto>([](FilterListProto* list, FilteredRow* row, int* error) {
         return JudgeList(list, row, error);
       })},
      {"f3df8d05", Kind<SkipFilterProto>([](SkipFilterProto* filter, FilteredRow* row, int* error) {
         // Taken before the inner filter runs. If that removes even one of three cells, 2 differs
         // from 3 and the whole row is refused.
         const size_t before = CountCells(*row);
         return Passes(filter->mutable_filter(), row, error) && CountCells(*row) == before;
       })},
      {"a96ebe5a",
       Kind<WhileMatchFilterProto>([](WhileMatchFilterProto* filter, FilteredRow* row, int* error) {
         const size_t before = CountCells(*row);
         const bool passes =
             Passes(filter->mutable_filter(), row, error) && CountCells(*row) == before;
         // The first refused row ends the scan; an end that the inner filter announced is kept.
         row->last = row->last || !passes;
         return passes;
       })},
  };
}

// These let every row pass, but not with all of its cells.
std::map<std::string, Judge> KindsForCells() {
  using namespace fs;
  using std::string;
  return {
      {"186c38c3", Kind<ColumnCountGetFilterProto>([](const ColumnCountGetFilterProto& filter,
                                                      FilteredRow* row, int*) {
         // The counter is created anew for each row. With a limit of 2, columns a, b and c get 0,
         // 1 and 2, so a and b stay with all their versions.
         KeepCells(row, [&, number = ColumnCounter()](int32_t family, const string& column,
                                                      const Cell&) mutable {
           return number(family, column) < filter.limit();
         });
         return true;
       })},
      {"8285f556", Kind<ColumnPaginationFilterProto>([](const ColumnPaginationFilterProto& filter,
                                                        FilteredRow* row, int*) {
         KeepCells(row, [&, number = ColumnCounter()](int32_t family, const string& column,
                                                      const Cell&) mutable {
           // With offset 1 and limit 2, columns 0 to 3 get the places -1, 0, 1 and 2, and columns
           // 1 and 2 stay.
           const int64_t place = number(family, column) - filter.offset();
           return place >= 0 && place < filter.limit();
         });
         return true;
       })},
      {"f1482e61",
       Kind<FirstKeyOnlyFilterProto>([](const FirstKeyOnlyFilterProto&, FilteredRow* row, int*) {
         KeepCells(row, [first = true](int32_t, const string&, const Cell&) mutable {
           // Returns the old value, so true for the row's first cell and false from then on.
           return std::exchange(first, false);
         });
         return true;
       })},
      {"27a7bb52",
       Kind<FirstKeyValueMatchingQualifiersFilterProto>(
           [](const FirstKeyValueMatchingQualifiersFilterProto& filter, FilteredRow* row, int*) {
             const std::set<string> wanted(filter.qualifiers().begin(), filter.qualifiers().end());
             KeepCells(row, [&, found = false](int32_t, const string& column, const Cell&) mutable {
               // Keeps everything up to and including the first cell in a wanted column. If b is
               // wanted among a, b and c, a and b stay and c goes, as would a second version of b.
               // Without a match all cells stay.
               return !std::exchange(found, found || wanted.contains(column));
             });
             return true;
           })},
      {"be2b7415",
       Kind<KeyOnlyFilterProto>([](const KeyOnlyFilterProto& filter, FilteredRow* row, int*) {
         for (auto& [family, cells] : row->cells) {
           for (auto& [column, versions] : cells.columns()) {
             for (Cell& cell : versions) {
               // Read before the value is replaced. On a little-endian host the swap puts the most
               // significant byte first: a 5-byte value becomes 00 00 00 05.
               const uint32_t length =
                   __builtin_bswap32(static_cast<uint32_t>(cell.value.bytes.size()));
               cell.value = Piece::Of(
                   {reinterpret_cast<const char*>(&length), filter.lenasval() ? size_t{4} : 0});
             }
           }
         }
         return true;
       })},
      {"9c81c84e", Kind<ColumnPrefixFilterProto>([](const ColumnPrefixFilterProto& filter,
                                                    FilteredRow* row, int*) {
         KeepColumns(row,
                     [&](const string& column) { return column.starts_with(filter.prefix()); });
         return true;
       })},
      {"4705b87e", Kind<MultipleColumnPrefixFilterProto>(
                       [](const MultipleColumnPrefixFilterProto& filter, FilteredRow* row, int*) {
                         const auto& all = filter.sortedprefixes();
                         KeepColumns(row, [&](const string& column) {
                           // Tries each prefix in turn, so the result doesn't depend on their
                           // being sorted.
                           return std::any_of(all.begin(), all.end(), [&](const string& prefix) {
                             return column.starts_with(prefix);
                           });
                         });
                         return true;
                       })},
      {"1aad36f1", Kind<ColumnRangeFilterProto>(
                       [](const ColumnRangeFilterProto& filter, FilteredRow* row, int*) {
                         KeepColumns(row, [&](const string& column) {
                           const int low = column.compare(filter.mincolumn());
                           const int high = column.compare(filter.maxcolumn());
                           // An unset bound is open, whatever the comparison with its default
                           // gave. From "b" inclusive to "d" exclusive, b and c stay and d goes.
                           return (!filter.has_mincolumn() || low > 0 ||
                                   (low == 0 && filter.mincolumninclusive())) &&
                                  (!filter.has_maxcolumn() || high < 0 ||
                                   (high == 0 && filter.maxcolumninclusive()));
                         });
                         return true;
                       })},
      {"e56c8254", Kind<QualifierFilterProto>(
                       [](const QualifierFilterProto& filter, FilteredRow* row, int* error) {
                         KeepColumns(row, [&](const string& column) {
                           return Fits(filter.filtercomparator(), column, error);
                         });
                         return true;
                       })},
      {"80e32faa",
       Kind<FamilyFilterProto>([](const FamilyFilterProto& filter, FilteredRow* row, int* error) {
         // Cells are filed by family id but the comparator wants a name, so the schema translates.
         // Families that it doesn't know are dropped.
         std::erase_if(row->cells, [&](const auto& family) {
           const SchemaFamily* const known = row->schema.Find(family.first);
           return !known || !Fits(filter.filtercomparator(), known->name(), error);
         });
         return true;
       })},
      {"ac0ecadb",
       Kind<ValueFilterProto>([](const ValueFilterProto& filter, FilteredRow* row, int* error) {
         KeepCells(row, [&](int32_t, const string&, const Cell& cell) {
           return Fits(filter.filtercomparator(), cell.value.bytes, error);
         });
         return true;
       })},
      {"f97998a3",
       Kind<TimestampsFilterProto>([](const TimestampsFilterProto& filter, FilteredRow* row, int*) {
         // Only exact times match, so an empty list keeps no cells.
         const std::set<int64_t> wanted(filter.timestamps().begin(), filter.timestamps().end());
         KeepCells(row, [&](int32_t, const string&, const Cell& cell) {
           return wanted.contains(cell.time);
         });
         return true;
       })},
  };
}

}  // namespace

bool Passes(fs::FilterMsg* filter, FilteredRow* row, int* error) {
  // Built once, on the first call, which the language makes safe among threads, and only read
  // afterwards.
  static const std::map<std::string, Judge> kAll = [] {
    std::map<std::string, Judge> all = KindsForRows();
    // merge leaves out ids that are already present, so a row kind would win over a cell kind with
    // the same id.
    all.merge(KindsForCells());
    return all;
  }();
  const auto kind = kAll.find(filter->id());
  if (kind != kAll.end()) return kind->second(filter, row, error);
  *error = EINVAL;
  return false;
}

}  // namespace vexa::cluster
