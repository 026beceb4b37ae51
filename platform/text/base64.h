// Bytes as letters, for documents that hold text alone.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace qiro {

std::string toBase64(const std::uint8_t* bytes, std::size_t count);
// Blanks and ends of lines are skipped; false for other letters and for a text that breaks off.
bool fromBase64(std::string_view text, std::vector<std::uint8_t>& bytes);

}  // namespace qiro
