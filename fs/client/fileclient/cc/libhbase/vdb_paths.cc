// Finds tables by their names, for programs that look these functions up at run time.

#include <algorithm>
#include <cerrno>
#include <string>

#include "fs/client/fileclient/cc/libhbase/handles.h"
#include "fs/client/fileclient/cc/libhbase/replication.h"
#include "fs/client/fileclient/cc/objectstore/libdb.h"

int vexa::db::vdb_set_cluster_table(const char* name, char* cluster, char* path) {
  TablePlace place;
  if (!name || !cluster || !path || !FindPlace(name, &place)) return -1;
  const auto copy = [](const std::string& text, char* to) {
    *std::copy(text.begin(), text.end(), to) = 0;
  };
  copy(place.cluster, cluster);  // the whole name fits, so its parts do
  copy(place.path, path);
  return 0;
}

int vexa::db::vdb_set_client_inode(const char* cluster, const char* path, fs::VexClient** client,
                                   fs::InodePlus** table) {
  if (const int err = FaultOfRequest()) return err;
  if (const int err = FirstFault({{!cluster || !path, "table name is NULL"},
                                  {!client || !table, "client or inode pointer is NULL"}})) {
    return err;
  }
  int err = 0;
  *table = libdb::OpenTableOfCluster(cluster, path, client, &err);
  return err;
}
