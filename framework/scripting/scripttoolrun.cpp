#include "framework/scripting/scripttoolrun.h"

#include "framework/environment/setvalues.h"
#include "framework/scripting/python.h"
#include "framework/scripting/scripthost.h"
#include "framework/utilities/catalog.h"
#include "framework/utilities/givenlayers.h"
#include "framework/utilities/gputilities.h"
#include "framework/utilities/layervalue.h"
#include "platform/carto/layerwords.h"
#include "platform/com/createinstance.h"
#include "platform/com/errorinfo.h"
#include "platform/geodatabase/clientwords.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/filter.h"
#include "platform/geodatabase/idset.h"
#include "platform/geodatabase/table.h"
#include "platform/gp/gpdatatype.h"
#include "platform/gp/gpvalue.h"
#include "platform/gp/servicevalues.h"
#include "platform/gp/valueparts.h"
#include "platform/gp/valuetext.h"
#include "platform/os/files.h"
#include "platform/os/module.h"
#include "platform/os/process.h"
#include "platform/text/filesystempath.h"
#include "platform/text/told.h"
#include "platform/text/variantvalue.h"
#include "qiro/scripting/scripttoolquestions.h"
#include "qiro/toolbase/gpfunctionbase.h"

namespace qiro {
namespace {

constexpr DWORD kNotFound = 127;
constexpr DWORD kInterrupted = 130;  // by Ctrl+C, which scripts hear as soon as their callers do

// "env" looks for the program, and gives the script variables that this process does not have.
DWORD startPython(const String& pipe, const String& script, const String& function) {
  std::wstring others;
  const String module = pythonFolder();
  readEnvironment("PYTHONPATH", others, 1 << 16);
  return startProcess(L"/usr/bin/env",
                      {L"GP_PIPE_NAME=" + pipe.str(), L"GP_PROXY_OPS=TRUE", L"PYTHONDONTWRITEBYTECODE=1",
                       L"PYTHONPATH=" + module.str() + (others.empty() ? L"" : L":" + others),
                       pythonProgram(), module.str() + L"/runscript.py", script.str(), function.str()});
}

bool isCancelled(ITrackCancel* cancel) {
  VARIANT_BOOL goesOn = VARIANT_TRUE;
  return cancel && SUCCEEDED(cancel->Continue(&goesOn)) && !goesOn;
}

// Who declares data for a selection is told: his callers may delete what they get.
void tellOfAllRows(IGPValue* layer, IGPDataType* type, IGPMessages* messages) {
  std::int32_t selected = 0, all = 0;
  ComPtr<ITable> table;
  ComPtr<IQueryFilter> rows;
  const auto ids = selectedRowsOf(layer);
  const KeptError quiet;  // the data may be gone
  if (!messages || !ids ||
      FAILED(create<IGPUtilities>(CLSID_GPUtilities)->DecodeTableView(layer, table.out(), rows.out())) ||
      FAILED(table->RowCount(rows.get(), &selected)) || FAILED(table->RowCount(nullptr, &all)) ||
      selected == all ||
      (selected == 0 && !idsOf(ids.get()).list().empty()))  // the script has deleted what it had selected
    return;
  messages->AddWarning(String::formatted(
      L"All rows of '%s' are handed on, not the %d that are selected: the output is declared as %s. A "
      L"GPFeatureLayer or GPTableView has the selected ones.",
      textOf(layer), selected, dataTypeName(type)));
}

// An output that is declared as data means all its rows: the script may have deleted those that it had selected. By its name
// the script means the layer in which it has selected, or data where it works: its caller may have others of that name. The
// very name by which it was given some rows of a layer, or a layer of other data, means that layer.
ComPtr<IGPValue> asMeantHere(const ComPtr<IGPValue>& value, const String& name, IGPDataType* type,
                             ScriptToolRun& run) {
  const auto element = query<IDataElement>(value);
  ComPtr<IGPValue> layer;
  if (const auto rows = query<IGPRecordSetUrl>(value)) check(rows->put_URL(GivenLayers::placeOfRows(name)));
  if (!element) return value;
  const auto at = [&](const String& path) { return check(element->put_CatalogPath(path)), value; };
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  check(utilities->FindTableView(name, nullptr, layer.out()));
  if (layer && !acceptsValue(type, layer.get()))  // a table that is called like a layer
    check(utilities->FindLayer(name, nullptr, layer.out()));
  if (layer && !acceptsValue(type, layer.get())) layer.reset();
  if (layer && isMadeByTool(layerObjectOf(layer.get()).get()) && !GivenLayers::find(name)) {
    const String path = told(elementIn(layer.get()), &IDataElement::get_CatalogPath);
    if (!path.IsEmpty()) return tellOfAllRows(layer.get(), type, run.messages.get()), at(path);
  }
  if (layer && run.layers.isGiven(name, layer.get())) return layer;
  if (existingName(name, currentWorkspace())) return at(fullCatalogPath(name, currentWorkspace()));
  return layer ? layer : value;
}

bool hasErrors(IGPMessages* messages) { return told(messages, &IGPMessages::get_MaxSeverity) == 2; }

}  // namespace

String pythonFolder() {
  const String library = modulePath(moduleOf(reinterpret_cast<const void*>(&runScript)));
  return FileSystemPath(library).GetPath() + L"/python";
}

bool ScriptToolRun::isAsked(const String& question) { return question.StartsWith(L"ScriptTool."); }

ComPtr<IGPParameter> ScriptToolRun::parameter(std::int32_t index) const {
  const auto found = elementAt<IGPParameter>(parameters.get(), index);
  if (!found) throw Failure{E_INVALIDARG, String::formatted(L"The tool has no parameter %d.", index).str()};
  return found;
}

HRESULT ScriptToolRun::answer(const String& question, IGPValue* given, VARIANT* answer) {
  namespace ask = scripttool;
  const int blank = question.Find(L' ');
  const String words = blank < 0 ? question : question.Left(blank);
  const std::int32_t index = blank < 0 ? 0 : question.Mid(blank + 1).AsLong();
  return qiro::answer([&]() -> HRESULT {
    ComPtr<IGPValue> value;
    BString text;
    if (words == ask::kCount) return Variant(countOf(parameters.get())).copyTo(answer);
    if (words == ask::kSource) return Variant(source).copyTo(answer);
    if (words == ask::kSettings)
      return Variant(query<IUnknown>(allSettingsOf(settings)).get()).copyTo(answer);
    const auto asked = parameter(index);
    if (words == ask::kGetValue || words == ask::kGetText) {
      check(GPFunctionBase::UnpackGPValue(asked.get(), value.out()));
      if (words == ask::kGetValue) return Variant(query<IUnknown>(value).get()).copyTo(answer);
      return Variant(value ? layers.textFor(value) : String()).copyTo(answer);
    }
    if (words == ask::kSetText) {
      ComPtr<IGPDataType> type;
      check(given->GetAsText(text.out()));
      check(asked->get_DataType(type.out()));
      if (type->CreateValue(text, value.out()) != S_OK || !value)
        throw Failure{E_INVALIDARG, L"'" + String(text.c_str()).str() + L"' is no value for the parameter."};
      if (!changeMembers(value.get(), [&](const ValuePart& part) {
            return asMeantHere(part.value, textOf(part.value.get()), part.type.get(), *this);
          }))
        value = asMeantHere(value, text.c_str(), type.get(), *this);
      return GPFunctionBase::PackGPValue(value.get(), asked.get());
    }
    return words == ask::kSetValue ? GPFunctionBase::PackGPValue(given, asked.get()) : E_NOTIMPL;
  });
}

namespace {

String textOfScript(const String& script, const ScriptToolRun& run) {
  std::string text;
  if (!run.source.IsEmpty() || !readFile(script.view(), text)) return run.source;
  return fromUtf8(text);
}

// One that nobody can know before, and take.
std::wstring newName() {
  GUID guid;
  wchar_t text[40];
  check(CoCreateGuid(&guid));
  StringFromGUID2(guid, text, 40);
  return text;
}

// Until the script has ended, and all that it said has arrived.
DWORD exitCodeOfScript(const String& script, const std::shared_ptr<ScriptToolRun>& run,
                       const ComPtr<IGPMessages>& messages) {
  ScriptServer server(
      newName(), [messages](IGPMessage* message) { messages->Add(message); }, run);
  if (!server.isListening()) throw Failure{E_FAIL, L"The script cannot be started: it cannot be talked to."};
  const DWORD process = startPython(server.pipe(), script, run->function);
  if (!process) throw Failure{lastErrorCode(), L"The script cannot be started: " + errorText(lastError())};
  DWORD code = STILL_ACTIVE;
  while ((code = exitCodeOf(process)) == STILL_ACTIVE && !isCancelled(run->cancel.get())) Sleep(10);
  const bool isRunning = code == STILL_ACTIVE;
  if (isRunning) terminateProcess(process);
  if (isRunning || wasKilled(code)) server.breakOff();
  if (isRunning) throw E_ABORT;
  return code;
}

}  // namespace

HRESULT runScript(const String& script, const std::shared_ptr<ScriptToolRun>& run, IGPMessages* messages) {
  run->messages = ComPtr<IGPMessages>(messages);
  return answer([&]() -> HRESULT {
    run->layers.hear(run->parameters.get());
    if (auto* const client = ClientWords::current()) client->addOwn(textOfScript(script, *run));
    const DWORD code = exitCodeOfScript(script, run, ComPtr<IGPMessages>(messages));
    if (code == 0) return run->layers.handOn(run->parameters.get()), S_OK;
    // What a script says of a step that was cancelled is no reason of its own.
    if (code == kInterrupted || isCancelled(run->cancel.get())) return E_ABORT;
    if (code == kNotFound) throw Failure{E_FAIL, L"The script needs python3, which is not installed here."};
    if (hasErrors(messages)) return E_FAIL;
    throw Failure{E_FAIL, String::formatted(L"The script '%s' ended with code %u.", script, code).str()};
  });
}

}  // namespace qiro
