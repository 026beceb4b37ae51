/*
 * Translates between the numbers in spatial_ref_sys and spatial reference objects. Objects once
 * read are kept in a map under a mutex, while the way back from an object to its number asks the
 * server each time and enters a row if none fits. The map must be emptied when such a row may have
 * been undone. Settings that differ from those of the registered reference travel beside the
 * number as a list of numbers, whose order is that of ReferenceSettings::all() in both directions.
 */
#include "platform/geodatabase/postgres/references.h"

#include <charconv>

#include "platform/geodatabase/store/referencesettings.h"

namespace qiro::store::postgres {

ComPtr<ISpatialReference> References::read(Connection& connection, std::int32_t id) {
  if (id <= 0) return nullptr;
  {
    // Not held during the question to the server, so that others need not wait for it. Two threads
    // may then read the same reference, and the later one's object stays in the map.
    const std::lock_guard lock(mutex_);
    if (const auto known = known_.find(id); known != known_.end()) return known->second;
  }
  const Answer found = connection.ask(
      "SELECT auth_name, auth_srid, srtext FROM " + connection.postgis() + "spatial_ref_sys WHERE srid = $1",
      {id});
  // An unknown number is not remembered: somebody may register it later.
  if (found.empty()) return nullptr;
  const auto reference =
      referenceOf({L"", found[0].text(0), static_cast<std::int32_t>(found[0].integer(1)), found[0].text(2)});
  const std::lock_guard lock(mutex_);
  return known_[id] = reference;
}

std::int32_t References::idOf(Connection& connection, ISpatialReference* reference) {
  connection.needPostgis();
  const ReferenceText text = describeReference(reference);
  if (text.definition.empty()) return 0;
  const std::string table = connection.postgis() + "spatial_ref_sys";
  // Most have the number that their organization has given them; the server has an index of numbers alone.
  Answer found = connection.ask(
      "SELECT srid FROM " + table + " WHERE srid = $1 AND auth_srid = $1 AND upper(auth_name) = upper($2)",
      {text.code, text.organization});
  // Now under another number, or by the very same definition. A code of 0 matches nothing by
  // organization, and the lowest number wins, so that repeated questions agree.
  if (found.empty())
    found = connection.ask("SELECT srid FROM " + table +
                               " WHERE ($1 > 0 AND upper(auth_name) = upper($2) AND auth_srid = $1) OR "
                               "srtext = $3 ORDER BY srid LIMIT 1",
                           {text.code, text.organization, text.definition});
  // Otherwise the INSERT takes the next number from 910000 on: if the highest is 32767 it is
  // 910000, if it is 910004 it is 910005. Rows from 998999 on are left out of that count.
  if (!found.empty()) return static_cast<std::int32_t>(found[0].integer(0));
  // Numbers that are kept free for users.
  const Answer entered = connection.ask(
      "INSERT INTO " + table +
          " (srid, auth_name, auth_srid, srtext) SELECT greatest(max(srid) + 1, 910000), $1, $2, $3 FROM " +
          table + " WHERE srid < 998999 RETURNING srid",
      {Parameter::orNull(text.code > 0 ? std::wstring_view(text.organization) : std::wstring_view()),
       text.code > 0 ? Parameter(text.code) : std::nullopt, text.definition});
  return static_cast<std::int32_t>(entered[0].integer(0));
}

void References::forget() {
  const std::lock_guard lock(mutex_);
  known_.clear();
}

Parameter References::settingsBeside(Connection& connection, ISpatialReference* reference) {
  ReferenceSettings settings = settingsOf(reference);
  // idOf may register the reference on the way. Null means that the number alone is enough.
  if (!reference || isSame(settings, settingsOf(read(connection, idOf(connection, reference)).get())))
    return std::nullopt;
  std::string array = "{";
  for (const double* value : settings.all())
    array += (array.size() > 1 ? "," : "") + *Parameter(Cell::of(*value)).value();
  return array + "}";
}

ComPtr<ISpatialReference> References::withSettings(std::string_view text,
                                                   const ComPtr<ISpatialReference>& reference) {
  if (text.empty()) return reference;
  ReferenceSettings settings;
  const char* at = text.data();
  const char* const end = at + text.size();
  // Expects bare numbers with one character between them and no brace in front. Where the text
  // ends early, the remaining settings keep their defaults.
  for (double* value : settings.all()) {
    at = std::from_chars(at, end, *value).ptr;
    if (at < end) ++at;
  }
  return store::withSettings(settings, reference);
}

}  // namespace qiro::store::postgres
