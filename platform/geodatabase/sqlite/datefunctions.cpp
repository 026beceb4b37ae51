/*
 * Gives SQLite functions that turn dates and GUIDs in cells and conditions into one form, and
 * moments back into text. registerDateFunctions enters them for one connection, before any
 * statement there can use them. Answers go back through the context; where a function sets none,
 * SQL gets NULL. Nothing is kept between calls.
 */
#include "platform/geodatabase/sqlite/datefunctions.h"

#include <sqlite3.h>

#include "platform/geodatabase/sqlite/letterfunctions.h"
#include "platform/geodatabase/store/celldate.h"
#include "platform/geodatabase/store/typedcondition.h"
#include "platform/os/utf8.h"

namespace qiro::store {
namespace {

void answerText(sqlite3_context* context, std::string_view text) {
  // SQLite copies the text before this returns, since callers pass strings that soon die.
  sqlite3_result_text64(context, text.data(), text.size(), SQLITE_TRANSIENT, SQLITE_UTF8);
}

// How far a clock is east of Greenwich. Views of strangers may ask with any number.
std::int64_t millisecondsIn(sqlite3_value* seconds) {
  return std::int64_t{sqlite3_value_int(seconds)} * 1000;
}

void momentOfCell(sqlite3_context* context, int count, sqlite3_value** values) {
  if (sqlite3_value_type(values[0]) != SQLITE_TEXT) return;
  const std::string_view text = textOf(values[0]);
  const auto isInGreenwich = [&] { return sqlite3_value_int(values[1]) != 0 && text.ends_with('Z'); };
  // The count is asked first, as values[1] is there only from two values on. Without a zone or an
  // accepted 'Z' the text is read as a bare clock, which values[2] does not shift.
  const bool isMoment = count > 1 && (!zoneIn(text).empty() || isInGreenwich());
  const std::int64_t east = isMoment && count > 2 ? millisecondsIn(values[2]) : 0;
  if (const auto moment = isMoment ? parseMoment(text) : parseClock(text))
    sqlite3_result_int64(context, *moment + east);
}

// SQLite reads dates with dashes alone, and takes a zone off them. What it reads right, and what is no date, stays as
// it is.
void clockInText(sqlite3_context* context, int, sqlite3_value** values) {
  const std::string_view text = sqlite3_value_type(values[0]) == SQLITE_TEXT ? textOf(values[0]) : "";
  constexpr std::size_t month = std::string_view("2024-07").size();
  // '2024-07-05T12:30:00Z' has a dash at place 7 and ends with 'Z', so it goes back untouched.
  const bool isClock = text.size() > month && text[month] == '-' && text.ends_with('Z');
  const auto date = isClock ? std::nullopt : dateInCondition(text);
  date ? answerText(context, formatMoment(date->clock)) : sqlite3_result_value(context, values[0]);
}

// For a column of moments: who writes back the clock that he has read leaves its zone to it.
void newMoment(sqlite3_context* context, int, sqlite3_value** values) {
  const auto isText = [&](int i) { return sqlite3_value_type(values[i]) == SQLITE_TEXT; };
  const std::string_view given = isText(1) ? textOf(values[1]) : "";
  // Only a new text without zone or 'Z' can give way to the old value; one that names its zone
  // replaces it.
  const bool isClock = !given.empty() && zoneIn(given).empty() && !given.ends_with('Z');
  const bool isSame = isClock && isText(0) && parseClock(textOf(values[0])) == parseClock(given);
  sqlite3_result_value(context, values[isSame ? 0 : 1]);
}

void momentInText(sqlite3_context* context, int count, sqlite3_value** values) {
  const std::string_view text = textOf(values[0]);
  if (text.find_first_not_of(' ') == std::string_view::npos) return;
  if (const auto date = dateInCondition(text)) {
    // Only a date that names its zone is shifted: 7200 seconds add 7200000 ms to its time in
    // Greenwich.
    const std::int64_t east = count > 1 && date->zone ? millisecondsIn(values[1]) : 0;
    return sqlite3_result_int64(context, date->inGreenwich() + east);
  }
  const std::string words =
      "'" + std::string(text) + "' is no date. Dates are written as 2024-07-05 or 2024-07-05 12:30:00.";
  sqlite3_result_error(context, words.c_str(), -1);
}

void dateOfMoment(sqlite3_context* context, int, sqlite3_value** values) {
  const std::int64_t moment = sqlite3_value_int64(values[0]);
  // NULL reads as 0 above, so only its type tells it from a real 0.
  if (sqlite3_value_type(values[0]) != SQLITE_NULL && fitsInCells(moment))
    answerText(context, formatMoment(moment));
}

void guidInText(sqlite3_context* context, int, sqlite3_value** values) {
  if (sqlite3_value_type(values[0]) == SQLITE_NULL) return;
  const std::string guid = toUtf8(guidIn(fromUtf8(textOf(values[0]))));
  // Where guidIn finds nothing, the text goes back as it came.
  answerText(context, guid.empty() ? textOf(values[0]) : guid);
}

}  // namespace

void registerDateFunctions(sqlite3* handle) {
  // Deterministic lets SQLite use them in indexes, innocuous in views and triggers of a schema it
  // does not trust. So an answer may depend on nothing but the values.
  constexpr int flags = SQLITE_UTF8 | SQLITE_DETERMINISTIC | SQLITE_INNOCUOUS;
  const auto add = [&](const char* name, void (*call)(sqlite3_context*, int, sqlite3_value**),
                       int count = 1) {
    sqlite3_create_function_v2(handle, name, count, flags, nullptr, call, nullptr, nullptr, nullptr);
  };
  // SQLite tells functions of one name apart by their number of values.
  for (const int count : {1, 2, 3}) add("qiro_moment", momentOfCell, count);
  add("qiro_clock", clockInText);
  add("qiro_new_moment", newMoment, 2);
  for (const int count : {1, 2}) add("qiro_moment_in", momentInText, count);
  add("qiro_date", dateOfMoment);
  add("qiro_guid", guidInText);
}

}  // namespace qiro::store
