// What is read of Python scripts, and written into them, without running them. Python's own parser does it,
// in one process that stays for the session (python/scriptparser); it is started when the first script is
// read.
//
// Everything throws a failure that names the script, with the line where it cannot be read.
#pragma once

#include "platform/json/json.h"
#include "platform/text/string.h"

namespace qiro {

// A script as it stands in a file, or a text. Imports are looked for beside `name`.
struct ScriptSource {
  String name;
  String source;  // the file or the text; the place of a copy that is yet to be made
  bool isText = false;
};
ScriptSource scriptSource(const String& name, const String& source);

struct ReadScript {
  String text;
  ComPtr<IJSONArray> findings;
};
ReadScript readFindings(const ScriptSource& script);
String readScript(const String& path);
// In the encoding and with the line ends of the script `like`; the old file stays when that fails.
void writeScript(const String& path, const String& text, const String& like);
// With the new values of findings in their places.
String rebuildScript(const String& text, IJSONArray& findings);
// What IScriptCarrier answers (platform/gp/carriedscripts.h); of the calls in a script only what they are
// given.
ComPtr<IJSONObject> readProgram(const String& path, const wchar_t* text, const String& home,
                                VARIANT_BOOL anywhere, IJSONObject* stays);
ComPtr<IJSONObject> moveScript(const String& text, IJSONObject& places, const String& home);
ComPtr<IJSONObject> placesOfScript(const String& path);
// What a Python toolbox says of itself.
ComPtr<IJSONObject> readPythonToolbox(const String& path);

// For the environment of python/scriptparser: endings of geodatabases and names of secrets, of which the library has the
// lists.
std::wstring namesForScriptReader();

// A text as Python writes it, with its quotes.
String pythonLiteral(const String& text);

}  // namespace qiro
