/*
 * Answers HTTPS posts that trade a web token for a ticket, and misbehaves on demand. StartLogin
 * makes one Login, registers the order that sets its fault word, opens the port and only then
 * starts the accepting thread. Each connection gets a thread of its own in Talk, which hands the
 * decoded body to Answer; there Exchange swaps the token and TicketFor makes the ticket. The
 * connections share the fault word and the file of tokens, both under one mutex.
 */
#include "tests/cluster/services/login.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <openssl/evp.h>
#include <openssl/ssl.h>
#include <signal.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <sstream>
#include <thread>

#include "fs/common/newfile.h"
#include "tests/cluster/cluster.h"
#include "tests/cluster/control/hex.h"
#include "tests/cluster/services/certificates.h"
#include "tests/cluster/wire/seal.h"

namespace vexa::cluster {
namespace {

constexpr int64_t kDay = 24 * 60 * 60;

// A file that can't be opened reads as empty text, so a missing file of tokens means that no token
// is known.
std::string ReadFile(const std::string& path) {
  std::stringstream text;
  text << std::ifstream(path).rdbuf();
  return text.str();
}

// EVP_DecodeBlock writes three bytes for every four characters and counts padding as zero bytes,
// so one byte is dropped for each "=" at the end. "QQ==" gives three bytes, loses two and leaves
// "A". Malformed text gives an empty string.
std::string FromBase64(const std::string& text) {
  std::string bytes(text.size(), '\0');
  const int length =
      EVP_DecodeBlock(reinterpret_cast<uint8_t*>(bytes.data()),
                      reinterpret_cast<const uint8_t*>(text.data()), static_cast<int>(text.size()));
  bytes.resize(length < 0 ? 0 : length);
  for (size_t i = text.size(); i > 0 && text[i - 1] == '=' && !bytes.empty(); --i) bytes.pop_back();
  return bytes;
}

class Login {
 public:
  Login(const Options& options, const Users& users, const Secrets& secrets, std::string tokens)
      : options_(options), users_(users), secrets_(secrets), tokens_(std::move(tokens)) {}

  bool Listen(const std::string& address);
  void Serve();
  // A connection that has already read its fault keeps it; later ones see the new word.
  void SetFault(const std::string& fault) {
    fs::MutexLock lock(mutex_);
    fault_ = fault;
  }

 private:
  std::string Fault() {
    fs::MutexLock lock(mutex_);
    return fault_;
  }
  void Talk(int socket);
  std::string Answer(const std::string& body, const std::string& fault);
  std::string Exchange(const std::string& token, std::string* next);
  std::string TicketFor(const Person& person) const;

  const Options& options_;
  const Users& users_;
  const Secrets& secrets_;
  const std::string tokens_;
  // Certificates name their authority, so each cluster's needs a name of its own.
  const Certificate authority_{"authority " + Hex(RandomBytes(8))}, other_{"other authority"};
  // Has to come after the authorities, because members are initialized in the order of their
  // declaration and these take pointers to them.
  const Certificate host_{"localhost", &authority_}, elsewhere_{"elsewhere", &authority_},
      stranger_{"localhost", &other_};
  int listener_ = -1;

  fs::Mutex mutex_;  // also held while the file of tokens is changed
  std::string fault_ VEXA_GUARDED_BY(mutex_);
};

// Has to succeed before Serve runs, which accepts on the socket opened here. Both certificate
// files are written first, so they are in place by the time that a client can connect.
bool Login::Listen(const std::string& address) {
  std::ofstream(options_.home + "/conf/ssl_truststore.pem") << authority_.Pem(false);
  std::ofstream(options_.home + "/login.pem") << host_.Pem(true);
  sockaddr_in name = {};
  name.sin_family = AF_INET;
  name.sin_port = htons(7443);
  inet_pton(AF_INET, address.c_str(), &name.sin_addr);
  listener_ = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
  const int yes = 1;
  // Lets a new process bind the port while closed connections of an earlier one still linger.
  setsockopt(listener_, SOL_SOCKET, SO_REUSEADDR, &yes, sizeof yes);
  if (bind(listener_, reinterpret_cast<sockaddr*>(&name), sizeof name) == 0 &&
      listen(listener_, 16) == 0) {
    return true;
  }
  perror("login service");
  return false;
}

void Login::Serve() {
  // Clients may close the connection before their answer is sent.
  sigset_t pipe;
  // Threads inherit the signal mask of their creator, so SIGPIPE has to be blocked before the
  // first connection's thread starts. A write to a closed connection then fails with an error
  // instead of ending the process.
  sigemptyset(&pipe);
  sigaddset(&pipe, SIGPIPE);
  pthread_sigmask(SIG_BLOCK, &pipe, nullptr);
  for (;;) {
    const int socket = accept4(listener_, nullptr, nullptr, SOCK_CLOEXEC);
    if (socket >= 0) std::thread(&Login::Talk, this, socket).detach();
  }
}

// Serves one request and closes the connection. A failed handshake, or a client that leaves early,
// goes straight to the cleanup at the end.
void Login::Talk(int socket) {
  // Read once, so that the certificate and the answer follow the same fault even if an order
  // changes it meanwhile.
  const std::string fault = Fault();
  // Each wrong certificate fails just one check of the client: one has the right authority but
  // another host, the other the right host but another authority.
  const Certificate& shown = fault == "host"        ? elsewhere_
                             : fault == "authority" ? stranger_
                                                    : host_;
  SSL_CTX* const context = SSL_CTX_new(TLS_server_method());
  SSL_CTX_use_certificate(context, shown.certificate());
  SSL_CTX_use_PrivateKey(context, shown.key());
  SSL* const stream = SSL_new(context);
  SSL_set_fd(stream, socket);
  std::string request;
  char buffer[4096];
  if (SSL_accept(stream) == 1) {
    size_t head = std::string::npos, length = 0;
    for (int n; (n = SSL_read(stream, buffer, sizeof buffer)) > 0;) {
      request.append(buffer, n);
      // The head may arrive in pieces, so the whole text so far is searched after each read.
      head = request.find("\r\n\r\n");
      if (head == std::string::npos) continue;
      const size_t field = request.find("Content-Length: ");
      // The field's name with its colon and space is 16 characters long, and stoul stops at the
      // line break after the digits. A match in the body doesn't count, and without the field the
      // length stays 0.
      if (field < head) length = std::stoul(request.substr(field + 16));
      // The 4 is the blank line that ends the head. A silent service goes on reading here until
      // the client gives up.
      if (request.size() < head + 4 + length || fault == "silent") continue;
      std::string answer = "HTTP/1.1 404 Not Found\r\nContent-Length: 0\r\n\r\n";
      if (request.starts_with("POST /login/token ") && fault != "http") {
        const std::string body = Answer(FromBase64(request.substr(head + 4, length)), fault);
        answer = "HTTP/1.1 200 OK\r\nConnection: close\r\nContent-Length: " +
                 std::to_string(body.size()) + "\r\n\r\n" + body;
      }
      SSL_write(stream, answer.data(), static_cast<int>(answer.size()));
      SSL_shutdown(stream);
      break;
    }
  }
  // SSL_set_fd leaves the socket to its caller, so freeing the stream doesn't close it.
  SSL_free(stream);
  SSL_CTX_free(context);
  close(socket);
}

std::string Login::Answer(const std::string& body, const std::string& fault) {
  fs::GetJwtTicketRequest request;
  fs::GetJwtTicketResponse response;
  request.ParseFromString(body);
  std::string next;
  // A refusal by "status" skips Exchange, so the client's token stays in the file and can be used
  // again later.
  const std::string name = fault == "status" ? "" : Exchange(request.authtoken(), &next);
  const auto person = users_.Find(name);
  if (person) {
    response.set_vexaticket(TicketFor(*person));
    response.set_accesstoken(next);
  } else {
    response.set_status(EACCES);
    response.set_error("unknown token");
  }
  // Eight characters of the base64 alphabet replace eight, so the length stays the same and only
  // the content is damaged.
  if (fault == "seal" && person) response.mutable_vexaticket()->replace(0, 8, "damaged/");
  if (fault == "line") response.mutable_vexaticket()->insert(0, "\none ");
  const std::string text = Base64(response.SerializeAsString());
  // Rounds half the length down to a multiple of 4, so that the piece is still proper base64: 100
  // characters become 48.
  return fault == "cut" ? text.substr(0, text.size() / 8 * 4) : text;
}

// Returns the token's user, and replaces the token with `next`.
std::string Login::Exchange(const std::string& token, std::string* next) {
  // The mutex keeps out this process's other connections, the file lock other clusters that share
  // the file. Both are held from reading to writing; otherwise two clients could use the same
  // token, or one could undo the other's replacement.
  fs::MutexLock lock(mutex_);
  const fs::FileLock file(tokens_);
  std::istringstream lines(ReadFile(tokens_));
  std::string user, rest;
  for (std::string known, name; lines >> known >> name;) {
    if (known == token) {
      *next = Hex(RandomBytes(16));
      user = name;
      known = *next;
    }
    // Every pair is kept, the used one with its new token. With "t1 ann" and "t2 ben", using t2
    // rewrites only the second token and returns "ben"; an unknown token changes no pair and
    // returns an empty name.
    rest += known + " " + name + "\n";
  }
  std::ofstream(tokens_) << rest;
  return user;
}

// The part after the cluster's name in a line of a ticket file. Clusters that share a ticket file
// share its key.
std::string Login::TicketFor(const Person& person) const {
  const char* const shared = getenv("VEXA_KEYFILE_KEY");
  const fs::TicketAndKey ticket = secrets_.Issue(person, fs::ServerKey, kDay);
  if (!shared) {
    const std::string line = secrets_.TicketLine(options_.name, ticket);
    // Cuts off the name and the character after it in front, and one character at the end. For the
    // name "c1" and a line of 50 characters, that leaves 46 from position 3.
    return line.substr(options_.name.size() + 1, line.size() - options_.name.size() - 2);
  }
  std::string half, sealed;
  FromHex(shared, &half);
  // The variable has half of the key in hex; the key is that half twice.
  Seal(half + half, ticket.SerializeAsString(), &sealed);
  return Base64(sealed);
}

// An option that is set but empty stays empty; the default is only for one that is absent.
std::string Option(const Options& options, const char* name, const std::string& byDefault) {
  const auto found = options.coreSite.find(name);
  return found == options.coreSite.end() ? byDefault : found->second;
}

}  // namespace

bool StartLogin(const Options& options, const Users& users, const Secrets* secrets,
                Orders* orders) {
  const std::string address = Option(options, "login", "");
  // Not being asked for, or a cluster without secrets, isn't a failure.
  if (address.empty() || !secrets) return true;
  // Never deleted, since the order and the detached threads use it until the process ends.
  auto* const login = new Login(options, users, *secrets,
                                Option(options, "login.tokens", options.home + "/tokens"));
  orders->Add("login-fault [WORD]",
              "the login service, from now on: \"silent\" answers nothing, \"status\" refuses, "
              "\"http\" is an error of the web server, \"cut\" loses half of the answer, \"line\" "
              "begins the ticket with a line break, \"seal\" gives one that doesn't open, "
              "\"authority\" and \"host\" show another one's certificate",
              [login](std::istream& words, Orders::Lines*) {
                std::string fault;
                // Without a word the fault becomes empty, which matches none of the faults, so the
                // service behaves well again.
                words >> fault;
                login->SetFault(fault);
                return "";
              });
  // Done here rather than in the thread, so that the caller learns of a failure and clients can
  // connect as soon as this returns.
  if (!login->Listen(address)) return false;
  std::thread(&Login::Serve, login).detach();
  return true;
}

}  // namespace vexa::cluster
