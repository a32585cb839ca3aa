/*
 * Keeps one list of referred servers for the whole process and passes it to a helper program every
 * 600 seconds. SetReferrals swaps in a new set under referralMtx. The periodic task copies the
 * list under the same lock, but runs the program after releasing it, so a slow run doesn't hold up
 * SetReferrals.
 */
#include "fs/client/fileclient/cc/node/referrals.h"

#include <signal.h>
#include <spawn.h>
#include <sys/wait.h>

#include <algorithm>
#include <cerrno>
#include <utility>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/client_threads.h"
#include "fs/common/mutex.h"
#include "fs/common/tracepoint.h"
#include "fs/common/util.h"

namespace vexa::fs {

static constexpr int kFetchExportsSec = 600;

static Mutex referralMtx;
static std::unique_ptr<ReferralSet>& Current() VEXA_REQUIRES(referralMtx) {
  // Never freed, so a thread that still runs while the process exits doesn't find it destroyed.
  static auto* referrals = new std::unique_ptr<ReferralSet>;
  return *referrals;
}

ReferralSet::ReferralSet(std::vector<Referral> servers) : list(std::move(servers)) {
  // The pointers lead into the strings of `list`, so they are valid only while this set lives and
  // its strings stay unchanged.
  for (Referral& server : list) {
    names.push_back(server.name.data());
    ips.push_back(server.ips.data());
  }
}

void SetReferrals(std::unique_ptr<ReferralSet> referrals) {
  MutexLock lock(referralMtx);
  // The former set is now in the parameter and is destroyed with it, which ends the life of its
  // arrays.
  Current().swap(referrals);
}

std::string ReferralList(const std::vector<Referral>& referrals) {
  constexpr size_t kMaxReferrals = 16;
  std::string list;
  for (size_t i = 0; i < std::min(referrals.size(), kMaxReferrals); ++i) {
    if (i > 0) list += ',';
    list += referrals[i].name + "," + referrals[i].ips.substr(0, referrals[i].ips.find(','));
  }
  return list;
}

// Runs a program and waits for its end. 0 or an errno.
static int RunProgram(std::vector<std::string> words) {
  std::vector<char*> argv;
  for (std::string& word : words) argv.push_back(word.data());
  argv.push_back(nullptr);
  // This thread blocks signals, but the program shouldn't.
  sigset_t none;
  sigemptyset(&none);
  posix_spawnattr_t attr;
  posix_spawnattr_init(&attr);
  posix_spawnattr_setsigmask(&attr, &none);
  posix_spawnattr_setflags(&attr, POSIX_SPAWN_SETSIGMASK);
  pid_t pid = -1;
  const int err = posix_spawn(&pid, argv[0], nullptr, &attr, argv.data(), environ);
  posix_spawnattr_destroy(&attr);
  if (err) return err;
  // A signal may interrupt the wait, which then starts again. The exit status isn't read, so 0
  // doesn't mean that the program succeeded.
  while (waitpid(pid, nullptr, 0) < 0 && errno == EINTR) {
  }
  return 0;
}

void StartReferralMonitor(VexClient& client, const std::string& extnfsInfoPath) {
  client.threads().StartPeriodic("ReferralMonitor", kFetchExportsSec, [extnfsInfoPath] {
    std::vector<Referral> referrals;
    {
      MutexLock lock(referralMtx);
      if (Current()) referrals = Current()->list;
    }
    if (referrals.empty()) return;
    const std::string program = VexaHome() + "/server/getexportsinfo";
    if (const int err = RunProgram({program, extnfsInfoPath, "30", ReferralList(referrals)})) {
      TRACE(Client, ERROR, "Error executing %s numRefs %u, error %d", program.c_str(),
            static_cast<unsigned>(referrals.size()), err);
    }
  });
}

}  // namespace vexa::fs
