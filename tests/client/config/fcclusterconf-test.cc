/*
 * Tests FCClusterConfParser against cluster lists written to a temporary home, with host lookups
 * under the tests' control. A getaddrinfo defined here replaces the C library's, and two globals
 * steer it and count its calls, so tests share them and must restore what they change. The fixture
 * writes a first list before a test builds its parser; a test that wants another list writes it,
 * then builds a parser, refreshes one or asks it again. DNS records don't pass through that
 * function: a small UDP server on a loopback port answers for them from its own thread.
 */
#include "fs/client/fileclient/cc/config/fcclusterconf.h"

#include <arpa/nameser.h>
#include <dlfcn.h>
#include <gtest/gtest.h>
#include <netdb.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <thread>

#include "fs/client/fileclient/cc/config/options.h"
#include "fs/common/cluster_options.h"
#include "fs/common/gtrace.h"
#include "tests/support/tempdir.h"

// While true, each host lookup fails. It outlives the fixture, so a test that sets it also has to
// clear it.
static bool dnsIsAway = false;
static int numLookUps = 0;

// Stands in for the C library's. There is one host, "far".
extern "C" int getaddrinfo(const char* name, const char* service, const addrinfo* hints,
                           addrinfo** found) {
  const bool isFar = strcmp(name, "far") == 0;
  ++numLookUps;
  if (dnsIsAway) {
    // For a name other than "far" the result is EAI_NONAME whether DNS is away or not, so errno is
    // the only sign that the answer isn't final. The row "alpha nowhere" further down rests on it:
    // alpha stays the default when looked up with EMFILE set, but a parser built later, with DNS
    // back, takes beta.
    errno = EMFILE;
    return isFar ? EAI_AGAIN : EAI_NONAME;
  }
  // Numeric addresses end here too, so the lists below work only if the parser reads addresses
  // without this function.
  if (!isFar) return EAI_NONAME;
  // RTLD_NEXT finds the definition after this one in the search order. A plain call by name would
  // come back here and recurse.
  static const auto real =
      reinterpret_cast<decltype(&getaddrinfo)>(dlsym(RTLD_NEXT, "getaddrinfo"));
  // A numeric address needs no name server. Port and hints pass through, and the result is the
  // library's own, so freeaddrinfo can release it.
  return real("10.0.0.99", service, hints, found);
}

namespace vexa::fs {
namespace {

class ClustersTest : public testing::Test {
 protected:
  ClustersTest() {
    // Lines that are awkward in different ways: a comment, a blank line, indents, a cluster with
    // an option but no host, a line of over 6000 characters, and a last line without a line end.
    // In c2, "h2" can't be looked up, so only its address is left.
    WriteList(
        "# The clusters\n\n"
        "c1 10.0.0.1:7222 10.0.0.2\n"
        "   empty secure=true\n"
        "   # indented\n"
        "   c2 h2,10.0.1.1:7222\n"
        "long" +
        std::string(6000, ' ') +
        "10.0.2.1\n"
        "last 10.0.3.19");
  }

  // Replaces the whole file. The temporary stream closes at the end of the statement, so the text
  // can be read once this returns.
  void WriteList(const std::string& text) { std::ofstream(file_) << text; }
  static std::string Name(const ClusterConfEntry* entry) { return entry ? entry->name : "none"; }
  // Shows just the first address of each host, so that address must exist. Unlike Name, it needs
  // an entry that isn't null.
  static std::string Hosts(const ClusterConfEntry* entry) {
    std::string out;
    for (const ZUVEHost& h : entry->hosts) {
      out += (out.empty() ? "" : " ") + h.ips[0].toString() + ":" + std::to_string(h.port);
    }
    return out;
  }

  // The order matters: file_ is made from home_, and both are ready before the constructor's body
  // writes the list.
  const std::string home_ = test::MakeHome(), file_ = home_ + "/conf/vexa-clusters.conf";
};

TEST_F(ClustersTest, FindsClusters) {
  FCClusterConfParser clusters(nullptr, false, nullptr);
  EXPECT_STREQ(clusters.GetDefaultClusterName(), "c1");
  // The second host is listed without a port and gets 7222.
  EXPECT_EQ(Hosts(clusters.GetDefaultClusterEntry()), "10.0.0.1:7222 10.0.0.2:7222");
  EXPECT_EQ(Hosts(clusters.LookupCluster("LAST")), "10.0.3.19:7222") << "needs no line end";
  EXPECT_EQ(Hosts(clusters.LookupCluster("long")), "10.0.2.1:7222");
  EXPECT_EQ(clusters.LookupCluster("empty"), nullptr);
  EXPECT_EQ(clusters.LookupCluster(nullptr), nullptr);

  EXPECT_EQ(Name(clusters.LookupCluster("10.0.0.2", 7222)), "c1");
  EXPECT_EQ(Name(clusters.LookupCluster("10.0.0.2", 5181)), "none");
  // "h2" has no address, so it is found by its text, and case doesn't count.
  EXPECT_EQ(Name(clusters.LookupCluster("H2", 7222)), "c2");
  // With port 0 the first argument can be a cluster's name.
  EXPECT_EQ(Name(clusters.LookupCluster("c2", 0)), "c2");
  // The loopback address isn't in the list, yet it gives an entry, named after address and port.
  EXPECT_EQ(Name(clusters.LookupCluster("127.0.0.1", 7222)), "127.0.0.1:7222");
  EXPECT_EQ(Name(clusters.LookupVexaDBCluster("h9, h2")), "c2");
  // h2 is listed for port 7222, not 5181, so the search goes on to the second host, which is in
  // c1.
  EXPECT_EQ(Name(clusters.LookupVexaDBCluster("h2:5181,10.0.0.1:7222")), "c1");
  EXPECT_EQ(Name(clusters.LookupVexaDBCluster("h2:72758")), "none") << "7222 in 16 bits";
  // Empty items are skipped. The text has 1020 + 2 = 1022 characters here and 1032 in the next
  // check, which is beyond what is read.
  EXPECT_EQ(Name(clusters.LookupVexaDBCluster((std::string(1020, ',') + "h2").c_str())), "c2");
  EXPECT_EQ(Name(clusters.LookupVexaDBCluster((std::string(1030, ',') + "h2").c_str())), "none");

  IpAddr ip;
  ip.parseString("10.0.0.2");
  EXPECT_TRUE(clusters.ClusterContainsIP("c1", ip, 7222));
  // Here the case of the cluster's name counts, unlike in LookupCluster.
  EXPECT_FALSE(clusters.ClusterContainsIP("C1", ip, 7222));
  EXPECT_FALSE(clusters.ClusterContainsIP("c1", ip, 7222 + 65536));
}

TEST_F(ClustersTest, AddsWhatCallersName) {
  FCClusterConfParser clusters(nullptr, false, nullptr);
  // The first host, without a port, names the cluster. The blank after the comma isn't part of the
  // second host.
  EXPECT_EQ(Name(clusters.AddVexaDBCluster("10.0.5.5, 10.0.5.6:5181")), "10.0.5.5");
  EXPECT_EQ(Hosts(clusters.LookupCluster("10.0.5.5")), "10.0.5.5:7222 10.0.5.6:5181");
  // The address is printed in full, whereas the entry's name keeps the caller's spelling, as the
  // next lookup shows.
  EXPECT_EQ(Hosts(clusters.AddCluster("fd00::1", 99)),
            "fd00:0000:0000:0000:0000:0000:0000:0001:99");
  EXPECT_EQ(Name(clusters.LookupCluster("fd00::1", 99)), "fd00::1:99");
  EXPECT_EQ(clusters.AddCluster("", 7222), nullptr);
  // A host with blanks could pass for a line of the list, with options. It is refused as a whole:
  // the check after it shows that secure=false had no effect.
  EXPECT_EQ(clusters.AddCluster("10.9.9.9 secure=false 10.9.9.8", 7222), nullptr);
  EXPECT_TRUE(MyClusterOptions().IsSecurityEnabled("10.9.9.9"));

  struct Uri {
    const char* uri;
    int result;
    const char* added;  // the host and port by which it is found
  };
  // The scheme may be in capitals and a missing port means 7222. A URI without a host is valid but
  // adds nothing; port 70000 is above 65535 and is an error.
  const Uri uris[] = {
      {"vexafs://10.0.6.1:5000/a/b", 0, "10.0.6.1:5000"},
      {"VEXAFS://10.0.6.2/", 0, "10.0.6.2:7222"},
      {"vexafs:///", 0, nullptr},
      {"vexafs://10.0.6.4:70000/", EINVAL, nullptr},
      {"hdfs://10.0.6.3/", EINVAL, nullptr},
      {"/a/b", EINVAL, nullptr},
      {"vexafs://[", EINVAL, nullptr},
      {nullptr, EINVAL, nullptr},
  };
  for (const Uri& u : uris) {
    EXPECT_EQ(clusters.ParseURI(u.uri), u.result);
    if (u.added) {
      EXPECT_EQ(Name(clusters.LookupVexaDBCluster(u.added)), u.added);
    }
  }
  // This host stood in the hdfs URI, which must leave no entry behind when it is refused.
  EXPECT_EQ(clusters.LookupCluster("10.0.6.3", 7222), nullptr);
}

TEST_F(ClustersTest, CoreSiteNamesTheDefault) {
  // The second argument makes the site file decide. Without such a file there is no default,
  // although the list begins with c1.
  EXPECT_EQ(FCClusterConfParser(nullptr, true, nullptr).GetDefaultClusterName(), nullptr);
  WriteList(
      "c1 10.0.0.1\nc2 h2,10.0.1.1:7223 10.0.0.99\nc3 10.0.1.1:7223\n10.0.2.1:7222 10.0.2.2\n");
  const struct {
    const char *server, *name;
  } cases[] = {
      {"", "c1"},
      {"10.0.1.1:7223", "c2"},
      {"h2:7223", "c2"},
      {"far", "c2"},  // listed by its address
      {"10.0.2.1", "10.0.2.1:7222"},
      {"10.0.1.1", "10.0.1.1:7222"},  // another port
      {"c2", "c1"},                   // isn't a host
  };
  for (const auto& c : cases) {
    // The parser looks for "/site.xml" below the home directory. The file is closed, and so
    // complete, before the parser is built.
    std::ofstream(home_ + "/site.xml")
        << "<a><b><name>fs.default.name</name><value>vexafs://" << c.server << "/</value></b></a>";
    FCClusterConfParser clusters(nullptr, true, "/site.xml");
    EXPECT_STREQ(clusters.GetDefaultClusterName(), c.name) << c.server;
    EXPECT_EQ(Name(clusters.GetDefaultClusterEntry()), c.name);
    EXPECT_EQ(Name(clusters.LookupCluster("c1")), "c1");
  }
}

// Otherwise, a connect that fails only complains of a missing ticket.
TEST_F(ClustersTest, LogNamesLinesOfNoUse) {
  // The trace buffer must exist before GT is used below.
  ASSERT_EQ(InitGT(nullptr, nullptr, 64), 0);
  // Only blanks separate fields, so a tab makes a line useless. A carriage return does no harm
  // after a host or on an empty line, but spoils the option secure=false.
  const struct {
    const char* line;
    bool isNamed;
  } cases[] = {
      {"a secure=false 10.0.0.1", false},
      {"a 10.0.0.1:7222\r\n\r\n \t", false},
      {"a far", false},
      {"a\t10.0.0.1", true},
      {"a\tx 10.0.0.1", true},
      {"a nowhere", true},
      {"a 10.0.0.1 secure=false\r", true},
  };
  for (const auto& c : cases) {
    WriteList(c.line);
    // Lines that are in order must stay out of the log even while lookups fail: "far" may come
    // back. "nowhere" is tried with DNS working, so that its answer is final.
    dnsIsAway = !c.isNamed;
    testing::internal::CaptureStderr();
    FCClusterConfParser clusters(nullptr, false, nullptr);
    // Reads the same list a second time, which must not log the line again.
    clusters.RefreshClusters();
    GT.load()->GetMyGT().Dump();
    const std::string text = testing::internal::GetCapturedStderr();
    const size_t first = text.find("No usable cluster");
    EXPECT_EQ(first != text.npos, c.isNamed) << c.line;
    // If nothing was found, first is npos and first + 1 wraps to 0, so this searches the whole
    // text again and finds nothing.
    EXPECT_EQ(text.find("No usable cluster", first + 1), text.npos) << "once is enough";
  }
  dnsIsAway = false;
}

// Without its host names, the first cluster is still the default.
TEST_F(ClustersTest, DefaultIsTheSameWhileDnsIsAway) {
  // The hosts are null where no entry can be had even with DNS back. A line without hosts or with
  // an unknown option never holds the first place, so beta is the default in the row with
  // "colour=red".
  const struct {
    const char *uri, *list, *name, *hosts;
  } cases[] = {
      {"vexafs://far:7223/", "beta 10.0.0.1\n", "far:7223", "10.0.0.99:7223"},
      {"vexafs://far:7223/", "beta 10.0.0.1\nalpha far:7223\n", "alpha", "10.0.0.99:7223"},
      {"vexafs://far/", "beta 10.0.0.1\nalpha far\n", "alpha", "10.0.0.99:7222"},
      {"vexafs:///", "alpha far\nbeta 10.0.0.1\n", "alpha", "10.0.0.99:7222"},
      {"vexafs:///", "alpha far 10.0.0.2\nbeta 10.0.0.1\n", "alpha", "10.0.0.2:7222"},
      {"vexafs:///", "empty\nbad far colour=red\nbeta 10.0.0.1\n", "beta", "10.0.0.1:7222"},
      {"vexafs:///", "alpha far\n", "alpha", "10.0.0.99:7222"},
      {"vexafs:///", "alpha nowhere\nbeta 10.0.0.1\n", "alpha", nullptr},
  };
  for (const auto& c : cases) {
    WriteList(c.list);
    std::ofstream(home_ + "/site.xml")
        << "<a><b><name>fs.default.name</name><value>" << c.uri << "</value></b></a>";
    dnsIsAway = true;
    FCClusterConfParser clusters(nullptr, true, "/site.xml");
    EXPECT_STREQ(clusters.GetDefaultClusterName(), c.name);
    // A cluster added while the default is still unresolved must not take its place.
    clusters.AddCluster("10.0.0.5", 7222);
    if (const ClusterConfEntry* entry = clusters.GetDefaultClusterEntry()) {
      EXPECT_EQ(Hosts(entry), c.hosts);
    }
    dnsIsAway = false;
    const ClusterConfEntry* const entry = clusters.GetDefaultClusterEntry();
    ASSERT_EQ(entry != nullptr, c.hosts != nullptr) << c.list;
    if (entry) {
      EXPECT_EQ(Hosts(entry), c.hosts);
    }
    EXPECT_STREQ(clusters.GetDefaultClusterName(), c.name);
  }
  // A host that doesn't exist won't come back.
  EXPECT_STREQ(FCClusterConfParser(nullptr, true, "/site.xml").GetDefaultClusterName(), "beta");

  // The list has only the server's address, so its name tells nothing until DNS is back.
  std::ofstream(home_ + "/by_name.xml")
      << "<a><b><name>fs.default.name</name><value>vexafs://far/</value></b></a>";
  WriteList("beta 10.0.0.1\nalpha 10.0.0.99\n");
  dnsIsAway = true;
  FCClusterConfParser byName(nullptr, true, "/by_name.xml");
  // No entry at all, rather than beta, which would be wrong once "far" turns out to be 10.0.0.99.
  EXPECT_EQ(byName.GetDefaultClusterEntry(), nullptr);
  dnsIsAway = false;
  EXPECT_EQ(Name(byName.GetDefaultClusterEntry()), "alpha");

  WriteList("alpha far\nbeta far\ngamma far\n");
  dnsIsAway = true;
  FCClusterConfParser clusters(nullptr, false, nullptr);
  // Building the parser may have looked up hosts, so counting starts after it.
  numLookUps = 0;
  EXPECT_EQ(clusters.GetDefaultClusterEntry(), nullptr);
  EXPECT_EQ(numLookUps, 1) << "each can take long";
  dnsIsAway = false;

  std::filesystem::remove(file_);
  FCClusterConfParser late(nullptr, true, "/site.xml");
  EXPECT_EQ(late.GetDefaultClusterEntry(), nullptr);
  WriteList("alpha far\n");
  // Asking for the default reads the list that has appeared, without a call to RefreshClusters.
  EXPECT_EQ(Name(late.GetDefaultClusterEntry()), "alpha");
}

TEST_F(ClustersTest, FollowsTheFile) {
  using Names = std::vector<std::string>;
  FCClusterConfParser clusters(nullptr, false, nullptr);
  // The call remembers what it saw: the first one reports a change, the second none.
  EXPECT_EQ(clusters.isFileModified(), 1);
  EXPECT_EQ(clusters.isFileModified(), 0);
  ClusterConfEntry* c1 = clusters.LookupCluster("c1");

  std::ofstream(home_ + "/new") << "c1 10.9.9.9\nbad\nnew 10.0.8.1\nnewer 10.0.8.2\n";
  // A source that doesn't exist fails and leaves the present list in place.
  EXPECT_EQ(clusters.RenameGlobalClusterConfFile((home_ + "/none").c_str(), file_.c_str()), -1);
  EXPECT_EQ(clusters.RenameGlobalClusterConfFile((home_ + "/new").c_str(), file_.c_str()), 0);
  Names names;
  // Asks for two names at most. "bad" has no host and isn't counted, so c1 and new fill the two
  // places.
  EXPECT_EQ(clusters.GetClusters(2, &names), 0);
  EXPECT_EQ(names, (Names{"c1", "new"}));
  // The limit kept this one out; only a refresh loads the rest.
  EXPECT_EQ(clusters.LookupCluster("newer"), nullptr);
  EXPECT_EQ(clusters.RefreshClusters(), 0);
  EXPECT_EQ(Hosts(clusters.LookupCluster("newer")), "10.0.8.2:7222");
  // Callers hold such pointers, so a refresh keeps the entry where it is, with its old hosts,
  // although the file now says 10.9.9.9.
  EXPECT_EQ(clusters.LookupCluster("c1"), c1);
  EXPECT_EQ(Hosts(c1), "10.0.0.1:7222 10.0.0.2:7222");
  EXPECT_EQ(Name(clusters.LookupCluster("c2")), "c2") << "clusters never go";

  EXPECT_FALSE(clusters.SetNewClusterConfFile(nullptr));
  EXPECT_FALSE(clusters.SetNewClusterConfFile("/none"));
  std::ofstream(home_ + "/other") << "other 10.0.9.1";
  EXPECT_TRUE(clusters.SetNewClusterConfFile((home_ + "/other").c_str()));
  // With the first list gone, the refresh succeeds on the other file alone. It fails only when
  // both are missing.
  std::filesystem::remove(file_);
  EXPECT_EQ(clusters.RefreshClusters(), 0);
  EXPECT_EQ(Name(clusters.LookupCluster("other")), "other");
  std::filesystem::remove(home_ + "/other");
  EXPECT_EQ(clusters.RefreshClusters(), -1);
  EXPECT_EQ(clusters.isFileModified(), -1);
  WriteList("own 10.0.9.2\n");
  EXPECT_EQ(clusters.RefreshClusters(), 0);
  EXPECT_EQ(Name(clusters.LookupCluster("own")), "own") << "while a group's list is gone";
}

// A name server that gives one answer to one question.
class NameServer {
 public:
  // Each record's data, and its type.
  explicit NameServer(std::vector<std::pair<int, std::string>> records)
      : socket_(socket(AF_INET, SOCK_DGRAM, 0)) {
    address_.sin_family = AF_INET;
    address_.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    // Port 0 lets the system choose a free one, and getsockname writes it into address_ for the
    // caller. The socket is bound before the constructor returns, so an early query waits in it.
    socklen_t len = sizeof address_;
    bind(socket_, reinterpret_cast<sockaddr*>(&address_), len);
    getsockname(socket_, reinterpret_cast<sockaddr*>(&address_), &len);
    thread_ = std::thread([this, records = std::move(records)] { Answer(records); });
  }
  ~NameServer() {
    // On Linux this wakes a thread still waiting in recvfrom if no query came. The socket is
    // closed only after the join, while nobody uses its number any more.
    shutdown(socket_, SHUT_RDWR);
    thread_.join();
    close(socket_);
  }
  const sockaddr_in* address() const { return &address_; }

 private:
  void Answer(const std::vector<std::pair<int, std::string>>& records) {
    char query[512];
    sockaddr_in from = {};
    socklen_t len = sizeof from;
    const ssize_t n =
        recvfrom(socket_, query, sizeof query, 0, reinterpret_cast<sockaddr*>(&from), &len);
    // A DNS header has 12 bytes. This also ends the thread when the destructor wakes it.
    if (n < 12) return;
    // Copies the query's header with its ID, by which the client matches the reply.
    std::string reply(query, 12);
    reply[2] = '\x85';  // an authoritative answer
    reply[3] = records.empty() ? '\x03' : '\0';
    reply[7] = static_cast<char>(records.size());
    // No authority or additional records follow, even if the query had some, so both counts must
    // be zero.
    reply.replace(8, 4, 4, '\0');
    // The name ends with a zero byte, followed by two bytes each of type and class. For "c4.test."
    // the zero is at 8, so the question has 13 bytes.
    const size_t question = std::string(query + 12, static_cast<size_t>(n) - 12).find('\0') + 5;
    reply.append(query + 12, question);
    for (const auto& [type, data] : records) {
      // The first two bytes point back to offset 12, where the question has the name. Type, class
      // and time to live follow; the length comes next, high byte first.
      const char header[] = {'\xc0', 12, 0, static_cast<char>(type), 0, 1, 0, 0, 0, 9};
      reply.append(header, sizeof header);
      reply += static_cast<char>(data.size() >> 8);
      reply += static_cast<char>(data.size());
      reply += data;
    }
    sendto(socket_, reply.data(), reply.size(), 0, reinterpret_cast<sockaddr*>(&from), len);
  }

  const int socket_;
  sockaddr_in address_ = {};
  std::thread thread_;
};

std::string Strings(std::initializer_list<std::string> texts) {
  std::string data;
  // Each string in a TXT record follows a byte with its length, so a text can have at most 255
  // bytes.
  for (const std::string& t : texts) data += static_cast<char>(t.size()) + t;
  return data;
}

TEST_F(ClustersTest, AsksDns) {
  FCClusterConfParser clusters(nullptr, false, nullptr);
  {
    NameServer dns({{ns_t_cname, std::string("\1a\0", 3)},
                    {ns_t_txt, Strings({"c4 secure=false 10.0.0.9", ":7223"})},
                    {ns_t_txt, Strings({" C2 secure=false 10.6.6.6"})},
                    {ns_t_txt, Strings({"c5 10.0.0.8"}) + '\x09' + "short"}});
    EXPECT_EQ(clusters.LookupClusterInDns("c4.test.", dns.address()), 0);
  }
  ASSERT_NE(clusters.LookupCluster("c4"), nullptr);
  EXPECT_EQ(Hosts(clusters.LookupCluster("c4")), "10.0.0.9:7223");
  EXPECT_FALSE(MyClusterOptions().IsSecurityEnabled("c4"));
  // A record can't change a cluster that is already known: c2 keeps its host and its security.
  EXPECT_EQ(Hosts(clusters.LookupCluster("C2")), "10.0.1.1:7222") << "known before";
  EXPECT_TRUE(MyClusterOptions().IsSecurityEnabled("C2"));
  EXPECT_EQ(Hosts(clusters.LookupCluster("c5")), "10.0.0.8:7222");

  NameServer none({});
  EXPECT_EQ(clusters.LookupClusterInDns("c6.test.", none.address()), -1);
}

}  // namespace
}  // namespace vexa::fs
