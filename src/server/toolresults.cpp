#include "qiro/server/toolresults.h"

#include <algorithm>

#include "platform/carto/layer.h"
#include "platform/carto/layerrows.h"
#include "platform/com/createinstance.h"
#include "platform/com/elements.h"
#include "platform/gp/messages.h"
#include "platform/gp/valuetext.h"
#include "platform/text/variantvalue.h"
#include "qiro/server/storedresults.h"

namespace qiro::GeoprocessingUtil {
namespace {

constexpr HRESULT kServerFault = static_cast<HRESULT>(0x80010105);  // the process that ran the tool is gone
constexpr HRESULT kCallFailed = static_cast<HRESULT>(0x800706BE);
constexpr std::int32_t kLostProcess = 1143, kFailedWithoutWords = 999998;  // in the catalogue
constexpr std::int32_t kSeriousWarning = 200;

ComPtr<IGPMessages> newMessages() {
  const auto messages = create<IGPMessages>(CLSID_GPMessages);
  if (!messages) throw E_FAIL;
  return messages;
}

struct Severity {
  int level = 0;  // 1 warnings, 2 errors
  bool says = false;
};
Severity severityOf(IGPMessages& messages) {
  Severity severity;
  for (const ComPtr<IGPMessage>& message : elementsOf(&messages)) {
    qiroGPMessageType type = qiroGPMessageTypeInformative;
    BString text;
    if (!message) continue;
    check(message->get_Type(&type));
    check(message->get_Description(text.out()));
    if (type != qiroGPMessageTypeInformative || !text.IsEmpty()) severity.says = true;
    const bool warns = type == qiroGPMessageTypeWarning || type == kSeriousWarning;
    severity.level = std::max(severity.level, type == qiroGPMessageTypeError ? 2 : warns ? 1 : 0);
  }
  return severity;
}

// A run that failed has failed, whatever its messages say.
HRESULT statusOf(HRESULT run, int level) {
  if (level == 2) return E_FAIL;
  return level == 1 && SUCCEEDED(run) ? S_FALSE : run;
}

Variant contentOf(IGPValue& value) {
  Variant content;
  if (const auto own = query<IGPVariantContent>(&value)) {
    check(own->GetContent(content.out()));
  } else if (const auto real = query<IGPDouble>(&value)) {
    double number = 0;
    check(real->get_Value(&number));
    content = Variant(number);
  } else if (const auto whole = query<IGPLong>(&value)) {
    std::int32_t number = 0;
    check(whole->get_Value(&number));
    content = Variant(number);
  } else {
    BString text;
    check(value.GetAsText(text.out()));
    content = Variant(text);
  }
  return content;
}

// The value of the only output as it is; several are told as one text.
Variant returnValueOf(IGPUtilities& utilities, IArray* parameters) {
  int outputs = 0;
  std::vector<ComPtr<IGPValue>> values;
  for (const auto& parameter : elementsOf<IGPParameter>(parameters)) {
    ComPtr<IGPValue> value;
    if (!isOutput(parameter.get())) continue;
    ++outputs;
    if (SUCCEEDED(utilities.UnpackValue(parameter.get(), value.out())) && value) values.push_back(value);
  }
  if (outputs == 1 && !values.empty()) return contentOf(*values.front());
  String all;
  for (const auto& value : values) {
    BString text;
    check(value->GetAsText(text.out()));
    if (value != values.front()) all += L"; ";
    all += text.c_str();
  }
  return all.IsEmpty() ? Variant() : Variant(all);
}

// The messages of the run. A failure that left none, or that lost its process, is told in words.
ComPtr<IGPMessages> messagesOf(IGPUtilities& utilities, ComPtr<IGPMessages> messages, HRESULT run) {
  const auto catalogue = query<IGPErrorService>(&utilities);
  const auto addError = [&](std::int32_t code, const ComPtr<IGPMessages>& list) {
    if (catalogue) check(catalogue->AddByCode(qiroGPMessageTypeError, code, list.get()));
    return list;
  };
  const bool hasNone = !messages;
  if (hasNone) messages = newMessages();
  if (run == kServerFault || run == kCallFailed) return addError(kLostProcess, messages);
  if (FAILED(run) && hasNone) return addError(kFailedWithoutWords, messages);
  if (run == E_UNEXPECTED && !severityOf(*messages).says) return addError(kFailedWithoutWords, newMessages());
  return messages;
}

void makeKnown(IGPUtilities& utilities, IArray* layers, IArray* tables) {
  for (const auto& layer : elementsOf<ILayer>(layers)) {
    ComPtr<ILayer> known;
    if (!layer) continue;
    check(utilities.FindMapLayer(nameOfLayer(query<IUnknown>(layer).get()), known.out()));
    if (!known) check(utilities.AddLayer(layer.get()));
  }
  for (const auto& table : elementsOf<IStandaloneTable>(tables)) {
    ComPtr<IStandaloneTable> known;
    if (!table) continue;
    check(utilities.FindMapTable(nameOfLayer(query<IUnknown>(table).get()), known.out()));
    if (!known) check(utilities.AddTable(table.get()));
  }
}

}  // namespace

HRESULT PopulateGPResult(IGPUtilities* utilities, IGeoProcessorResult* result, IMdProcess* process,
                         std::int32_t status) {
  if (!utilities || !result) return E_POINTER;
  const auto edit = query<IGeoProcessorResultEdit>(result);
  const auto holder = query<IGeoProcessorResultProcess>(result);
  return answer([&] {
    ComPtr<IMdProcess> run(process);
    if (!run && holder) check(holder->get_Process(run.out()));
    if (!run || !edit) throw E_FAIL;
    ComPtr<IGPTool> tool;
    ComPtr<IArray> parameters;
    check(run->get_Tool(tool.out()));
    check(run->get_Parameters(parameters.out()));
    ComPtr<IGPMessages> told;
    if (const auto own = query<IMdProcessMessages>(run)) check(own->get_Messages(told.out()));
    if (!told && !process) check(result->get_Messages(told.out()));
    const auto messages = messagesOf(*utilities, told, status);
    check(edit->putref_Tool(tool.get()));
    check(edit->put_ReturnValue(returnValueOf(*utilities, parameters.get())));
    check(edit->putref_Parameters(parameters.get()));
    check(edit->putref_Messages(messages.get()));
    check(edit->put_Status(statusOf(status, severityOf(*messages).level)));
    if (process && holder) check(holder->putref_Process(process));
  });
}

HRESULT UnpackGeoprocessingResult2(IGPUtilities* utilities, const wchar_t* path, IArray** results) {
  if (!utilities || !results) return E_POINTER;
  *results = nullptr;
  ComPtr<IArray> processes, layers, tables;
  RETURN_IF_FAILED(UnpackGeoprocessingResult(path, processes.out(), layers.out(), tables.out()));
  return answer([&] {
    makeKnown(*utilities, layers.get(), tables.get());
    const auto list = create<IArray>(CLSID_Array);
    if (!list) throw E_FAIL;
    for (const auto& process : elementsOf<IMdProcess>(processes)) {
      const auto result = create<IGeoProcessorResult>(CLSID_GeoProcessorResult);
      if (!process) throw E_FAIL;
      check(PopulateGPResult(utilities, result.get(), process.get(), S_OK));
      check(list->Add(result.get()));
    }
    return list.copyTo(results);
  });
}

}  // namespace qiro::GeoprocessingUtil
