// Tests of parameters that name data, for the validation of tools.
#include "platform/carto/layer.h"
#include "platform/datafiles/catalogpath.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/gp/servicevalues.h"
#include "platform/gp/tables.h"
#include "platform/gp/valueparts.h"
#include "platform/gp/valuetext.h"
#include "platform/text/told.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "src/outputs/workspaces.h"
#include "src/toolbase/placeofvalue.h"

namespace qiro {
namespace {

enum Code : std::int32_t {
  kInvalidCharacter = 354,
  kInvalidStart = 361,
  kIsSecondInput = 669,
  kIsFirstInput = 670,
  kDotInName = 706,
};

String displayNameOf(IArray* parameters, std::int32_t index) {
  const auto parameter = index < 0 ? nullptr : elementAt<IGPParameter>(parameters, index);
  return told(parameter, &IGPParameter::get_DisplayName);
}

ComPtr<IGPValue> valueAt(IArray* values, std::int32_t index) {
  ComPtr<IGPValue> value;
  if (index >= 0) GPFunctionBase::UnpackGPValue(values, index, value.out());
  return value;
}

bool isConnection(const String& path) {
  String lower(path);
  lower.MakeLower();
  return lower.Find(L".pld") >= 0;
}

// The cells of a table that name data, the members of a list, or the value itself.
std::vector<ComPtr<IGPValue>> dataIn(const ComPtr<IGPValue>& value) {
  const bool isTable = static_cast<bool>(query<IGPValueTable>(value));
  std::vector<ComPtr<IGPValue>> found;
  for (const ValuePart& part : membersOf(value.get()))
    if (!isTable || namesData(part.type.get())) found.push_back(part.value);
  return found;
}

bool isError(IGPMessage* message) { return told(message, &IGPMessage::IsError); }

void testOne(IGPUtilities* utilities, IArray* parameters, std::int32_t index, bool checkExistence,
             IGPEnvironmentManager* environments, IGPMessages* messages, bool& failed) {
  const auto parameter = elementAt<IGPParameter>(parameters, index);
  ComPtr<IGPMessage> message;
  if (!utilities || !parameter || !messages || FAILED(messages->get_Message(index, message.out()))) return;
  utilities->ValidateParameter(parameter.get(), query<IUnknown>(parameter).get(),
                               checkExistence ? VARIANT_TRUE : VARIANT_FALSE, environments, message.get());
  if (isError(message.get())) failed = true;
}

}  // namespace

void GPFunctionBase::TestInputDataElementParameter(IGPUtilities* utilities, IArray* parameters,
                                                   std::int32_t index, const String&, bool& failed,
                                                   IGPMessages* messages, bool checkExistence) {
  testOne(utilities, parameters, index, checkExistence, nullptr, messages, failed);
}

void GPFunctionBase::TestOutputDataElementParameter(IGPUtilities* utilities, IArray* parameters,
                                                    std::int32_t index, const String&, bool& failed,
                                                    IGPMessages* messages,
                                                    IGPEnvironmentManager* environments) {
  testOne(utilities, parameters, index, false, environments, messages, failed);
}

void GPFunctionBase::TestInputNotOutput(IGPUtilities* utilities, IArray* parameters, IArray* values,
                                        std::int32_t firstInput, std::int32_t secondInput,
                                        std::int32_t output, IGPMessages* messages) {
  if (!utilities) return;
  const Place place = placeOfValue(*utilities, valueAt(values, output).get());
  if (!place) return;
  const auto test = [&](std::int32_t input, Code code) {
    for (const auto& value : dataIn(valueAt(values, input))) {
      if (!value || query<IGPRecordSet>(value)) continue;
      if (placeOfInput(*utilities, value.get()) == place)
        SetMessageArgs(qiroGPMessageTypeError, code, output, messages, displayNameOf(parameters, output),
                       displayNameOf(parameters, input));
    }
  };
  test(secondInput, kIsSecondInput);
  test(firstInput, kIsFirstInput);
}

void GPFunctionBase::TestForDotsInOutput(IGPUtilities*, IArray*, IArray* values, std::int32_t input,
                                         std::int32_t output, IGPMessages* messages) {
  const String source = textOf(valueAt(values, input).get());
  if (!source.IsEmpty() && !isConnection(source)) return;
  for (const auto& value : dataIn(valueAt(values, output))) {
    const String text = textOf(value.get());
    const GPCatalogPath path(text);
    if ((isConnection(source) || isConnection(path.GetPath())) && path.GetFile().Find(L'.') >= 0)
      SetMessageArgs(qiroGPMessageTypeError, kDotInName, output, messages, text);
  }
}

bool GPFunctionBase::TestChildOfCompositeLayer(IGPUtilities* utilities, IArray* values, std::int32_t index) {
  const GPCatalogPath path(textOf(valueAt(values, index).get()));
  ComPtr<ILayer> parent;
  if (!utilities || FAILED(utilities->FindLayer(path.GetPath(), parent.out(), nullptr))) return false;
  return query<ICompositeLayer>(parent) && !query<IGroupLayer>(parent);
}

// The rules are those by which the workspace makes tables.
HRESULT GPFunctionBase::TestTableName(IGPUtilities* utilities, const wchar_t* name, bool isFeatureClass,
                                      IGPMessages* messages) {
  ComPtr<IName> full;
  ComPtr<IWorkspace> workspace;
  BString table;
  if (!utilities) return E_POINTER;
  RETURN_IF_FAILED(isFeatureClass ? utilities->MakeFeatureClassName(name, full.out())
                                  : utilities->MakeTableName(name, full.out()));
  const auto dataset = query<IDatasetName>(full);
  if (!dataset) return E_FAIL;
  RETURN_IF_FAILED(dataset->get_Name(table.out()));
  RETURN_IF_FAILED(outputs::openWorkspaceOf(dataset.get(), workspace));
  const auto flaw =
      outputs::flawOfName(workspace.get(), outputs::newTableName(workspace.get(), table.c_str()));
  if (flaw == outputs::NameFlaw::none) return S_OK;
  AddMessageArgs(qiroGPMessageTypeError,
                 flaw == outputs::NameFlaw::invalidCharacter ? kInvalidCharacter : kInvalidStart, messages);
  return E_FAIL;
}

}  // namespace qiro
