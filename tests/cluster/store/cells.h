// The cells of a binary row, by family, and the bytes in which they are sent and stored:
//
//   [base time]  [delete of older cells]...  0x84  (nameLen:2 name value...)...
//
// A value has a type byte, whose high bit marks the last one of its column, and a time. An
// ordinary value also has a length and its bytes. All numbers are little-endian.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "tests/cluster/store/piece.h"

namespace vexa::cluster {

inline constexpr int64_t kLatest = INT64_MAX;  // as a cell's time: the time of the put

struct Cell {
  int64_t time = 0;
  bool external = false;  // the value only tells where the real one is
  Piece value;            // a part of the put's bytes
};

class Cells {
 public:
  using Columns = std::map<std::string, std::vector<Cell>, std::less<>>;  // newest cells first

  // Applies the bytes of a put; its deletes only affect older cells. False when they are malformed,
  // and then half of it may be done.
  bool Apply(const Piece& bytes, int64_t now);
  void Put(const std::string& column, Cell cell);
  // Deletes the cells up to this time.
  void Delete(int64_t until);
  void KeepVersions(size_t most);

  const Columns& columns() const { return columns_; }
  Columns& columns() { return columns_; }

  // Appends nothing when there are no cells.
  void AppendTo(std::string* bytes) const;

 private:
  Columns columns_;
};

}  // namespace vexa::cluster
