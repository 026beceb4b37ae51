// XSLT style sheets.
#pragma once

#include <string>

#include "platform/xml/document.h"

namespace qiro {

// What a style sheet makes of a document, as it asks to be written (XML, HTML or text). A style sheet
// can read files beside itself, but neither write any nor reach the network.
HRESULT transformXml(_xmlDoc* document, const std::wstring& styleSheet, std::string& result);

}  // namespace qiro
