// The base of all stream objects that C and Java programs hold as plain pointers. Its tag tells the
// faces whether a pointer is what the caller claims.
#pragma once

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
  virtual ~OndrelMagic() = default;

  bool isConfig() const { return magic_ == kConfig; }
  bool isTopicPartition() const { return magic_ == kTopicPartition; }
  bool isConsumer() const { return magic_ == kConsumer; }
  bool isConsumerRecord() const { return magic_ == kConsumerRecord; }
  bool isProducer() const { return magic_ == kProducer; }
  bool isProducerRecord() const { return magic_ == kProducerRecord; }
  int32_t getOndrelMagic() const { return magic_; }
  void InvalidateMagic() { magic_ = kNone; }

 protected:
  OndrelMagic(const OndrelMagic&) = default;
  OndrelMagic& operator=(const OndrelMagic&) = default;

 private:
  int32_t magic_;
};

}  // namespace vexa::fs
