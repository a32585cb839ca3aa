/*
 * Keeps a list of ZUVE nodes for each of up to eight clusters in a binary file of fixed size.
 * Reading checks the whole image, finds the cluster's record and unpacks it. Writing reads the
 * image again, changes one record and replaces the file, so that the records of other clusters
 * survive. A missing or invalid file counts as an empty one.
 */
#include "fs/client/fileclient/cc/servers/unreachable_zuves.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <iterator>
#include <memory>

#include "fs/common/newfile.h"
#include "fs/common/tracepoint.h"
#include "fs/common/util.h"

namespace vexa::fs {

namespace {

constexpr char kFolder[] = "/tmp";
constexpr uint32_t kClusters = 8;
constexpr size_t kMaxName = 256;

// The file's layout, which other versions of this library share.
struct ZuveIpPortInfo {
  static constexpr int kMaxIps = 100;
  static constexpr int kMaxZuves = 50;

  IpAddr zuveIps[kMaxIps];  // the addresses of all nodes, one node after the other
  uint64_t unused[kMaxZuves];
  int32_t numIpsPerZuve[kMaxZuves];
  uint32_t zuvePort[kMaxZuves];
  int32_t numZuves;
  int32_t numAdditionalIpPorts;
};
// 100 addresses of 24 bytes, 50 unused words of 8, two arrays of 50 times 4 and two counters of 4
// bytes: 2400 + 400 + 400 + 8.
static_assert(sizeof(ZuveIpPortInfo) == 3208);

struct ClusterRecord {
  char clusterName[kMaxName + 1];
  // The name takes 257 bytes with its terminator; 7 more put the next member at offset 264, a
  // multiple of 8.
  char alignment[7];
  ZuveIpPortInfo zuveIpPortInfo;
};
static_assert(sizeof(ClusterRecord) == 3472);

struct Image {
  uint32_t numClusters;
  int32_t lastUsedClusterIdx;  // the next to be replaced when all are in use
  ClusterRecord cluster[kClusters];

  // Relies on numClusters being at most kClusters, which ReadImage ensures. The comparison
  // includes the terminator, so a name doesn't match a longer one that begins with it, and it
  // stops at the end of the field even if the file's name has no terminator.
  ClusterRecord* Find(const std::string& name) {
    const auto end = cluster + numClusters;
    const auto found = std::find_if(cluster, end, [&](const ClusterRecord& r) {
      return name.size() <= kMaxName && strncmp(r.clusterName, name.c_str(), kMaxName + 1) == 0;
    });
    return found == end ? nullptr : found;
  }
};
static_assert(sizeof(Image) == 27784);

bool Unpack(const ZuveIpPortInfo& info, UnreachableZuves::Record* record) {
  if (info.numZuves < 0 || info.numZuves > info.kMaxZuves || info.numAdditionalIpPorts < 0 ||
      info.numAdditionalIpPorts >= info.kMaxZuves) {
    return false;
  }
  record->additionalPorts = info.numAdditionalIpPorts;
  const IpAddr* ip = info.zuveIps;
  for (int i = 0; i < info.numZuves; ++i) {
    const int32_t numIps = info.numIpsPerZuve[i];
    // Compares with the room that is left before moving the pointer. After nodes with 60 and 30
    // addresses, 10 are left, so a count of 11 makes the record invalid.
    if (numIps < 0 || numIps > info.zuveIps + info.kMaxIps - ip) return false;
    ZuveAddress zuve{.port = static_cast<uint16_t>(info.zuvePort[i]), .reachable = false};
    std::copy_if(ip, ip + numIps, std::back_inserter(zuve.ips),
                 [](const IpAddr& a) { return a.valid(); });
    record->zuves.push_back(std::move(zuve));
    // Moves past the invalid addresses too, or the next node would begin at the wrong place.
    ip += numIps;
  }
  return true;
}

// Stores as many nodes as there is room for.
void Pack(const UnreachableZuves::Record& record, ZuveIpPortInfo* info) {
  // The limit matches the check in Unpack, which rejects 50 and more. The nodes are counted up
  // from numZuves, so the caller has to pass a zeroed record.
  info->numAdditionalIpPorts = std::min(record.additionalPorts, info->kMaxZuves - 1);
  IpAddr* ip = info->zuveIps;
  for (const ZuveAddress& zuve : record.zuves) {
    const auto numIps = static_cast<int32_t>(zuve.ips.size());
    // A node is never split: the first that doesn't fit ends the list, even if a later one were
    // small enough.
    if (info->numZuves == info->kMaxZuves || numIps > info->zuveIps + info->kMaxIps - ip) return;
    ip = std::copy(zuve.ips.begin(), zuve.ips.end(), ip);
    info->numIpsPerZuve[info->numZuves] = numIps;
    info->zuvePort[info->numZuves++] = zuve.port;
  }
}

// All zeros when there is no such file or it isn't valid.
std::unique_ptr<Image> ReadImage(const std::string& file) {
  auto image = std::make_unique<Image>();
  // O_NONBLOCK: a pipe of that name must not block us.
  const int fd = open(file.c_str(), O_RDONLY | O_CLOEXEC | O_NOFOLLOW | O_NONBLOCK);
  if (fd < 0) return image;
  struct stat st;
  const bool whole = fstat(fd, &st) == 0 && S_ISREG(st.st_mode) &&
                     st.st_size == static_cast<off_t>(sizeof(Image)) &&
                     read(fd, static_cast<void*>(image.get()), sizeof(Image)) ==
                         static_cast<ssize_t>(sizeof(Image));
  close(fd);
  // These limits let Find and Write index the clusters without further checks. A partly read image
  // is dropped for a fresh one.
  if (!whole || image->numClusters > kClusters || image->lastUsedClusterIdx < 0 ||
      image->lastUsedClusterIdx >= static_cast<int32_t>(kClusters)) {
    return std::make_unique<Image>();
  }
  // Anyone can make a file that isn't there, so strangers' only change the order of known nodes.
  if (!IsTrustedOwner(st.st_uid)) {
    for (ClusterRecord& record : image->cluster) record.zuveIpPortInfo.numAdditionalIpPorts = 0;
  }
  return image;
}

}  // namespace

std::string UnreachableZuves::FileOf(bool hostStatsLocal) {
  std::string file = std::string(kFolder) + "/unreachableZuves";
  // Without hostStatsLocal each user has a separate file, such as /tmp/unreachableZuves.1000 for
  // user ID 1000.
  if (!hostStatsLocal) file += "." + std::to_string(getuid());
  return file;
}

bool UnreachableZuves::Record::Has(const ZuveAddress& zuve) const {
  // The port and at least one address have to agree; a node without addresses matches nothing.
  return std::any_of(zuves.begin(), zuves.end(), [&](const ZuveAddress& known) {
    return known.port == zuve.port &&
           std::find_first_of(known.ips.begin(), known.ips.end(), zuve.ips.begin(), zuve.ips.end(),
                              [](const IpAddr& a, const IpAddr& b) { return a.Equals(b); }) !=
               known.ips.end();
  });
}

UnreachableZuves::Record UnreachableZuves::Read() const {
  Record record;
  const std::unique_ptr<Image> image = ReadImage(file_);
  const ClusterRecord* mine = image->Find(clusterName_);
  // A cluster without a record gives an empty result and no warning. If unpacking fails, some
  // nodes may already have been added, so the whole record is dropped.
  if (mine && !Unpack(mine->zuveIpPortInfo, &record)) {
    TRACE(Cidcache, WARN, "unreachableZuveInfo corrupted in disk");
    return {};
  }
  return record;
}

bool UnreachableZuves::Differs(const Record& record) const {
  const auto addresses = [](const Record& r) {
    std::vector<IpAddr> all;
    for (const ZuveAddress& zuve : r.zuves) {
      all.insert(all.end(), zuve.ips.begin(), zuve.ips.end());
    }
    return all;
  };
  const Record known = Read();
  // The addresses of all nodes are compared as one list in any order; ports and the grouping by
  // node don't count.
  const std::vector<IpAddr> a = addresses(known), b = addresses(record);
  return known.additionalPorts != record.additionalPorts ||
         !std::is_permutation(a.begin(), a.end(), b.begin(), b.end(),
                              [](const IpAddr& x, const IpAddr& y) { return x.Equals(y); });
}

int UnreachableZuves::Write(const Record& record) const {
  if (clusterName_.size() > kMaxName) return ENAMETOOLONG;
  const std::unique_ptr<Image> image = ReadImage(file_);
  ClusterRecord* mine = image->Find(clusterName_);
  if (!mine) {
    // Only moves once all eight places are taken: after place 7 is replaced, the next is 0.
    int32_t& next = image->lastUsedClusterIdx;
    if (image->numClusters < kClusters) {
      mine = &image->cluster[image->numClusters++];
    } else {
      mine = &image->cluster[next];
      next = (next + 1) % static_cast<int32_t>(kClusters);
    }
  }
  // Removes the former cluster's data, ends the name that is copied without its terminator, and
  // lets Pack count from 0.
  memset(static_cast<void*>(mine), 0, sizeof(*mine));
  memcpy(mine->clusterName, clusterName_.c_str(), clusterName_.size());
  Pack(record, &mine->zuveIpPortInfo);

  NewFile file(file_);
  int err = file.Write({reinterpret_cast<const char*>(image.get()), sizeof(Image)});
  // All users may read it, whatever the umask.
  if (!err && fchmod(file.fd(), 0644) != 0) err = errno;
  // Reached only if the content and the mode are in place; after an earlier error the old file
  // stays.
  if (!err) err = file.Replace();
  if (err) TRACE(Cidcache, ERROR, "Failed to write to file:%s err: %d", file_.c_str(), err);
  return err;
}

int64_t UnreachableZuves::ModTime() const {
  struct stat st;
  // In whole seconds, so two writes within one second can look the same; 0 if the file can't be
  // examined.
  return stat(file_.c_str(), &st) ? 0 : st.st_mtim.tv_sec;
}

}  // namespace vexa::fs
