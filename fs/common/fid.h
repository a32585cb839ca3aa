#pragma once

#include <compare>
#include <cstddef>
#include <cstdint>
#include <string>

namespace vexa::fs {

// A file's id: its container, its inode there, and a number that tells it from earlier files with
// the same inode. The plain value of a FidMsg, for keys and tables.
struct Fid {
  uint32_t cid = 0;
  uint32_t cinum = 0;
  uint32_t uniq = 0;

  constexpr Fid() = default;
  constexpr Fid(uint32_t c, uint32_t i, uint32_t u) : cid(c), cinum(i), uniq(u) {}
  template <typename Msg>
    requires requires(const Msg& m) { m.cid() + m.cinum() + m.uniq(); }
  Fid(const Msg& m) : cid(m.cid()), cinum(m.cinum()), uniq(m.uniq()) {}  // NOLINT

  template <typename Msg>
  void CopyTo(Msg* m) const {
    m->set_cid(cid);
    m->set_cinum(cinum);
    m->set_uniq(uniq);
  }

  std::string ToString() const {
    return std::to_string(cid) + '.' + std::to_string(cinum) + '.' + std::to_string(uniq);
  }

  auto operator<=>(const Fid&) const = default;

  struct Hash {
    // Inodes and their last numbers often grow together, so neither may cancel the other out.
    size_t operator()(const Fid& f) const {
      uint64_t bits = (uint64_t{f.cid} << 32 | f.cinum) + f.uniq * 0x9e3779b97f4a7c15;
      bits = (bits ^ bits >> 32) * 0xd6e8feb86659fd93;
      return bits ^ bits >> 32;
    }
  };
};

}  // namespace vexa::fs
