// The files and directories of the local cluster, tested with a small client of this test's own.
#include <gtest/gtest.h>
#include <lz4.h>
#include <sys/ipc.h>
#include <sys/shm.h>

#include <map>
#include <memory>
#include <random>
#include <thread>

#include "fs/common/fid.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/fileserver_procs.h"
#include "fs/proto/programs.h"
#include "fs/proto/zuve_procs.h"
#include "tests/support/cluster.h"
#include "tests/support/rawclient.h"

namespace vexa::test {
namespace {

// Data travels in blocks of this size, aligned in the file, each with its own length and checksum.
// Only the first and the last block of a transfer can be shorter.
constexpr size_t kBlock = 8192;

// XORs the bytes into the four bytes of a number, chosen by position modulo 4. `start` is the
// position of the first byte, so the sum depends on where a block begins. Sum("good", 0) is
// 0x646f6f67: the g lands in the lowest byte, the d in the highest.
uint32_t Sum(std::string_view bytes, size_t start) {
  uint32_t sum = 0;
  for (size_t i = 0; i < bytes.size(); ++i) {
    sum ^= uint32_t{static_cast<uint8_t>(bytes[i])} << ((start + i) % 4 * 8);
  }
  return sum;
}

// A client of the cluster, for one thread.
class Client {
 public:
  explicit Client(uint16_t zuve) : zuve_(zuve) {
    fs::zuve::ContainerRootLookupRequest request;
    fs::zuve::ContainerRootLookupResponse response;
    request.set_rootpath("vexa.cluster.root");
    EXPECT_EQ(zuve_.Ask(fs::ZuveProgramId, fs::zuve::ContainerRootLookupProc, request, &response),
              0);
    // The lookup gives only the container; the other two numbers of the root directory's id are
    // fixed.
    root_ = fs::Fid(response.container().containerid(), 16, 2);
  }

  // Sends the request to the container's master.
  template <typename Request, typename Response>
  int Ask(uint32_t container, int procedure, Request request, Response* response,
          std::string_view data = {}, std::string* replyData = nullptr) {
    // The request is a copy, so the caller's stays without credentials and can be sent again as
    // another user. The group has the same number as the user, which the test of expressions
    // relies on.
    request.mutable_creds()->set_uid(uid_);
    request.mutable_creds()->add_gids(uid_);
    return Master(container).Ask(fs::FileServerProgramId, procedure, request, response, data,
                                 replyData);
  }

  RawClient& Master(uint32_t container) {
    // Looked up on first use and then kept, even if another server becomes the master later. The
    // map has no lock, so each thread needs its own `Client`.
    std::unique_ptr<RawClient>& client = masters_[container];
    if (!client) {
      fs::zuve::ContainerLookupRequest request;
      fs::zuve::ContainerLookupResponse response;
      request.add_containerid(container);
      EXPECT_EQ(zuve_.Ask(fs::ZuveProgramId, fs::zuve::ContainerLookupProc, request, &response), 0);
      // Two servers must hold each container, as the takeover test depends on a second replica.
      EXPECT_EQ(response.containers(0).aservers_size(), 2);
      client = std::make_unique<RawClient>(response.containers(0).mserver().ips(0).port());
    }
    return *client;
  }

  // `child` is set from the response whatever the status. With EEXIST it is therefore the id of
  // the object that already has the name, which callers compare.
  template <typename Request = fs::CreateRequest, typename Response = fs::CreateResponse>
  int Make(const fs::Fid& parent, const std::string& name, fs::Fid* child,
           int procedure = fs::CreateProc, const fs::SetattrMsg& sattr = {}) {
    Request request;
    Response response;
    parent.CopyTo(request.mutable_parent());
    request.set_name(name);
    *request.mutable_sattr() = sattr;
    const int status = Ask(parent.cid, procedure, request, &response);
    *child = response.child();
    return status;
  }
  int MakeDirectory(const fs::Fid& parent, const std::string& name, fs::Fid* child) {
    return Make<fs::MkdirRequest, fs::MkdirResponse>(parent, name, child, fs::MkdirProc);
  }

  fs::PathWalkPlusResponse Walk(const fs::Fid& parent, const std::vector<std::string>& names) {
    fs::PathWalkPlusRequest request;
    fs::PathWalkPlusResponse response;
    parent.CopyTo(request.mutable_parent());
    for (const std::string& name : names) request.add_pathcomponents(name);
    // The status is dropped here because the response contains it, together with how far the walk
    // got.
    Ask(parent.cid, fs::PathWalkPlusProc, request, &response);
    return response;
  }

  int Rename(const fs::Fid& from, const std::string& name, const fs::Fid& to,
             const std::string& newName) {
    fs::RenameRequest request;
    fs::RenameResponse response;
    from.CopyTo(request.mutable_srcparent());
    to.CopyTo(request.mutable_dstparent());
    request.set_srcname(name);
    request.set_dstname(newName);
    // Goes to the master of the target directory's container, not of the source's.
    return Ask(to.cid, fs::RenameProc, request, &response);
  }

  fs::AttrMsg Attributes(const fs::Fid& file) {
    fs::GetattrRequest request;
    fs::GetattrResponse response;
    file.CopyTo(request.mutable_node());
    EXPECT_EQ(Ask(file.cid, fs::GetattrProc, request, &response), 0);
    return response.attr();
  }

  // The id that holds a byte of the file, and where that id's data starts in the file.
  fs::Fid Place(const fs::Fid& file, uint64_t offset, bool write, uint64_t* start) {
    *start = 0;
    // The first 64 KiB are stored under the file's own id. What follows is divided into chunks of
    // 1 MiB, each with another id, and chunk 0 holds only what lies beyond 64 KiB. Offset
    // 1,500,000 is in chunk 1, which starts at 1,048,576, so the caller uses offset 451,424 there.
    if (offset < 65536) return file;
    *start = offset / kChunk * kChunk;
    // Writing asks for an id each time, also for a chunk that has one. Earlier data stays readable
    // only if the same id comes back.
    if (write) {
      fs::AllocateFidRequest request;
      fs::AllocateFidResponse response;
      file.CopyTo(request.mutable_primaryfid());
      request.set_chunkindex(offset / kChunk);
      EXPECT_EQ(Ask(file.cid, fs::AllocateFidProc, request, &response), 0);
      EXPECT_EQ(response.cinfo().containerid(), static_cast<int>(response.fid().cid()));
      return response.fid();
    }
    fs::GetFidMapRequest request;
    fs::GetFidMapResponse response;
    file.CopyTo(request.mutable_primaryfid());
    request.set_chunkindex(offset / kChunk);
    request.set_nchunks(1);
    EXPECT_EQ(Ask(file.cid, fs::GetFidMapProc, request, &response), 0);
    // An id with container 0 tells `Read` that nothing was ever written to this chunk.
    return response.fid_size() > 0 ? fs::Fid(response.fid(0)) : fs::Fid();
  }

  // Splits the data where the id changes, and each part into blocks. 100,000 bytes at offset
  // 60,000 become 5,536 bytes for the file's own id and 94,464 for chunk 0. Stops at the first
  // error, with the earlier parts already written.
  int Write(const fs::Fid& file, uint64_t offset, std::string_view bytes, bool pack = false) {
    while (!bytes.empty()) {
      uint64_t start;
      const fs::Fid fid = Place(file, offset, true, &start);
      const uint64_t end = offset < 65536 ? 65536 : start + kChunk;
      const std::string_view part = bytes.substr(0, std::min<uint64_t>(bytes.size(), end - offset));
      fs::WriteFileRequest request;
      fs::WriteFileResponse response;
      fid.CopyTo(request.mutable_fid());
      request.set_offset(offset - start);
      request.set_count(static_cast<uint32_t>(part.size()));
      request.set_isremote(true);
      request.set_compressortype(fs::FCT_LZ4);
      std::string data;
      for (size_t at = 0; at < part.size();) {
        // Chunks start at multiples of the block size, so the position in the file also gives the
        // position within the chunk's blocks. After a first block that ends at a border, this is
        // 0.
        const size_t inBlock = (offset + at) % kBlock;
        std::string block(part.substr(at, kBlock - inBlock));
        at += block.size();
        fs::WriteRequestBlockInfo* const info = request.add_blockinfo();
        // Only whole blocks are compressed. The buffer has twice their size because LZ4 makes
        // random bytes slightly longer, and the block is sent compressed even then.
        if (pack && block.size() == kBlock) {
          char packed[2 * kBlock];
          const int length = LZ4_compress_default(block.data(), packed, kBlock, sizeof packed);
          block.assign(packed, length);
          info->set_iscompressed(true);
        }
        info->set_length(static_cast<uint32_t>(block.size()));
        // The checksum covers the bytes as they are sent. Compressed bytes have no position in the
        // file, so their sum starts at 0.
        info->set_crc(Sum(block, info->iscompressed() ? 0 : inBlock));
        data += block;
      }
      const int status = Ask(fid.cid, fs::FileWriteMCProc, request, &response, data);
      if (status != 0) return status;
      offset += part.size();
      bytes.remove_prefix(part.size());
    }
    return 0;
  }

  // Returns fewer bytes than asked for if the file ends before. The parts are cut at the same
  // borders as in `Write`.
  std::string Read(const fs::Fid& file, uint64_t offset, size_t length) {
    std::string bytes;
    while (length > 0) {
      uint64_t start;
      const fs::Fid fid = Place(file, offset, false, &start);
      const uint64_t end = offset < 65536 ? 65536 : start + kChunk;
      const size_t part = std::min<uint64_t>(length, end - offset);
      size_t count = part;
      // A gap reads as zeros, but only up to the end of the file. The inner `min` keeps the
      // subtraction from wrapping if the offset lies beyond the end.
      if (fid.cid == 0) {
        const uint64_t size = Attributes(file).size();
        count = std::min<uint64_t>(part, size - std::min(size, offset));
        bytes.append(count, '\0');
      } else {
        count = ReadPart(fid, offset - start, part, &bytes);
      }
      // A short part means the end of the file, so later parts aren't asked for.
      if (count < part) break;
      offset += part;
      length -= part;
    }
    return bytes;
  }

  // Appends what the server has at this offset of one id, and returns the number of bytes, which
  // is less than `length` at the end of the file.
  size_t ReadPart(const fs::Fid& fid, uint64_t offset, size_t length, std::string* bytes) {
    fs::ReadFileRequest request;
    fs::ReadFileResponse response;
    fid.CopyTo(request.mutable_fid());
    request.set_offset(offset);
    request.set_count(static_cast<uint32_t>(length));
    request.set_isremote(true);
    request.set_maxcompressortype(3);
    std::string data;
    EXPECT_EQ(Ask(fid.cid, fs::FileReadMCProc, request, &response, {}, &data), 0);
    const size_t before = bytes->size();
    // Only the first block can begin in the middle; `start` becomes 0 after it.
    size_t at = 0, start = offset % kBlock;
    for (const fs::ReadResponseBlockInfo& info : response.blockinfo()) {
      const std::string_view block = std::string_view(data).substr(at, info.length());
      EXPECT_EQ(Sum(block, start), info.crc());
      at += info.length();
      if (info.iscompressed()) {
        char plain[kBlock];
        // A compressed block is always a whole one, so the bytes before the offset have to be
        // skipped after unpacking.
        EXPECT_EQ(LZ4_decompress_safe(block.data(), plain, block.size(), kBlock), int{kBlock});
        bytes->append(plain + start, kBlock - start);
      } else {
        *bytes += block;
      }
      start = 0;
    }
    // The lengths of the blocks must account for all data that came.
    EXPECT_EQ(at, data.size());
    EXPECT_GE(bytes->size(), before + response.count());
    // The last block may reach beyond what was asked for, so the count decides where the result
    // ends.
    bytes->resize(before + response.count());
    return response.count();
  }

  // Chunk numbers are computed with this size, so a file that goes beyond its first chunk must be
  // created with it, as `KeepsWhatIsWritten` does.
  static constexpr uint64_t kChunk = 1 << 20;

  RawClient zuve_;
  std::map<uint32_t, std::unique_ptr<RawClient>> masters_;
  // The user in whose name `Ask` sends requests. Tests change it to act as somebody else.
  uint32_t uid_ = 2001;
  fs::Fid root_;
};

// A base class instead of a member of the fixture, since bases are constructed before members and
// the `Client` base needs the port of a running cluster.
struct Running {
  LocalCluster cluster_;
};

// `Running` has to stay the first base: the cluster then starts before the client connects, and
// ends after the client is gone.
class ClusterFilesTest : public testing::Test, protected Running, protected Client {
 protected:
  ClusterFilesTest() : Client(cluster_.Port("zuve0")) {}
};

// Applies random writes, reads and changes of size both to a file and to a string, which must
// agree in size after each round and in content at each read.
TEST_F(ClusterFilesTest, KeepsWhatIsWritten) {
  fs::SetattrMsg sattr;
  sattr.set_chunksize(kChunk);
  fs::Fid file;
  ASSERT_EQ(Make(root_, "file", &file, fs::CreateProc, sattr), 0);
  std::string model;
  std::mt19937 random(1);
  for (int round = 0; round < 300; ++round) {
    // Every third round takes any offset below 3 MiB, the others round it down to the start of a
    // block, so both partial and whole blocks are written.
    const uint64_t offset =
        random() % (3 * kChunk) / (round % 3 == 0 ? 1 : kBlock) * (round % 3 == 0 ? 1 : kBlock);
    const size_t length = 1 + random() % 100000;
    if (round % 20 == 19) {
      fs::SetattrRequest request;
      fs::SetattrResponse response;
      file.CopyTo(request.mutable_node());
      request.mutable_sattr()->set_size64(offset);
      // Can shorten or lengthen the file; what is gained must read as zeros, as in the string.
      ASSERT_EQ(Ask(file.cid, fs::SetattrProc, request, &response), 0);
      model.resize(offset);
    } else if (round % 2 == 0) {
      std::string bytes(length, static_cast<char>('a' + round % 26));
      // Runs of one letter with a random byte at every seventh place can be compressed, and still
      // differ from write to write.
      for (size_t i = 0; i < length; i += 7) bytes[i] = static_cast<char>(random());
      // Every other write sends its whole blocks compressed.
      ASSERT_EQ(Write(file, offset, bytes, round % 4 == 0), 0);
      // A write beyond the end leaves a gap, which `resize` fills with zeros.
      if (model.size() < offset + length) model.resize(offset + length);
      model.replace(offset, length, bytes);
    } else {
      const std::string expected = offset < model.size() ? model.substr(offset, length) : "";
      // Compared with == inside ASSERT_TRUE, so that a failure doesn't print up to 100,000 bytes
      // twice.
      ASSERT_TRUE(Read(file, offset, length) == expected) << round << " at " << offset;
    }
    ASSERT_EQ(Attributes(file).size(), model.size());
  }
}

TEST_F(ClusterFilesTest, RefusesDamagedData) {
  fs::Fid file;
  ASSERT_EQ(Make(root_, "file", &file), 0);
  fs::WriteFileRequest request;
  fs::WriteFileResponse response;
  file.CopyTo(request.mutable_fid());
  request.set_count(4);
  request.set_isremote(true);
  request.add_blockinfo()->set_length(4);
  request.mutable_blockinfo(0)->set_crc(Sum("good", 0));
  // The checksum belongs to "good", so the same request fails with "goof" and succeeds with the
  // right bytes.
  EXPECT_EQ(Ask(file.cid, fs::FileWriteMCProc, request, &response, "goof"), 119);
  EXPECT_EQ(Ask(file.cid, fs::FileWriteMCProc, request, &response, "good"), 0);
}

// Moves data through shared memory instead of the message, and then in sealed form.
TEST_F(ClusterFilesTest, TakesAndGivesDataInOtherWays) {
  fs::Fid file;
  ASSERT_EQ(Make(root_, "file", &file), 0);
  const int segment = shmget(IPC_PRIVATE, 10 * kBlock, IPC_CREAT | 0600);
  char* const memory = static_cast<char*>(shmat(segment, nullptr, 0));
  // Marked for removal right away, so the segment disappears with its last user even if an
  // assertion ends the test early. Linux still lets the server attach to it by its id.
  shmctl(segment, IPC_RMID, nullptr);
  memset(memory + 100, 'm', 9000);

  fs::WriteFileRequest write;
  fs::WriteFileResponse written;
  file.CopyTo(write.mutable_fid());
  write.set_count(9000);
  write.set_isremote(false);
  write.set_shmsegid(segment);
  // The 9,000 bytes from address 100 on make one full block and 808 bytes, the second at 100 +
  // 8,192 = 8,292.
  for (const uint32_t length : {8192u, 808u}) {
    fs::WriteRequestBlockInfo* const info = write.add_blockinfo();
    info->set_length(length);
    info->set_crc(Sum(std::string(length, 'm'), 0));
    info->add_shmiov()->set_base(length == 8192 ? 100 : 8292);
    info->mutable_shmiov(0)->set_len(length);
  }
  ASSERT_EQ(Ask(file.cid, fs::FileWriteMCProc, write, &written), 0);
  EXPECT_EQ(Read(file, 0, 10000), std::string(9000, 'm'));

  fs::ReadFileRequest read;
  fs::ReadFileResponse response;
  file.CopyTo(read.mutable_fid());
  read.set_offset(8000);
  read.set_count(1000);
  read.set_isremote(false);
  read.set_shmsegid(segment);
  // Each block of the file that the read touches gets a slot of 8 KiB in the segment: the first
  // goes to slot 7, the second to slot 4.
  read.add_shmindex(7);
  read.add_shmindex(4);
  ASSERT_EQ(Ask(file.cid, fs::FileReadMCProc, read, &response), 0);
  EXPECT_EQ(response.count(), 1000u);
  EXPECT_FALSE(response.isremote());
  // Data keeps its position within the block. Bytes 8,000 to 8,191 are the last 192 of slot 7, and
  // the other 808 start slot 4. The zero after them shows that nothing more was written.
  EXPECT_EQ(std::string(memory + 7 * kBlock + 8000, 192), std::string(192, 'm'));
  EXPECT_EQ(std::string(memory + 4 * kBlock, 809), std::string(808, 'm') + '\0');
  shmdt(memory);

  read.set_isremote(true);
  read.set_wiresecurityenabled(true);
  std::string data;
  ASSERT_EQ(Ask(file.cid, fs::FileReadMCProc, read, &response, {}, &data), 0);
  // Sealing adds 32 bytes to the 1,000 that were read.
  EXPECT_EQ(response.encryptedlength(), 1032u);
  EXPECT_EQ(response.datakey().key().size(), 32u);
  // Data can be written in the sealed form in which it was read.
  write.clear_shmsegid();
  write.clear_blockinfo();
  write.set_isremote(true);
  // This is 34,464, which is below 64 KiB, so the file's own id is the right one. It lies 1,696
  // bytes into a block, and the 1,000 bytes fit into the rest of it.
  write.set_offset(100000 % 65536);
  write.set_count(1000);
  write.add_blockinfo()->set_length(1000);
  // The sum is that of the plain text, although the message contains the sealed form.
  write.mutable_blockinfo(0)->set_crc(Sum(std::string(1000, 'm'), write.offset() % kBlock));
  write.set_encryptedlength(1032);
  *write.mutable_datakey() = response.datakey();
  ASSERT_EQ(Ask(file.cid, fs::FileWriteMCProc, write, &written, data), 0);
  EXPECT_EQ(Read(file, write.offset(), 2000), std::string(1000, 'm'));
}

TEST_F(ClusterFilesTest, SnapshotsKeepWhatWas) {
  fs::Fid file;
  ASSERT_EQ(Make(root_, "file", &file), 0);
  ASSERT_EQ(Write(file, 0, "before"), 0);
  fs::SnapVolumeV2Request request;
  fs::SnapVolumeResponse response;
  request.set_snapname("snap");
  request.set_rwrootcid(root_.cid);
  request.set_verifier(5);
  ASSERT_EQ(Ask(root_.cid, fs::SnapVolumeV2Proc, request, &response), 0);
  ASSERT_EQ(Ask(root_.cid, fs::SnapVolumeV2Proc, request, &response), EEXIST);  // sent again
  ASSERT_EQ(Write(file, 0, "after!"), 0);

  // The snapshot is in a container of its own, so the walk ends at its root, the second result.
  // The client has to continue from that node with the names that are left.
  const fs::PathWalkPlusResponse walk = Walk(root_, {".snapshot", "snap", "file"});
  ASSERT_EQ(walk.pstatus(), fs::WalkAbortedAtContainer);
  EXPECT_EQ(walk.presult(1).snapmap().rwcid(), root_.cid);
  const fs::PathWalkPlusResponse rest = Walk(walk.presult(1).node(), {"file"});
  ASSERT_EQ(rest.pstatus(), fs::WalkDone);
  EXPECT_EQ(Read(rest.presult(0).node(), 0, 100), "before");
  EXPECT_EQ(Write(rest.presult(0).node(), 0, "no"), EROFS);
}

TEST_F(ClusterFilesTest, WalksStopWhereOthersGoOn) {
  fs::Fid directory, elsewhere, file;
  ASSERT_EQ(MakeDirectory(root_, "d", &directory), 0);
  ASSERT_EQ(Make(directory, "f", &file), 0);
  // Makes the next directory land in another container, which the check below confirms.
  cluster_.Order("spread 1");
  ASSERT_EQ(MakeDirectory(directory, "other", &elsewhere), 0);
  ASSERT_NE(elsewhere.cid, directory.cid);
  fs::SymlinkRequest link;
  fs::SymlinkResponse linked;
  root_.CopyTo(link.mutable_parent());
  link.set_name("link");
  link.set_symname("d/f");
  ASSERT_EQ(Ask(root_.cid, fs::SymlinkProc, link, &linked), 0);

  const struct {
    std::vector<std::string> names;
    // Status 0 with an end other than `WalkDone` means that nothing is wrong, but the client must
    // go on by itself: follow the link, or ask the other container. `found` counts the results up
    // to there, including the object at which the walk stopped; a missing name has none.
    int status;
    fs::PathWalkStatus end;
    int found;
  } cases[] = {
      {{"d", "f"}, 0, fs::WalkDone, 2},
      {{"."}, 0, fs::WalkDone, 1},
      {{"d", "..", "d", ".", "f"}, 0, fs::WalkDone, 5},
      {{"d", "g", "h"}, ENOENT, fs::WalkAbortedOnError, 1},
      {{"d", "f", "g"}, ENOTDIR, fs::WalkAbortedOnError, 2},
      {{"link", "x"}, 0, fs::WalkAbortedAtSymlink, 1},
      {{"projects", "x"}, 0, fs::WalkAbortedAtVolLink, 1},
      {{"d", "other", "x"}, 0, fs::WalkAbortedAtContainer, 2},
      {{std::string(256, 'n')}, ENAMETOOLONG, fs::WalkAbortedOnError, 0},
  };
  for (const auto& c : cases) {
    const fs::PathWalkPlusResponse response = Walk(root_, c.names);
    EXPECT_EQ(response.status(), c.status) << c.names.back();
    EXPECT_EQ(response.pstatus(), c.end) << c.names.back();
    EXPECT_EQ(response.presult_size(), c.found) << c.names.back();
  }
  EXPECT_EQ(Walk(root_, {"projects"}).presult(0).attr().volname(), "vol.projects");
}

TEST_F(ClusterFilesTest, ListsInPages) {
  fs::Fid directory, file;
  ASSERT_EQ(MakeDirectory(root_, "d", &directory), 0);
  for (int i = 0; i < 1000; ++i) ASSERT_EQ(Make(directory, std::to_string(i), &file), 0);
  fs::ReaddirRequest request;
  directory.CopyTo(request.mutable_parent());
  request.set_bytecount(4096);
  std::vector<std::string> names;
  for (bool end = false; !end;) {
    fs::ReaddirResponse response;
    ASSERT_EQ(Ask(directory.cid, fs::ReaddirProc, request, &response), 0);
    // An empty page has no last entry to take the cookie from.
    ASSERT_GT(response.ent_size(), 0);
    // The limit of 4,096 may be passed slightly by the message as a whole.
    EXPECT_LE(response.ByteSizeLong(), 4200u);
    for (const fs::ReaddirEnt& entry : response.ent()) names.push_back(entry.name());
    // The cookie of the last entry tells where the next page starts.
    request.set_cookie(response.ent().rbegin()->cookie());
    end = response.eod();
  }
  // The 1,000 files, and the entries for the directory itself and its parent.
  ASSERT_EQ(names.size(), 1002u);
  EXPECT_EQ(names[1], "..");
  EXPECT_EQ(names[1001], "999");
}

TEST_F(ClusterFilesTest, RenamesAsUsual) {
  fs::Fid a, b, inner, file, ignored;
  ASSERT_EQ(MakeDirectory(root_, "a", &a), 0);
  ASSERT_EQ(MakeDirectory(root_, "b", &b), 0);
  ASSERT_EQ(MakeDirectory(a, "inner", &inner), 0);
  ASSERT_EQ(Make(a, "f", &file), 0);
  ASSERT_EQ(Make(b, "g", &ignored), 0);
  // Renaming a file to its own name succeeds and keeps it, as the cases below still find it.
  EXPECT_EQ(Rename(a, "f", a, "f"), 0);
  EXPECT_EQ(Rename(a, "none", b, "g"), ENOENT);
  // A directory can't be moved into one below it.
  EXPECT_EQ(Rename(root_, "a", inner, "a"), EINVAL);
  EXPECT_EQ(Rename(a, "f", a, "inner"), EISDIR);
  EXPECT_EQ(Rename(root_, "a", root_, "b"), ENOTEMPTY);
  EXPECT_EQ(Rename(a, "f", b, "g"), 0);
  // The file replaces g and keeps its id.
  EXPECT_EQ(fs::Fid(Walk(b, {"g"}).presult(0).node()), file);
  EXPECT_EQ(Walk(a, {"f"}).status(), ENOENT);
  uid_ = 2002;  // the root directory is like /tmp
  EXPECT_EQ(Rename(root_, "a", root_, "c"), EPERM);
  EXPECT_EQ(Make(a, "h", &ignored), EACCES);
}

TEST_F(ClusterFilesTest, ExpressionsGiveRightsBesidesTheMode) {
  fs::Fid directory, file, other;
  ASSERT_EQ(MakeDirectory(root_, "theirs", &directory), 0);
  ASSERT_EQ(Make(directory, "old", &file), 0);
  // Sets the expression as the owner, user 2001, and leaves `uid_` at 2002, so that what follows
  // is tried by the user who has no rights from the mode.
  const auto allow = [&](const fs::Fid& object, fs::FSAccessType type, const char* expression) {
    fs::SetXAttrRequest request;
    fs::SetXAttrResponse response;
    fs::FileACEs aces;
    aces.add_aces()->set_accesstype(type);
    aces.mutable_aces(0)->set_boolexp(expression);
    object.CopyTo(request.mutable_node());
    request.set_name("ace");
    request.set_value(aces.SerializeAsString());
    uid_ = 2001;
    EXPECT_EQ(Ask(object.cid, fs::SetXAttrProc, request, &response), 0);
    uid_ = 2002;
  };
  uid_ = 2002;
  EXPECT_EQ(Make(directory, "new", &other), EACCES);
  EXPECT_EQ(Write(file, 0, "x"), EACCES);
  // User 2002 isn't named here and passes through the group that `Ask` sends.
  allow(directory, fs::AceAddChild, " u:7 g:2002 |");
  EXPECT_EQ(Make(directory, "new", &other), 0);
  // The right to add names doesn't include the right to remove them.
  EXPECT_EQ(Rename(directory, "old", root_, "old"), EACCES);
  allow(directory, fs::AceDeleteChild, " u:2002 u:2001 ! &");
  // Setting an expression replaces the earlier ones, so the right to add is gone again.
  EXPECT_EQ(Make(directory, "newer", &other), EACCES);
  allow(file, fs::AceWrite, "p");
  EXPECT_EQ(Write(file, 0, "x"), 0);

  // Adding or removing a name changes the file's ctime.
  const auto changed = [&] {
    const fs::FileTimeMsg time = Attributes(file).ctime();
    // Waits after reading the time, so that a change made next gets a later one.
    usleep(1000);
    return std::pair(time.sec(), time.husec());
  };
  const auto before = changed();
  EXPECT_EQ(Rename(directory, "old", root_, "old"), 0);
  const auto moved = changed();
  EXPECT_GT(moved, before);
  fs::HardLinkRequest link;
  fs::HardLinkResponse linked;
  file.CopyTo(link.mutable_sourcefid());
  root_.CopyTo(link.mutable_targetdirfid());
  link.set_linkname("second");
  EXPECT_EQ(Ask(root_.cid, fs::HardLinkProc, link, &linked), 0);
  EXPECT_GT(changed(), moved);
}

TEST_F(ClusterFilesTest, KeepsOrderedMaps) {
  fs::CreateKvstoreRequest create;
  fs::CreateKvstoreResponse created;
  root_.CopyTo(create.mutable_parent());
  create.set_name("store");
  create.mutable_sattr()->set_keytype(fs::LongKey);
  ASSERT_EQ(Ask(root_.cid, fs::CreateKvstoreProc, create, &created), 0);
  const fs::Fid store = created.child();
  EXPECT_EQ(Ask(root_.cid, fs::CreateKvstoreProc, create, &created), EEXIST);
  EXPECT_EQ(fs::Fid(created.child()), store);
  EXPECT_EQ(Attributes(store).size(), 0u);

  fs::KvStoreMultiopRequest change;
  fs::KvStoreMultiopResponse changed;
  // Adds the keys in falling order, so the scan shows that the store sorts them. The shift puts
  // them beyond 32 bits.
  for (uint64_t key = 10; key > 0; --key) {
    fs::KvMutationMsg* const one = change.add_kvmutationmsg();
    one->set_setop(true);
    store.CopyTo(one->mutable_kvsetmsg()->mutable_fid());
    one->mutable_kvsetmsg()->mutable_key()->set_type(fs::LongKey);
    one->mutable_kvsetmsg()->mutable_key()->set_longkey(key << 32);
    one->mutable_kvsetmsg()->set_value(std::to_string(key));
  }
  // The last change gets a key of the wrong type. The nine valid ones before it must not be
  // applied either.
  change.mutable_kvmutationmsg(9)->mutable_kvsetmsg()->mutable_key()->set_type(fs::UintKey);
  EXPECT_EQ(Ask(store.cid, fs::KvMultiopProc, change, &changed), EINVAL);
  EXPECT_EQ(Attributes(store).size(), 0u) << "all or none";
  change.mutable_kvmutationmsg(9)->mutable_kvsetmsg()->mutable_key()->set_type(fs::LongKey);
  EXPECT_EQ(Ask(store.cid, fs::KvMultiopProc, change, &changed), 0);

  cluster_.Order("stores 3 0 1");
  fs::KvstoreScanRequest scan;
  fs::KvstoreScanResponse part;
  store.CopyTo(scan.mutable_fid());
  *scan.mutable_endkey() = change.kvmutationmsg(2).kvsetmsg().key();
  std::string values;
  int status;
  // ENOSPC means that the part is full and more follows; its cookie is then the start of the next.
  // The first scan has no start key and begins at the lowest.
  do {
    status = Ask(store.cid, fs::KvstoreScanProc, scan, &part);
    for (const fs::KvMsg& entry : part.kvmsg()) values += entry.value();
    *scan.mutable_startkey() = part.cookie();
  } while (status == ENOSPC);
  EXPECT_EQ(status, 0);
  // The end key comes from the third change, key 8, and is itself included.
  EXPECT_EQ(values, "12345678");
}

TEST_F(ClusterFilesTest, ServesManyAtOnce) {
  fs::Fid shared;
  ASSERT_EQ(MakeDirectory(root_, "shared", &shared), 0);
  std::vector<std::thread> threads;
  for (int i = 0; i < 8; ++i) {
    // Each thread has a `Client` of its own, and copies the port instead of using the fixture's
    // client.
    threads.emplace_back([&, i, zuve = cluster_.Port("zuve0")] {
      Client client(zuve);
      const std::string name = std::to_string(i);
      for (int round = 0; round < 30; ++round) {
        fs::Fid file, again;
        ASSERT_EQ(client.Make(shared, name, &file), 0);
        // Long enough to go beyond the first 64 KiB, so each file also needs the id of a chunk.
        const std::string bytes(100000, static_cast<char>('a' + i));
        ASSERT_EQ(client.Write(file, 0, bytes), 0);
        ASSERT_TRUE(client.Read(file, 0, bytes.size()) == bytes);
        ASSERT_EQ(client.Make(shared, name, &again), EEXIST);
        ASSERT_EQ(again, file);
        // Frees the thread's name for the next round, while all threads compete for the target.
        ASSERT_EQ(client.Rename(shared, name, shared, "all"), 0);  // may replace another's file
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
}

TEST_F(ClusterFilesTest, AnotherReplicaTakesOver) {
  fs::Fid file;
  ASSERT_EQ(Make(root_, "file", &file), 0);
  RawClient replica(cluster_.Port("fs1"));
  fs::SetattrRequest change;
  fs::SetattrResponse changed;
  file.CopyTo(change.mutable_node());
  // Set by hand, as this request doesn't pass through `Client::Ask`.
  change.mutable_creds()->set_uid(0);
  // A replica that isn't the master refuses changes.
  EXPECT_EQ(replica.Ask(fs::FileServerProgramId, fs::SetattrProc, change, &changed), ESRCH);

  fs::zuve::ContainerLookupRequest lookup;
  fs::zuve::ContainerLookupResponse found;
  lookup.add_containerid(root_.cid);
  ASSERT_EQ(zuve_.Ask(fs::ZuveProgramId, fs::zuve::ContainerLookupProc, lookup, &found), 0);
  fs::zuve::ContainerOnFileServerFailRequest request;
  fs::zuve::ContainerOnFileServerFailResponse response;
  request.set_containerid(root_.cid);
  // The report names the server that failed, which is the current master.
  request.set_serverid(found.containers(0).mserver().serverid());
  // It lives, and remains the master.
  EXPECT_EQ(
      zuve_.Ask(fs::ZuveProgramId, fs::zuve::ContainerOnFileServerFailProc, request, &response),
      EAGAIN);
  EXPECT_EQ(response.container().mserver().hostname(), "fs0");
  cluster_.Stop("fs0");

  // The second zuve refuses to decide on a new master, even though the old one is now down.
  RawClient second(cluster_.Port("zuve1"));
  EXPECT_EQ(
      second.Ask(fs::ZuveProgramId, fs::zuve::ContainerOnFileServerFailProc, request, &response),
      EROFS);
  ASSERT_EQ(
      zuve_.Ask(fs::ZuveProgramId, fs::zuve::ContainerOnFileServerFailProc, request, &response), 0);
  EXPECT_EQ(response.container().mserver().hostname(), "fs1");
  EXPECT_EQ(response.container().unreachableservers_size(), 1);
  // The request that the replica refused before succeeds on the same connection.
  EXPECT_EQ(replica.Ask(fs::FileServerProgramId, fs::SetattrProc, change, &changed), 0);
}

}  // namespace
}  // namespace vexa::test
