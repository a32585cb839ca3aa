// Data that is passed on without being copied.
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <utility>

namespace vexa::cluster {

// Some of the data beside a message, without a copy. It is valid as long as the owner is kept.
struct Piece {
  std::shared_ptr<const void> owner;
  std::string_view bytes;

  static Piece Of(std::string bytes) {
    auto owner = std::make_shared<const std::string>(std::move(bytes));
    return {owner, *owner};
  }
};

}  // namespace vexa::cluster
