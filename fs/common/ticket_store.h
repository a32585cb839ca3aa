// Where a Security object keeps its keys and tickets. Only its own sources use this.
#pragma once

#include <sys/stat.h>

#include <array>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "fs/common/mutex.h"
#include "fs/proto/security.pb.h"

namespace vexa::fs {

// Any thread may call both classes. Functions return 0 or an errno; types that don't exist give
// EINVAL.

class KeyStore {
 public:
  int GetKey(ServerKeyType type, Key* key);
  int SetKey(ServerKeyType type, const Key& key);

 private:
  Mutex mtx_;
  std::array<std::optional<Key>, ServerKeyTypeMax> keyInfo_ VEXA_GUARDED_BY(mtx_);
};

// Tickets are replaced and never removed. One file is watched: lookups read it again when it has
// changed. It is read and examined without the lock that lookups need.
class TicketAndKeyStore {
 public:
  int SetTicketAndKey(ServerKeyType type, const char* cluster, const TicketAndKey& ticket);
  int GetTicketAndKeyForCluster(ServerKeyType type, const char* cluster, TicketAndKey* out);
  int GetTicketAndKeyEntry(ServerKeyType type, int index, std::string* cluster, TicketAndKey* out);
  void UseClusterTicketAsServerTicket();

  // Stores the tickets of a file, up to the first bad line.
  int LoadFile(const std::string& path);
  // The same, and watches the file from now on unless that failed.
  int LoadAndWatchFile(const std::string& path);
  // -1 when no file is watched or it is gone.
  time_t WatchedFileTime();
  bool WatchedFileChanged();

 private:
  struct Entry {
    std::optional<std::string> cluster;
    TicketAndKey ticket;
  };
  // Tells two versions of a file apart.
  struct FileVersion {
    ino_t inode = 0;
    off_t size = 0;
    int64_t mtimeNs = 0;
    bool operator==(const FileVersion&) const = default;
  };
  struct WatchedFile {
    std::string path;
    FileVersion loaded;  // the version before it was read; all zeros: not read yet
    // The file was so new when it was read that another change within the same tick of the file
    // system's clock would look the same. So later lookups read it again.
    bool fresh = false;
  };

  static bool GetVersion(const std::string& path, FileVersion* version);
  std::shared_ptr<const WatchedFile> Watched();
  bool MustReadWatchedFile();
  int ReadWatchedFile();
  int Load(const std::string& path, bool watch) VEXA_REQUIRES(loadMtx_);
  int Find(ServerKeyType type, const char* cluster, TicketAndKey* out);
  int FindEntry(ServerKeyType type, int index, std::string* cluster, TicketAndKey* out);

  Mutex loadMtx_;  // one file is read at a time; taken before mtx_
  Mutex mtx_;
  std::array<std::vector<Entry>, ServerKeyTypeMax> ticketAndKeyInfo_
      VEXA_GUARDED_BY(mtx_);                                       // newest last
  std::shared_ptr<const WatchedFile> file_ VEXA_GUARDED_BY(mtx_);  // null until it is chosen
};

// Reads a whole ticket file. One that nobody names lies in /tmp, where anyone can make it: a
// stranger's counts as missing.
int ReadTicketFile(const std::string& path, std::string* content);

// Parses an entry of a ticket file; EBADF or E2BIG when it isn't one. `type` tells where to store
// it.
int ParseTicketEntry(std::string_view encoded, ServerKeyType* type, TicketAndKey* ticket);

}  // namespace vexa::fs
