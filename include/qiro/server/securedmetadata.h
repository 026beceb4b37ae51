// Metadata for packages and services: a copy without what tells where things lie on this machine. And the
// words of a failure, as the functions for servers leave them.
#pragma once

#include "platform/com/propertyset.h"
#include "platform/text/bstring.h"

namespace qiro::GPServerUtil {

// `strict`: without the history of the data, too. The style sheets that decide this lie in the installation,
// in Metadata/Stylesheets/gpTools. After a failure there is no file at the target, and never the original
// one.
HRESULT TransformToSecuredMetadata(const wchar_t* sourcePath, bool strict, const wchar_t* targetPath);
HRESULT TransformToSecuredMetadata(IPropertySet* metadata, bool strict, const wchar_t* targetPath);

// Answers the code.
HRESULT SetCOMError(HRESULT code, const String& description);
// Takes the pending words away. False when there are none; `description` stays as it is without a pending
// error.
bool GetCOMError(BString& description);

}  // namespace qiro::GPServerUtil
