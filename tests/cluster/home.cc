// Writes the home directory: the files that a client reads at start-up.
#include <sys/shm.h>
#include <unistd.h>

#include <cstdio>
#include <filesystem>
#include <fstream>

#include "tests/cluster/cluster.h"

namespace vexa::cluster {
namespace {

constexpr int64_t kDay = 24 * 60 * 60;

bool WriteFile(const std::filesystem::path& path, const std::string& text) {
  std::error_code ignored;
  // A failure here still shows, since the file then can't be opened.
  std::filesystem::create_directories(path.parent_path(), ignored);
  std::ofstream out(path);
  out << text;
  // Closing writes out what is buffered, so an error such as a full disk is seen by the test
  // below.
  out.close();
  if (!out) perror(path.c_str());
  return bool{out};
}

std::string CoreSite(const std::map<std::string, std::string>& options) {
  std::string text = "<?xml version=\"1.0\"?>\n<configuration>\n";
  for (const auto& [name, value] : options) {
    text += "  <property><name>" + name + "</name><value>" + value + "</value></property>\n";
  }
  return text + "</configuration>\n";
}

}  // namespace

bool Cluster::WriteTicket(const std::string& path, const Person& person, int64_t seconds) {
  return secrets_ &&
         WriteFile(path, secrets_->TicketLine(options_.name,
                                              secrets_->Issue(person, fs::ServerKey, seconds)));
}

// The servers must have their ports by now, as these go into the files. The first file that can't
// be written ends the work with false.
bool Cluster::WriteHome() {
  const std::filesystem::path home = options_.home;
  std::string line = options_.name + (options_.secure ? " secure=true" : " secure=false");
  for (const auto& server : servers_) {
    // Only servers whose names begin with "zuve" are listed for clients.
    if (server->name().starts_with("zuve")) line += " 127.0.0.1:" + std::to_string(server->port());
  }
  // The port is the key of the statistics memory that this home's clients share.
  const std::string port = std::to_string(Find("fs0")->port());
  if (!WriteFile(home / "conf/vexa-clusters.conf", line + "\n") ||
      !WriteFile(home / "conf/brenn.conf", "brenn.server.port=" + port + "\n") ||
      !WriteFile(home / "conf/dbclient.conf", "") || !WriteFile(home / "hostname", "localhost\n") ||
      !WriteFile(home / "hostid", "00000000000" + port + "\n") ||
      !WriteFile(home / "hadoop/hadoop-3.3.4/etc/hadoop/core-site.xml",
                 CoreSite(options_.coreSite))) {
    return false;
  }
  // Without secrets there are no keys or tickets to write.
  if (!secrets_) return true;
  // The tickets are for the user who runs this process. If the cluster doesn't know that uid, it
  // is added as "tester", so that the store has the person whom the tickets name.
  std::optional<Person> person = store_.users.Find(getuid());
  if (!person) {
    person = Person{"tester", getuid(), {getgid()}};
    store_.users.Add(*person);
  }
  return WriteFile(home / "conf/keyfilekey", secrets_->KeyFileSetting() + "\n") &&
         WriteFile(
             home / "conf/vexaserverticket",
             secrets_->TicketLine(options_.name, secrets_->Issue(*person, fs::ZuveKey, kDay))) &&
         WriteTicket(home / "ticket", *person, kDay);
}

void Cluster::CleanUp() {
  // Size 0 without IPC_CREAT only looks for the memory, so nothing happens if no client has made
  // it. It has to be removed explicitly because System V shared memory outlives the processes that
  // use it.
  const int statistics = shmget(Find("fs0")->port(), 0, 0);
  if (statistics >= 0) shmctl(statistics, IPC_RMID, nullptr);
}

}  // namespace vexa::cluster
