#include "platform/geodatabase/meantfield.h"

#include "platform/com/answer.h"
#include "platform/text/bstring.h"

namespace qiro {
namespace {

// How many parts two names have in common, from their ends on.
int commonParts(std::wstring_view a, std::wstring_view b) {
  for (int count = 0;; ++count) {
    const std::size_t dotA = a.rfind(L'.'), dotB = b.rfind(L'.');
    const auto last = [](std::wstring_view name, std::size_t dot) {
      return dot == name.npos ? name : name.substr(dot + 1);
    };
    if (!equalNoCase(last(a, dotA), last(b, dotB))) return count;
    if (dotA == a.npos || dotB == b.npos) return count + 1;
    a = a.substr(0, dotA), b = b.substr(0, dotB);
  }
}

}  // namespace

std::int32_t meantField(IFields& fields, const String& name) {
  std::int32_t found = -1, count = 0;
  check(fields.FindField(name, &found));
  if (found >= 0 || name.IsEmpty()) return found;
  check(fields.get_FieldCount(&count));
  for (std::int32_t i = 0, most = 0; i < count; ++i) {
    ComPtr<IField> field;
    BString own;
    check(fields.get_Field(i, field.out()));
    check(field->get_Name(own.out()));
    const int common = commonParts(own.view(), name.view());
    if (common > most) most = common, found = i;
  }
  return found;
}

}  // namespace qiro
