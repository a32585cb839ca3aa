// Facts about this host and process, and small helpers that many parts share. Failures show in the
// result and, if an operator should know, in a line on standard error. Some of the code is in
// netdevice.cc, nodeproperties.cc and ipaddr-msg.cc.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <string>
#include <vector>

namespace vexa::fs {

class IPAddress;
class Server;
class NodeProperties;

// Where the platform is installed on this host: VEXA_HOME, or /opt/vexa.
std::string VexaHome();

// Reads the first `max` bytes of a file, even if they come in small pieces. Returns 0 or an errno.
// `owner` may be null.
int ReadFileHead(const std::string& path, size_t max, std::string* content,
                 uint32_t* owner = nullptr);

// Whether a file's owner is root or the process's user. Where anyone can make files, as in /tmp,
// those of others mustn't decide what the process does.
bool IsTrustedOwner(uint32_t uid);

// Moves a new descriptor to a number that doesn't belong to a standard stream. A program may have
// closed these and still print to them, and that text must not get into a connection. Returns -1
// with errno on failure, and when `fd` is -1.
int KeepOffStandardStreams(int fd);

// The effective group first.
std::vector<uint32_t> GetProcessGroups();

// Clock ticks between boot and the start of this process, or 0. Tells processes with the same id
// apart.
uint64_t GetProcessStartTime();

struct VMInfo {
  uint64_t vmData = 0;  // KiB, like vmRSS
  uint64_t vmRSS = 0;
};
int GetVMInfo(VMInfo* info);

// Network devices, by names such as "eth0".
int GetMacAddress(const char* device, char* buf, size_t len);  // aa:bb:cc:dd:ee:ff
// `err`: 0, or why there is no telling; the result is then false.
bool IsConnected(const char* device, int* err = nullptr);
bool IsOperational(const char* device);
// The address of the first connected device that other hosts can reach; -1 when there is none.
int GetOneMacAddress(uint8_t mac[6]);

// What the installation has recorded about this node; defaults when that can't be read.
NodeProperties GetNodeProperties();
bool GetNodeIsFips();

// The address of a server as text, and its port when the message has one and `port` isn't null.
// False, with "Invalid IP", when there is no address.
bool GetHostIpStringFromProto(const IPAddress& msg, char* text, size_t len, int* port);
// The same for the first address of a server. False, without a text, when it has none.
bool GetHostIpStringFromServerProto(const Server& server, char* text, size_t len, int* port);

// Decimal text without allocation or locale. When `len` is too small, the low digits remain.
// Returns the length written.
int safe_itoa(int64_t value, char* buf, size_t len);

// Redirects a stream to the end of another file. If that can't be opened, the stream stays as it
// is. Returns 0 or an errno.
int RedirectStream(FILE* stream, const std::string& path);

// Once the log file has grown to maxSizeMb, renames it to NAME.1, an older NAME.1 to NAME.2 and so
// on, so that maxFiles remain, and redirects the streams to a new file. If that can't be opened,
// they go on in the old one. Not for two threads at once. Returns 0 or an errno.
int CheckLogFileRollOver(const char* name, uint64_t maxSizeMb, int maxFiles, FILE* stream,
                         FILE* stream2);

}  // namespace vexa::fs

// The release and build of this library: "A.B.C.D.YYYYMMDDhhmmss.GA", and the same with the source
// revision. Java callers and servers compare them byte for byte.
extern "C" {
const char* getVexaBuildVersion();
const char* getVexaBuildVersionId();
}
