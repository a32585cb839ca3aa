// Requests that the object-store gateway makes itself, and what it learns of its host.

#include <sys/ipc.h>
#include <sys/shm.h>

#include <cerrno>
#include <cstring>
#include <string>
#include <thread>
#include <vector>

#include "fs/common/stats.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/fileserver_procs.h"
#include "fs/proto/programs.h"
#include "fs/proto/zuve.pb.h"
#include "fs/proto/zuve_procs.h"
#include "tests/support/fasttime.h"
#include "tests/support/hosttest.h"
#include "tests/support/storedfile.h"

namespace vexa::test {
namespace {

// Sends serialized requests through the gateway's tables of calls and checks the replies as the
// gateway would see them. Getattr and AskZuve build the bytes, wait for the end of the call and
// leave the reply in a Copied, whose count shows how often a reply was delivered. The tests inject
// refusals, cut replies and a server restart, and expect one reply for each request all the same.
// Others look up and assign containers, list the interfaces of the host and map the shared
// statistics.
class HostRequestsTest : public HostTest {
 protected:
  // Gets the file's attributes with a request made of plain bytes.
  static int Getattr(const fs::Fid& fid, Copied* reply) {
    fs::GetattrRequest request;
    fid.CopyTo(request.mutable_node());
    EXPECT_EQ(client().AddCredentials(request.mutable_creds()), 0);
    const std::string bytes = request.SerializeAsString();
    const ::Fid hostFid = fs::HostFidOf(fid);
    return Ask(gniFileClientCalls.sendRequestToBrenn, fs_, &hostFid, int{fs::FileServerProgramId},
               int{fs::GetattrProc}, bytes.data(), static_cast<int>(bytes.size()), &Copied::Take,
               reply);
  }
  template <typename Message>
  static int AskZuve(int procedure, const Message& request, Copied* reply) {
    const std::string bytes = request.SerializeAsString();
    return Ask(gniProxyCalls.sendRequestToZuve, fs_, int{fs::ZuveProgramId}, procedure,
               bytes.data(), static_cast<int>(bytes.size()), &Copied::Take, reply);
  }
};

TEST_F(HostRequestsTest, OneReplyWhileTheServerMovesAndStops) {
  const FastTime fast;
  const fs::InodeRef file = NewFile(client());
  const fs::Fid fid = file->primaryFid();
  Copied first;
  ASSERT_EQ(Getattr(fid, &first), 0);
  EXPECT_EQ(first.count, 1);
  EXPECT_EQ(first.As<fs::GetattrResponse>().attr().type(), fs::FTRegular);

  // The server answers that it hasn't got the container, then nothing, and then it is gone.
  cluster_->Inject({.procedure = fs::GetattrProc, .times = 2, .status = ENODEV});
  cluster_->Inject({.procedure = fs::GetattrProc, .cut = 0});
  // Runs beside the loop below, so that some requests may meet a server that is stopping, gone or
  // just back.
  std::thread stops([] {
    cluster_->Stop("fs0");
    cluster_->Start("fs0");
  });
  for (int i = 0; i < 20; ++i) {
    // A new Copied for each turn, so a count of 1 means that retries inside the library delivered
    // nothing twice.
    Copied reply;
    ASSERT_EQ(Getattr(fid, &reply), 0);
    EXPECT_EQ(reply.count, 1);
    EXPECT_EQ(reply.As<fs::GetattrResponse>().status(), 0);
  }
  stops.join();

  // The gateway also reads the replies of refused requests.
  Copied refused;
  // The same inode number with another uniq names a file that isn't there. The error is returned
  // and the reply is delivered, too.
  EXPECT_EQ(Getattr({fid.cid, fid.cinum, fid.uniq + 1}, &refused), ESTALE);
  EXPECT_EQ(refused.count, 1);
  Copied empty;
  cluster_->Inject({.procedure = fs::GetattrProc, .body = ""});
  EXPECT_EQ(Getattr(fid, &empty), EPROTO);
  // A reply that can't be used ends in EPROTO and must not reach the gateway.
  EXPECT_EQ(empty.count, 0);
}

TEST_F(HostRequestsTest, Zuve) {
  const FastTime fast;
  fs::zuve::VolumeLookupRequest request;
  request.set_volumename("nobody's");
  Copied reply;
  // The gateway reads the status itself.
  EXPECT_EQ(AskZuve(fs::zuve::VolumeLookupProc, request, &reply), 0);
  EXPECT_EQ(reply.count, 1);
  EXPECT_EQ(reply.As<fs::zuve::VolumeLookupResponse>().status(), ENOENT);
  constexpr int kTooLarge = 1 << 16 | fs::zuve::VolumeLookupProc;  // cut, it would be valid
  // The number has to be checked while it is still an int: its low 16 bits alone are the lookup
  // procedure.
  EXPECT_EQ(AskZuve(kTooLarge, request, &reply), EINVAL);
  // A node that isn't the master, or loses the reply, doesn't end the request.
  cluster_->Inject({.procedure = fs::zuve::VolumeLookupProc, .status = EROFS});
  cluster_->Inject({.procedure = fs::zuve::VolumeLookupProc, .cut = 0});
  Copied again;
  EXPECT_EQ(AskZuve(fs::zuve::VolumeLookupProc, request, &again), 0);
  EXPECT_EQ(again.count, 1);
}

TEST_F(HostRequestsTest, Containers) {
  // The assignment below needs a volume id, which is found by looking up the container of the root
  // directory.
  const uint32_t root = client().GetRootFid().cid;
  fs::zuve::ContainerLookupRequest lookup;
  lookup.add_containerid(static_cast<int32_t>(root));
  Copied found;
  ASSERT_EQ(AskZuve(fs::zuve::ContainerLookupProc, lookup, &found), 0);
  const auto volume =
      static_cast<uint32_t>(found.As<fs::zuve::ContainerLookupResponse>().containers(0).volumeid());

  struct Answer {
    uint8_t* bytes = nullptr;
    int length = 0;
    fs::zuve::ContainerAssignResponse message;
    Completion done;
  } answer;
  ::IpAddr writer = {};
  writer.address.ipv4 = 0x0a010203;
  writer.family = AF_INET;
  cluster_->Log();
  gniProxyCalls.containerAssign(
      fs_, volume, true, &writer, 9, &answer.bytes, &answer.length,
      [](void* arg, int err) {
        auto* const a = static_cast<Answer*>(arg);
        // Parsed inside the callback and before Run, so the test reads only its own message
        // afterwards and not the bytes of the library.
        EXPECT_TRUE(a->message.ParseFromArray(a->bytes, a->length));
        Completion::Run(&a->done, err);
      },
      &answer);
  ASSERT_EQ(answer.done.Wait(), 0);
  EXPECT_GT(answer.message.containers_size(), 0);
  const auto sent = cluster_->Requests(fs::ZuveProgramId, fs::zuve::ContainerAssignProc);
  ASSERT_FALSE(sent.empty());  // several, until the master is found
  // The last request is the one that was answered, and it must carry the port given to the call.
  EXPECT_EQ(sent.back().As<fs::zuve::ContainerAssignRequest>().client().port(), 9);
  // An unknown volume ends with ENOENT, and the call has to bear null for the writer and for both
  // results.
  EXPECT_EQ(Ask(gniProxyCalls.containerAssign, fs_, 12345u, false, nullptr, 0u, nullptr, nullptr),
            ENOENT);
}

TEST_F(HostRequestsTest, ThisHost) {
  Copied interfaces;
  EXPECT_EQ(Ask(gniFileClientCalls.getInterfaces, fs_, &Copied::Take, &interfaces), 0);
  EXPECT_EQ(interfaces.count, 1);
  interfaces.As<fs::ListInterfaceInfo>();
  EXPECT_EQ(Ask(gniFileClientCalls.getVipInterfaces, fs_, &Copied::Take, &interfaces), 0);
  // Two, because the same Copied has taken the replies of both calls.
  EXPECT_EQ(interfaces.count, 2);
  EXPECT_EQ(Ask(gniFileClientCalls.sendRequestToLocalService, fs_, uint16_t{1}, 28, 1, nullptr, 0,
                &Copied::Take, &interfaces),
            EINVAL);

  uint64_t stats = 0, again = 0;
  gniZELKStatsCalls.initZELKStats(&stats);
  gniZELKStatsCalls.initZELKStats(&again);
  // A second call must give the same memory again rather than a new piece.
  EXPECT_EQ(stats, again);
  // Writing shows that the returned number is an address that this process may write to.
  memset(reinterpret_cast<void*>(stats), 1, 272);
  // The memory would outlive the test.
  shmctl(shmget(fs::Stats::GetBrennPort(), 0, 0), IPC_RMID, nullptr);
}

}  // namespace
}  // namespace vexa::test
