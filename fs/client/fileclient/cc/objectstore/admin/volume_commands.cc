/*
 * Builds argument texts for operators' commands, has them executed through hostStats(), and turns
 * what they print into a result. Failure comes at two levels: reply.status() tells that the
 * command couldn't be executed, and getExecCmdStatus() reads the command's own verdict from its
 * output. To create a volume, call FillCreateCommandRequest() first and pass its text to
 * volumeCreate() with the same NewVolume. The name and path are checked only in the first call,
 * though a later mount uses them again.
 */
#include "fs/client/fileclient/cc/objectstore/admin/volume_commands.h"

#include <algorithm>
#include <cerrno>
#include <utility>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/servers/hoststats.h"
#include "fs/client/fileclient/cc/servers/zuve_queries.h"
#include "fs/common/clock.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/clustermetrics.pb.h"
#include "fs/proto/zuve.pb.h"

namespace vexa::fs {
namespace {

constexpr size_t kMaxArgs = 5119;
// After a volume's creation, the ZUVE knows it earlier than all file servers do.
constexpr int64_t kSettleMs = 2000;

// Appends options. An empty text would make the next option its value, so it is left out.
class Options {
 public:
  void Add(const char* name, const std::string& text) {
    // One bad text makes the whole set invalid for good, but it is still appended, so text() may
    // be used only after valid() was asked. Adding name "v1", an empty label and path "/a" gives
    // "-name v1 -path /a".
    valid_ &= text.empty() || IsCommandWord(text);
    if (!text.empty()) text_.append(text_.empty() ? "-" : " -").append(name).append(" ") += text;
  }
  void Add(const char* name, int number) { Add(name, std::to_string(number)); }
  // The std::string is needed: a plain const char* converts to bool sooner than to std::string, so
  // this overload would call itself forever.
  void Add(const char* name, bool value) { Add(name, std::string(value ? "true" : "false")); }

  const std::string& text() const { return text_; }
  bool valid() const { return valid_; }  // all texts are single words

 private:
  std::string text_;
  bool valid_ = true;
};

// Doesn't trace the reason, as the caller does that, and adds what the volume is for.
int Tell(std::string* why, std::string text, int err) {
  *why = std::move(text);
  return err;
}

int MountVolume(VexClient& client, const NewVolume& volume, std::string* why) {
  clustermetrics::ExecuteCommandResponse reply;
  client.zuve().hostStats().ExecuteCommand(
      clustermetrics::VOLUME_MOUNT, "-name " + volume.name + " -path " + volume.path + " -json",
      &reply);
  if (reply.status()) return Tell(why, "hoststats failed to mount volume", reply.status());
  // Whatever verdict other than OK the mount gives, the result is -1.
  return getExecCmdStatus(reply) ? Tell(why, "Volume mount failed in hoststats", -1) : 0;
}

}  // namespace

bool IsCommandWord(std::string_view text) {
  // The bytes are taken as unsigned so that UTF-8 letters pass. As signed chars they would be
  // negative and count as control characters.
  return !text.empty() && std::none_of(text.begin(), text.end(), [](unsigned char c) {
    return c <= ' ' || c == 0x7f || c == '"' || c == '\'' || c == '`' || c == '\\';
  });
}

bool IsDomain(std::string_view text) {
  return IsCommandWord(text) && text != "." && text != ".." &&
         text.find('/') == std::string_view::npos;
}

int FillCreateCommandRequest(const NewVolume& volume, const zuve::AeObjectStoreProperties& props,
                             std::string* args) {
  if (volume.name.empty() || volume.path.empty()) return EINVAL;
  Options options;
  options.Add("name", volume.name);
  options.Add("path", volume.path);
  if (props.has_minreplication()) options.Add("minreplication", props.minreplication());
  if (props.has_desiredreplication()) options.Add("replication", props.desiredreplication());
  options.Add("label", props.labelname());
  options.Add("nslabel", props.metalabelname());
  options.Add("topology", props.topology());
  if (props.has_dareenabled()) options.Add("dare", props.dareenabled());
  // Both counts are needed for a scheme. Without one of them all options for erasure coding are
  // left out, ecenable too. 4 data and 2 parity columns give "4+2", and one local parity column
  // makes it "4+2+1".
  if (props.has_numecdatacolumns() && props.has_numecparitycolumns()) {
    std::string scheme =
        std::to_string(props.numecdatacolumns()) + '+' + std::to_string(props.numecparitycolumns());
    if (props.has_numeclocalparitycolumns()) {
      scheme += '+' + std::to_string(props.numeclocalparitycolumns());
    }
    options.Add("ecscheme", scheme);
    options.Add("ectopology", props.ectopology());
    options.Add("eclabel", props.eclabelname());
    options.Add("ecenable", true);
  }
  const auto word = [](bool value) { return value ? "true" : "false"; };
  *args = options.text() + " -objectstoreaccountid " + std::to_string(volume.accountId) +
          "  -tieringenable true -allows3buckets true -s3accountsroot " +
          word(volume.isAccountRoot) + " -allows3wormbuckets " + word(volume.needsWorm) +
          " -inlineec " + word(volume.isInlineEc) + " -createparent true -json";
  // Comes last because the limit counts the fixed options too. `args` has been written even when
  // this fails, so callers must look at the result first.
  if (!options.valid() || args->size() > kMaxArgs) return EINVAL;
  TRACE(Client, DEBUG, "Creating volume with arguments %s", args->c_str());
  return 0;
}

int volumeCreate(VexClient& client, const NewVolume& volume, const std::string& args,
                 std::string* why) {
  clustermetrics::ExecuteCommandResponse reply;
  client.zuve().hostStats().ExecuteCommand(clustermetrics::VOLUME_CREATE, args, &reply);
  if (reply.status()) return Tell(why, "hoststats failed to create volume", reply.status());
  // A partial or failed command isn't final: if the lookup finds the volume, mounted or mountable,
  // the call still succeeds.
  if (getExecCmdStatus(reply)) {
    // The volume may exist already, from an attempt that failed halfway.
    zuve::VolumeLookupResponse found;
    if (const int err = LookupVolume(client, volume.name, &found)) {
      return Tell(why, "Volume lookup failed in client " + std::to_string(err), err);
    }
    if (!found.volinfo().volproperties().mounted()) {
      if (const int err = MountVolume(client, volume, why)) return err;
    }
  }
  // Also reached with a volume that existed before, as it may have been mounted only just now. The
  // calling thread is blocked meanwhile.
  clk::SleepMs(kSettleMs);
  return 0;
}

int removeVolume(VexClient& client, const std::string& name, std::string* why) {
  const auto fail = [&](const char* text, int err) {
    TRACE(Client, ERROR, "%s %s, err %d", text, name.c_str(), err);
    return Tell(why, text, err);
  };
  // The name goes straight into the arguments below, with no Options in between to check it.
  if (!IsCommandWord(name)) return fail("Invalid name of a volume to remove", EINVAL);
  clustermetrics::ExecuteCommandResponse reply;
  client.zuve().hostStats().ExecuteCommand(clustermetrics::VOLUME_REMOVE,
                                           "-name " + name + " -force true -json", &reply);
  if (reply.status()) return fail("hoststats failed to remove volume", reply.status());
  const int err = getExecCmdStatus(reply);
  return err ? fail("Volume remove failed in hoststats", err) : 0;
}

int getExecCmdStatus(const clustermetrics::ExecuteCommandResponse& reply) {
  // The first line with a known status decides. The match is exact, including the comma and the
  // lack of spaces around the colon, so it relies on the -json layout in which each field has its
  // own line.
  for (const std::string& line : reply.stdoutlines()) {
    std::string_view text = line;
    // For a blank line the search gives npos. Removing more than the view holds is undefined,
    // hence the min.
    text.remove_prefix(std::min(text.find_first_not_of(" \t\r\n\v\f"), text.size()));
    if (text.starts_with("\"status\":\"OK\",")) return 0;
    if (text.starts_with("\"status\":\"PARTIAL\",")) return -2;
    if (text.starts_with("\"status\":\"ERROR\",")) return -3;
  }
  return -1;
}

}  // namespace vexa::fs
