// Dates as text in cells: "2024-05-31T10:20:30.000Z".
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "platform/com/variant.h"

namespace qiro::store {

std::string formatDate(DATE date);
// Also without the time, and with a blank in place of the T; nothing for any other text.
std::optional<DATE> parseDate(std::string_view text);
// The same as milliseconds since day zero, which can be compared: before it the numbers of dates run
// backwards within a day.
std::optional<std::int64_t> parseMoment(std::string_view text);
std::string formatMoment(std::int64_t milliseconds);
// A date as people write it, the year first: "2024-07-05", "2024/7/5", "20240705", then perhaps "8:30" or
// "08:30:15.5", and a zone.
std::optional<std::int64_t> parseWrittenMoment(std::string_view text);
// The same as a text, as cells have it: what a clock shows. Where hours from Greenwich were written it is a moment
// for all the world, and ends with "+00:00" in place of the Z.
std::optional<std::string> writtenMoment(std::string_view text);
constexpr std::string_view kWithZone = "+00:00";

}  // namespace qiro::store
