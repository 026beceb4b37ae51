// Names of fields and tables for scripts, made here or by the host. A name with a variable in it ("%place%")
// is left alone.
#include <algorithm>

#include "platform/text/errortext.h"
#include "src/scripting/pipe/work.h"
#include "src/scripting/values/parametervalues.h"
#include "src/utilities/variabletexts.h"

namespace qiro {
namespace {

constexpr std::int32_t kInvalidName = 1;

String textOf(VARIANT* argument) {
  String text;
  scripting::takeText(argument, text);
  return text;
}
// "%scratchGDB%" is one, too.
String workspaceIn(VARIANT* argument, IGPEnvironmentManager* settings) {
  return withVariables(textOf(argument), settings);
}

}  // namespace

// Only the number of signs counts, not what stands between them: "%place%/roads" has two and is
// one, "50%" has one and "%a%b%" has three, so both are none. A text without signs gives false
// through the first test, as zero is even, too.
bool GpScriptBase::IsInlineVariable(const wchar_t* name) {
  const String text(name);
  const auto signs = std::ranges::count(text.view(), L'%');
  return signs > 0 && signs % 2 == 0;
}

// The way that the name methods below share: the operation is fixed at compile time, and work does
// it in the host or here. A name with a variable comes back as it was given, with neither asked.
// Null for the name's place is refused before anything else, and the place is emptied, so that a
// failure leaves no stale pointer.
template <PipeOperation kQuestion>
HRESULT GpScriptBase::answerName(const wchar_t* name, VARIANT* workspace, BSTR* out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  if (IsInlineVariable(name)) return answerText(name, out);
  String answer, problem;
  IGPEnvironmentManager* const settings = m_environmentManager.get();
  // The text of the workspace is a temporary; it lives until the call has returned, so its pointer
  // holds that long and no longer.
  const HRESULT hr =
      work<kQuestion>(name, workspaceIn(workspace, settings).c_str(), settings, answer, problem);
  // Kept before hr is looked at: a problem may come with a failure or with a success, and the
  // script can ask for it in both cases.
  if (!problem.IsEmpty()) m_lastErrorKind = kInvalidName, m_lastErrorText = problem;
  RETURN_IF_FAILED(hr);
  RETURN_IF_FAILED(answerText(answer.view(), out));
  // Not simply S_OK: a success such as S_FALSE reaches the caller.
  return hr;
}

HRESULT GpScriptBase::ValidateFieldName(const wchar_t* name, VARIANT* workspace, BSTR* valid) {
  return answerName<PipeOperation::validateFieldName>(name, workspace, valid);
}
HRESULT GpScriptBase::ValidateTableName(const wchar_t* name, VARIANT* workspace, BSTR* valid) {
  return answerName<PipeOperation::validateTableName>(name, workspace, valid);
}
HRESULT GpScriptBase::QualifyFieldName(const wchar_t* name, VARIANT* workspace, BSTR* qualified) {
  return answerName<PipeOperation::qualifyFieldName>(name, workspace, qualified);
}
HRESULT GpScriptBase::QualifyTableName(const wchar_t* name, VARIANT* workspace, BSTR* qualified) {
  return answerName<PipeOperation::qualifyTableName>(name, workspace, qualified);
}
HRESULT GpScriptBase::ParseFieldName(const wchar_t* name, VARIANT* workspace, BSTR* parts) {
  return answerName<PipeOperation::parseFieldName>(name, workspace, parts);
}
HRESULT GpScriptBase::ParseTableName(const wchar_t* name, VARIANT* workspace, BSTR* parts) {
  return answerName<PipeOperation::parseTableName>(name, workspace, parts);
}
// What lies at "%scratchGDB%/roads" is to be looked up, too.
HRESULT GpScriptBase::CreateUniqueName(const wchar_t* name, VARIANT* workspace, BSTR* path) {
  // Replaced before answerName sees it, which would hand a name with two signs straight back. If
  // an even number of signs is left after this, it still does.
  const String place = withVariables(name, m_environmentManager.get());
  return answerName<PipeOperation::createUniqueName>(place, workspace, path);
}

HRESULT GpScriptBase::CreateScratchName(VARIANT* prefix, VARIANT* suffix, VARIANT* dataType,
                                        VARIANT* workspace, BSTR* path) {
  if (!path) return E_POINTER;
  *path = nullptr;
  String answer;
  IGPEnvironmentManager* const settings = m_environmentManager.get();
  // No name is given here that could hold a variable, so this goes to work directly, and there is
  // no problem text to keep.
  const HRESULT hr = work<PipeOperation::createScratchName>(
      textOf(prefix).c_str(), textOf(suffix).c_str(), textOf(dataType).c_str(),
      workspaceIn(workspace, settings).c_str(), settings, answer);
  return FAILED(hr) ? hr : answerText(answer.view(), path);
}

}  // namespace qiro
