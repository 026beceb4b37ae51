#include "src/consolidation/maps/fieldsearch.h"

#include <algorithm>
#include <regex>

#include "platform/com/answer.h"
#include "platform/text/bstring.h"

namespace qiro::consolidation {
namespace {

// Signs that names of tables do not have, and those that do not begin them.
constexpr std::wstring_view kForbidden = L" `~@#$%^&*()-+=|\\,<>?/{}!'[]:;";
constexpr std::wstring_view kForbiddenFirst = L" 0123456789`~@#$%^&*()-+=|\\,<>?/{}.!'[]:;";

struct GeometryName {
  const wchar_t *pattern, *field;
};
const GeometryName kFunctions[] = {
    {LR"((?:DB2GSE\.)?\bST_Area\(([^)]*)\))", L"$1_Area"},
    {LR"((?:DB2GSE\.PldLength|\bST_Length)\(([^)]*)\))", L"$1_Length"},
    {LR"(\bZEQ_Area\(([^)]*)\))", L"$1_Area"},
    {LR"(\bZEQ_Length\(([^)]*)\))", L"$1_Length"},
    {LR"(\.STArea\(\))", L"_Area"},
    {LR"(\.STLength\(\))", L"_Length"},
};

// SHAPE.AREA and SHAPE.LEN, unless that is a field of the user's own.
std::wstring withDottedFields(const std::wstring& text,
                              const std::function<bool(const String&)>& isAttribute) {
  static const std::wregex kDotted(LR"(([\w.]*\w)\.(area|length|len)\b(?![@!(]))", std::regex::icase);
  std::wstring result;
  auto last = text.begin();
  for (std::wsregex_iterator it(text.begin(), text.end(), kDotted), end; it != end; ++it) {
    const bool isArea = equalNoCase((*it)[2].str(), L"area");
    const bool stays = isAttribute && isAttribute(it->str().c_str());
    result.append(last, (*it)[0].first);
    result += stays ? it->str() : (*it)[1].str() + (isArea ? L"_area" : L"_length");
    last = (*it)[0].second;
  }
  return result.append(last, text.end());
}

String comparable(String name) {
  name.MakeLower();
  name.Replace(L' ', L'_');
  name.Replace(L'-', L'_');
  return name;
}

}  // namespace

String withGeometryFields(const String& text, const std::function<bool(const String& name)>& isAttribute) {
  std::wstring result;
  for (std::wstring_view rest = text.view(); !rest.empty();) {
    const std::size_t quote = std::min(rest.find(L'\''), rest.size());
    std::wstring part(rest.substr(0, quote));
    for (const GeometryName& name : kFunctions)
      part = std::regex_replace(part, std::wregex(name.pattern, std::regex::icase), name.field);
    result += withDottedFields(part, isAttribute);
    rest.remove_prefix(quote);
    const std::size_t end = rest.empty() ? 0 : std::min(rest.find(L'\'', 1), rest.size() - 1) + 1;
    result += rest.substr(0, end);
    rest.remove_prefix(end);
  }
  return String(result);
}

String nameAfterCopying(const String& given, bool isFromDatabase) {
  String name = isFromDatabase ? withGeometryFields(given) : given;
  const int dot = name.ReverseFind(L'.');
  if (dot >= 0) {
    String table = name.Left(dot);
    table = table.Mid(table.ReverseFind(L'.') + 1);
    for (const wchar_t c : kForbidden) table.Replace(c, L'_');
    const bool isBad = !table.IsEmpty() && kForbiddenFirst.find(table.view()[0]) != std::wstring_view::npos;
    name = (isBad ? L"a" : L"") + table + name.Mid(dot);
  }
  name.MakeLower();
  return name;
}

std::optional<String> findField(IFields& fields, const String& given, bool isFromDatabase) {
  const String name = comparable(isFromDatabase ? withGeometryFields(given) : given);
  const String last = name.Mid(name.ReverseFind(L'.') + 1);
  std::int32_t count = 0;
  std::optional<String> found;
  check(fields.get_FieldCount(&count));
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<IField> field;
    BString own;
    check(fields.get_Field(i, field.out()));
    check(field->get_Name(own.out()));
    const String each = comparable(own.c_str());
    if (each == name) return String(own.c_str());
    if (!found && each == last) found = own.c_str();
  }
  return found;
}

}  // namespace qiro::consolidation
