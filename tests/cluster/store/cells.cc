/*
 * Decodes the bytes of a put into cells sorted by column and time, and encodes them again. Apply
 * walks the input with a Reader, carries out deletes at once, and holds back new values until
 * their column ends, when Put files them. AppendTo writes a form that Apply can read back, with
 * full times and no base time. Both copy numbers as they lie in memory, which matches the format
 * on a little-endian machine.
 */
#include "tests/cluster/store/cells.h"

#include <algorithm>
#include <cstring>

namespace vexa::cluster {
namespace {

enum Type : uint8_t {
  kDeleteAll = 1,  // the cells up to a time
  kRowMarker = 4,
  kExternal = 8,
  kBinary8 = 16,
  kBinary16 = 17,
  kBinary32 = 18,
  kDeleteExact = 20,
  kBaseTime = 22,
  kLast = 0x80,
};

// A failed read returns false and may already have consumed a part of the input, so the caller has
// to give up then.
class Reader {
 public:
  explicit Reader(std::string_view bytes) : left_(bytes) {}

  bool AtEnd() const { return left_.empty(); }
  bool Take(size_t count, std::string_view* bytes) {
    if (count > left_.size()) return false;
    *bytes = left_.substr(0, count);
    left_.remove_prefix(count);
    return true;
  }
  // Reads a number of this many bytes.
  template <typename T>
  bool Number(size_t size, T* value) {
    std::string_view bytes;
    if (!Take(size, &bytes)) return false;
    uint64_t wide = 0;
    memcpy(&wide, bytes.data(), size);
    // Extends the sign of shorter ones.
    if (std::is_signed_v<T> && size < 8) {
      // Moves the number's top bit to bit 63 and shifts back arithmetically. Example: the two
      // bytes fe ff are shifted by 48 each way and give -2. The size must be from 1 to 8.
      const int shift = static_cast<int>(64 - 8 * size);
      wide = static_cast<uint64_t>(static_cast<int64_t>(wide << shift) >> shift);
    }
    *value = static_cast<T>(wide);
    return true;
  }
  bool Time(int64_t* time);
  void SetBase(int64_t base) { base_ = base; }

 private:
  std::string_view left_;
  int64_t base_ = 0;  // if positive, times are stored as distances from it
};

// With a base, a leading byte holds three two-bit codes that tell how the parts are stored.
// Example: with base 1000, the byte 0x14 has entry code 1 and cell code 1, so a two-byte distance
// of 10 follows and the time is 990. Distances are signed, so a negative one gives a time after
// the base.
bool Reader::Time(int64_t* time) {
  if (base_ <= 0) return Number(8, time);
  uint8_t how = 0;
  int64_t entry = 0, distance = 0;
  if (!Number(1, &how)) return false;
  const int entryCode = how >> 4 & 3, cellCode = how >> 2 & 3, uniqCode = how & 3;
  if (entryCode == 1) entry = base_;
  if (entryCode == 2) {
    if (!Number<int64_t>(4, &distance)) return false;
    entry = base_ - distance;
  }
  // The entry time becomes the cell's time when the cell code is 0; otherwise it is read just to
  // get past it.
  if (entryCode == 3 && !Number(8, &entry)) return false;
  *time = entry;
  if (cellCode == 1 || cellCode == 2) {
    if (!Number<int64_t>(cellCode == 1 ? 2 : 4, &distance)) return false;
    *time = base_ - distance;
  }
  if (cellCode == 3 && !Number(8, time)) return false;
  static constexpr size_t kUniqSizes[] = {0, 1, 2, 4};
  std::string_view ignored;
  // These bytes aren't used, but they have to be skipped for the next read to start in the right
  // place.
  return Take(kUniqSizes[uniqCode], &ignored);
}

void Append(size_t size, uint64_t value, std::string* bytes) {
  bytes->append(reinterpret_cast<const char*>(&value), size);
}

}  // namespace

// The last-cell bit ends a section: the bytes before the first name apply to the whole row, and
// each later section belongs to the column named before it. Input that ends without that bit is
// malformed.
bool Cells::Apply(const Piece& bytes, int64_t now) {
  Reader in(bytes.bytes);
  std::string column;
  std::vector<Cell> fresh;  // new cells of this column; its deletes don't affect them
  bool inColumn = false;
  const auto keep = [&] {
    for (Cell& cell : fresh) Put(column, std::move(cell));
    fresh.clear();
  };
  while (true) {
    uint8_t type = 0;
    if (!in.Number(1, &type)) return false;
    const bool last = type & kLast;
    Cell cell;
    switch (type & ~kLast) {
      case kBaseTime: {
        int64_t base = 0;
        // Reader takes a base of zero or less for none, so such a base can't be accepted.
        if (!in.Number(8, &base) || base <= 0) return false;
        in.SetBase(base);
        continue;  // a value follows
      }
      case kRowMarker:
        break;
      case kDeleteAll:
      case kDeleteExact: {
        if (!in.Time(&cell.time)) return false;
        if (!inColumn) {
          Delete(cell.time);
          break;
        }
        const auto found = columns_.find(column);
        if (found == columns_.end()) break;
        std::erase_if(found->second, [&](const Cell& old) {
          return (type & ~kLast) == kDeleteAll ? old.time <= cell.time : old.time == cell.time;
        });
        if (found->second.empty()) columns_.erase(found);
        break;
      }
      case kExternal:
      case kBinary8:
      case kBinary16:
      case kBinary32: {
        static constexpr size_t kPrefixes[] = {1, 2, 4};
        // An external value has no length in front; it is 12 bytes.
        size_t length = 12;
        cell.external = (type & ~kLast) == kExternal;
        std::string_view value;
        if (!inColumn || !in.Time(&cell.time) ||
            (!cell.external && !in.Number(kPrefixes[(type & ~kLast) - kBinary8], &length)) ||
            !in.Take(length, &value)) {
          return false;
        }
        if (cell.time == kLatest) cell.time = now;
        // The value is a view into the put's bytes and is kept together with their owner, so
        // nothing is copied.
        cell.value = {bytes.owner, value};
        fresh.push_back(std::move(cell));
        break;
      }
      default:
        return false;
    }
    if (!last) continue;
    keep();
    if (in.AtEnd()) return true;
    size_t length = 0;
    std::string_view name;
    if (!in.Number(2, &length) || !in.Take(length, &name)) return false;
    column = name;
    inColumn = true;
  }
}

void Cells::Put(const std::string& column, Cell cell) {
  std::vector<Cell>& cells = columns_[column];
  // Finds the first cell that isn't newer. Example: a put at 7 into times 9 and 5 gives 9, 7, 5,
  // while one at 5 replaces the old value.
  const auto place = std::find_if(cells.begin(), cells.end(),
                                  [&](const Cell& old) { return old.time <= cell.time; });
  if (place != cells.end() && place->time == cell.time) {
    *place = std::move(cell);
  } else {
    cells.insert(place, std::move(cell));
  }
}

void Cells::Delete(int64_t until) {
  for (auto column = columns_.begin(); column != columns_.end();) {
    std::erase_if(column->second, [=](const Cell& cell) { return cell.time <= until; });
    column = column->second.empty() ? columns_.erase(column) : std::next(column);
  }
}

void Cells::KeepVersions(size_t most) {
  for (auto& [name, cells] : columns_) {
    // The newest cells come first, so this drops the oldest.
    if (cells.size() > most) cells.resize(most);
  }
}

// Each column needs at least one cell, since the type byte of its last cell is what ends it. A
// name's length has to fit into two bytes.
void Cells::AppendTo(std::string* bytes) const {
  if (columns_.empty()) return;
  *bytes += static_cast<char>(kRowMarker | kLast);
  for (const auto& [name, cells] : columns_) {
    Append(2, name.size(), bytes);
    *bytes += name;
    for (const Cell& cell : cells) {
      const size_t size = cell.value.bytes.size();
      const uint8_t type = cell.external    ? kExternal
                           : size < 1 << 8  ? kBinary8
                           : size < 1 << 16 ? kBinary16
                                            : kBinary32;
      *bytes += static_cast<char>(type | (&cell == &cells.back() ? kLast : 0));
      Append(8, static_cast<uint64_t>(cell.time), bytes);
      // The types are consecutive, so their distance gives the width: 300 bytes make kBinary16,
      // with a length of 1 << 1 = 2 bytes.
      if (!cell.external) Append(size_t{1} << (type - kBinary8), size, bytes);
      *bytes += cell.value.bytes;
    }
  }
}

}  // namespace vexa::cluster
