// Data that is handed from hand to hand without being copied.
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <utility>

namespace vexa::cluster {

// A part of the data beside a message, where it lies. Whoever keeps the owner may keep the bytes.
struct Piece {
  std::shared_ptr<const void> owner;
  std::string_view bytes;

  static Piece Of(std::string bytes) {
    auto owner = std::make_shared<const std::string>(std::move(bytes));
    return {owner, *owner};
  }
};

}  // namespace vexa::cluster
