/*
 * Passes metadata between XML text and property sets for objects that keep them as text, and reads
 * and writes such text in a file beside the data. The object's own text methods do the storing for
 * the property sets.
 */
#include "platform/geodatabase/metadata.h"

#include "platform/com/createinstance.h"
#include "platform/datafiles/ownfiles.h"
#include "platform/os/filerights.h"
#include "platform/os/files.h"
#include "platform/os/utf8.h"
#include "platform/text/bstring.h"
#include "platform/xml/document.h"

namespace qiro {

HRESULT DocumentedObject::get_Metadata(IPropertySet** metadata) {
  if (!metadata) return E_POINTER;
  *metadata = nullptr;
  BString text;
  RETURN_IF_FAILED(static_cast<IMetadataAccess*>(this)->get_Metadata(text.out()));
  // Without metadata the answer is S_FALSE and a null pointer, which is no failure.
  if (text.IsEmpty()) return S_FALSE;
  const auto document = create<IXmlPropertySet>(CLSID_XmlPropertySet);
  if (!document) return E_FAIL;
  RETURN_IF_FAILED(document->SetXml(text));
  return query<IPropertySet>(document).copyTo(metadata);
}

HRESULT DocumentedObject::putref_Metadata(IPropertySet* metadata) {
  BString text;
  // Null leaves the text empty, and that is what gets stored. An object that cannot give XML is
  // refused before anything changes.
  const auto document = query<IXmlPropertySet>(metadata);
  if (metadata && !document) return E_INVALIDARG;
  if (document) RETURN_IF_FAILED(document->GetXml(text.out()));
  return put_Metadata(text);
}

std::wstring metadataBeside(std::wstring_view file) {
  std::string bytes;
  const std::wstring place = placeOfData(file);
  readOwnFile(place, place + kMetadataEnding, bytes);
  return xmlText(bytes);
}

void putMetadataBeside(std::wstring_view file, const wchar_t* xml) {
  const std::wstring data = placeOfData(file), document = data + kMetadataEnding;
  if (!xml || !*xml) {
    // Whether there was a file to delete is not asked.
    DeleteFileW(document);
  } else if (!writeFileBeside(toSystemPath(data), toSystemPath(document), toUtf8(xml))) {
    throw Failure{lastErrorCode(), L"'" + document + L"' cannot be written."};
  }
}

}  // namespace qiro
