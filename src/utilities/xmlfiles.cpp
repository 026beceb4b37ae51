#include "qiro/utilities/xmlfiles.h"

#include "platform/com/answer.h"
#include "platform/com/classid.h"
#include "platform/com/createinstance.h"
#include "platform/objects/xmlpropertyset.h"
#include "platform/os/files.h"
#include "platform/text/variantvalue.h"
#include "platform/xml/serializer.h"

namespace qiro::GeoprocessingUtil {
namespace {

constexpr std::wstring_view kReserved = L" .,?/\\'\";:{}[]|~`!#$%^&*()=+-@";

void addChild(IXmlPropertySetTree* tree, IXmlElement* parent, const wchar_t* name, const Variant& value) {
  ComPtr<IXmlElement> element;
  check(tree->AddElement(name, parent, -1, element.out()));
  check(tree->SetElementValue(element.get(), value));
}

}  // namespace

void WriteObjectToXmlFile(IUnknown* object, const wchar_t* file) {
  std::string bytes;
  if (object && file && SUCCEEDED(objectToXmlBytes(object, L"Object", bytes))) writeFileWhole(file, bytes);
}

HRESULT ReadObjectFromXmlFile(const wchar_t* file, IUnknown** object) {
  if (!object) return E_POINTER;
  *object = nullptr;
  std::string bytes;
  if (!file || !readFile(file, bytes)) return E_FAIL;
  return objectFromXmlBytes(bytes, object);
}

HRESULT WriteXMLSupport(const wchar_t* file) {
  const auto tree = create<IXmlPropertySetTree>(CLSID_XmlPropertySet);
  if (!tree) return S_FALSE;
  return answer([&] {
    ComPtr<IXmlElement> root;
    check(query<IPersistStreamInit>(tree)->InitNew());
    check(tree->get_Root(root.out()));
    for (const XmlType& type : registeredXmlTypes()) {
      if (type.classId == GUID{}) return S_FALSE;
      ComPtr<IXmlElement> element;
      Variant classId;
      check(tree->AddElement(L"Type", root.get(), -1, element.out()));
      check(makeUid(type.classId)->get_Value(classId.out()));
      addChild(tree.get(), element.get(), L"Name", Variant(std::wstring_view(type.name)));
      addChild(tree.get(), element.get(), L"Namespace", Variant(std::wstring_view(type.typeNamespace)));
      addChild(tree.get(), element.get(), L"CLSID", classId);
    }
    return query<IXmlPropertySet>(tree)->SaveAsFile(L"", L"", L"", file);
  });
}

HRESULT ReplaceReservedChars(const wchar_t* text, BSTR* result) {
  std::wstring clean = text ? text : L"";
  for (wchar_t& c : clean) {
    if (kReserved.find(c) != std::wstring_view::npos) c = L'_';
  }
  return answerText(clean, result);
}

}  // namespace qiro::GeoprocessingUtil
