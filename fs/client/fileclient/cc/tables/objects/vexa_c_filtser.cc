/*
 * Parses a filter text into one message with two stacks. Opening parentheses and operators go on
 * one; filters, built as soon as they are read, go on the other. Applying an operator replaces the
 * top filters with one that contains them, so the top filter at the end is the result: A AND B OR
 * C first makes a list of A and B, then a list of that and C. A closing parenthesis applies
 * everything back to its opening one. result() may only be called after Parse has returned true.
 */
#include "fs/client/fileclient/cc/tables/objects/vexa_c_filtser.h"

#include <optional>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/tables/objects/filter_arguments.h"
#include "fs/client/fileclient/cc/tables/objects/vexa_c_filter.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/dbfilters.pb.h"

namespace vexa::fs {
namespace {

// Those that bind tighter come first.
enum Operator { kOpen, kSkip, kWhile, kAnd, kOr };

// A lower number binds tighter. The value for kOpen is never used, as Push stops at one.
int Precedence(Operator op) { return op == kSkip || op == kWhile ? 1 : op == kAnd ? 2 : 3; }

// `name` serves only for traces. It views the parsed text or a literal, so the text must outlive
// the operand.
struct Operand {
  std::string_view name;
  // Empty when the arguments were wrong. That fails the text only if the filter is needed.
  std::optional<FilterMsg> message = {};
};

// Reads the text once, with a stack of operators and one of filters. Before an operator is pushed,
// those on the stack that bind tighter are applied.
class Parser {
 public:
  explicit Parser(std::string_view text) : text_(text) {}

  bool Parse() {
    while (pos_ < text_.size()) {
      if (!Next()) return false;
    }
    while (!operators_.empty()) {  // including a "(" that was never closed
      if (!Apply()) return false;
    }
    if (filters_.size() > 1) {
      const int left = static_cast<int>(filters_.size() - 1);
      TRACE(Client, ERROR, "Stack still has %d - ", left);
      for (int i = 0; i < left; ++i) {
        const std::string_view name = filters_.end()[-2 - i].name;  // from the top
        TRACE(Client, ERROR, " %d: %.*s", i, static_cast<int>(name.size()), name.data());
      }
    }
    return !filters_.empty() && filters_.back().message;
  }

  FilterMsg& result() { return *filters_.back().message; }

 private:
  bool Next() {
    const char c = text_[pos_];
    if (c == '(') operators_.push_back(kOpen);
    if (c == '(' || c == ' ' || c == '\t') {
      ++pos_;
      return true;
    }
    // At the start or right after an opening parenthesis, AND and OR have no filter on their left,
    // so they are read as a filter's name, which FindFilterKind then doesn't find.
    const bool first = pos_ == 0 || text_[pos_ - 1] == '(';
    if (!first && At("OR")) return Push(kOr, 2);
    if (!first && At("AND")) return Push(kAnd, 3);
    if (At("SKIP")) return Push(kSkip, 4);
    if (At("WHILE")) return Push(kWhile, 5);
    return c == ')' ? Close() : TakeFilter();
  }

  // An operator stands between blanks or parentheses; otherwise the word is the beginning of a
  // filter's name.
  bool At(std::string_view word) const {
    // A word that ends the text is no operator, since no filter could follow; the test also keeps
    // text_[end] in range.
    const size_t end = pos_ + word.size();
    if (end >= text_.size() || text_.substr(pos_, word.size()) != word) return false;
    if (text_[end] != ' ' && text_[end] != '(') return false;
    return pos_ == 0 || text_[pos_ - 1] == ' ' || text_[pos_ - 1] == ')' || text_[pos_ - 1] == '(';
  }

  bool Push(Operator op, size_t length) {
    // Equal precedence isn't applied: A AND B AND C leaves both ANDs on the stack, so that
    // ApplyList can join all three filters. SKIP and WHILE apply nothing here and wait for the
    // filter after them.
    while (!operators_.empty() && operators_.back() != kOpen &&
           Precedence(operators_.back()) < Precedence(op)) {
      if (!Apply()) return false;
    }
    operators_.push_back(op);
    pos_ += length;
    return true;
  }

  bool Close() {
    if (operators_.empty()) return false;
    while (operators_.back() != kOpen) {
      if (!Apply()) return false;
      // No opening parenthesis was found, as in "A OR B)" with filters for A and B.
      if (operators_.empty()) return RefuseFilter("Mismatched parenthesis");
    }
    operators_.pop_back();
    ++pos_;
    return true;
  }

  // Applies the operator on top of the stack.
  bool Apply() {
    const Operator op = operators_.back();
    if (op == kAnd || op == kOr) return ApplyList(op);
    operators_.pop_back();
    if (filters_.empty()) {
      return RefuseFilter(op == kOpen   ? "Incorrect Filter String"
                          : op == kSkip ? "Incorrect input string - a SKIP wraps a filter"
                                        : "Incorrect input string - a WHILE wraps a filter");
    }
    // Push and Close never apply a kOpen, so this one was left at the end of the text. It is
    // dropped, and the filters stay.
    if (op == kOpen) return true;
    Operand& filter = filters_.back();
    filter.name = op == kSkip ? "SkipFilter" : "WhileMatchFilter";
    // A wrapper around a filter without a message has none either, so the failure is passed
    // upwards.
    if (!filter.message) return true;
    FilterMsg child;
    child.Swap(&*filter.message);
    BuildFilterWrapper(op == kSkip ? FilterWrapper::kSkip : FilterWrapper::kWhile, &child,
                       &*filter.message);
    return true;
  }

  // Several filters joined by the same operator become one list.
  bool ApplyList(Operator op) {
    // One operator joins two filters, so there is one more filter than operators: two ANDs give 3.
    size_t count = 1;
    for (; !operators_.empty() && operators_.back() == op; ++count) operators_.pop_back();
    if (filters_.size() < count) {
      return RefuseFilter(op == kAnd
                              ? "Incorrect input string - an AND needs two filters - last one"
                              : "Incorrect input string - an OR needs two filters - last one");
    }
    std::vector<FilterMsg> children;
    bool complete = true;
    // Goes from the lowest of these filters to the top, which is the order of the text.
    for (auto it = filters_.end() - count; it != filters_.end(); ++it) {
      if (it->message) {
        children.push_back(std::move(*it->message));
      } else {
        complete = false;
      }
    }
    filters_.resize(filters_.size() - count);
    Operand& list = filters_.emplace_back(Operand{"FilterList"});
    // A single child without a message leaves the whole list without one.
    if (complete) BuildFilterList(op == kAnd, &children, &list.message.emplace());
    return true;
  }

  bool TakeFilter() {
    const size_t begin = pos_;
    if (ReadFilter()) return true;
    TRACE(Client, ERROR, "Error extracting filter %d", static_cast<int>(begin));
    return false;
  }

  bool ReadFilter() {
    const size_t close = FindClosingParenthesis();
    const size_t nameEnd = text_.find_first_of(" \t(", pos_);
    if (close == text_.npos || nameEnd == text_.npos) return RefuseFilter("Invalid filter format");
    const std::string_view name = text_.substr(pos_, nameEnd - pos_);
    const FilterKind* kind = FindFilterKind(name);
    if (!kind) {
      TRACE(Client, ERROR, "Invalid filter name '%.*s'", static_cast<int>(name.size()),
            name.data());
      return false;
    }
    std::vector<std::string> args;
    // Passes the parentheses along: for PageFilter(5), nameEnd is 10 and close is 12, so the
    // argument text is "(5)". Without the closing one, getFilterArguments would refuse the 5.
    if (nameEnd > close || !getFilterArguments(text_.substr(nameEnd, close + 1 - nameEnd), &args)) {
      return RefuseFilter("Error extracting filter : Invalid argument(22)");
    }
    Operand& filter = filters_.emplace_back(Operand{name});
    // Wrong arguments don't stop the parser: the operand stays, without a message, and the rest of
    // the text is still read.
    if (!BuildFilter(*kind, args, &filter.message.emplace())) filter.message.reset();
    pos_ = close + 1;
    return true;
  }

  // Parentheses in quotes don't count.
  size_t FindClosingParenthesis() const {
    bool quoted = false;
    for (size_t i = pos_; i < text_.size(); ++i) {
      if (text_[i] == '\'') {
        if (i + 1 < text_.size() && text_[i + 1] == '\'') {
          ++i;  // two quotes stand for one
        } else {
          quoted = !quoted;
        }
      } else if (text_[i] == ')' && !quoted) {
        return i;
      }
    }
    return text_.npos;
  }

  const std::string_view text_;
  size_t pos_ = 0;
  std::vector<Operator> operators_;
  std::vector<Operand> filters_;
};

}  // namespace

// On failure, `filter` is left unchanged.
bool parseFilter(std::string_view text, FilterMsg* filter) {
  Parser parser(text);
  if (!parser.Parse()) return false;
  filter->Swap(&parser.result());
  return true;
}

}  // namespace vexa::fs
