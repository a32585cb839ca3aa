// What the kernel asks for.

#include <fcntl.h>
#include <sys/xattr.h>

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <cstring>
#include <unordered_map>

#include "tests/fuse/mount.h"

namespace vexa::mount {

namespace {

// Handlers turn the kernel's low-level FUSE requests into calls of the library and answer them.
// Most put arguments and results on the heap, in a Task or a similar struct, and give Call a
// lambda that shares its ownership. The lambda sends the reply when the call is done, perhaps on
// another thread after the handler has returned. Read, Write and Fsync wait on the request's
// thread instead. Open files and directories keep their handle in `fh` until they are released. A
// request has to get exactly one reply, so a branch that answers with an error returns at once.
constexpr double kTimeout = 1;  // seconds for which the kernel trusts names and attributes
constexpr uint32_t kPage = 8192;

FuseFid FidOf(fuse_ino_t ino) { return g_mount.numbers->FidOf(ino); }
// Valid for files that OpenFile has opened. For a directory the same field holds a Listing, so the
// two must not be mixed.
hdfsFile FileOf(const fuse_file_info* fi) { return reinterpret_cast<hdfsFile>(fi->fh); }

// What goes with a request until it is answered. Calls write their results here.
struct Task {
  explicit Task(fuse_req_t r, fuse_ino_t ino = 0) : req(r) {
    if (ino) fid = FidOf(ino);
  }
  fuse_req_t req;
  FuseFid fid = {};
  // Calls that look up or create a name put the file's id here, while `fid` is the directory's. It
  // has to be filled before Entry makes a number from it.
  FuseFid child = {};
  FuseFileAttr attr = {};
  std::string name = {};

  fuse_entry_param Entry() {
    fuse_entry_param entry = {};
    entry.ino = g_mount.numbers->Of(child);
    entry.attr = attr.stbuf;
    // Programs compare the inode numbers from stat and readdir, so the library's value gives way
    // to the daemon's number.
    entry.attr.st_ino = entry.ino;
    entry.attr_timeout = entry.entry_timeout = kTimeout;
    return entry;
  }
  void ReplyEntry(int err) {
    if (err) {
      fuse_reply_err(req, err);
      return;
    }
    const fuse_entry_param entry = Entry();
    fuse_reply_entry(req, &entry);
  }
  void ReplyAttr(int err) {
    if (err) {
      fuse_reply_err(req, err);
      return;
    }
    attr.stbuf.st_ino = g_mount.numbers->Of(fid);
    fuse_reply_attr(req, &attr.stbuf, kTimeout);
  }
};
using TaskRef = std::shared_ptr<Task>;

// Copies the name, because libfuse's string is gone once the handler returns and an asynchronous
// call may read it later. Calls get pointers into the task, so the lambda given to them has to
// hold the reference.
TaskRef NewTask(fuse_req_t req, fuse_ino_t ino, const char* name = "") {
  auto task = std::make_shared<Task>(req, ino);
  task->name = name;
  return task;
}

auto ThenEntry(const TaskRef& task) {
  return [task](int err) { task->ReplyEntry(err); };
}
auto ThenAttr(const TaskRef& task) {
  return [task](int err) { task->ReplyAttr(err); };
}
auto ThenErr(fuse_req_t req) {
  return [req](int err) { fuse_reply_err(req, err); };
}

// ---- Names and attributes

void Lookup(fuse_req_t req, fuse_ino_t parent, const char* name) {
  const TaskRef task = NewTask(req, parent, name);
  // A missing name is answered with the error and not with an entry for inode 0, so the kernel
  // doesn't remember the absence and asks again the next time.
  Call(req, lookup_ll, lookup_async_ll, ThenEntry(task), &task->fid, task->name.c_str(),
       &task->child, &task->attr);
}

void Getattr(fuse_req_t req, fuse_ino_t ino, fuse_file_info*) {
  const TaskRef task = NewTask(req, ino);
  Call(req, getattr_ll, getattr_async_ll, ThenAttr(task), &task->fid, &task->attr,
       static_cast<int*>(nullptr), DEFAULT);
}

// Whether a change of mode only takes the set-uid and set-gid bits away.
bool OnlyClearsSetId(mode_t before, mode_t after) {
  constexpr mode_t kSetId = 06000;
  // Some set-id bit differs, the other bits are equal, and no set-id bit is new. 04755 to 0755
  // passes; 04755 to 0700 fails on the permissions, and 0755 to 04755 fails because it adds 04000.
  // The mask 07777 takes the file type out of `before`; Setattr has already taken it out of
  // `after`.
  return (before & kSetId) != (after & kSetId) && (before & ~kSetId & 07777) == (after & ~kSetId) &&
         (after & ~before & kSetId) == 0;
}

// One call does it, unless a user other than root changes the mode. Then the present mode is read
// first, to find out whether set-id bits are just being dropped. If so, any other changes go first
// in the user's name, and the mode follows as root. If the user's part fails, the mode isn't
// touched.
void Setattr(fuse_req_t req, fuse_ino_t ino, struct stat* attr, int toSet, fuse_file_info*) {
  enum {
    kUser = 1,
    kGroup = 2,
    kMtime = 4,
    kAtime = 8,
    kMode = 16,
    kSize = 256,
    kServerMtime = 0x400,
    kServerAtime = 0x8000
  };
  const TaskRef task = NewTask(req, ino);
  task->attr.stbuf = *attr;
  int mask = 0;
  if (toSet & FUSE_SET_ATTR_UID) mask |= kUser;
  if (toSet & FUSE_SET_ATTR_GID) mask |= kGroup;
  if (toSet & FUSE_SET_ATTR_MODE) mask |= kMode;
  if (toSet & FUSE_SET_ATTR_SIZE) mask |= kSize;
  // Anybody with write access may set the current time, which is the server's. Other times may only
  // be set by the owner.
  if (toSet & FUSE_SET_ATTR_MTIME_NOW) {
    // The kernel sends the plain bit along with the NOW bit, so NOW is tested first and excludes
    // the other.
    mask |= kServerMtime;
  } else if (toSet & FUSE_SET_ATTR_MTIME) {
    mask |= kMtime;
  }
  if (toSet & FUSE_SET_ATTR_ATIME_NOW) {
    mask |= kServerAtime;
  } else if (toSet & FUSE_SET_ATTR_ATIME) {
    mask |= kAtime;
  }
  task->attr.stbuf.st_mode &= 07777;
  const auto change = [task](const fuse_ctx* who, int what, auto then) {
    CallFor(who, setattr_ll, setattr_async_ll, then, &task->fid, what, &task->attr, short{0},
            &task->attr, false);
  };
  if (!(mask & kMode) || fuse_req_ctx(req)->uid == 0) {
    change(fuse_req_ctx(req), mask, ThenAttr(task));
    return;
  }
  // When somebody writes to or cuts another user's set-uid file, the kernel takes the bit away in
  // the writer's name. It has checked all other changes of modes itself.
  const TaskRef present = NewTask(req, ino);
  // If the present mode can't be read, the change is tried as it was asked for, and its result is
  // what the kernel gets.
  const auto look = [present, task, change, mask](int err) {
    const mode_t mode = task->attr.stbuf.st_mode;
    if (err || !OnlyClearsSetId(present->attr.stbuf.st_mode, mode)) {
      change(fuse_req_ctx(task->req), mask, ThenAttr(task));
      return;
    }
    const auto clear = [task, change, mode](int error) {
      if (error) {
        fuse_reply_err(task->req, error);
        return;
      }
      // Zeroed, so that uid and gid are root's. CallFor is done with the context when it returns,
      // so a local one will do.
      const fuse_ctx daemon = {};
      // An earlier call may have written its results into `attr`, the old mode among them, so the
      // wanted mode is put back.
      task->attr.stbuf.st_mode = mode;
      change(&daemon, kMode, ThenAttr(task));
    };
    if (mask == kMode) {
      clear(0);
    } else {
      // For a cut that also clears a bit, the mask is 256 + 16: the user changes the size with
      // 256, and `clear` then sends 16 as root.
      change(fuse_req_ctx(task->req), mask & ~kMode, clear);
    }
  };
  Call(req, getattr_ll, getattr_async_ll, look, &present->fid, &present->attr,
       static_cast<int*>(nullptr), DEFAULT);
}

void Readlink(fuse_req_t req, fuse_ino_t ino) {
  struct Link {
    FuseFid fid;
    const char* target = nullptr;
  };
  const auto link = std::make_shared<Link>(Link{FidOf(ino)});
  // Turns the blocking call, which returns the target itself, into the form that CallFor expects:
  // 0, or an error in errno.
  const auto blocking = [](hdfsFS fs, FuseFid* fid, const char** target) {
    *target = readlink_ll(fs, fid);
    return *target ? 0 : -1;
  };
  const auto then = [req, link](int err) {
    err ? fuse_reply_err(req, err) : fuse_reply_readlink(req, link->target);
    // The target is ours to free, after the reply has copied it. After an error it may still be
    // null, which free accepts.
    free(const_cast<char*>(link->target));
  };
  Call(req, blocking, readlink_async_ll, then, &link->fid, &link->target);
}

void Mkdir(fuse_req_t req, fuse_ino_t parent, const char* name, mode_t mode) {
  const TaskRef task = NewTask(req, parent, name);
  Call(req, mkdir_ll, mkdir_async_ll, ThenEntry(task), &task->fid, task->name.c_str(), 0,
       static_cast<int>(mode & 07777), true, &task->child, &task->attr);
}

void Symlink(fuse_req_t req, const char* target, fuse_ino_t parent, const char* name) {
  const TaskRef task = NewTask(req, parent, name);
  Call(req, symlink_ll, symlink_async_ll, ThenEntry(task), target, &task->fid, task->name.c_str(),
       0, &task->child, &task->attr);
}

void Link(fuse_req_t req, fuse_ino_t ino, fuse_ino_t parent, const char* name) {
  const TaskRef task = NewTask(req, parent, name);
  // The existing file is also the entry to answer with, so the new name gets its old inode number
  // and the kernel sees one file with two names.
  task->child = FidOf(ino);
  Call(req, link_ll, link_async_ll, ThenEntry(task), &task->child, &task->fid, task->name.c_str(),
       &task->attr);
}

// The library has to know what the name leads to: the file may be open. Tables stay, as programs
// take them for links.
void Remove(fuse_req_t req, fuse_ino_t parent, const char* name) {
  const TaskRef task = NewTask(req, parent, name);
  // The lookup fills `child` for the removal. CallFor reports the end of a call after its callback
  // has run, so the second call is counted before the first one ends, and CloseAll sees no gap
  // between them.
  const auto then = [req, task](int err) {
    if (err) {
      fuse_reply_err(req, err);
      return;
    }
    Call(
        req, remove_ll, remove_async_ll, [task](int e) { fuse_reply_err(task->req, e); },
        &task->fid, task->name.c_str(), &task->child, false, true);
  };
  Call(req, lookup_ll, lookup_async_ll, then, &task->fid, task->name.c_str(), &task->child,
       &task->attr);
}

void Rename(fuse_req_t req, fuse_ino_t parent, const char* name, fuse_ino_t newParent,
            const char* newName, unsigned flags) {
  // Flags ask for a rename that must not replace a file, or that swaps two. Ignoring them could
  // overwrite a file, so they are refused.
  if (flags) {
    fuse_reply_err(req, EINVAL);
    return;
  }
  FuseFid from = FidOf(parent), to = FidOf(newParent);
  Call(req, rename_ll, rename_async_ll, ThenErr(req), &from, name, &to, newName);
}

void Statfs(fuse_req_t req, fuse_ino_t ino) {
  struct Use {
    FuseFid fid;
    uint64_t capacity = 0;
    uint64_t used = 0;
  };
  const auto use = std::make_shared<Use>(Use{FidOf(ino)});
  const auto then = [req, use](int err) {
    if (err) {
      fuse_reply_err(req, err);
      return;
    }
    struct statvfs st = {};
    // Sizes are in blocks, rounded down: with a capacity of 81920 bytes and 8193 used, there are
    // 10 blocks, and 73727 / 8192 gives 8 free ones.
    st.f_bsize = st.f_frsize = kPage;
    st.f_blocks = use->capacity / kPage;
    st.f_bfree = st.f_bavail = (use->capacity - use->used) / kPage;
    st.f_namemax = 255;
    fuse_reply_statfs(req, &st);
  };
  Call(req, statfs_ll, statfs_async_ll, then, &use->fid, &use->capacity, &use->used);
}

// ---- Listings

// One for each open directory. The kernel wants a page at a time; the library is asked for more.
struct Listing {
  static constexpr uint32_t kMost = 512;
  fuse_req_t req = nullptr;
  size_t size = 0;
  uint64_t offset = 0;  // behind which the kernel wants entries
  FuseFid dir = {};
  // Set to the room in the arrays before a call; afterwards, the number of entries that came.
  int count = 0;
  int next = 0;  // the first that the kernel hasn't got
  int err = 0;
  readdir_resp_t resp = {};
  ReadDirEntry entries[kMost];
  FuseFid fids[kMost];
  int hasAce[kMost];

  // Packs entries until the kernel's buffer is full and moves `next` and `offset` along, so that
  // Readdir can go on from there. With no entry left the reply is empty, which tells the kernel
  // that the directory has ended.
  void Reply() {
    if (err) {
      fuse_reply_err(req, err);
      return;
    }
    std::vector<char> buffer(size);
    size_t used = 0;
    for (; next < count; ++next) {
      struct stat& st = entries[next].stbuf;
      st.st_ino = g_mount.numbers->Of(fids[next]);
      const size_t entry =
          fuse_add_direntry(req, buffer.data() + used, size - used, entries[next].filename, &st,
                            static_cast<off_t>(entries[next].offset));
      // fuse_add_direntry returns the space that an entry needs even when it didn't fit and wasn't
      // written. With 40 bytes left and 64 needed, the entry stays at `next` for the following
      // request.
      if (entry > size - used) break;
      used += entry;
      offset = entries[next].offset;
    }
    fuse_reply_buf(req, buffer.data(), used);
  }
};

// Points the library's response at the Listing's own arrays but asks for nothing yet. The kernel
// carries the pointer in `fh` to Readdir and finally to Releasedir, which deletes it.
void Opendir(fuse_req_t req, fuse_ino_t ino, fuse_file_info* fi) {
  auto* const list = new Listing;
  list->dir = FidOf(ino);
  list->resp.dirents = list->entries;
  list->resp.numEntries = Listing::kMost;
  list->resp.cFid = list->fids;
  list->resp.hasAce = list->hasAce;
  fi->fh = reinterpret_cast<uint64_t>(list);
  fuse_reply_open(req, fi);
}

void Releasedir(fuse_req_t req, fuse_ino_t, fuse_file_info* fi) {
  delete reinterpret_cast<Listing*>(fi->fh);
  fuse_reply_err(req, 0);
}

// The kernel makes one call at a time for an open directory.
void Readdir(fuse_req_t req, fuse_ino_t, size_t size, off_t offset, fuse_file_info* fi) {
  auto* const list = reinterpret_cast<Listing*>(fi->fh);
  list->req = req;
  list->size = size;
  // The kernel goes on where the last reply ended, and entries are left over: if 512 came and 100
  // fitted, this reply starts at the 101st. Offset 0, as after rewinddir, or a seek elsewhere
  // makes a new call.
  if (list->next < list->count && offset && list->offset == static_cast<uint64_t>(offset)) {
    list->Reply();
    return;
  }
  list->offset = static_cast<uint64_t>(offset);
  list->next = 0;
  list->count = Listing::kMost;
  const auto blocking = [](auto... args) { return readdir_ll(args...) != nullptr; };
  // The callback's argument isn't used, as the call gets a pointer to `err` and Reply looks there.
  Call(
      req, blocking, readdir_async_ll, [list](int) { list->Reply(); }, &list->dir, false, false,
      false, &list->count, &list->err, list->offset, true, reinterpret_cast<char*>(list->entries),
      262144u, &list->resp);
}

// ---- Open files

struct Opening : Task {
  using Task::Task;
  // A copy, since libfuse's own is gone when the handler returns.
  fuse_file_info fi = {};
  hdfsFile file = nullptr;
};

// Shared by Open and Create, which differ in the id and the reply. `then` runs after a successful
// open, with the handle in `fi`; an error is answered here. `fid` has to point into `opening`,
// which the callback keeps alive.
template <typename Then>
void OpenFile(const std::shared_ptr<Opening>& opening, FuseFid* fid, int flags, Then then) {
  const auto blocking = [](hdfsFS fs, FuseFid* f, int fl, int mode, FuseAsyncLockCbFunc*,
                           FuseAsyncUnlockCbFunc*, uint64_t arg, bool skip, hdfsFile* file) {
    *file = open_ll(fs, f, fl, mode, nullptr, nullptr, nullptr, nullptr, arg, skip);
    return *file ? 0 : -1;
  };
  const auto opened = [opening, then](int err) {
    if (err) {
      fuse_reply_err(opening->req, err);
      return;
    }
    // Noted before the reply, so that CloseAll knows the file even if the kernel doesn't release
    // it.
    g_mount.Opened(opening->file);
    opening->fi.fh = reinterpret_cast<uint64_t>(opening->file);
    then();
  };
  Call(opening->req, blocking, open_async_ll, opened, fid, flags, 0,
       static_cast<FuseAsyncLockCbFunc*>(nullptr), static_cast<FuseAsyncUnlockCbFunc*>(nullptr),
       uint64_t{0}, true, &opening->file);
}

void Open(fuse_req_t req, fuse_ino_t ino, fuse_file_info* fi) {
  const auto opening = std::make_shared<Opening>(req, ino);
  opening->fi = *fi;
  OpenFile(opening, &opening->fid, fi->flags,
           [opening] { fuse_reply_open(opening->req, &opening->fi); });
}

// Takes two calls: the first gives the id and attributes, the second opens that id. The reply
// joins the entry and the open file.
void Create(fuse_req_t req, fuse_ino_t parent, const char* name, mode_t mode, fuse_file_info* fi) {
  const auto opening = std::make_shared<Opening>(req, parent);
  opening->name = name;
  opening->fi = *fi;
  const auto created = [opening](int err) {
    if (err) {
      fuse_reply_err(opening->req, err);
      return;
    }
    int flags = opening->fi.flags;
    // A new or empty file needs no cutting. If the file already had 10 bytes, O_TRUNC stays and
    // the open cuts it.
    if (opening->attr.stbuf.st_size == 0) flags &= ~O_TRUNC;
    OpenFile(opening, &opening->child, flags, [opening] {
      // The attributes are from before the open. O_TRUNC was cleared in a copy of the flags, so it
      // can still be seen here, and the kernel doesn't get the old size.
      if (opening->fi.flags & O_TRUNC) opening->attr.stbuf.st_size = 0;
      const fuse_entry_param entry = opening->Entry();
      fuse_reply_create(opening->req, &entry, &opening->fi);
    });
  };
  Call(req, create_ll, create_async_ll, created, &opening->fid, opening->name.c_str(), fi->flags,
       mode_t{0}, mode, static_cast<uint64_t*>(nullptr), static_cast<dev_t*>(nullptr),
       &opening->child, &opening->attr);
}

void Mknod(fuse_req_t req, fuse_ino_t parent, const char* name, mode_t mode, dev_t dev) {
  const TaskRef task = NewTask(req, parent, name);
  // The call takes a pointer to the device number. The lambda below captures it just to keep it
  // alive until the call has ended, which ThenEntry wouldn't do.
  const auto device = std::make_shared<dev_t>(dev);
  Call(
      req, create_ll, create_async_ll, [task, device](int err) { task->ReplyEntry(err); },
      &task->fid, task->name.c_str(), O_EXCL, mode_t{0}, mode, static_cast<uint64_t*>(nullptr),
      device.get(), &task->child, &task->attr);
}

// Answers straight from the library's pages. An asynchronous call wakes this thread when it is
// done, so that the library's thread needn't copy the data into the kernel.
void Read(fuse_req_t req, fuse_ino_t, size_t size, off_t offset, fuse_file_info* fi) {
  const hdfsFile file = FileOf(fi);
  // Room for each page that the range can touch, with partly covered ones at both ends: 8194 bytes
  // from offset 8191 lie on three pages, and 8194 / 8192 + 2 is 3.
  std::vector<iovec> iov(size / kPage + 2);
  std::vector<void*> pages(iov.size());
  int count = 0, past = 0;
  bool eof = false;
  const auto pos = static_cast<uint64_t>(offset);
  const auto length = static_cast<uint32_t>(size);
  Answer answer;
  if (!g_mount.isAsync) {
    answer.Take(&answer, read_ll(g_mount.fs, file, iov.data(), &count, pos, length, &eof,
                                 pages.data(), &past, 1, 0));
  } else {
    read_async_ll(g_mount.fs, file, iov.data(), &count, pos, length, &eof, pages.data(), &past, 1,
                  0, g_mount.CredsOf(fuse_req_ctx(req)), &Answer::Take, &answer, nullptr);
  }
  if (answer.Wait() < 0) {
    // errno belongs to a thread, so this uses the one that Take saved on the callback's thread.
    fuse_reply_err(req, answer.err());
    return;
  }
  // The vector points into the library's pages, so they are released after the reply has copied
  // them. When `count` is 0, the reply is empty and there is nothing to release.
  fuse_reply_iov(req, iov.data(), count);
  if (count) release_pages(file, pages.data(), count, past);
}

// The kernel's data is only there until this function returns, so it waits for the callback. The
// data comes in pieces that don't fit the file's blocks, as from a pipe.
void Write(fuse_req_t req, fuse_ino_t, const char* buf, size_t size, off_t offset,
           fuse_file_info* fi) {
  struct Writing {
    fuse_req_t req;
    Answer answer = {};
    // Take has to come last: it lets Write return, and the request and the answer are on Write's
    // stack.
    static void Reply(void* arg, int bytes) {
      auto* const w = static_cast<Writing*>(arg);
      bytes < 0 ? fuse_reply_err(w->req, errno)
                : fuse_reply_write(w->req, static_cast<size_t>(bytes));
      Answer::Take(&w->answer, bytes);
    }
  } writing{req};
  g_mount.Written(FileOf(fi));
  // 131072 bytes become pieces of 12345 and 118727; 4096 bytes become one piece of 4096 and an
  // empty one.
  const size_t first = std::min<size_t>(size, 12345);
  char* const data = const_cast<char*>(buf);
  iovec iov[] = {{data, first}, {data + first, size - first}};
  const auto pos = static_cast<uint64_t>(offset);
  const auto length = static_cast<uint32_t>(size);
  if (!g_mount.isAsync) {
    Writing::Reply(&writing, writev_ll(g_mount.fs, FileOf(fi), iov, 2, pos, length));
  } else {
    writev_async_ll(g_mount.fs, FileOf(fi), iov, 2, pos, length, g_mount.CredsOf(fuse_req_ctx(req)),
                    &Writing::Reply, &writing, nullptr);
  }
  writing.answer.Wait();
}

// A file's time changes once more when its data is sent. The kernel may still remember the old one.
void Flush(fuse_req_t req, fuse_ino_t ino, fuse_file_info* fi) {
  const auto blocking = [](hdfsFS fs, hdfsFile file) { return flush_ll(fs, file, false); };
  const auto async = [](hdfsFS fs, hdfsFile file, void*, CallbackFunc* cb, void* arg, void* wa) {
    flush_async_ll(fs, file, cb, arg, wa);
  };
  // Takes the mark away, so a second flush without a write in between leaves the kernel's
  // attributes alone.
  const bool changes = g_mount.TakeWritten(FileOf(fi));
  const auto then = [req, ino, changes](int err) {
    // A negative offset drops the attributes but not the cached data. It comes before the reply,
    // so that a program which looks at the file after closing it gets the new time.
    if (changes) fuse_lowlevel_notify_inval_inode(g_mount.session, ino, -1, 0);
    fuse_reply_err(req, err);
  };
  Call(req, blocking, async, then, FileOf(fi));
}

// Waits on this thread in both forms of the mount, so it names the user itself instead of going
// through CallFor.
void Fsync(fuse_req_t req, fuse_ino_t, int, fuse_file_info* fi) {
  const fuse_ctx* const ctx = fuse_req_ctx(req);
  fusePopulateUserInfo(g_mount.fs, ctx->uid, ctx->gid, 0);
  fuse_reply_err(req, flush_ll(g_mount.fs, FileOf(fi), true) ? errno : 0);
}

void Release(fuse_req_t req, fuse_ino_t, fuse_file_info* fi) {
  // Struck off before the close: afterwards the same handle may be given out again, and the new
  // file would be struck off in its place.
  g_mount.Closing(FileOf(fi));
  Call(req, closefile_ll, closefile_async_ll, ThenErr(req), FileOf(fi), true);
}

// ---- Extended attributes

// Before each write the kernel asks for the file's capabilities, which the write would take away.
// The answer that there are none is trusted for as long as attributes are.
class Capabilities {
 public:
  static constexpr char kName[] = "security.capability";

  bool AreAbsent(fuse_ino_t ino) {
    const std::lock_guard lock(mutex_);
    const auto found = absent_.find(ino);
    return found != absent_.end() && Clock::now() < found->second;
  }
  void SetAbsent(fuse_ino_t ino) {
    const std::lock_guard lock(mutex_);
    // Limits the map: at 1001 entries it is emptied before the next one goes in. A lost entry
    // costs one more call.
    if (absent_.size() > 1000) absent_.clear();
    absent_[ino] = Clock::now() + std::chrono::seconds(1);
  }
  // Needed when an attribute is set, or a new capability could stay hidden for up to a second.
  void Forget(fuse_ino_t ino) {
    const std::lock_guard lock(mutex_);
    absent_.erase(ino);
  }

 private:
  using Clock = std::chrono::steady_clock;
  std::mutex mutex_;
  std::unordered_map<fuse_ino_t, Clock::time_point> absent_;  // until then
} capabilities;

struct XAttrReply {
  fuse_req_t req;
  FuseFid fid;
  size_t room;
  std::string name = {};
  std::string value = {};
  char* data = nullptr;
  int length = 0;

  // To be called once, as it frees the data. For a value of 40 bytes, room 0 gives the number 40,
  // room 20 gives ERANGE, and room 64 gives the bytes.
  void Reply(int err) {
    if (!err && room && static_cast<size_t>(length) > room) err = ERANGE;
    if (err) {
      fuse_reply_err(req, err);
    } else if (room == 0) {
      fuse_reply_xattr(req, static_cast<size_t>(length));
    } else {
      fuse_reply_buf(req, data, static_cast<size_t>(length));
    }
    free(data);
  }
};

// Files have no lists of this kind, and programs that ask for them must learn it: cp and tar then
// set the mode instead.
bool RefusesAcl(fuse_req_t req, const char* name) {
  // 17 is the length of the prefix, so the access list and the default list both match. When this
  // returns true, the request has been answered.
  if (strncmp(name, "system.posix_acl_", 17) != 0) return false;
  fuse_reply_err(req, EOPNOTSUPP);
  return true;
}

void ReadXAttr(fuse_req_t req, fuse_ino_t ino, const char* name, size_t size, bool isList) {
  const auto x = std::make_shared<XAttrReply>(XAttrReply{req, FidOf(ino), size, name});
  const auto then = [x, ino](int err) {
    // Other errors don't tell whether the file has capabilities, so they aren't remembered.
    if (err == ENODATA && x->name == Capabilities::kName) capabilities.SetAbsent(ino);
    x->Reply(err);
  };
  Call(req, getxattr_ll, getxattr_async_ll, then, &x->fid, x->name.c_str(), &x->data, &x->length,
       size, isList);
}
void Getxattr(fuse_req_t req, fuse_ino_t ino, const char* name, size_t size) {
  if (RefusesAcl(req, name)) return;
  if (strcmp(name, Capabilities::kName) == 0 && capabilities.AreAbsent(ino)) {
    fuse_reply_err(req, ENODATA);
    return;
  }
  ReadXAttr(req, ino, name, size, false);
}
void Listxattr(fuse_req_t req, fuse_ino_t ino, size_t size) { ReadXAttr(req, ino, "", size, true); }

void Setxattr(fuse_req_t req, fuse_ino_t ino, const char* name, const char* value, size_t size,
              int flags) {
  if (RefusesAcl(req, name)) return;
  // Copies the name and the value, as libfuse's buffer doesn't outlast this function. The value is
  // taken by length, so it may contain zero bytes.
  const auto x = std::make_shared<XAttrReply>(XAttrReply{req, FidOf(ino), 0, name, {value, size}});
  const auto set = [x, ino] {
    const auto then = [x, ino](int err) {
      capabilities.Forget(ino);
      fuse_reply_err(x->req, err);
    };
    Call(x->req, setxattr_ll, setxattr_async_ll, then, &x->fid, x->name.c_str(),
         static_cast<const char*>(x->value.data()), x->value.size());
  };
  if (!(flags & (XATTR_CREATE | XATTR_REPLACE))) {
    set();
    return;
  }
  // The library's call doesn't take the flags.
  const auto look = [x, set, flags](int err) {
    free(x->data);
    // With XATTR_CREATE, a value that exists gives EEXIST, and ENODATA becomes 0 on the next line,
    // so the value is set. With XATTR_REPLACE, an existing value is set anew and ENODATA goes to
    // the caller. Other errors pass unchanged.
    if (!err && flags & XATTR_CREATE) err = EEXIST;
    if (err == ENODATA && !(flags & XATTR_REPLACE)) err = 0;
    err ? static_cast<void>(fuse_reply_err(x->req, err)) : set();
  };
  Call(req, getxattr_ll, getxattr_async_ll, look, &x->fid, x->name.c_str(), &x->data, &x->length,
       size_t{0}, false);
}
void Removexattr(fuse_req_t req, fuse_ino_t ino, const char* name) {
  const auto x = std::make_shared<XAttrReply>(XAttrReply{req, FidOf(ino), 0, name});
  Call(
      req, removexattr_ll, removexattr_async_ll, [x](int err) { fuse_reply_err(x->req, err); },
      &x->fid, x->name.c_str());
}

// libfuse itself answers requests whose entry stays null. `forget` is one of them, as files keep
// their numbers anyway.
fuse_lowlevel_ops Operations() {
  fuse_lowlevel_ops ops = {};
  ops.init = Init;
  ops.lookup = Lookup;
  ops.getattr = Getattr;
  ops.setattr = Setattr;
  ops.readlink = Readlink;
  ops.mknod = Mknod;
  ops.mkdir = Mkdir;
  ops.unlink = Remove;
  ops.rmdir = Remove;
  ops.symlink = Symlink;
  ops.rename = Rename;
  ops.link = Link;
  ops.open = Open;
  ops.read = Read;
  ops.write = Write;
  ops.flush = Flush;
  ops.release = Release;
  ops.fsync = Fsync;
  ops.opendir = Opendir;
  ops.readdir = Readdir;
  ops.releasedir = Releasedir;
  ops.statfs = Statfs;
  ops.setxattr = Setxattr;
  ops.getxattr = Getxattr;
  ops.listxattr = Listxattr;
  ops.removexattr = Removexattr;
  ops.create = Create;
  return ops;
}

}  // namespace

const fuse_lowlevel_ops kOperations = Operations();

}  // namespace vexa::mount
