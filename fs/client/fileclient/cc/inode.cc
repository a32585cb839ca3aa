/*
 * Keeps what the client knows about one file and reconciles the servers' answers with local writes
 * that they may not have seen. Attributes, size, name and data version are guarded by sizeLock_.
 * Full answers enter through SetAttrs or SetAttrsFromMsg, and SizeGiven then decides which size
 * holds and whether the attributes can be used; UsableAttrs applies that when they are asked for.
 * Changes that concern the tier are passed on by DataChanged once the lock is released. Extensions
 * report their cached bytes to the InodeTab, to which InodeRef also returns the inode.
 */
#include "fs/client/fileclient/cc/inode.h"

#include <algorithm>
#include <cerrno>

#include "fs/client/fileclient/cc/inodetab.h"
#include "fs/common/clock.h"
#include "fs/proto/common.pb.h"

namespace vexa::fs {
namespace {

// One empty string for all inodes that have no name yet, so name() has something to return from
// the start. It is never destroyed, so it can be used even during exit.
const std::shared_ptr<const std::string>& NoName() {
  static const auto& name = *new std::shared_ptr<const std::string>(new std::string);
  return name;
}

// Called when the data was changed, by us or, as far as we can see, by others: then the tier has it
// in another place, or not at all. The caller may hold locks.
void DataChanged(const Inode& inode) {
  if (InodeExtension* const tier = inode.extension(Inode::kTier)) tier->Forget();
}

}  // namespace

// Adds only the difference to the table's sum: going from 4096 to 1024 adds -3072. The exchange
// gives each of several concurrent callers its own predecessor's value, so the differences still
// add up. int64_t keeps the subtraction from wrapping.
void InodeExtension::SetCachedBytes(uint32_t bytes) {
  const uint32_t former = cachedBytes_.exchange(bytes, std::memory_order_relaxed);
  inode_->tab_->cachedBytes_.fetch_add(int64_t{bytes} - former, std::memory_order_relaxed);
}

Inode::Inode(InodeTab* tab, const Fid& fid) : tab_(tab), primaryFid_(fid), name_(NoName()) {
  fattr_.fid = fid;
}

// Cleared in the body, while the other members still exist, because extensions refer back to the
// inode.
Inode::~Inode() { extensions_.Clear(); }

VexClient* Inode::client() const { return tab_->client(); }

VexClntFileAttr Inode::fattr() const {
  MutexLock lock(sizeLock_);
  return fattr_;
}

uint64_t Inode::fileSize() const {
  MutexLock lock(sizeLock_);
  return fattr_.fileSize;
}

uint64_t Inode::chunkSize() const {
  MutexLock lock(sizeLock_);
  return fattr_.chunkSize;
}

bool Inode::isTable() const {
  MutexLock lock(sizeLock_);
  return fattr_.isTable();
}

bool Inode::isRegular() const {
  MutexLock lock(sizeLock_);
  return fattr_.isRegular();
}

bool Inode::isS3Object() const {
  MutexLock lock(sizeLock_);
  return fattr_.isS3Object();
}

bool Inode::NeedsWireEncryption() const {
  if (encryptOnWire || wireEncryptionFromPolicies) return true;
  MutexLock lock(sizeLock_);
  return fattr_.wireSecurityEnabled;
}

// Needs sizeLock_, with the new attributes already in fattr_. An answer older than the last size
// sent can't change the size. While buffers are under way it can only raise it: 8192 stays if the
// server says 4096. Otherwise the server's size holds, even a smaller one. A new enough answer
// also makes forgotten attributes usable again.
void Inode::SizeGiven(uint64_t former) {
  if (fattr_.asOfNs < sizeSentNs_) {
    fattr_.fileSize = former;
  } else if (wbufCount.load(std::memory_order_acquire) != 0) {
    fattr_.fileSize = std::max(fattr_.fileSize, former);
  }
  lastTouchedMs_ = clk::MonoMs();
  attrsForgotten_ = fattr_.asOfNs < attrsChangedNs_;  // it isn't known which are newer
}

Inode::SentSize Inode::sentSize() const {
  MutexLock lock(sizeLock_);
  return {fattr_.fileSize, sizeSentNs_};
}

// Puts back a pair from sentSize. Size and time go together under one lock, and unlike
// set_filesize this may lower the size.
void Inode::SetSentSize(const SentSize& sent) {
  MutexLock lock(sizeLock_);
  fattr_.fileSize = sent.size;
  sizeSentNs_ = sent.ns;
}

void Inode::SetAttrs(const VexClntFileAttr& attr) {
  VexClntFileAttr given = attr;  // will hold the old ones, and free them after unlocking
  given.fid = primaryFid_;
  MutexLock lock(sizeLock_);
  std::swap(fattr_, given);
  // After the swap `given` has the former attributes. The comparison below must follow this call,
  // so that a size that was rejected doesn't count as a change.
  SizeGiven(given.fileSize);
  const bool changed = fattr_.mtime != given.mtime || fattr_.ctime != given.ctime ||
                       fattr_.fileSize != given.fileSize;
  lock.Unlock();
  if (changed) DataChanged(*this);
}

void Inode::SetAttrsFromMsg(const AttrMsg& msg, int64_t asOfNs) {
  MutexLock lock(sizeLock_);
  // GetAttrFromMsg overwrites fattr_ in place, so what is compared later has to be saved first.
  const uint64_t former = fattr_.fileSize;
  const auto mtime = fattr_.mtime, ctime = fattr_.ctime;
  GetAttrFromMsg(msg, asOfNs, &fattr_);
  SizeGiven(former);
  const bool changed = fattr_.mtime != mtime || fattr_.ctime != ctime || fattr_.fileSize != former;
  lock.Unlock();
  if (changed) DataChanged(*this);
}

// Times only move forward, so a late reply can't turn them back. The size and lastTouchedMs_ stay,
// so this doesn't make the attributes count as fresh. A new atime alone isn't a change of data.
void Inode::UpdateTimesFromMsg(const AttrMsg& msg) {
  MutexLock lock(sizeLock_);
  const auto formerTime = fattr_.mtime;
  if (msg.has_mtime()) fattr_.mtime = std::max(fattr_.mtime, FileTimeMsgTo64(msg.mtime()));
  if (msg.has_atime()) fattr_.atime = std::max(fattr_.atime, FileTimeMsgTo64(msg.atime()));
  if (msg.has_atimeupdateneeded()) fattr_.atimeUpdateNeeded = msg.atimeupdateneeded();
  const bool changed = fattr_.mtime != formerTime;
  lock.Unlock();
  if (changed) DataChanged(*this);
}

uint64_t Inode::set_filesize(uint64_t size) {
  MutexLock lock(sizeLock_);
  return fattr_.fileSize = std::max(fattr_.fileSize, size);
}

// The count protected the local size until now; from here the time does. Both change under one
// lock, so SizeGiven never finds neither: with the time at 150 and no buffers left, an answer as
// of 100 still can't replace the size.
void Inode::BufferArrived() {
  MutexLock lock(sizeLock_);
  sizeSentNs_ = clk::MonoNs();
  wbufCount.fetch_sub(1, std::memory_order_release);
  lock.Unlock();
  DataChanged(*this);
}

// Leaves the present attributes usable, but an answer from before this moment will be marked as
// forgotten by SizeGiven.
void Inode::AttrsChanged() {
  MutexLock lock(sizeLock_);
  attrsChangedNs_ = clk::MonoNs();
}

// Sets the size even if it is smaller. The new time keeps an older answer from bringing the former
// size back.
void Inode::set_truncatedSize(uint64_t size) {
  MutexLock lock(sizeLock_);
  sizeSentNs_ = clk::MonoNs();
  fattr_.fileSize = size;
  lock.Unlock();
  DataChanged(*this);
}

void Inode::ForgetAttrs() {
  MutexLock lock(sizeLock_);
  attrsForgotten_ = true;
}

bool Inode::UsableAttrs(bool trustOld, VexClntFileAttr* attr) const {
  constexpr int64_t kFreshMs = 2000;
  MutexLock lock(sizeLock_);
  if (attrsForgotten_ || !fattr_.valid) return false;
  // Without trustOld, attributes touched 2500 ms ago are refused unless they are a table's. With
  // trustOld age doesn't matter, but a file that was opened and is now closed with no buffers left
  // is refused below.
  if (!trustOld && !fattr_.isTable() && clk::MonoMs() - lastTouchedMs_ > kFreshMs) return false;
  // References can outlast the last close for a moment, but by then another process may have been
  // told that it can change the file.
  const bool isClosed = wasOpened_.load(std::memory_order_relaxed) && !isOpen() &&
                        wbufCount.load(std::memory_order_acquire) == 0;
  if (trustOld && isClosed && !fattr_.isTable() && !fattr_.isStripelet()) return false;
  *attr = fattr_;
  return true;
}

bool Inode::ShouldKeep() const {
  MutexLock lock(sizeLock_);
  return !attrsForgotten_ && (fattr_.isTable() || fattr_.isStripelet());
}

Inode::DataVersion Inode::dataVersion() const {
  MutexLock lock(sizeLock_);
  return data_;
}

// minSeen only falls, and never lies beyond the file's end: with a size of 10000, a change from
// 20000 on counts from 10000, as growth starts there. The version rises even if minSeen stays.
void Inode::incrVersion(uint64_t fromOffset) {
  MutexLock lock(sizeLock_);
  data_.minSeen = std::min({data_.minSeen, fromOffset, fattr_.fileSize});
  ++data_.version;
}

int Inode::NumChunks(uint64_t start, uint64_t len, bool usePrimaryFid, uint64_t* count) const {
  MutexLock lock(sizeLock_);
  // An empty file is treated as if it had one byte, so start 0 is accepted and any other start is
  // EINVAL.
  const uint64_t last = fattr_.fileSize ? fattr_.fileSize - 1 : 0;
  if (start > last) return EINVAL;
  // The last byte, inclusive. Limiting len before adding keeps start + len from overflowing; a len
  // of 0 stands for the byte at start.
  const uint64_t end = len ? start + std::min(len - 1, last - start) : start;
  const uint64_t separate = fattr_.dataInPrimaryFid ? 0 : 1;
  // Has to come before the division below.
  if (fattr_.chunkSize == 0) {
    *count = 1 + separate;
    return 0;
  }
  const bool leavesPrimary =
      fattr_.chunkSize > kFirstPiece && usePrimaryFid && start < kFirstPiece && end >= kFirstPiece;
  *count = (end - start) / fattr_.chunkSize + (leavesPrimary ? 1 : separate) + 1;
  return 0;
}

void Inode::Opened(bool toWrite) {
  ++opens_;
  // Lets UsableAttrs tell a file that was closed from one that was never opened.
  wasOpened_.store(true, std::memory_order_relaxed);
  if (toWrite) ++writers_;
  DataChanged(*this);
}

// The caller shares the string, so it stays valid even if SetName replaces it.
std::shared_ptr<const std::string> Inode::name() const {
  MutexLock lock(sizeLock_);
  return name_;
}

void Inode::SetName(std::string name) {
  auto given = std::make_shared<const std::string>(std::move(name));
  MutexLock lock(sizeLock_);
  name_.swap(given);  // the old one goes after unlocking
}

int64_t Inode::cachedBytes() const {
  int64_t sum = 0;
  extensions_.ForEach([&sum](const InodeExtension& e) { sum += e.cachedBytes(); });
  return sum;
}

void Inode::DropCaches() {
  extensions_.ForEach([](InodeExtension& e) { e.DropCaches(); });
}

void Inode::ForgetParts() {
  extensions_.ForEach([](InodeExtension& e) { e.Forget(); });
}

// Does nothing for an empty reference.
void InodeRef::reset() {
  if (Inode* const inode = release()) inode->tab_->Release(inode);
}

}  // namespace vexa::fs
