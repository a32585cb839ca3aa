/*
 * Feeds cluster lists to the parser, from memory and from the installation's file, and compares
 * the entries it hands out with a printed form. Options on a line end up in the store that
 * MyClusterOptions returns, so the parser is checked there as well. A replacement for getaddrinfo
 * records the names looked up, which lets a test tell which clusters were resolved.
 */
#include "fs/common/clusterconf.h"

#include <dlfcn.h>
#include <gtest/gtest.h>
#include <netdb.h>

#include <fstream>

#include "fs/common/cluster_options.h"
#include "tests/support/tempdir.h"

static std::string lookedUp;

// The program's own definition is found before the C library's, and C linkage gives it the
// matching symbol name. RTLD_NEXT then finds the real function, so look-ups still work.
extern "C" int getaddrinfo(const char* name, const char* service, const addrinfo* hints,
                           addrinfo** found) {
  lookedUp += std::string(name) + " ";
  static const auto next =
      reinterpret_cast<decltype(&getaddrinfo)>(dlsym(RTLD_NEXT, "getaddrinfo"));
  return next(name, service, hints, found);
}

namespace vexa::fs {
namespace {

std::string Print(const ClusterConfEntry& e) {
  std::string out = e.name;
  for (const ZUVEHost& h : e.hosts) {
    out += " " + h.host + "(";
    for (const IpAddr& ip : h.ips) out += ip.toString() + " ";
    out += std::to_string(h.port) + ")";
  }
  return out;
}

struct Line {
  std::string line;
  std::string entry;  // empty: the line is skipped
};

TEST(ClusterConf, EveryFormOfLine) {
  const std::string fd2 = "fd00:0000:0000:0000:0000:0000:0000:0002";
  // Of 1000 hosts on a line the first 128 are kept.
  std::string many = "many", first128 = "many";
  for (int i = 0; i < 1000; ++i) {
    many += " 10.1.1.1";
    if (i < 128) first128 += " (10.1.1.1 7222)";
  }
  // Of 20 addresses for one host 16 are kept: one is there from the start and i = 1 to 15 add the
  // others.
  std::string ips = "10.0.0.1", first16 = "10.0.0.1 ";
  for (int i = 1; i < 20; ++i) {
    ips += ";10.0.0.1";
    if (i < 16) first16 += "10.0.0.1 ";
  }
  // A bad host is dropped and the rest of the line survives, but a line left without hosts, or
  // with a bad option value, gives no entry. A port written at one address holds for the whole
  // host, as in c3. Without brackets the last group of fd00::2:5000 is taken as the port; brackets
  // keep it in the address. Repeated names give separate entries.
  const Line lines[] = {
      {"# Comment 10.0.0.1", ""},
      {"", ""},
      {"nothing", ""},
      {"options zuveHttpsPort=7000", ""},
      {"refused secure=maybe 10.0.0.1", ""},
      {"unresolved no-such-host.invalid", ""},
      {"c1 10.0.0.1", "c1 (10.0.0.1 7222)"},
      {"c1 10.0.0.1:5000", "c1 (10.0.0.1 5000)"},
      {"  c2   10.0.0.1  10.0.0.2 ", "c2 (10.0.0.1 7222) (10.0.0.2 7222)"},
      {"c3 secure=false host1,10.0.0.1:7223;10.0.0.2", "c3 host1(10.0.0.1 10.0.0.2 7223)"},
      // "127.1" is looked up like a name, but works on every machine.
      {"c4 127.1", "c4 127.1(127.0.0.1 7222)"},
      {"c4 127.1:5000 no-such-host.invalid:1", "c4 127.1(127.0.0.1 5000)"},
      {"c5 [fd00::2]:5000", "c5 (" + fd2 + " 5000)"},
      {"c5 [fd00::2] [2001:db8::1:2]",
       "c5 (" + fd2 + " 7222) (2001:0db8:0000:0000:0000:0000:0001:0002 7222)"},
      {"c5 zuve,fd00::2", "c5 zuve(" + fd2 + " 7222)"},
      {"c5 fd00::2:5000", "c5 (" + fd2 + " 5000)"},
      {"c6 10.0.0.1:70000;10.0.0.2", "c6 (10.0.0.2 7222)"},
      {"c7 10.0.0.1 # 10.0.0.3", "c7 (10.0.0.1 7222) (10.0.0.3 7222)"},
      {"c8 " + ips, "c8 (" + first16 + "7222)"},
      {many, first128},
      {"PROD 10.0.0.9", "PROD (10.0.0.9 7222)"},
  };
  std::string text;
  for (const Line& l : lines) text += l.line + "\n";
  // This line has no newline at its end and must not become an entry, as a list cut off in the
  // middle could hold half an address.
  text += "unfinished 10.0.0.1";

  ClusterConfParser list(text.data(), text.size());
  for (const Line& l : lines) {
    if (l.entry.empty()) continue;
    const ClusterConfEntry* entry = list.GetNextEntry();
    ASSERT_NE(entry, nullptr) << l.line;
    EXPECT_EQ(Print(*entry), l.entry);
  }
  EXPECT_EQ(list.GetNextEntry(), nullptr);
  // The default is the first line that gave an entry; the skipped ones before it don't count.
  EXPECT_STREQ(list.GetDefaultClusterName(), "c1");
  ASSERT_NE(list.FindEntry("prod"), nullptr);
  EXPECT_EQ(list.FindEntry("unfinished"), nullptr);
  EXPECT_FALSE(MyClusterOptions().IsSecurityEnabled("c3"));
  EXPECT_TRUE(MyClusterOptions().IsSecurityEnabled("c1"));
}

TEST(ClusterConf, NamesAndAddresses) {
  uint32_t ip = 7;
  EXPECT_TRUE(ConvertIP("10.1.2.3", &ip));
  EXPECT_EQ(ip, 0x0A010203u);
  for (const char* const text : {"10.1.2", "10.1.2.300", "host"}) {
    EXPECT_FALSE(ConvertIP(text, &ip)) << text;
    EXPECT_EQ(ip, 0u);
  }
  uint8_t bytes[9];
  int count = 7;
  EXPECT_EQ(GetIpv4AddrByName("no-such-host.invalid", bytes, sizeof bytes, &count), -1);
  EXPECT_EQ(count, 0);
  ZUVEHost host("no-such-host.invalid");
  // The name passed here is resolved, not the one the host was built with.
  host.ResolveName("127.0.0.1");
  ASSERT_EQ(host.ips.size(), 1u);
  EXPECT_EQ(host.ips[0].ipv4(), 0x7f000001u);
}

// While a name service is away, each look-up can take many seconds.
TEST(ClusterConf, OnlyTheHostsOfTheWantedCluster) {
  // The first "b" line has no host that resolves, so the search goes on to " B 127.2", whose case
  // and leading space don't matter. 127.2 is short for 127.0.0.2.
  const std::string text =
      "#b 127.4\na 127.1\nb no-such-host.invalid\n B 127.2\nb 127.3\nc 127.5\n";
  ClusterConfParser list(text.data(), text.size());
  // The record is shared by the whole process and may hold 127.1 from an earlier test.
  lookedUp.clear();
  const ClusterConfEntry* const entry = list.FindEntry("b");
  ASSERT_NE(entry, nullptr);
  EXPECT_EQ(Print(*entry), "B 127.2(127.0.0.2 7222)");
  EXPECT_EQ(lookedUp.find("127.1"), std::string::npos) << lookedUp;
  EXPECT_NE(lookedUp.find("127.2"), std::string::npos) << lookedUp;
  EXPECT_EQ(list.FindEntry("#b"), nullptr);
}

TEST(ClusterConf, ListOfTheInstallation) {
  const std::string home = test::MakeHome();
  EXPECT_EQ(ClusterConfParser(nullptr).GetDefaultClusterName(), nullptr);
  // The temporary stream is closed at the end of this statement, so the text is in the file before
  // the next parser reads it.
  std::ofstream(home + "/conf/vexa-clusters.conf") << "home 10.0.0.1\n";
  EXPECT_STREQ(ClusterConfParser(nullptr).GetDefaultClusterName(), "home");
}

}  // namespace
}  // namespace vexa::fs
