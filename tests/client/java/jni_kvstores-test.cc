// Key-value stores as Java programs see them.
#include <gtest/gtest.h>
#include <jni.h>
#include <netinet/in.h>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/names/open.h"
#include "fs/client/fileclient/cc/tables/dbclient/create.h"
#include "fs/client/fileclient/cc/tables/dbclient/kvtable.h"
#include "fs/common/errors.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/fileserver_procs.h"
#include "tests/support/javatest.h"

namespace vexa::fs {
namespace {

// Calls the static methods of the Java class KvStoreClient straight from C++, and a few of
// VexaClient through Call(), to check their results without Java test code in between. A client is
// a number that the open functions return, with 0 for failure, and every other call takes it.
// Tests make, rename and remove stores in a tree, lose answers on the way, and scan stores that
// C++ has filled through KVTable. The requests a server has seen tell whether a call was refused
// before anything was sent.
class JniKvStoresTest : public test::JavaTest {
 protected:
  void SetUp() override {
    JavaTest::SetUp();
    // FindClass gives a local reference, so the class is looked up again for each test and not
    // kept between them.
    stores_ = env_->FindClass("com/vexa/kvstore/KvStoreClient");
  }
  void TearDown() override {
    // Takes back the "stores 6 1 1" of ScansOfAFilledStore, which would also hold for later tests.
    cluster_->Order("stores 1000 1 1");
    JavaTest::TearDown();
  }

  jmethodID Method(const char* name, const char* signature) {
    return env_->GetStaticMethodID(stores_, name, signature);
  }

  // ---- KvStoreClient

  // The container that also has the files of the cluster's root.
  jlong Open(const char* cluster = "local", bool located = true, int rootCid = 0) {
    // Without located the message stays empty and gives no address for the root's container. A
    // rootCid of 0 stands for the real one, taken from the test's own client.
    Server server;
    if (located) {
      IpAddr(INADDR_LOOPBACK).toIPAddress(server.add_ips());
      server.mutable_ips(0)->set_port(cluster_->Port("fs0"));
    }
    return Checked(env_->CallStaticLongMethod(
        stores_, Method("OpenClientWithCid", "(Ljava/lang/String;I[BIILjava/lang/String;)J"),
        Text(cluster), rootCid ? jint{rootCid} : static_cast<jint>(client_->GetRootFid().cid),
        Bytes(server), jint{cluster_->Port("zuve0")}, jint{1}, Text("")));
  }
  void Close(jlong client) {
    env_->CallStaticVoidMethod(stores_, Method("CloseClient", "(J)V"), client);
    // CloseClient returns nothing, so an exception is the only sign of failure. Numbers that are 0
    // or already closed must not raise one either.
    EXPECT_FALSE(env_->ExceptionCheck());
  }
  // Gives the encoded id, or null if there is nothing at the path.
  jbyteArray Lookup(jlong client, const char* path) {
    return static_cast<jbyteArray>(Checked(env_->CallStaticObjectMethod(
        stores_, Method("lookup", "(JLjava/lang/String;)[B"), client, Text(path))));
  }
  int TypeOf(const char* native, jlong client, jbyteArray fid) {
    return Checked(env_->CallStaticIntMethod(stores_, Method(native, "(J[B)I"), client, fid));
  }
  int Create(jlong client, const char* path, int keytype) {
    return Checked(env_->CallStaticIntMethod(stores_, Method("create", "(JLjava/lang/String;II)I"),
                                             client, Text(path), jint{0755}, jint{keytype}));
  }
  int CreateDirs(jlong client, const char* path) {
    return Checked(env_->CallStaticIntMethod(
        stores_, Method("createdirs", "(JLjava/lang/String;I)I"), client, Text(path), jint{0755}));
  }
  int Remove(jlong client, const char* path) {
    return Checked(env_->CallStaticIntMethod(stores_, Method("remove", "(JLjava/lang/String;)I"),
                                             client, Text(path)));
  }
  int Rename(jlong client, const char* from, const char* to) {
    return Checked(env_->CallStaticIntMethod(
        stores_, Method("rename", "(JLjava/lang/String;Ljava/lang/String;)I"), client, Text(from),
        Text(to)));
  }

  // ---- VexaClient

  int ScanKV(jlong client, const char* path, jbyteArray start, jbyteArray end, int maxKeys,
             KvList* list) {
    // The signature ends in an Object that isn't among the arguments here; Call() takes care of it
    // and fills the list.
    return Call("scanKV", "(JLjava/lang/String;[B[BIZLjava/lang/Object;)[B", list, client,
                Text(path), start, end, jint{maxKeys}, jboolean{false});
  }

  jclass stores_ = nullptr;
};

TEST_F(JniKvStoresTest, OpensShareAClient) {
  EXPECT_EQ(Open("unknown"), 0);
  // The cluster is known, but no client exists yet and the address of the root is absent.
  EXPECT_EQ(Open("local", false), 0);
  const jlong first = Open();
  ASSERT_NE(first, 0);
  // Only the first one needs to know where the root is.
  EXPECT_EQ(Open("local", false, 9), first);
  // The client was opened twice, so after one close it still works; the second close ends it.
  Close(first);
  ASSERT_EQ(CreateDirs(first, "/shared"), 0);
  EXPECT_TRUE(Lookup(first, "/shared"));
  Close(first);
  Close(0);

  // The number of a closed client never stands for another one.
  const jlong next = Open();
  EXPECT_NE(next, first);
  // Closing the old number again must not touch the new client, which the lookup below still uses.
  Close(first);
  EXPECT_EQ(CreateDirs(first, "/shared"), EINVAL);
  EXPECT_TRUE(Lookup(next, "/shared"));
  Close(next);
}

TEST_F(JniKvStoresTest, StoresInATree) {
  const jlong client = Open();
  ASSERT_NE(client, 0);
  // Nothing has made /tree/a, so the directories above a store are created along with it.
  EXPECT_EQ(Create(client, "/tree/a/store", LongKey), 0);
  EXPECT_EQ(Create(client, "/tree/a/store", LongKey), EEXIST);
  EXPECT_EQ(Create(client, "/tree/a/other", 4), EINVAL);
  EXPECT_EQ(CreateDirs(client, "/tree/b"), 0);
  // An existing directory is a success, whereas an existing store gives EEXIST.
  EXPECT_EQ(CreateDirs(client, "/tree/b"), 0);
  EXPECT_EQ(CreateDirs(client, ""), EINVAL);

  const jbyteArray fid = Lookup(client, "/tree/a/store");
  ASSERT_TRUE(fid);
  EXPECT_EQ(TypeOf("gettype", client, fid), LongKey);
  EXPECT_EQ(TypeOf("getfiletype", client, fid), FTKvstore);
  EXPECT_EQ(TypeOf("getfiletype", client, Lookup(client, "/tree/b")), FTDirectory);
  // Without an id the answer is 0, not an error number or an exception.
  EXPECT_EQ(TypeOf("getfiletype", client, nullptr), 0);

  EXPECT_EQ(Rename(client, "/tree/a/store", "/tree/b"), 0);  // into the directory
  EXPECT_TRUE(Lookup(client, "/tree/b/store"));
  EXPECT_EQ(Rename(client, "/tree/b/store", "/tree/b/new"), 0);
  EXPECT_FALSE(Lookup(client, "/tree/b/store"));
  EXPECT_EQ(Rename(client, "/tree/none", "/tree/b/x"), ENOENT);
  EXPECT_EQ(Rename(client, "", "/tree/b/x"), EINVAL);
  // A null path gives -1, while an empty one is EINVAL.
  EXPECT_EQ(Rename(client, nullptr, "/tree/b/x"), -1);

  // Only stores can be removed here; the directory is refused and stays.
  EXPECT_EQ(Remove(client, "/tree/b"), EINVAL);
  EXPECT_TRUE(Lookup(client, "/tree/b"));
  EXPECT_EQ(Remove(client, "/tree/b/new"), 0);
  EXPECT_FALSE(Lookup(client, "/tree/b/new"));
  EXPECT_EQ(Remove(client, "/tree/b/new"), ENOENT);
  EXPECT_EQ(Remove(client, nullptr), -1);
  Close(client);
}

// A change whose answer was lost is a success.
TEST_F(JniKvStoresTest, LostAnswers) {
  const jlong client = Open();
  ASSERT_NE(client, 0);
  ASSERT_EQ(CreateDirs(client, "/lost"), 0);
  // The server does the work but closes the connection without answering, so the client has to try
  // again.
  const auto lose = [](int procedure) {
    cluster_->Inject(
        {.program = FileServerProgramId, .procedure = procedure, .reply = false, .close = true});
  };
  lose(CreateKvstoreProc);
  // The second try finds the store of the first, yet EEXIST must not come out.
  EXPECT_EQ(Create(client, "/lost/a", UintKey), 0);
  lose(RenameProc);
  EXPECT_EQ(Rename(client, "/lost/a", "/lost/b"), 0);
  EXPECT_TRUE(Lookup(client, "/lost/b"));
  // The first try is told that its id is old.
  cluster_->Inject({.program = FileServerProgramId, .procedure = RenameProc, .status = ESTALE});
  EXPECT_EQ(Rename(client, "/lost/b", "/lost/c"), 0);
  lose(UnlinkProc);
  // Here the second try finds nothing left to remove, and ENOENT must not come out.
  EXPECT_EQ(Remove(client, "/lost/c"), 0);
  Close(client);
}

TEST_F(JniKvStoresTest, ScansOfAFilledStore) {
  CredentialsMsg creds;
  ASSERT_EQ(client_->AddCredentials(&creds), 0);
  // Each key from "from" up to but not including "to" is stored with its own bytes as the value.
  // Init() also makes the store, which the refill at the end of the test relies on.
  const auto fill = [&](unsigned int from, unsigned int to, KVTable<unsigned int>* table) {
    ASSERT_EQ(table->Init(client_, "/", name_.c_str(), UintKey, &creds, nullptr), 0);
    for (unsigned int i = from; i < to; ++i) ASSERT_EQ(table->Insert(i, &i, sizeof(i)), 0);
  };
  KVTable<unsigned int> table;
  fill(0, 20, &table);
  cluster_->Order("stores 6 1 1");
  const jlong client = OpenClient();
  ASSERT_NE(client, 0);
  KvList list;
  // A null start and an empty end both leave that side open, so all 20 entries come, in the order
  // of their keys.
  EXPECT_EQ(ScanKV(client, path_.c_str(), nullptr, env_->NewByteArray(0), 0, &list), 0);
  ASSERT_EQ(list.entries_size(), 20);
  EXPECT_EQ(list.entries(19).key().intkey(), 19u);
  // Both ends belong to the range: 5 to 12 makes 8 entries.
  EXPECT_EQ(ScanKV(client, path_.c_str(), Bytes(table.BuildKVKey(5)), Bytes(table.BuildKVKey(12)),
                   0, &list),
            0);
  EXPECT_EQ(list.entries_size(), 8);
  Fid fid;
  ASSERT_EQ(table.GetKVFid(&fid), 0);
  // The store can also be named by its id in place of its path. With at most 7 keys allowed, 7 of
  // the 20 come back.
  EXPECT_EQ(ScanKV(client, ("/.vexa::fid::" + fid.ToString()).c_str(), nullptr, nullptr, 7, &list),
            0);
  EXPECT_EQ(list.entries_size(), 7);

  // An invalid key doesn't mean the whole store.
  const size_t before = cluster_->Requests(FileServerProgramId, KvstoreScanProc).size();
  const jbyteArray noKey = ToJavaBytes(env_, "\xff");
  EXPECT_EQ(ScanKV(client, path_.c_str(), noKey, nullptr, 0, &list), EINVAL);
  EXPECT_EQ(ScanKV(client, path_.c_str(), nullptr, noKey, 0, &list), EINVAL);
  EXPECT_EQ(ScanKV(client, nullptr, nullptr, nullptr, 0, &list), EINVAL);
  EXPECT_EQ(cluster_->Requests(FileServerProgramId, KvstoreScanProc).size(), before);

  FidMsg fidMessage;
  fid.CopyTo(&fidMessage);
  constexpr char kBatch[] = "(J[B[B[BLjava/lang/Object;)[B";
  KvstoreScanResponse batch;
  KvStoreKey next = table.BuildMinKVKey();
  int entries = 0, batches = 0;
  // A batch with status ENOSPC has more to follow, and its cookie is the key where the next one
  // starts. The limit of 9 batches keeps the test from running forever if the cookie didn't
  // advance.
  do {
    ASSERT_EQ(Call("scankvgivenfid", kBatch, &batch, client, Bytes(fidMessage), Bytes(next),
                   jbyteArray{}),
              0);
    entries += batch.kvmsg_size();
    next = batch.cookie();
  } while (++batches < 9 && batch.status() == ENOSPC);
  EXPECT_EQ(entries, 20);
  // A start is required here, unlike in scanKV. The null is written as jbyteArray{} so that it is
  // passed as a pointer.
  EXPECT_EQ(
      Call("scankvgivenfid", kBatch, &batch, client, Bytes(fidMessage), jbyteArray{}, jbyteArray{}),
      EINVAL);

  // Another store by the same name.
  ASSERT_EQ(table.DeleteKv(), 0);
  fill(30, 33, &table);
  EXPECT_EQ(ScanKV(client, path_.c_str(), nullptr, nullptr, 0, &list), 0);
  EXPECT_EQ(list.entries_size(), 3);
}

TEST_F(JniKvStoresTest, LookupInTables) {
  constexpr char kSignature[] = "(JLjava/lang/String;[BLjava/lang/Object;)[B";
  const jlong client = OpenClient();
  CredentialsMsg creds;
  ASSERT_EQ(client_->AddCredentials(&creds), 0);
  KVTable<unsigned int> table;
  ASSERT_EQ(table.Init(client_, "/", name_.c_str(), UintKey, &creds, nullptr), 0);
  const jbyteArray key = Bytes(table.BuildKVKey(1));
  KvstoreLookupResponse answer;
  // The path exists, but it is a key-value store and not a table, which is EINVAL and not ENOENT.
  EXPECT_EQ(Call("lookupkv", kSignature, &answer, client, Text(path_.c_str()), key), EINVAL);
  EXPECT_EQ(Call("lookupkv", kSignature, &answer, client, Text("/none"), key), ENOENT);
  // The key is checked before the path, since /none would otherwise give ENOENT.
  EXPECT_EQ(Call("lookupkv", kSignature, &answer, client, Text("/none"), jbyteArray{}), EINVAL);

  Fid fid;
  ASSERT_EQ(
      CreateTableRPC(*client_, {.name = "rows", .parent = client_->GetRootFid()}, &fid, nullptr),
      0);
  // The server's answer is forged, so the table itself needs no entry for the key.
  KvstoreLookupResponse reply;
  reply.set_status(0);
  reply.set_value("value");
  cluster_->Inject({.program = FileServerProgramId,
                    .procedure = KvstoreLookupProc,
                    .body = reply.SerializeAsString()});
  EXPECT_EQ(Call("lookupkv", kSignature, &answer, client, Text("/rows"), key), 0);
  EXPECT_EQ(answer.value(), "value");
  const auto asked = cluster_->Requests(FileServerProgramId, KvstoreLookupProc);
  // Just one request: the three refused calls above sent none. Its id shows that /rows was
  // resolved to the table made here.
  ASSERT_EQ(asked.size(), 1u);
  EXPECT_EQ(Fid(asked[0].As<KvstoreLookupRequest>().fid()), fid);
  cluster_->Inject(
      {.program = FileServerProgramId, .procedure = KvstoreLookupProc, .status = ENOENT});
  // This time the path is found, and the ENOENT is the server's own answer handed on.
  EXPECT_EQ(Call("lookupkv", kSignature, &answer, client, Text("/rows"), key), ENOENT);
}

}  // namespace
}  // namespace vexa::fs
