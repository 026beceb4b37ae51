#include "platform/geodatabase/store/outsidecondition.h"

#include "platform/os/utf8.h"

namespace qiro::store {
namespace {

class ShownFields final : public Dialect {
 public:
  explicit ShownFields(const TableInfo& shown) : shown_(shown) {}

  std::string column(const std::vector<std::wstring>& name, std::span<const TableUse> around) const override {
    const std::int32_t at = shown_.find(name.back());
    if (at < 0) throw Failure{E_INVALIDARG, L"There is no field '" + name.back() + L"'."};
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

}  // namespace

bool hasQuery(std::wstring_view condition) {
  bool found = false;
  try {
    forEachPart(parsedCondition(condition),
                [&](const Expression& part) { found = found || !part.query.empty(); });
  } catch (const Failure&) {
    return false;
  }
  return found;
}

std::wstring conditionOver(const TableInfo& shown, std::wstring_view condition) {
  const Expression parsed = parsedCondition(condition);
  refuseQueries(parsed);
  return fromUtf8(sqlOf(parsed, ShownFields(shown)));
}

std::wstring orderOver(const TableInfo& shown, std::wstring_view order) {
  const std::vector<OrderTerm> terms = parsedOrder(order);
  for (const OrderTerm& term : terms) refuseQueries(term.value);
  return fromUtf8(sqlOf(terms, ShownFields(shown)));
}

}  // namespace qiro::store
