// Inodes and their table: attributes, caches, and who gets to unlink a file that was removed while
// it was open.
#include <gtest/gtest.h>

#include <atomic>
#include <cerrno>
#include <memory>
#include <random>
#include <thread>
#include <vector>

#include "fs/client/fileclient/cc/inode.h"
#include "fs/client/fileclient/cc/inodetab.h"
#include "fs/common/clock.h"
#include "fs/proto/common.pb.h"

namespace vexa::fs {
namespace {

VexClntFileAttr Attrs(uint64_t size, FileType type = FTRegular, FileSubType subtype = FSTInval) {
  VexClntFileAttr attr;
  attr.valid = true;
  attr.fileType = type;
  attr.filesubType = subtype;
  attr.fileSize = size;
  return attr;
}
VexClntFileAttr TableAttrs() { return Attrs(0, FTKvstore, FSTKvTable); }

// For the tables in tests that hide no name: a call means that something was wrongly handed over
// for unlinking, and fails the test.
void NothingHidden(const HiddenFile&) { ADD_FAILURE() << "nothing was hidden"; }

// ---- Attribute messages

TEST(FileAttr, TakesOnlyWhatTheMessageHas) {
  VexClntFileAttr attr = Attrs(17);
  attr.fid = Fid(1, 2, 3);
  attr.mode = 0640;
  attr.mask = ModeBit;
  attr.canCompress = false;
  AttrMsg msg;
  // Times are kept in milliseconds, and husec counts tenths of one, with the remainder cut off: 12
  // * 1000 + 3456 / 10 gives 12345, and 9 alone gives 0.
  msg.mutable_mtime()->set_sec(12);
  msg.mutable_mtime()->set_husec(3456);
  msg.mutable_atime()->set_husec(9);
  msg.set_nlink(4);
  GetAttrFromMsg(msg, 0, &attr);
  EXPECT_EQ(attr.mtime, 12345u);
  EXPECT_EQ(attr.atime, 0u);
  EXPECT_EQ(attr.nlink, 4);
  EXPECT_EQ(attr.fileSize, 17u);
  EXPECT_EQ(attr.mode, 0640u);
  EXPECT_EQ(attr.mask, ModeBit);
  EXPECT_EQ(attr.fid, Fid(1, 2, 3));
  EXPECT_FALSE(attr.canCompress);
}

TEST(FileAttr, RequestsCarryWhatTheMaskSelects) {
  VexClntFileAttr attr;
  attr.fileSize = 5;
  attr.uid = 7;
  // The row with UserBit alone succeeds in spite of this value, because a field that the mask
  // doesn't select isn't checked either.
  attr.gid = ~0u;
  attr.mtime = 2005;
  const struct {
    uint32_t mask;
    void (*expected)(SetattrMsg* m);
  } rows[] = {
      {ReplBit, [](SetattrMsg*) {}},
      {ServerAtimeBit, [](SetattrMsg* m) { m->set_setserveratime(true); }},
      {UserBit, [](SetattrMsg* m) { m->set_uid(7); }},
      {MtimeBit | ServerMtimeBit,
       [](SetattrMsg* m) {
         // An explicit time wins over ServerMtimeBit, so setservermtime stays unset. 2005 ms
         // becomes 2 s and 5 ms, which is 50 husec.
         m->mutable_mtime()->set_sec(2);
         m->mutable_mtime()->set_husec(50);
       }},
      {ServerMtimeBit, [](SetattrMsg* m) { m->set_setservermtime(true); }},
      {TruncateBit,
       [](SetattrMsg* m) {
         // A new size brings new server times with it, although the mask has no bit for them.
         m->set_size64(5);
         m->set_setservermtime(true);
         m->set_setserverctime(true);
       }},
      {CompressBit | CompositePolicyIdBit,
       [](SetattrMsg* m) {
         m->set_cancompress(true);
         m->set_compositepolicyid(0);
       }},
  };
  for (const auto& row : rows) {
    attr.mask = row.mask;
    SetattrMsg msg, expected;
    EXPECT_EQ(FillSetattr(attr, &msg), 0);
    row.expected(&expected);
    // Comparing the serialized bytes also catches a field that was filled in without being
    // selected.
    EXPECT_EQ(msg.SerializeAsString(), expected.SerializeAsString()) << std::hex << row.mask;
  }
  // Now the mask selects the gid of ~0u, and the request is refused although its uid is fine.
  attr.mask = UserBit | GroupBit;
  SetattrMsg msg;
  EXPECT_EQ(FillSetattr(attr, &msg), EINVAL);
}

// ---- Inode

TEST(InodeTest, SizeDoesNotShrinkWhileDataIsOnItsWay) {
  InodeTab tab(nullptr, NothingHidden);
  const InodeRef inode = tab.CreateOrUpdate(Fid(1, 2, 3), Attrs(100));
  // The result is the size in force afterwards: 80 can't take back the 100 already known, while
  // 300 extends the file.
  EXPECT_EQ(inode->set_filesize(80), 100u);
  EXPECT_EQ(inode->set_filesize(300), 300u);
  AttrMsg msg;
  msg.set_size(200);
  // While the count isn't 0, the server's 200 may simply lack the data still being written, so
  // neither form of Update may lower the 300. The same message is accepted once the count is back
  // at 0.
  inode->wbufCount = 1;
  tab.Update(Fid(1, 2, 3), msg, clk::MonoNs());
  tab.Update(Fid(1, 2, 3), Attrs(200));
  EXPECT_EQ(inode->fileSize(), 300u);
  inode->wbufCount = 0;
  tab.Update(Fid(1, 2, 3), msg, clk::MonoNs());
  EXPECT_EQ(inode->fileSize(), 200u);

  // There was nothing to read beyond the end, so the write also changes the gap before it.
  inode->incrVersion(1000);
  // The write starts at 1000 but the size is 200, so the lower of the two is recorded.
  EXPECT_EQ(inode->dataVersion().minSeen, 200u);
  EXPECT_EQ(inode->dataVersion().version, 1u);
}

TEST(InodeTest, CountsChunks) {
  constexpr uint64_t kMB = 1 << 20;
  const struct {
    uint64_t size, chunkSize;
    bool inPrimary;
    // The counts fit a first piece of 65536 bytes in the primary, with chunks laid out from there.
    // Of the first 200000 bytes, 134464 lie beyond that piece and need two chunks of 131072, so
    // the count is three with the primary and two without it. If the data isn't in the primary,
    // usePrimary adds one to the count. A length of ~0 must be cut at the end of the file, since
    // 65536 + ~0 would wrap to 65535.
    uint64_t start, len;
    bool usePrimary;
    // A start at or beyond the end is an error, except that 0 is accepted for an empty file, which
    // still counts one chunk.
    uint64_t expected;  // 0: EINVAL
  } rows[] = {
      {0, 256 * kMB, true, 0, 0, true, 1},        {0, 256 * kMB, false, 0, 0, true, 2},
      {300000, 131072, true, 0, 200000, true, 3}, {300000, 131072, true, 0, 200000, false, 2},
      {300000, 131072, true, 0, 65536, true, 1},  {300000, 131072, true, 65536, ~0ull, true, 2},
      {300000, 0, true, 5, 100000, true, 1},      {300000, 0, false, 5, 100000, true, 2},
      {300000, 131072, true, 300000, 1, true, 0}, {0, 131072, true, 1, 0, true, 0},
  };
  InodeTab tab(nullptr, NothingHidden);
  for (const auto& row : rows) {
    VexClntFileAttr attr = Attrs(row.size);
    attr.chunkSize = row.chunkSize;
    attr.dataInPrimaryFid = row.inPrimary;
    uint64_t count = 0;
    // The reference is a temporary and dies with this statement, and the inode of a regular file
    // goes with its last reference, so no row inherits state from the one before.
    const int err = tab.CreateOrUpdate(Fid(1, 2, 3), attr)
                        ->NumChunks(row.start, row.len, row.usePrimary, &count);
    EXPECT_EQ(err, row.expected ? 0 : EINVAL);
    EXPECT_EQ(count, row.expected) << "row " << &row - rows;
  }
}

// ---- Table

TEST(InodeTabTest, AnswersForOpenFilesAndForTables) {
  clk::TestTime time;
  InodeTab tab(nullptr, NothingHidden);
  const Fid file(1, 2, 3), table(1, 4, 3);
  VexClntFileAttr attr;
  {
    const InodeRef open = tab.CreateOrUpdate(file, Attrs(10));
    const InodeRef openTable = tab.CreateOrUpdate(table, TableAttrs());
    EXPECT_TRUE(tab.FillFattrFromInodeCache(file, true, &attr));
    EXPECT_EQ(attr.fid, file);
    // This is longer than the 2 s for which the kernel of a mount keeps attributes. Only the query
    // with isFuse set minds their age while the file is referenced.
    time.Advance(3000);
    EXPECT_FALSE(tab.FillFattrFromInodeCache(file, true, &attr));
    EXPECT_TRUE(tab.FillFattrFromInodeCache(file, false, &attr));

    // An open file keeps its inode, however little is known of it.
    tab.Invalidate(file);
    EXPECT_TRUE(tab.FillFattrFromInodeCache(file, false, &attr));
    // The second argument makes the attributes unusable even for a referenced file, but the inode
    // stays in the table, so that all users keep sharing one object.
    tab.Invalidate(file, true);
    EXPECT_FALSE(tab.FillFattrFromInodeCache(file, false, &attr));
    EXPECT_EQ(tab.Lookup(file).get(), open.get());
    // An inode that exists is returned as it is, even with invalidated attributes: the size stays
    // 10. It takes Update to bring in the 20 and make them usable again.
    EXPECT_EQ(tab.CreateOrKeep(file, Attrs(20))->fileSize(), 10u);
    tab.Update(file, Attrs(20));
    EXPECT_TRUE(tab.FillFattrFromInodeCache(file, true, &attr));
    EXPECT_EQ(attr.fileSize, 20u);
  }
  EXPECT_FALSE(tab.Lookup(file));
  // A table's inode outlives its references, and its attributes answer even a mount's query after
  // the 3000 ms above.
  EXPECT_TRUE(tab.FillFattrFromInodeCache(table, true, &attr));
  attr.fileSize = 77;
  // The cached size of the table is 0 and must not replace the 77.
  tab.FileSizeFromCache(&attr);
  EXPECT_EQ(attr.fileSize, 77u);
  // Without references, a plain Invalidate is enough to remove the inode itself.
  tab.Invalidate(table);
  EXPECT_EQ(tab.NumInodes(), 0u);
}

// The close of a file tells other processes that they may change it, and they may tell us that they
// have. References that are left then don't make old attributes good enough.
TEST(InodeTabTest, AsksAgainOnceAFileIsClosed) {
  InodeTab tab(nullptr, NothingHidden);
  const Fid fid(1, 2, 3);
  VexClntFileAttr attr;
  const InodeRef file = tab.CreateOrUpdate(fid, Attrs(10));
  const auto isKnown = [&](bool isFuse) { return tab.FillFattrFromInodeCache(fid, isFuse, &attr); };
  EXPECT_TRUE(isKnown(false)) << "not opened yet";
  file->Opened(false);
  file->Opened(false);
  file->Closed(false);
  EXPECT_TRUE(isKnown(false)) << "another user has it open";
  ++file->wbufCount;
  file->Closed(false);
  EXPECT_TRUE(isKnown(false)) << "the server doesn't have all data yet";
  // The last Closed came while data was pending, so it is this step, without another call, that
  // ends the trust in the attributes.
  --file->wbufCount;
  EXPECT_FALSE(isKnown(false));
  EXPECT_TRUE(isKnown(true)) << "the kernel of a mount keeps attributes for 2 s anyway";
  file->Opened(false);
  EXPECT_TRUE(isKnown(false));
  file->Closed(false);

  // Tables and stripelets are exempt: their attributes stay good after the last close.
  for (const VexClntFileAttr& kept : {TableAttrs(), Attrs(10, FTRegular, FSTRegStripelet)}) {
    const Fid other(1, 3 + kept.fileType, 3);
    const InodeRef inode = tab.CreateOrUpdate(other, kept);
    inode->Opened(false);
    inode->Closed(false);
    EXPECT_TRUE(tab.FillFattrFromInodeCache(other, false, &attr)) << kept.fileType;
  }
}

TEST(InodeTabTest, ForgetsClosedTablesWhenThereAreTooMany) {
  InodeTab tab(nullptr, NothingHidden);
  std::vector<InodeRef> open;
  for (uint32_t i = 1; i <= 40'000; ++i) {
    InodeRef inode = tab.CreateOrUpdate(Fid(i / 100, i, i * 7), TableAttrs());
    // One table in a hundred stays open, 400 in all. The other references end with the iteration,
    // which leaves those tables closed and free to be forgotten.
    if (i % 100 == 0) open.push_back(std::move(inode));
  }
  EXPECT_LE(tab.NumInodes(), 12'288u);
  // The lower bound makes sure that only the excess is forgotten, not most of the table at once.
  EXPECT_GT(tab.NumInodes(), 12'000u);
  for (const InodeRef& inode : open) EXPECT_TRUE(tab.Lookup(inode->primaryFid()));
}

// Holds no data, only a byte count, so that a count of 0 shows that DropCaches was called.
class Cache : public InodeExtension {
 public:
  Cache(Inode* inode, uint32_t bytes) : InodeExtension(inode) { SetCachedBytes(bytes); }
  void DropCaches() override { SetCachedBytes(0); }
};

TEST(InodeTabTest, DropsTheCachesOfTablesThatWereClosedLongestAgo) {
  const uint32_t max = InodeTab::TABLE_CACHE_MAX_SIZE,
                 maxUnused = InodeTab::TABLE_CACHE_MAX_LRU_SIZE;
  // The limits are static and shared with the other tests in this process, so they are put back at
  // the end, after the inner block has destroyed the table that used them.
  InodeTab::TABLE_CACHE_MAX_SIZE = 50;
  InodeTab::TABLE_CACHE_MAX_LRU_SIZE = 30;
  {
    clk::TestTime time;
    InodeTab tab(nullptr, NothingHidden);
    // Plain pointers remain usable after the references are reset, because the table keeps the
    // inodes of closed tables.
    std::vector<Inode*> tables;
    std::vector<InodeRef> open;
    for (uint32_t i = 0; i < 5; ++i) {
      open.push_back(tab.CreateOrUpdate(Fid(1, i + 2, 3), TableAttrs()));
      Inode* const inode = open.back().get();
      inode->SetExtension(Inode::kTable, std::make_unique<Cache>(inode, 10));
      tables.push_back(inode);
    }
    const auto cached = [&] {
      std::string text;
      for (Inode* t : tables) text += t->extension(Inode::kTable)->cachedBytes() ? 'x' : '.';
      return text;
    };
    // Five caches of 10 bytes make exactly 50, which is still within the limit. Nor is there
    // anything to release, as all five tables are open.
    EXPECT_FALSE(tab.TableCacheCheckMax());
    tab.CheckAndReleaseCacheMemory();
    EXPECT_EQ(cached(), "xxxxx");
    for (int i : {3, 0, 4}) {
      open[i].reset();
      // Gives each close its own time, so that the order 3, 0, 4 is unambiguous. Tables 3 and 0
      // then lose their caches, and 4, closed last, keeps its own.
      time.Advance(10);
    }
    tab.CheckAndReleaseCacheMemory();
    EXPECT_EQ(cached(), ".xx.x");

    // What open files remember of a tier goes first to make room.
    tables[1]->SetExtension(Inode::kTier, std::make_unique<Cache>(tables[1], 21));
    EXPECT_FALSE(tab.TableCacheCheckMax());
    EXPECT_EQ(tables[1]->extension(Inode::kTier)->cachedBytes(), 0u);
    EXPECT_EQ(cached(), ".xx.x");

    InodeTab::TABLE_CACHE_MAX_SIZE = 29;
    // Now 30 bytes exceed 29, and the closed table 4 has to give way. The result is true for the
    // call that took a table's cache; the next one finds 20 bytes and has nothing to do.
    EXPECT_TRUE(tab.TableCacheCheckMax());
    EXPECT_EQ(cached(), ".xx..");
    EXPECT_FALSE(tab.TableCacheCheckMax());
  }
  InodeTab::TABLE_CACHE_MAX_SIZE = max;
  InodeTab::TABLE_CACHE_MAX_LRU_SIZE = maxUnused;
}

// ---- Removed files

TEST(InodeTabTest, LastReleaseUnlinksTheHiddenName) {
  std::vector<std::string> unlinked;
  InodeTab tab(nullptr, [&](const HiddenFile& file) { unlinked.push_back(file.name); });
  const Fid fid(1, 2, 3), dir(1, 16, 2);
  // Unlinks run on another thread, so the vector may be read only after waiting for them.
  const auto numUnlinked = [&] {
    tab.WaitForUnlinks();
    return unlinked.size();
  };
  tab.SetHiddenName({fid, dir, "nobody has it open", nullptr});
  EXPECT_EQ(numUnlinked(), 1u);

  InodeRef first = tab.CreateOrUpdate(fid, Attrs(1)), second = first;
  tab.SetHiddenName({fid, dir, ".fuse1", nullptr});
  // An inode keeps one hidden name. A second, different one is unlinked at once, whereas repeating
  // the kept name below does nothing.
  tab.SetHiddenName({fid, dir, "its other name", nullptr});
  EXPECT_EQ(numUnlinked(), 2u);
  tab.SetHiddenName({fid, dir, ".fuse1", nullptr});  // "1" of another directory
  EXPECT_TRUE(tab.IsMarkedForDelete(fid));
  tab.Update(fid, Attrs(5));  // replies know nothing of the hidden name, and don't disturb it
  // Even a full invalidation must keep the mark and the name, or the last release would leave the
  // hidden file behind.
  tab.Invalidate(fid, true);
  first.reset();
  EXPECT_EQ(numUnlinked(), 2u);
  second.reset();
  EXPECT_EQ(numUnlinked(), 3u);
  EXPECT_EQ(unlinked, (std::vector<std::string>{"nobody has it open", "its other name", ".fuse1"}));

  // Marked without a hidden name, or removed by another client: there is nothing to unlink here.
  first = tab.CreateOrUpdate(fid, Attrs(1));
  EXPECT_FALSE(tab.IsMarkedForDelete(fid));
  tab.MarkDelete(fid);
  // The assignment drops the last reference to the marked file, which has no name to unlink.
  first = tab.CreateOrUpdate(Fid(1, 3, 3), Attrs(1));
  tab.SetHiddenName({Fid(1, 3, 3), dir, ".fuse2", nullptr});
  first->primary = false;
  first.reset();
  EXPECT_EQ(numUnlinked(), 3u);
}

TEST(InodeTabTest, NobodyWaitsForTheUnlink) {
  std::atomic<bool> mayUnlink{false};
  std::atomic<int> unlinked{0};
  // If the release ran this itself, the reset below would never return, since mayUnlink is set
  // only after it.
  InodeTab tab(nullptr, [&](const HiddenFile&) {
    while (!mayUnlink) std::this_thread::yield();
    ++unlinked;
  });
  InodeRef inode = tab.CreateOrUpdate(Fid(1, 2, 3), Attrs(1));
  tab.SetHiddenName({Fid(1, 2, 3), Fid(1, 16, 2), "hidden", nullptr});
  inode.reset();
  EXPECT_EQ(unlinked, 0);
  mayUnlink = true;
  tab.WaitForUnlinks();
  EXPECT_EQ(unlinked, 1);
}

// Threads open, copy, look up, refresh, invalidate, remove and close a few files at random. Each
// file is removed once in its life and must then be unlinked exactly once, when nobody has it any
// more: by the last release, or by the remover if it came too late.
TEST(InodeTabTest, RemovedFilesGoExactlyOnceWhenNobodyHasThem) {
  constexpr int kThreads = 8, kFiles = 6, kRounds = 60'000;
  struct File {
    std::atomic<uint32_t> uniq{1};         // a new file takes the place of one that was removed
    std::atomic<int> users[kRounds] = {};  // by uniq
    std::atomic<int> unlinks[kRounds] = {};
  };
  const auto files = std::make_unique<File[]>(kFiles);
  InodeTab tab(nullptr, [&](const HiddenFile& file) {
    // Holds only because users lower their count before they let go of the inode.
    EXPECT_EQ(files[file.fid.cinum].users[file.fid.uniq], 0);
    ++files[file.fid.cinum].unlinks[file.fid.uniq];
  });

  // A reference that the model counts.
  struct User {
    InodeRef inode;
    std::atomic<int>* count = nullptr;

    void Close() {
      // The count goes down first: the reset may be the last release and start the unlink, which
      // expects to find 0.
      if (count) --*count;
      count = nullptr;
      inode.reset();
    }
  };
  std::atomic<int> removed{0};
  const auto run = [&](int seed) {
    std::mt19937 rng(seed);
    std::vector<User> users(8);
    for (int i = 0; i < kRounds / kThreads; ++i) {
      const uint32_t f = rng() % kFiles;
      const uint32_t uniq = files[f].uniq;
      const Fid fid(1, f, uniq);
      User& user = users[rng() % users.size()];
      switch (rng() % 8) {
        case 0:
        case 1: {  // open, by an id from the server: that is before the file was removed
          user.Close();
          InodeRef inode = tab.CreateOrUpdate(fid, rng() % 2 ? Attrs(1) : TableAttrs());
          // The reference is already held here. If uniq is unchanged, the removal hasn't started
          // and its unlink must wait for this reference. Otherwise the file may already be
          // unlinked, and this user must not be counted.
          if (files[f].uniq != uniq) break;  // removed meanwhile; the server would refuse
          ++files[f].users[uniq];
          if (files[f].uniq != uniq) {
            // Lowered before the break, as leaving the scope releases the inode.
            --files[f].users[uniq];
            break;
          }
          user = {std::move(inode), &files[f].users[uniq]};
          break;
        }
        case 2: {
          User& other = users[rng() % users.size()];
          // Copying a user onto itself would fail, because Close empties the source first.
          if (&other == &user || !other.count) break;
          ++*other.count;
          // Assigning over an open user would release its inode without lowering its count.
          user.Close();
          user = {other.inode, other.count};
          break;
        }
        case 3:
          user.Close();
          break;
        case 4:
          // The returned reference isn't counted, yet it can be the last one, so even a lookup may
          // set off the unlink.
          tab.Lookup(fid);
          break;
        case 5:
          tab.Update(fid, Attrs(i));
          break;
        case 6:
          tab.Invalidate(fid, rng() % 2);
          break;
        case 7:
          // Only one thread can move uniq on from a given value, so each file is hidden once. The
          // name is hidden after the change, which is what the check in the open case relies on.
          if (uint32_t current = uniq; files[f].uniq.compare_exchange_strong(current, uniq + 1)) {
            ++removed;
            tab.SetHiddenName({fid, Fid(1, 16, 2), "hidden", nullptr});
          }
      }
    }
    // Destroying the vector alone would release the inodes with their counts still raised.
    for (User& user : users) user.Close();
  };
  std::vector<std::thread> threads;
  for (int t = 0; t < kThreads; ++t) threads.emplace_back(run, t);
  for (std::thread& t : threads) t.join();
  tab.WaitForUnlinks();

  // About 7500 of the 60000 rounds try a removal and some lose the race; more than 3000 must
  // succeed for the run to mean anything.
  EXPECT_GT(removed, kRounds / 20);
  for (int f = 0; f < kFiles; ++f) {
    // The current uniq is left out, as that file was never removed.
    for (uint32_t u = 1; u < files[f].uniq; ++u) EXPECT_EQ(files[f].unlinks[u], 1);
  }
}

}  // namespace
}  // namespace vexa::fs
