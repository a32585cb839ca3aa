/*
 * Lists a directory page by page and resolves its volume links one at a time: ResolveLinks stops
 * at a link, and VolumeFound goes on behind it, so that entries keep their order.
 */
#include "fs/client/fileclient/cc/async/readdir.h"

#include <utility>

namespace vexa::fs {

void ClientReaddirWA::Start(VexClient& c, DispatchCallback cb, void* arg) {
  Begin(c, cb, arg);
  entries.clear();
  Send<&ClientReaddirWA::Listed>(&op);
}

void ClientReaddirWA::Listed(int err) {
  if (err) return Complete(err);
  next_ = 0;
  ResolveLinks();
}

void ClientReaddirWA::ResolveLinks() {
  for (; next_ < op.entries.size(); ++next_) {
    VexClntFileAttr& entry = op.entries[next_];
    if (!isFuseCall && (entry.name == "." || entry.name == "..")) continue;
    if (entry.isVolLink()) {
      // Done with showVols too, since only this shows whether the link leads nowhere.
      volume_.link = VolumeLinkOf(entry, op.parent);
      volume_.needAttrs = true;
      return volume_.Start(client(), Next<&ClientReaddirWA::VolumeFound>(), this);
    }
    entries.push_back(std::move(entry));
  }
  if (isFuseCall || op.eod) return Complete(0);
  op.AskForMore();
  Send<&ClientReaddirWA::Listed>(&op);
}

void ClientReaddirWA::VolumeFound(int err) {
  // next_ moves on only now, as the link had to keep its place until its root came.
  VexClntFileAttr& entry = op.entries[next_++];
  if (TakeVolumeRoot(err, std::move(volume_.attr), op.parent, showVols, &entry)) {
    entries.push_back(std::move(entry));
  }
  ResolveLinks();
}

}  // namespace vexa::fs
