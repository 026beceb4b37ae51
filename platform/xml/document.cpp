/*
 * Parses XML bytes with libxml2, writes documents back as UTF-8 and reads the remainder of a
 * stream. xmlText joins the first two: text that is not UTF-8 is parsed, so that the parser
 * settles the encoding, and then written out again.
 */
#include "platform/xml/document.h"

#include <libxml/parser.h>
#include <libxml/tree.h>
#include <libxml/xmlerror.h>

#include "platform/com/errorinfo.h"
#include "platform/os/files.h"
#include "platform/text/objectstream.h"

namespace qiro {

void FreeXmlDocument::operator()(_xmlDoc* document) const { xmlFreeDoc(document); }

HRESULT parseXml(std::string_view bytes, XmlDocument& document, const char* encoding) {
  // The parser takes its length as an int, so a larger size would not survive the cast below.
  if (bytes.size() > 0x7FFFFFFF) return E_INVALIDARG;
  XmlDocument parsed(xmlReadMemory(bytes.data(), static_cast<int>(bytes.size()), nullptr, encoding,
                                   XML_PARSE_NONET | XML_PARSE_NOERROR | XML_PARSE_NOWARNING));
  if (!parsed || !xmlDocGetRootElement(parsed.get())) {
    const xmlError* const error = xmlGetLastError();
    const std::wstring reason = error && error->message ? fromUtf8(error->message) : L"unknown reason";
    return reportError(E_FAIL, L"The text is no sound XML document: " + reason);
  }
  // Metadata of many offices only name one, which nobody fetches.
  if (const xmlDtd* const type = xmlGetIntSubset(parsed.get()); type && type->children)
    return reportError(E_FAIL, L"XML documents with a document type of their own are refused.");
  // The caller's document is replaced only here, after the last check; a failure leaves it as it
  // was.
  document = std::move(parsed);
  return S_OK;
}

HRESULT xmlBytes(_xmlDoc* document, std::string& bytes) {
  xmlChar* text = nullptr;
  int length = 0;
  xmlDocDumpMemoryEnc(document, &text, &length, "UTF-8");
  if (!text) return E_OUTOFMEMORY;
  bytes.assign(reinterpret_cast<const char*>(text), static_cast<std::size_t>(length));
  xmlFree(text);
  return S_OK;
}

std::wstring xmlText(std::string_view bytes) {
  const std::wstring text = fromUtf8(bytes);
  // Bytes that survive the way there and back are UTF-8 and are returned unparsed. A lone 0xE9, é
  // in ISO-8859-1, does not survive it.
  if (toUtf8(text) == bytes) return text;
  const KeptError kept;
  XmlDocument document;
  std::string same;
  const bool isRead = SUCCEEDED(parseXml(bytes, document)) && SUCCEEDED(xmlBytes(document.get(), same));
  // When parsing or writing fails, the first decoding is still the answer, so callers get no sign
  // of the failure.
  return isRead ? fromUtf8(same) : text;
}

HRESULT readRest(IStream* stream, std::string& bytes) {
  ULARGE_INTEGER left = 0;
  RETURN_IF_FAILED(bytesLeft(stream, &left));
  if (left > 0x7FFFFFFF) return E_INVALIDARG;
  // The old content is overwritten, and the buffer has its full size before the read fills it.
  bytes.resize(left);
  return KelStreamRead(stream, bytes.data(), static_cast<ULONG>(left));
}

}  // namespace qiro
