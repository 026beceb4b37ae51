/*
 * Answers properties such as Title or Tags from a dataset's XML metadata. The property name is
 * mapped to an element path, the metadata text is loaded into a fresh property set, and the texts
 * found under the path are joined. isDocumentation consults the same map without opening any data,
 * so both functions agree on which names count.
 */
#include "src/scripting/describe/documentation.h"

#include "platform/com/createinstance.h"
#include "platform/geodatabase/dataset.h"
#include "platform/objects/xmlpropertyset.h"
#include "platform/text/string.h"
#include "platform/text/variantvalue.h"

namespace qiro {
namespace {

// Elements by their short names in ISO 19115.
constexpr struct {
  const wchar_t* property;
  const wchar_t* element;
} kTexts[] = {
    {L"Title", L"dataIdInfo/idCitation/resTitle"},
    {L"Summary", L"dataIdInfo/idPurp"},
    {L"Subject", L"dataIdInfo/idPurp"},
    {L"Description", L"dataIdInfo/idAbs"},
    {L"Comments", L"dataIdInfo/idAbs"},
    {L"Tags", L"dataIdInfo/descKeys/keyword"},
    {L"Keywords", L"dataIdInfo/descKeys/keyword"},
    {L"Category", L"dataIdInfo/tpCat"},
    {L"Author", L"dataIdInfo/idPoC/rpIndName"},
    {L"Owner", L"dataIdInfo/idPoC/rpIndName"},
    {L"Credits", L"dataIdInfo/idCredit"},
};

const wchar_t* elementOf(const wchar_t* property) {
  for (const auto& text : kTexts)
    if (String(property).CompareNoCase(text.property) == 0) return text.element;
  return nullptr;
}

// An element may come several times, as keywords do. The document is our own copy: what was read is taken
// out, and the next one shows.
String allTexts(IPropertySet* document, const wchar_t* element) {
  String all;
  // The first read that fails ends the loop, so an element that is not there gives an empty text.
  // Keywords roads and rivers come out as "roads, rivers".
  for (Variant text; SUCCEEDED(document->GetProperty(element, text.out()));) {
    if (!all.IsEmpty()) all += L", ";
    all += text.text();
    // If the removal failed and the loop went on, it would read the same element forever.
    if (FAILED(document->RemoveProperty(element))) break;
  }
  return all;
}

}  // namespace

bool isDocumentation(const wchar_t* property) { return elementOf(property) != nullptr; }

HRESULT describeDocumentation(IUnknown* dataset, const wchar_t* property, VARIANT* value) {
  const wchar_t* const element = elementOf(property);
  const auto access = query<IMetadataAccess>(dataset);
  const auto document = create<IXmlPropertySet>(CLSID_XmlPropertySet);
  BString xml;
  // Each of these exits comes before value is written, so describeData can still let the object
  // answer for itself.
  if (!element || !access || !document || FAILED(access->get_Metadata(xml.out())) || !xml.c_str() ||
      !*xml.c_str() || FAILED(document->SetXml(xml)))
    return S_FALSE;
  return Variant(allTexts(query<IPropertySet>(document).get(), element)).copyTo(value);
}

}  // namespace qiro
