// Names of fields and tables for scripts, made here or by the host. A name with a variable in it ("%place%")
// is left alone.
#include <algorithm>

#include "platform/text/errortext.h"
#include "qiro/scripting/gpscriptbase.h"
#include "qiro/toolbase/outputnames.h"
#include "src/scripting/values/parametervalues.h"

namespace qiro {
namespace {

constexpr std::int32_t kInvalidName = 1;

String textOf(VARIANT* argument) {
  String text;
  scripting::takeText(argument, text);
  return text;
}

}  // namespace

bool GpScriptBase::IsInlineVariable(const wchar_t* name) {
  const String text(name);
  const auto signs = std::ranges::count(text.view(), L'%');
  return signs > 0 && signs % 2 == 0;
}

HRESULT GpScriptBase::ValidateFieldName(const wchar_t* name, VARIANT* workspace, BSTR* valid) {
  return answerName(PipeOperation::validateFieldName, name, workspace, valid);
}
HRESULT GpScriptBase::ValidateTableName(const wchar_t* name, VARIANT* workspace, BSTR* valid) {
  return answerName(PipeOperation::validateTableName, name, workspace, valid);
}
HRESULT GpScriptBase::QualifyFieldName(const wchar_t* name, VARIANT* workspace, BSTR* qualified) {
  return answerName(PipeOperation::qualifyFieldName, name, workspace, qualified);
}
HRESULT GpScriptBase::QualifyTableName(const wchar_t* name, VARIANT* workspace, BSTR* qualified) {
  return answerName(PipeOperation::qualifyTableName, name, workspace, qualified);
}
HRESULT GpScriptBase::ParseFieldName(const wchar_t* name, VARIANT* workspace, BSTR* parts) {
  return answerName(PipeOperation::parseFieldName, name, workspace, parts);
}
HRESULT GpScriptBase::ParseTableName(const wchar_t* name, VARIANT* workspace, BSTR* parts) {
  return answerName(PipeOperation::parseTableName, name, workspace, parts);
}
HRESULT GpScriptBase::CreateUniqueName(const wchar_t* name, VARIANT* workspace, BSTR* path) {
  return answerName(PipeOperation::createUniqueName, name, workspace, path);
}

HRESULT GpScriptBase::answerName(PipeOperation operation, const wchar_t* name, VARIANT* workspace,
                                 BSTR* out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  if (IsInlineVariable(name)) return answerText(name, out);
  String answer, problem;
  const HRESULT hr = hasHost() ? askForText(operation, {name, textOf(workspace)}, answer, problem)
                               : namesFor(operation, m_utilities, m_environmentManager, name,
                                          textOf(workspace), answer, problem);
  if (!problem.IsEmpty()) m_lastErrorKind = kInvalidName, m_lastErrorText = problem;
  RETURN_IF_FAILED(hr);
  RETURN_IF_FAILED(answerText(answer.view(), out));
  return hr;
}

HRESULT GpScriptBase::CreateScratchName(VARIANT* prefix, VARIANT* suffix, VARIANT* dataType,
                                        VARIANT* workspace, BSTR* path) {
  if (!path) return E_POINTER;
  *path = nullptr;
  String answer, problem;
  const HRESULT hr =
      hasHost()
          ? askForText(PipeOperation::createScratchName,
                       {textOf(prefix), textOf(suffix), textOf(dataType), textOf(workspace)}, answer, problem)
          : CreateScratchNameBase(m_utilities.get(), m_environmentManager.get(), textOf(prefix),
                                  textOf(suffix), textOf(dataType), textOf(workspace), answer);
  return FAILED(hr) ? hr : answerText(answer.view(), path);
}

// Texts and the settings go; a text comes back, and a second one when there is something to say of the first.
HRESULT GpScriptBase::askForText(PipeOperation operation, std::initializer_list<String> texts, String& answer,
                                 String& problem) {
  m_operations->clear();
  for (const String& text : texts) RETURN_IF_FAILED(m_operations->add(text.c_str()));
  RETURN_IF_FAILED(m_operations->add(travellingSettings(m_environmentManager.get()).get()));
  std::uint32_t status = 0;
  BString text;
  askForStatus(operation, status);
  RETURN_IF_FAILED(checkHost());
  if (status == 0) return explain(E_FAIL, L"The host cannot make a name of '" + texts.begin()->str() + L"'.");
  RETURN_IF_FAILED(m_operations->readBlob());
  RETURN_IF_FAILED(m_operations->take(text));
  answer = text.c_str();
  if (SUCCEEDED(m_operations->take(text))) problem = text.c_str();
  return status == 1 ? S_OK : S_FALSE;
}

}  // namespace qiro
