// Error numbers that the platform's servers and this library use besides the system's own. All are
// positive, like every error in the library. STRERROR in trace.h gives their texts.
#pragma once

#include <cerrno>

namespace vexa::fs {

// Name, number, text; null for the system's text.
#define VEXA_ERRORS(E)                                                             \
  /* The server is busy; also: a block of a write failed its checksum. */          \
  E(ErrServerRetry, 119, nullptr)                                                  \
  E(ErrTicketExpired, 127, nullptr)                                                \
  E(ErrOtherCluster, 136, "Path has symlinks to another cluster")                  \
  E(ErrRegionSize, 137, "Invalid region size, needs to be at least 256MB")         \
  E(ErrNoTicket, 20020, "No ticket to communicate with the server")                \
  E(ErrInvalidTicket, 20021, "Invalid ticket used to communicate with the server") \
  /* The data is moving between server and tier. */                                \
  E(EMOVED, 20022, "Tiered file")                                                  \
  /* The data is in the tier. */                                                   \
  E(EMOVED2, 20023, "Tiered file")                                                 \
  E(ErrTierOverwrite, 20024, "Overwrites at given offset during tier read")        \
  /* Also: it has no key for the ticket yet. */                                    \
  E(ErrServerBusy, 20025, nullptr)                                                 \
  E(ErrQuickRetry, 20028, nullptr)                                                 \
  /* The path reaches a bucket of the object store. */                             \
  E(ES3Bucket, 40002, nullptr)

enum VexaError : int {
#define VEXA_ERROR(name, number, text) name = (number),
  VEXA_ERRORS(VEXA_ERROR)
#undef VEXA_ERROR
};

// Without a valid ticket no server will answer, so it is no use to send the request again.
constexpr bool FatalError(int err) { return err == ErrTicketExpired || err == ErrNoTicket; }

// This process or its host has no room for another connection. Trying another server won't help.
constexpr bool IsOutOfRoom(int err) { return err == EMFILE || err == ENFILE || err == ENOMEM; }

}  // namespace vexa::fs
