// Dates and GUIDs in conditions. Cells have them as texts, and not all programs write them alike: a day without a
// time, seconds without fractions, a zone that is not UTC.
#pragma once

struct sqlite3;

namespace qiro::store {

//   qiro_moment(cell)     milliseconds, as parseClock counts them; nothing for what is no date
//   qiro_moment(cell, …)  the same of the moment, with the parts that kMoment has (typedcondition.h)
//   qiro_clock(text)      the date in a text, as SQLite's functions read it
//   qiro_moment_in(text)  the same of a text that somebody has written: fails where it is no date
//   qiro_date(moment)     the text that cells have
//   qiro_new_moment(old, given)  what a cell that knows its zone holds when it is given a value
//   qiro_guid(text)       the GUID as cells have it; any other text as it is
void registerDateFunctions(sqlite3* handle);

}  // namespace qiro::store
