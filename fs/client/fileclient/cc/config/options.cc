/*
 * Turns texts from configuration files into fields of the client's parameters and of the core-site
 * settings. Tables of options link each key to a field and a Rule; Apply finds the rows for a key
 * and SetField converts the text. ReadCoreSite mends and parses the XML, collects the properties
 * first, and then applies them in the order of the file. It publishes the settings as a new
 * object, while the parameters are changed in place. DescribeOptions writes its tables of keys
 * from the same rows.
 */
#include "fs/client/fileclient/cc/config/options.h"

#include <expat.h>
#include <strings.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <limits>
#include <optional>
#include <span>
#include <utility>
#include <variant>

#include "fs/client/fileclient/cc/config/conf_paths.h"
#include "fs/common/tracepoint.h"
#include "fs/common/util.h"

namespace vexa::fs {

namespace {

// How a text becomes the value of a field. Unless a comment says otherwise, an empty text changes
// nothing, and a text that isn't a number is read as 0.
struct Rule {
  enum Kind { kOnlyTrue, kOnlyFalse, kIsTrue, kZeroIsFalse, kNumber, kText, kTextOrNone };

  Kind kind;
  // Numbers outside this range are ignored.
  int64_t min = std::numeric_limits<int64_t>::min();
  int64_t max = std::numeric_limits<int64_t>::max();
  // Higher numbers are lowered to this cap, with a line on standard error.
  std::optional<int64_t> cap = {};
  const char* capText = nullptr;
  std::optional<int64_t> whenEmpty = {};
  // Applied after the range and the cap, which are therefore in the unit of the text.
  int64_t divisor = 1;
  int base = 10;  // 0: a leading 0 means octal

  // These methods return a changed copy, so the constants below can serve as the start of a chain.
  // The text is a printf format that gets the cap as its one int.
  constexpr Rule CappedAt(int64_t n, const char* text) const {
    Rule r = *this;
    r.cap = n;
    r.capText = text;
    return r;
  }
  constexpr Rule WhenEmpty(int64_t n) const {
    Rule r = *this;
    r.whenEmpty = n;
    return r;
  }
  constexpr Rule DividedBy(int64_t n) const {
    Rule r = *this;
    r.divisor = n;
    return r;
  }
};

constexpr Rule OnlyTrue{Rule::kOnlyTrue};        // "true" sets the field, anything else leaves it
constexpr Rule OnlyFalse{Rule::kOnlyFalse};      // "false" clears it, anything else leaves it
constexpr Rule IsTrue{Rule::kIsTrue};            // "true" sets it, anything else clears it
constexpr Rule ZeroIsFalse{Rule::kZeroIsFalse};  // 0 clears it
constexpr Rule Any{Rule::kNumber};
constexpr Rule Text{Rule::kText};
constexpr Rule TextOrNone{Rule::kTextOrNone};  // an empty text is a value, too
constexpr Rule Between(int64_t min, int64_t max) { return {Rule::kNumber, min, max}; }
constexpr Rule AtLeast(int64_t min) { return {Rule::kNumber, min}; }
// Octal, because people write 077; as a decimal number, that would let all users write.
constexpr Rule ModeBits{.kind = Rule::kNumber, .min = 1, .base = 0};

template <typename Record>
struct Option {
  // The type of the member pointer decides, through std::visit, which SetField converts the text,
  // so a field of a further type needs an entry here.
  std::variant<bool Record::*, int Record::*, uint16_t Record::*, uint32_t Record::*,
               uint64_t Record::*, std::string Record::*>
      member;
  const char* key;  // null: only programs set it
  Rule rule;
  const char* help;  // empty: not in OPTIONS.md
};

// Makes one table row from one entry of an option list. The type and the default value aren't
// needed here, and Record is the alias in the function around it.
#define VEXA_OPTION_ROW(type, name, defaultValue, key, rule, help) {&Record::name, key, rule, help},

// The argument just selects the overload by its type and is not read, so Describe and Apply can
// share these tables.
std::span<const Option<VexClientInitParams>> OptionsOf(const VexClientInitParams*) {
  using Record = VexClientInitParams;
  static const Option<Record> options[] = {
      VEXA_CLIENT_OPTIONS(VEXA_OPTION_ROW)
      // Applies even if the program has set a time-out.
      {&Record::rpcTimeoutSec, "streams.rpc.timeout.ms", AtLeast(30000).DividedBy(1000),
       "\"fs.vexa.rpc.timeout\" in milliseconds"},
  };
  return options;
}

std::span<const Option<CoreSiteSettings>> OptionsOf(const CoreSiteSettings*) {
  using Record = CoreSiteSettings;
  static const Option<Record> options[] = {VEXA_CORE_SITE_SETTINGS(VEXA_OPTION_ROW)};
  return options;
}

bool Same(const char* a, const char* b) { return strcasecmp(a, b) == 0; }

void SetField(bool* field, const Rule& rule, const char* value) {
  // For kZeroIsFalse, "0" clears the field and so does "no", which strtol reads as 0; "1" and an
  // empty text leave it. For kIsTrue, an empty text clears the field like any other that isn't
  // "true".
  const bool isTrue = Same(value, "true");
  if (rule.kind == Rule::kIsTrue) {
    *field = isTrue;
  } else if (rule.kind == Rule::kOnlyTrue && isTrue) {
    *field = true;
  } else if ((rule.kind == Rule::kOnlyFalse && Same(value, "false")) ||
             (rule.kind == Rule::kZeroIsFalse && *value && strtol(value, nullptr, 10) == 0)) {
    *field = false;
  }
}

void SetField(std::string* field, const Rule& rule, const char* value) {
  if (*value || rule.kind == Rule::kTextOrNone) *field = value;
}

template <typename Number>
void SetField(Number* field, const Rule& rule, const char* value) {
  if (!*value && !rule.whenEmpty) return;
  // With base 0, "077" becomes 63 and "0x1f" becomes 31. A number too large for 64 bits arrives as
  // the largest int64_t and then meets the range and the cap.
  int64_t n = *value ? strtoll(value, nullptr, rule.base) : *rule.whenEmpty;
  // The checks use the number as written: for AtLeast(30000).DividedBy(1000), "45000" gives 45 and
  // "29000" leaves the field alone.
  if (n < rule.min || n > rule.max) return;
  if (rule.cap && n > *rule.cap) {
    n = *rule.cap;
    fprintf(stderr, rule.capText, static_cast<int>(n));
  }
  n /= rule.divisor;
  if constexpr (sizeof(Number) < sizeof n) {
    // Narrow fields take the nearest number they can hold instead of wrapping: 70000 becomes 65535
    // in a uint16_t, and -1 becomes 0.
    n = std::clamp<int64_t>(n, std::numeric_limits<Number>::min(),
                            std::numeric_limits<Number>::max());
  } else {
    n = std::max<int64_t>(n, 0);
  }
  *field = static_cast<Number>(n);
}

template <typename Record>
void Apply(Record* record, const char* key, const char* value, bool anyNumber = false) {
  // The search goes on after a match, so several rows may share a key.
  for (const Option<Record>& o : OptionsOf(record)) {
    if (!o.key || !Same(o.key, key)) continue;
    // Replaces the whole rule, so base, divisor and the value for an empty text are dropped along
    // with the limits.
    const Rule& rule = anyNumber && o.rule.kind == Rule::kNumber ? Any : o.rule;
    std::visit([&](auto member) { SetField(&(record->*member), rule, value); }, o.member);
  }
}

void ApplyToParams(VexClientInitParams* params, const char* key, const char* value) {
  if ((params->hardMountOverridden && Same(key, "fs.vexa.hardmount")) ||
      (params->rpcTimeoutOverridden && Same(key, "fs.vexa.rpc.timeout"))) {
    return;
  }
  Apply(params, key, value);
  // After Apply, so that the line shows the state that holds now, even if the text changed
  // nothing.
  if (*value && Same(key, "fs.vexa.zelk.direct.tiered.data.read")) {
    fprintf(stderr, "Client direct tiered data read is %s\n",
            params->zelkDirectTieredDataRead ? "enabled" : "disabled");
  }
}

// The properties of a core-site file: the elements below its root. Of each, the first name and the
// first value count, up to a comment in their text.
struct SiteProperties {
  struct Property {
    // No value means that the element hasn't come yet. An empty text means that it has, and then a
    // second one is ignored.
    std::optional<std::string> name, value;
  };

  std::vector<Property> all = {};
  bool isLatin1 = false;
  int depth = 0;
  // Points into the last element of the vector, so it must be null before the vector grows.
  std::string* text = nullptr;  // the name or value that is being read

  void EndText() {
    if (text && text->ends_with(' ')) text->pop_back();
    text = nullptr;
  }
};

void StartElement(void* properties, const char* tag, const char**) {
  auto& p = *static_cast<SiteProperties*>(properties);
  p.EndText();
  // Depth 1 is the root, 2 a property, 3 its name or value. Deeper elements are skipped, but their
  // start has already ended the text around them.
  if (++p.depth == 2) p.all.emplace_back();
  if (p.depth != 3) return;
  auto& [name, value] = p.all.back();
  auto* const field = !strcmp(tag, "name") ? &name : !strcmp(tag, "value") ? &value : nullptr;
  if (field && !*field) p.text = &field->emplace();
}

void EndElement(void* properties, const char*) {
  auto& p = *static_cast<SiteProperties*>(properties);
  p.EndText();
  --p.depth;
}

void AddText(void* properties, const char* text, int length) {
  const auto& p = *static_cast<SiteProperties*>(properties);
  // Expat may hand over one text in several pieces, so blanks are judged by what has been
  // collected, not by this piece. Runs of them become one, and none begins a text. In Latin-1
  // mode, the two bytes c3 a9 become the single byte e9 again.
  for (int i = 0; p.text && i < length; ++i) {
    char c = text[i];
    // Expat has made UTF-8 of it, but values keep their bytes.
    if (p.isLatin1 && (c & 0xfc) == 0xc0) c = static_cast<char>(c << 6 | (text[++i] & 0x3f));
    if (!strchr(" \t\r\n", c)) {
      *p.text += c;
    } else if (!p.text->empty() && !p.text->ends_with(' ')) {
      *p.text += ' ';
    }
  }
}

// For comments, and where a CDATA section begins or ends.
void Interrupt(void* properties) {
  auto& p = *static_cast<SiteProperties*>(properties);
  // A text that is still empty goes on: a comment before a 5 doesn't hide it, but for a 5, a
  // comment and a 6 the result is 5. Likewise, a CDATA section at the start counts up to its end.
  if (p.text && !p.text->empty()) p.EndText();
}

// Blank lines before the declaration and dashes in comments have always been accepted here, but not
// by expat.
void MendForExpat(std::string* file) {
  file->erase(0, file->find_first_not_of(" \t\r\n"));
  for (size_t at = 0; (at = file->find("<!--", at)) != file->npos;) {
    const size_t end = std::min(file->find("-->", at + 4), file->size());
    // XML forbids two dashes in a row within a comment. Each dash becomes a blank, so the length
    // and the line breaks stay as they were.
    std::replace(&(*file)[at + 4], &(*file)[end], '-', ' ');
    at = end;
  }
}

// Returns an empty text, or why the file can't be read; there are no properties then.
std::string Parse(const std::string& file, bool isLatin1, SiteProperties* properties) {
  *properties = {.isLatin1 = isLatin1};
  // An encoding given here overrides the one that the file declares. In Latin-1, each byte from
  // hex 80 to ff is a character, so the encoding of a comment can't stop the second try.
  const XML_Parser parser = XML_ParserCreate(isLatin1 ? "ISO-8859-1" : "UTF-8");
  XML_SetUserData(parser, properties);
  XML_SetElementHandler(parser, StartElement, EndElement);
  XML_SetCharacterDataHandler(parser, AddText);
  XML_SetCommentHandler(parser, [](void* p, const char*) { Interrupt(p); });
  XML_SetCdataSectionHandler(parser, Interrupt, Interrupt);
  std::string error;
  // The cast holds, because ReadCoreSite reads at most as many bytes as an int can count.
  if (!XML_Parse(parser, file.data(), static_cast<int>(file.size()), true)) {
    error = XML_ErrorString(XML_GetErrorCode(parser));
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wdeprecated-declarations"  // Debian 12 lacks its successor
    error += ", line " + std::to_string(XML_GetCurrentLineNumber(parser));
#pragma GCC diagnostic pop
    // What came before the error must not apply either, or half a file would count.
    properties->all.clear();
  }
  XML_ParserFree(parser);
  return error;
}

// Starts with the defaults, so CoreSite() has something to return before any file has been read.
std::atomic<const CoreSiteSettings*> coreSite{new CoreSiteSettings};

int hdfsNumWriterThreads = 0;  // set by the program or by the first start-up

}  // namespace

VexClientInitParams* const clientInitParams = new VexClientInitParams;
bool g_skipCoreSiteXml = false;

const CoreSiteSettings& CoreSite() { return *coreSite.load(std::memory_order_acquire); }

int ReadCoreSite(VexClientInitParams* params, const char* coreSitePath) {
  std::string path;
  // Fails only without the installed file. A caller's file that can't be read gives an error text
  // below, and all settings keep their defaults.
  if (GetCoreSiteXmlPath(coreSitePath, &path) != 0) return -1;
  std::string file;
  SiteProperties properties;
  const int err = ReadFileHead(path, std::numeric_limits<int>::max(), &file);
  MendForExpat(&file);
  std::string error = err ? strerror(err) : Parse(file, false, &properties);
  // People write comments in any encoding.
  if (!err && !error.empty()) error = Parse(file, true, &properties);
  if (!error.empty() && params) {
    TRACE(LibHdfsApiSupport, ERROR, "Ignoring all options of %s, which can't be read: %s",
          path.c_str(), error.c_str());
  }
  // Each read starts from the defaults, so a property that has left the file loses its effect
  // here. The client's parameters keep what an earlier read set.
  auto* settings = new CoreSiteSettings;
  for (const auto& [name, text] : properties.all) {
    const char* key = name ? name->c_str() : "";
    const char* value = text ? text->c_str() : "";
    if (!*key) continue;
    Apply(settings, key, value);
    if (params) ApplyToParams(params, key, value);
  }
  if (!settings->tableMappings.empty() &&
      Same(settings->mappingRuleImpl.c_str(), kTableMappingClass)) {
    settings->tableMappingRules =
        std::make_shared<const VexaTableMappingRules>(settings->tableMappings);
  }
  // Others may still hold a reference from CoreSite(), so the old object isn't deleted but hangs
  // on the new one.
  settings->former = coreSite.exchange(settings, std::memory_order_acq_rel);
  return 0;
}

int parseOptions(VexClientInitParams* params, const char* coreSitePath) {
  if (ReadCoreSite(params, coreSitePath) != 0) return -1;
  // After the file, so the variable wins.
  if (const char* levels = getenv("VEXA_CLIENT_DEBUG_LEVEL")) params->allTrace = levels;
  // The first start-up fixes the number, unless setWriterThreads came first; later ones get the
  // same, whatever their file says.
  if (hdfsNumWriterThreads == 0) hdfsNumWriterThreads = params->WriterThreads();
  params->numWriters = hdfsNumWriterThreads;
  return 0;
}

int getDbClientConf() {
  static constexpr const char* kKeys[] = {
      "fs.vexa.threads",
      "fs.vexa.pool.threads",
      "fs.vexa.pool.batch.size",
      "fs.vexa.highpri.pool.threads",
      "fs.vexa.trace",
      "fs.vexa.db.async.work.threads",
      "fs.vexa.pool.queue.max_size",
      "db.vexa.table.threshold.sec",
      "db.vexa.scan.prefetch.bytes",
      "db.vexa.scan.disable.background.fetch",
  };
  const std::string path = VexaHome() + "/conf/dbclient.conf";
  FILE* f = fopen(path.c_str(), "re");
  if (!f) {
    const int err = errno;
    fprintf(stderr,
            "Open dbClientConfFile file %s failed: %s (%d).             Metrics will not be "
            "recorded into DB\n",
            path.c_str(), strerror(err), err);
    return -1;
  }
  char line[8192];
  while (fgets(line, sizeof line, f)) {
    char* rest = nullptr;
    // Blanks aren't cut off, so "fs.vexa.threads =8" has an unknown key. In "a=b=c" the value is
    // "b".
    const char* key = strtok_r(line, "=\n", &rest);
    const char* value = strtok_r(nullptr, "=\n", &rest);
    if (!key || !value) continue;
    const bool known =
        std::any_of(std::begin(kKeys), std::end(kKeys), [&](auto k) { return Same(k, key); });
    if (known) Apply(clientInitParams, key, value, true);
  }
  fclose(f);
  return 0;
}

namespace {

std::string Values(const Rule& rule) {
  if (rule.kind == Rule::kText || rule.kind == Rule::kTextOrNone) return "text";
  if (rule.kind != Rule::kNumber) return "true, false";
  // The limits of Any mark an open end, so AtLeast(30000) gives "from 30000". A cap counts as a
  // maximum.
  const bool hasMin = rule.min != Any.min, hasMax = rule.max != Any.max || rule.cap;
  const std::string max = std::to_string(rule.cap.value_or(rule.max));
  if (hasMin && hasMax) return std::to_string(rule.min) + " to " + max;
  if (hasMin) return "from " + std::to_string(rule.min);
  return hasMax ? "up to " + max : "number";
}

std::string AsText(const std::string& value) { return value; }
// Without this overload, the template would take a bool and print 1 or 0.
std::string AsText(bool value) { return value ? "true" : "false"; }
template <typename Number>
std::string AsText(Number value) {
  return std::to_string(value);
}

template <typename Record>
std::string Describe() {
  // A fresh record holds the defaults, so they needn't be repeated for the table.
  const Record defaults;
  std::string out = "| key | values | default | meaning |\n|---|---|---|---|\n";
  for (const Option<Record>& o : OptionsOf(&defaults)) {
    if (!o.key || !*o.help) continue;
    const std::string value =
        std::visit([&](auto member) { return AsText(defaults.*member); }, o.member);
    out += "| `" + std::string(o.key) + "` | " + Values(o.rule) + " | " + value + " | " + o.help +
           " |\n";
  }
  return out;
}

// Repeats by hand the usual version in conf_paths.cc and the keys of getDbClientConf, so a change
// there needs one here.
constexpr char kIntroduction[] = R"(# Options

This file is made from `options.h` and `options.cc`.

The options in `core-site.xml` come first. It lies in `hadoop/hadoop-VERSION/etc/hadoop` below
`VEXA_HOME`; VERSION stands in `hadoop/hadoopversion`, otherwise it is 3.3.4. A value outside its
range counts as not given. `hadoop.spoofed.user.*` changes nothing, and Java programs bring their
own choice for the version check. Programs for streams take `fs.vexa.hardmount` and
`fs.vexa.rpc.timeout` from their own configuration, see `streams.h`.

Connections to tables also need `conf/dbclient.conf`, which may be empty. Its lines are `key=value`,
without blanks, with one of these keys: `fs.vexa.threads`, `fs.vexa.trace`, `fs.vexa.pool.threads`,
`fs.vexa.pool.batch.size`, `fs.vexa.pool.queue.max_size`, `fs.vexa.highpri.pool.threads`,
`fs.vexa.db.async.work.threads`, `db.vexa.table.threshold.sec`, `db.vexa.scan.prefetch.bytes`,
`db.vexa.scan.disable.background.fetch`. Give each key in one file only: if both have it,
`core-site.xml` wins until the process makes its second connection to tables.
)";

constexpr char kEnvironment[] = R"(
## Environment

| variable | meaning |
|---|---|
| `VEXA_HOME` | where the platform is installed, with the files named here; otherwise `/opt/vexa` |
| `VEXA_TICKETFILE_LOCATION` | the user's ticket file; otherwise `/tmp/vexaticket_` and the user's id, if it belongs to this user or root |
| `VEXA_KEYFILE_KEY` | the key that opens ticket and key files; otherwise it stands in `conf/keyfilekey` |
| `VEXA_HANDSHAKE_ADDEND` | what servers add to the number in an authentication; otherwise it stands in `conf/handshakeaddend`, else 24301 |
| `VEXA_JWT_TOKEN_LOCATION`, `VEXA_JWT_REFRESH_TOKEN_LOCATION` | files with the user's web tokens, which bring him tickets |
| `VEXA_SSO_LIB_DEBUG` | when set, more lines on standard error about that |
| `VEXA_HSM_PASSPHRASE` | 16 characters that open the configuration of the key store; otherwise they stand in `conf/hsmpassphrase` |
| `VEXAHSM_CONF` | the settings of the key store; otherwise `/opt/vexa/conf/vexahsm.conf` |
| `VEXA_IMPERSONATION_ENABLED` | when set, users with a file in `conf/proxy` may act for others |
| `VEXA_ROLES_LIB_PATH` | the library that knows the users' roles |
| `VEXA_SUBNETS` | subnets in which this host's addresses count; otherwise all |
| `VEXA_SOURCE_HONOUR_SUBNETS` | true: connections start from such an address |
| `VEXA_EXTERNAL` | further addresses of this host, and ports, as seen from outside |
| `VEXA_RDMA_SUPPORT` | set to anything but false: RDMA is used where there are devices, unless `fs.vexa.disable.rdma.transport` forbids it |
| `VEXA_RDMA_TRACE_LEVEL` | 1 (errors) to 4 (everything): lines on standard error about that, in programs that ask for them |
| `VEXA_CLIENT_NUM_RPC_THREADS` | threads for remote calls |
| `VEXA_CLIENT_SHMEM` | instead of `fs.vexa.shmpool.size` |
| `VEXA_CLIENT_RASHARE` | percentage of that memory for reading ahead |
| `VEXA_CLIENT_ADDITIONAL_SHMEM` | bytes of shared memory besides, in pieces of 128 KiB |
| `VEXA_CIDCACHE_EXPIRE_SECS` | seconds for which the places of containers are trusted |
| `VEXA_CLIENT_DEBUG_LEVEL` | instead of `fs.vexa.trace` |
| `VEXA_GTRACE_DEFAULT_PATH` | the trace file; otherwise standard error |
| `VEXA_RPCTRACE`, `VEXA_SECURITY_LOGLEVEL` | a number: more lines on standard error about connections, or tickets |
| `DISABLE_LIB_MISMATCH` | true: accept Java callers of another version |
| `VEXA_ENABLE_CLIENT_DEBUG_TOOL` | 1: the process answers the client debug tool |

The platform's own services also set `VEXA_DAEMON`, `VEXA_RPC_IGNORE_NATIP`,
`VEXA_USE_ASYNC_DATA_PROCS`, `NFS4_HEAPSIZE` and `NFS_LOOPBACK_HONOUR_SUBNETS`.
)";

}  // namespace

std::string DescribeOptions() {
  // The parentheses make a std::string first; two character arrays can't be added.
  return kIntroduction + ("\n## The client\n\n" + Describe<VexClientInitParams>()) +
         "\n## Files and tables of this host\n\n" + Describe<CoreSiteSettings>() + kEnvironment;
}

int setWriterThreads(int threads) {
  if (threads <= 0) {
    errno = EINVAL;
    return -1;
  }
  // Gives back the former number, which is 0 if none was set. A number other than 0 keeps
  // parseOptions from choosing its own.
  return std::exchange(hdfsNumWriterThreads, threads);
}

void SetDBClientOptions(int numThreads, int dbPutBufferMaxMemMb, int rpcTimeoutSec,
                        const bool* doHardMount, const bool* skipCoreSiteXml) {
  VexClientInitParams& params = *clientInitParams;
  // Zero and null mean that the caller leaves an option as it is.
  if (numThreads) params.OverrideDefaultNumberOfThreads(numThreads);
  if (dbPutBufferMaxMemMb) params.dbPutThresholdMB = dbPutBufferMaxMemMb;
  if (rpcTimeoutSec) {
    params.rpcTimeoutSec = rpcTimeoutSec;
    // Keeps ApplyToParams from replacing the value by "fs.vexa.rpc.timeout";
    // "streams.rpc.timeout.ms" still can.
    params.rpcTimeoutOverridden = true;
  }
  if (doHardMount) {
    params.hardMount = *doHardMount;
    params.hardMountOverridden = true;
  }
  if (skipCoreSiteXml) g_skipCoreSiteXml = *skipCoreSiteXml;
}

}  // namespace vexa::fs
