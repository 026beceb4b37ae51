/*
 * Writes the parts of a condition as PostgreSQL text: fields, calls, casts and operators each come
 * out as a string, and what one method returns serves as an operand or argument of the next. Since
 * only text passes between them, what a later step must know about a value is marked at its
 * beginning: a citext field starts with its type, a value blind to letter case with the noCase
 * prefix, and operation() looks for both. Fields are resolved by find(), first in the tables of
 * the queries around and then in the searched table. What cannot be written throws a Failure. The
 * store and the searched schema are held by reference and must outlive the dialect.
 */
#include "platform/geodatabase/postgres/serverdialect.h"

#include <algorithm>

#include "platform/geodatabase/postgres/servertable.h"

namespace qiro::store::postgres {
namespace {

[[noreturn]] void refuse(std::wstring_view what) {
  throw Failure{E_INVALIDARG, std::wstring(what) + L" has no meaning on a server."};
}

// find() comes here when the schema knows a field but its column has no name on the server, so
// that there is nothing to write.
[[noreturn]] void refuseNumbers(const ServerSchema& schema) {
  throw Failure{E_INVALIDARG, L"The rows of '" + schema.info.name +
                                  L"' have no object ids on the server: a condition needs another field."};
}

// How the server writes the functions of conditions that it calls otherwise: %1 … are the arguments.
struct Function {
  // Not unique: "round" stands in the table twice. call() picks an entry by its name and its
  // number of arguments together.
  std::string_view name;
  std::size_t arguments;
  // Each % must have a digit from 1 up to the number of arguments behind it, because call() uses
  // that character as an index. A form can therefore hold no plain % sign.
  std::string_view form;
};
// Where the server would fail, a form tests its argument first: sqrt of -1 becomes NULL, exp of
// 800 becomes Infinity. Forms with "(SELECT (%1) … AS v) given" write the argument once and use it
// by name, which keeps nested calls short. An argument can also serve only to choose the form,
// like the second one of "moment of". For substr('abcde', 4, -2) the start is 4 + least(-2, 0) = 2
// and the length abs(-2) = 2, which gives 'bc'.
constexpr Function functions[] = {
    {"round", 1, "round((%1)::numeric)::float8"},
    {"round", 2, "round((%1)::numeric, (%2)::integer)::float8"},
    // Outside of their range they have no value, or an endless one.
    {"sqrt", 1, "CASE WHEN (%1) >= 0 THEN sqrt((%1)::float8) END"},
    {"ln", 1, "CASE WHEN (%1) > 0 THEN ln((%1)::float8) END"},
    {"log", 1, "CASE WHEN (%1) > 0 THEN log((%1)::float8) END"},
    {"asin", 1, "CASE WHEN abs(%1) <= 1 THEN asin((%1)::float8) END"},
    {"acos", 1, "CASE WHEN abs(%1) <= 1 THEN acos((%1)::float8) END"},
    {"exp", 1,
     "CASE WHEN (%1) > 709 THEN 'Infinity'::float8 WHEN (%1) < -744 THEN 0 ELSE exp((%1)::float8) END"},
    {"power", 2,
     "CASE WHEN (%1) < 0 AND (%2) <> floor(%2) THEN NULL WHEN (%1) = 0 AND (%2) < 0 THEN 'Infinity'::float8 "
     "WHEN "
     "(%1) <> 0 AND (%2)::float8 * ln(abs((%1)::float8)) > 709 THEN 'Infinity'::float8 WHEN (%1) <> 0 AND "
     "(%2)::float8 * ln(abs((%1)::float8)) < -744 THEN 0 ELSE power((%1)::float8, (%2)::float8) END"},
    {"mod", 2, "mod((%1)::numeric, nullif((%2)::numeric, 0))::float8"},
    {"upper", 1, "upper((%1)::text)"},
    {"lower", 1, "lower((%1)::text)"},
    {"length", 1, "length((%1)::text)"},
    // Places below 0 are counted from the end, and lengths below 0 lie before the place.
    {"substr", 2,
     "CASE WHEN (%2) < 0 THEN right((%1)::text, -(%2)::integer) ELSE substr((%1)::text, (%2)::integer) END"},
    {"substr", 3,
     "substr((%1)::text, (CASE WHEN (%2) < 0 THEN length((%1)::text) + (%2) + 1 ELSE (%2) END + least((%3), "
     "0))::integer, abs(%3)::integer)"},
    {"replace", 3, "replace((%1)::text, (%2)::text, (%3)::text)"},
    {"trim", 1, "btrim((%1)::text)"},
    {"trim", 2, "btrim((%1)::text, (%2)::text)"},
    {"ltrim", 1, "ltrim((%1)::text)"},
    {"ltrim", 2, "ltrim((%1)::text, (%2)::text)"},
    {"rtrim", 1, "rtrim((%1)::text)"},
    {"rtrim", 2, "rtrim((%1)::text, (%2)::text)"},
    {"instr", 2, "strpos((%1)::text, (%2)::text)"},
    {"hex", 1, "coalesce(upper(encode(convert_to((%1)::text, 'UTF8'), 'hex')), '')"},
    {"char", 1, "CASE WHEN (%1) BETWEEN 1 AND 1114111 THEN chr((%1)::integer) END"},
    {"unicode", 1, "nullif(ascii((%1)::text), 0)"},
    {"date", 1, "to_char((%1)::timestamp, 'YYYY-MM-DD')"},
    {"time", 1, "to_char((%1)::timestamp, 'HH24:MI:SS')"},
    {"datetime", 1, "to_char((%1)::timestamp, 'YYYY-MM-DD HH24:MI:SS')"},
    {"julianday", 1, "(extract(julian FROM (%1)::timestamp)::float8 - 0.5)"},
    // Moments are those of cells: they end with the millisecond.
    {"moment of", 1, "date_trunc('milliseconds', (%1)::timestamp)"},
    {"moment of", 2, "(date_trunc('milliseconds', %1) AT TIME ZONE 'UTC')"},
    {"moment of", 3,
     "(date_trunc('milliseconds', (%1)::timestamptz) AT TIME ZONE 'UTC' + (%3) * interval '1 second')"},
    {"with zone", 1, "(%1)::timestamptz"},
    {"clock in", 1,
     "(SELECT CASE WHEN v ~ '^\\s*\\d{4}[-/]\\d{1,2}[-/]\\d{1,2}([T\\s]|$)' THEN v END FROM (SELECT (%1)::text AS v) given)"},
    {"moment in", 1,
     "(SELECT CASE WHEN btrim(v) = '' THEN NULL WHEN v !~ '^\\s*\\d{4}([-/]\\d{1,2}[-/]\\d{1,2}|\\d{4})"
     "([T\\s]|$)' THEN ('''' || v || ''' is no date')::timestamp WHEN v ~ ':.*([-+]\\d|Z)' THEN v::timestamptz AT "
     "TIME ZONE 'UTC' ELSE v::timestamp END FROM (SELECT regexp_replace((%1)::text, "
     "'^(\\s*\\d{4})[.](\\d{1,2})[.]', '\\1-\\2-') AS v) given)"},
    {"days later", 2, "((%1)::timestamp + round((%2)::float8 * 86400000) * interval '1 millisecond')"},
    {"days between", 2, "(extract(epoch FROM (%1)::timestamp - (%2)::timestamp)::float8 / 86400)"},
    {"guid in", 1,
     "(SELECT CASE WHEN v ~* '^ *[{]?[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}[}]? *$' THEN '{' || "
     "upper(btrim(v, ' {}')) || '}' ELSE v END FROM (SELECT (%1)::text AS v) given)"},
    {"total", 1, "coalesce(sum(%1), 0)::float8"},
    {"group_concat", 1, "string_agg((%1)::text, ',')"},
    {"group_concat", 2, "string_agg((%1)::text, (%2)::text)"},
    {"number in", 1,
     "CASE WHEN (%1)::text ~ '^\\s*[+-]?(\\d+\\.?\\d*|\\.\\d+)([eE][+-]?\\d{1,2})?\\s*$' THEN "
     "(%1)::text::float8 WHEN (%1) IS NOT NULL THEN 'Infinity'::float8 END"},
    // With a digit behind the point, unless it is written as a whole number.
    {"number before", 1,
     "(SELECT CASE WHEN v ~ '[.eE]' THEN v::numeric * 1.0 ELSE v::numeric END FROM (SELECT "
     "coalesce(substring((%1)::text FROM '^\\s*([+-]?(?:\\d+\\.?\\d*|\\.\\d+)(?:[eE][+-]?\\d{1,2})?)'), CASE "
     "WHEN (%1) IS NOT NULL THEN '0' END) AS v) given)"},
    {"numeral", 1,
     "(SELECT CASE WHEN v !~ '^\\s*[+-]?(\\d+\\.?\\d*|\\.\\d+)([eE][+-]?\\d{1,2})?\\s*$' THEN NULL WHEN v ~ "
     "'[.eE]' THEN v::numeric * 1.0 ELSE v::numeric END FROM (SELECT (%1)::text AS v) given)"},
    {"as whole as", 2, "((%1) * CASE WHEN scale(%2) > 0 THEN 1.0 ELSE 1 END)"},
    {"numeral quotient", 2,
     "(SELECT CASE WHEN b = 0 THEN NULL WHEN scale(a) = 0 AND scale(b) = 0 THEN div(a, b) ELSE a / b END "
     "FROM (SELECT (%1)::numeric AS a, (%2)::numeric AS b) given)"},
    {"number of truth", 1, "(%1)::integer"},
    {"whole number before", 1,
     "coalesce(substring((%1)::text FROM '^\\s*([+-]?\\d+)'), CASE WHEN (%1) IS NOT NULL THEN '0' "
     "END)::numeric"},
    {"whole quotient", 2, "div((%1)::numeric, nullif((%2)::numeric, 0))"},
    // What is too large or too small for a number fails on the server.
    {"product", 2,
     "(SELECT CASE WHEN a IS NULL OR b IS NULL THEN NULL WHEN a = 0 OR b = 0 THEN 0 WHEN abs(a) > 1 AND "
     "abs(b) > 1.797e308::float8 / abs(a) THEN "
     "sign(a) * sign(b) * 'Infinity'::float8 WHEN abs(a) < 1 AND abs(b) < '5e-324'::float8 / abs(a) THEN 0 "
     "ELSE a * b END FROM (SELECT (%1)::float8 AS a, (%2)::float8 AS b) given)"},
    {"quotient", 2,
     "(SELECT CASE WHEN a IS NULL OR b IS NULL OR b = 0 THEN NULL WHEN a = 0 THEN 0 WHEN abs(b) < 1 AND "
     "abs(a) > 1.797e308::float8 * "
     "abs(b) THEN sign(a) * sign(b) * 'Infinity'::float8 WHEN abs(b) > 1 AND abs(a) < '5e-324'::float8 * "
     "abs(b) THEN 0 ELSE a / b END FROM (SELECT (%1)::float8 AS a, (%2)::float8 AS b) given)"},
    // 15 digits, and always a point.
    {"text of real", 1,
     "(SELECT CASE WHEN v <> 0 AND (abs(v) < 0.0001 OR abs(v) >= 1e15) THEN regexp_replace(v::text, "
     "'^(-?\\d)e', '\\1.0e') WHEN v::numeric::text ~ '[.]' THEN v::numeric::text ELSE v::numeric::text || "
     "'.0' END FROM (SELECT (%1)::float8 AS v) given)"},
    {"text of numeral", 1,
     "(SELECT CASE WHEN scale(n) = 0 THEN n::text WHEN n <> 0 AND (abs(n) < 0.0001 OR abs(n) >= 1e15) THEN "
     "regexp_replace(n::float8::text, '^(-?\\d)e', '\\1.0e') ELSE regexp_replace(trim_scale(n)::text, '^(-?\\d+)$', "
     "'\\1.0') END FROM (SELECT (%1)::numeric AS n) given)"},
    {"text of day", 1, "to_char((%1)::timestamp, 'YYYY-MM-DD')"},
    {"text of moment", 1, "to_char((%1)::timestamp, 'YYYY-MM-DD\"T\"HH24:MI:SS.MS\"Z\"')"},
    {"beyond numbers", 1, "CASE WHEN (%1) IS NOT NULL THEN 'Infinity'::float8 END"},
};

struct ShapeFunction {
  // call() looks up the first, in small letters, and writes the second behind the schema's prefix
  // for PostGIS.
  std::string_view name, written;
};
constexpr ShapeFunction shapeFunctions[] = {{"st_isempty", "ST_IsEmpty"},
                                            {"st_minx", "ST_XMin"},
                                            {"st_maxx", "ST_XMax"},
                                            {"st_miny", "ST_YMin"},
                                            {"st_maxy", "ST_YMax"}};

struct DatePart {
  char letter;
  std::string_view form;
};
// Letters that are missing here are refused by dateForm(). The last entry lets "%%" stand for one
// percent sign.
constexpr DatePart dateParts[] = {{'Y', "YYYY"}, {'m', "MM"}, {'d', "DD"},  {'H', "HH24"},
                                  {'M', "MI"},   {'S', "SS"}, {'j', "DDD"}, {'%', "%"}};

bool isLiteral(std::string_view written) {
  // A single quote mark would be front and back at once, hence the test of the size.
  return written.size() > 1 && written.front() == '\'' && written.back() == '\'';
}

// "%Y-%m" as the server's "YYYY-MM".
std::string dateForm(std::string_view written) {
  // The form is translated here and not on the server, so its text must be known now; a field or a
  // call as the form cannot be.
  if (!isLiteral(written)) refuse(L"A date's form that is not written out");
  std::string form;
  // The quotes at both ends run through the loop like other characters, so the result is a literal
  // again: '%Y-%mT%H' becomes 'YYYY-MM"T"HH24'.
  for (std::size_t i = 0; i < written.size(); ++i) {
    if (written[i] != '%') {
      // to_char would take bare letters for parts of its own pattern, as it does with D or Y;
      // within double quotes they stay as they are.
      const bool isLetter = std::isalpha(static_cast<unsigned char>(written[i]));
      form += isLetter ? "\"" + std::string(1, written[i]) + "\"" : std::string(1, written[i]);
      continue;
    }
    // This cannot run past the end: a % in the last place meets the closing quote, which is no
    // letter of the table and is refused.
    const auto part = std::ranges::find(dateParts, written[++i], &DatePart::letter);
    if (part == std::end(dateParts)) refuse(L"This form of a date");
    form += part->form;
  }
  return form;
}

// A pattern of GLOB as a regular expression: * and ? are wild, [a-z] are sets.
std::string expressionOf(std::string_view written) {
  if (!isLiteral(written)) refuse(L"A GLOB pattern that is not written out");
  // GLOB has to match the whole text, while ~ is content with a part of it, hence the ^ here and
  // the $ at the end. 'a*.t?' becomes '^a.*\.t.$'.
  std::string expression = "'^";
  bool inSet = false;
  for (const char c : written.substr(1, written.size() - 2)) {
    if (inSet) {
      // Within a set * and ? are plain characters, and only the backslash needs doubling, since
      // the server's expressions read it as an escape.
      expression += c == '\\' ? "\\\\" : std::string(1, c);
      inSet = c != ']';
    } else if (c == '*') {
      expression += ".*";
    } else if (c == '?') {
      expression += '.';
    } else if (c == '[') {
      expression += c;
      inSet = true;
    } else {
      // These have a meaning in regular expressions but none in GLOB outside of a set, so they are
      // escaped to match themselves.
      if (std::string_view("\\.+(){}|^$]").find(c) != std::string_view::npos) expression += '\\';
      expression += c;
    }
  }
  return expression + "$'";
}

// The least or greatest of some values, and nothing when one of them is nothing.
std::string extremeOf(std::string_view function, const std::vector<std::string>& values) {
  std::string rows;
  for (const std::string& value : values) rows += (rows.empty() ? "(" : ", (") + value + ")";
  // count(v) passes over NULL and count(*) does not. For 3 and NULL they are 1 and 2, HAVING drops
  // the only row, and a subquery without rows is NULL. The server's own least() and greatest()
  // would answer 3.
  return "(SELECT " + std::string(function) + "(v) FROM (VALUES " + rows +
         ") AS given (v) HAVING count(v) = count(*))";
}

// Marks a value that is compared without regard to letter case; calls of lower() are written without the
// owner.
constexpr std::string_view noCase = "pg_catalog.lower(";

// Bits of a whole number, moved to the left; below 0 to the right. More than there are push all of them out.
std::string shifted(const std::string& value, const std::string& left) {
  // The inner SELECT names both operands, so each is written only once. With -5 and -70 the result
  // is -1, as the sign fills all bits; with 1 and 64 it is 0; with 8 and -2 it is 8 >> 2 = 2.
  return "(SELECT CASE WHEN v IS NULL THEN NULL WHEN n <= -64 AND v < 0 THEN -1 WHEN abs(n) >= 64 THEN 0 "
         "WHEN n < 0 THEN v >> (-n)::integer ELSE v << n::integer END FROM (SELECT (" +
         value + ")::bigint AS v, (" + left + ")::bigint AS n) given)";
}

// A column of the extension citext begins with its type, "gis.citext(". What compares it is in the extension's schema,
// where statements do not look.
std::string_view citextOf(std::string_view value) {
  constexpr std::string_view type = ".citext";
  const std::size_t at = value.find(".citext(");
  // The type counts only when it comes before the first bracket, blank or quote. In
  // "gis.citext(name)" the point is at 3 and the bracket at 10, so it does; in
  // "lower(gis.citext(name))" or in a quoted text that contains ".citext(" it does not.
  const bool isFirst = at != value.npos && at < value.find_first_of("( '");
  // The result points into the given value and may not outlive it.
  return isFirst ? value.substr(0, at + type.size()) : std::string_view();
}

// Empty for operations that do not need the extension.
std::string comparedByCitext(Operator operation, const std::vector<std::string>& operands,
                             const std::string& type) {
  // Keeps the point: "gis.citext" gives "gis.", which stands directly before the sign in
  // OPERATOR(gis.=). A bare = would be looked up without that schema and could end in a comparison
  // that heeds letter case.
  const std::string schema = type.substr(0, type.rfind('.') + 1);
  const auto compare = [&](std::size_t a, const char* sign, std::size_t b) {
    return "(" + operands[a] + ")::" + type + " OPERATOR(" + schema + sign + ") (" + operands[b] +
           ")::" + type;
  };
  switch (operation) {
    case Operator::equal:
      return compare(0, "=", 1);
    case Operator::same:
      // The comparison is NULL as soon as one side is. Then the second part decides: true when
      // both are NULL, false when only one is.
      return "coalesce(" + compare(0, "=", 1) + ", (" + operands[0] + ") IS NULL AND (" + operands[1] +
             ") IS NULL)";
    case Operator::unequal:
      return compare(0, "<>", 1);
    case Operator::less:
      return compare(0, "<", 1);
    case Operator::atMost:
      return compare(0, "<=", 1);
    case Operator::more:
      return compare(0, ">", 1);
    case Operator::atLeast:
      return compare(0, ">=", 1);
    case Operator::between:
      return compare(0, ">=", 1) + " AND " + compare(0, "<=", 2);
    case Operator::inList: {
      std::string members;
      // Operand 0 is the value that is searched for, the members begin at 1. Without members the
      // cast still gives the empty array a type, and ANY of it is false.
      for (std::size_t i = 1; i < operands.size(); ++i) members += (i > 1 ? ", " : "") + operands[i];
      return operands[0] + " OPERATOR(" + schema + "=) ANY (ARRAY[" + members + "]::" + type + "[])";
    }
    default:
      return {};
  }
}

bool isComparison(Operator operation) {
  // Rests on the order in which Operator lists its values: one that is put between equal and
  // inList becomes a comparison here. isNull is left out, as it compares its operand with no
  // other.
  return operation >= Operator::equal && operation <= Operator::inList && operation != Operator::isNull;
}

}  // namespace

std::shared_ptr<const ServerSchema> ServerDialect::schemaOf(const std::vector<std::wstring>& table) const {
  // The cast is not checked at run time: the store has to open its tables as ServerTable.
  return std::static_pointer_cast<ServerTable>(store_.openTable(dotted(table)))->schema();
}

TableCalled ServerDialect::tables() const {
  // The function keeps a pointer to this dialect and may not be called after its end.
  return [this](const std::vector<std::wstring>& name) -> std::shared_ptr<const TableInfo> {
    const auto schema = schemaOf(name);
    // Shares the ownership of the whole schema while pointing at its info, so the info lives as
    // long as the caller holds the pointer.
    return {schema, &schema->info};
  };
}

std::string ServerDialect::table(const std::vector<std::wstring>& name) const {
  return schemaOf(name)->name.quoted();
}

std::string ServerDialect::column(const std::vector<std::wstring>& name,
                                  std::span<const TableUse> around) const {
  return find(name, around).written;
}
// Resolves the name by the same search as column(), so the form belongs to the very field that was
// written, and an unknown name throws here too.
Form ServerDialect::formOf(const std::vector<std::wstring>& column, std::span<const TableUse> around) const {
  return find(column, around).form;
}

ServerDialect::Found ServerDialect::find(const std::vector<std::wstring>& name,
                                         std::span<const TableUse> around) const {
  // The last part is the field, those before it name the table: of {"roads", "width"} the table is
  // {"roads"}. The name must have at least one part.
  const std::span<const std::wstring> table(name.data(), name.size() - 1);
  const auto written = [&](const ServerSchema& schema, const std::string& owner) {
    const std::int32_t at = schema.info.find(name.back());
    // An empty text tells the callers below to look further; it is no failure yet.
    if (at < 0) return Found{};
    const ServerColumn& column = schema.columns[static_cast<std::size_t>(at)];
    if (column.name.empty()) refuseNumbers(schema);
    const std::string full = owner.empty() ? column.name : owner + "." + column.name;
    const bool isCast =
        column.form == Form::int8 || column.form == Form::decimal;  // and compares as a number
    const bool isCitext = column.type.ends_with(".citext");
    // Truths become 0 or 1, as they are numbers in files. The type around a citext field is the
    // mark that citextOf() finds later; without it the field would be compared like other texts.
    return Found{column.form == Form::boolean ? full + "::integer"
                 : isCast                     ? column.asSent(full)
                 : isCitext                   ? column.type + "(" + full + ")"
                                              : full,
                 column.form};
  };
  // The first use that fits the name and has the field wins, so a query's own tables hide fields
  // of the same name in the searched one.
  for (const TableUse& use : around) {
    if (!use.isCalled(table)) continue;
    const auto schema = schemaOf(use.name);
    const std::string owner = use.alias.empty() ? schema->name.quoted() : identifier(use.alias);
    if (Found found = written(*schema, owner); !found.written.empty()) return found;
  }
  const TableInfo& info = searched_.info;
  // A name with a table in front belongs to the searched table only if the whole of it means the
  // same field there as its last part does.
  const bool isOwn = table.empty() || info.meant(dotted(name)) == info.find(name.back());
  // Within a query the column needs its owner, or the server could take it for a column of the
  // query's own tables. With no query around, the bare column is enough.
  if (Found found = isOwn ? written(searched_, around.empty() ? "" : kSearched) : Found{};
      !found.written.empty())
    return found;
  throw Failure{E_INVALIDARG,
                L"The table '" + searched_.info.name + L"' has no field '" + dotted(name) + L"'."};
}

std::string ServerDialect::date(const std::wstring& moment) const { return "timestamp " + literal(moment); }

std::string ServerDialect::call(std::string_view function, const std::vector<std::string>& arguments) const {
  // With a single argument min and max are aggregates over rows, and run through to Dialect::call
  // at the end.
  if (arguments.size() > 1 && (function == "min" || function == "max")) return extremeOf(function, arguments);
  if (function == "strftime" && arguments.size() == 2)
    return "to_char((" + arguments[1] + ")::timestamp, " + dateForm(arguments[0]) + ")";
  // The inner call turns a text with a zone into UTC, and only then are the seconds of the second
  // argument added. '2024-05-01T10:00:00+02:00' with 3600 gives 08:00 and then 09:00; without a
  // zone the clock stays as written. The pattern begins at a colon so that the dashes of the date
  // do not pass for a zone.
  if (arguments.size() > 1 && function == "moment in")
    return "(" + call(function, {arguments[0]}) + " + CASE WHEN (" + arguments[0] +
           ")::text ~ ':.*([-+]\\d|Z)' THEN " + arguments[1] + " ELSE 0 END * interval '1 second')";
  // Keeps a known name with an unfitting number of arguments from reaching Dialect::call, which is
  // for names that are not known here.
  bool isOther = function == "strftime" || function == "typeof";  // with no form for these arguments
  for (const Function& each : functions) {
    if (each.name != function) continue;
    isOther = true;
    if (each.arguments != arguments.size()) continue;
    std::string result;
    for (std::size_t i = 0; i < each.form.size(); ++i) {
      // With a and b, "mod((%1)::numeric, nullif((%2)::numeric, 0))::float8" becomes
      // "mod((a)::numeric, nullif((b)::numeric, 0))::float8".
      if (each.form[i] == '%')
        result += arguments[static_cast<std::size_t>(each.form[++i] - '1')];
      else
        result += each.form[i];
    }
    // An argument may stand there several times: nested calls would grow without end.
    constexpr std::size_t longest = 8 << 20;
    // The form of power holds its first argument seven times, so ten such calls within each other
    // would repeat the innermost text 7^10 times, about 282 million. The test at each level stops
    // this after the first result that is too long.
    if (result.size() > longest) refuse(L"A condition with so many calls within others");
    return result;
  }
  if (function.starts_with("st_")) {
    const auto found = std::ranges::find(shapeFunctions, function, &ShapeFunction::name);
    if (found == std::end(shapeFunctions)) refuse(L"The function " + fromUtf8(function));
    // The prefix is put directly before the name, so it must bring its own point.
    return searched_.postgis + std::string(found->written) + "(" + arguments[0] + ")";
  }
  if (isOther) refuse(L"The function " + fromUtf8(function) + L" with these arguments");
  return Dialect::call(function, arguments);
}

// Files cut a number off at its point.
std::string ServerDialect::cast(const std::string& value, CastType type) const {
  switch (type) {
    case CastType::integer:
      // least() and greatest() pass over NULL and would turn it into a bound, hence the CASE. The
      // detour over numeric allows values beyond bigint to be cut to its range: 1e30 becomes
      // 9223372036854775807, and -2.7 becomes -2.
      return "CASE WHEN (" + value + ") IS NOT NULL THEN least(greatest(trunc((" + value +
             ")::numeric), -9223372036854775808), 9223372036854775807)::bigint END";
    case CastType::real:
      return "(" + value + ")::float8";
    case CastType::numeric:
      return "(" + value + ")::numeric";
    default:
      return "(" + value + ")::text";
  }
}

std::string ServerDialect::operation(Operator operation, const std::vector<std::string>& given) const {
  std::vector<std::string> operands = given;
  if (isComparison(operation)) {
    // Comes before the changes below, as citext has its own way to ignore letter case. The first
    // operand with the mark settles the type for all of them.
    for (const std::string& each : given) {
      const std::string type(citextOf(each));
      const std::string compared = type.empty() ? "" : comparedByCitext(operation, given, type);
      // The brackets hold the AND of a between together when other operators stand around it.
      if (!compared.empty()) return "(" + compared + ")";
    }
    // Asked before the loop changes anything, so the marked operand may stand in any place.
    const bool isBlind =
        std::ranges::any_of(operands, [](const std::string& each) { return each.starts_with(noCase); });
    for (std::string& each : operands) {
      // Fields of truths are written as integers, and the server has no comparison of an integer
      // with a boolean.
      if (each == "TRUE") each = "1";
      if (each == "FALSE") each = "0";
      // If only one side were in small letters, 'Oak' would never equal itself. Operands that have
      // the mark already are not wrapped again.
      if (isBlind && !each.starts_with(noCase)) each = std::string(noCase) + each + ")";
    }
  }
  switch (operation) {
    case Operator::same:
      // Two NULLs are the same here, where = would answer NULL.
      return operands[0] + " IS NOT DISTINCT FROM " + operands[1];
    case Operator::like:
      // Without an ESCAPE the server takes the backslash as one; the empty text turns that off.
      // The casts let numbers be searched as texts.
      return "(" + operands[0] + ")::text ILIKE (" + operands[1] + ")::text ESCAPE " +
             (operands.size() > 2 ? operands[2] : "''");
    case Operator::glob:
      return operands[0] + " ~ " + expressionOf(operands[1]);
    case Operator::inList:
      // With only the searched value there are no members, and the server does not accept an empty
      // IN ().
      return operands.size() > 1 ? Dialect::operation(operation, operands) : "FALSE";
    case Operator::divide:
      return operands[0] + " / nullif(" + operands[1] + ", 0)";
    case Operator::remainder:  // of whole numbers, whatever they are given as
      // 7.9 and 3 are cut to 7 and 3, which leaves 1. A divisor that is cut to 0, such as 0.5,
      // gives NULL instead of an error.
      return "(" + cast(operands[0], CastType::integer) + " % nullif(" +
             cast(operands[1], CastType::integer) + ", 0))";
    case Operator::shiftLeft:
      return shifted(operands[0], operands[1]);
    case Operator::shiftRight:
      // To the right is to the left by the negative number. The brackets matter: before "-2" a
      // bare minus would make "--", which begins a comment in SQL.
      return shifted(operands[0], "-(" + operands[1] + ")");
    case Operator::joined:
      // The server joins with || only if one side at least is a text, so numbers are cast. A NULL
      // on either side makes the whole NULL.
      return "(" + operands[0] + ")::text || (" + operands[1] + ")::text";
    case Operator::noCase:
      // Must begin with exactly this prefix, since the comparisons above recognise the value by
      // it.
      return std::string(noCase) + operands[0] + ")";
    case Operator::binary:
      // Compares by the bytes of the text, whatever collation the column has.
      return operands[0] + " COLLATE \"C\"";
    default:
      return Dialect::operation(operation, operands);
  }
}

}  // namespace qiro::store::postgres
