// Bytes as text in orders and their answers: two digits each.
#pragma once

#include <string>
#include <string_view>

namespace vexa::cluster {

std::string Hex(std::string_view bytes);
bool FromHex(std::string_view text, std::string* bytes);

}  // namespace vexa::cluster
