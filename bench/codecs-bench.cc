// The block codecs, compared with the bare libraries, and the block checksum, compared with reading
// memory.
#include <lz4.h>
#include <zlib.h>

#include <cstdio>
#include <cstring>
#include <random>
#include <vector>

#include "bench/ratio.h"
#include "fs/common/compressor.h"
#include "fs/common/xorcrc32.h"

namespace vexa::fs {
namespace {

constexpr int kBlock = 8192;
constexpr int kBlocks = 512;

// Words from a small vocabulary. They compress about as well as text and rows do.
std::vector<uint8_t> TextLikeData() {
  std::mt19937 rng(1);
  std::vector<uint8_t> data;
  while (data.size() < size_t{kBlock} * kBlocks) {
    const uint32_t word = rng() % 4 ? rng() % 64 : rng() % 4096;
    std::mt19937 letters(word);
    for (uint32_t i = 0; i < 3 + word % 8; ++i) data.push_back('a' + letters() % 26);
    data.push_back(' ');
  }
  data.resize(size_t{kBlock} * kBlocks);
  return data;
}

struct Codec {
  const char* name;
  uint32_t type;
  int (*compress)(const uint8_t* in, uint8_t* out);
  int (*decompress)(const uint8_t* in, int len, uint8_t* out);
};

const Codec codecs[] = {
    {"LZ4", CompressionType::LZ4,
     [](const uint8_t* in, uint8_t* out) {
       return LZ4_compress_default(reinterpret_cast<const char*>(in), reinterpret_cast<char*>(out),
                                   kBlock, kBlock);
     },
     [](const uint8_t* in, int len, uint8_t* out) {
       return LZ4_decompress_safe(reinterpret_cast<const char*>(in), reinterpret_cast<char*>(out),
                                  len, kBlock);
     }},
    {"zlib", CompressionType::ZLIB,
     [](const uint8_t* in, uint8_t* out) {
       z_stream s = {};
       deflateInit2(&s, 6, Z_DEFLATED, 13, 6, Z_DEFAULT_STRATEGY);
       s.next_in = const_cast<Bytef*>(in);
       s.avail_in = s.avail_out = kBlock;
       s.next_out = out;
       deflate(&s, Z_FINISH);
       deflateEnd(&s);
       return static_cast<int>(s.total_out);
     },
     [](const uint8_t* in, int len, uint8_t* out) {
       uLongf n = kBlock;
       return uncompress(out, &n, in, len) == Z_OK ? static_cast<int>(n) : -1;
     }},
};

void Run() {
  std::vector<uint8_t> data = TextLikeData();
  for (const Codec& codec : codecs) {
    std::vector<std::vector<uint8_t>> blocks(kBlocks, std::vector<uint8_t>(kBlock));
    std::vector<uint16_t> lengths(kBlocks);
    uint8_t out[kBlock];
    const auto compress = [&] {
      for (int i = 0; i < kBlocks; ++i) {
        const iovec iov = {blocks[i].data(), kBlock};
        uint32_t crc;
        if (Compressor::Compress(codec.type, &data[i * kBlock], kBlock, &iov, 1, &lengths[i], &crc))
          abort();
      }
    };
    const auto bareCompress = [&] {
      for (int i = 0; i < kBlocks; ++i) bench::Keep(codec.compress(&data[i * kBlock], out));
    };
    const auto decompress = [&] {
      for (int i = 0; i < kBlocks; ++i) {
        const iovec iov = {blocks[i].data(), lengths[i]};
        if (Compressor::Decompress(codec.type, &iov, 1, out, kBlock) != kBlock) abort();
      }
    };
    const auto bareDecompress = [&] {
      for (int i = 0; i < kBlocks; ++i) {
        if (codec.decompress(blocks[i].data(), lengths[i], out) != kBlock) abort();
      }
    };
    char name[64];
    snprintf(name, sizeof(name), "%s compression, 8 KiB blocks", codec.name);
    bench::Compare(name, "the bare library", data.size(), compress, bareCompress);
    snprintf(name, sizeof(name), "%s decompression, 8 KiB blocks", codec.name);
    bench::Compare(name, "the bare library", data.size(), decompress, bareDecompress);
  }

  const std::vector<uint8_t> large(256 << 20, 1);
  const auto checksum = [&](size_t i) {
    bench::Keep(XorCrc32::ComputeUnalign(&large[i], 0, kBlock));
  };
  const auto search = [&](size_t i) { bench::Keep(memchr(&large[i], 2, kBlock)); };
  const auto everywhere = [&](auto f) {
    return [&, f] {
      for (size_t i = 0; i < large.size(); i += kBlock) f(i);
    };
  };
  const auto again = [&](auto f) {
    return [&, f] {
      for (size_t i = 0; i < large.size(); i += kBlock) f(0);
    };
  };
  bench::Compare("block checksum of 256 MiB", "memchr", large.size(), everywhere(checksum),
                 everywhere(search));
  bench::Compare("block checksum of a cached block", "memchr", large.size(), again(checksum),
                 again(search));
}

}  // namespace
}  // namespace vexa::fs

int main() { vexa::fs::Run(); }
