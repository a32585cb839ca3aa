// The local cluster: a process that tests, examples and benchmarks run against.
//
//   vexa-cluster [OPTION...] HOME      prints "ready" once it is up, takes orders from its standard
//                                      input (`help` lists them), and runs until that ends
//   vexa-cluster [OPTION...] --run PROGRAM ARG...
//                                      runs a program with VEXA_HOME pointing at the cluster
//   vexa-cluster --tell HOME ORDER...  gives an order to a running cluster
//
// Options: --rdma=ADDRESS makes the file servers reachable at that address, with RDMA on the
// simulated device that has it (see tests/rdma/simulated/simulated.h); --secure asks for sealing
// and writes tickets; --name=NAME names the cluster, by default "local"; --stop=SERVER stops that
// server while the program of --run writes a file; any other NAME=VALUE goes into the core-site
// file.
#include <arpa/inet.h>
#include <malloc.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <thread>

#include "fs/proto/fileserver_procs.h"
#include "tests/cluster/cluster.h"
#include "tests/cluster/control/control.h"

namespace {

using vexa::cluster::Cluster;
using vexa::cluster::Control;
using vexa::cluster::Fault;
using vexa::cluster::Faults;
using vexa::cluster::Options;
using vexa::cluster::Server;

int Serve(const Options& options) {
  Cluster cluster(options);
  Control control(&cluster.orders());
  if (!cluster.Start() || !control.Listen(options.home + "/control")) return 1;
  puts("ready");
  fflush(stdout);
  control.Serve(STDIN_FILENO, STDOUT_FILENO);
  for (const auto& server : cluster.servers()) cluster.Stop(server.get());
  cluster.CleanUp();
  _exit(0);  // the cluster's data isn't needed any more, so it isn't taken apart
}

// Stops a server while a program writes a file.
void StopDuringWrites(Cluster* cluster, Server* server) {
  // A rule that changes nothing; it is gone after the hundredth write.
  Fault rule;
  rule.procedure = vexa::fs::FileWriteMCProc;
  rule.skip = 99;
  Faults& faults = cluster->backstage().faults;
  faults.Add(rule);
  while (!faults.empty()) usleep(1000);
  cluster->Stop(server);
  fprintf(stderr, "Stopped %s\n", server->name().c_str());
}

int Run(Options options, const std::string& stopped, char** program) {
  char home[] = "/tmp/vexa-cluster-XXXXXX";
  if (!mkdtemp(home)) {
    perror(home);
    return 1;
  }
  int status = 1 << 8;
  options.home = home;
  Cluster cluster(options);
  Control control(&cluster.orders());
  Server* const server = cluster.Find(stopped);
  if (!stopped.empty() && !server) {
    fprintf(stderr, "no server %s\n", stopped.c_str());
  } else if (cluster.Start() && control.Listen(options.home + "/control")) {
    if (server) std::thread(StopDuringWrites, &cluster, server).detach();
    setenv("VEXA_HOME", home, 1);
    if (options.secure) {
      setenv("VEXA_TICKETFILE_LOCATION", (options.home + "/ticket").c_str(), 1);
    }
    const pid_t child = fork();
    if (child == 0) {
      prctl(PR_SET_PDEATHSIG, SIGTERM);
      unsetenv("GLIBC_TUNABLES");
      execvp(program[0], program);
      perror(program[0]);
      _exit(127);
    }
    // An interrupt is meant for the program; the cluster cleans up after it.
    signal(SIGINT, SIG_IGN);
    if (child > 0) waitpid(child, &status, 0);
  }
  cluster.CleanUp();
  std::error_code ignored;
  std::filesystem::remove_all(home, ignored);
  fflush(nullptr);
  _exit(WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status));
}

int Tell(const std::string& home, char** words) {
  std::string order;
  for (; *words; ++words) order += (order.empty() ? "" : " ") + std::string(*words);
  order += '\n';
  sockaddr_un address = {};
  address.sun_family = AF_UNIX;
  snprintf(address.sun_path, sizeof address.sun_path, "%s/control", home.c_str());
  const int fd = socket(AF_UNIX, SOCK_STREAM, 0);
  if (connect(fd, reinterpret_cast<sockaddr*>(&address), sizeof address) != 0 ||
      send(fd, order.data(), order.size(), MSG_NOSIGNAL) < 0) {
    perror(address.sun_path);
    return 1;
  }
  shutdown(fd, SHUT_WR);
  std::string answer;
  char buffer[4096];
  for (ssize_t count; (count = read(fd, buffer, sizeof buffer)) > 0;) answer.append(buffer, count);
  fputs(answer.c_str(), stdout);
  return answer.ends_with("ok\n") ? 0 : 1;
}

}  // namespace

int main(int argc, char** argv) {
  // Buffers for data come and go: keep their memory instead of giving it back each time.
  mallopt(M_MMAP_THRESHOLD, 1 << 30);
  mallopt(M_TRIM_THRESHOLD, 1 << 30);
  // Huge pages make memory cheaper, but have to be requested before a program starts.
  if (!getenv("GLIBC_TUNABLES")) {
    setenv("GLIBC_TUNABLES", "glibc.malloc.hugetlb=1", 1);
    execvp(argv[0], argv);
  }
  if (argc > 3 && strcmp(argv[1], "--tell") == 0) return Tell(argv[2], argv + 3);
  Options options;
  std::string stopped;
  for (char** word = argv + 1; *word; ++word) {
    const char* const equals = strchr(*word, '=');
    if (strcmp(*word, "--run") == 0 && word[1]) return Run(options, stopped, word + 1);
    if (strcmp(*word, "--secure") == 0) {
      options.secure = true;
    } else if (strncmp(*word, "--name=", 7) == 0) {
      options.name = *word + 7;
    } else if (strncmp(*word, "--rdma=", 7) == 0) {
      vexa::cluster::Rdma::address = ntohl(inet_addr(*word + 7));
    } else if (strncmp(*word, "--stop=", 7) == 0) {
      stopped = *word + 7;
    } else if (equals) {
      options.coreSite[std::string(*word, equals - *word)] = equals + 1;
    } else if (**word != '-' && !word[1]) {
      options.home = *word;
      return Serve(options);
    } else {
      break;
    }
  }
  fprintf(stderr, "usage: see the head of tests/cluster/main.cc\n");
  return 2;
}
