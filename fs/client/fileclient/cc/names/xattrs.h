// Extended attributes, permissions and audit. The functions wait for servers, act for the thread's
// user, and return 0 or an errno. The classes are the requests, blocking and asynchronous.
//
// Permissions and audit are in permission.cc.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "fs/client/fileclient/cc/servers/fileserver_call.h"

namespace vexa::fs {

enum XAttrType : int {
  XAttrTypeInvalid = 0,
  XAttrTypeACE = 'A',
  XAttrTypeRaw = 'R',
  XAttrTypeSystem = 'S',
  XAttrTypeTrusted = 'T',
  XAttrTypeUser = 'U',
  XAttrTypeSecurity = 's',
};
// Valid names are "ace", or a known prefix, a dot and some text.
XAttrType GetXAttrNameType(std::string_view name);

// Security policies (policies.h) look like an attribute here, but file servers don't have an
// attribute of that name.
class XAttrOp : public FileServerOp {
 public:
  enum Kind { kGet, kSet, kList, kRemove };
  XAttrOp(Kind k, const Fid& f, std::string_view n) : kind(k), fid(f), name(n) {}

  Kind kind;
  Fid fid;
  std::string name;
  std::string value;               // to set, or found
  std::vector<std::string> names;  // for kList
  int replica = -1;                // see CallRoute
  Fid aceFid;  // for kSet: a hint; afterwards: where access control expressions are

  int Wait(VexClient& client) override;
  void Start(VexClient& client, DispatchCallback cb, void* arg) override;

 protected:
  int Prepare(VexClient& client) override;
  int Finish(VexClient& client, int err) override;
};

int GetXAttr(VexClient& client, const Fid& fid, std::string_view name, std::string* value);
int SetXAttr(VexClient& client, const Fid& fid, std::string_view name, std::string_view value,
             const Fid* hintAce = nullptr);
int ListXAttr(VexClient& client, const Fid& fid, std::vector<std::string>* names);
int RemoveXAttr(VexClient& client, const Fid& fid, std::string_view name);

// Rights as file servers know them.
enum AccessBits : int {
  AccessRead = 1,
  AccessLookup = 2,  // of a directory
  AccessModify = 4,
  AccessExecute = 32,
};

class PermissionOp : public FileServerOp {
 public:
  PermissionOp() = default;
  PermissionOp(const Fid& f, int bits) : fid(f), asked(bits) {}

  Fid fid;
  int asked = 0;  // AccessBits
  int granted = 0;
  const CredentialsMsg* creds = nullptr;  // sent as they are

 protected:
  int Prepare(VexClient& client) override;
  int Finish(VexClient& client, int err) override;
};

// 0 means yes; EACCES unless all the bits are granted.
int hasAccess(VexClient& client, const Fid& fid, int accessBits);

// Asks the file server to write an audit record of something that failed here. This fills in the
// request's file and credentials.
int DoExternalAudit(VexClient& client, const Fid& fid, ExternalAuditRequest* request);

}  // namespace vexa::fs
