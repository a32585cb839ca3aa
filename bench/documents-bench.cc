// Documents, compared with a Protocol Buffers message that has the same names and values, and their
// compression, compared with the bare codec.
#include <lz4.h>

#include <cstdio>
#include <cstdlib>
#include <string>
#include <vector>

#include "bench/pairs.pb.h"
#include "bench/ratio.h"
#include "fs/common/arena.h"
#include "fs/common/compressor.h"
#include "fs/common/rowfmt/compresseddoc.h"
#include "fs/common/rowfmt/docparser.h"
#include "fs/common/rowfmt/docwriter.h"

namespace vexa::fs {
namespace {

// Builds one set of names and values both as a Document and as a protobuf message, then times
// parsing, building and encoding on each side. A Sample holds the two forms and their encoded
// bytes, and its buffers are written over by each encoding. ParseAndEncode makes its own Sample,
// while Header and Lz4 share a large one and use just its bytes. Calls that report failure go
// through Require, which ends the program, so a failed operation can't pass for a fast one.
void Require(bool ok, const char* what) {
  if (ok) return;
  fprintf(stderr, "%s failed\n", what);
  exit(1);
}

// Half of the fields hold text, half of them numbers.
struct Sample {
  // The order matters: the document and the message are made first, the buffers then get their
  // sizes from them, and Encode fills `bytes` last because it expects a buffer of exactly the
  // right size.
  explicit Sample(int numFields) : names(numFields), texts(numFields) {
    for (int i = 0; i < numFields; ++i) {
      // 10007 is prime, so the names differ for up to 10,007 fields, and they don't come in sorted
      // order: i = 1 gives field7919, and i = 2 gives 15838 % 10007, field5831.
      names[i] = "field" + std::to_string(i * 7919 % 10007);
      texts[i] = "value " + std::to_string(i % 100) + " of this field";
    }
    doc = MakeDocument(&arena);
    FillMessage(&message);
    bytes.resize(doc->GetRowColSerializedSize(false));
    messageBytes = message.SerializeAsString();
    Encode(doc);
  }

  // Fields with an even index get text and those with an odd index their own index as a number:
  // field 4 holds "value 4 of this field", field 5 holds 5. FillMessage has to split them the same
  // way, or the two sides would no longer do equal work.
  Document* MakeDocument(Arena* a) const {
    Document* const made = Document::Alloc(a, true, false);
    for (size_t i = 0; i < names.size(); ++i) {
      DocValue* const value = DocValue::Alloc(a);
      if (i % 2) {
        value->SetInt64(static_cast<int64_t>(i));
      } else {
        value->SetUtf8(a, texts[i]);
      }
      made->AddElement(names[i], value);
    }
    return made;
  }
  void FillMessage(bench::Pairs* made) const {
    for (size_t i = 0; i < names.size(); ++i) {
      bench::Pair* const pair = made->add_pairs();
      pair->set_name(names[i]);
      if (i % 2) {
        pair->set_number(static_cast<int64_t>(i));
      } else {
        pair->set_text(texts[i]);
      }
    }
  }
  // Writes over `bytes`, so the document must encode to the same size as `doc`. That holds for
  // whatever MakeDocument returns, as it always uses the same names and texts.
  void Encode(Document* d) {
    DocumentWriter writer(d, false);
    Require(writer.ComputeSize() == bytes.size(), "Sizing");
    ByteWriter w(bytes.data(), bytes.size());
    Require(writer.Write(&w) == 0, "Encoding");
  }
  // SerializeToArray fails if the message doesn't fit. The buffer has the size of `message`, which
  // is enough for any message from FillMessage.
  void Encode(const bench::Pairs& m) {
    Require(m.SerializeToArray(messageBytes.data(), static_cast<int>(messageBytes.size())),
            "Encoding a message");
  }

  std::vector<std::string> names, texts;
  // Owns the memory of `doc`, which is therefore a plain pointer that nobody deletes.
  Arena arena{ArenaDbg::TagMisc};
  Document* doc;
  bench::Pairs message;
  std::string bytes, messageBytes;
};

// Returns 0 on success. The document itself is dropped; its memory goes when the caller's arena
// does.
uint32_t Parse(const StringRef& bytes, Arena* arena, bool fullDecode) {
  Document* doc;
  return DecodeJsonDocFromBuffer(arena, bytes.data(), static_cast<uint32_t>(bytes.size()),
                                 fullDecode, nullptr, nullptr, 0, &doc);
}

void ParseAndEncode(int numFields) {
  Sample s(numFields);
  // Keeps the number of fields equal for both sizes: 20 fields take 20,000 rounds and 2,000 fields
  // take 200, which is 400,000 fields each time. More than 400,000 fields would give no rounds at
  // all.
  const int rounds = 400'000 / numFields;
  const size_t fields = size_t{1} * rounds * numFields;
  char what[64];
  snprintf(what, sizeof what, "Parse %d fields", numFields);
  bench::Compare(
      what, "protobuf", fields,
      [&] {
        for (int i = 0; i < rounds; ++i) {
          // A new arena for each round matches the new message on the other side: both pay for
          // getting and freeing their memory.
          Arena arena(ArenaDbg::TagMisc);
          Require(Parse(s.bytes, &arena, true) == 0, "Parsing");
        }
      },
      [&] {
        for (int i = 0; i < rounds; ++i) {
          bench::Pairs message;
          Require(message.ParseFromString(s.messageBytes), "Parsing a message");
        }
      },
      "M fields/s");
  snprintf(what, sizeof what, "Make and encode %d fields", numFields);
  bench::Compare(
      what, "protobuf", fields,
      [&] {
        for (int i = 0; i < rounds; ++i) {
          Arena arena(ArenaDbg::TagMisc);
          s.Encode(s.MakeDocument(&arena));
        }
      },
      [&] {
        for (int i = 0; i < rounds; ++i) {
          bench::Pairs message;
          s.FillMessage(&message);
          s.Encode(message);
        }
      },
      "M fields/s");
  snprintf(what, sizeof what, "Encode %d fields again", numFields);
  bench::Compare(
      what, "protobuf", fields,
      [&] {
        // Encodes the document that the Sample already holds, so unlike the comparison before it
        // this one has no building in it.
        for (int i = 0; i < rounds; ++i) s.Encode(s.doc);
      },
      [&] {
        for (int i = 0; i < rounds; ++i) s.Encode(s.message);
      },
      "M fields/s");

  // Parses once more into an arena of its own, so that its size covers a single document.
  Arena arena(ArenaDbg::TagMisc);
  Require(Parse(s.bytes, &arena, true) == 0, "Parsing");
  printf("%-36s %5.0f bytes for each of %d fields\n", "Memory of a parsed document",
         static_cast<double>(arena.blocksMemSz()) / numFields, numFields);
}

void Header(const Sample& s) {
  constexpr int kRounds = 200;
  // Makes the two closures, which differ in fullDecode alone. The inner one copies fullDecode
  // because it is called after this lambda has returned, while `s` belongs to the caller and can
  // stay a reference.
  const auto parse = [&](bool fullDecode) {
    return [&s, fullDecode] {
      for (int i = 0; i < kRounds; ++i) {
        Arena arena(ArenaDbg::TagMisc);
        Require(Parse(s.bytes, &arena, fullDecode) == 0, "Parsing");
      }
    };
  };
  // Both sides are credited with the whole document, so the ratio tells how much time is saved by
  // not decoding all of it.
  bench::Compare("Read the header of 100 KB", "reading all", kRounds * s.bytes.size(), parse(false),
                 parse(true));
}

void Lz4(const Sample& s) {
  constexpr int kRounds = 100, kChunk = Compressor::CompressChunkSize;
  Arena packedArena(ArenaDbg::TagMisc);
  const StringRef packed = CompressSerializedDoc(s.bytes, CompressionType::LZ4, &packedArena);
  // Makes sure that there is something to unpack later: `packed` has to be smaller than its
  // source.
  Require(packed.size() < s.bytes.size(), "Compressing");

  // The same blocks for the bare codec.
  const int nChunks = static_cast<int>((s.bytes.size() + kChunk - 1) / kChunk);
  // Rounds the input up to whole chunks, filled with zero bytes, since each LZ4 call below takes
  // exactly kChunk bytes. With chunks of 40 bytes, a document of 100 would become 3 chunks and 120
  // bytes.
  std::string padded = s.bytes;
  padded.resize(size_t{1} * nChunks * kChunk);
  // LZ4_compressBound is the largest size that a chunk can take, even one that doesn't compress,
  // so the output has room in every case.
  std::vector<std::string> chunks(nChunks, std::string(LZ4_compressBound(kChunk), '\0'));
  std::vector<int> lengths(nChunks);
  const auto compress = [&] {
    for (int i = 0; i < kRounds; ++i) {
      for (int c = 0; c < nChunks; ++c) {
        // The lengths and chunks stay behind for the unpacking comparison, which therefore has to
        // come after this one.
        lengths[c] = LZ4_compress_default(&padded[size_t{1} * c * kChunk], chunks[c].data(), kChunk,
                                          static_cast<int>(chunks[c].size()));
      }
    }
  };
  bench::Compare(
      "Compress 100 KB", "bare LZ4", kRounds * s.bytes.size(),
      [&] {
        for (int i = 0; i < kRounds; ++i) {
          Arena arena(ArenaDbg::TagMisc);
          bench::Keep(CompressSerializedDoc(s.bytes, CompressionType::LZ4, &arena).size());
        }
      },
      compress);
  std::string plain(s.bytes.size(), '\0');
  bench::Compare(
      "Unpack 100 KB", "bare LZ4", kRounds * s.bytes.size(),
      [&] {
        for (int i = 0; i < kRounds; ++i) {
          size_t used;
          Require(DecompressSerializedDoc(packed, reinterpret_cast<uint8_t*>(plain.data()),
                                          plain.size(), &used) == 0,
                  "Unpacking");
        }
      },
      [&] {
        for (int i = 0; i < kRounds; ++i) {
          for (int c = 0; c < nChunks; ++c) {
            // Unpacks each chunk onto the place it was compressed from, so `padded` keeps its
            // contents from round to round.
            LZ4_decompress_safe(chunks[c].data(), &padded[size_t{1} * c * kChunk], lengths[c],
                                kChunk);
          }
        }
      });
}

}  // namespace
}  // namespace vexa::fs

int main() {
  using namespace vexa::fs;
  ParseAndEncode(20);
  ParseAndEncode(2000);
  const Sample large(4000);
  printf("A document of %zu bytes:\n", large.bytes.size());
  Header(large);
  Lz4(large);
}
