// How orders reach the cluster.
#pragma once

#include <string>

namespace vexa::cluster {

class Orders;

class Control {
 public:
  explicit Control(Orders* orders) : orders_(orders) {}

  // Takes orders at a socket with this path, on separate threads.
  bool Listen(const std::string& path);
  // Takes orders from `in` and answers to `out` until `in` ends.
  void Serve(int in, int out);

 private:
  Orders* const orders_;
};

}  // namespace vexa::cluster
