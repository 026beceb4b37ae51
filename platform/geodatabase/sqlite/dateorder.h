// Dates in the order of time. They are stored as texts, and not all programs write them alike: a day
// without a time, seconds without fractions, a zone that is not UTC.
#pragma once

#include <string_view>

struct sqlite3;

namespace qiro::store {

// The collation "qiro_date": `"built" < '2020-01-02' COLLATE qiro_date`.
void registerDateOrder(sqlite3* handle);

// Below zero, zero or above. Texts that are no dates come behind those that are.
int compareDates(std::string_view a, std::string_view b);

}  // namespace qiro::store
