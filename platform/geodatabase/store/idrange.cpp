/*
 * Narrows a condition to one span of ids, so that a reader can pass over the rows outside it.
 * idsWithin walks down the tree of the condition: comparisons of the id field with numbers give
 * spans, and both and either put these together on the way up. What it can't interpret counts as
 * all ids, so the span may be too wide.
 */
#include "platform/geodatabase/store/idrange.h"

#include <algorithm>
#include <optional>

#include "platform/text/numbers.h"

namespace qiro::store {
namespace {

using Kind = Expression::Kind;

// Changes nothing in either, as all ids change nothing in both: alternatives and lists start from
// it.
constexpr IdRange kNone{std::numeric_limits<double>::infinity(), -std::numeric_limits<double>::infinity()};

IdRange both(const IdRange& a, const IdRange& b) {
  return {std::max(a.first, b.first), std::min(a.last, b.last)};
}
// One span can't have a gap: 1 to 3 or 8 to 9 gives 1 to 9. An empty one such as 9 to 3 is left
// out, as its ends would stretch the other.
IdRange either(const IdRange& a, const IdRange& b) {
  if (a.first > a.last) return b;
  if (b.first > b.last) return a;
  return {std::min(a.first, b.first), std::max(a.last, b.last)};
}

std::optional<double> numberOf(const Expression& value) {
  if (value.kind != Kind::number) return {};
  return leadingNumber(value.text.c_str());
}

// What `id OPERATION number` says; all ids for other operations.
IdRange comparedWith(Operator operation, double number) {
  switch (operation) {
    case Operator::equal:
    case Operator::same:
      return {number, number};
    // The bound stays in for less, too: the span is then one id wider than needed, which is
    // allowed.
    case Operator::less:
    case Operator::atMost:
      return {.last = number};
    case Operator::more:
    case Operator::atLeast:
      return {.first = number};
    default:
      return {};
  }
}

// Swaps the sides: 100 < id becomes id > 100. Whether the bound itself belongs is dropped, as
// comparedWith makes no difference there.
Operator turned(Operator operation) {
  switch (operation) {
    case Operator::less:
    case Operator::atMost:
      return Operator::more;
    case Operator::more:
    case Operator::atLeast:
      return Operator::less;
    default:
      return operation;
  }
}

}  // namespace

IdRange idsWithin(const Expression& condition, std::wstring_view idField) {
  if (condition.kind != Kind::operation || condition.parts.empty()) return {};
  const std::vector<Expression>& parts = condition.parts;
  const auto isId = [&](const Expression& part) {
    // Only the last piece of the name counts, whatever table stands before it.
    return part.kind == Kind::column && equalNoCase(part.name.back(), idField);
  };
  switch (condition.operation) {
    case Operator::allOf: {
      IdRange all;
      // A part that says nothing of ids leaves the span as it is here; in anyOf it widens it to
      // all ids.
      for (const Expression& part : parts) all = both(all, idsWithin(part, idField));
      return all;
    }
    case Operator::anyOf: {
      IdRange any = kNone;
      for (const Expression& part : parts) any = either(any, idsWithin(part, idField));
      return any;
    }
    case Operator::between: {
      const auto lowest = numberOf(parts[1]), highest = numberOf(parts[2]);
      return isId(parts[0]) && lowest && highest ? IdRange{*lowest, *highest} : IdRange{};
    }
    case Operator::inList: {
      IdRange any = kNone;
      if (!isId(parts[0])) return {};
      for (std::size_t i = 1; i < parts.size(); ++i) {
        const auto number = numberOf(parts[i]);
        // An item that is no plain number might be any id, so the whole list says nothing.
        if (!number) return {};
        any = either(any, {*number, *number});
      }
      return any;
    }
    default:
      break;
  }
  if (parts.size() != 2) return {};
  if (const auto number = numberOf(parts[1]); number && isId(parts[0]))
    return comparedWith(condition.operation, *number);
  if (const auto number = numberOf(parts[0]); number && isId(parts[1]))
    return comparedWith(turned(condition.operation), *number);
  return {};
}

}  // namespace qiro::store
