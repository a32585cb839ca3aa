// A PKCS#11 module for tests.
//
// Its tokens are stored in the file that TEST_TOKEN names, so that several processes share them.
// Each token has a slot, numbered from 10 on, or from 50 on with the "file" back end. Keys belong
// to the back end, "kmip" or "file", that the settings (VEXAHSM_CONF) named when the module
// started; keys of the other one are hidden. Processes find keys in different orders.
//
// It checks that callers follow the standard: they make one call at a time, only while the module
// runs, with one search for each session and one login for the process, and leave nothing open at
// the end. After a violation it ends the process. TEST_TOKEN_FAIL="C_FindObjects=5 ..." makes
// functions fail with that value. With TEST_TOKEN_MS=5, each call takes 5 ms more. With
// TEST_TOKEN_RIVAL=ID, another machine makes a key of the same name whenever one is generated here;
// with TEST_TOKEN_RIVAL_YIELDS, it gives up the name when this one does.
// A token without a serial number can't be read.
#include <fcntl.h>
#include <p11-kit/pkcs11.h>
#include <sys/file.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <map>
#include <sstream>
#include <string>
#include <vector>

namespace {

// Types in the range that the standard leaves to vendors. The first two together form a search
// that asks whether a server is active; kRekey, in the template of a new key, holds the ID of the
// key to replace.
constexpr CK_ATTRIBUTE_TYPE kQueryServer = 0x8000534F, kServerAddress = 0x80005350,
                            kRekey = 0x80005351;

[[noreturn]] void Breach(const char* what) {
  fprintf(stderr, "PKCS#11 test module: %s\n", what);
  abort();
}

// ---- What the file holds
// -------------------------------------------------------------------------

std::string Hex(const std::string& bytes) {
  // The "x" keeps an empty string visible as a word. Without it, reading the line with >> would
  // skip the empty field and shift the later ones. "a1" becomes "x6131".
  std::string text = "x";
  char digits[3];
  // Through a signed char, a byte such as 0xff would be widened to a negative int and print as
  // more than two digits.
  for (const unsigned char c : bytes) {
    snprintf(digits, sizeof digits, "%02x", c);
    text += digits;
  }
  return text;
}
std::string Unhex(const std::string& text) {
  std::string bytes;
  for (size_t i = 1; i + 1 < text.size(); i += 2) {
    bytes += static_cast<char>(std::stoi(text.substr(i, 2), nullptr, 16));
  }
  return bytes;
}

struct Token {
  std::string serial, label, soPin, pin;  // a token without an SO PIN isn't initialised
};
// A key's handle is 100 plus its position in the file. No function removes a key or changes the
// order, so a handle stays valid between calls, even if other processes add keys.
struct KeyObject {
  std::string backend, id, label, value;
};

// The token file, locked while this object exists.
class Store {
 public:
  Store() : path_(getenv("TEST_TOKEN")) {
    lock_ = open((path_ + ".lock").c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600);
    // Waits until other processes are done. A function must not create a second Store while it has
    // one: that would open the lock file anew and wait for itself.
    flock(lock_, LOCK_EX);
    std::ifstream in(path_);
    for (std::string line; std::getline(in, line);) {
      std::istringstream words(line);
      std::string kind, a, b, c, d;
      words >> kind >> a >> b >> c >> d;
      if (kind == "token") tokens.push_back({Unhex(a), Unhex(b), Unhex(c), Unhex(d)});
      if (kind == "key") keys.push_back({Unhex(a), Unhex(b), Unhex(c), Unhex(d)});
    }
  }
  ~Store() { close(lock_); }

  // Rewrites the whole file; without this call, changes to the vectors are lost. The stream is
  // flushed when the method returns, while the lock is still held, so the next process reads a
  // complete file.
  void Save() {
    std::ofstream out(path_);
    for (const Token& t : tokens) {
      out << "token " << Hex(t.serial) << ' ' << Hex(t.label) << ' ' << Hex(t.soPin) << ' '
          << Hex(t.pin) << '\n';
    }
    for (const KeyObject& k : keys) {
      out << "key " << Hex(k.backend) << ' ' << Hex(k.id) << ' ' << Hex(k.label) << ' '
          << Hex(k.value) << '\n';
    }
  }

  std::vector<Token> tokens;
  std::vector<KeyObject> keys;

 private:
  const std::string path_;
  int lock_;
};

// ---- What the process has open
// -------------------------------------------------------------------

struct Session {
  CK_SLOT_ID slot = 0;
  bool searching = false;
  // Hits that FindObjects hasn't handed out yet.
  std::vector<CK_OBJECT_HANDLE> found;
};

bool running;
std::string backend;
CK_SLOT_ID firstSlot;
std::map<CK_SESSION_HANDLE, Session> sessions;
// Only counts up, even across Finalize, so the handle of a closed session isn't given to a new
// one.
CK_SESSION_HANDLE lastSession;
bool loggedIn;

// Understands only settings with blanks around the equals sign, such as "objectstore.backend =
// file". A later line for the same key replaces an earlier one. The alternative back end counts
// only if its switch is exactly "true".
std::string BackendOfSettings() {
  std::map<std::string, std::string> values = {{"objectstore.backend", "kmip"}};
  std::ifstream in(getenv("VEXAHSM_CONF"));
  for (std::string line; std::getline(in, line);) {
    std::istringstream words(line);
    std::string key, equals, value;
    words >> key >> equals >> value;
    values[key] = value;
  }
  return values["objectstore.usealtbackend"] == "true" ? values["objectstore.altbackend"]
                                                       : values["objectstore.backend"];
}

// Exists while a function is called. `rv` isn't 0 when the call has to fail.
class Call {
 public:
  explicit Call(const char* function, bool needsRunning = true) {
    // exchange sets the flag and returns its old value in one step, so two threads can't both find
    // it clear.
    if (busy.exchange(true)) Breach("called by two threads at once");
    // The delay comes while the flag is set but before a Store locks the file. Overlapping calls
    // in this process are thus noticed more easily, while other processes can go on.
    if (const char* const ms = getenv("TEST_TOKEN_MS")) usleep(1000 * std::stoi(ms));
    const char* const faults = getenv("TEST_TOKEN_FAIL");
    // The "=" belongs to the search text, so that "C_FindObjectsInit=5" isn't taken for a fault of
    // C_FindObjects.
    const char* const fault =
        faults ? strstr(faults, (std::string(function) + "=").c_str()) : nullptr;
    // Base 0 accepts both "5" and "0x13".
    if (fault) rv = strtoul(strchr(fault, '=') + 1, nullptr, 0);
    if (needsRunning && !running) rv = CKR_CRYPTOKI_NOT_INITIALIZED;
  }
  ~Call() { busy = false; }

  CK_RV rv = CKR_OK;

 private:
  static inline std::atomic<bool> busy;
};

// ---- General
// ---------------------------------------------------------------------------------------

CK_RV Initialize(void*) {
  Call call("C_Initialize", false);
  if (call.rv) return call.rv;
  if (running) return CKR_CRYPTOKI_ALREADY_INITIALIZED;
  // Read only here, so a change of the settings has no effect on a running module.
  backend = BackendOfSettings();
  firstSlot = backend == "file" ? 50 : 10;
  running = true;
  return CKR_OK;
}

CK_RV Finalize(void*) {
  Call call("C_Finalize");
  if (call.rv) return call.rv;
  if (!sessions.empty()) Breach("ended with open sessions");
  running = loggedIn = false;
  return CKR_OK;
}

CK_RV GetSlotList(CK_BBOOL, CK_SLOT_ID* list, CK_ULONG* count) {
  Call call("C_GetSlotList");
  if (call.rv) return call.rv;
  const Store store;
  // The caller passes the size of its list in the same variable that receives the number of slots,
  // so it must be saved first.
  const CK_ULONG room = *count;
  *count = store.tokens.size();
  if (!list) return CKR_OK;
  if (room < *count) return CKR_BUFFER_TOO_SMALL;
  for (CK_ULONG i = 0; i < *count; ++i) list[i] = firstSlot + i;
  return CKR_OK;
}

CK_RV GetSlotInfo(CK_SLOT_ID, CK_SLOT_INFO* info) {
  Call call("C_GetSlotInfo");
  *info = {};
  info->flags = CKF_TOKEN_PRESENT;
  return call.rv;
}

// The standard's text fields have a fixed length, are padded with blanks and have no zero byte at
// the end. "S1-1" becomes four characters and twelve blanks in a serial number; longer text is
// cut.
void Fill(unsigned char* field, size_t length, const std::string& text) {
  memset(field, ' ', length);
  memcpy(field, text.data(), std::min(length, text.size()));
}

CK_RV GetTokenInfo(CK_SLOT_ID slot, CK_TOKEN_INFO* info) {
  Call call("C_GetTokenInfo");
  if (call.rv) return call.rv;
  const Store store;
  // at() throws if there is no such slot. That includes numbers below firstSlot, as the unsigned
  // difference wraps round to a huge index.
  const Token& token = store.tokens.at(slot - firstSlot);
  if (token.serial.empty()) return CKR_TOKEN_NOT_RECOGNIZED;
  *info = {};
  Fill(info->serialNumber, sizeof info->serialNumber, token.serial);
  Fill(info->label, sizeof info->label, token.label);
  info->flags = token.soPin.empty() ? 0 : CKF_TOKEN_INITIALIZED;
  return CKR_OK;
}

CK_RV InitToken(CK_SLOT_ID slot, unsigned char* pin, CK_ULONG length, unsigned char* label) {
  Call call("C_InitToken");
  if (call.rv) return call.rv;
  Store store;
  Token& token = store.tokens.at(slot - firstSlot);
  token.soPin.assign(reinterpret_cast<char*>(pin), length);
  // The standard passes the label without a length: it is 32 bytes, padded with blanks.
  token.label.assign(reinterpret_cast<char*>(label), 32);
  store.Save();
  return CKR_OK;
}

// ---- Sessions
// --------------------------------------------------------------------------------------

CK_RV OpenSession(CK_SLOT_ID slot, CK_FLAGS flags, void*, CK_NOTIFY, CK_SESSION_HANDLE* session) {
  Call call("C_OpenSession");
  if (call.rv) return call.rv;
  if (!(flags & CKF_SERIAL_SESSION)) return CKR_SESSION_PARALLEL_NOT_SUPPORTED;
  *session = ++lastSession;
  sessions[*session].slot = slot;
  return CKR_OK;
}

CK_RV CloseSession(CK_SESSION_HANDLE session) {
  Call call("C_CloseSession");
  if (call.rv) return call.rv;
  if (!sessions.contains(session)) return CKR_SESSION_HANDLE_INVALID;
  if (sessions[session].searching) Breach("a session was closed in a search");
  sessions.erase(session);
  // By the standard, closing the last session also logs the process out.
  if (sessions.empty()) loggedIn = false;
  return CKR_OK;
}

CK_RV Login(CK_SESSION_HANDLE session, CK_USER_TYPE user, unsigned char* pin, CK_ULONG length) {
  Call call("C_Login");
  if (call.rv) return call.rv;
  if (loggedIn) return CKR_USER_ALREADY_LOGGED_IN;
  const Store store;
  const Token& token = store.tokens.at(sessions.at(session).slot - firstSlot);
  const std::string given(reinterpret_cast<char*>(pin), length);
  if (given != (user == CKU_SO ? token.soPin : token.pin)) return CKR_PIN_INCORRECT;
  loggedIn = true;
  return CKR_OK;
}

CK_RV InitPIN(CK_SESSION_HANDLE session, unsigned char* pin, CK_ULONG length) {
  Call call("C_InitPIN");
  if (call.rv) return call.rv;
  if (!loggedIn) return CKR_USER_NOT_LOGGED_IN;
  Store store;
  store.tokens.at(sessions.at(session).slot - firstSlot)
      .pin.assign(reinterpret_cast<char*>(pin), length);
  store.Save();
  return CKR_OK;
}

CK_RV Logout(CK_SESSION_HANDLE) {
  Call call("C_Logout");
  if (!loggedIn) return CKR_USER_NOT_LOGGED_IN;
  loggedIn = false;
  // The fault is reported only after the logout has taken place, so a failing C_Logout doesn't
  // keep the process logged in.
  return call.rv;
}

// ---- Keys
// ------------------------------------------------------------------------------------------

std::string Text(const CK_ATTRIBUTE& attribute) {
  // Takes the length from the attribute, so zero bytes count: a label "c1-old" with a zero byte at
  // the end differs from one without.
  return {static_cast<const char*>(attribute.pValue), attribute.ulValueLen};
}

// Knows two criteria, the ID and the label. With another type, such as kQueryServer, no key
// matches.
bool Matches(const KeyObject& key, const CK_ATTRIBUTE& wanted) {
  return key.backend == backend && ((wanted.type == CKA_ID && Text(wanted) == key.id) ||
                                    (wanted.type == CKA_LABEL && Text(wanted) == key.label));
}

CK_RV FindObjectsInit(CK_SESSION_HANDLE handle, CK_ATTRIBUTE* wanted, CK_ULONG count) {
  Call call("C_FindObjectsInit");
  if (call.rv) return call.rv;
  Session& session = sessions.at(handle);
  if (session.searching) return CKR_OPERATION_ACTIVE;
  // For an active server this goes on as a search without hits, so the caller has to end it like
  // an ordinary one. For another server the call fails before a search is open.
  if (wanted[0].type == kQueryServer) {
    if (count != 2 || wanted[1].type != kServerAddress) return CKR_TEMPLATE_INCONSISTENT;
    if (Text(wanted[1]) != "10.0.0.1") return CKR_DEVICE_ERROR;
  }
  session.searching = true;
  session.found.clear();
  const Store store;
  for (size_t i = 0; i < store.keys.size(); ++i) {
    if (Matches(store.keys[i], wanted[0])) session.found.push_back(100 + i);
  }
  // A caller that just takes the first hit would thus pick different keys in two processes.
  if (getpid() % 2) std::reverse(session.found.begin(), session.found.end());
  return CKR_OK;
}

CK_RV FindObjects(CK_SESSION_HANDLE handle, CK_OBJECT_HANDLE* found, CK_ULONG room,
                  CK_ULONG* count) {
  Call call("C_FindObjects");
  if (call.rv) return call.rv;
  Session& session = sessions.at(handle);
  if (!session.searching) return CKR_OPERATION_NOT_INITIALIZED;
  *count = std::min<CK_ULONG>(room, session.found.size());
  std::copy_n(session.found.begin(), *count, found);
  // What was handed out is removed, so repeated calls go through the hits. With three hits and
  // room for two, they return 2, 1 and then 0, which tells the caller that it's done.
  session.found.erase(session.found.begin(), session.found.begin() + static_cast<long>(*count));
  return CKR_OK;
}

CK_RV FindObjectsFinal(CK_SESSION_HANDLE handle) {
  Call call("C_FindObjectsFinal");
  Session& session = sessions.at(handle);
  if (!session.searching) return CKR_OPERATION_NOT_INITIALIZED;
  session.searching = false;
  return call.rv;
}

CK_RV GetAttributeValue(CK_SESSION_HANDLE, CK_OBJECT_HANDLE object, CK_ATTRIBUTE* attribute,
                        CK_ULONG) {
  Call call("C_GetAttributeValue");
  if (call.rv) return call.rv;
  if (!loggedIn) return CKR_OBJECT_HANDLE_INVALID;
  const Store store;
  const KeyObject& key = store.keys.at(object - 100);
  // Only the first attribute is served, and a type other than CKA_VALUE yields the ID.
  const std::string& value = attribute->type == CKA_VALUE ? key.value : key.id;
  // Without a buffer, the caller is only told the length, so that it can allocate one and call
  // again.
  if (attribute->pValue) {
    if (attribute->ulValueLen < value.size()) return CKR_BUFFER_TOO_SMALL;
    memcpy(attribute->pValue, value.data(), value.size());
  }
  attribute->ulValueLen = value.size();
  return CKR_OK;
}

CK_RV SetAttributeValue(CK_SESSION_HANDLE, CK_OBJECT_HANDLE object, CK_ATTRIBUTE* attribute,
                        CK_ULONG) {
  Call call("C_SetAttributeValue");
  if (call.rv) return call.rv;
  if (attribute->type != CKA_LABEL) return CKR_ATTRIBUTE_READ_ONLY;
  Store store;
  store.keys.at(object - 100).label = Text(*attribute);
  // The rival yields by taking its own ID as its label. This happens on a change of label here,
  // which is how a local key gives up its name.
  for (KeyObject& key : store.keys) {
    if (getenv("TEST_TOKEN_RIVAL_YIELDS") && key.id == getenv("TEST_TOKEN_RIVAL"))
      key.label = key.id;
  }
  store.Save();
  return CKR_OK;
}

CK_RV GenerateKey(CK_SESSION_HANDLE, CK_MECHANISM* mechanism, CK_ATTRIBUTE* attributes,
                  CK_ULONG count, CK_OBJECT_HANDLE* handle) {
  // Unlike in most functions, call.rv is checked only near the end, so that the rival's key gets
  // stored even if the local one is refused.
  Call call("C_GenerateKey");
  if (!loggedIn) return CKR_USER_NOT_LOGGED_IN;
  if (mechanism->mechanism != CKM_AES_KEY_GEN) return CKR_MECHANISM_INVALID;
  Store store;
  KeyObject key;
  key.backend = backend;
  key.id = "key-" + std::to_string(store.keys.size());
  CK_ULONG length = 0;
  for (const CK_ATTRIBUTE& a : std::vector<CK_ATTRIBUTE>(attributes, attributes + count)) {
    if (a.type == CKA_ID) key.id = Text(a);
    if (a.type == CKA_LABEL) key.label = Text(a);
    if (a.type == CKA_VALUE) key.value = Text(a);
    if (a.type == CKA_VALUE_LEN) memcpy(&length, a.pValue, sizeof length);
    // A generated key needs CKA_PRIVATE true for "file" and false for "kmip". A key with a given
    // value is exempt, but only if CKA_VALUE comes before CKA_PRIVATE in the template, as the
    // attributes are read in order.
    if (a.type == CKA_PRIVATE && *static_cast<CK_BBOOL*>(a.pValue) != (backend == "file") &&
        key.value.empty()) {
      return CKR_TEMPLATE_INCONSISTENT;
    }
    if (a.type == kRekey) {
      // The old key keeps its value, but loses its name.
      for (KeyObject& old : store.keys) {
        // A template without a label gets the old key's, and the old key is left with an empty
        // one. If no key has this ID, the label stays empty and the call fails below. Nothing
        // reaches the file until Save, so a refusal leaves the old key as it was.
        if (old.id == Text(a)) key.label.swap(old.label);
      }
    }
  }
  if (key.label.empty()) return CKR_TEMPLATE_INCOMPLETE;
  if (key.value.empty()) {
    key.value.resize(length);
    std::ifstream("/dev/urandom").read(key.value.data(), static_cast<std::streamsize>(length));
  }
  // The rival's key comes from the same moment: the caller found no key before, and finds two
  // afterwards. Its bytes are "r", which tells it from a random key.
  if (const char* const rival = getenv("TEST_TOKEN_RIVAL")) {
    store.keys.push_back({backend, rival, key.label, std::string(length, 'r')});
    store.Save();
  }
  if (call.rv) return call.rv;
  store.keys.push_back(key);
  store.Save();
  *handle = 100 + store.keys.size() - 1;
  return CKR_OK;
}

}  // namespace

// The one function that a caller looks up by name; it reaches the others through the table.
extern "C" CK_RV C_GetFunctionList(CK_FUNCTION_LIST** list) {
  static CK_FUNCTION_LIST functions = [] {
    // Functions that aren't set here stay null, so a caller that needs another one, such as
    // C_DestroyObject, has to be given it first.
    CK_FUNCTION_LIST f = {};
    f.version = {2, 40};
    f.C_Initialize = Initialize;
    f.C_Finalize = Finalize;
    f.C_GetSlotList = GetSlotList;
    f.C_GetSlotInfo = GetSlotInfo;
    f.C_GetTokenInfo = GetTokenInfo;
    f.C_InitToken = InitToken;
    f.C_OpenSession = OpenSession;
    f.C_CloseSession = CloseSession;
    f.C_Login = Login;
    f.C_InitPIN = InitPIN;
    f.C_Logout = Logout;
    f.C_FindObjectsInit = FindObjectsInit;
    f.C_FindObjects = FindObjects;
    f.C_FindObjectsFinal = FindObjectsFinal;
    f.C_GetAttributeValue = GetAttributeValue;
    f.C_SetAttributeValue = SetAttributeValue;
    f.C_GenerateKey = GenerateKey;
    return f;
  }();
  *list = &functions;
  return CKR_OK;
}
