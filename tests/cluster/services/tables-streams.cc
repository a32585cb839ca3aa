// Creates streams for programs that can't do so themselves.
#include <cstdio>

#include "fs/proto/ondrel.pb.h"
#include "tests/cluster/control/orders.h"
#include "tests/cluster/services/tables.h"

namespace vexa::cluster {

// Plays the client of this program's own handlers: Create makes the table with a first tablet,
// Craft adds a tablet for each feed, and CreateFamily adds the families. The first error ends it,
// and what was made until then stays.
int TableServer::CreateStream(const std::string& name, int numFeeds) {
  const std::string nobody;
  const Call call{nobody, 0, 0, {}, {}, nullptr};
  fs::TableCreateRequest request;
  {
    // The block releases the mutex before Create, which takes it itself.
    fs::MutexLock lock(tree_.mutex);
    tree_.FindPath(places_.Volumes().front(), "/")->fid.CopyTo(request.mutable_parent());
  }
  request.set_name(name);
  request.mutable_sattr()->set_mode(0777);
  fs::TableAttr& attr = *request.mutable_tattr();
  // This and the next attribute must be right at creation, as ModifyAttr refuses to change them.
  attr.set_json(true);
  attr.set_isondreltable(true);
  attr.mutable_ondrelattr()->set_autocreatetopics(true);
  attr.mutable_ondrelattr()->set_defaultnumfeedspertopic(numFeeds);
  // Feed 0 gives byte 3 and "p000", feed 26 gives byte 3 and "p01a". The fixed width makes the
  // keys sort like the numbers, up to feed 4095.
  const auto keyOf = [](int feed) {
    char key[16];
    snprintf(key, sizeof key, "\3p%03x", feed);
    return std::string(key);
  };
  // The first tablet ends where feed 0 begins, so it gets the keys that sort before all feeds.
  request.set_endkeyforinitialtablet(keyOf(0));
  fs::TableCreateResponse created;
  if (const int error = Create(call, request, &created)) return error;

  fs::TabletCraftRequest tablet;
  *tablet.mutable_table() = created.child();
  tablet.set_prevcid(created.tablet().cid());
  for (int i = 0; i < numFeeds; ++i) {
    tablet.set_startkey(keyOf(i));
    // Each tablet ends where the next begins, and the last one is open. Two feeds give p000 to
    // p001, and p001 to the end.
    tablet.set_endkey(i + 1 < numFeeds ? keyOf(i + 1) : "");
    fs::TabletCraftResponse ignored;
    if (const int error = Craft(call, tablet, &ignored)) return error;
  }
  // The default instance carries the defaults declared in the protocol's definition, so the names
  // needn't be repeated here.
  const auto& names = fs::OndrelInternalDefaults::default_instance();
  for (const std::string& path :
       {names.cfmessages(), names.cftopicmeta(), names.cfcursors(), names.cffeedassigns()}) {
    fs::ColumnFamilyCreateRequest family;
    *family.mutable_table() = created.child();
    family.mutable_schfamily()->set_name(path);
    // The name also serves as the path in the document, except for the family of messages, which
    // gets no path.
    if (path != names.cfmessages()) family.mutable_cfattr()->set_jsonfamilypath(path);
    fs::ColumnFamilyCreateResponse ignored;
    if (const int error = CreateFamily(call, family, &ignored)) return error;
  }
  return 0;
}

void TableServer::AddStreamOrder(Orders* orders) {
  orders->Add("stream NAME PARTITIONS",
              "creates a stream in the root directory; its topics get so many partitions",
              [this](std::istream& words, Orders::Lines*) {
                std::string name;
                int numFeeds = 0;
                words >> name >> numFeeds;
                const int error = CreateStream(name, numFeeds);
                return error ? "error " + std::to_string(error) : std::string();
              });
}

}  // namespace vexa::cluster
