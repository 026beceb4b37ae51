// What an operator is told of its outputs: their names, places, bands and kinds of numbers.
#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/datafiles/catalogpath.h"
#include "platform/raster/analysisutil.h"
#include "platform/raster/rasterdataset.h"
#include "qiro/raster/gprasterfuncbase.h"
#include "src/raster/values.h"

namespace qiro {

using namespace rastertools;

namespace {

HRESULT openWorkspace(IName* name, IWorkspace** workspace) {
  ComPtr<IUnknown> opened;
  if (!name || FAILED(name->Open(opened.out())) || !opened) return E_FAIL;
  return opened->QueryInterface(IWorkspace::iid, reinterpret_cast<void**>(workspace));
}

// The name of a new dataset of the element's kind; null for kinds that are made by nobody.
HRESULT nameFor(IGPUtilities& utilities, IDataElement* element, ComPtr<IName>& name) {
  const String path = pathOf(element);
  if (query<IDERasterDataset>(element)) return utilities.MakeRasterDatasetName(path, name.out());
  if (query<IDEFeatureClass>(element)) return utilities.MakeFeatureClassName(path, name.out());
  if (query<IDETable>(element) && !query<IDEFile>(element)) return utilities.MakeTableName(path, name.out());
  return S_OK;
}

}  // namespace

HRESULT GPRasterFuncBase::GetRasterFileInfo(IDEGeoDataset* element, BString& name, BString& format,
                                            IWorkspace** workspace) {
  if (!element || !m_utilities) return E_POINTER;
  if (workspace) *workspace = nullptr;
  VARIANT_BOOL isRaster = VARIANT_FALSE;
  const auto data = query<IDataElement>(element);
  const String text = pathOf(data.get());
  if (!data || FAILED(m_rasterHelper->IsRaster(element, &isRaster)) || !isRaster || text.IsEmpty())
    return E_FAIL;

  BOOL inDatabase = 0;
  BString whole;
  ComPtr<IName> place;
  if (isAddress(text)) {
    name = BString(text), format = L"CACHE";
    ComPtr<IWorkspaceName> server;
    ComPtr<IName> own;
    if (const auto named = query<IDataElementName>(element)) named->get_NameObject(own.out());
    if (const auto dataset = query<IDatasetName>(own)) dataset->get_WorkspaceName(server.out());
    if (!server) return E_FAIL;
    return workspace ? openWorkspace(query<IName>(server).get(), workspace) : S_OK;
  }
  RETURN_IF_FAILED(GetOutDEWorkspaceInfo(data.get(), &inDatabase, whole, place.out()));
  const GPCatalogPath path(whole.c_str());
  name = BString(path.GetFile());
  if (workspace) {
    RETURN_IF_FAILED(inDatabase
                         ? openWorkspace(place.get(), workspace)
                         : GEOUTIL_OpenWorkspace(CLSID_RasterWorkspaceFactory, path.GetPath(), workspace));
  }
  // A raster in a catalog is called by both names.
  ComPtr<IName> container;
  if (inDatabase) m_utilities->GetNameForPath(path.GetPath(), container.out());
  if (query<IRasterCatalogName>(container)) {
    BString catalog;
    query<IDatasetName>(container)->get_Name(catalog.out());
    name = BString(String::formatted(L"%s\\%s", catalog, name));
  }
  return GetOutputRasterFormat(whole, format, place.get());
}

HRESULT GPRasterFuncBase::GetFeatureFileInfo(IDEGeoDataset* element, BString& name, IWorkspace** workspace) {
  if (!workspace) return E_POINTER;
  *workspace = nullptr;
  BOOL inDatabase = 0;
  BString text, folderName;
  ComPtr<IName> place, container;
  ComPtr<IUnknown> opened;
  RETURN_IF_FAILED(GetOutDEWorkspaceInfo(query<IDataElement>(element).get(), &inDatabase, text, place.out()));
  const GPCatalogPath path(text.c_str());
  name = BString(path.GetFile());
  if (!inDatabase) {
    const String folder = path.GetPath();
    RETURN_IF_FAILED(GEOUTIL_OpenWorkspace(CLSID_ShapefileWorkspaceFactory, folder, workspace));
    if (path.GetExtension(true).CompareNoCase(L".shp") != 0)
      name = BString(FileSystemPath(GEOUTIL_CreateTempNameExt(folder, L"shape", L".shp")).GetFile());
    return S_OK;
  }
  RETURN_IF_FAILED(openWorkspace(place.get(), workspace));
  // Features in a dataset are called by both names.
  if (FAILED(m_utilities->GetNameForPath(path.GetPath(), container.out())) ||
      !query<IDatasetContainer>(container))
    return S_OK;
  if (const auto dataset = query<IDatasetName>(container)) dataset->get_Name(folderName.out());
  if (!folderName.IsEmpty()) name = BString(String::formatted(L"%s\\%s", folderName, name));
  return S_OK;
}

HRESULT GPRasterFuncBase::GetOutputDatasetName(IDataElement* element, IDatasetName** name) {
  if (!element || !name) return E_POINTER;
  ComPtr<IName> made;
  *name = nullptr;
  RETURN_IF_FAILED(nameFor(*m_utilities, element, made));
  return made ? made->QueryInterface(IDatasetName::iid, reinterpret_cast<void**>(name)) : E_FAIL;
}

HRESULT GPRasterFuncBase::SendOutputNameToOp(IRasterOpBase* rasterOp, std::int32_t output,
                                             IDataElement* element) {
  if (!rasterOp || !element) return E_POINTER;
  ComPtr<IName> name;
  nameFor(*m_utilities, element, name);
  if (!name) name = create<IName>(CLSID_OtherDatasetName);
  const auto dataset = query<IDatasetName>(name);
  return dataset ? rasterOp->SetOutputName(output, dataset.get()) : E_FAIL;
}

HRESULT GPRasterFuncBase::SendOutputNamesToOp(IRasterOpBase* rasterOp, IDataElement* output0,
                                              IDataElement* output1, IDataElement* output2,
                                              IDataElement* output3, IDataElement* output4,
                                              IDataElement* output5, IDataElement* output6,
                                              IDataElement* output7) {
  if (!rasterOp) return E_POINTER;
  std::int32_t output = 0;
  for (IDataElement* const element :
       {output0, output1, output2, output3, output4, output5, output6, output7}) {
    if (element) RETURN_IF_FAILED(SendOutputNameToOp(rasterOp, output, element));
    ++output;
  }
  return S_OK;
}

HRESULT GPRasterFuncBase::SendOutputPixelTypesToOp(IRasterOpBaseSPS* rasterOp) {
  if (!rasterOp) return E_POINTER;
  std::int32_t output = 0;
  for (std::int32_t i = 0; i < std::min(countOf(m_paramValues.get()), m_paramCount); ++i) {
    const ParamRecord& record = m_paramRecords[i];
    if (record.direction != qiroGPParameterDirectionOutput || !record.dataTypeCLSID ||
        *record.dataTypeCLSID != CLSID_DERasterDatasetType)
      continue;
    OutputParamExtra* const extra = GetOutParamExtraxFromIndex(i);
    VARIANT_BOOL integer = VARIANT_FALSE;
    if (!extra) return E_FAIL;
    extra->workingFraction = extra->fraction;
    QueryOutputPixelType(extra, m_paramValues.get(), &integer);
    rasterOp->SetOutputPixelKind(output++, integer ? qiroIntegerPixels : qiroFloatingPixels, -1);
  }
  return S_OK;
}

HRESULT GPRasterFuncBase::SendOutputBandCountToOp(IRasterOpBaseSPS* rasterOp) {
  if (!rasterOp) return E_POINTER;
  std::int32_t index = -1, count = -1;
  ComPtr<IGPValue> output;
  RETURN_IF_FAILED(GetFirstRasterOutput(m_paramValues.get(), &index, output.out()));
  if (const auto dataset = query<IDERasterDataset>(output)) dataset->get_BandCount(&count);
  return rasterOp->SetOutputBandCount(count);
}

HRESULT GPRasterFuncBase::SendF2RCallbackParamsToOp(IRasterOpBaseSPS* rasterOp, IArray* parameters,
                                                    std::int32_t cellSizeIndex, std::int32_t otherIndex) {
  if (!rasterOp || !m_envManager) return S_OK;
  if (cellSizeIndex < 0) {
    rasterOp->SetCallbackParameters(nullptr, nullptr);
    rasterOp->SetCallbackEnvironment(nullptr);
    return S_OK;
  }
  const auto environments = cloneOf(m_envManager);
  const auto parameter = elementAt<IUnknown>(parameters, cellSizeIndex);
  ComPtr<IGPValue> value;
  double size = 0;
  if (!parameter || FAILED(m_utilities->UnpackValue(parameter.get(), value.out())) || !value) return S_OK;
  // Rasters have a cell size of their own.
  if (query<IDEGeoDataset>(value)) m_rasterHelper->GetCellSize(value.get(), nullptr, &size);
  if (size > 0 || !environments) return S_OK;
  const auto other = otherIndex >= 0 ? elementAt<IUnknown>(parameters, otherIndex) : nullptr;
  rasterOp->SetCallbackEnvironment(environments.get());
  return rasterOp->SetCallbackParameters(parameter.get(), other.get());
}

}  // namespace qiro
