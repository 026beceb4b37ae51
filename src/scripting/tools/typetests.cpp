/*
 * Tells which family of data types a tool parameter's type belongs to, and looks up the new
 * variable held by a matching script finding. The type tests share isOfFamily, which looks through
 * composite and list types before it asks the type itself.
 */
#include "qiro/scripting/typetests.h"

#include "platform/com/elements.h"
#include "platform/gp/scripting.h"
#include "platform/text/bstring.h"

namespace qiro::GeoprocessingUtil {
namespace {

template <class... Marks>
bool isOfFamily(IGPDataType* type) {
  // A composite fits as soon as one member fits; if none does, its own interfaces are still asked
  // below.
  if (const auto composite = query<IGPCompositeDataType>(type)) {
    for (const ComPtr<IGPDataType>& member : elementsOf(composite)) {
      if (isOfFamily<Marks...>(member.get())) return true;
    }
  }
  // A list is judged by its member type alone and does not reach the last line.
  if (const auto list = query<IGPMultiValueType>(type)) {
    ComPtr<IGPDataType> member;
    return SUCCEEDED(list->get_MemberDataType(member.out())) && isOfFamily<Marks...>(member.get());
  }
  return (static_cast<bool>(query<Marks>(type)) || ...);
}

}  // namespace

bool IsExpressionDataType(IGPDataType* type) { return isOfFamily<IGPExpressionType>(type); }
bool IsFieldDataType(IGPDataType* type) { return isOfFamily<IGPFieldType>(type); }
bool IsLayerOrTableViewType(IGPDataType* type) { return isOfFamily<IGPLayerType, IGPTableViewType>(type); }

bool FindVariable(const wchar_t* name, IArray* findings, BSTR* value) {
  constexpr std::int32_t kVariable = -1;
  if (!findings || !value) return false;
  *value = nullptr;
  for (const auto& finding : elementsOf<IScriptFinding>(findings)) {
    std::int32_t length = 0;
    BString text;
    // A length of -1 marks the findings that count here; the first one whose text equals the name
    // decides the answer.
    if (finding && SUCCEEDED(finding->get_Length(&length)) && length == kVariable &&
        SUCCEEDED(finding->get_Text(text.out())) && text == BString(name))
      return SUCCEEDED(finding->get_NewVariable(value));
  }
  return false;
}

}  // namespace qiro::GeoprocessingUtil
