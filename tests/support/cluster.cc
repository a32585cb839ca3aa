/*
 * Runs vexa-cluster as a child process and gives it orders over a socket pair that is the child's
 * standard input and output. An order is one line; the answer is any number of lines that start
 * with "- ", and then "ok". Most methods only put their arguments into an order and parse the
 * answer. The constructor waits for "ready" before anything else is sent, and a mutex keeps each
 * order together with its answer when several threads use the object.
 */
#include "tests/support/cluster.h"

#include <gtest/gtest.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <thread>

#include "tests/support/network.h"

namespace vexa::test {
namespace {

// Ends the whole process, since callers have no result to go on with. Being noreturn, it also lets
// FindProgram() and Port() end without a return.
[[noreturn]] void Fail(const std::string& what) {
  fprintf(stderr, "local cluster: %s\n", what.c_str());
  abort();
}

// Looked up at the start, as the link is wrong when unshare() has changed the root directory.
const std::filesystem::path ownFolder =
    std::filesystem::read_symlink("/proc/self/exe").parent_path();

std::string FindProgram() {
  for (const auto& path : {ownFolder / "vexa-cluster", ownFolder / "../tests/vexa-cluster"}) {
    if (std::filesystem::exists(path)) return path;
  }
  Fail("no vexa-cluster beside " + ownFolder.string());
}

// Bytes go over the line protocol in hex, so that blanks and newlines in them can't split a line.
// The unsigned type keeps bytes from 0x80 on at two digits.
std::string Hex(const std::string& bytes) {
  std::string text;
  char digits[3];
  for (const unsigned char byte : bytes) {
    snprintf(digits, sizeof digits, "%02x", byte);
    text += digits;
  }
  return text;
}

std::string Unhex(const std::string& text) {
  std::string bytes;
  for (size_t i = 0; i + 1 < text.size(); i += 2) {
    bytes += static_cast<char>(std::stoi(text.substr(i, 2), nullptr, 16));
  }
  return bytes;
}

// With VEXA_TEST_RDMA in the environment, tests run with file servers that have simulated RDMA
// devices. Returns the options for the cluster's command line.
std::vector<std::string> OptionsForRdma() {
  if (!getenv("VEXA_TEST_RDMA")) return {};
  // Static, so that a process with several clusters enters the network only once.
  static const bool entered = NeedPrivateNetwork("eth1", "10.9.0.1");
  if (!entered) return {};  // the tests are skipped
  // The constructor calls this before fork(), so the cluster inherits these variables, and clients
  // in this process see them, too.
  setenv("SIMULATED_RDMA", "sim0:eth1", 1);
  setenv("VEXA_RDMA_SUPPORT", "true", 1);
  return {"--rdma=10.9.0.1", "fs.vexa.disable.rdma.transport=false"};
}

// Reserves the port while this process lives. The library first tries a cluster's former addresses,
// and no other cluster may answer there.
void KeepPort(uint16_t port) {
  // The socket is never closed, which is what keeps the port. It doesn't listen, so connections to
  // it are refused. Programs that this process starts don't inherit it.
  const int keeper = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
  const int on = 1;
  // Lets bind() succeed while old connections of the stopped server are still in TIME_WAIT.
  setsockopt(keeper, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
  sockaddr_in address = {};
  address.sin_family = AF_INET;
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  address.sin_port = htons(port);
  if (bind(keeper, reinterpret_cast<sockaddr*>(&address), sizeof address) != 0) perror("port");
}

}  // namespace

LocalCluster::LocalCluster(const std::vector<std::string>& options) {
  const std::vector<std::string> forRdma = OptionsForRdma();
  const std::string program = FindProgram();
  char home[] = "/tmp/vexa-test-XXXXXX";
  if (!mkdtemp(home)) Fail("no temporary directory");
  home_ = home;
  int ends[2];
  // With SOCK_CLOEXEC, only the copies that dup2() makes survive in the cluster. No other program
  // that this process starts can hold control_ open and so keep the cluster alive.
  if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0) Fail("no socket pair");
  // Made before fork(), because a child of a process with threads shouldn't allocate memory before
  // exec. The pointers refer to strings that live until the end of this constructor.
  std::vector<const char*> words = {program.c_str()};
  for (const std::string& option : forRdma) words.push_back(option.c_str());
  for (const std::string& option : options) words.push_back(option.c_str());
  words.push_back(home);
  words.push_back(nullptr);
  process_ = fork();
  if (process_ == 0) {
    // The cluster ends when the other end of this pair closes, no matter how this process ends.
    dup2(ends[1], STDIN_FILENO);
    dup2(ends[1], STDOUT_FILENO);
    execv(program.c_str(), const_cast<char**>(words.data()));
    // Unlike exit(), this doesn't run the parent's exit handlers or write out its buffered output
    // a second time.
    _exit(127);
  }
  // If this copy stayed open, ReadLine() would wait forever for a cluster that has died, instead
  // of seeing the end of the stream.
  close(ends[1]);
  control_ = ends[0];
  if (process_ < 0 || ReadLine() != "ready") Fail("doesn't start");
}

LocalCluster::~LocalCluster() {
  // Has to come first, while the cluster still answers and its servers run.
  for (const std::string& complaint : TakeComplaints())
    ADD_FAILURE() << "on the wire: " << complaint;
  for (const char* const server : {"zuve0", "zuve1", "zuve2", "fs0", "fs1", "gw0"}) {
    Stop(server);
    // Only a stopped server's port can be bound. Port() ends the process for an unknown name, so
    // the list above must match the cluster's servers.
    KeepPort(Port(server));
  }
  // This ends the cluster. Its directory is removed only after waitpid(), when nothing writes
  // there any more.
  close(control_);
  waitpid(process_, nullptr, 0);
  std::error_code ignored;
  std::filesystem::remove_all(home_, ignored);
}

void LocalCluster::LetActForOthers() const {
  setenv("VEXA_IMPERSONATION_ENABLED", "1", 1);
  const std::string proxies = home_ + "/conf/proxy";
  std::filesystem::create_directories(proxies);
  std::filesystem::permissions(proxies, std::filesystem::perms(0755));
  std::ofstream(proxies + "/root") << "";
}

void LocalCluster::Introduce(const LocalCluster& other) const {
  const std::string list = "/conf/vexa-clusters.conf";
  // Appends, so this cluster's own entry stays. It works in one direction; the other cluster needs
  // its own call.
  std::ofstream(home_ + list, std::ios::app) << std::ifstream(other.home_ + list).rdbuf();
}

uint16_t LocalCluster::Port(const std::string& server) {
  for (const std::string& line : Order("servers")) {
    std::istringstream words(line);
    std::string name;
    uint16_t port = 0;
    if (words >> name >> port && name == server) return port;
  }
  Fail("no server " + server);
}

// Sends only what differs from a default Fault: program 28, procedure 22 and status 5 give "fault
// program=28 procedure=22 status=5". `status` and `body` are optionals, so a status of 0 and an
// empty body are sent as well.
int LocalCluster::Inject(const Fault& fault) {
  const Fault usual;
  std::ostringstream order;
  order << "fault";
  const auto number = [&](const char* name, int64_t value, int64_t otherwise) {
    if (value != otherwise) order << ' ' << name << '=' << value;
  };
  if (!fault.server.empty()) order << " server=" << fault.server;
  number("program", fault.program, usual.program);
  number("procedure", fault.procedure, usual.procedure);
  number("skip", fault.skip, usual.skip);
  number("every", fault.every, usual.every);
  number("times", fault.times, usual.times);
  if (fault.status) order << " status=" << *fault.status;
  number("apply", fault.apply, usual.apply);
  number("reply", fault.reply, usual.reply);
  number("delay", fault.delayMs, usual.delayMs);
  number("hold", fault.holdMs, usual.holdMs);
  number("reject", fault.reject, usual.reject);
  if (!fault.merge.empty()) order << " merge=" << Hex(fault.merge);
  if (fault.body) order << " body=" << Hex(*fault.body);
  number("data", fault.data, usual.data);
  number("flip", fault.flip, usual.flip);
  number("epoch", fault.epoch, usual.epoch);
  number("repeat", fault.repeat, usual.repeat);
  number("bytewise", fault.bytewise, usual.bytewise);
  number("cut", fault.cut, usual.cut);
  number("close", fault.close, usual.close);
  const std::vector<std::string> answer = Order(order.str());
  // 0 if the order was refused. To Heal(), 0 means all faults.
  return answer.empty() ? 0 : std::stoi(answer.front());
}

void LocalCluster::Heal(int fault) { Order("unfault " + std::to_string(fault)); }

std::vector<Request> LocalCluster::Requests(int program, int procedure) {
  std::vector<Request> requests;
  for (const std::string& line : Order("log read")) {
    std::istringstream words(line);
    Request request;
    std::string body;
    words >> request.server >> request.connection >> request.program >> request.procedure >>
        request.callId >> request.dataLen >> request.hit >> body;
    // Filters before decoding, as the order always returns the whole log.
    if ((program != 0 && program != request.program) ||
        (procedure != 0 && procedure != request.procedure)) {
      continue;
    }
    request.body = Unhex(body);
    requests.push_back(std::move(request));
  }
  return requests;
}

bool LocalCluster::AwaitRequests(size_t count, int program, int procedure, int seconds) {
  // Doesn't look at the clock, so a busy machine gets more time.
  for (int ms = 0; ms < 1000 * seconds; ++ms) {
    // Each look fetches the log again, and more requests than `count` will do, too.
    if (Requests(program, procedure).size() >= count) return true;
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  return false;
}

std::vector<std::string> LocalCluster::TakeChanges(const std::string& path) {
  std::vector<std::string> changes = Order("changes " + path);
  for (std::string& change : changes) change = Unhex(change);
  return changes;
}

std::vector<std::string> LocalCluster::Order(const std::string& order) {
  // Held until the answer is complete, or another thread could read its lines. The order itself
  // must not have a newline, which would make it two orders with two answers.
  const std::lock_guard turn(ordering_);
  const std::string line = order + "\n";
  // Without MSG_NOSIGNAL, SIGPIPE would kill the process before it could tell that the cluster is
  // gone.
  if (send(control_, line.data(), line.size(), MSG_NOSIGNAL) < 0) Fail("is gone");
  std::vector<std::string> answer;
  while (true) {
    const std::string text = ReadLine();
    if (text == "ok") return answer;
    if (text.starts_with("- ")) {
      answer.push_back(text.substr(2));
    } else {
      // Any other line is a refusal and ends the answer. Only the test fails, and the next order
      // can follow.
      ADD_FAILURE() << order << ": " << text;
      return answer;
    }
  }
}

// One read may bring several lines or part of one; what follows the newline stays in input_ for
// the next call. Except in the constructor, the caller holds ordering_.
std::string LocalCluster::ReadLine() {
  size_t end;
  while ((end = input_.find('\n')) == std::string::npos) {
    char buffer[65536];
    const ssize_t count = read(control_, buffer, sizeof buffer);
    if (count < 0 && errno == EINTR) continue;
    if (count <= 0) Fail("is gone");
    input_.append(buffer, count);
  }
  std::string line = input_.substr(0, end);
  input_.erase(0, end + 1);
  return line;
}

}  // namespace vexa::test
