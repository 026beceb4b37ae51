/*
 * Turns conditions and orders from senders who see only some fields into SQL that names just those
 * fields. The text is parsed and refused if it holds a query; then a typed form is searched for
 * texts read as dates, and the SQL is written from the parsed form through ShownFields. Each
 * refusal is a Failure thrown before any SQL is returned.
 */
#include "platform/geodatabase/store/outsidecondition.h"

#include "platform/geodatabase/store/conditioncost.h"
#include "platform/geodatabase/store/typedcondition.h"
#include "platform/os/utf8.h"

namespace qiro::store {
namespace {

class ShownFields final : public Dialect {
 public:
  explicit ShownFields(const TableInfo& shown) : shown_(shown) {}

  std::string column(const std::vector<std::wstring>& name, std::span<const TableUse> around) const override {
    // Both the lookup and the message use the sender's spelling, while the SQL gets the name as
    // the table has it.
    const std::int32_t at = shown_.meant(dotted(name));
    if (at < 0) throw Failure{E_INVALIDARG, L"There is no field '" + dotted(name) + L"'."};
    return Dialect::column({shown_.fields[static_cast<std::size_t>(at)].name}, around);
  }

 private:
  const TableInfo& shown_;
};

void refuseQueries(const Expression& condition) {
  forEachPart(condition, [](const Expression& part) {
    if (!part.query.empty())
      throw Failure{E_INVALIDARG, L"A condition from outside has no query of its own."};
  });
}

// Where a text is no date, the refusal tells it: also that of a row which the sender does not see.
void refuseReadTexts(const Expression& typed) {
  const auto refuseText = [](const Expression& part) {
    if (part.kind == Expression::Kind::column && part.valueType == ValueType::text)
      throw Failure{E_INVALIDARG,
                    L"A condition from outside compares no texts with dates: '" + part.name.back() + L"'."};
  };
  // Looks at whatever lies inside a kMomentIn call, at any depth, so a text column wrapped in
  // another expression is found too.
  forEachPart(typed, [&](const Expression& part) {
    if (part.kind == Expression::Kind::call && part.text == kMomentIn) forEachPart(part, refuseText);
  });
}

}  // namespace

void requireHarmless(std::wstring_view condition) {
  Expression parsed;
  try {
    parsed = parsedCondition(condition);
  } catch (const Failure&) {
    // What cannot be parsed passes here, whereas conditionOver lets that failure through to its
    // caller.
    return;
  }
  refuseQueries(parsed);
  refuseCostly(parsed);
}

std::wstring conditionOver(const TableInfo& shown, std::wstring_view condition) {
  const Expression parsed = parsedCondition(condition);
  refuseQueries(parsed);
  // The typed form serves this check alone; the SQL below comes from the parsed one.
  refuseReadTexts(typedCondition(condition, shown));
  return fromUtf8(sqlOf(parsed, ShownFields(shown)));
}

std::wstring orderOver(const TableInfo& shown, std::wstring_view order) {
  const std::vector<OrderTerm> terms = parsedOrder(order);
  for (const OrderTerm& term : terms) refuseQueries(term.value);
  for (const OrderTerm& term : typedOrder(order, shown)) refuseReadTexts(term.value);
  return fromUtf8(sqlOf(terms, ShownFields(shown)));
}

}  // namespace qiro::store
