// A private network for the test, so that other tests on this machine can use the same ports.
#pragma once

namespace vexa::test {

// Call it before anything opens a socket. A local cluster that is started later shares the network.
// It has the loopback device and, with `device`, a connected one with this address, such as
// "10.9.0.1". False when the system doesn't allow it.
bool EnterPrivateNetwork(const char* device = nullptr, const char* address = nullptr);
// The same for programs whose tests all need it: when it fails, those that haven't started yet are
// skipped.
bool NeedPrivateNetwork(const char* device, const char* address);

}  // namespace vexa::test
