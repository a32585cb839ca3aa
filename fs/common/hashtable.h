// A hash table of chains, with a fixed number of buckets that its creator chooses. It may hold
// several entries with equal keys: the latest is found and removed first. For one thread at a time.
#pragma once

#include <cstdint>
#include <cstring>
#include <memory>

#include "fs/server/common/murmur.h"
#include "fs/server/db/stringref.h"

namespace vexa::fs {

// Leaves keys and values to their owner.
struct NopDeleter {
  template <typename K, typename V>
  void operator()(K&, V&) const {}
};

template <typename K, typename V, typename HashFn, typename Equal, typename Deleter = NopDeleter>
class HashTableBase {
 public:
  struct Entry {
    K key_;
    Entry* next_;
    V value_;
  };

  explicit HashTableBase(uint32_t numBuckets)
      : b_(new Entry*[numBuckets]()), numBuckets_(numBuckets) {}
  ~HashTableBase() { Clear(); }
  HashTableBase(const HashTableBase&) = delete;
  HashTableBase& operator=(const HashTableBase&) = delete;

  void Insert(const K& key, const V& value) {
    Entry*& head = b_[Bucket(key)];
    head = new Entry{key, head, value};
    ++numElements_;
  }
  // The value, or V{} when the key is absent.
  V Lookup(const K& key) const {
    const Entry* e = *Find(key);
    return e ? e->value_ : V{};
  }
  bool Remove(const K& key) {
    Entry** link = Find(key);
    if (!*link) return false;
    Free(link);
    return true;
  }
  void Clear() {
    for (uint32_t i = 0; i < numBuckets_; ++i) {
      while (b_[i]) Free(&b_[i]);
    }
  }
  // Calls f(key, value) bucket by bucket, the latest first; f must not change the table.
  template <typename F>
  void ForEach(F f) const {
    for (uint32_t i = 0; i < numBuckets_; ++i) {
      for (Entry* e = b_[i]; e; e = e->next_) f(e->key_, e->value_);
    }
  }

  static uint64_t Hash(const K& key) { return HashFn()(key); }
  uint32_t numBuckets() const { return numBuckets_; }
  uint32_t size() const { return numElements_; }

 private:
  uint32_t Bucket(const K& key) const { return static_cast<uint32_t>(Hash(key) % numBuckets_); }
  // The link to the key's first entry, or the end of its chain.
  Entry** Find(const K& key) const {
    Entry** link = &b_[Bucket(key)];
    while (*link && !Equal()((*link)->key_, key)) link = &(*link)->next_;
    return link;
  }
  void Free(Entry** link) {
    Entry* e = *link;
    *link = e->next_;
    Deleter()(e->key_, e->value_);
    delete e;
    --numElements_;
  }

  const std::unique_ptr<Entry*[]> b_;
  const uint32_t numBuckets_;
  uint32_t numElements_ = 0;
};

constexpr uint64_t kHashSeed = 0x7fffffff;

// NUL-terminated strings. The low eight bits of the hash are zero: a number of buckets that is a
// multiple of 256 would leave most of them empty.
struct hash_t {
  uint64_t operator()(const char* key) const {
    constexpr uint64_t HashMask = 0xFFFFFFFFFFFFFF00;
    const uint64_t h = MurmurHash64A(key, static_cast<int>(strlen(key)), kHashSeed);
    const uint64_t mixed = (h & HashMask) ^ (h << 56);
    return mixed ? mixed : 1;
  }
};
struct compare_t {
  bool operator()(const char* a, const char* b) const { return strcmp(a, b) == 0; }
};

// Byte strings,
struct hash_str_ref_t {
  uint64_t operator()(const StringRef& key) const {
    return MurmurHash64A(key.data_, static_cast<int>(key.size_), kHashSeed);
  }
};
struct compare_str_ref_t {
  bool operator()(const StringRef& a, const StringRef& b) const { return a.equals(b); }
};
// and pointers to them.
struct hash_stringref_t {
  uint64_t operator()(const StringRef* key) const { return hash_str_ref_t()(*key); }
};
struct compare_stringref_t {
  bool operator()(const StringRef* a, const StringRef* b) const { return a->equals(*b); }
};

struct hash_int_t {
  uint64_t operator()(int key) const { return static_cast<uint64_t>(key); }
};
struct compare_int_t {
  bool operator()(int a, int b) const { return a == b; }
};
struct hash_uint_t {
  uint64_t operator()(uint32_t key) const { return key; }
};
struct compare_uint_t {
  bool operator()(uint32_t a, uint32_t b) const { return a == b; }
};

// FidMsg, and other types with these three numbers of a file.
struct hash_fidref_t {
  template <typename Fid>
  uint64_t operator()(const Fid& fid) const {
    return static_cast<uint32_t>(fid.cid() + fid.cinum());
  }
};
struct compare_fidref_t {
  template <typename Fid>
  bool operator()(const Fid& a, const Fid& b) const {
    return a.cid() == b.cid() && a.cinum() == b.cinum() && a.uniq() == b.uniq();
  }
};

}  // namespace vexa::fs
