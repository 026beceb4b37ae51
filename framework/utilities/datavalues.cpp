// Values and elements that stand for data, made from paths, texts and names.
#include "framework/utilities/catalog.h"
#include "framework/utilities/elements.h"
#include "framework/utilities/gputilities.h"
#include "platform/geodatabase/clientwords.h"
#include "platform/gp/gpdatatype.h"
#include "platform/gp/gpvalue.h"
#include "platform/os/files.h"
#include "platform/text/texttools.h"

namespace qiro {
namespace {

// A parameter may take data or something else: what names no data is that, whichever type comes first.
ComPtr<IGPValue> valueBesideData(GPUtilities& utilities, IGPDataType* type, const String& text) {
  // A type that is no composite leaves the count at 0, so the loop does not run and the answer is
  // null.
  const auto choice = query<IGPCompositeDataType>(type);
  std::int32_t count = 0;
  ComPtr<IGPValue> value;
  if (choice) choice->get_Count(&count);
  for (std::int32_t i = 0; i < count && !value; ++i) {
    ComPtr<IGPDataType> member;
    VARIANT_BOOL isData = VARIANT_FALSE;
    choice->get_DataType(i, member.out());
    // A null member is passed over here too, since IsDatasetType answers E_POINTER for it; the
    // call below relies on that.
    if (FAILED(utilities.IsDatasetType(member.get(), &isData)) || isData) continue;
    // S_FALSE counts as a refusal like a failure: what was made is dropped, and the next member
    // gets the text.
    if (member->CreateValue(text, value.out()) != S_OK) value.reset();
  }
  return value;
}

}  // namespace

// Tries a known table view, a known layer, an element made from the path, a member type that is
// not data, and last the type's own reading of the text. The first three must pass acceptsValue
// before they are returned.
HRESULT GPUtilities::MakeValueForType(const wchar_t* given, IGPDataType* type, IGPValue** value) {
  if (!value) return E_POINTER;
  *value = nullptr;
  const String text = textOfPiece(given);
  // Empty text is no error: a type is asked for a value without text, and without a type the
  // answer is S_FALSE with a null value.
  if (text.IsEmpty()) return type ? type->CreateValue(nullptr, value) : S_FALSE;

  VARIANT_BOOL namesData = VARIANT_TRUE;
  if (type) RETURN_IF_FAILED(IsDatasetType(type, &namesData));
  // IsDatasetType judges a list by its members, so a list of feature classes gets here with
  // namesData set. Its text may hold several names and has to reach CreateValue whole.
  if (namesData && !query<IGPMultiValueType>(type)) {
    ComPtr<IGPValue> known;
    RETURN_IF_FAILED(FindTableView(text, nullptr, known.out()));
    if (known && !acceptsValue(type, known.get()))  // a table that is called like a layer
      RETURN_IF_FAILED(FindLayer(text, nullptr, known.out()));
    if (!known || !acceptsValue(type, known.get())) {
      ComPtr<IDataElement> element;
      MakeDataElement(text, type, element.out());
      known = query<IGPValue>(element);
      keepWords(known.get(), text);
    }
    if (known && acceptsValue(type, known.get())) return known.copyTo(value);
    if (const auto other = valueBesideData(*this, type, text)) return other.copyTo(value);
  }
  const auto any = type ? ComPtr<IGPDataType>(type) : dataTypeByName(L"GPString");
  // The quotes of a list are those of its members.
  const bool hasMembers = query<IGPMultiValueType>(type) || query<IGPValueTableType>(type);
  return any ? any->CreateValue(hasMembers ? given : text.c_str(), value) : E_FAIL;
}

HRESULT GPUtilities::MakeDataElement(const wchar_t* path, IGPDataType* type, IDataElement** element) {
  if (!element) return E_POINTER;
  *element = nullptr;
  const Place place = Place::at(path, currentWorkspace());
  const String full = place.path();
  RETURN_IF_FAILED(ClientWords::refuse(place));
  const auto name = place.existing();
  if (!name) return E_FAIL;
  const auto found = elementOfName(name.get());
  if (found && acceptsValue(type, query<IGPValue>(found).get())) return found.copyTo(element);
  // A table in a text file is a file too, when that is what the caller asks for.
  ComPtr<IGPValue> value;
  // Reached when no element could be made, or when its kind does not suit the type. Without a type
  // there is nothing to make a file value from.
  if (!type || !FileExists(full.view())) return E_FAIL;
  RETURN_IF_FAILED(type->CreateValue(full, value.out()));
  // The type may make something other than a file from the same path, and that is not handed out
  // as an element.
  const auto file = query<IDEFile>(value) ? query<IDataElement>(value) : nullptr;
  return file ? file.copyTo(element) : E_FAIL;
}
HRESULT GPUtilities::MakeDataElementFromName(IName* name, IDataElement** element) {
  return elementOfName(name).copyTo(element);
}
HRESULT GPUtilities::MakeValueFromName(IName* name, IGPValue** value) {
  return query<IGPValue>(elementOfName(name)).copyTo(value);
}

HRESULT GPUtilities::IsDatasetType(IGPDataType* type, VARIANT_BOOL* answer) {
  if (!type || !answer) return E_POINTER;
  ComPtr<IGPDataType> plain(type);
  if (const auto list = query<IGPMultiValueType>(type)) list->get_MemberDataType(plain.out());
  const String name = dataTypeName(plain.get());
  bool data = name.StartsWithNoCase(L"DE") || query<IGPLayerType>(plain) || query<IGPTableViewType>(plain) ||
              query<IDEGeoDatasetType>(plain);
  if (const auto choice = query<IGPCompositeDataType>(plain)) {
    std::int32_t count = 0;
    choice->get_Count(&count);
    // One data member is enough: for GPString beside DEFeatureClass the first gives false, the
    // second true, and the loop ends.
    for (std::int32_t i = 0; i < count && !data; ++i) {
      ComPtr<IGPDataType> member;
      VARIANT_BOOL one = VARIANT_FALSE;
      if (SUCCEEDED(choice->get_DataType(i, member.out())) && member) IsDatasetType(member.get(), &one);
      data = one != VARIANT_FALSE;
    }
  }
  *answer = data ? VARIANT_TRUE : VARIANT_FALSE;
  return S_OK;
}

}  // namespace qiro
