/*
 * Prints the trace entries in a saved copy of another process's buffer. SetBuffer must load the
 * copy first; Dump then reads the format texts into a map and walks the entries from offset 0,
 * each beginning where the one before ends. Pointers in the entries belong to the other process,
 * so they serve as map keys and are not followed.
 */
#include "fs/common/traceimage.h"

#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <string_view>

namespace vexa::fs {
namespace {

struct CloseFile {
  void operator()(FILE* file) const { fclose(file); }
};
using File = std::unique_ptr<FILE, CloseFile>;

}  // namespace

int TraceImage::SetBuffer(const char* path, uint32_t size, uint32_t current) {
  if (!path || size == 0 || current > size) return EINVAL;
  const File file(fopen(path, "r"));
  if (!file) {
    printf("ERROR in reading trace data. Invalid file : %s\n", path);
    return EINVAL;
  }
  // Filled completely before it replaces area_, so a failed call leaves the earlier image usable.
  std::unique_ptr<char[]> area(new (std::nothrow) char[size]);
  if (!area) return ENOMEM;
  const size_t got = fread(area.get(), 1, size, file.get());
  if (got != size) {
    printf("ERROR in reading trace data. Failed to read %u bytes. instead read %zu bytes\n", size,
           got);
    return EINVAL;
  }
  area_ = std::move(area);
  current_ = current;
  return 0;
}

int TraceImage::ReadFormats(const char* path, uint32_t lines,
                            std::map<uint64_t, std::string>* formats) {
  const File file(fopen(path, "r"));
  if (!file) {
    printf("ERROR in dumping trace data. Invalid format string file : %s\n", path);
    return EINVAL;
  }
  char line[512];
  for (uint32_t i = 0; i < lines; ++i) {
    // Takes at most 511 characters at a time, so a longer line counts as several of the `lines`.
    if (!fgets(line, sizeof line, file.get())) {
      printf("ERROR in dumping trace data. Failed to read %u lines instead read %u lines : %s\n",
             lines, i, path);
      return EINVAL;
    }
    line[strcspn(line, "\n")] = 0;
    char* text;
    const uint64_t address = strtoull(line, &text, 16);
    // Lines without an address and a blank are skipped, though they count. If an address appears
    // twice, the first text stays.
    if (address != 0 && *text == ' ') formats->emplace(address, text + 1);
  }
  return 0;
}

int TraceImage::Dump(const char* formatFile, uint32_t lines, FILE* out) {
  std::map<uint64_t, std::string> formats;
  if (const int err = ReadFormats(formatFile, lines, &formats)) return err;
  TraceLinePrinter printer;
  char line[kMaxTraceLine];
  // The subtraction can't wrap, because `at` moves only to an end that was checked against
  // current_. Without a loaded buffer the loop doesn't run.
  for (uint32_t at = 0; current_ - at >= sizeof(TraceEntry);) {
    // Has room for more words than any entry, so that reading a damaged one stays within it.
    struct {
      TraceEntry entry;
      // Must directly follow the entry, where Words() looks for them. The length is one byte, so
      // at most 255 words are filled, and the zeros after them end a string that lacks its
      // terminator.
      uint64_t words[256 + 256];
    } copy = {};
    memcpy(&copy.entry, &area_[at], sizeof copy.entry);
    // An entry at offset 0 with 3 words ends at 48 + 24 = 72.
    const uint32_t end = at + static_cast<uint32_t>(sizeof copy.entry) + 8u * copy.entry.length;
    if (end > current_) {
      fprintf(out, "Damaged entry at offset %u\n", at);
      return EINVAL;
    }
    memcpy(copy.words, &area_[at + sizeof copy.entry], 8u * copy.entry.length);

    const auto address = reinterpret_cast<uint64_t>(copy.entry.fmt);
    const auto format = formats.find(address);
    // Lists all known formats, so that the address can be compared with them, and ends the dump;
    // the result is still 0.
    if (format == formats.end()) {
      fprintf(out, "No fmt string found for %p\n-------- Format String Dump --------\n",
              reinterpret_cast<void*>(address));
      for (const auto& [key, text] : formats) {
        fprintf(out, "%p %s\n", reinterpret_cast<void*>(key), text.c_str());
      }
      break;
    }
    const size_t length =
        printer.Full(line, sizeof line, copy.entry, format->second.c_str(), stringSize_, nullptr);
    fwrite(line, 1, length, out);
    at = end;
  }
  fflush(out);
  return 0;
}

}  // namespace vexa::fs
