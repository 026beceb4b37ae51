// The scripts of tools as those see them who package or move tools: what they name, and new names in its
// place.
#pragma once

#include "platform/com/array.h"
#include "platform/com/trackcancel.h"
#include "platform/text/string.h"

namespace qiro {

// `source` is a file or a text; imports are looked for beside `name`. `baseFolder` gets the folder that
// relative paths in the script start at.
HRESULT findingsOf(const String& name, const String& source, ITrackCancel* cancel, IArray** findings,
                   BSTR* baseFolder);

// A script's text with the new values of findings; throws what fails.
String withFindings(const String& source, IArray* findings);
// Writes a script anew, in its own encoding and with its own line ends.
HRESULT writeFindings(const String& file, IArray* findings);

}  // namespace qiro
