// The trace buffer: recording and writing out. The facility around it is in gtrace.cc.
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "fs/common/clock.h"
#include "fs/common/gtrace.h"
#include "fs/common/modules.h"
#include "fs/common/trace.h"

namespace vexa::fs {
namespace {

// The number of ERROR entries that one source position, a fileId with its lineNo, may print in a
// minute before Admit thins them out.
constexpr int kErrorsPerMinute = 100;

// Strings given as "%.*s" end where their length says.
void StringLimits(const char* fmt, const TraceArg* args, int count, uint32_t* limits) {
  // Formats without a precision argument skip the parse, and their strings keep the limits the
  // caller set.
  if (!strstr(fmt, ".*s")) return;
  int arg = 0;
  for (TraceConversion c = NextTraceConversion(fmt); c.kind; c = NextTraceConversion(c.end)) {
    if (c.kind == '%') continue;
    // A width or precision given as "*" uses up an argument of its own, before the value. For
    // "%*.*s" at argument 0 the width is 0, the precision 1 and the string 2.
    if (c.width == c.kFromArg) ++arg;
    const int precisionArg = arg;
    if (c.precision == c.kFromArg) ++arg;
    // Also guards the read of args[precisionArg] below, as precisionArg is never above arg.
    if (arg >= count) return;
    if (c.kind == 's' && c.precision == c.kFromArg) {
      // As in printf, a negative precision counts as none, so the limit stays. A larger one can't
      // raise the limit above what the slot holds.
      const int length = static_cast<int>(args[precisionArg].number);
      if (length >= 0) limits[arg] = std::min(limits[arg], static_cast<uint32_t>(length));
    }
    ++arg;
  }
}

// With strings and numbers mixed, the first argument alone decides which kind is said to come
// first. Without any argument, args isn't read.
uint8_t TypeOf(const TraceArg* args, int strings, int numbers) {
  const bool numbersFirst = numbers > 0 && !args[0].isText;
  switch (strings) {
    case 0:
      return static_cast<uint8_t>(numbers);
    case 1:
      return numbersFirst ? TraceEntry::kNumbersString : TraceEntry::kStringNumbers;
    case 2:
      return numbersFirst ? TraceEntry::kNumbersTwoStrings : TraceEntry::kTwoStringsNumbers;
    case 3:
      return TraceEntry::kThreeStrings;
    default:
      return TraceEntry::kFourStrings;
  }
}

// At most `limit` characters into a slot of `size`.
void CopyString(char* slot, uint32_t size, const char* text, uint32_t limit) {
  // strnlen stops at the limit, so text without a NUL is fine when its length came with "%.*s".
  // The limit must be below size: then the memset leaves at least one zero to end the string, and
  // no bytes of an older entry stay in the slot.
  const size_t length = strnlen(text, limit);
  memcpy(slot, text, length);
  memset(slot + length, 0, size - length);
}

}  // namespace

std::atomic<bool> GTraceSingleThread::debugTraceEnabled_{false};

int GTraceSingleThread::OpenLog(const char* logFile, uint32_t maxLogMb) {
  MutexLock lock(traceMtx_);
  return logFile ? log_.OpenFile(logFile, maxLogMb) : 0;
}

void GTraceSingleThread::SetHeader(const Header& header) {
  MutexLock lock(traceMtx_);
  header_ = header;
  // The callback reads header_ and printer_ without locking, because the methods here use log_
  // with traceMtx_ already held.
  log_.SetHeader([this]() VEXA_NO_TSA { return HeaderLine(printer_.LastTime()); });
}

// The first part of the IPv4 address is in the top byte: 0x0A000001 prints as 10.0.0.1.
std::string GTraceSingleThread::HeaderLine(const char* time) {
  const Header& h = header_;
  char line[1024];
  const int n =
      snprintf(line, sizeof line, "%s Program: %s on Host: %s IP: %u.%u.%u.%u, Port: %u, PID: %u\n",
               time, h.program.empty() ? "NULL" : h.program.c_str(),
               h.hostname.empty() ? "NULL" : h.hostname.c_str(), h.ip >> 24, h.ip >> 16 & 255,
               h.ip >> 8 & 255, h.ip & 255, h.port, h.pid);
  // snprintf returns the length the whole line would have had. For a line that was cut, the bound
  // keeps the copy within the array, at 1023 characters.
  return {line, std::min<size_t>(static_cast<size_t>(n), sizeof line - 1)};
}

void GTraceSingleThread::Record(TraceModule module, TraceLevel level, uint16_t fileId, int line,
                                const char* fmt, const TraceArg* args, int count, bool isOrdered) {
  constexpr int kMaxArgs = 21;
  // Arguments past the 21st are dropped, which keeps the indexes into limits in range.
  count = std::min(count, kMaxArgs);
  uint32_t limits[kMaxArgs];
  std::fill_n(limits, count, stringSize_ - 1);
  StringLimits(fmt, args, count, limits);
  const auto strings =
      static_cast<int>(std::count_if(args, args + count, [](const auto& a) { return a.isText; }));
  // stringSize_ has to be a multiple of 8, since CopyString fills all its bytes and would
  // otherwise run into the next slot. With 32-byte strings a slot is 4 words, so two strings and
  // three numbers take 2 * 4 + 3 = 11 words.
  const uint32_t slotWords = stringSize_ / 8;
  const auto words = static_cast<uint8_t>(strings * static_cast<int>(slotWords) + count - strings);
  const bool known = static_cast<int>(module) < kTraceModules;
  const bool byThread =
      known && ModuleInfo[static_cast<int>(module)].idKind == moduleInfo::IdKind::kThread;
  const uint64_t thread = byThread ? GetMyThreadId() : 0;
  // Taken before the lock, like all that doesn't need it, to hold the lock briefly. Entries of two
  // threads can therefore be stored slightly out of time order.
  const int64_t now = clk::WallUs();

  MutexLock lock(traceMtx_);
  // From now on Admit lets errors with this format through uncounted.
  if (isOrdered) ordered_.insert(fmt);
  TraceEntry* const entry = AllocEntry(words);
  entry->level = static_cast<uint8_t>(level);
  entry->module = static_cast<uint8_t>(module);
  entry->type = TypeOf(args, strings, count - strings);
  entry->fileId = fileId;
  entry->lineNo = static_cast<uint16_t>(line);
  entry->seconds = now / 1000000;
  entry->micros = now % 1000000;
  entry->userDefID = thread;
  // Just the pointer is stored, and it may be read much later, when the buffer is written out or
  // printed. The format must live that long, as a literal does.
  entry->fmt = fmt;
  uint64_t* string = entry->Words();
  // Strings are stored first and numbers after them, whatever order they were given in. For "%d %s
  // %d" the string is at word 0 and the numbers follow its slot; the type tells how to put them
  // back in order.
  uint64_t* number = string + static_cast<uint32_t>(strings) * slotWords;
  for (int i = 0; i < count; ++i) {
    if (args[i].isText) {
      // The limit from the format applies to the replacement for a null pointer, too.
      CopyString(reinterpret_cast<char*>(string), stringSize_,
                 args[i].text ? args[i].text : "(nil)", limits[i]);
      string += slotWords;
    } else {
      *number++ = args[i].number;
    }
  }
  FlushEntry(*entry);
}

void GTraceSingleThread::RecordMessage(const char* text) {
  // A message uses the space of four string slots as a single one, and is cut to fit.
  const uint32_t room = 4 * stringSize_;
  MutexLock lock(traceMtx_);
  TraceEntry* const entry = AllocEntry(static_cast<uint8_t>(room / 8));
  entry->type = TraceEntry::kMessage;
  // The text is an argument and not the format, so percent signs in it are harmless.
  entry->fmt = "%s";
  entry->level = static_cast<uint8_t>(TraceLevel::INFO);
  const int64_t now = clk::WallUs();
  entry->seconds = now / 1000000;
  entry->micros = now % 1000000;
  CopyString(reinterpret_cast<char*>(entry->Words()), room, text, room - 1);
  FlushEntry(*entry);
}

// Needs traceMtx_. The entry returned is valid until the lock is released; after that, another
// call may write the buffer out and reuse its space.
TraceEntry* GTraceSingleThread::AllocEntry(uint8_t words) {
  const auto bytes = static_cast<uint32_t>(sizeof(TraceEntry)) + 8u * words;
  if (!area_) area_.reset(new char[size()]);
  // WriteOut sets current_ back to 0, and the entry then starts at the front. Even the smallest
  // buffer must hold the largest entry, a TraceEntry and 255 words.
  if (current_ + bytes >= size()) WriteOut();
  auto* const entry = new (&area_[current_]) TraceEntry{};
  entry->length = words;
  // Links are offsets and not pointers, so they stay right when Resize moves the area. The first
  // entry is at 0 and has 0 as prevEntry.
  entry->prevEntry = prev_;
  prev_ = current_;
  current_ += bytes;
  entry->nextEntry = current_;
  return entry;
}

// In memory mode a fatal entry takes everything recorded before it to the log, and in each mode it
// forces a flush, as the process may not live to do it later.
void GTraceSingleThread::FlushEntry(const TraceEntry& entry) {
  const bool fatal = entry.level == static_cast<uint8_t>(TraceLevel::FATAL);
  if (mode() != kInMemory) {
    if (Admit(entry)) PrintNow(entry);
  } else if (fatal) {
    WriteOut();
  }
  if (fatal) log_.Flush();
}

void GTraceSingleThread::PrintNow(const TraceEntry& entry) {
  char line[kMaxTraceLine];
  size_t length;
  if (entry.type == TraceEntry::kMessage) {
    // One byte is held back for the newline added below.
    length = PrintTraceMessage(line, sizeof line - 1, entry.type, entry.length, stringSize_,
                               entry.fmt, entry.Words());
    line[length++] = '\n';
  } else if (mode() == kPrintShort) {
    length = printer_.Short(line, sizeof line, entry, stringSize_);
  } else {
    length = printer_.Full(line, sizeof line, entry, entry.fmt, stringSize_, CustomName());
  }
  log_.Write(line, length);
}

// In the printing modes the entries have been printed already.
void GTraceSingleThread::WriteOut() {
  if (mode() == kInMemory) {
    char line[kMaxTraceLine];
    for (uint32_t at = 0; at < current_;) {
      const auto& entry = *reinterpret_cast<const TraceEntry*>(&area_[at]);
      // Moves on before Admit is asked; otherwise an entry that is left out would be visited for
      // ever.
      at = entry.nextEntry;
      if (!Admit(entry)) continue;
      log_.Write(line,
                 printer_.Full(line, sizeof line, entry, entry.fmt, stringSize_, CustomName()));
    }
  }
  // Done in each mode, since AllocEntry counts on getting an empty buffer.
  current_ = prev_ = 0;
}

bool GTraceSingleThread::Admit(const TraceEntry& entry) {
  if (entry.level != static_cast<uint8_t>(TraceLevel::ERROR)) return true;
  if (ordered_.contains(entry.fmt)) return true;
  // Minutes go by the time in the entry, not the present time, because entries may be written out
  // long after they were recorded. A new minute reports what is still untold and gives every
  // position a fresh allowance.
  if (const int64_t minute = entry.seconds / 60; minute != errorMinute_) {
    TellAllLeftOut();
    errors_.clear();
    errorMinute_ = minute;
  }
  auto point = std::find_if(errors_.begin(), errors_.end(), [&entry](const Errors& e) {
    return e.last.fileId == entry.fileId && e.last.lineNo == entry.lineNo;
  });
  // leftOut counts up from -100. The 100th error brings it to 0 and is still printed; the 101st,
  // if in the same second, makes it 1 and is left out.
  if (point == errors_.end()) point = errors_.insert(point, {entry, -kErrorsPerMinute});
  // Once the allowance is used up, the first error in a different second gets through: the number
  // left out is told, and -1 becomes 0 below.
  if (point->leftOut >= 0 && point->last.seconds != entry.seconds) {
    TellLeftOut(&*point);
    point->leftOut = -1;
  }
  // Copies the fixed part of the entry but not the words behind it, which is why TellLeftOut sets
  // the type to kNoArgs.
  point->last = entry;
  return ++point->leftOut <= 0;
}

void GTraceSingleThread::TellLeftOut(Errors* point) {
  if (point->leftOut <= 0) return;
  const std::string text =
      "Left out " + std::to_string(point->leftOut) + " more errors of this kind";
  point->last.type = TraceEntry::kNoArgs;
  // Points into a local string, so last.fmt is good for this PrintNow only. Admit replaces the
  // whole of last before it can be printed again.
  point->last.fmt = text.c_str();
  PrintNow(point->last);
  // Zero and not -100: the allowance stays used up for the rest of the minute.
  point->leftOut = 0;
}

void GTraceSingleThread::TellAllLeftOut() {
  for (Errors& point : errors_) TellLeftOut(&point);
}

void GTraceSingleThread::Dump(bool flush) {
  MutexLock lock(traceMtx_);
  // Comes before the test of errorMinute_, which Admit may change while the entries are written.
  WriteOut();
  // Connects that fail cause this, and files that Java closes: maybe each error does.
  if (clk::WallSec() / 60 != errorMinute_) TellAllLeftOut();
  if (flush) log_.Flush();
}

void GTraceSingleThread::DumpAtExit() {
  // A thread that was stopped while it traced may hold the lock for ever.
  for (int tries = 0; !traceMtx_.TryLock(); ++tries) {
    // Gives up after about 200 ms, with nothing written.
    if (tries == 200) return;
    clk::SleepMs(1);
  }
  if (log_.IsFile()) {  // a stream of the host program's may be closed by now
    WriteOut();
    TellAllLeftOut();
    log_.Flush();
  }
  traceMtx_.Unlock();
}

void GTraceSingleThread::SetMode(uint8_t mode) {
  MutexLock lock(traceMtx_);
  if (mode == this->mode()) return;
  // Must run under the old mode. After a change from memory to printing, WriteOut would drop the
  // entries as already printed; after the opposite change, it would print them twice.
  WriteOut();
  log_.Flush();
  mode_.store(mode, std::memory_order_relaxed);
}

int GTraceSingleThread::Resize(uint32_t size) {
  if (size < kMinSize || size > kMaxSize) return EINVAL;
  MutexLock lock(traceMtx_);
  if (size == this->size()) return 0;
  // Allocated before anything is changed, so that a failure leaves the old buffer in use.
  std::unique_ptr<char[]> area(new (std::nothrow) char[size]);
  if (!area) return ENOMEM;
  // Entries that don't fit the new size go to the log; otherwise they are copied and keep their
  // offsets.
  if (current_ >= size) WriteOut();
  if (current_ > 0) memcpy(area.get(), area_.get(), current_);
  area_ = std::move(area);
  size_.store(size, std::memory_order_relaxed);
  char line[80];
  const int n =
      snprintf(line, sizeof line, "****** Resizing trace buffer new size is %u bytes.\n", size);
  log_.Write(line, static_cast<size_t>(n));
  log_.Flush();
  return 0;
}

void GTraceSingleThread::Reset() {
  MutexLock lock(traceMtx_);
  // The entries are dropped unprinted. The counts of errors left out remain.
  current_ = prev_ = 0;
}

// Copies the entries, newest first, and returns the number of bytes, with no NUL added. The last
// line is cut when room runs out. Admit isn't asked, so errors left out of the log show up here.
int GTraceSingleThread::Print(char* text, int room) {
  int used = 0;
  const auto add = [&](const char* line, size_t length) {
    const int n = std::min(static_cast<int>(length), room - used);
    memcpy(text + used, line, static_cast<size_t>(n));
    used += n;
    return used < room;
  };
  MutexLock lock(traceMtx_);
  // A printer of its own, because the log's header takes its time from the last one printer_
  // printed.
  TraceLinePrinter printer;
  if (header_.startTime != 0) {
    const std::string line = HeaderLine(printer.FullTime(header_.startTime, 0));
    if (!add(line.data(), line.size())) return room;
  }
  if (current_ == 0) return used;
  char line[kMaxTraceLine];
  for (uint32_t at = prev_;;) {
    const auto& entry = *reinterpret_cast<const TraceEntry*>(&area_[at]);
    if (!add(line, printer.Full(line, sizeof line, entry, entry.fmt, stringSize_, CustomName()))) {
      return room;
    }
    // Offset 0 is the oldest entry, where the walk back ends.
    if (at == 0) return used;
    at = entry.prevEntry;
  }
}

void GTraceSingleThread::SetFile(FILE* stream, bool changePerms) {
  if (!stream) return;
  if (changePerms) {
    const int fd = fileno(stream);
    if (fd < 0) {
      fputs(
          "Unable to change file permissions as                     "
          "fileno operation failed on the stream\n",
          stderr);
    } else if (fchmod(fd, 0600) != 0) {
      // Saved first, since the calls that print it may change errno.
      const int err = errno;
      fprintf(stderr, "Failed to set file permissions with err %s %d\n", STRERROR(err), err);
    }
  }
  MutexLock lock(traceMtx_);
  log_.UseStream(stream);
}

void GTraceSingleThread::FlushOutput() {
  MutexLock lock(traceMtx_);
  log_.Flush();
}

}  // namespace vexa::fs
