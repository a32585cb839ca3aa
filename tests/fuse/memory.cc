// Files in the daemon's own memory, without a cluster: what a mount costs by itself. One directory,
// and what benchmarks need.

#include <cstring>
#include <deque>

#include "tests/fuse/mount.h"

namespace vexa::mount {

namespace {

struct File {
  std::string name;
  std::string data;
};
std::mutex mutex;  // of the names; each file has one user at a time
// A deque, because adding at the end leaves references to the other files valid. FileOf returns
// such references beyond its lock.
std::deque<File> files;

// Inode numbers are indexes into `files` plus this. No file is ever removed, so a number stays
// with its file.
constexpr fuse_ino_t kFirst = FUSE_ROOT_ID + 1;
File& FileOf(fuse_ino_t ino) {
  const std::lock_guard lock(mutex);
  return files[ino - kFirst];
}

struct stat StatOf(fuse_ino_t ino) {
  struct stat st = {};
  st.st_ino = ino;
  st.st_nlink = 1;
  st.st_mode = S_IFDIR | 0755;
  if (ino == FUSE_ROOT_ID) return st;
  st.st_mode = S_IFREG | 0644;
  st.st_size = static_cast<off_t>(FileOf(ino).data.size());
  return st;
}

fuse_entry_param EntryOf(fuse_ino_t ino) {
  fuse_entry_param entry = {};
  entry.ino = ino;
  entry.attr = StatOf(ino);
  // The kernel may use the answer for one second before it asks again.
  entry.attr_timeout = entry.entry_timeout = 1;
  return entry;
}

// Returns 0 if there is no such file, which can't be confused with a file, as those start at
// kFirst.
fuse_ino_t Find(const char* name) {
  const std::lock_guard lock(mutex);
  for (size_t i = 0; i < files.size(); ++i) {
    if (files[i].name == name) return kFirst + i;
  }
  return 0;
}

void Lookup(fuse_req_t req, fuse_ino_t, const char* name) {
  const fuse_ino_t ino = Find(name);
  if (!ino) {
    fuse_reply_err(req, ENOENT);
    return;
  }
  const fuse_entry_param entry = EntryOf(ino);
  fuse_reply_entry(req, &entry);
}

void Getattr(fuse_req_t req, fuse_ino_t ino, fuse_file_info*) {
  const struct stat st = StatOf(ino);
  fuse_reply_attr(req, &st, 1);
}

void Setattr(fuse_req_t req, fuse_ino_t ino, struct stat* attr, int toSet, fuse_file_info* fi) {
  // Only a change of the size has an effect. Other changes are accepted, and the reply shows the
  // unchanged attributes.
  if (toSet & FUSE_SET_ATTR_SIZE) FileOf(ino).data.resize(static_cast<size_t>(attr->st_size));
  Getattr(req, ino, fi);
}

// A file that exists is opened as it is, with its data.
void Create(fuse_req_t req, fuse_ino_t, const char* name, mode_t, fuse_file_info* fi) {
  fuse_ino_t ino = Find(name);
  if (!ino) {
    // The lock has to end with this block: EntryOf takes the same mutex again through FileOf, and
    // would wait forever.
    const std::lock_guard lock(mutex);
    files.push_back({name, ""});
    ino = kFirst + files.size() - 1;
  }
  const fuse_entry_param entry = EntryOf(ino);
  fuse_reply_create(req, &entry, fi);
}

void Open(fuse_req_t req, fuse_ino_t, fuse_file_info* fi) { fuse_reply_open(req, fi); }

void Read(fuse_req_t req, fuse_ino_t ino, size_t size, off_t offset, fuse_file_info*) {
  const std::string& data = FileOf(ino).data;
  // An offset beyond the end is cut to the size, so the reply has no bytes, which means end of
  // file.
  const size_t at = std::min(static_cast<size_t>(offset), data.size());
  fuse_reply_buf(req, data.data() + at, std::min(size, data.size() - at));
}

void Write(fuse_req_t req, fuse_ino_t ino, const char* buf, size_t size, off_t offset,
           fuse_file_info*) {
  std::string& data = FileOf(ino).data;
  const auto at = static_cast<size_t>(offset);
  // Grows the file first. If the offset is beyond the old end, the gap is filled with zeros: 4
  // bytes written at 10 into an empty file make 14.
  if (data.size() < at + size) data.resize(at + size);
  memcpy(data.data() + at, buf, size);
  fuse_reply_write(req, size);
}

// Files can have attributes, as in a cluster, so the kernel asks for one before each write here,
// too.
void Getxattr(fuse_req_t req, fuse_ino_t, const char*, size_t) { fuse_reply_err(req, ENODATA); }

fuse_lowlevel_ops Operations() {
  // Operations that aren't set stay null, and the library deals with them.
  fuse_lowlevel_ops ops = {};
  ops.init = Init;
  ops.lookup = Lookup;
  ops.getattr = Getattr;
  ops.setattr = Setattr;
  ops.create = Create;
  ops.open = Open;
  ops.read = Read;
  ops.write = Write;
  ops.getxattr = Getxattr;
  return ops;
}

}  // namespace

const fuse_lowlevel_ops kMemoryOperations = Operations();

}  // namespace vexa::mount
