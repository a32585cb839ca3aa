// The home directory: what a client reads at start-up.
#include <cstdio>
#include <filesystem>
#include <fstream>

#include "tests/cluster/cluster.h"

namespace vexa::cluster {
namespace {

bool WriteFile(const std::filesystem::path& path, const std::string& text) {
  std::ofstream out(path);
  out << text;
  out.close();
  if (!out) perror(path.c_str());
  return bool{out};
}

}  // namespace

bool Cluster::WriteHome() const {
  const std::filesystem::path conf = std::filesystem::path(home_) / "conf";
  std::error_code error;
  std::filesystem::create_directories(conf, error);
  std::string line = "local secure=false";
  for (const auto& server : servers_) {
    if (server->name().starts_with("zuve")) line += " 127.0.0.1:" + std::to_string(server->port());
  }
  return WriteFile(conf / "vexa-clusters.conf", line + "\n");
}

}  // namespace vexa::cluster
