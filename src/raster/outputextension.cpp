// Whether the place of an output can hold data of its kind under its name. A missing extension is added where
// the caller allows it.
#include "platform/com/createinstance.h"
#include "platform/datafiles/catalogpath.h"
#include "platform/gp/domain.h"
#include "platform/raster/analysisutil.h"
#include "platform/raster/formats.h"
#include "qiro/raster/gprasterfuncbase.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "src/raster/values.h"

namespace qiro {

using namespace rastertools;

namespace {

// Checks whether the path of an output suits the place and the kind of its data, and completes a
// path that lacks an extension where that is allowed. ValidateDEExtension is the way in: it
// settles file parameters first, lets other inputs pass, then looks up the workspace and has names
// in databases, rasters and rows in folders checked in that order. A corrected path goes into the
// element itself, so the caller finds it there and not in a return value. Refusals are reported
// through the messages and come back as the result.
enum : std::int32_t { kNoText = 0, kBlankInTableName = 127 };

}  // namespace

// Files take the extensions of their domain; the first is the default.
HRESULT GPRasterFuncBase::checkFileExtension(const ParamRecord& record, IDataElement& element, bool mayFix,
                                             IGPMessages* messages) {
  const auto types = query<IGPFileDomain>(record.domain);
  std::int32_t count = 0;
  BString extension, first;
  // Without a file domain, or with an empty one, there is nothing to compare with or to add, so
  // this ends in the report even when the path has an extension.
  if (!types || FAILED(types->get_Count(&count)) || count <= 0)
    return ReportEmptyExtension(&record, &element, messages);
  query<IDEFile>(&element)->get_Extension(extension.out());
  // An extension that is there is judged but not replaced, whatever mayFix says. Only S_OK counts
  // as membership: S_FALSE is a success code, too, yet means a refusal here.
  if (!extension.IsEmpty())
    return record.domain->MemberOf(query<IGPValue>(&element).get(), nullptr) == S_OK
               ? S_OK
               : ReportInvalidExtension(&record, &element, messages);
  const bool isOutput = record.direction == qiroGPParameterDirectionOutput;
  if (!isOutput || !mayFix || FAILED(types->get_FileType(0, first.out())))
    return ReportEmptyExtension(&record, &element, messages);
  // The dot is added here: with txt as the first type, C:\work\out becomes C:\work\out.txt.
  return element.put_CatalogPath(pathOf(&element) + L"." + String(first.c_str()));
}

HRESULT GPRasterFuncBase::checkRasterPlace(std::int32_t index, IDataElement& element, const BString& path,
                                           IName* workspace, IArray* values, IGPMessages* messages) {
  BString format, whole;
  const ParamRecord* const record = recordAt(index);
  // The format must be found for the path and also be one that rasterFormat knows; the tests below
  // rely on it.
  if (FAILED(GetOutputRasterFormat(path, format, workspace)) || !rasterFormat(format.view()))
    return ReportInvalidOutputRasterFormat(record, path, messages);
  if (format.CompareNoCase(L"MEM") == 0 && !GPCatalogPath(path.c_str()).GetExtension(true).IsEmpty())
    return ReportInvalidOutputInMemoryRasterExtension(record, messages);
  // Only S_OK from QualifyPath replaces the path. After another result the code goes on to the
  // grid test.
  if (format.CompareNoCase(L"PLR") == 0 &&
      query<IGPUtilitiesData>(m_utilities)->QualifyPath(path, whole.out()) == S_OK)
    return element.put_CatalogPath(whole);
  // The rules for grid names hold only where both are true: the parent is a folder of the file
  // system, and the format is the Qiro one. Other rasters pass with the name they have.
  const bool isGrid =
      GEOUTIL_GetWorkspaceType(GetParentFromString(path.c_str(), true, true)) == qiroFileSystemWorkspace &&
      GEOUTIL_IsQiroRasterFormat(format);
  return isGrid ? checkGridName(index, path, values, messages) : S_OK;
}

// All that lies in a database is named by one rule. The items of a raster catalog are found by a condition.
HRESULT GPRasterFuncBase::checkNameInDatabase(const ParamRecord& record, const BString& path,
                                              IGPMessages* messages) {
  ComPtr<IName> parent;
  ComPtr<IGPMessage> reason;
  std::int32_t code = 0;
  BString words;
  String text;
  // The name test writes into a collection of its own, so that its raw message does not reach the
  // caller's; it is worded anew for the parameter below.
  const auto found = create<IGPMessages>(CLSID_GPMessages);
  CreateParentFromCatalogPath(path, parent.out(), false);
  // The tests run from left to right: memory and raster catalogs pass before the name is looked
  // at.
  if (String(path.c_str()).StartsWithNoCase(L"in_memory") || query<IRasterCatalogName>(parent) ||
      GPFunctionBase::TestTableName(m_utilities.get(), path, false, found.get()) == S_OK)
    return S_OK;
  if (!found || FAILED(found->get_Message(0, reason.out()))) return E_FAIL;
  // The code of the first message is kept, while its description becomes part of a text that tells
  // the parameter.
  reason->get_ErrorCode(&code), reason->get_Description(words.out());
  GetParameterErrorString(kNoText, &record, words, text);
  return AddError(E_FAIL, code, text, messages);
}

// In folders feature classes are shapefiles, and tables dBASE files.
HRESULT GPRasterFuncBase::checkRowsExtension(const ParamRecord& record, IDataElement& element, bool mayFix,
                                             IGPMessages* messages) {
  GPCatalogPath path(pathOf(&element));
  const String extension = path.GetExtension(true);
  // Each way through this branch returns, so a feature class does not reach the table rules below.
  if (query<IDEFeatureClass>(&element)) {
    if (query<IDERasterCatalog>(&element) || extension.CompareNoCase(L".shp") == 0) return S_OK;
    // With mayFix, roads becomes roads.shp; roads.txt is reported, since a wrong extension is not
    // exchanged.
    if (!extension.IsEmpty() || !mayFix)
      return ReportInvalidOutputFeatureExtension(&record, extension, messages);
    path.SetExtension(L".shp");
    return element.put_CatalogPath(path);
  }
  if (!query<IDETable>(&element) || extension.CompareNoCase(L".dbf") == 0) return S_OK;
  // This comes before the mayFix test, so a blank is refused even where .dbf could be added: "my
  // table" fails here, but "my table.dbf" has passed above.
  if (extension.IsEmpty() && path.GetBaseName().Find(L' ') >= 0) {
    BString text;
    if (const auto errors = query<IGPErrorService>(m_utilities))
      errors->GetCodeText(kBlankInTableName, text.out());
    return AddError(E_FAIL, kBlankInTableName, String::formatted(text, path), messages);
  }
  if (!extension.IsEmpty() || !mayFix) return ReportInvalidOutputTableExtension(&record, extension, messages);
  path.SetExtension(L".dbf");
  return element.put_CatalogPath(path);
}

HRESULT GPRasterFuncBase::ValidateDEExtension(std::int32_t index, IArray* values, IArray* parameters,
                                              BOOL mayFix, IGPMessages* messages) {
  const ParamRecord* const record = recordAt(index);
  ComPtr<IGPValue> value;
  UnpackGPValue(values, index, nullptr, value.out());
  const auto element = query<IDataElement>(value);
  if (!record || !element) return E_FAIL;
  // Until a step runs, the variables of its model hand out copies.
  mayFix = mayFix || m_validatingFromExecute;
  const bool takesFiles = record->dataTypeCLSID && *record->dataTypeCLSID == CLSID_DEFileType;
  // This stands before the return for inputs, so files are checked in both directions.
  if (query<IDEFile>(value) && takesFiles) return checkFileExtension(*record, *element, mayFix, messages);
  if (record->direction == qiroGPParameterDirectionInput) return S_OK;

  BOOL inDatabase = 0;
  BString path;
  ComPtr<IName> workspace;
  if (FAILED(GetOutDEWorkspaceInfo(element.get(), &inDatabase, path, workspace.out()))) {
    // While the user is still at it the place may yet come to be.
    VARIANT_BOOL derived = VARIANT_FALSE, altered = VARIANT_FALSE;
    // From here value holds what the parameters have at this index; element still refers to the
    // one unpacked from values, and its path goes into the report.
    UnpackGPValue(parameters, index, &derived, value.out());
    IsParameterAltered(index, parameters, &altered);
    // In a run there is no later, so the missing workspace is reported even for a derived or
    // altered parameter.
    if (!m_validatingFromExecute && (derived || altered)) return S_OK;
    return ReportInvalidOutputWorkspace(record, BString(pathOf(element.get())), messages);
  }
  // A good name does not end the check: a raster in a database must also pass checkRasterPlace.
  if (inDatabase) RETURN_IF_FAILED(checkNameInDatabase(*record, path, messages));
  VARIANT_BOOL isRaster = VARIANT_FALSE;
  m_rasterHelper->IsRaster(element.get(), &isRaster);
  if (isRaster) return checkRasterPlace(index, *element, path, workspace.get(), values, messages);
  return inDatabase ? S_OK : checkRowsExtension(*record, *element, mayFix, messages);
}

}  // namespace qiro
