/*
 * Puts new data from one table into an older one that stays in place, so that what others tied to
 * it survives. The constructor pairs the columns of both and settles for each pair whether the old
 * type can stay, by asking the new rows themselves. `run()` then refuses, counts what will be
 * lost, deletes, alters, inserts and counts again, and all these steps build their SQL from the
 * same pairs, added columns and left-over columns. In the statements `old` and `made` are the
 * aliases of the two tables. The new table has to be filled before the constructor runs.
 */
#include "platform/geodatabase/postgres/exchangerows.h"

#include <algorithm>
#include <chrono>
#include <thread>

#include "platform/com/losses.h"
#include "platform/com/runningtracker.h"
#include "platform/geodatabase/postgres/rowaccess.h"

namespace qiro::store::postgres {
namespace {

// Stands for "no column" wherever a place in `columns` is expected, and must be tested before it
// is used as an index.
constexpr std::size_t none = static_cast<std::size_t>(-1);

std::size_t placeOf(const ServerSchema& schema, std::int32_t field) {
  // Numbers that rows have here alone are in no column.
  const auto at = static_cast<std::size_t>(field);
  // The sign is tested first: a negative number turned into `at` would be far outside `columns`.
  // Fields and columns share their places, so the result serves for `info.fields` as well.
  return field < 0 || schema.columns[at].name.empty() ? none : at;
}

bool isText(qiroFieldType type) { return type == qiroFieldTypeString || type == qiroFieldTypeXML; }

// Whether a column of numbers takes those of another one as they are. Callers see whole numbers of 64 bits as
// doubles.
bool isNumber(Form form) { return form <= Form::decimal; }
// Compares by the order in which the forms are declared, so that order is part of the rule.
// Callers have made sure that `old` is a number, as anything from float8 upwards is accepted here
// without another look. A float4 column takes nothing wider than int2 besides its own kind,
// because larger whole numbers may lose digits in it.
bool holdsNumbers(Form old, Form made) {
  if (!isNumber(made)) return false;
  if (old >= Form::float8) return true;
  if (old == Form::float4) return made <= Form::int2 || made == old;
  return made <= std::max(old, Form::int2);
}

// A value that is not among those of a column, in SQL. None of them fails for a value of any size.
std::string isBeyond(Form column, const std::string& value) {
  // The bounds themselves are still inside: for int2, 32767 fits, 32768 does not, and 1.5 fails by
  // its fraction. The parts are joined by OR without brackets, so whoever adds an AND has to
  // bracket the whole.
  const auto isOutside = [&](const char* least, const char* most) {
    return value + " NOT BETWEEN " + least + " AND " + most + " OR " + value + " <> trunc(" + value + ")";
  };
  switch (column) {
    case Form::int2:
      return isOutside("-32768", "32767");
    case Form::int4:
      return isOutside("-2147483648", "2147483647");
    case Form::int8:
      return isOutside("-9223372036854775808", "9223372036854775807");
    default:  // float4
      // CASE fixes the order of the tests: the cast to float4 raises an error for values that are
      // too large or too small, so these are sorted out before it. What remains has to survive the
      // way there and back: 0.5 does, while 0.1 comes back as about 0.1000000015 and counts as
      // beyond.
      return "CASE WHEN " + value + " = 0 THEN false WHEN abs(" + value +
             ") NOT BETWEEN 1e-37 AND 3e38 THEN true ELSE " + value + "::float4::float8 <> " + value +
             "::float8 END";
  }
}

// A column of single parts takes a list with one.
constexpr const char* shapeNames[] = {"",           "Point",           "LineString",  "Polygon",
                                      "MultiPoint", "MultiLineString", "MultiPolygon"};

}  // namespace

// Days alone may have got a time.
void keepDates(TableInfo& made, const TableInfo& old) {
  const auto hasTime = [](const FieldInfo& field) {
    return field.type == qiroFieldTypeDate && field.column != ColumnKind::day;
  };
  // Only a pair of the same name where both sides have a time takes over the old kind of column.
  // If either is a day alone, the new field keeps its own kind, so that a time it has is not cut
  // off.
  for (FieldInfo& field : made.fields) {
    const std::int32_t same = old.find(field.name);
    const FieldInfo* const its = same < 0 ? nullptr : &old.fields[static_cast<std::size_t>(same)];
    if (its && hasTime(*its) && hasTime(field)) field.column = its->column;
  }
}

// The order matters: `ties_` needs to know whether the keys were paired, and `holds()` needs the
// pairs, the declared types and the ties. Rows of the new table are read here already, so later
// changes to them would not be seen in `isChanged` and `takesNulls`.
RowExchange::RowExchange(Session& session, const ServerSchema& old, const ServerSchema& made)
    : session_(session), connection_(session.connection()), old_(old), made_(made) {
  pairFields();
  oldTypes_ = declaredTypes(old_.name);
  madeTypes_ = declaredTypes(made_.name);
  ties_.emplace(connection_, old_, made_,
                hasSameKey_ ? old_.columns[static_cast<std::size_t>(old_.info.oid)].number : 0);
  for (Pair& pair : pairs_) pair.isChanged = !holds(pair), pair.takesNulls = mustTakeNulls(pair);
}

// Sorts the columns into `pairs_`, `added_` (only in the new table) and `without_` (only in the
// old one). Ordinary fields meet by name, key and shape by their role, whatever they are called. A
// new key that finds no partner is in none of the lists, and its numbers are not carried over.
void RowExchange::pairFields() {
  std::set<std::size_t> taken;
  // `taken` keeps an old column from being in two pairs. A refused call changes nothing, so
  // callers can try and act on the answer.
  const auto pair = [&](std::size_t old, std::size_t made) {
    if (old == none || !taken.insert(old).second) return false;
    pairs_.push_back({old, made});
    return true;
  };
  const std::size_t oldKey = old_.key.isWhole() ? placeOf(old_, old_.info.oid) : none,
                    oldShape = placeOf(old_, old_.info.shape), key = placeOf(made_, made_.info.oid),
                    shape = placeOf(made_, made_.info.shape);
  const auto named = [&](std::size_t field) {
    return placeOf(old_, old_.info.find(made_.info.fields[field].name));
  };
  // Desktop programs fill a field "id" with nothing or 0.
  const auto isEmptyKey = [&](std::size_t field) {
    // A field with the name of the old key, next to another key in the new data, would take the
    // old key's place. If it holds only 0 and NULL it is skipped altogether; a single 7 makes it
    // data that is paired. NULL <> 0 is not true in SQL, so NULLs find no row. The query comes
    // last, behind the cheap tests.
    const std::string value = "made." + made_.columns[field].name;
    return key != none && oldKey != none && named(field) == oldKey && isNumber(made_.columns[field].form) &&
           hasNoRow(value + " <> 0");
  };
  for (std::size_t i = 0; i < made_.columns.size(); ++i) {
    if (i == key || i == shape || made_.columns[i].name.empty() || isEmptyKey(i)) continue;
    if (!pair(named(i), i)) added_.push_back(i);
  }
  // Comes after the ordinary fields: where one of them has taken the old key by its name, this
  // pairing fails and `hasSameKey_` stays false, so that rows are not matched by id.
  hasSameKey_ = key != none && pair(oldKey, key);
  // Numbers of ours are no values for a key of another kind, which finds its own.
  const auto findsItsOwn = [&](const ServerColumn& column) {
    return !isNumber(column.form) && column.hasDefault;
  };
  // Second chance for a new key: an old column of the same name. It is passed over if it is no
  // number and has a default, such as a uuid that the server makes for each row.
  if (key != none && !hasSameKey_ && named(key) != none && !findsItsOwn(old_.columns[named(key)]))
    pair(named(key), key);
  if (shape != none && !pair(oldShape, shape)) added_.push_back(shape);
  for (std::size_t i = 0; i < old_.columns.size(); ++i)
    if (!old_.columns[i].name.empty() && !taken.contains(i)) without_.push_back(i);
}

// Maps column numbers to types as SQL spells them, with length and digits, such as "character
// varying(50)", and with any collation that is not the default. The texts are compared, shown in
// messages and put into ALTER TABLE, so they must stay valid SQL.
std::map<int, std::string> RowExchange::declaredTypes(const TableName& table) const {
  std::map<int, std::string> types;
  for (
      const AnswerRow row : connection_.ask(
          "SELECT attnum, format_type(atttypid, atttypmod) || CASE WHEN attcollation NOT IN (0, "
          "'\"default\"'::regcollation) THEN ' COLLATE ' || attcollation::regcollation ELSE '' END FROM pg_attribute "
          "WHERE attrelid = $1 AND attnum > 0",
          {table.id}))
    types[static_cast<int>(row.integer(0))] = row.utf8(1);
  return types;
}

// True if something is tied to the old table, or if a pair has a type or name that the new table
// does not have. `losesKey()` overrules both.
bool RowExchange::isNeeded() const {
  const auto isOfOthers = [&](const Pair& pair) {
    return hasTypeOfItsOwn(pair) || old(pair).name != made(pair).name;  // key and shapes
  };
  if (losesKey()) return false;
  return !ties_->areNone() || std::ranges::any_of(pairs_, isOfOthers);
}

// Tells whether the old key, paired here with an ordinary field, could no longer be a key. That is
// so if its type changes or if the new values have a NULL or repeat: 1, 2, 2 gives a group with a
// count of 2. It matters only where the ties are those of the key alone.
bool RowExchange::losesKey() const {
  const auto pair = std::ranges::find(pairs_, static_cast<std::size_t>(old_.info.oid), &Pair::old);
  if (!ties_->areOfKeyAlone() || old_.info.oid < 0 || hasSameKey_ || pair == pairs_.end()) return false;
  const std::string& values = made(*pair).name;
  return pair->isChanged || !connection_
                                 .ask("SELECT FROM " + made_.name.quoted() + " GROUP BY " + values +
                                      " HAVING count(*) > 1 OR " + values + " IS NULL LIMIT 1")
                                 .empty();
}

// A type that stays, and that a new table of ours would not have.
bool RowExchange::hasTypeOfItsOwn(const Pair& pair) const {
  constexpr std::string_view ours[] = {"bool",      "int2",  "int4", "int8", "float4",  "float8",  "date",
                                       "timestamp", "bytea", "uuid", "text", "varchar", "geometry"};
  const ServerColumn& column = old(pair);
  if (oldTypes_.at(column.number) == madeTypes_.at(made(pair).number)) return false;
  // Takes the schema off: "public.geometry" becomes "geometry". Without a point, `npos + 1` wraps
  // to 0 and the whole name stays.
  std::string type = column.type.substr(column.type.find('.') + 1);
  std::erase(type, '"');  // around words of the language
  const bool isOurs = column.typeId == column.declaredId && std::ranges::find(ours, type) != std::end(ours);
  // A key that is not int8, shapes that are single lines or polygons or known only by their
  // declared name, and a collation of its own count as foreign even if the name of the type is in
  // the list.
  const bool isSmallKey = isKey(pair) && column.form != Form::int8;
  const std::string shapes = column.form == Form::shape ? oldShapes() : "";
  const bool isOfOtherShapes =
      !shapes.empty() && (old_.shapeForm.kind == 0 || shapes == "LineString" || shapes == "Polygon");
  const bool isSorted = oldTypes_.at(column.number).find(" COLLATE ") != std::string::npos;
  // A pair that changes takes the new type anyway, so nothing of the old one is left to keep.
  return !pair.isChanged && (!isOurs || isSorted || isSmallKey || isOfOtherShapes);
}

bool RowExchange::isKey(const Pair& pair) const {
  return hasSameKey_ && static_cast<std::int32_t>(pair.old) == old_.info.oid;
}

// Gives the name under which a new column's values are found in the old table: the old name for a
// pair, its own for an added one, and an empty text if the column is not carried over.
std::wstring RowExchange::fieldFor(std::size_t made) const {
  const auto pair = std::ranges::find(pairs_, made, &Pair::made);
  if (pair != pairs_.end()) return old_.info.fields[pair->old].name;
  const bool isAdded = std::ranges::find(added_, made) != added_.end();
  return isAdded ? made_.info.fields[made].name : L"";
}

// The old type stays where it reads as the same type of field, or as a wider number.
bool RowExchange::holds(const Pair& pair) const {
  // The special cases stand before the general ones and return at once, so their order is part of
  // the rule. A false answer sets `isChanged`, by which the column gets the new type and all old
  // rows go, or `refuseChanges()` stops the exchange.
  const ServerColumn &old = this->old(pair), &made = this->made(pair);
  const qiroFieldType type = old_.info.fields[pair.old].type, newType = made_.info.fields[pair.made].type;
  if (!old.isWritten || isKey(pair)) return true;
  if (old.form == Form::shape || made.form == Form::shape) return old.form == made.form && holdsShapes();
  // The day alone counts as midnight in this comparison, so a single value at 08:30 is enough to
  // change the column.
  if (old.form == Form::day && made.form == Form::moment)
    return hasNoRow("made." + made.name + "::date <> made." + made.name);
  // Callers see large whole numbers as doubles, and yes or no as 1 or 0: they may come back as such.
  if (old.form == Form::int8 && made.form == Form::float8)
    return hasNoRow("made." + made.name + " <> trunc(made." + made.name + ")");
  if (old.form == Form::boolean && made.form == Form::int2)
    return hasNoRow("made." + made.name + " NOT IN (0, 1)");
  // Doubles have every whole number only up to 2^53, which is 9007199254740992; the next one would
  // come back as its neighbour. If somebody needs the type, this test is skipped, and
  // `holdsNumbers()` then accepts the column with such rounding.
  if (old.form == Form::float8 && made.form == Form::int8 && !ties_->toTypeOf(old.number))
    return hasNoRow("made." + made.name + " NOT BETWEEN -9007199254740992 AND 9007199254740992");
  // Where somebody needs the type it is enough that the values have room.
  if (isNumber(old.form))
    return holdsNumbers(old.form, made.form) || (isNumber(made.form) && ties_->toTypeOf(old.number) &&
                                                 hasNoRow(isBeyond(old.form, "made." + made.name)));
  if (isText(type) && isText(newType)) return hasRoomForTexts(pair);
  return isStillTrue(type, newType) || isStillTrue(newType, type);
}

// What others have limited stays so, and refuses longer ones.
bool RowExchange::hasRoomForTexts(const Pair& pair) const {
  // A length of 0 or less means no limit. With 50 in the old column and 80 in the new one, the new
  // texts are measured: one of 60 characters changes the column. Where others have ties to the
  // table, the limit stays without measuring.
  const std::int32_t length = old_.info.fields[pair.old].length,
                     newLength = made_.info.fields[pair.made].length;
  return length <= 0 || (newLength > 0 && newLength <= length) || !ties_->areOursAlone() ||
         hasNoRow("length(made." + made(pair).name + "::text) > " + std::to_string(length));
}

// Goes from cheap tests to the query over all rows. A column without a declared form, or a
// geography, takes the shapes as long as the first test lets them through.
bool RowExchange::holdsShapes() const {
  const ShapeForm &old = old_.shapeForm, &made = made_.shapeForm;
  if (old.reference > 0 && made.reference > 0 && old.reference != made.reference && old_.isDeclared)
    return false;
  if (!old_.isDeclared || old_.isGeography) return true;
  if (old.hasDimensions && made.hasDimensions && ((made.z && !old.z) || (made.m && !old.m))) return false;
  // With no ties but ours, the column rather changes its type than gets heights or measures of 0.
  // With others it stays, and `toldOfRaised()` counts the shapes that were filled up.
  if (mustRaiseShapes() && made.hasDimensions && ties_->areOursAlone()) return false;
  const std::string kind = oldShapes();
  if (kind.empty() || kind == shapeNames[made.kind]) return true;
  // Tests the shapes as `shapeFor()` would deliver them. For an old Polygon column a MultiPolygon
  // with one part arrives as ST_Polygon and fits; one with two parts stays ST_MultiPolygon, and
  // the column changes.
  return hasNoRow(made_.postgis + "ST_GeometryType(" + shapeFor() + ") <> 'ST_" + kind + "'");
}

// A column that is declared for heights or measures takes no shape without, and 0 is none of its own.
bool RowExchange::mustRaiseShapes() const {
  const ShapeForm &old = old_.shapeForm, &made = made_.shapeForm;
  return old.hasDimensions && ((old.z && !made.z) || (old.m && !made.m));
}

// Those that may be curves are told by the declared type alone: "geometry(MultiSurfaceZ,25832)".
std::string RowExchange::oldShapes() const {
  // An empty result means that the column takes shapes of different kinds, or says nothing about
  // them; callers then leave the kind as it is.
  if (old_.shapeForm.kind > 0) return shapeNames[old_.shapeForm.kind];
  const std::string& type = oldTypes_.at(old_.columns[static_cast<std::size_t>(old_.info.shape)].number);
  const std::size_t begin = type.find('(');
  if (begin == std::string::npos) return "";
  // In the example above the bracket is at 8 and the comma at 22, which gives the 13 characters of
  // "MultiSurfaceZ"; the loop then takes the Z off. Without a reference the closing bracket ends
  // the name.
  std::string kind = type.substr(begin + 1, type.find_first_of(",)", begin) - begin - 1);
  while (kind.ends_with('Z') || kind.ends_with('M')) kind.pop_back();
  return kind == "Geometry" ? "" : kind;
}

// The condition may name the new table as `made`. Rows for which it is NULL do not count, so empty
// values never speak against a column, and an empty table passes every test. LIMIT 1 ends the
// search at the first hit.
bool RowExchange::hasNoRow(const std::string& condition) const {
  return connection_.ask("SELECT FROM " + made_.name.quoted() + " AS made WHERE " + condition + " LIMIT 1")
      .empty();
}

// Wraps the column in one call after another, from the inside out. For a column with heights in
// system 25832 and shapes that have neither, it gives ST_SetSRID(ST_Force3DZ(made.shape), 25832).
std::string RowExchange::shapeFor() const {
  const std::string& postgis = made_.postgis;
  const ShapeForm &old = old_.shapeForm, &made = made_.shapeForm;
  std::string shape = "made." + made_.columns[static_cast<std::size_t>(made_.info.shape)].name;
  const auto with = [&](const std::string& function, const std::string& more = "") {
    shape = postgis + function + "(" + shape + more + ")";
  };
  if (mustRaiseShapes()) with(old.z && old.m ? "ST_Force4D" : old.z ? "ST_Force3DZ" : "ST_Force3DM");
  // This only labels the shapes and moves no coordinates, so it is done just where the new data
  // names no system.
  if (old.reference > 0 && made.reference == 0) with("ST_SetSRID", ", " + std::to_string(old.reference));
  const std::string kind = oldShapes();
  if (kind.empty() || kind == shapeNames[made.kind]) return shape;
  // The text so far is kept because the CASE below uses it several times. Empty shapes come first,
  // since they have no first part to take out; shapes with several parts are passed on whole.
  const std::string whole = shape;
  if (kind == "GeometryCollection")
    with("ST_ForceCollection");
  else if (kind.starts_with("Multi"))
    with("ST_Multi");
  else
    shape = "CASE WHEN " + postgis + "ST_IsEmpty(" + whole + ") THEN " + emptyShape(kind, whole) + " WHEN " +
            postgis + "ST_NumGeometries(" + whole + ") OPERATOR(pg_catalog.=) 1 THEN " + postgis +
            "ST_GeometryN(" + whole + ", 1) ELSE " + whole + " END";
  // Has to be the outermost call: it makes curved kinds out of what the step before gave, for
  // example a MultiSurface from the MultiPolygon of ST_Multi.
  if (kind.find("Curve") != std::string::npos || kind == "MultiSurface") with("ST_ForceCurve");
  return shape;
}

// "POLYGON Z EMPTY", in the system of the shape that it stands for.
std::string RowExchange::emptyShape(const std::string& kind, const std::string& shape) const {
  const ShapeForm& old = old_.shapeForm;
  // The dimensions are those of the old column, since that is what the empty shape has to fit:
  // heights and measures together give "ZM".
  const std::string dimensions = !old.hasDimensions ? "" : std::string(old.z ? "Z" : "") + (old.m ? "M" : "");
  return made_.postgis + "ST_GeomFromText('" + kind + " " + dimensions + " EMPTY', " + made_.postgis +
         "ST_SRID(" + shape + "))";
}

// Assignments refuse what is too long for a column, and casts would cut it off: they name types without a
// length.
std::string RowExchange::valueFor(const Pair& pair) const {
  const ServerColumn &old = this->old(pair), &made = this->made(pair);
  std::string value = "made." + made.name;
  if (old.form == Form::shape) return old_.isGeography ? shapeFor() + "::" + old.type : shapeFor();
  // The cast with the declared digits rounds as the column itself does. With numeric(10,2) a new
  // 1.234 becomes 1.23 and equals the stored value in `isSame()`; without it the row would be
  // replaced each time.
  if (old.form == Form::decimal && old.sent.name.empty() && old.typeId == old.declaredId)
    return value + "::" + oldTypes_.at(old.number);
  if (old.typeId == made.typeId) return value;
  // The server casts between boolean and int4 but not between boolean and int2, so both directions
  // go by way of int4.
  if (old.form == Form::boolean || made.form == Form::boolean) value += "::pg_catalog.int4";
  return old.fromSent(value + (old.sent.name.empty() ? "" : "::" + old.sent.name)) +
         (old.sent.name.empty() ? "::" + old.type : "");
}

// What the new data lacks goes, unless somebody may need the column. The index of a copy keeps none that would refuse all
// new rows.
bool RowExchange::mayDrop(std::size_t field) const {
  // The statement that drops columns, the messages and `needsRoom()` all ask here, so that a
  // column is reported as gone exactly where it goes.
  const ServerColumn& column = old_.columns[field];
  return !ties_->hasTriggers() && !column.hasDefault &&
         !ties_->toColumn(column.number, old_.info.fields[field].nullable);
}

// Earlier data had a value everywhere, and nobody else needs that.
bool RowExchange::mustTakeNulls(const Pair& pair) const {
  // The query is the last condition and runs only if the old column refuses NULLs, the new one
  // allows them and the ties are ours alone. The column is loosened only when there really is a
  // NULL.
  return !old_.info.fields[pair.old].nullable && made_.info.fields[pair.made].nullable &&
         ties_->areOursAlone() && !hasNoRow("made." + made(pair).name + " IS NULL");
}

// Has to run before the first row is removed. It stops at the first pair whose type would change
// although something is tied to it.
void RowExchange::refuseChanges() const {
  for (const Pair& pair : pairs_) {
    if (!pair.isChanged) continue;
    const std::wstring* const tie = ties_->toTypeOf(old(pair).number);
    if (!tie) continue;
    throw Failure{E_INVALIDARG, L"'" + old_.info.name + L"' cannot be overwritten: its field '" +
                                    old_.info.fields[pair.old].name + L"' is " +
                                    fromUtf8(oldTypes_.at(old(pair).number)) + L", the new one " +
                                    fromUtf8(madeTypes_.at(made(pair).number)) + L", and " + *tie +
                                    L" needs it as it is."};
  }
}

// The columns that people fill and the new data lacks, with their defaults. What the server fills by itself comes
// again: defaults that are worked out, and what a trigger before the row names.
std::vector<RowExchange::Lacking> RowExchange::lacking() const {
  // Defaults count only if they are constants such as 'open'::text, 0 or true; now() or
  // nextval(...) do not match the pattern. No default counts as NULL. `tgtype & 7 = 7` picks
  // triggers for each row, before, on insert, and a column whose name appears in their definition
  // or source is left out.
  constexpr const char* find = R"(
SELECT attname, coalesce(value, 'NULL'), format_type(atttypid, atttypmod) FROM pg_attribute
  LEFT JOIN pg_attrdef ON adrelid = attrelid AND adnum = attnum
  CROSS JOIN LATERAL (SELECT pg_get_expr(adbin, adrelid)) AS own (value)
  WHERE attrelid = $1 AND attnum > 0 AND attnum <> ALL ($2::int[]) AND NOT attisdropped AND attgenerated = ''
    AND attidentity = '' AND coalesce(value ~ '^(''.*''|-?[0-9.]+|true|false|NULL)(::[^()]+)?$', true)
    AND NOT EXISTS (SELECT FROM pg_trigger t JOIN pg_proc f ON f.oid = tgfoid WHERE tgrelid = attrelid
      AND NOT tgisinternal AND tgenabled <> 'D' AND tgtype & 7 = 7
      AND strpos(pg_get_triggerdef(t.oid) || prosrc, attname) > 0) ORDER BY attnum)";
  std::vector<std::string> others;  // that get values, or go
  for (const Pair& pair : pairs_) others.push_back(std::to_string(old(pair).number));
  for (const std::size_t field : without_)
    if (mayDrop(field)) others.push_back(std::to_string(old_.columns[field].number));
  std::vector<Lacking> found;
  // The default is cast to the column's type before both become text, so that 0 in a numeric(5,2)
  // compares as 0.00. IS DISTINCT FROM also counts a NULL where the default is something else.
  for (const AnswerRow row : connection_.ask(find, {old_.name.id, arrayText(others)}))
    found.push_back({row.text(0), "old." + identifier(row.bytes(0)) + "::text IS DISTINCT FROM (" +
                                      row.utf8(1) + ")::" + row.utf8(2) + "::text"});
  return found;
}

// Before the rows go: it stays in those that are the same in both.
std::wstring RowExchange::toldOfLost() const {
  std::wstring names;
  std::string isFilled;
  for (const Lacking& each : lacking()) {
    names += (names.empty() ? L"'" : L", '") + each.name + L"'";
    isFilled += (isFilled.empty() ? "" : " OR ") + each.isFilled;
  }
  if (names.empty()) return {};
  // `differingRows()` already ends in a WHERE if rows are kept, hence the choice between AND and
  // WHERE. The brackets keep the ORs together.
  const Answer lost = connection_.ask("SELECT count(*)" + differingRows() +
                                      (keepsRows() ? " AND (" : " WHERE (") + isFilled + ")");
  if (lost[0].integer(0) == 0) return {};
  return L"the new data lacks " + names +
         L", which others need: it stays in rows that are the same, and is lost in " + lost[0].text(0) +
         L" others";
}

// Nobody needs these fields, and they go; but somebody has filled them.
std::wstring RowExchange::toldOfDropped() const {
  // Asks one EXISTS per column in a single statement; the place in `dropped` is the place in the
  // answer, so both must be filled in step.
  std::vector<std::size_t> dropped;
  std::string areFilled;
  for (const std::size_t field : without_) {
    if (!mayDrop(field) || !old_.columns[field].isWritten) continue;
    dropped.push_back(field);
    areFilled +=
        (areFilled.empty() ? "SELECT " : ", ") + ("EXISTS (SELECT FROM " + old_.name.quoted() + " WHERE " +
                                                  old_.columns[field].name + " IS NOT NULL)");
  }
  if (dropped.empty()) return {};
  const Answer filled = connection_.ask(areFilled);
  std::wstring names;
  int count = 0;
  for (std::size_t i = 0; i < dropped.size(); ++i)
    if (filled[0].truth(static_cast<int>(i)))
      names += (count++ ? L", '" : L"'") + old_.info.fields[dropped[i]].name + L"'";
  if (count == 0) return {};
  return L"the new data lacks " + names +
         (count == 1 ? L": the field is gone, with what was in it"
                     : L": the fields are gone, with what was in them");
}

// A column that stays may have fewer digits behind the point than the new data.
std::wstring RowExchange::toldOfRounded() const {
  std::vector<std::size_t> fields;
  std::string counts;
  for (const Pair& pair : pairs_) {
    const auto& decimals = old(pair).decimals;
    if (!decimals || pair.isChanged || !old(pair).isWritten || !isNumber(made(pair).form)) continue;
    // Two-argument round() exists for numeric only, hence the cast. With 2 decimals, 1.234 differs
    // from 1.23 and is counted, 1.5 is not.
    const std::string value = "made." + made(pair).name + "::numeric";
    fields.push_back(pair.old);
    counts += (counts.empty() ? "SELECT " : ", ") + ("count(*) FILTER (WHERE " + value + " <> round(" +
                                                     value + ", " + std::to_string(*decimals) + "))");
  }
  if (fields.empty()) return {};
  const Answer found = connection_.ask(counts + " FROM " + made_.name.quoted() + " AS made");
  std::wstring told;
  for (std::size_t i = 0; i < fields.size(); ++i) {
    const std::int64_t count = found[0].integer(static_cast<int>(i));
    if (count == 0) continue;
    told += (told.empty() ? L"" : L", ") + std::to_wstring(count) +
            (count == 1 ? L" value of '" : L" values of '") + old_.info.fields[fields[i]].name +
            (count == 1 ? L"' was rounded" : L"' were rounded");
  }
  return told;
}

std::wstring RowExchange::toldOfRaised() const {
  const auto shape =
      std::ranges::find(pairs_, Form::shape, [&](const Pair& pair) { return this->old(pair).form; });
  if (shape == pairs_.end() || shape->isChanged || !mustRaiseShapes()) return {};
  // ST_Zmflag gives 0 for flat shapes, 1 with measures, 2 with heights and 3 with both. So less
  // than 2 means without heights, and an even number means without measures.
  const std::string flags = made_.postgis + "ST_Zmflag(made." + made(*shape).name + ")";
  const Answer found =
      connection_.ask("SELECT count(*) FILTER (WHERE " + flags + " < 2), count(*) FILTER (WHERE " + flags +
                      " % 2 = 0) FROM " + made_.name.quoted() + " AS made");
  std::wstring told;
  const auto tell = [&](bool isWanted, int column, const wchar_t* what) {
    const std::int64_t count = found[0].integer(column);
    if (!isWanted || count == 0) return;
    told += (told.empty() ? L"" : L", ") + std::to_wstring(count) +
            (count == 1 ? L" value of '" : L" values of '") + old_.info.fields[shape->old].name +
            (count == 1 ? L"' was without " : L"' were without ") + what + L" values, and given 0";
  };
  tell(old_.shapeForm.z, 0, L"Z");
  tell(old_.shapeForm.m, 1, L"M");
  return told;
}

void RowExchange::run() {
  refuseChanges();
  // The losses are worked out while the old rows and columns are still there, but told at the end,
  // once the exchange has succeeded.
  const std::wstring told[] = {toldOfLost(), toldOfDropped(), toldOfRounded(), toldOfRaised()};
  removeRows();
  // Columns that the new rows need must be there before them. Otherwise the change waits until the
  // rows are in, which keeps the time of the exclusive lock short.
  const bool areChangedFirst = needsRoom();
  if (areChangedFirst) changeFields();
  addRows();
  requireAllRows();
  if (!areChangedFirst) changeFields();
  raiseSequence();
  const Losses list(old_.info.name);
  for (const std::wstring& lost : told)
    if (!lost.empty()) Losses::tell(lost);
}

bool RowExchange::isChanged() const { return std::ranges::any_of(pairs_, &Pair::isChanged); }
// Rows can stay only if ids mean the same on both sides and no type changes. `changeFields()`
// relies on this when it converts with USING NULL.
bool RowExchange::keepsRows() const { return hasSameKey_ && !isChanged() && !ties_->goesAsAWhole(); }
bool RowExchange::changesFields() const {
  return !added_.empty() || isChanged() || std::ranges::any_of(pairs_, &Pair::takesNulls) ||
         std::ranges::any_of(without_, [&](std::size_t field) { return mayDrop(field); });
}
// Unlike `changesFields()`, a column that is dropped counts here only if it is NOT NULL: it would
// refuse every new row, as none has a value for it.
bool RowExchange::needsRoom() const {
  const auto refusesRows = [&](std::size_t field) {
    return mayDrop(field) && !old_.info.fields[field].nullable;
  };
  return !added_.empty() || isChanged() || std::ranges::any_of(pairs_, &Pair::takesNulls) ||
         std::ranges::any_of(without_, refusesRows);
}

// Whether a row of the old table, `old` in a statement, is the one of the new data, `made`, that has its id.
std::string RowExchange::isSame() const {
  // record_image_eq compares the stored bytes, so it treats two NULLs as equal and works for types
  // without an equality operator. It needs the same types on both sides, hence the casts.
  // Left-over columns are not compared.
  std::string old, made, rest;
  for (const Pair& pair : pairs_) {
    const ServerColumn& column = this->old(pair);
    if (!column.isWritten) continue;
    old += (old.empty() ? "old." : ", old.") + column.name + "::" + column.type;
    made += (made.empty() ? "" : ", ") + valueFor(pair) + "::" + column.type;
  }
  // A row that stays gets NULL in an added column, so it is the same only if the new data has NULL
  // there too. Otherwise it is deleted and inserted again.
  for (const std::size_t field : added_) rest += " AND made." + made_.columns[field].name + " IS NULL";
  return hasSameId() + " AND pg_catalog.record_image_eq(ROW(" + old + "), ROW(" + made + "))" + rest;
}

// Looks at the first key column alone, so callers ask `keepsRows()` first.
std::string RowExchange::hasSameId() const {
  return "old." + old_.key.columns[0] + " OPERATOR(pg_catalog.=) made." + made_.key.columns[0];
}

// Begins with FROM, so that the same text serves DELETE and SELECT count(*). Without `keepsRows()`
// it means all rows.
std::string RowExchange::differingRows() const {
  const std::string all = " FROM " + old_.name.quoted() + " AS old";
  if (!keepsRows()) return all;
  return all + " WHERE NOT EXISTS (SELECT FROM " + made_.name.quoted() + " AS made WHERE " + isSame() + ")";
}

void RowExchange::removeRows() {
  const std::string rows = differingRows();
  session_.together([&] { connection_.run("DELETE" + rows); }, Session::Names::users);
  if (!ties_->hasTriggers()) return;
  // The same condition after the delete should find nothing; rows that are still there were held
  // back by a trigger.
  const Answer left = connection_.ask("SELECT count(*)" + rows);
  if (left[0].integer(0) > 0) refuseKept(left[0].text(0) + L" of its rows stay", 'd');
}

void RowExchange::addRows() {
  std::string columns, values;
  const auto add = [&](const std::string& column, const std::string& value) {
    columns += (columns.empty() ? "" : ", ") + column;
    values += (values.empty() ? "" : ", ") + value;
  };
  for (const Pair& pair : pairs_) {
    if (!old(pair).isWritten) continue;
    // A changed column already has the new type by now and takes the value as it is; the others
    // get it converted to the old type.
    add(old(pair).name, pair.isChanged ? "made." + made(pair).name : valueFor(pair));
  }
  for (const std::size_t field : added_) add(made_.columns[field].name, "made." + made_.columns[field].name);
  std::string rows = " FROM " + made_.name.quoted() + " AS made";
  // After `removeRows()` an id that is still there belongs to a row that is the same. With old ids
  // 1, 2, 3 and new ids 1, 2, 4, where 2 differs, rows 2 and 3 were deleted, and 2 and 4 are
  // inserted.
  if (keepsRows())
    rows += " WHERE NOT EXISTS (SELECT FROM " + old_.name.quoted() + " AS old WHERE " + hasSameId() + ")";
  if (made_.key.isWhole()) rows += " ORDER BY made." + made_.key.columns[0];
  const auto insert = [&] {
    // OVERRIDING SYSTEM VALUE lets the ids into identity columns that otherwise make their own.
    // SET CONSTRAINTS brings deferred checks forward, so that their failures arrive here and not
    // at the commit.
    connection_.run("INSERT INTO " + old_.name.quoted() + " (" + columns +
                    ") OVERRIDING SYSTEM VALUE SELECT " + values + rows + "; SET CONSTRAINTS ALL IMMEDIATE");
  };
  try {
    session_.together(insert, Session::Names::users);
  } catch (const Failure& failure) {
    // The insert is tried a second time only if there was a unique index of ours to drop; any
    // other failure, and one in the second try, goes to the caller.
    if (failure.code != E_INVALIDARG || !dropOwnRules()) throw;
    session_.together(insert, Session::Names::users);
  }
}

// That values are unique was true of data which was copied here before. Whether there was such a rule.
bool RowExchange::dropOwnRules() {
  const Answer rules = connection_.ask(
      "SELECT string_agg(indexrelid::regclass::text, ', ') FROM pg_index WHERE indrelid = $1 AND indisunique AND NOT "
      "indisprimary AND strpos(indexrelid::regclass::text, '~') > 1",
      {old_.name.id});
  // string_agg over no rows gives NULL: there is nothing to drop, and a second try would fail in
  // the same way.
  if (rules[0].isNull(0)) return false;
  lockInTries(session_, old_.name, "ACCESS EXCLUSIVE");
  connection_.run("DROP INDEX " + rules[0].utf8(0));
  const Losses list(old_.info.name);
  Losses::tell(L"the new data has values twice, and what kept them unique is gone: " + rules[0].text(0));
  return true;
}

// Triggers and rules may keep rows out in silence.
void RowExchange::requireAllRows() const {
  // Both counts come from one statement and so from the same state. More rows than wanted, as a
  // trigger may add them, are refused like missing ones.
  const Answer counts = connection_.ask("SELECT (SELECT count(*) FROM " + made_.name.quoted() +
                                        "), (SELECT count(*) FROM " + old_.name.quoted() + ")");
  const std::int64_t wanted = counts[0].integer(0), there = counts[0].integer(1);
  if (there != wanted)
    refuseKept(L"it would have " + std::to_wstring(there) + L" rows and not the " + std::to_wstring(wanted) +
                   L" new ones",
               'i');
}

void RowExchange::refuseKept(const std::wstring& what, char event) const {
  // The event is written differently in the two catalogs: for triggers delete is the bit 8 and
  // insert the bit 4, for rules they are the types '4' and '3'. Disabled ones are left out, as
  // they had no part in it.
  const Answer found = connection_.ask(
      "SELECT string_agg(quote_literal(name), ', ' ORDER BY name) FROM (SELECT tgname AS name FROM pg_trigger WHERE "
      "tgrelid = $1 AND NOT tgisinternal AND tgenabled <> 'D' AND tgtype & $2::int <> 0 UNION ALL SELECT rulename "
      "FROM pg_rewrite WHERE ev_class = $1 AND ev_enabled <> 'D' AND ev_type = $3) own",
      {old_.name.id, event == 'd' ? 8 : 4, event == 'd' ? "4" : "3"});
  throw Failure{E_ACCESSDENIED, L"'" + old_.info.name + L"' cannot be overwritten: " + what +
                                    L", which its triggers or rules decide: " + found[0].text(0) + L"."};
}

// Others work on until they let go of the table for a moment; nobody waits behind us meanwhile.
void lockInTries(Session& session, const TableName& table, const std::string& mode) {
  // Each try waits 100 ms at most and is followed by a rest of 200 ms, so there are about 100
  // tries in 30 seconds. A request that waited longer would hold up everyone who comes after it.
  // Needs an open transaction, as LOCK TABLE and SET LOCAL last only as long as that.
  constexpr std::chrono::milliseconds patience(30'000), rest(200);
  Connection& connection = session.connection();
  const std::string before = connection.ask("SHOW lock_timeout")[0].utf8(0);
  const auto end = std::chrono::steady_clock::now() + patience;
  while (true) {
    try {
      return session.together([&] {
        connection.run("SET LOCAL lock_timeout = 100; LOCK TABLE " + table.quoted() + " IN " + mode +
                       " MODE; SET LOCAL lock_timeout = " + literal(before));
      });
    } catch (const Failure& failure) {
      // Only a lock that was not granted in time leads to another try. The clock is looked at
      // after a failure, so there is at least one try.
      if (failure.code != HRESULT_FROM_WIN32(33) || std::chrono::steady_clock::now() > end) throw;
    }
    if (RunningTracker::mustStop()) throw E_ABORT;
    std::this_thread::sleep_for(rest);
  }
}

void awaitReaders(Session& session, const TableName& table) {
  // Thrown on purpose once the lock was granted, so that `together` ends as a failure and the lock
  // is given up again. Returning normally means that for a moment nobody else held the table;
  // other failures pass through.
  struct GivenBack {};
  try {
    session.together([&] {
      lockInTries(session, table, "ACCESS EXCLUSIVE");
      throw GivenBack{};
    });
  } catch (const GivenBack&) {
  }
}

// Rows that are left have no value in a new field, and there are none where a type changes. Where fields
// only go, that comes behind the rows: others read on until then.
void RowExchange::changeFields() {
  // Gathers everything into one ALTER TABLE, so that the table is locked and rewritten at most
  // once.
  std::string changes;
  const auto add = [&](const std::string& change) { changes += (changes.empty() ? " " : ", ") + change; };
  for (const std::size_t field : without_)
    if (mayDrop(field)) add("DROP COLUMN " + old_.columns[field].name);
  // USING NULL loses nothing, because a changed pair makes `keepsRows()` false and all rows are
  // gone by then.
  for (const Pair& pair : pairs_)
    if (pair.isChanged)
      add("ALTER COLUMN " + old(pair).name + " TYPE " + madeTypes_.at(made(pair).number) + " USING NULL");
  for (const Pair& pair : pairs_)
    if (pair.takesNulls) add("ALTER COLUMN " + old(pair).name + " DROP NOT NULL");
  // NOT NULL works without a default for the same reason: a new column without NULLs makes every
  // row differ in `isSame()`, so none is left that would lack a value.
  for (const std::size_t field : added_)
    add("ADD COLUMN " + made_.columns[field].name + " " + madeTypes_.at(made_.columns[field].number) +
        (made_.info.fields[field].nullable ? "" : " NOT NULL"));
  if (changes.empty()) return;
  // The server refuses ALTER TABLE while checks for the table are still pending from the delete or
  // insert, so they are carried out first.
  session_.together([&] { connection_.run("SET CONSTRAINTS ALL IMMEDIATE"); }, Session::Names::users);
  lockInTries(session_, old_.name, "ACCESS EXCLUSIVE");
  connection_.run("ALTER TABLE " + old_.name.quoted() + changes);
  // Without a shape `placeOf` gives `none`, which is never among the added columns, so no index is
  // made.
  if (const std::size_t shape = placeOf(made_, made_.info.shape); std::ranges::count(added_, shape) > 0)
    connection_.run("CREATE INDEX ON " + old_.name.quoted() + " USING gist (" + made_.columns[shape].name +
                    ")");
}

void RowExchange::raiseSequence() const {
  for (const Pair& pair : pairs_) {
    const ServerColumn& column = old(pair);
    if (column.sequence.empty()) continue;
    // Takes the highest number of the whole table, kept rows included, so it has to run after the
    // insert. In an empty table max() is NULL and the sequence stays where it is.
    const Answer last = connection_.ask("SELECT max(" + column.name + ") FROM " + old_.name.quoted());
    if (!last[0].isNull(0)) connection_.run(goOnBehind(column.sequence, last[0].integer(0)));
  }
}

}  // namespace qiro::store::postgres
