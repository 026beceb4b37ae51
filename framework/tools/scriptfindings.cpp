/*
 * Asks the script parser what a script names, and puts changed findings back into its text. A file
 * is written only after its whole new text has been rebuilt.
 */
#include "framework/tools/scriptfindings.h"

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/gp/scripting.h"
#include "platform/gp/tooledit.h"
#include "platform/text/bstring.h"
#include "platform/text/filesystempath.h"

namespace qiro {

HRESULT findingsOf(const String& name, const String& source, ITrackCancel* cancel, IArray** findings,
                   BSTR* baseFolder) {
  const auto parser = create<IScriptParser>(CLSID_ScriptParser);
  if (!parser) return E_FAIL;
  // Null where the caller needs no folder. It is answered before the parse, so it is there even if
  // the parse then fails.
  if (baseFolder) RETURN_IF_FAILED(answerText(FileSystemPath(name).GetPath().view(), baseFolder));
  return parser->Parse(name, source, VARIANT_FALSE, cancel, findings);
}

String withFindings(const String& source, IArray* findings) {
  const auto parser = create<IScriptParser>(CLSID_ScriptParser);
  BString text;
  if (!parser) throw E_FAIL;
  check(parser->RebuildText(source, findings, text.out()));
  return text.c_str();
}

HRESULT writeFindings(const String& file, IArray* findings) {
  return answer([&] {
    // If this throws, the writer is not reached and the file stays as it was.
    const String text = withFindings(file, findings);
    return create<IScriptWriter>(CLSID_ScriptParser)->WriteText(file, text, file);
  });
}

}  // namespace qiro
