// Key-value stores: files that hold an ordered map.
#include <cerrno>

#include "tests/cluster/services/files.h"

namespace vexa::cluster {
namespace {

// All keys of a store have one type: numbers or bytes.
using Key = std::pair<uint64_t, std::string>;

// Content of a key-value store's node. The map keeps the entries sorted by Key, which range scans
// and their continuation rely on. CreateStore fixes the type once. The changing calls raise
// version, so that a writer can notice that the store changed since it last looked.
struct KvStore : Content {
  fs::FSKeyType type = fs::UintKey;
  std::map<Key, std::string> entries;
  // ChangeStore adds one for each mutation, ChangeStoreOfHost one for a whole request, so this is
  // no count of changed keys.
  uint64_t version = 0;

  // The copy gets a map of its own and keeps type and version, so later writes to one don't show
  // in the other. The moved ids are ignored because the fields here hold no file ids.
  std::shared_ptr<Content> Copy(const MovedId&) const override {
    return std::make_shared<KvStore>(*this);
  }
  // Counts entries, not bytes: two values of 1000 bytes give 2.
  uint64_t size() const override { return entries.size(); }
};

// Brings a key into the form the map sorts by. Numbers go into the first half and compare as
// unsigned integers, so 9 comes before 10. Other keys leave the number at 0, so that their bytes
// alone decide: "a", "ab", "b".
Key KeyOf(const fs::KvStoreKey& key) {
  switch (key.type()) {
    case fs::UintKey:
      return {key.intkey(), ""};
    case fs::LongKey:
      return {key.longkey(), ""};
    default:
      return {0, key.varkey()};
  }
}

// The way back from KeyOf. A Key doesn't record which kind it is, so the caller passes the store's
// type, and that picks the one field to fill.
void Tell(fs::FSKeyType type, const Key& key, fs::KvStoreKey* message) {
  message->set_type(type);
  if (type == fs::UintKey) message->set_intkey(static_cast<uint32_t>(key.first));
  if (type == fs::LongKey) message->set_longkey(key.first);
  if (type == fs::VarKey) message->set_varkey(key.second);
}

// The store with this id; null with the error.
KvStore* FindStore(Tree* tree, const fs::FidMsg& fid, const User& user, Right right, int* error)
    VEXA_REQUIRES(tree->mutex) {
  const Node* const node = tree->Find(fid, error);
  if (!node) return nullptr;
  // A node without content also gives null here, so it ends in EINVAL like a node of another kind.
  // The kind is tested before the access rights.
  auto* const store = dynamic_cast<KvStore*>(node->content.get());
  if (!store) {
    *error = EINVAL;
  } else if (!user.May(right, node->access())) {
    *error = EACCES;
  } else {
    return store;
  }
  return nullptr;
}

}  // namespace

int FileServer::CreateStore(const Call&, const fs::CreateKvstoreRequest& request,
                            fs::CreateKvstoreResponse* response) {
  const User user(request.creds());
  fs::MutexLock lock(tree_.mutex);
  int error = 0;
  Node* node;
  Node* const parent = tree_.ForNewEntry(request.parent(), request.name(), user, &node, &error);
  if (!parent) return error;
  // If the name is taken, node is the existing entry: nothing is made, its id still goes into the
  // reply, and error is returned as ForNewEntry left it.
  if (!node) {
    node = tree_.Make(parent->fid.cid, fs::FTKvstore, request.sattr(), user, parent);
    const auto store = std::make_shared<KvStore>();
    if (request.sattr().has_keytype()) store->type = request.sattr().keytype();
    // The type is kept twice: in the store for checking keys, and in the attributes for those who
    // ask for them.
    node->attr.set_keytype(store->type);
    node->content = store;
    tree_.Link(parent, request.name(), node);
  }
  node->fid.CopyTo(response->mutable_child());
  return error;
}

int FileServer::ChangeStore(const Call&, const fs::KvStoreMultiopRequest& request,
                            fs::KvStoreMultiopResponse* response) {
  const User user(request.creds());
  fs::MutexLock lock(tree_.mutex);
  // First checks whether all of it can be done.
  for (const bool apply : {false, true}) {
    for (int i = 0; i < request.kvmutationmsg_size(); ++i) {
      const fs::KvMutationMsg& change = request.kvmutationmsg(i);
      const bool sets = change.setop();
      const fs::KvStoreKey& key = sets ? change.kvsetmsg().key() : change.kvdeletemsg().key();
      int error = 0;
      KvStore* const store =
          FindStore(&tree_, sets ? change.kvsetmsg().fid() : change.kvdeletemsg().fid(), user,
                    kWrite, &error);
      if (store && key.type() != store->type) error = EINVAL;
      if (error != 0) {
        // Tells the client which mutation failed, counted from 0.
        response->mutable_kvstoreoperrorinfo()->set_index(static_cast<uint32_t>(i));
        response->mutable_kvstoreoperrorinfo()->set_status(error);
        return error;
      }
      if (!apply) continue;
      ++store->version;
      if (sets) {
        store->entries[KeyOf(key)] = change.kvsetmsg().value();
      } else {
        // Deleting a key that isn't there is no error, and the version has gone up all the same.
        store->entries.erase(KeyOf(key));
      }
    }
  }
  return 0;
}

int FileServer::ChangeStoreOfHost(const Call&, const fs::KvStoreMultiOpDBRequest& request,
                                  fs::KvStoreMultiOpDBResponse* response) {
  fs::MutexLock lock(tree_.mutex);
  int error = 0;
  KvStore* const store = FindStore(&tree_, request.fid(), User(request.creds()), kWrite, &error);
  if (!store) return error;
  // With version 7, a request that expects 7 passes and leaves 8. Sending it again then fails with
  // EAGAIN, so it isn't applied twice.
  if (request.has_verifyfidvn() && request.verifyfidvn() != store->version) {
    response->set_fidvnmismatch(true);
    return EAGAIN;
  }
  const auto has = [&](const fs::KvMsg& entry) {
    return store->entries.contains(KeyOf(entry.key()));
  };
  // On request, inserted keys must be new and deleted or updated ones must exist. This comes
  // before the first change, so a failed check leaves entries and version as they were.
  if (request.verifykeys()) {
    bool good = true;
    for (const fs::KvMsg& entry : request.inslist().entries()) good = good && !has(entry);
    for (const fs::KvMsg& entry : request.dellist().entries()) good = good && has(entry);
    for (const fs::KvMsg& entry : request.updlist().entries()) good = good && has(entry);
    response->set_verifyfailed(!good);
    if (!good) return EINVAL;
  }
  ++store->version;
  // Inserts and updates are written alike; just the check above tells them apart. Deletes come
  // last, so without that check a key in both the insert and the delete list ends up gone.
  for (const fs::KvList* const list : {&request.inslist(), &request.updlist()}) {
    for (const fs::KvMsg& entry : list->entries())
      store->entries[KeyOf(entry.key())] = entry.value();
  }
  for (const fs::KvMsg& entry : request.dellist().entries())
    store->entries.erase(KeyOf(entry.key()));
  return 0;
}

int FileServer::LookupInStore(const Call&, const fs::KvstoreLookupRequest& request,
                              fs::KvstoreLookupResponse* response) {
  fs::MutexLock lock(tree_.mutex);
  int error = 0;
  const KvStore* const store =
      FindStore(&tree_, request.fid(), User(request.creds()), kRead, &error);
  if (!store) return error;
  const auto entry = store->entries.find(KeyOf(request.key()));
  if (entry == store->entries.end()) return ENOENT;
  response->set_value(entry->second);
  return 0;
}

int FileServer::ScanStore(const Call&, const fs::KvstoreScanRequest& request,
                          fs::KvstoreScanResponse* response) {
  fs::MutexLock lock(tree_.mutex);
  int error = 0;
  const KvStore* const store =
      FindStore(&tree_, request.fid(), User(request.creds()), kRead, &error);
  if (!store) return error;
  const int most = storeBatch_;
  auto entry = request.has_startkey() ? store->entries.lower_bound(KeyOf(request.startkey()))
                                      : store->entries.begin();
  // Both bounds are inclusive: with keys 1, 3, 5 and a range from 3 to 5, the scan gives 3 and 5.
  const auto end = request.has_endkey() ? store->entries.upper_bound(KeyOf(request.endkey()))
                                        : store->entries.end();
  // With start 9 and end 3 the first iterator may already lie behind the second, and the loop
  // would run past the end of the map without meeting it. Such a range is answered as empty.
  if (request.has_endkey() && request.has_startkey() &&
      KeyOf(request.endkey()) < KeyOf(request.startkey())) {
    return 0;
  }
  for (; entry != end && response->kvmsg_size() < most; ++entry) {
    fs::KvMsg* const told = response->add_kvmsg();
    Tell(store->type, entry->first, told->mutable_key());
    if (!request.keysonly()) told->set_value(entry->second);
  }
  if (entry == end) return 0;
  // The cookie is the first key that wasn't sent. As a start key it continues without gap or
  // repeat: with keys 1, 2, 3 and a batch of 2, the reply holds 1 and 2 and the cookie is 3.
  Tell(store->type, entry->first, response->mutable_cookie());
  if (storeTellsMore_) response->set_hasmore(true);
  return storeTellsFull_ ? ENOSPC : 0;
}

}  // namespace vexa::cluster
