// Fields that a database derives from the shapes, and lists of chosen fields.
#include <algorithm>

#include "qiro/toolbase/gpfunctionbase.h"
#include "src/outputs/fieldlists.h"

namespace qiro {
namespace {

using namespace outputs;

// What databases call the area and the length that they derive from a shape field: joined to its name,
// or around it.
// clang-format off
constexpr const wchar_t* derivedSuffixes[] = {
    L"_Area", L".Area", L"..Area()", L"__Area()",
    L"__Area__", L"_Length", L".Len", L"_Len",
    L"..Length()", L"__Length()", L"__Length__", L"ZEQ_Length",
    L"ZEQ_Area", L".ZEQ_Length()", L".ZEQ_Area()", L"ZEQLength",
    L"ZEQArea", L".ZEQLength()", L".ZEQArea()", L"..ST_Area()",
    L"ST_Area", L"ST_Length", L".ST_Area()", L".ST_Length()",
    L"STArea", L"STLength", L".STArea()", L".STLength()",
    L"..PldLength()", L"DB2GSE.ST_Area", L"DB2GSE.PldLength", L"st_perimeter",
};
// clang-format on

}  // namespace

bool GPFunctionBase::IsGeometryAttribute(IField* field, const wchar_t* shapeFieldName) {
  const String name = nameOf(field);
  const int dot = name.Find(L'.');
  const int qualifier = dot >= 0 ? dot : name.Find(L':');
  const String bare = qualifier >= 0 ? name.Mid(qualifier + 1) : String();
  const auto is = [&](const String& derived) {
    return name.CompareNoCase(derived) == 0 || (!bare.IsEmpty() && bare.CompareNoCase(derived) == 0);
  };
  return std::ranges::any_of(derivedSuffixes, [&](const wchar_t* suffix) {
    return is(String::formatted(L"%s%s", shapeFieldName, suffix)) ||
           is(String::formatted(L"%s(%s)", suffix, shapeFieldName));
  });
}

bool GPFunctionBase::TestFieldIndex(std::int32_t count, const std::int32_t* indexes, std::int32_t index) {
  return count == 0 ||
         (count > 0 && indexes && std::find(indexes, indexes + count, index) != indexes + count);
}

}  // namespace qiro
