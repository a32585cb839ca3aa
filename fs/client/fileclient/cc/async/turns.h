// The rules by which jobs that wait for servers get their turn, without threads, locks or clocks.
//
//  1. At each server, LaneLimits::ofServer jobs may run. Every 10 ms, those that still run cease
//     to count: so a server that takes longer gets more threads, and a quick one doesn't.
//  2. A server where 64 jobs run may be silent, and while 1,024 run at all servers together, so may
//     one that has its share of them. There, only containers without a running job begin one: up to
//     64 after each job that ends, or a single one if 1,024 run there. While none ends, one begins
//     each second, or every ten if 256 run there or 1,024 in all, because another server may have
//     taken its container over, and only a request finds out.
//  3. When processors are short, all servers look slow. So while 32 new jobs run, a server where
//     ofServer jobs run, or its share of 256, gets another one only if none counts there by rule 1.
//     While 512 new ones run, none begins. Time is cut into pieces of 40 ms, and a job is new in
//     the piece in which it began.
//
// A server's share is what each would get if all that have jobs got the same, but at least one.
//
// Within these limits servers take turns, and so do the containers of each. At a server where 32
// jobs run, every second turn goes to the container that came last: all before it may hang. A
// container that has a running job comes next once it has waited four times as long as the others.
#pragma once

#include <compare>
#include <cstdint>
#include <deque>
#include <map>
#include <utility>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/common/linkedlist.h"
#include "fs/common/workarea.h"

namespace vexa::fs {

struct LaneLimits {
  int ofContainer;    // how many of its jobs run at the same time
  int ofServer = 32;  // see rule 1. With 1, jobs begin one after the other, unless one takes 100 ms
};

// A lane has the jobs of one container at one server.
class Turns {
  struct Lane;
  struct Server;

 public:
  struct LaneKey {
    VexClient* client = nullptr;
    int server = 0;
    // 0: several containers, or none yet. Such a lane has no limit of its own, unless its jobs need
    // no server. Urgent(cid): its urgent jobs.
    uint32_t cid = 0;
    auto operator<=>(const LaneKey&) const = default;
  };
  // Stands for the container's urgent jobs in place of its id: see ContainerLanes::Run.
  static uint32_t Urgent(uint32_t cid) { return ~cid; }
  static bool IsUrgent(uint32_t cid) { return cid > INT32_MAX; }
  static uint32_t ContainerOf(uint32_t cid) { return IsUrgent(cid) ? ~cid : cid; }
  struct Place {  // what a job takes while it runs
    Lane* lane = nullptr;
    uint32_t tick = 0;  // when it began
  };

  explicit Turns(const LaneLimits& limits) : limits_(limits) {}
  void Limit(const LaneLimits& limits) { limits_ = limits; }

  void Add(const LaneKey& key, GlobalDispatchWA* job);
  void End(const Place& place);
  // A running job goes on in another lane of the same server. False if it has to wait there.
  bool Move(Place* place, const LaneKey& key);
  static const LaneKey& KeyOf(const Place& place) { return place.lane->key; }

  // The next job that may begin, or null. To be called until then after each change.
  GlobalDispatchWA* Next(Place* place);
  // To be called after kTickMs while NeedsTick, and each second while jobs wait.
  void Tick();
  void Second();
  bool NeedsTick() const { return numWaiting_ > 0 && (numNew_ > 0 || limits_.ofServer == 1); }
  static constexpr int kTickMs = 10;

  bool HasWaiting() const { return numWaiting_ > 0; }
  // Takes all waiting jobs away, those first whose turn would have come first.
  std::deque<std::pair<LaneKey, StepList>> TakeWaiting();

  // For jobs that have yet to find out for which server they will wait. There, 256 may hang.
  static constexpr int kNoServer = -2;

 private:
  struct Lane {
    LaneKey key;
    Server* server = nullptr;
    int running = 0;
    StepList waiting;
    uint64_t turn = 0;    // turn_ when it came, or when its last job began
    ListLink<Lane> link;  // Server::idle or busy
  };
  struct Server {
    int running = 0;
    int counting = 0;   // by rule 1
    uint32_t tick = 0;  // when the last job began
    int allowed = 0;    // by rule 2
    bool takesLast = false, isNone = false;
    // Lanes with waiting jobs that aren't full; first `idle`, those without a running job.
    LinkedList<Lane, &Lane::link> idle, busy;
    ListLink<Server> link;  // line_

    bool HasWaiting() const { return !idle.Empty() || !busy.Empty(); }
  };

  Lane* LaneOf(const LaneKey& key);
  static bool IsLimited(const LaneKey& key);
  void Line(Lane* lane);  // if it has waiting jobs and isn't full
  void Line(Server* server);
  void Leave(Lane* lane);
  int ShareOf(int jobs, int most) const;       // a server's share, up to `most`
  bool IsCrowded(const Server& server) const;  // rule 2 applies

  LaneLimits limits_;
  std::map<LaneKey, Lane> lanes_;                         // those with jobs
  std::map<std::pair<VexClient*, int>, Server> servers_;  // those with jobs
  // Servers that may have room. Next takes out those that have none. Line puts a server back when a
  // job comes or ends there, and all of them with each Tick and Second.
  LinkedList<Server, &Server::link> line_;
  int numRunning_ = 0, numWaiting_ = 0;
  int numNew_ = 0;     // of the running ones, see rule 3
  uint64_t turn_ = 0;  // grows with each lane that comes, and each job that begins
  uint32_t tick_ = 0, second_ = 0;
};

}  // namespace vexa::fs
