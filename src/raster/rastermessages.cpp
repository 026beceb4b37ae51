// What raster tools say, by the codes of the framework's catalogue.
#include <span>

#include "platform/com/createinstance.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/place.h"
#include "platform/text/errortext.h"
#include "platform/text/format.h"
#include "qiro/raster/gprasterfuncbase.h"
#include "qiro/support/library.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "src/raster/gridnames.h"

namespace qiro {
namespace {

enum Code : std::int32_t {
  kSameAsInput = 670,
  kExecuteFailed = 856,
  kParameterCount = 857,
  kBadSetting = 858,
  kEmptyParameter = 859,
  kBadType = 860,
  kInvalidParameter = 861,
  kNoOutputProperties = 862,
  kBadDomainMember = 864,
  kNoInput = 865,
  kNotGridOrStack = 866,
  kInvalidCellSize = 867,
  kInvalidDependent = 868,
  kNoZUnits = 869,
  kOutputExistsWarning = 870,
  kOutputNotDeleted = 871,
  kOutputExists = 872,
  kNoWorkspace = 873,
  kNoCatalogWorkspace = 874,
  kInvalidWorkspace = 875,
  kInvalidFormat = 876,
  kBlankInGridName = 877,
  kGridNameLength = 878,
  kStackNameLength = 879,
  kNoFeatureExtension = 880,
  kFeatureExtension = 881,
  kNoTableExtension = 882,
  kTableExtension = 883,
  kCoverageExists = 884,
  kEmptyExtension = 885,
  kNoAttributeTable = 886,
  kInvalidExtension = 887,
  kNoField = 1000,
  kGraphUnsupported = 1151,
  kMemoryExtension = 1167,
  kInvalidMember = 1268,
  kRescaleToScale = 1568,
  kTopologyTolerance = 1569,
};
enum Text : unsigned {
  kNameAndInsert = 231,
  kBadSettingText = 232,
  kParameterCountText = 233,
  kGridNameText = 234,
  kStackNameText = 235,
};

String shownName(const GPGSXFunc::ParamRecord* record) {
  if (!record) return {};
  return record->displayName && *record->displayName ? record->displayName : record->name;
}
String typeName(const GPGSXFunc::ParamRecord* record) {
  BString name;
  if (record && record->dataType) record->dataType->get_DisplayName(name.out());
  return name.c_str();
}
BString pathOf(IDataElement* element) {
  BString path;
  if (element) element->get_CatalogPath(path.out());
  return path;
}
BString descriptionOf(IGPMessage* message) {
  BString text;
  if (message) message->get_Description(text.out());
  return text;
}

// The catalogue's text, or the one that the library has for it.
String textOf(IGPUtilities* utilities, std::int32_t code, unsigned fallback) {
  BString text;
  const auto errors = query<IGPErrorService>(utilities);
  if (errors && errors->GetCodeText(code, text.out()) == S_OK && !text.IsEmpty()) return text.c_str();
  return fallback ? String(static_cast<int>(fallback), resourceModule()) : String();
}
String filled(const String& text, std::initializer_list<FormatArg> inserts) {
  return formatAny(text.str(), std::span<const FormatArg>(inserts.begin(), inserts.size()));
}

}  // namespace

HRESULT GPRasterFuncBase::GetParameterErrorString(std::int32_t code, const ParamRecord* record,
                                                  const BString& insert, String& text) {
  const String pattern = textOf(m_utilities.get(), code, kNameAndInsert);
  if (record) {
    text = filled(pattern, {shownName(record), insert});
  } else {
    text = insert.IsEmpty() ? pattern : filled(pattern, {insert});
  }
  return S_OK;
}

HRESULT GPRasterFuncBase::AddError(HRESULT kind, std::int32_t code, const String& text,
                                   IGPMessages* messages) {
  if (!messages) return kind;
  if (kind == S_OK) return AddGoodErrorCode(messages), kind;
  const auto type = kind == S_FALSE ? qiroGPMessageTypeWarning : qiroGPMessageTypeError;
  const auto errors = query<IGPErrorService>(m_utilities);
  if (text.IsEmpty()) {
    errors->AddByCode(type, code, messages);
  } else {
    errors->AddWithText(type, code, text, messages);
  }
  return kind;
}

HRESULT GPRasterFuncBase::ReplaceError(HRESULT kind, std::int32_t code, const String& text,
                                       std::int32_t index, IGPMessages* messages) {
  if (!messages) return kind;
  if (kind == S_OK) {
    messages->Replace(index, nullptr);
    return kind;
  }
  const auto type = kind == S_FALSE ? qiroGPMessageTypeWarning : qiroGPMessageTypeError;
  const auto errors = query<IGPErrorService>(m_utilities);
  if (text.IsEmpty()) {
    errors->ReplaceByCode(type, code, index, messages);
  } else {
    errors->ReplaceWithText(type, code, text, index, messages);
  }
  return kind;
}

HRESULT GPRasterFuncBase::AddGoodErrorCode(IGPMessages* messages) {
  return messages ? messages->AddMessage(L"") : S_OK;
}

HRESULT GPRasterFuncBase::SetGoodErrorCode(IGPMessage* message) {
  if (const auto edit = query<IGPMessageEdit>(message)) {
    edit->put_Type(qiroGPMessageTypeInformative);
    edit->put_ErrorCode(0);
    edit->put_Description(L"");
  }
  return S_OK;
}

HRESULT GPRasterFuncBase::CreateErrorMessage(std::int32_t type, std::int32_t code, IGPMessage** message) {
  return m_rasterHelper->MakeMessage(type, code, message);
}

HRESULT GPRasterFuncBase::report(HRESULT kind, std::int32_t code, const ParamRecord* record,
                                 const BString& insert, IGPMessages* messages) {
  String text;
  GetParameterErrorString(code, record, insert, text);
  return AddError(kind, code, text, messages);
}

HRESULT GPRasterFuncBase::ReportExecuteFail(IGPName* tool, IGPMessages* messages) {
  BString name;
  if (tool) tool->get_Name(name.out());
  return report(E_FAIL, kExecuteFailed, nullptr, name, messages);
}
HRESULT GPRasterFuncBase::ReportBadEnvDomain(IGPEnvironment* environment, IGPMessage* reason,
                                             IGPMessages* messages) {
  BString name;
  if (environment) environment->get_DisplayName(name.out());
  const String text = textOf(m_utilities.get(), kBadSetting, kBadSettingText);
  return AddError(E_FAIL, kBadSetting, filled(text, {descriptionOf(reason), name}), messages);
}
HRESULT GPRasterFuncBase::ReportInvalidParameterCount(std::int32_t least, std::int32_t most,
                                                      IGPMessages* messages) {
  const String text = textOf(m_utilities.get(), kParameterCount, kParameterCountText);
  return AddError(E_FAIL, kParameterCount, filled(text, {least, most}), messages);
}
HRESULT GPRasterFuncBase::ReportEmptyParameter(const ParamRecord* record, IGPMessages* messages) {
  return report(E_FAIL, kEmptyParameter, record, BString(typeName(record)), messages);
}
HRESULT GPRasterFuncBase::ReportBadParameterType(const ParamRecord* record, IGPMessages* messages) {
  return report(E_FAIL, kBadType, record, BString(typeName(record)), messages);
}
HRESULT GPRasterFuncBase::ReportInvalidParameter(const ParamRecord* record, IGPValue* value,
                                                 IGPMessages* messages) {
  BString text;
  if (value) value->GetAsText(text.out());
  return report(E_FAIL, kInvalidParameter, record, text, messages);
}

HRESULT GPRasterFuncBase::ReportUnableSetOutProps(std::int32_t index, const ParamRecord* record,
                                                  IGPMessages* messages) {
  String text;
  GetParameterErrorString(kNoOutputProperties, record, BString(), text);
  return ReplaceError(S_FALSE, kNoOutputProperties, text, index, messages);
}
HRESULT GPRasterFuncBase::ReportOutputWorkspaceNoExistWarning(std::int32_t index, const ParamRecord* record,
                                                              const BString& path, IGPMessages* messages) {
  String text;
  GetParameterErrorString(kNoWorkspace, record, path, text);
  return ReplaceError(S_FALSE, kNoWorkspace, text, index, messages);
}

HRESULT GPRasterFuncBase::ReportBadDomainMember(const ParamRecord* record, IGPMessage* reason,
                                                IGPMessages* messages) {
  return report(E_FAIL, kBadDomainMember, record, descriptionOf(reason), messages);
}
// Behind a look that has found nothing: what nobody can look up has reasons of its own, and a name that several have.
static BString hindranceAt(const BString& path, IGPEnvironmentManager* environments) {
  const KeptError quiet;
  const Place place = Place::at(path.c_str(), GPFunctionBase::GetCurrentWorkspace(environments));
  return BString(FAILED(answer([&] { place.lookedUp(); })) ? takeErrorText() : String());
}
HRESULT GPRasterFuncBase::ReportInputNoExist(const ParamRecord* record, const BString& path,
                                             IGPMessages* messages) {
  if (const BString why = hindranceAt(path, m_envManager.get()); !why.IsEmpty())
    return report(E_FAIL, kBadDomainMember, record, why, messages);
  return report(E_FAIL, kNoInput, record, path, messages);
}
HRESULT GPRasterFuncBase::ReportInvalidMultiInputItem(const ParamRecord* record, const BString& path,
                                                      IGPMessages* messages) {
  return report(E_FAIL, kInvalidMember, record, path, messages);
}
HRESULT GPRasterFuncBase::ReportInputNotGridOrStack(const ParamRecord* record, IGPMessages* messages) {
  return report(E_FAIL, kNotGridOrStack, record, BString(), messages);
}
HRESULT GPRasterFuncBase::ReportInvalidCellSize(const ParamRecord* record, IGPMessages* messages) {
  return report(E_FAIL, kInvalidCellSize, record, BString(), messages);
}
HRESULT GPRasterFuncBase::ReportGraphUnsupported(IGPMessages* messages) {
  return report(E_FAIL, kGraphUnsupported, nullptr, BString(), messages);
}
HRESULT GPRasterFuncBase::ReportInvalidDependent(const ParamRecord* record, const ParamRecord* dependent,
                                                 IGPMessages* messages) {
  return report(E_FAIL, kInvalidDependent, record, BString(dependent ? dependent->displayName : nullptr),
                messages);
}
HRESULT GPRasterFuncBase::ReportFieldNoExist(const ParamRecord* record, const BString& field,
                                             VARIANT_BOOL asWarning, IGPMessages* messages) {
  return report(asWarning ? S_FALSE : E_FAIL, kNoField, record, field, messages);
}
HRESULT GPRasterFuncBase::ReportNoZunitsWarning(const ParamRecord* record, IGPMessages* messages) {
  return report(S_FALSE, kNoZUnits, record, BString(), messages);
}

HRESULT GPRasterFuncBase::ReportOutputExistWarning(const ParamRecord* record, IDataElement* element,
                                                   IGPMessages* messages) {
  return report(S_FALSE, kOutputExistsWarning, record, pathOf(element), messages);
}
HRESULT GPRasterFuncBase::ReportDeleteOutputFail(const ParamRecord* record, IDataElement* element,
                                                 IGPMessages* messages) {
  return report(E_FAIL, kOutputNotDeleted, record, pathOf(element), messages);
}
HRESULT GPRasterFuncBase::ReportOutputExist(const ParamRecord* record, IDataElement* element,
                                            IGPMessages* messages) {
  return report(E_FAIL, kOutputExists, record, pathOf(element), messages);
}
HRESULT GPRasterFuncBase::ReportWorkspaceNoExist(const ParamRecord* record, const BString& path,
                                                 IGPMessages* messages) {
  return report(E_FAIL, kNoWorkspace, record, path, messages);
}
HRESULT GPRasterFuncBase::ReportInvalidRCWorkspace(const ParamRecord* record, const BString& path,
                                                   IGPMessages* messages) {
  return report(E_FAIL, kNoCatalogWorkspace, record, path, messages);
}
HRESULT GPRasterFuncBase::ReportInvalidOutputWorkspace(const ParamRecord* record, const BString& path,
                                                       IGPMessages* messages) {
  return report(E_FAIL, kInvalidWorkspace, record, path, messages);
}
HRESULT GPRasterFuncBase::ReportInvalidOutputRasterFormat(const ParamRecord* record, const BString& path,
                                                          IGPMessages* messages) {
  return report(E_FAIL, kInvalidFormat, record, path, messages);
}
HRESULT GPRasterFuncBase::ReportInvalidOutputGridSpace(const ParamRecord* record, const BString& path,
                                                       IGPMessages* messages) {
  return report(E_FAIL, kBlankInGridName, record, path, messages);
}
HRESULT GPRasterFuncBase::ReportInvalidOutputGridLength(const ParamRecord* record, const BString& path,
                                                        std::int32_t limit, IGPMessages* messages) {
  const bool isGrid = limit == rastertools::kGridNameLimit;
  const std::int32_t code = isGrid ? kGridNameLength : kStackNameLength;
  const String text = textOf(m_utilities.get(), code, isGrid ? kGridNameText : kStackNameText);
  return AddError(E_FAIL, code, filled(text, {shownName(record), path, limit}), messages);
}
HRESULT GPRasterFuncBase::ReportInvalidOutputInMemoryRasterExtension(const ParamRecord* record,
                                                                     IGPMessages* messages) {
  return report(E_FAIL, kMemoryExtension, record, BString(), messages);
}
HRESULT GPRasterFuncBase::ReportInvalidOutputFeatureExtension(const ParamRecord* record,
                                                              const String& extension,
                                                              IGPMessages* messages) {
  return report(E_FAIL, extension.IsEmpty() ? kNoFeatureExtension : kFeatureExtension, record,
                BString(extension), messages);
}
HRESULT GPRasterFuncBase::ReportInvalidOutputTableExtension(const ParamRecord* record,
                                                            const String& extension, IGPMessages* messages) {
  return report(E_FAIL, extension.IsEmpty() ? kNoTableExtension : kTableExtension, record, BString(extension),
                messages);
}
HRESULT GPRasterFuncBase::ReportOutputCoverageExist(const ParamRecord* record, const String& name,
                                                    IGPMessages* messages) {
  return report(E_FAIL, kCoverageExists, record, BString(name), messages);
}
HRESULT GPRasterFuncBase::ReportEmptyExtension(const ParamRecord* record, IDataElement* element,
                                               IGPMessages* messages) {
  return report(E_FAIL, kEmptyExtension, record, pathOf(element), messages);
}
HRESULT GPRasterFuncBase::ReportNoVat(const ParamRecord* record, const BString& path, IGPMessages* messages) {
  return report(E_FAIL, kNoAttributeTable, record, path, messages);
}
HRESULT GPRasterFuncBase::ReportInvalidExtension(const ParamRecord* record, IDataElement* element,
                                                 IGPMessages* messages) {
  return report(E_FAIL, kInvalidExtension, record, pathOf(element), messages);
}
HRESULT GPRasterFuncBase::ReportOutputIsSameAsInput(const ParamRecord* record, const BString& input,
                                                    const BString& output, IGPMessages* messages) {
  const String text = textOf(m_utilities.get(), kSameAsInput, 0);
  if (text.IsEmpty()) return report(E_FAIL, kSameAsInput, record, input, messages);
  return AddError(E_FAIL, kSameAsInput, filled(text, {output, input}), messages);
}
HRESULT GPRasterFuncBase::ReportInvalidRescaleToScale(const ParamRecord* record, IGPMessages* messages) {
  return report(E_FAIL, kRescaleToScale, record, BString(), messages);
}
HRESULT GPRasterFuncBase::ReportInvalidTopoTolerance(const ParamRecord* record, IGPMessages* messages) {
  return report(E_FAIL, kTopologyTolerance, record, BString(), messages);
}
HRESULT GPRasterFuncBase::ReportPrjFileExistsWarning(const ParamRecord*, const BString&, IGPMessages*) {
  return S_FALSE;
}

}  // namespace qiro
