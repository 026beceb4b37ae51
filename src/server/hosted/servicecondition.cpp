/*
 * Turns the condition of a hosted layer into one that means the same to the readers of a local
 * table. Both entry points parse the text, let mindLetters replace LIKE by GLOB, ask
 * PlainConditions about the result with the table's fields at hand, and write the expression out
 * again. They differ in strictness: definitionQueryHere wants each part to be plain, while
 * conditionHere turns down only comparisons that depend on the order of texts.
 */
#include "src/server/hosted/servicecondition.h"

#include <algorithm>

#include "platform/com/answer.h"
#include "platform/com/elements.h"
#include "platform/geodatabase/condition.h"
#include "platform/geodatabase/fieldvalue.h"
#include "platform/os/utf8.h"
#include "platform/text/bstring.h"

namespace qiro {
namespace {

using store::Expression;
using store::Operator;
using Kind = Expression::Kind;

// A pattern of LIKE as one of GLOB, which minds letter case. Nothing for one that ends within a sign.
std::optional<std::wstring> globOf(const std::wstring& pattern, wchar_t escape) {
  // With a backslash as escape, "100\%_*" becomes "100%?[*]": the escaped percent sign is itself,
  // the underscore is any one sign, and the star loses its meaning within brackets.
  std::wstring glob;
  for (std::size_t i = 0; i < pattern.size(); ++i) {
    const bool isEscaped = escape != 0 && pattern[i] == escape;
    // The escape itself is skipped here; one at the very end has nothing to escape, so there is no
    // pattern.
    if (isEscaped && ++i == pattern.size()) return {};
    const wchar_t c = pattern[i];
    if (!isEscaped && (c == L'%' || c == L'_'))
      glob += c == L'%' ? L'*' : L'?';
    else if (c == L'*' || c == L'?' || c == L'[')
      glob += std::wstring(L"[") + c + L"]";
    else
      glob += c;
  }
  return glob;
}

void mindLetters(Expression& part) {
  // Goes through the whole tree, as a LIKE may stand beneath AND, OR or NOT.
  for (Expression& inner : part.parts) mindLetters(inner);
  if (part.kind != Kind::operation || part.operation != Operator::like) return;
  const bool hasEscape = part.parts.size() > 2;
  // Only a pattern written out can be translated. One from a column stays LIKE, which has() does
  // not accept.
  if (part.parts[1].kind != Kind::text || (hasEscape && part.parts[2].kind != Kind::text)) return;
  const std::wstring escape = hasEscape ? part.parts[2].text : L"\\";  // as the database has it
  // An empty escape yields the closing zero of its text, which globOf takes as "no escape"; more
  // than one sign is no escape at all.
  const auto glob = escape.size() > 1 ? std::nullopt : globOf(part.parts[1].text, escape.c_str()[0]);
  if (!glob) return;
  part.operation = Operator::glob;
  // The escape is used up by now, and GLOB takes just the value and the pattern.
  part.parts.resize(2);
  part.parts[1].text = *glob;
}

std::wstring written(const Expression& condition) { return fromUtf8(sqlOf(condition, store::Dialect())); }

// Fields compared with values of their own kind, and what AND, OR and NOT make of that: no two databases
// differ there.
class PlainConditions {
 public:
  explicit PlainConditions(ITable& table) {
    ComPtr<IFields> fields;
    check(table.get_Fields(fields.out()));
    for (const ComPtr<IField>& field : elementsOf(fields)) {
      BString name;
      auto type = qiroFieldTypeUnknown;
      check(field->get_Name(name.out()));
      check(field->get_Type(&type));
      // holdsTruth goes before the type: a field that it accepts is a truth, whatever its type
      // says.
      fields_.emplace_back(std::wstring(name.view()), holdsTruth(field.get()) ? Sort::truth : sortOf(type));
    }
  }

  // True when the whole tree is plain. An empty condition is, and a lone value only if it is a
  // truth; an operation not named here makes the whole condition fail, as a LIKE left by
  // mindLetters does.
  bool has(const Expression& part) const {
    if (part.kind == Kind::none) return true;
    if (part.kind != Kind::operation) return sortOf(part) == Sort::truth;
    switch (part.operation) {
      case Operator::anyOf:
      case Operator::allOf:
      case Operator::no:
        return std::ranges::all_of(part.parts, [&](const Expression& each) { return has(each); });
      case Operator::isNull:
        return part.parts[0].kind == Kind::column && fieldOf(part.parts[0]);
      case Operator::glob:
        return sortOf(part.parts[0]) == Sort::text;
      case Operator::equal:
      case Operator::unequal:
      case Operator::inList:
        // A text field compared with 5 has no common sort and is left to the database, which may
        // convert either side.
        return commonSort(part) != Sort::other;
      case Operator::less:
      case Operator::atMost:
      case Operator::more:
      case Operator::atLeast:
      case Operator::between:  // the order of texts is the database's own
        return commonSort(part) == Sort::number || commonSort(part) == Sort::date;
      default:
        return false;
    }
  }

  // Looks for one comparison by order, at any depth, that has a text and neither number nor date
  // beside it. A text field below 'M' is such a one; a number field above '5' is not.
  bool ordersTexts(const Expression& part) const {
    if (std::ranges::any_of(part.parts, [&](const Expression& each) { return ordersTexts(each); }))
      return true;
    constexpr Operator kOrders[] = {Operator::less, Operator::atMost, Operator::more, Operator::atLeast,
                                    Operator::between};
    if (part.kind != Kind::operation || std::ranges::count(kOrders, part.operation) == 0) return false;
    const auto has = [&](Sort sort) {
      return std::ranges::any_of(part.parts, [&](const Expression& each) { return sortOf(each) == sort; });
    };
    return has(Sort::text) && !has(Sort::number) &&
           !has(Sort::date);  // beside those a text means one of them
  }

 private:
  enum class Sort : std::uint8_t { other, number, text, date, truth };

  struct Field {
    std::wstring name;
    Sort sort;
  };

  static Sort sortOf(qiroFieldType type) {
    // Counts on the numeric types standing first in the enumeration, up to Double.
    if (type <= qiroFieldTypeDouble || type == qiroFieldTypeOID) return Sort::number;
    return type == qiroFieldTypeString ? Sort::text : type == qiroFieldTypeDate ? Sort::date : Sort::other;
  }
  // Names without quotes are small letters for the database: of two that differ in these alone, it may mean
  // the other one.
  const Field* fieldOf(const Expression& column) const {
    // Compares just the last part of a qualified name. Null means unknown as well as ambiguous,
    // and both end as Sort::other.
    const Field* found = nullptr;
    for (const Field& field : fields_) {
      if (!equalNoCase(field.name, column.name.back())) continue;
      if (found) return nullptr;
      found = &field;
    }
    return found;
  }
  Sort sortOf(const Expression& value) const {
    if (value.kind == Kind::number) return Sort::number;
    if (value.kind == Kind::text) return Sort::text;
    if (value.kind == Kind::date) return Sort::date;
    if (value.kind == Kind::truth) return Sort::truth;
    // A minus sign does not change the sort: -5 is a number like 5.
    if (value.kind == Kind::operation && value.operation == Operator::minus) return sortOf(value.parts[0]);
    const Field* const field = value.kind == Kind::column ? fieldOf(value) : nullptr;
    return field ? field->sort : Sort::other;
  }
  // The sort that all operands share, such as the value and each entry of an IN list; other as
  // soon as one differs.
  Sort commonSort(const Expression& comparison) const {
    const Sort first = sortOf(comparison.parts[0]);
    const auto isSame = [&](const Expression& each) { return sortOf(each) == first; };
    return std::ranges::all_of(comparison.parts, isSame) ? first : Sort::other;
  }

  std::vector<Field> fields_;
};

}  // namespace

std::optional<std::wstring> definitionQueryHere(const std::wstring& query, ITable& table) {
  try {
    Expression condition = store::parsedCondition(query);
    // Must come before has(), which accepts GLOB but no LIKE.
    mindLetters(condition);
    if (!PlainConditions(table).has(condition)) return {};
    return written(condition);
  } catch (const Failure&) {
    return {};  // it is in the words of the database
  }
}

std::optional<std::wstring> conditionHere(const std::wstring& condition, ITable& table) {
  // Unlike above, a Failure of the parser goes on to the caller here: nothing returned means only
  // that the order of texts matters.
  Expression parsed = store::parsedCondition(condition);
  mindLetters(parsed);
  if (PlainConditions(table).ordersTexts(parsed)) return {};
  return written(parsed);
}

}  // namespace qiro
