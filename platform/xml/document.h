// XML documents in memory: how texts of unknown origin become one, and how one becomes text.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "platform/com/stream.h"

struct _xmlDoc;  // the XML library's own name for a document

namespace qiro {

struct FreeXmlDocument {
  void operator()(_xmlDoc* document) const;
};
using XmlDocument = std::unique_ptr<_xmlDoc, FreeXmlDocument>;

// Follows no external entity, opens no file or address, and refuses documents with a type of their
// own (which could make a small text a huge one). `encoding` overrules what the document says.
HRESULT parseXml(std::string_view bytes, XmlDocument& document, const char* encoding = nullptr);

// The document in UTF-8, with its declaration.
HRESULT xmlBytes(_xmlDoc* document, std::string& bytes);

// A document as it lies in a file, which may be in any encoding. Without another one, or a document, it is UTF-8.
std::wstring xmlText(std::string_view bytes);

// What a stream holds from its position to its end.
HRESULT readRest(IStream* stream, std::string& bytes);

}  // namespace qiro
