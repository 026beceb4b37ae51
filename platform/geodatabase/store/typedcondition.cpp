// Goes up the tree: each part has its type when what stands around it asks. A date is undecided until then, since
// it can be wanted as a moment (compared, counted in days) or as the text that a cell has (LIKE, ||, strftime).
#include "platform/geodatabase/store/typedcondition.h"

#include <algorithm>
#include <cmath>
#include <set>

#include "platform/base/characters.h"
#include "platform/com/varianttext.h"
#include "platform/geodatabase/conditiontime.h"
#include "platform/geodatabase/store/celldate.h"
#include "platform/geodatabase/store/compareddays.h"
#include "platform/geodatabase/store/comparednumbers.h"
#include "platform/geodatabase/store/conditionwords.h"
#include "platform/geodatabase/store/usersclock.h"
#include "platform/os/utf8.h"
#include "platform/text/numbers.h"

namespace qiro::store {
namespace {

using Kind = Expression::Kind;

using Type = ValueType;

// The parts come by value, so a caller can hand in the very expression that the result then
// replaces, as `value = call(kGuidIn, std::move(value))` does.
Expression call(const wchar_t* function, std::vector<Expression> parts) {
  Expression result = leaf(Kind::call, function);
  result.parts = std::move(parts);
  return typed(std::move(result));
}
Expression call(const wchar_t* function, Expression part) {
  return call(function, std::vector<Expression>{std::move(part)});
}

// The zone, if there is one, stays inside the text, where zoneOf finds it again. `source` tells
// compareMoments whether the zone is the user's.
Expression dateOf(DateSource source, const std::string& text) {
  Expression date = leaf(Kind::date, fromUtf8(text));
  date.source = source;
  return date;
}
std::string zoneOf(const Expression& date) { return std::string(zoneIn(toUtf8(date.text))); }

Expression momentNow() { return dateOf(DateSource::now, usersClockAt(ConditionTime::now())); }
// What the user's clock shows, without its zone.
std::wstring timeNow() { return fromUtf8(clockIn(usersClockAt(ConditionTime::now()))); }
constexpr std::size_t kDayLength = 10, kTimeLength = 8;  // of "2024-05-31" and "10:20:30"

bool isDate(const std::wstring& text) { return dateInCondition(toUtf8(text)).has_value(); }

// Among dates, texts that are dates are dates, too.
template <class Value>
Type commonType(const std::vector<Value*>& values) {
  // Open values have no say, and without others the answer is open. Where types differ, a date
  // beside the text '2024-07-05' gives a date, but beside 'none' it gives mixed. If the highest
  // type is no more than truth, they count as numbers.
  Type last = Type::open;
  bool areMixed = false, areDates = true;
  for (const Expression* const value : values) {
    const Type type = value->valueType;
    if (type == Type::open) continue;
    areMixed = areMixed || (last != Type::open && last != type);
    areDates = areDates && (type == Type::date || (value->kind == Kind::text && isDate(value->text)));
    last = std::max(last, type);
  }
  if (!areMixed) return last;
  return areDates ? Type::date : last <= Type::truth ? Type::number : Type::mixed;
}

// Rewrites a parsed condition in place. Children are settled before their parent, which then
// decides by their types whether dates become moments or texts. `around_` grows and shrinks with
// the queries that are entered, so whatever looks up a column has to run while its query is in
// there. `zone_` is set during one compareMoments and empty otherwise. The table and the function
// for other tables are held by reference and must outlive the object.
class Typing {
 public:
  Typing(std::wstring_view text, const TableInfo& table, const TableCalled& others)
      : words_(text), table_(table), others_(others) {}

  // The order matters: settleItself reads the types of the parts and may replace `part` by another
  // expression, so its own type is worked out last.
  void settle(Expression& part) {
    for (Expression& each : part.parts) settle(each);
    for (Query& query : part.query) within(query, [&] { settle(query); });
    settleItself(part);
    part.valueType = valueTypeOf(part);
  }

  // A field of dates goes by its text, so that an index serves.
  void settle(std::vector<OrderTerm>& order) {
    for (OrderTerm& term : order) {
      settle(term.value);
      if (const std::wstring date = writtenDateIn(term.value); !date.empty())
        sortDays(date, term.value, words_);
      // Something that is worked out, such as a date and some days, has no index to lose and is
      // sorted as a moment.
      if (term.value.kind != Kind::column && term.value.valueType == Type::date) makeMoment(term.value);
    }
  }

 private:
  struct Scope {
    TableUse use;
    std::shared_ptr<const TableInfo> table;  // null: not known
  };

  void settleItself(Expression& part) {
    switch (part.kind) {
      case Kind::column:
        return nameField(part);
      case Kind::now:
        return workOutNow(part);
      case Kind::match:
        // Compares what stands before and after WHEN; the results after THEN and ELSE need no
        // common ground with those, and settleChoice sees to them on their own.
        compare(comparedIn(part));
        return settleChoice(part);
      case Kind::choice:
        return settleChoice(part);
      case Kind::cast:
        // A cast reads what the cell shows, so a date in it is settled as a text.
        return makeTexts(part.parts);
      case Kind::call:
        return settleCall(part);
      case Kind::operation:
        return settleOperation(part);
      default:
        return;
    }
  }
  void settle(Query& query) {
    for (Expression* const part : {&query.where, &query.having}) settle(*part);
    for (std::vector<Expression>* const list : {&query.columns, &query.groups})
      for (Expression& part : *list) settle(part);
    settle(query.order);
  }
  // Makes the tables of the query known while `steps` runs, and drops them again by cutting
  // `around_` back to its former length. That also works for queries inside queries, each of which
  // cuts back to its own start.
  template <class Steps>
  void within(const Query& query, const Steps& steps) {
    const std::size_t before = around_.size();
    for (const TableUse& use : query.from) around_.push_back({use, others_ ? others_(use.name) : nullptr});
    steps();
    around_.resize(before);
  }

  // Types

  const TableInfo* tableOf(const Expression& column) const {
    // Looks from the innermost query outwards, so that a name means the nearest table that has it.
    // With an owner, as in `t.NAME`, the first table called so is taken whether it has the field
    // or not. A table that is not known ends the search with null, since the field may well be its
    // own. If no query has the name, it belongs to the table of the condition.
    const std::span<const std::wstring> owner(column.name.data(), column.name.size() - 1);
    for (auto scope = around_.rbegin(); scope != around_.rend(); ++scope) {
      if (!scope->use.isCalled(owner)) continue;
      const TableInfo* const table = scope->table.get();
      if (!table || !owner.empty() || table->meant(column.name.back()) >= 0) return table;
    }
    return &table_;
  }

  void nameField(Expression& column) const {
    const TableInfo* const table = tableOf(column);
    // In a query its own names of tables stand before the fields.
    const bool isWhole = around_.empty();
    // Outside of queries the dots may be part of the field's name, so the whole name is looked up;
    // inside, the part after the last dot.
    const std::int32_t at = table ? table->meant(isWhole ? dotted(column.name) : column.name.back()) : -1;
    // An unknown name stays as it was written, and keeps the type that it had.
    if (at < 0) return;
    const FieldInfo& field = table->fields[static_cast<std::size_t>(at)];
    column.valueType = valueTypeOf(field);
    // Cut to one part first, so that the next line puts the table's own spelling into the part
    // that remains. Within a query the owner stays in front. infoOf relies on this spelling when
    // it looks for the field again.
    if (isWhole) column.name.resize(1);
    column.name.back() = field.name;
  }

  // Comparisons

  // CASE a WHEN b THEN …: a and b.
  static std::vector<Expression*> comparedIn(Expression& match) {
    // For CASE a WHEN b THEN c WHEN d THEN e ELSE f the six parts give a, b and d: i is 1 and 3,
    // and at 5 the ELSE is left out since no THEN follows it. The pointers go into `parts`, which
    // must not grow while they are used.
    std::vector<Expression*> compared{match.parts.data()};
    for (std::size_t i = 1; i + 1 < match.parts.size(); i += 2) compared.push_back(&match.parts[i]);
    return compared;
  }
  static std::vector<Expression*> allOf(std::vector<Expression>& parts) {
    std::vector<Expression*> all;
    for (Expression& part : parts) all.push_back(&part);
    return all;
  }

  // Where one of the dates knows its zone, all that know theirs are compared as clocks of that zone.
  void compareMoments(const std::vector<Expression*>& values, const Expression* known = nullptr) {
    // Texts become dates before anything else, while `zone_` is still empty, so that addDates
    // finds them with the zones that they were written with.
    for (Expression* const value : values)
      if (value->kind == Kind::text) makeMoment(*value, known);
    std::vector<Expression*> dates;
    for (Expression* const value : values) addDates(*value, dates);
    const bool knowZone = std::ranges::all_of(values, [&](Expression* value) { return knowsZone(*value); });
    for (Expression* const date : dates) {
      // Today is a bare day. Where every value knows its zone it becomes the moment at which the
      // user's clock shows that day; otherwise it stays a clock reading.
      if (knowZone && date->source == DateSource::today)
        date->text = fromUtf8(whenUsersClockShows(toUtf8(date->text)));
      // The first date with a zone decides for the others. `isUsersZone_` is set along with it and
      // has a meaning only while `zone_` is not empty.
      if (zone_.empty()) zone_ = zoneOf(*date), isUsersZone_ = date->source != DateSource::written;
    }
    // The second round brings all values to the chosen zone, also those that were made moments by
    // an earlier step. Clearing the zone afterwards keeps it out of the next comparison.
    for (Expression* const value : values) makeMoment(*value, known);
    zone_.clear();
  }
  // Those that the value is chosen from.
  static void addDates(Expression& value, std::vector<Expression*>& dates) {
    if (value.kind == Kind::date) dates.push_back(&value);
    if (value.kind == Kind::call && value.text == kDaysLater) addDates(value.parts[0], dates);
    for (Expression* const choice : choicesOf(value)) addDates(*choice, dates);
  }
  // In each row, as far as that can be told. A date that is written out hinders nobody.
  bool knowsZone(Expression& value) const {
    // The order of ColumnKind counts here: the kinds from `moment` on are those that know their
    // zone. Something with choices knows its zone if all of its choices do; what is neither listed
    // here nor has choices, such as a number, does not.
    if (value.kind == Kind::column) return kindOf(value) >= ColumnKind::moment;
    const bool isCounted = value.kind == Kind::call && (value.text == kMoment || value.text == kDaysLater);
    if (isCounted) return knowsZone(value.parts[0]);
    const std::vector<Expression*> choices = choicesOf(value);
    const bool isWritten = value.kind == Kind::date || value.kind == Kind::text || value.kind == Kind::null;
    return isWritten || (!choices.empty() &&
                         std::ranges::all_of(choices, [&](Expression* each) { return knowsZone(*each); }));
  }

  // Whether each value of a range or a list meets the first one by itself: dates may differ in their zones, and fields
  // in their kinds, as in 5 IN (POP, NAME).
  bool comparesApart(std::vector<Expression>& parts) {
    // Applies when the first value is written out and a field is among the others, as in
    // '2024-07-05' BETWEEN START AND FINISH. POP IN (1, 2) stays one comparison, and so does 5 IN
    // (1, 2).
    if (parts[0].valueType != Type::date)
      return isConstant(parts[0]) && !std::ranges::all_of(parts, isConstant);
    // Texts beside a date stay dates from here on, whatever the answer is. A text that is no date
    // is refused here.
    for (Expression& part : parts)
      if (part.kind == Kind::text) makeMoment(part, parts.data());
    std::set<std::string> zones;
    for (const Expression& part : parts)
      if (part.kind == Kind::date) zones.insert(zoneOf(part));
    // A date without a zone counts as a zone of its own, so one with and one without it are enough
    // to compare them apart.
    return zones.size() > 1;
  }
  // D BETWEEN a AND b becomes D >= a AND D <= b, and D IN (a, b) becomes D = a OR D = b. The first
  // value is copied into each comparison, because each may change it in its own way, for instance
  // into another zone. The parts are settled already, so settleOperation is enough for the new
  // comparisons.
  void compareEach(Expression& operation) {
    std::vector<Expression>& parts = operation.parts;
    const bool isRange = operation.operation == Operator::between;
    std::vector<Expression> comparisons;
    for (std::size_t i = 1; i < parts.size(); ++i) {
      const Operator compares = !isRange ? Operator::equal : i == 1 ? Operator::atLeast : Operator::atMost;
      comparisons.push_back(typed(operationOn({parts[0], std::move(parts[i])}, compares)));
      settleOperation(comparisons.back());
    }
    operation = operationOn(std::move(comparisons), isRange ? Operator::allOf : Operator::anyOf);
  }

  // The first value with each of the others.
  void compare(const std::vector<Expression*>& values, By by = By::equality) {
    // The order of the questions is the rule: one date makes all of them dates, else one GUID
    // makes them GUIDs, else one truth value turns texts like those that truthIn knows into 1 or
    // 0. What is left is compared as texts and numbers.
    const auto first = [&](Type type) {
      return std::ranges::find(values, type, [](Expression* value) { return value->valueType; });
    };
    const auto has = [&](Type type) { return first(type) != values.end(); };
    for (std::size_t i = 1; i < values.size(); ++i)
      refuseBytes(foundBy(*values[0]), foundBy(*values[i]), words_);
    if (has(Type::date)) {
      // A copy, since compareMoments changes the values while the refusal still has to show the
      // date as it was written.
      const Expression known = **first(Type::date);
      compareMoments(values, &known);
    } else if (has(Type::guid)) {
      makeGuids(values);
    } else if (has(Type::truth)) {
      for (Expression* const value : values) makeTruth(*value);
    } else {
      for (std::size_t i = 1; i < values.size(); ++i) compareTexts(*values[0], *values[i], by);
    }
  }
  // Either side can be a field whose texts are dates, so both are asked, the second time with the
  // sides turned.
  void compareTexts(Expression& one, Expression& other, By by) const {
    if (const std::wstring date = writtenDateIn(one); !date.empty())
      compareDays(date, one, other, by, words_);
    if (const std::wstring date = writtenDateIn(other); !date.empty())
      compareDays(date, other, one, by, words_);
    compareNumbers(foundBy(one), foundBy(other), by, words_);
  }
  // One of those that the value's column has as texts; empty where it has none.
  std::wstring writtenDateIn(const Expression& value) const {
    const FieldInfo* const field = value.kind == Kind::column ? infoOf(value) : nullptr;
    if (field) return field->writtenDate;
    for (const Expression* const choice : choicesOf(value))
      if (std::wstring date = writtenDateIn(*choice); !date.empty()) return date;
    return {};
  }

  // Where the first moment of a month counts, the month says it.
  void compareWithMonth(Expression& date, Expression& month) {
    // '2024-07' has seven letters; its own separator and 01 make it '2024-07-01'. So D < '2024-07'
    // ends before July and D >= '2024-07' begins with it. Other texts of that length stay as they
    // are if this gives no date.
    constexpr std::size_t monthLength = 7;
    if (month.kind != Kind::text || month.text.size() != monthLength || date.valueType != Type::date) return;
    const std::wstring firstDay = month.text + month.text[4] + L"01";
    if (isDate(firstDay)) month.text = firstDay;
  }

  [[noreturn]] void refuse(const std::wstring& reason) const { words_.refuse(reason); }
  [[noreturn]] void refuseDate(const std::wstring& what) const {
    refuse(what + L" Dates are written as 2024-07-05 or 2024-07-05 12:30:00.");
  }
  std::wstring written(const Expression& value) const { return words_.written(value); }

  // `beside`: the date that it is compared with.
  void makeMoment(Expression& value, const Expression* beside = nullptr) {
    // NULL fits every type and stays open. Otherwise the type is set here, after makeItMoment,
    // which may have put another expression in the place of the value.
    if (value.kind == Kind::null) return;
    makeItMoment(value, beside);
    value.valueType = Type::date;
  }
  void makeItMoment(Expression& value, const Expression* beside) {
    // The texts first: what they become goes through the next step as well, which may still change
    // its zone.
    if (value.kind == Kind::text) {
      const bool isNow = equalNoCase(value.text, L"now");
      const auto moment = isNow ? std::nullopt : writtenMoment(toUtf8(value.text));
      if (!isNow && !moment) refuseDate(L"'" + value.text + L"' is no date.");
      value = isNow ? momentNow() : dateOf(DateSource::written, *moment);
    }
    if (value.kind == Kind::date) {
      // Both zones must be known to convert. A date without one is taken as it stands, as a
      // reading of the clock.
      const bool isOfOther = !zone_.empty() && !zoneOf(value).empty() && zoneOf(value) != zone_;
      if (isOfOther) value.text = fromUtf8(inZone(toUtf8(value.text), zone_));
      return;
    }
    if (value.kind == Kind::query && !value.query.front().columns.empty()) {
      Query& query = value.query.front();
      // The column belongs to the tables of the query, so they have to be known while it is
      // changed.
      return within(query, [&] { makeMoment(query.columns.front(), beside); });
    }
    if (value.kind == Kind::operation && value.operation >= Operator::noCase) {  // moments have no letters
      if (value.operation == Operator::distinct) return makeMoment(value.parts[0], beside);
      // Taken out into a variable first, since the part lives inside the value that it is about to
      // replace.
      Expression part = std::move(value.parts[0]);
      value = std::move(part);
      return makeMoment(value, beside);
    }
    const Type type = value.valueType;
    const std::vector<Expression*> choices = choicesOf(value);
    // A function that gives its first argument has already compared it with the second one. If
    // that was not as dates, the argument is left alone, and the result of the whole call is read
    // as a moment further down.
    const bool isPartOfPair = value.kind == Kind::call && functionOf(value).gives == Gives::firstArgument;
    if (!choices.empty() && (type == Type::date || !isPartOfPair)) {
      for (Expression* const choice : choices) makeMoment(*choice, beside);
      return;
    }
    if (type == Type::date) {
      // A field still is the text of its cell and becomes a moment now. Anything else of this type
      // was made one before, and has to change only if a zone has been chosen since.
      if (value.kind == Kind::column)
        value = momentOf(std::move(value));
      else if (!zone_.empty())
        bringIntoZone(value);
    } else if (type == Type::text || type == Type::mixed || type == Type::open) {
      // Whether these are dates shows only in each row, so the reading is left to the statement.
      value = besideUsers(call(kMomentIn, std::move(value)));
    } else {
      refuseDate((beside ? written(*beside) + L" is a date, and " : L"") + written(value) + L" is none.");
    }
  }

  // A moment that was made before its zone was known, or beside others.
  void bringIntoZone(Expression& moment) {
    // For D + 1 the zone concerns D and not the count of days, so it goes to the first part.
    if (moment.text == kDaysLater) return makeMoment(moment.parts[0]);
    // Built anew from its first part: the arguments for an earlier zone are left behind instead of
    // a second set being added to them.
    Expression value = moment.parts[0];
    moment =
        moment.text == kMoment ? momentOf(std::move(value)) : besideUsers(call(kMomentIn, std::move(value)));
  }
  Expression momentOf(Expression column) const {
    const ColumnKind kind = kindOf(column);
    // Without a chosen zone a field is read by its clock, which takes no more arguments. A field
    // in world time has to be told apart even then, so it gets the longer form.
    if (zone_.empty() && kind != ColumnKind::worldTime) return call(kMoment, std::move(column));
    const wchar_t* const isZGreenwich = kind >= ColumnKind::moment ? L"1" : L"0";
    return besideUsers(call(kMoment, {std::move(column), leaf(Kind::number, isZGreenwich)}));
  }
  // Adds the seconds of the user's zone as the last argument. momentOf uses its longer form
  // whenever a zone is chosen, so in a kMoment call they are the third argument, and in a
  // kMomentIn call the second. For a written zone nothing is added.
  Expression besideUsers(Expression moment) const {
    if (!zone_.empty() && isUsersZone_)
      moment.parts.push_back(leaf(Kind::number, std::to_wstring(secondsOf(zone_))));
    return moment;
  }
  // Depends on the queries in `around_` at the time of the call, as tableOf does. Null if the
  // table or the field is not known, which kindOf turns into a plain column.
  const FieldInfo* infoOf(const Expression& column) const {
    const TableInfo* const table = tableOf(column);
    const std::int32_t at = table ? table->find(column.name.back()) : -1;
    return at < 0 ? nullptr : &table->fields[static_cast<std::size_t>(at)];
  }
  ColumnKind kindOf(const Expression& column) const {
    const FieldInfo* const info = infoOf(column);
    return info ? info->column : ColumnKind::plain;
  }

  // What was compared or counted is decided.
  static bool isMoment(const Expression& value) {
    if (value.kind != Kind::call) return false;
    const ConditionFunction& function = functionOf(value);
    // Several arguments that are compared, as in MAX(a, b), were made moments by settleCall if
    // they are dates. With one argument nothing was compared, and the field in it still is a text.
    return function.gives == Gives::date || (function.comparesArguments() && value.parts.size() > 1);
  }
  // The opposite of makeMoment, for places that want what the cell shows. A written date loses its
  // zone, a moment is wrapped in kTextOfMoment, and a field of another kind than `moment` is left
  // alone, since its cell has the text already.
  void makeText(Expression& value) {
    if (value.valueType != Type::date) return;
    if (value.kind == Kind::date) {
      value = leaf(Kind::text, fromUtf8(clockIn(toUtf8(value.text))));
    } else if (value.kind == Kind::column && kindOf(value) == ColumnKind::moment) {
      value = call(kTextOfMoment, momentOf(std::move(value)));
    } else if (value.kind == Kind::query) {
      // There is a first column: a query without columns has the type open, and does not come this
      // far.
      Query& query = value.query.front();
      within(query, [&] { makeText(query.columns.front()); });
    } else if (isMoment(value)) {
      value = call(kTextOfMoment, std::move(value));
    } else {
      for (Expression* const choice : choicesOf(value)) makeText(*choice);
    }
    // A field keeps the type of a date even so, because valueTypeOf answers for a column what is
    // noted in it.
    value.valueType = valueTypeOf(value);
  }
  void makeTexts(std::vector<Expression>& values) {
    for (Expression& value : values) makeText(value);
  }

  // Written GUIDs are brought to the form of guidIn. Fields of GUIDs stay bare as long as nothing
  // else is read from rows; once a text field is among the values, those from rows all go through
  // kGuidIn, so that both sides have the same form.
  void makeGuids(const std::vector<Expression*>& values) const {
    const auto isRead = [](Expression* value) {
      const Expression& found = foundBy(*value);
      return found.kind != Kind::text && (found.valueType == Type::text || found.valueType == Type::mixed);
    };
    const bool areRead = std::ranges::any_of(values, isRead);
    for (Expression* const each : values) {
      Expression& value = foundBy(*each);
      if (value.valueType == Type::number || value.valueType == Type::truth)
        refuse(written(value) + L" is no GUID.");
      if (value.kind == Kind::text) {
        const std::wstring guid = guidIn(value.text);
        if (guid.empty()) refuse(L"'" + value.text + L"' is no GUID.");
        value.text = guid;
      } else if (areRead && value.valueType != Type::open) {
        value = call(kGuidIn, std::move(value));
      }
    }
  }
  // Of a query what its rows have, else the value itself.
  static Expression& foundBy(Expression& value) {
    // Goes on into queries whose first column is a query itself. One without listed columns stands
    // for itself.
    const bool isQuery = value.kind == Kind::query && !value.query.front().columns.empty();
    return isQuery ? foundBy(value.query.front().columns.front()) : value;
  }

  void makeTruth(Expression& value) const {
    if (value.kind != Kind::text) return;
    const auto truth = variant::truthIn(value.text);
    if (!truth) refuse(L"'" + value.text + L"' is neither true nor false.");
    value = leaf(Kind::number, *truth ? L"1" : L"0");
  }

  // Parts

  static void workOutNow(Expression& now) {
    const std::wstring time = timeNow();
    // From "2024-05-31" and a time after one separator, the time begins at 11 and has 8 letters:
    // "10:20:30". It is a text, while the current date is a date without a zone, which
    // compareMoments may still give one.
    if (equalNoCase(now.text, L"CURRENT_TIME"))
      now = leaf(Kind::text, time.substr(kDayLength + 1, kTimeLength));
    else if (equalNoCase(now.text, L"CURRENT_DATE"))
      now = dateOf(DateSource::today, toUtf8(time.substr(0, kDayLength)));
    else
      now = momentNow();
  }

  // With others among them, dates stay the texts that cells have.
  void settleChoice(Expression& choice) {
    // Asked anew, as settle notes the type of the choice only after this. CASE … THEN D ELSE
    // 'none' END is mixed, so D becomes a text; with another date in place of 'none' nothing is
    // changed yet.
    if (valueTypeOf(choice) == Type::date) return;
    for (Expression* const value : choicesOf(choice)) makeText(*value);
  }

  void settleCall(Expression& call) {
    std::vector<Expression>& parts = call.parts;
    const ConditionFunction& function = functionOf(call);
    // In this order, since workOutToday puts in a date that was left out, and readClock then wraps
    // it.
    if (function.first == Takes::clock || function.others == Takes::clock)
      workOutToday(call), readClock(call);
    if (function.gives == Gives::oneArgument) return settleChoice(call);
    if (!function.givesArgument()) return makeTexts(parts);
    // With a single argument there is nothing to compare, and a date keeps its type for whatever
    // stands around the call.
    if (parts.size() == 1) return;
    const auto areDates = [&] { return commonType(allOf(parts)) == Type::date; };
    if (function.gives == Gives::firstArgument || areDates()) return compare(allOf(parts));
    makeTexts(parts);
    // Any of them may meet any other, so each pair is prepared: for three arguments the first with
    // the second and the third, then the second with the third.
    for (auto one = parts.begin(); one != parts.end(); ++one)
      for (auto other = one + 1; other != parts.end(); ++other) compareTexts(*one, *other, By::order);
  }
  // Behind the form of strftime.
  static std::size_t placeOfDate(const Expression& call) {
    return functionOf(call).first == Takes::clock ? 0 : 1;
  }

  // strftime('%Y', 'now'), date(): the user's time, as elsewhere.
  static void workOutToday(Expression& call) {
    std::vector<Expression>& parts = call.parts;
    const std::size_t at = placeOfDate(call);
    const auto isText = [&](std::size_t i, const wchar_t* text) {
      return i < parts.size() && parts[i].kind == Kind::text && equalNoCase(parts[i].text, text);
    };
    // strftime('%Y') has one part and its date would be at 1, so it is missing and means now.
    // date('2024-07-05') has its date and is left alone.
    if (parts.size() != at && !isText(at, L"now")) return;
    parts.resize(std::max(parts.size(), at + 1));
    parts[at] = leaf(Kind::text, timeNow());
    // The time put in is the user's already, and would be shifted a second time.
    if (isText(at + 1, L"localtime")) parts.erase(parts.begin() + static_cast<std::ptrdiff_t>(at) + 1);
  }
  // Functions on dates read the clock that callers see.
  void readClock(Expression& call) {
    std::vector<Expression>& parts = call.parts;
    const std::size_t at = placeOfDate(call);
    if (at >= parts.size()) return;
    Expression& date = parts[at];
    // World time has to become a moment before its clock can be read; makeText then takes the text
    // of that moment. Fields of other kinds go to kClockIn as they are.
    if (date.kind == Kind::column && kindOf(date) == ColumnKind::worldTime) date = momentOf(std::move(date));
    if (date.kind != Kind::column) makeText(date);
    // The parameter hides the function of the same name, hence the namespace.
    date = store::call(kClockIn, std::move(date));
  }

  void settleOperation(Expression& operation) {
    std::vector<Expression>& parts = operation.parts;
    switch (operation.operation) {
      case Operator::less:
      case Operator::atLeast:
        compareWithMonth(parts[0], parts[1]);
        return compare(allOf(parts), By::order);
      // The month stands on the left here: '2024-07' <= D begins with July 1st. With D on the
      // left, as in D <= '2024-07', the text is not extended, since the first day would be the
      // wrong end.
      case Operator::atMost:
      case Operator::more:
        compareWithMonth(parts[1], parts[0]);
        return compare(allOf(parts), By::order);
      case Operator::same:
      case Operator::inQuery:
        return compare(allOf(parts));
      case Operator::equal:
      case Operator::unequal:
        compare(allOf(parts));
        return compareInBothForms(operation);
      case Operator::between:
        return comparesApart(parts) ? compareEach(operation) : compare(allOf(parts), By::order);
      case Operator::inList:
        if (comparesApart(parts)) return compareEach(operation);
        compare(allOf(parts));
        return compareInBothForms(operation);
      case Operator::like:
      case Operator::glob:
      case Operator::joined:
        return makeTexts(parts);
      case Operator::add:
      case Operator::subtract:
        return countDays(operation);
      case Operator::multiply:
      case Operator::divide:
      case Operator::remainder:
      case Operator::bitAnd:
      case Operator::bitOr:
      case Operator::shiftLeft:
      case Operator::shiftRight:
      case Operator::minus:
      case Operator::bitNot:
        // Only sums and differences have a meaning for dates, and countDays sees to those.
        for (Expression& part : parts)
          if (part.valueType == Type::date)
            refuse(written(part) + L" is a date: only days can be added to it.");
        return;
      default:
        return;
    }
  }

  // Dates and days: a date ± days is a date, a date - a date is a number of days.
  void countDays(Expression& operation) {
    std::vector<Expression>& parts = operation.parts;
    const Type first = parts[0].valueType, second = parts[1].valueType;
    if (first != Type::date && second != Type::date) return;
    const bool isSum = operation.operation == Operator::add;
    const auto isDays = [](Type type) { return type == Type::number || type == Type::open; };
    // Two dates, or a date and a text that can be read as one. For 5 - D this leads to a refusal,
    // since makeMoment takes no number.
    if (!isSum && !isDays(second)) {
      compareMoments(allOf(parts));
      operation = call(kDaysBetween, std::move(parts));
      return;
    }
    // 1 + D is turned into D + 1. `first` and `second` still tell the types from before the turn,
    // so the days are then asked of `first`. For the sum of two dates that is a date as well, and
    // it is refused.
    const bool isTurned = isSum && second == Type::date;
    if (isTurned) std::swap(parts[0], parts[1]);
    if (!isDays(isTurned ? first : second))
      refuse(written(parts[1]) + L" is no number of days that can be added to a date.");
    makeMoment(parts[0]);
    // kDaysLater adds, so D - 3 becomes D + -3; numberIn sees through the minus.
    if (!isSum) parts[1] = typed(operationOn({std::move(parts[1])}, Operator::minus));
    const auto days = numberIn(parts[1]);
    // With both written out the date is worked out here, once for all rows. It keeps its source,
    // so that today + 1 is still treated as a day of the user's clock.
    if (parts[0].kind == Kind::date && days)
      operation = dateOf(parts[0].source, laterBy(toUtf8(parts[0].text), millisecondsIn(*days)));
    else
      operation = call(kDaysLater, std::move(parts));
  }
  // 1.5 days are 129,600,000 milliseconds. The limit keeps the product at 345,600,000,000,000 at
  // most, well inside 64 bits, where a huge number could not be rounded to an integer at all.
  static std::int64_t millisecondsIn(double days) {
    constexpr double aDay = 86'400'000, most = 4'000'000;  // from year 0 to year 9999
    return std::llround(std::clamp(days, -most, most) * aDay);
  }
  // Takes a number with any count of minus signs before it, so -(-2) gives 2. Nothing for other
  // expressions, which are then counted in each row.
  static std::optional<double> numberIn(const Expression& value) {
    if (value.kind == Kind::number) return leadingNumber(value.text.c_str());
    if (value.kind != Kind::operation || value.operation != Operator::minus) return {};
    const auto number = numberIn(value.parts[0]);
    return number ? std::optional(-*number) : std::nullopt;
  }

  const ConditionWords words_;  // for refusals
  const TableInfo& table_;
  const TableCalled& others_;
  std::string zone_;           // of the dates that are compared just now; empty for clocks
  bool isUsersZone_ = false;   // it is the user's, and not a written one
  std::vector<Scope> around_;  // tables of the queries that a part stands in, the innermost last
};

}  // namespace

// Gives {0000000A-0000-0000-0000-000000000000} for the same GUID in small letters, with or without
// braces and with spaces around it. Empty if it is no GUID.
std::wstring guidIn(std::wstring_view text) {
  while (text.starts_with(L' ')) text.remove_prefix(1);
  while (text.ends_with(L' ')) text.remove_suffix(1);
  if (text.starts_with(L'{') && text.ends_with(L'}')) text = text.substr(1, text.size() - 2);
  constexpr std::wstring_view form = L"00000000-0000-0000-0000-000000000000";
  std::wstring guid = L"{";
  // With another length than that of the form the loop does not run, and the lone brace tells so
  // at the end.
  for (std::size_t i = 0; i < text.size() && text.size() == form.size(); ++i) {
    const wchar_t letter = upperOf(text[i]);
    const bool isDigit = (letter >= L'0' && letter <= L'9') || (letter >= L'A' && letter <= L'F');
    if (form[i] == L'-' ? letter != L'-' : !isDigit) return {};
    guid += letter;
  }
  return guid.size() == 1 ? std::wstring() : guid + L"}";
}

ValueType valueTypeOf(const FieldInfo& field) {
  // Asked before the field's type, which would not show that the column holds truth values.
  if (field.column == ColumnKind::boolean) return Type::truth;
  switch (field.type) {
    case qiroFieldTypeDate:
      return Type::date;
    case qiroFieldTypeGUID:
    case qiroFieldTypeGlobalID:
      return Type::guid;
    case qiroFieldTypeString:
    case qiroFieldTypeXML:
      return Type::text;
    default:
      // Relies on the order of the enumeration: the types up to double count as numbers.
      return field.type <= qiroFieldTypeDouble || field.type == qiroFieldTypeOID ? Type::number : Type::other;
  }
}

// Looks one level down and trusts the types noted there, so the parts have to be settled before.
// Calls and choices take the common type of what they choose from.
ValueType valueTypeOf(const Expression& value) {
  switch (value.kind) {
    case Kind::number:
    case Kind::truth:
      return Type::number;
    case Kind::text:
      return Type::text;
    case Kind::date:
      return Type::date;
    case Kind::column:
      return value.valueType;
    case Kind::cast:
      return value.type == CastType::text ? Type::text : Type::number;
    case Kind::query: {
      const std::vector<Expression>& columns = value.query.front().columns;
      return columns.empty() ? Type::open : columns.front().valueType;
    }
    case Kind::choice:
    case Kind::match:
      return commonType(choicesOf(value));
    case Kind::operation:
      // The operators from noCase on change how a value is compared and not what it is, so its
      // type passes through.
      if (value.operation >= Operator::noCase) return value.parts[0].valueType;
      return value.operation == Operator::joined ? Type::text : Type::number;
    case Kind::call: {
      const ConditionFunction& function = functionOf(value);
      if (function.givesArgument()) return commonType(choicesOf(value));
      return function.gives == Gives::date   ? Type::date
             : function.gives == Gives::text ? Type::text
                                             : Type::number;
    }
    default:
      // Such as NULL, which commonType leaves out and which thus goes with any type.
      return Type::open;
  }
}

Expression typedCondition(std::wstring_view text, const TableInfo& table, const TableCalled& others) {
  const ConditionTime time;  // one for all of it
  Expression condition = parsedCondition(text);
  // Throws if the types do not fit together. The Typing ends with this line, and the condition
  // keeps nothing of it.
  Typing(text, table, others).settle(condition);
  return condition;
}
std::vector<OrderTerm> typedOrder(std::wstring_view text, const TableInfo& table, const TableCalled& others) {
  std::vector<OrderTerm> order = parsedOrder(text);
  Typing(text, table, others).settle(order);
  return order;
}

}  // namespace qiro::store
