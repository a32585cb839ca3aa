// The base of all stream objects that C and Java programs hold as plain pointers. Its tag tells the
// faces whether a pointer is what the caller claims.
#pragma once

#include <atomic>
#include <cstdint>

namespace vexa::fs {

class OndrelMagic {
 public:
  enum Tag : int32_t {
    kNone = 0,  // an administration object, or one that is closed
    kConfig = 0x11111111,
    kTopicPartition = 0x22222222,
    kConsumer = 0x33333333,
    kConsumerRecord = 0x44444444,
    kProducer = 0x55555555,
    kProducerRecord = 0x66666666,
  };

  explicit OndrelMagic(Tag tag) : magic_(tag) {}
  virtual ~OndrelMagic() { InvalidateMagic(); }

  bool isConfig() const { return getOndrelMagic() == kConfig; }
  bool isTopicPartition() const { return getOndrelMagic() == kTopicPartition; }
  bool isConsumer() const { return getOndrelMagic() == kConsumer; }
  bool isConsumerRecord() const { return getOndrelMagic() == kConsumerRecord; }
  bool isProducer() const { return getOndrelMagic() == kProducer; }
  bool isProducerRecord() const { return getOndrelMagic() == kProducerRecord; }
  int32_t getOndrelMagic() const { return magic_.load(std::memory_order_relaxed); }
  void InvalidateMagic() { magic_.store(kNone, std::memory_order_relaxed); }

 protected:
  OndrelMagic(const OndrelMagic& o) : magic_(o.getOndrelMagic()) {}
  OndrelMagic& operator=(const OndrelMagic&) { return *this; }  // the tag stays

 private:
  std::atomic<int32_t> magic_;  // one thread may close what another one is about to use
};

// What a C program holds, and gets back in callbacks: the address of this base.
using OndrelHandle = void*;
inline OndrelHandle ToHandle(OndrelMagic* object) { return object; }

}  // namespace vexa::fs
