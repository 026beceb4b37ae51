#include "platform/geodatabase/store/outsidecondition.h"

#include <algorithm>

#include "platform/base/characters.h"

namespace qiro::store {

void refuseHidden(const Expression& condition, const std::vector<FieldInfo>& fields) {
  forEachPart(condition, [&](const Expression& part) {
    if (!part.query.empty())
      throw Failure{E_INVALIDARG, L"A condition from outside has no query of its own."};
    if (part.kind != Expression::Kind::column) return;
    const std::wstring& name = part.name.back();
    if (std::ranges::none_of(fields, [&](const FieldInfo& field) { return equalNoCase(field.name, name); }))
      throw Failure{E_INVALIDARG, L"There is no field '" + name + L"'."};
  });
}

}  // namespace qiro::store
