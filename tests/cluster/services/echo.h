// A program for tests of the remote calls themselves. Callers choose the bytes of the bodies.
#pragma once

#include "tests/cluster/wire/program.h"

namespace vexa::cluster {

class Echo : public Program {
 public:
  static constexpr int kProgram = 1000;
  enum Procedure {
    kBodyAndData = 1,  // both come back
    kRead = 2,   // the body comes back, with as many bytes of data as its field 1 (a varint) says
    kWrite = 3,  // the body comes back, the data doesn't
  };

  void Answer(const Call& call, Reply* reply) override;
};

// Byte `i` of the data of kRead.
inline char EchoByte(size_t i) { return static_cast<char>(i * 7 + (i >> 8)); }

}  // namespace vexa::cluster
