// The cells of a binary row, family by family, and the bytes in which they travel and are stored:
//
//   [base time]  [delete of older cells]...  0x84  (nameLen:2 name value...)...
//
// A value has a type byte, whose high bit marks the last one of its column, a time and, for values
// proper, a length and its bytes. All numbers are little-endian.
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
  bool external = false;  // the value tells where the real one is
  Piece value;            // of the bytes that the put brought
};

class Cells {
 public:
  using Columns = std::map<std::string, std::vector<Cell>, std::less<>>;  // newest cells first

  // Does what a put with these bytes says: deletes work on what was there before. False, with half
  // of it done, when they are malformed.
  bool Apply(const Piece& bytes, int64_t now);
  void Put(const std::string& column, Cell cell);
  // Cells up to this time.
  void Delete(int64_t until);
  void KeepVersions(size_t most);

  const Columns& columns() const { return columns_; }
  Columns& columns() { return columns_; }

  // Nothing when there are no cells.
  void AppendTo(std::string* bytes) const;

 private:
  Columns columns_;
};

}  // namespace vexa::cluster
