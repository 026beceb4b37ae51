// The clock of the user for whom the process works, as cells have dates.
#pragma once

#include <chrono>
#include <string>
#include <string_view>

namespace qiro::store {

// "2024-05-31T10:20:30.123+02:00": what it shows then, with the zone that it has then.
std::string usersClockAt(std::chrono::system_clock::time_point moment);
// The moment at which it shows that, also for a day alone: when it begins.
std::string whenUsersClockShows(std::string_view clock);

}  // namespace qiro::store
