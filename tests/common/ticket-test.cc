/*
 * Tests the life of tickets: how they are made, sealed, opened, renewed, cloned, revoked and
 * looked up in files. Make gets a ticket that is sealed with a server key, and Open decrypts it
 * into ticket_. Line turns a ticket into a line of a ticket file, Write stores such lines, and
 * Lookup asks for the ticket of a cluster, which can make a changed file be read again. Security
 * is one object for the whole process, so keys, tickets and the blacklist outlast a test. The
 * fixture therefore sets its keys anew each time.
 */
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <fstream>
#include <string>
#include <thread>
#include <vector>

#include "fs/common/clock.h"
#include "fs/common/security.h"
#include "fs/proto/security.pb.h"
#include "tests/support/tempdir.h"

namespace vexa::fs {
namespace {

// Comes from clk instead of the system clock, so that it moves along with clk::TestTime.
uint64_t Now() { return static_cast<uint64_t>(clk::WallSec()); }

class TicketTest : public testing::Test {
 protected:
  TicketTest() {
    // The texts in key and ticket files are encrypted with this key. Line depends on it, and
    // KeyFiles changes it.
    setenv("VEXA_KEYFILE_KEY", "000102030405060708090a0b0c0d0e0f", 1);
    Key key;
    key.set_key(std::string(32, 's'));
    EXPECT_EQ(security_->SetKey(ServerKey, key), 0);
    key.set_key(std::string(32, 'z'));
    EXPECT_EQ(security_->SetKey(ZuveKey, key), 0);
    request_ = {.userName = "ann",
                .uid = 1234567,
                .gids = {10, 20},
                .expiryTime = Now() + 1000,
                .maxRenewalTimeSec = 5000,
                .params = {}};
  }

  TicketAndKey Make(ServerKeyType type = ServerKey) {
    TicketAndKey made;
    EXPECT_EQ(security_->GenerateTicketAndKey(type, request_, &made), 0);
    return made;
  }
  // Without a client, the addresses in the ticket aren't checked.
  int Open(const std::string& sealed, const IpAddr* client = nullptr) {
    // Cleared first, so that a failed call can't leave the fields of an earlier ticket to be
    // tested.
    ticket_.Clear();
    return security_->DecryptTicket(reinterpret_cast<const uint8_t*>(sealed.data()),
                                    static_cast<int>(sealed.size()), &ticket_, client);
  }
  static std::string Line(const std::string& cluster, const TicketAndKey& ticket) {
    std::string text;
    EXPECT_EQ(Security::EncodeDataForWritingToKeyFile(ticket.SerializeAsString(), &text), 0);
    return cluster + " " + text + "\n";
  }
  // The temporary stream closes at the end of the statement, so the file is complete when Write
  // returns. An existing file is overwritten in place, not replaced by a new one.
  void Write(const std::string& content) { std::ofstream(file_) << content; }
  // The name of the ticket's user, or the errno as text if there is no ticket.
  std::string Lookup(const char* cluster, ServerKeyType type = ServerKey) {
    TicketAndKey found;
    const int err = security_->GetTicketAndKeyForCluster(type, cluster, &found);
    return err ? std::to_string(err) : found.usercreds().username();
  }
  TicketAndKey MakeFor(const char* user, ServerKeyType type = ServerKey) {
    request_.userName = user;
    return Make(type);
  }

  Security* const security_ = Security::GetSecurityInstance();
  const std::string dir_ = test::MakeTempDir();
  // Not const, because some tests point it elsewhere; Write follows it.
  std::string file_ = dir_ + "/ticket";
  // What Make asks for. A change holds for all later calls in the same test, and so does the user
  // name that MakeFor puts in.
  Security::TicketRequest request_;
  Ticket ticket_;
};

TEST_F(TicketTest, OpensOnlyWhole) {
  request_.params.canUserGenerateTicket = true;  // not granted, as the ticket can't act for others
  request_.params.isTenant = true;
  const TicketAndKey made = Make();
  const std::string& sealed = made.encryptedticket();
  // The first byte is the length of the descriptor, 2. The descriptor is a protobuf message whose
  // field 1 (08) holds the type of key: 1 for ServerKey, 0 for ZuveKey. It isn't encrypted, since
  // it tells which key opens the rest.
  EXPECT_EQ(sealed.substr(0, 3), "\x02\x08\x01");
  EXPECT_EQ(Make(ZuveKey).encryptedticket().substr(0, 3), std::string("\x02\x08\x00", 3));

  ASSERT_EQ(Open(sealed), 0);
  // The user key is inside the sealed ticket as well as beside it, so whoever opens the ticket and
  // the user who holds it share a key.
  EXPECT_EQ(ticket_.userkey().key(), made.userkey().key());
  EXPECT_EQ(ticket_.usercreds().SerializeAsString(), made.usercreds().SerializeAsString());
  EXPECT_EQ(ticket_.usercreds().username(), "ann");
  EXPECT_EQ(ticket_.usercreds().gids(1), 20u);
  EXPECT_EQ(ticket_.expirytime(), request_.expiryTime);
  EXPECT_TRUE(ticket_.istenant() && made.istenant());
  EXPECT_FALSE(ticket_.canuserimpersonate() || ticket_.canusergenerateticket());

  // Every shorter prefix and every flip of a single bit has to be refused, in the descriptor as
  // well as in the encrypted part.
  for (size_t i = 0; i < sealed.size(); ++i) {
    EXPECT_NE(Open(sealed.substr(0, i)), 0) << i;
    for (int bit = 0; bit < 8; ++bit) {
      std::string changed = sealed;
      changed[i] = static_cast<char>(changed[i] ^ (1 << bit));
      EXPECT_NE(Open(changed), 0) << i;
    }
  }
  EXPECT_EQ(Open("\xff\x08\x01"), EINVAL);                     // descriptor longer than the ticket
  EXPECT_EQ(Open("\x02\x08\x03" + sealed.substr(3)), ENOENT);  // no such key here
  // 4 is no type of key at all, which is told apart from a type whose key isn't set.
  EXPECT_EQ(Open("\x02\x08\x04" + sealed.substr(3)), EINVAL);
}

TEST_F(TicketTest, EndsWithItsTime) {
  clk::TestTime time;
  request_.expiryTime = Now() + 100;
  request_.maxRenewalTimeSec = 40;
  request_.params.impersonatedUids = {5};
  const TicketAndKey made = Make();
  // The renewal time also caps the first expiry: 100 seconds were asked for, but the ticket ends
  // after 40.
  EXPECT_EQ(made.expirytime(), made.creationtimesec() + 40);
  EXPECT_TRUE(Security::IsTicketAndKeyUsable(made));
  EXPECT_EQ(Open(made.encryptedticket()), 0);

  // The argument is in milliseconds, so 20 of the 40 seconds are gone. The renewal asks for 1000
  // more, yet it keeps the creation time and with it the end at second 40.
  time.Advance(20000);
  TicketAndKey renewed;
  EXPECT_EQ(security_->RenewTicketAndKey(ServerKey, made, {7}, Now() + 1000, &renewed), 0);
  EXPECT_EQ(renewed.creationtimesec(), made.creationtimesec());
  EXPECT_EQ(renewed.expirytime(), made.expirytime());
  EXPECT_GE(renewed.lastrenewaltime(), made.creationtimesec() + 20);
  EXPECT_EQ(renewed.usercreds().gids(0), 7u);
  ASSERT_EQ(renewed.impersonateduids_size(), 1) << "it may act for everybody";
  TicketAndKey clone;
  // A renewal time of 0 doesn't cut the clone's life short, as the first 40 seconds show below,
  // but the clone can't be renewed later.
  EXPECT_EQ(security_->CloneTicketAndKey(ServerKey, made, Now() + 1000, 0, true, &clone), 0);
  EXPECT_TRUE(clone.isexternal());
  EXPECT_NE(clone.userkey().key(), made.userkey().key());

  // Second 45: the original has ended, while the clone made at second 20 is still good.
  time.Advance(25000);
  EXPECT_FALSE(Security::IsTicketAndKeyUsable(made));
  EXPECT_EQ(Open(made.encryptedticket()), ETIME);
  EXPECT_EQ(security_->RenewTicketAndKey(ServerKey, made, {7}, Now() + 1000, &renewed), ETIME);
  EXPECT_EQ(Open(clone.encryptedticket()), 0);
  // This one had no time for renewals.
  EXPECT_EQ(security_->RenewTicketAndKey(ServerKey, clone, {7}, Now() + 1000, &renewed), ESTALE);
}

TEST_F(TicketTest, HoldsOnlyAtItsAddresses) {
  IpAddr v6, other(0x0a000002);
  ASSERT_TRUE(v6.parseString("2001:db8::1"));
  const IpAddr v4(0x0a000001);
  request_.params.ips = {v4, v6};
  const TicketAndKey made = Make();
  // The IPv4 and the IPv6 address are kept in separate fields, and a clone has to take over both.
  EXPECT_EQ(made.ips_size(), 1);
  EXPECT_EQ(made.hostipaddrs_size(), 1);
  TicketAndKey clone;
  ASSERT_EQ(security_->CloneTicketAndKey(ServerKey, made, Now() + 10, 0, false, &clone), 0);
  for (const std::string& sealed : {made.encryptedticket(), clone.encryptedticket()}) {
    EXPECT_EQ(Open(sealed, &v4), 0);
    EXPECT_EQ(Open(sealed, &v6), 0);
    EXPECT_EQ(Open(sealed, &other), EINVAL);
    EXPECT_EQ(Open(sealed), 0);
  }
  // An unset address doesn't open the ticket to other clients as long as v4 stands beside it.
  request_.params.ips = {IpAddr(), v4};
  EXPECT_EQ(Open(Make().encryptedticket(), &other), EINVAL);
  request_.params.ips = {IpAddr()};  // would be valid for all addresses
  EXPECT_EQ(security_->GenerateTicketAndKey(ServerKey, request_, &clone), EINVAL);
}

TEST_F(TicketTest, BlacklistConcernsOlderTicketsOfExternalUsers) {
  request_.params.isExternal = true;
  const std::string external = Make().encryptedticket();
  request_.params.isExternal = false;
  const std::string internal = Make().encryptedticket();
  ASSERT_EQ(Open(external), 0);
  // The blacklist counts in milliseconds, and a ticket is revoked if it was made at or before the
  // listed time. One made in second 1000 still opens with 999999 in the list, but not with
  // 1000000.
  const uint64_t made = ticket_.creationtimesec() * 1000;
  const uint64_t before = made - 1;
  security_->UpdateBlacklistedAe(&request_.uid, &before, 1, false);
  EXPECT_EQ(Open(external), 0);
  security_->UpdateBlacklistedAe(&request_.uid, &made, 1, false);
  EXPECT_EQ(Open(external), EKEYREVOKED);
  // The user is the same, but the blacklist doesn't apply to tickets that aren't external.
  EXPECT_EQ(Open(internal), 0);
  // With true, the given list replaces the old one, here by nothing. Otherwise the entry would
  // stay for later tests, which use the same uid.
  security_->UpdateBlacklistedAe(nullptr, nullptr, 0, true);
  EXPECT_EQ(Open(external), 0);
}

TEST_F(TicketTest, ImpersonationMessages) {
  ImpersonationMsg msg, opened;
  msg.set_targetuid(5);
  for (const auto& [expiry, result] : {std::pair{Now() + 5, 0}, {Now() - 1, ETIME}}) {
    msg.set_expirytime(expiry);
    const std::string plain = msg.SerializeAsString();
    std::string sealed(plain.size() + 32, 0);
    Key key;
    ASSERT_EQ(security_->GetKey(ServerKey, &key), 0);
    ASSERT_EQ(
        Security::Encrypt(&key, reinterpret_cast<const uint8_t*>(plain.data()),
                          static_cast<int>(plain.size()), reinterpret_cast<uint8_t*>(sealed.data()),
                          static_cast<int>(sealed.size()), nullptr),
        0);
    EXPECT_EQ(security_->DecryptImpersonationMsg(sealed, &opened), result);
    // Without its first byte the message can't be decrypted. That gives EIO, whether or not the
    // message inside has expired.
    EXPECT_EQ(security_->DecryptImpersonationMsg(sealed.substr(1), &opened), EIO);
  }
  EXPECT_EQ(opened.targetuid(), 5u);
}

TEST_F(TicketTest, FileIsReadAgainWhenItHasChanged) {
  // Comments, empty lines and lines of blanks are skipped. "red" comes twice, and the later line
  // wins.
  Write("# tickets\n\n" + Line("red", MakeFor("a")) + "  \t\n" + Line("blue", MakeFor("b")) +
        Line("red", MakeFor("c")));
  ASSERT_EQ(security_->SetTicketAndKeyFile(file_.c_str()), 0);
  EXPECT_EQ(Lookup("red"), "c");
  EXPECT_EQ(Lookup("blue"), "b");
  EXPECT_EQ(Lookup("green"), std::to_string(ENOENT));
  char name[5];
  TicketAndKey found;
  // Entries aren't numbered in the order of the file, as "blue" is number 0. The name takes 5
  // bytes with its final zero, so a buffer of 4 is too small.
  EXPECT_EQ(security_->GetTicketAndKeyEntry(ServerKey, 0, name, 5, &found), 0);
  EXPECT_STREQ(name, "blue");
  EXPECT_EQ(security_->GetTicketAndKeyEntry(ServerKey, 0, name, 4, &found), E2BIG);
  EXPECT_EQ(security_->GetTicketAndKeyEntry(ServerKey, 9, name, 5, &found), ENOENT);

  // Replaces the file several times in a row, as fast as possible.
  for (const char* user : {"d", "e", "f", "g"}) {
    const std::string old = file_;
    file_ += ".new";
    Write(Line("red", MakeFor(user)));
    // rename swaps in a finished file in one step, so a look-up can't meet a half-written one.
    ASSERT_EQ(rename(file_.c_str(), old.c_str()), 0);
    file_ = old;
    // The new file may have the same size and modification time as the old one, so these two alone
    // aren't enough to see the change. It counts as updated until a look-up has read it.
    EXPECT_TRUE(security_->IsTicketFileUpdated());
    EXPECT_EQ(Lookup("red"), user);
    EXPECT_FALSE(security_->IsTicketFileUpdated());
  }

  // The file is half written, then complete, then gone.
  const std::string line = Line("red", MakeFor("h"));
  Write(line.substr(0, 100));
  // The cut line can't be decoded, so the ticket that was read before stays in use. A cluster
  // without a ticket is still reported as not found.
  EXPECT_EQ(Lookup("red"), "g");
  EXPECT_EQ(Lookup("green"), std::to_string(ENOENT));
  Write(line);
  EXPECT_EQ(Lookup("red"), "h");
  // With the file gone, the ticket in memory goes on serving, while the time of the file is given
  // as -1.
  unlink(file_.c_str());
  EXPECT_EQ(Lookup("red"), "h");
  EXPECT_EQ(security_->GetTicketUpdatedTime(), -1);
}

// Anyone can make the file that is read where nobody names one.
TEST_F(TicketTest, StrangersFilesHaveToBeNamed) {
  if (geteuid() != 0) GTEST_SKIP() << "needs root";
  // A uid that is hardly in use. It ends the name of the file, and beside root it is the one owner
  // whose files are accepted there.
  const auto user = static_cast<uid_t>(1'000'000'000 + getpid());
  file_ = "/tmp/vexaticket_" + std::to_string(user);
  const auto make = [this](const char* ticket, uid_t owner) {
    // Unlinking first makes Write create a new file. Otherwise it would write through the symlink
    // made below and change the log.
    unlink(file_.c_str());
    Write(Line("red", MakeFor(ticket)));
    return chown(file_.c_str(), owner, owner);
  };
  // A path in this variable counts as named, and the owner of the file then doesn't matter, as is
  // shown further down.
  unsetenv("VEXA_TICKETFILE_LOCATION");
  ASSERT_EQ(make("stranger", user + 1), 0);
  testing::internal::CaptureStderr();
  EXPECT_EQ(security_->SetTicketAndKeyFile(file_.c_str()), ENOENT);
  EXPECT_NE(testing::internal::GetCapturedStderr().find("another user's"), std::string::npos);
  make("root", 0);
  EXPECT_EQ(security_->SetTicketAndKeyFile(file_.c_str()), 0);
  EXPECT_EQ(Lookup("red"), "root");
  make("stranger", user + 1);
  // The replacement belongs to another user, so it is passed over and root's ticket stays.
  EXPECT_EQ(Lookup("red"), "root");
  make("user", user);
  EXPECT_EQ(Lookup("red"), "user");
  // Others can link to texts of their own in root's files, such as the log of a service.
  const std::string log = dir_ + "/log";
  std::ofstream(log) << Line("red", MakeFor("stranger"));
  unlink(file_.c_str());
  // The hard link shows the owner of the log, which is root, so a look at the owner alone would
  // let it through. It has to be refused all the same, and the ticket of "user" stays.
  ASSERT_EQ(link(log.c_str(), file_.c_str()), 0);
  EXPECT_EQ(Lookup("red"), "user");
  unlink(file_.c_str());
  ASSERT_EQ(symlink(log.c_str(), file_.c_str()), 0);
  // For a symlink, the owner of the link itself decides. It is refused while the link belongs to
  // user + 1 and followed once it belongs to user, although the log behind it is the same.
  ASSERT_EQ(lchown(file_.c_str(), user + 1, user + 1), 0);
  EXPECT_EQ(Lookup("red"), "user");
  ASSERT_EQ(lchown(file_.c_str(), user, user), 0);
  EXPECT_EQ(Lookup("red"), "stranger");
  make("stranger", user + 1);
  setenv("VEXA_TICKETFILE_LOCATION", file_.c_str(), 1);
  EXPECT_EQ(Lookup("red"), "stranger");
  unsetenv("VEXA_TICKETFILE_LOCATION");
  // Services may share a file beside it.
  const std::string shared = file_ + "_service";
  ASSERT_EQ(rename(file_.c_str(), shared.c_str()), 0);
  // With the suffix, the path is no longer the default one of a user, so a file that belongs to
  // user + 1 is accepted.
  EXPECT_EQ(security_->SetTicketAndKeyFile(shared.c_str()), 0);
  unlink(shared.c_str());
}

// While tickets are renewed, every look-up finds one, and never an older one than before.
TEST_F(TicketTest, ReplacedWhileOthersLookItUp) {
  std::vector<std::string> lines;
  for (int i = 0; i < 100; ++i) {
    // The names all have four digits, so comparing them as strings compares the numbers.
    lines.push_back(Line("busy", MakeFor(std::to_string(1000 + i).c_str())));
  }
  Write(lines[0]);
  ASSERT_EQ(security_->SetTicketAndKeyFile(file_.c_str()), 0);
  std::vector<std::thread> readers;
  for (int i = 0; i < 4; ++i) {
    readers.emplace_back([this] {
      // A reader ends when it sees the last ticket, which stays in place, so no reader runs for
      // ever. Failed look-ups show up too: an errno such as 2 sorts after "1099" as text, so the
      // next ticket found then counts as older.
      for (std::string last = "1000"; last != "1099";) {
        const std::string now = Lookup("busy");
        if (now < last) {
          ADD_FAILURE() << now << " after " << last;
          return;
        }
        last = now;
      }
    });
  }
  for (const std::string& line : lines) {
    std::ofstream(dir_ + "/next") << line;
    rename((dir_ + "/next").c_str(), file_.c_str());
  }
  for (std::thread& reader : readers) reader.join();
}

TEST_F(TicketTest, BadLinesEndTheFile) {
  TicketAndKey badType = MakeFor("x"), noTicket;
  // Byte 2 holds the type of key, and 4 isn't one.
  badType.mutable_encryptedticket()->at(2) = 4;
  TicketAndKey cut = MakeFor("x");
  // 50 in hex announces a descriptor of 80 bytes, but only two bytes follow.
  cut.set_encryptedticket("\x50\x08\x01");
  noTicket.set_expirytime(Now());
  // Below, two characters of this line are replaced by one, which leaves the text a character too
  // short.
  const std::string damaged = Line("x", MakeFor("x"));
  // Reading stops at the first bad line. The ticket before it is kept and the line after it isn't
  // reached, so "good" is found and "after" is not.
  const struct {
    std::string line;
    int result;
  } cases[] = {{"x\n", EINVAL},
               {"x short\n", EBADF},
               {Line("x", badType), EBADF},
               {Line("x", cut), EBADF},
               {Line("x", noTicket), EBADF},
               {damaged.substr(0, 60) + "A" + damaged.substr(62) + "\n", EBADF},
               {"x " + std::string(90000, 'A') + "\n", E2BIG}};
  for (const auto& [line, result] : cases) {
    const std::string user = "before" + std::to_string(&line - &cases[0].line);
    Write(Line("good", MakeFor(user.c_str())) + line + Line("after", MakeFor("y")));
    EXPECT_EQ(security_->AddNewVexaServerTicketEntries(file_.c_str()), result);
    EXPECT_EQ(Lookup("good"), user);
    EXPECT_EQ(Lookup("after"), std::to_string(ENOENT));
  }
  EXPECT_EQ(security_->AddNewVexaServerTicketEntries("/nowhere"), ENOENT);
  const std::string pipe = dir_ + "/pipe";
  ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
  // Opening a pipe for reading normally blocks until somebody opens it for writing, and here
  // nobody does.
  EXPECT_EQ(security_->AddNewVexaServerTicketEntries(pipe.c_str()), 0);  // doesn't wait
  EXPECT_EQ(security_->SetTicketAndKey(ServerKeyTypeMax, "x", badType), EINVAL);
}

TEST_F(TicketTest, TypesHaveTheirOwnTickets) {
  Key key;
  key.set_key(std::string(32, 'b'));
  // Make needs a key for each type that it is asked for, and the fixture sets only two.
  security_->SetKey(BrennUtilKey, key);
  security_->SetKey(ClusterKey, key);
  Write(Line("gold", MakeFor("zuve", ZuveKey)) + Line("gold", MakeFor("util", BrennUtilKey)) +
        Line("gold", MakeFor("cluster", ClusterKey)));
  ASSERT_EQ(security_->AddNewVexaServerTicketEntries(file_.c_str()), 0);
  // The lines don't name the type. It comes from the descriptor in the ticket, so several tickets
  // for "gold" can stand side by side.
  EXPECT_EQ(Lookup("gold", ZuveKey), "zuve");
  // A ticket sealed with BrennUtilKey is filed as a server ticket, so it isn't found under its own
  // type.
  EXPECT_EQ(Lookup("gold", ServerKey), "util");
  EXPECT_EQ(Lookup("gold", BrennUtilKey), std::to_string(ENOENT));
  // From here on, look-ups for ServerKey give the cluster ticket. The test doesn't switch back,
  // and the tests below look up no tickets.
  security_->UseClusterTicketAsServerTicket();
  EXPECT_EQ(Lookup("gold", ServerKey), "cluster");
}

// While this is set as the source, SetKeyFile takes the key from here and not from the file.
int FromKeyStore(Key* key, const char** store) {
  *store = "file";
  key->set_key("from the store");
  return 0;
}

TEST_F(TicketTest, KeyFiles) {
  Key key;
  key.set_key(std::string(32, 'k'));
  std::string text;
  ASSERT_EQ(Security::EncodeDataForWritingToKeyFile(key.SerializeAsString(), &text), 0);
  // The message has 34 bytes, 2 for the tag and length of the field and 32 for the key. Encryption
  // adds 32, and the 66 bytes become 88 characters, four for every three bytes.
  EXPECT_EQ(text.size(), 88u);
  // The long comment is skipped, the text ends at the blank, and what comes after it is ignored.
  Write("# " + std::string(300, 'c') + "\n" + text + " rest\nnot read");
  EXPECT_EQ(security_->SetKeyFile(BrennUtilKey, file_.c_str()), 0);
  EXPECT_EQ(security_->GetKey(BrennUtilKey, &key), 0);
  EXPECT_EQ(key.key(), std::string(32, 'k'));

  // With a different key the text can still be decoded but not decrypted, which gives EBADF. A
  // value that isn't a key in hex gives ENOKEY.
  setenv("VEXA_KEYFILE_KEY", "ff0102030405060708090a0b0c0d0e0f", 1);
  EXPECT_EQ(security_->SetKeyFile(BrennUtilKey, file_.c_str()), EBADF);
  setenv("VEXA_KEYFILE_KEY", "secret", 1);
  std::string data;
  EXPECT_EQ(Security::DecodeDataFromKeyFile(text, &data), ENOKEY);
  EXPECT_EQ(security_->SetKeyFile(ServerKeyTypeMax, file_.c_str()), EINVAL);

  SetZuveKeySource(FromKeyStore);
  // Succeeds although there is no such file, because the source is asked instead.
  EXPECT_EQ(security_->SetKeyFile(BrennUtilKey, "/nowhere"), 0);
  // The source would otherwise serve later calls of SetKeyFile too. The key that came from it
  // stays set.
  SetZuveKeySource(nullptr);
  EXPECT_EQ(security_->GetKey(BrennUtilKey, &key), 0);
  EXPECT_EQ(key.key(), "from the store");
}

TEST_F(TicketTest, UsersFileComesFromTheEnvironment) {
  unsetenv("VEXA_TICKETFILE_LOCATION");
  // Three places are tried here in rising order of precedence: the default path with the effective
  // uid, the environment variable, and the path given to SetUserTicketPath.
  EXPECT_EQ(Security::GetUserTicketAndKeyFileLocation(),
            "/tmp/vexaticket_" + std::to_string(geteuid()));
  setenv("VEXA_TICKETFILE_LOCATION", "/a", 1);
  EXPECT_EQ(Security::GetUserTicketAndKeyFileLocation(), "/a");
  SetUserTicketPath("/b");
  EXPECT_EQ(Security::GetUserTicketAndKeyFileLocation(), "/b");
  SetUserTicketPath("");
}

}  // namespace
}  // namespace vexa::fs
