// What a tool made, as values that clients can take.
#include "platform/carto/layer.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/gp/layervalues.h"
#include "platform/gp/rastervalues.h"
#include "platform/gp/tables.h"
#include "platform/gp/valuetext.h"
#include "platform/text/told.h"
#include "platform/text/variantvalue.h"
#include "qiro/server/datasetvalues.h"
#include "qiro/server/drawing.h"
#include "qiro/server/toolvalues.h"
#include "qiro/support/library.h"
#include "src/server/receivedfiles.h"
#include "src/server/recordvalue.h"
#include "src/server/servicecontext.h"
#include "src/server/valuelists.h"

namespace qiro::GPServerUtil {
namespace {

// The number of the warning text in the module's resources; its inserts are the parameter's
// display name and the limit, in that order.
constexpr std::uint32_t kExceededLimit = 205;

// A new value of a plain kind with the same content; null for a value of another kind.
template <class Kind, class Content>
ComPtr<IGPValue> plainCopy(IGPValue* value, REFCLSID classId) {
  const auto source = query<Kind>(value);
  if (!source) return nullptr;
  const auto copy = create<Kind>(classId);
  Content content{};
  if (!copy) throw E_FAIL;
  // An unfilled value gives a new one on which nothing was put. Copying on would put the initial 0
  // there and make it look like a number that the tool had given.
  if (!isFilled(value)) return query<IGPValue>(copy);
  check(source->get_Value(&content));
  check(copy->put_Value(content));
  return query<IGPValue>(copy);
}

ComPtr<IGPValue> textValue(const String& text) {
  const auto value = create<IGPValue>(CLSID_GPString);
  ComPtr<IGPMessage> message;
  if (!value) throw E_FAIL;
  check(value->SetAsText(text, message.out()));
  return value;
}

// Copies strings, numbers, truth values, variants and linear units into new values of the same
// kind. Null tells GetReturnValue to go on with its other kinds.
ComPtr<IGPValue> plainValue(IGPValue* value) {
  if (query<IGPString>(value)) return textValue(textOf(value));
  if (const auto number = plainCopy<IGPDouble, double>(value, CLSID_GPDouble)) return number;
  if (const auto whole = plainCopy<IGPLong, std::int32_t>(value, CLSID_GPLong)) return whole;
  if (const auto truth = plainCopy<IGPBoolean, VARIANT_BOOL>(value, CLSID_GPBoolean)) return truth;
  if (const auto source = query<IGPVariant>(value)) {
    const auto copy = create<IGPVariant>(CLSID_GPVariant);
    Variant content;
    check(source->get_Value(content.out()));
    check(copy->put_Value(content));
    return query<IGPValue>(copy);
  }
  if (const auto source = query<IGPLinearUnit>(value)) {
    const auto copy = create<IGPLinearUnit>(CLSID_GPLinearUnit);
    double length = 0;
    qiroUnits units{};
    // As with plain numbers, an unfilled length stays without a value instead of becoming 0 of
    // some unit.
    if (!isFilled(value)) return query<IGPValue>(copy);
    check(source->get_Value(&length));
    check(source->get_Units(&units));
    check(copy->put_Value(length));
    check(copy->put_Units(units));
    return query<IGPValue>(copy);
  }
  return nullptr;
}

// What a tool has made may also be named in a value of the kind that travels: the data that its path names, or itself
// with the bytes that it has. Null for other values, and for addresses.
ComPtr<IGPValue> namedData(IGPValue* value) {
  ComPtr<IGPDataType> type;
  ComPtr<IGPValue> data;
  const String path = textOf(value);
  if (value) value->get_DataType(type.out());
  const auto local = localTypeFor(type.get());
  if (!local || isAddress(path)) return nullptr;
  // No path but content: the value carries its bytes itself and is handed back as the same object,
  // by which the caller knows that no further conversion is due.
  if (path.IsEmpty() && isFilled(value)) return ComPtr<IGPValue>(value);
  check(local->CreateValue(path, data.out()));
  return data;
}

// Without the place where they lie. `filled`: an output that must have some; null for others.
ComPtr<IGPValue> returnRows(const ComPtr<IGPValue>& rows, IGPParameter* filled) {
  // Null when the rows name no local path; they are then returned as they are.
  const auto travelling = withoutPath(rows.get());
  const auto records = told(query<IGPRecordSet>(rows), &IGPRecordSet::get_RecordSet);
  // Fails only for a value that names a path, yields no records and has to have some. With a null
  // `filled` the value travels without rows.
  if (travelling && !records && filled)
    throw Failure{E_FAIL, L"The output '" + nameOf(filled).str() + L"' names no rows."};
  return travelling ? travelling : rows;
}

// Converts each member and gives the new list the type of its members after conversion, not the
// type of the given list.
template <class Convert>
HRESULT returnList(IGPMultiValue& list, Convert convert, IGPValue** result) {
  ComPtr<IGPDataType> type;
  const auto each = [&](const ComPtr<IGPValue>& member) {
    const ComPtr<IGPValue> converted = member ? convert(member.get()) : nullptr;
    // The first member that converts decides the type for the whole list. If the first gives null
    // and the second a double, the list becomes one of doubles.
    if (converted && !type) check(converted->get_DataType(type.out()));
    return converted;
  };
  const auto made = convertList(list, nullptr, each);
  // An empty list tells by its type what it would hold.
  if (!type) {
    ComPtr<IGPDataType> given;
    ComPtr<IGPValue> example;
    check(list.get_MemberDataType(given.out()));
    // Success with a null result: the caller cleared it beforehand, and GetReturnValues turns such
    // an output into E_FAIL.
    if (!given) return S_OK;
    // With no member to ask, an empty value of the given type goes through the same conversion,
    // and only its type is used.
    check(given->CreateValue(L"", example.out()));
    const ComPtr<IGPValue> converted = example ? convert(example.get()) : nullptr;
    if (!converted) return S_OK;
    check(converted->get_DataType(type.out()));
  }
  check(query<IGPMultiValue>(made)->putref_MemberDataType(type.get()));
  return made.copyTo(result);
}

}  // namespace

// Tries the kinds of values one after another, and the first that fits decides, so the order of
// the tests matters: plain values and rows come before data that is only named, and text is the
// last resort. Paths and lists lead back into this function. The helpers throw, so the work runs
// inside answer, which gives the HRESULT.
HRESULT GetReturnValue(IGPTool* tool, IGPParameter* parameter, IGPValue* value,
                       qiroGPParameterDirection direction, bool loadData, IGPResultOptions2* options,
                       std::int32_t maxRecords, ICompositeLayer* group, IGPValue** result) {
  if (!result) return E_POINTER;
  *result = nullptr;
  const bool isOutput = direction == qiroGPParameterDirectionOutput;
  return answer([&]() -> HRESULT {
    if (const auto plain = plainValue(value)) return plain.copyTo(result);
    ComPtr<IGPValue> rows;
    // For an input, the rows that the tool's own parameter holds win over the given value. The
    // answer is ignored, as rows stays null when there are none.
    if (!isOutput) GetDefaultRecordSet(tool, parameter, rows.out());
    // A record set without content is resolved with the current environments first; a filled one
    // is used directly.
    if (!rows && query<IGPRecordSet>(value))
      rows = isFilled(value) ? ComPtr<IGPValue>(value) : resolvedValue(value, currentEnvironments().get());
    // Rows are demanded only of an output whose data is to be loaded; in other cases an empty
    // record set may pass.
    if (rows) return returnRows(rows, isOutput && loadData ? parameter : nullptr).copyTo(result);
    // A value that names a path is replaced by the data found there, and that goes through all
    // tests again, to end for instance as a raster, a file or a table. The same object coming back
    // is finished, and returning it at once keeps the function from calling itself without end.
    if (const auto data = namedData(value))
      return data.get() == value ? data.copyTo(result)
                                 : GetReturnValue(tool, parameter, data.get(), direction, loadData, options,
                                                  maxRecords, group, result);
    // Raster layers count only as outputs, like table views below; as inputs they fall through to
    // the later tests.
    if (query<IDERasterDataset>(value) || (isOutput && query<IGPRasterLayer>(value)))
      return DataElementToRasterData(tool, parameter, value, loadData, options, group, result);
    if (query<IDEFile>(value)) return DataElementToDataFile(value, loadData, result);
    if (query<IDETable>(value) || (isOutput && query<IGPTableView>(value)))
      return DataElementToRecordSet(tool, parameter, value, loadData, options, maxRecords, group, result);
    if (const auto element = query<IDataElement>(value)) {
      BString name;
      // Data that none of the tests above took is an error, except for a geographic dataset that a
      // tool made: the client gets its name as text.
      if (!isOutput || !query<IDEGeoDataset>(value)) {
        const String path = textOf(value);
        // The message names the path, or the parameter when the value has no text.
        if (path.IsEmpty() && parameter) check(parameter->get_Name(name.out()));
        return reportError(E_FAIL, L"'" + (path.IsEmpty() ? String(name.c_str()) : path).str() +
                                       L"' is no data that a service can give or take.");
      }
      check(element->get_Name(name.out()));
      return textValue(name.c_str()).copyTo(result);
    }
    if (const auto list = query<IGPMultiValue>(value)) {
      const auto convert = [&](IGPValue* member) {
        ComPtr<IGPValue> converted;
        // A member that fails throws here and fails the whole list, so no shortened list is
        // returned.
        check(GetReturnValue(tool, parameter, member, direction, loadData, options, maxRecords, group,
                             converted.out()));
        return converted;
      };
      return returnList(*list, convert, result);
    }
    if (query<IGPValueTable>(value) || query<IGPVariableList>(value))
      return reportError(E_FAIL, L"A service gives no tables of values.");
    return textValue(textOf(value)).copyTo(result);
  });
}

// Converts the outputs of a finished process in the order of its parameters. Inputs and outputs
// without a value are left out, so a position in the list is no parameter index: with one input
// before two outputs, parameters 1 and 2 become values 0 and 1.
HRESULT GetReturnValues(IMdProcess* process, IGPToolInfo* toolInfo, IGPMessages* messages,
                        IGPResultOptions2* options, std::int32_t maxRecords, ICompositeLayer* group,
                        IGPValues** values) {
  if (!process || !values) return E_POINTER;
  *values = nullptr;
  ComPtr<IArray> parameters, infos;
  ComPtr<IGPTool> tool;
  const auto list = create<IGPValues>(CLSID_GPValues);
  if (!list) return E_FAIL;
  // The list is handed out before it is filled; after a later failure the caller holds the values
  // converted so far.
  RETURN_IF_FAILED(list.copyTo(values));
  RETURN_IF_FAILED(process->get_Parameters(parameters.out()));
  RETURN_IF_FAILED(process->get_Tool(tool.out()));
  if (toolInfo) RETURN_IF_FAILED(toolInfo->get_ParameterInfo(infos.out()));
  for (std::int32_t i = 0; i < countOf(parameters.get()); ++i) {
    const auto parameter = elementAt<IGPParameter>(parameters.get(), i);
    ComPtr<IGPValue> value, converted;
    if (!isOutput(parameter.get()) || FAILED(parameter->get_Value(value.out())) || !value) continue;
    RETURN_IF_FAILED(GetReturnValue(tool.get(), parameter.get(), value.get(), qiroGPParameterDirectionOutput,
                                    true, options, maxRecords, group, converted.out()));
    // A conversion may succeed without a value, as for an empty list of unknown type; the client
    // must not miss an output unnoticed.
    if (!converted) return E_FAIL;
    // The information is taken at the same index as the parameter, so both arrays must have the
    // same order. The answers of this call and the next are ignored: neither drawing nor a warning
    // makes the output fail.
    SetLayerDrawingDescription(converted.get(), elementAt<IGPParameterInfo>(infos.get(), i).get());
    CheckRecordSet(converted.get(), parameter.get(), maxRecords, messages);
    RETURN_IF_FAILED(list->Add(converted.get()));
  }
  return S_OK;
}

// Only warns, and does not cut the rows itself: it reads the mark that the record set carries.
// Every way out gives S_OK, also for values that are no record sets.
HRESULT CheckRecordSet(IGPValue* value, IGPParameter* parameter, std::int32_t maxRecords,
                       IGPMessages* messages) {
  const auto records = query<IGPRecordSet>(value);
  VARIANT_BOOL exceeded = VARIANT_FALSE;
  if (!records || !messages || FAILED(records->get_ExceededTransferLimit(&exceeded)) || !exceeded)
    return S_OK;
  String text;
  text.FormatMessageW(kExceededLimit, resourceModule(),
                      told(parameter, &IGPParameter::get_DisplayName).c_str(), maxRecords);
  messages->AddWarning(text);
  return S_OK;
}

// Looks among the tool's own parameters for the one with the same name, ignoring case, and gives
// the record set that it holds. S_FALSE with a null value means that there is none, also when the
// tool or the parameter is missing.
HRESULT GetDefaultRecordSet(IGPTool* tool, IGPParameter* parameter, IGPValue** value) {
  if (!value) return E_POINTER;
  *value = nullptr;
  BString wanted;
  ComPtr<IArray> parameters;
  if (!tool || !parameter || FAILED(parameter->get_Name(wanted.out())) ||
      FAILED(tool->get_ParameterInfo(parameters.out())))
    return S_FALSE;
  for (const auto& other : elementsOf<IGPParameter>(parameters)) {
    BString name;
    ComPtr<IGPValue> held;
    if (!other || FAILED(other->get_Name(name.out())) || String(name.c_str()).CompareNoCase(wanted) != 0)
      continue;
    // A failure leaves held null, and the query below then finds no record set, so the search goes
    // on.
    other->get_Value(held.out());
    if (query<IGPRecordSet>(held)) return held.copyTo(value);
  }
  return S_FALSE;
}

}  // namespace qiro::GPServerUtil
