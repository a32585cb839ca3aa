/*
 * Reads a spill file back into rows and checks it on the way, returning an error text at the first
 * rule that it breaks. ReadSpill goes from the header to the map entry behind the key index, then
 * through the index block to the data blocks, and last through the entry of each key to its
 * values. FileData finds the chunks behind a range of the file and holds their bytes in pieces
 * that rows can share. Much of this passes views around, so the key index has to stay in memory
 * until the rows are built.
 */
#include "tests/cluster/store/spill.h"

#include <algorithm>
#include <cstring>
#include <map>
#include <optional>
#include <utility>

#include "fs/proto/fileserver.pb.h"

namespace vexa::cluster {
namespace {

using std::string_view;

constexpr size_t kHeaderSize = 12;
constexpr char kMagic[] = "SPIL";

// Takes four bytes in the machine's own order; memcpy allows an unaligned position. The range
// isn't checked here, so callers first make sure that it lies within the bytes.
uint32_t Number(string_view bytes, size_t at) {
  uint32_t value = 0;
  memcpy(&value, bytes.data() + at, sizeof value);
  return value;
}

// A part of a file, in pieces as it was written.
class FileData {
 public:
  // Empty when the file is shorter.
  FileData(const ChunkTable& chunks, const fs::Fid& fid, uint64_t offset, uint64_t size);

  uint64_t size() const { return size_; }
  // Only copies a part that spans several pieces.
  Piece Part(uint64_t offset, uint64_t length) const;

 private:
  void Add(const Piece& piece) {
    pieces_.emplace_hint(pieces_.end(), size_, piece);
    size_ += piece.bytes.size();
  }

  std::map<uint64_t, Piece> pieces_;  // by offset
  uint64_t size_ = 0;
};

FileData::FileData(const ChunkTable& chunks, const fs::Fid& fid, uint64_t offset, uint64_t size) {
  const ChunkTable::Place primary = chunks.Find(fid);
  if (!primary.file) return;
  const File::State state = primary.file->state();
  // Leaves size_ at 0, which callers notice when they compare it with the size they asked for.
  if (offset + size > state.size) return;
  const std::map<uint64_t, fs::Fid> others = primary.file->Chunks();
  while (size_ < size) {
    const uint64_t at = offset + size_, left = size - size_;
    ChunkTable::Place place = primary;
    uint64_t end = UINT64_MAX;
    // Without a chunk size the primary serves the whole range; with firstInPrimary it serves what
    // lies before kFirstPart. The rest is found by index: for a chunk size of 1000 and at = 2500,
    // the index is 2, the chunk starts at 2000, and the read begins 500 bytes into it.
    if (state.chunkSize != 0 && (!state.firstInPrimary || at >= kFirstPart)) {
      const uint64_t index = at / state.chunkSize;
      const auto chunk = others.find(index);
      place = chunk == others.end() ? ChunkTable::Place() : chunks.Find(chunk->second);
      place.start = index * state.chunkSize;
      end = place.start + state.chunkSize;
    } else if (state.chunkSize != 0) {
      end = kFirstPart;
    }
    // Stops at the chunk's end, so that the next round looks up the next chunk. The limit of 1 MiB
    // also keeps the length within 32 bits for the cast below.
    const uint64_t part = std::min({left, end - at, uint64_t{1} << 20});
    // A range without a chunk reads as zeros. They have to be added like other bytes, since the
    // loop ends only when size_ reaches size.
    if (!place.chunk) {
      Add(Piece::Of(std::string(part, '\0')));
      continue;
    }
    fs::ReadFileResponse ignored;
    std::vector<Piece> pieces;
    place.chunk->Read(at - place.start, static_cast<uint32_t>(part), -1, &ignored, &pieces);
    for (const Piece& piece : pieces) Add(piece);
  }
}

Piece FileData::Part(uint64_t offset, uint64_t length) const {
  // There may be no pieces at all, and then std::prev below would have nothing to step back to.
  if (length == 0) return {};
  // Finds the last piece that starts at or before the offset. With pieces at 0 (100 bytes) and 100
  // (50 bytes), Part(90, 20) starts in the first one, gets 10 bytes there and copies 10 more from
  // the second. The part has to end within size().
  auto piece = std::prev(pieces_.upper_bound(offset));
  const string_view first = piece->second.bytes.substr(offset - piece->first);
  // Sharing the owner keeps the bytes alive after this FileData is gone.
  if (length <= first.size()) return {piece->second.owner, first.substr(0, length)};
  std::string bytes(first);
  while (bytes.size() < length) {
    bytes += (++piece)->second.bytes.substr(0, length - bytes.size());
  }
  return Piece::Of(std::move(bytes));
}

std::string ReadFile(const ChunkTable& chunks, const fs::Fid& fid, uint64_t offset, uint64_t size) {
  const FileData data(chunks, fid, offset, size);
  return std::string(data.Part(0, data.size()).bytes);
}

// Seven bits per byte, the lowest first, and a set high bit means that more follow: ac 02 is 0x2c
// + (2 << 7) = 300. Fails when the bytes run out or the fifth one still asks for more.
bool Varint(string_view* bytes, uint32_t* value) {
  *value = 0;
  for (int shift = 0; shift < 35 && !bytes->empty(); shift += 7) {
    const auto byte = static_cast<uint8_t>(bytes->front());
    bytes->remove_prefix(1);
    *value |= static_cast<uint32_t>(byte & 0x7f) << shift;
    if (!(byte & 0x80)) return true;
  }
  return false;
}

// Reads the entries of a sorted block. Each key is stored as the number of bytes that it shares
// with the one before, and the rest. After the entries come the offsets of those that share
// nothing, and their number.
bool ReadBlock(string_view block, std::vector<std::pair<std::string, string_view>>* entries) {
  if (block.size() < 8) return false;
  const uint64_t restarts = Number(block, block.size() - 4);
  if (restarts == 0 || restarts * 4 + 4 > block.size()) return false;
  // The offsets at the end are only skipped, as reading from the front needs none of them. A block
  // of 40 bytes with two of them has 40 - 8 - 4 = 28 bytes of entries.
  string_view left = block.substr(0, block.size() - restarts * 4 - 4);
  std::string key;
  while (!left.empty()) {
    uint32_t shared, fresh, length;
    if (!Varint(&left, &shared) || !Varint(&left, &fresh) || !Varint(&left, &length) ||
        shared > key.size() || uint64_t{fresh} + length > left.size()) {
      return false;
    }
    // After "apple", an entry with shared = 3 and the rest "ly" gives "apply". The key starts out
    // empty, so a block's first entry can't share anything.
    key.resize(shared);
    key += left.substr(0, fresh);
    entries->emplace_back(key, left.substr(fresh, length));
    left.remove_prefix(fresh + length);
  }
  return true;
}

// MurmurHash64A with a fixed seed. It has to give the same hashes as the writer of the filter, or
// keys that are present would seem to be missing.
uint64_t Murmur(string_view bytes) {
  constexpr uint64_t kFactor = 0xc6a4a7935bd1e995, kSeed = 0xdeadf00d;
  uint64_t hash = kSeed ^ (bytes.size() * kFactor);
  for (; bytes.size() >= 8; bytes.remove_prefix(8)) {
    uint64_t word;
    memcpy(&word, bytes.data(), 8);
    word *= kFactor;
    word ^= word >> 47;
    hash = (hash ^ word * kFactor) * kFactor;
  }
  if (!bytes.empty()) {
    uint64_t word = 0;
    memcpy(&word, bytes.data(), bytes.size());
    hash = (hash ^ word) * kFactor;
  }
  hash = (hash ^ hash >> 47) * kFactor;
  return hash ^ hash >> 47;
}

// Probes several bits that lie a second hash apart, and one clear bit proves that the key is
// absent. Ten bits per key give 6 probes, zero still gives 1. The filter mustn't be empty because
// of the modulo; ReadSpill checks that first.
bool MayHold(string_view filter, uint32_t bitsPerKey, string_view key) {
  uint64_t hash = Murmur(key);
  const uint64_t delta = Murmur({reinterpret_cast<const char*>(&hash), sizeof hash});
  const int probes = std::clamp(static_cast<int>(bitsPerKey * 0.69), 1, 30);
  for (int i = 0; i < probes; ++i, hash += delta) {
    const uint64_t bit = hash % (8 * filter.size());
    if (!(filter[bit / 8] >> bit % 8 & 1)) return false;
  }
  return true;
}

// The place of a row's values.
struct Value {
  int32_t family = 0;
  bool inlined = false, hasIndex = false;
  uint32_t offset = 0, length = 0;
};

const char* ReadKeyEntry(string_view entry, std::vector<Value>* values, string_view* inlined) {
  if (entry.size() < 4) return "a spill's key entry is too short";
  // The first number holds the count in its low 10 bits and the inlined size in the next 10. For
  // 5122 that is 2 values and 5 bytes, so the values take bytes 4 to 27 and the inlined bytes
  // start at 28.
  const uint32_t count = Number(entry, 0) & 1023, inlineSize = Number(entry, 0) >> 10 & 1023;
  size_t at = 4 + size_t{12} * count;
  if (at + inlineSize > entry.size()) return "a spill's key entry is cut short";
  for (uint32_t i = 0; i < count; ++i) {
    // Bit 31 marks an inlined value, bit 30 one with an index, and the rest is the family:
    // 0x80000003 is family 3, inlined, without an index.
    const uint32_t id = Number(entry, 4 + 12 * i);
    values->push_back({static_cast<int32_t>(id & 0x3fffffff), (id >> 31) != 0, (id >> 30 & 1) != 0,
                       Number(entry, 8 + 12 * i), Number(entry, 12 + 12 * i)});
  }
  *inlined = entry.substr(at, inlineSize);
  at += inlineSize;
  // Then come the indexes of documents, and details of the row. Each part begins with its lengths.
  const auto indexed = static_cast<size_t>(std::count_if(
      values->begin(), values->end(), [](const Value& value) { return value.hasIndex; }));
  // Either part may be missing at the end of the entry. Only the lengths are checked: two of them,
  // 7 and 9, move the position by 8 + 16 bytes. The sum has 64 bits, so large lengths can't wrap
  // around.
  for (const size_t parts : {indexed, size_t{count}}) {
    if (at == entry.size()) break;
    uint64_t end = at + 4 * parts;
    if (end > entry.size()) return "a spill's key entry ends in its lengths";
    for (size_t i = 0; i < parts; ++i) end += Number(entry, at + 4 * i);
    if (end > entry.size()) return "a spill's key entry is shorter than its parts";
    at = end;
  }
  return at == entry.size() ? nullptr : "a spill's key entry has bytes that belong to nothing";
}

// The older form is a protobuf message. It is local, so the inlined bytes are copied out, while
// ReadKeyEntry can return a view.
const char* ReadOldKeyEntry(string_view entry, std::vector<Value>* values, std::string* inlined) {
  fs::SpillKeyEntry old;
  if (!old.ParseFromArray(entry.data(), static_cast<int>(entry.size()))) {
    return "a spill's key entry doesn't parse";
  }
  for (const fs::SpillKeyEntry::FamilyValue& value : old.values()) {
    values->push_back({value.id(), value.inlined(), false, value.offset(), value.length()});
  }
  *inlined = old.inlinevalue();
  return nullptr;
}

}  // namespace

const char* ReadSpill(const ChunkTable& chunks, const fs::Fid& file, fs::SpillMapEntry entry,
                      std::vector<SpillRow>* rows) {
  const uint64_t index = entry.has_keyidxoffset() ? entry.keyidxoffset() : kHeaderSize;
  // Otherwise the subtraction below would wrap around.
  if (index < kHeaderSize) return "a spill without a header";
  const std::string header = ReadFile(chunks, file, index - kHeaderSize, kHeaderSize);
  if (!header.starts_with(kMagic)) return "a spill's header doesn't begin with its mark";
  // The entry's size is in bits 8 to 23 of the last number: 0x00012c05 gives 0x12c = 300.
  const uint32_t keysSize = Number(header, 4), entrySize = Number(header, 8) >> 8 & 0xffff;
  fs::SpillMapEntry stored;
  if (!stored.ParseFromString(ReadFile(chunks, file, index + keysSize, entrySize))) {
    return "a spill's own map entry can't be read";
  }
  if (!entry.has_keyidxoffset()) entry = stored;
  if (entry.keyidxoffset() != index || entry.keyidxlength() != keysSize ||
      stored.keyidxlength() != keysSize || stored.families_size() != entry.families_size()) {
    return "a spill's header and map entries differ";
  }

  const std::string keys = ReadFile(chunks, file, index, keysSize);
  if (keys.size() != keysSize || entry.ldbidxlength() > keysSize) return "a spill's keys are cut";
  // Offsets in the handles count from the end of the index block.
  const string_view blocks = string_view(keys).substr(entry.ldbidxlength());
  std::vector<std::pair<std::string, string_view>> handles, entries;
  if (!ReadBlock(string_view(keys).substr(0, entry.ldbidxlength()), &handles)) {
    return "a spill's index block can't be read";
  }
  for (const auto& [last, handle] : handles) {
    if (handle.size() != 8) return "a handle in a spill's index has another size than 8";
    const uint64_t offset = Number(handle, 0), size = Number(handle, 4);
    if (offset + size > blocks.size() || !ReadBlock(blocks.substr(offset, size), &entries)) {
      return "a block of a spill's keys can't be read";
    }
    // ReadBlock appends, so back() is the newest key of those read so far. The key in the index
    // may equal it or be greater.
    if (entries.empty() || entries.back().first > last)
      return "a key of a spill lies behind its block's in the index";
  }

  std::string filter = entry.bloom();
  if (entry.has_bloomoffset()) {
    filter =
        ReadFile(chunks, file, static_cast<uint32_t>(entry.bloomoffset()), entry.bloomlength());
  }
  if (filter.empty()) return "a spill without a filter";
  std::map<int32_t, FileData> families;
  for (const fs::SpillMapEntry::FamilyEntry& family : entry.families()) {
    FileData data(chunks, file, family.offset(), family.length());
    if (data.size() != family.length()) return "a spill's file ends within a family";
    families.emplace(family.id(), std::move(data));
  }

  rows->reserve(entries.size());
  std::vector<Value> values;  // of a row
  for (auto& [key, described] : entries) {
    // Compares across blocks too, and equal keys also fail. The caller has to pass `rows` empty,
    // or its last key would count here.
    if (!rows->empty() && key <= rows->back().key) return "a spill's keys don't ascend";
    if (!MayHold(filter, entry.bloombitsperkey(), key)) return "a spill's filter lacks a key";
    values.clear();
    string_view inlined;
    std::string old;
    const char* wrong = entry.keyidxfmtversion() == 0 ? ReadOldKeyEntry(described, &values, &old)
                                                      : ReadKeyEntry(described, &values, &inlined);
    if (wrong) return wrong;
    // `old` has to live as long as this view, so it is declared outside of the branch.
    if (entry.keyidxfmtversion() == 0) inlined = old;
    // The row is added before its values are checked, so after an error `rows` may end in an
    // incomplete one.
    SpillRow& row = rows->emplace_back();
    row.key = std::move(key);
    row.families.reserve(values.size());
    for (const Value& value : values) {
      const auto family = families.find(value.family);
      if (family == families.end()) return "a spill's row names a family that its map entry lacks";
      const uint64_t size = value.inlined ? inlined.size() : family->second.size();
      // Added in 64 bits, as 0xffffffff + 2 would wrap to 1 in 32. Part relies on this check.
      if (uint64_t{value.offset} + value.length > size) {
        return "a value of a spill lies outside of its family";
      }
      // Inlined bytes are copied because they lie in `keys` or `old`, which end with this function
      // or round.
      row.families.emplace_back(
          value.family, value.inlined
                            ? Piece::Of(std::string(inlined.substr(value.offset, value.length)))
                            : family->second.Part(value.offset, value.length));
    }
  }
  return rows->empty() ? "a spill without rows" : nullptr;
}

}  // namespace vexa::cluster
