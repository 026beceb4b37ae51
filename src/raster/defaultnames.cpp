// The name that an output has until the user gives it one: "Slope_dem1", made of the tool, the first input
// and a number, in a workspace that can take it. Nothing is called so yet.
#include "platform/carto/layer.h"
#include "platform/raster/analysisutil.h"
#include "platform/text/catalogpath.h"
#include "qiro/raster/gprasterfuncbase.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "src/raster/values.h"

namespace qiro {

using namespace rastertools;

namespace {

constexpr std::int32_t kLastNumber = 999998;
constexpr std::int32_t kNameLimit = 16;        // of outputs that are no rasters
constexpr std::int32_t kRasterFileLimit = 16;  // of rasters in files with an extension
constexpr std::int32_t kToolLetters = 7;       // of the tool's name, before an input's
constexpr std::wstring_view kNotInNames = L" ()[]$%@#!^&*-";

String withoutExtensions(String name) {
  for (int dot = name.ReverseFind(L'.'); dot > 0; dot = name.ReverseFind(L'.')) name = name.Left(dot);
  return name.StartsWith(L".") ? name.Mid(1) : name;
}

// The first input as it appears in the names of outputs.
struct Source {
  ComPtr<IGPValue> value;
  BString path, container;  // the container is a raster catalog; empty for none
  String qualifier;         // what its server puts before its name

  String name() const {
    constexpr std::wstring_view kCoverage = L"WCS_GDAL>";
    String text(path.c_str());
    text.Replace(L' ', L'_');
    String base = GPCatalogPath(text).GetBaseName();
    if (const int at = base.FindNoCase(kCoverage); at >= 0) {
      base = textOf(value.get()) + base.Mid(at + static_cast<int>(kCoverage.size()));
    } else if (const int owner = qualifier.IsEmpty() ? -1 : base.FindNoCase(qualifier.view()); owner >= 0) {
      base = base.Mid(owner + qualifier.GetLength());
    }
    return withoutExtensions(base);
  }
};

// What the proposals for one output have in common.
struct Proposals {
  String workspace, qualifier, stem, extension;
  std::int32_t limit = kNameLimit;
  String catalog;  // the raster catalog whose item the output becomes; empty for none

  String name(std::int32_t number) const {
    const String digits(std::to_wstring(number));
    const std::int32_t kept = limit - digits.GetLength();
    String text = stem.Left(kept);
    text.TrimToByteLength(kept);
    text += digits;
    if (!catalog.IsEmpty())
      return String::formatted(L"%s.OBJECTID=-1 AND NAME=%s", catalog, GPRasterFuncBase::QuoteName(text));
    std::wstring name = (qualifier + text).str();
    std::erase_if(name, [](wchar_t c) { return kNotInNames.find(c) != std::wstring_view::npos; });
    return name;
  }
  String path(std::int32_t number) const {
    GPCatalogPath path(workspace);
    path.AppendFile(extension.IsEmpty() ? name(number) : name(number) + L"." + extension);
    return path;
  }
};

// An output that can be renamed: a data element by its path, a raster layer by its name.
class NamedOutput {
 public:
  explicit NamedOutput(IGPValue* value)
      : element_(query<IDataElement>(value)),
        layer_(element_ || !layerOf<IGPRasterLayer>(value) ? nullptr : layerOf(value)) {}
  explicit operator bool() const { return element_ || layer_; }
  bool isLayer() const { return layer_ != nullptr; }

  String name() const {
    BString name;
    if (layer_) layer_->get_NameString(name.out());
    return layer_ ? String(name.c_str()) : pathOf(element_.get());
  }
  HRESULT rename(const String& path) {
    return layer_ ? layer_->put_NameString(path) : element_->put_CatalogPath(path);
  }

 private:
  ComPtr<IDataElement> element_;
  ComPtr<IGPLayer> layer_;
};

}  // namespace

HRESULT GPRasterFuncBase::UpdateDefaultOutputName(std::int32_t index, IArray* values, IArray* parameters,
                                                  const wchar_t* workspace,
                                                  IGPEnvironmentManager* environments) {
  return UpdateDefaultOutputName2(index, values, parameters, workspace, environments, L"tif");
}

HRESULT GPRasterFuncBase::UpdateDefaultOutputName2(std::int32_t index, IArray* values, IArray* parameters,
                                                   const wchar_t* givenWorkspace,
                                                   IGPEnvironmentManager* environments,
                                                   const wchar_t* defaultExtension) {
  if (!values) return E_POINTER;
  ComPtr<IGPValue> value;
  BOOL altered = 0;
  if (!UnpackGPValueForUpdateOutput(parameters, index, value.out(), &altered) || !value) return S_OK;
  const bool hasName = isFilled(value.get());
  if (hasName && (altered || !environments)) return S_OK;
  ClearParameterAltered(parameters, index);
  NamedOutput output(value.get());
  if (!output) return S_OK;
  const String current = hasName ? output.name() : String();

  Source source;
  if (GetFirstInputForDefaultOutputName(values, source.value.out()) == S_FALSE) {
    value->Empty();
    return GPFunctionBase::PackGPValue(value.get(), parameters, index);
  }
  const OutputParamExtra* const extra = GetOutParamExtraxFromIndex(index);
  if (!extra) return S_OK;
  GetInputPaths(source.value.get(), source.path, source.container);

  Proposals proposals;
  ComPtr<IGPDataType> type;
  ComPtr<IName> workspace, sourceName;
  BOOL notWorkspace = 0, reserved = 0;
  const bool isRaster = query<IDERasterDataset>(value) != nullptr;
  value->get_DataType(type.out());
  proposals.workspace = givenWorkspace;
  if (isRaster) GetOutputRasterNameLenLimit(index, values, source.value.get(), &proposals.limit);
  SetDefaultOutputExtension(type.get(), index, recordAt(index), parameters, proposals.extension);
  RETURN_IF_FAILED(GetDefaultOutputWorkspaceInfo(source.path, source.container, type.get(),
                                                 proposals.workspace, &notWorkspace, workspace.out(),
                                                 &reserved));
  if (isRaster && defaultExtension && !notWorkspace)
    proposals.extension = defaultExtension, proposals.limit = kRasterFileLimit;
  // Only files have extensions.
  if (notWorkspace || GEOUTIL_GetWorkspaceType(proposals.workspace) != qiroFileSystemWorkspace)
    proposals.extension = L"";
  if (!givenWorkspace || !*givenWorkspace) GetOutputWorkspaceQualifier(workspace.get(), proposals.qualifier);
  if (!source.path.IsEmpty()) m_utilities->GetNameForPath(source.path, sourceName.out());
  if (query<IDatasetName>(sourceName)) GetOutputWorkspaceQualifier(sourceName.get(), source.qualifier);
  if (query<IRasterCatalogName>(workspace)) {
    const String base = GPCatalogPath(source.path.c_str()).GetBaseName();
    const int dot = base.Find(L'.');
    proposals.catalog = dot > 0 ? base.Left(dot) : base;
  }

  const bool isAlone = !source.value || !source.container.IsEmpty();
  proposals.stem = isAlone ? extra->toolName : extra->toolName.Left(kToolLetters) + L"_";
  if (source.container.IsEmpty() && !source.path.IsEmpty()) {
    const String itsExtension = GPCatalogPath(source.path.c_str()).GetExtension(true);
    proposals.stem += notWorkspace && !itsExtension.IsEmpty() ? itsExtension.Mid(1) : source.name();
  }

  const auto claimed = query<IGPClaimedOutputs>(environments);
  const bool mayNotHideLayer = output.isLayer() && extra->toolName.CompareNoCase(L"MakeRasterLayer") == 0;
  for (std::int32_t number = 1; number <= kLastNumber; ++number) {
    String path = proposals.path(number);
    BString whole;
    VARIANT_BOOL exists = VARIANT_FALSE;
    if (query<IGPUtilitiesData>(m_utilities)->QualifyPath(path, whole.out()) == S_OK && !whole.IsEmpty())
      path = whole.c_str();
    if (claimed && claimed->IsClaimed(path) == S_OK) continue;
    if (!current.IsEmpty() && path.CompareNoCase(current) == 0) return S_OK;
    if (isOtherOutput(index, path, parameters)) continue;
    if (SUCCEEDED(m_dataHelper->Exists(path, nullptr, &exists)) && exists) continue;
    if (mayNotHideLayer) {
      ComPtr<ILayer> layer;
      if (SUCCEEDED(m_utilities->FindLayer(path, layer.out(), nullptr)) && layer) continue;
    }
    return output.rename(path);
  }
  return S_OK;
}

// Two outputs of a tool would get the same name.
bool GPRasterFuncBase::isOtherOutput(std::int32_t index, const String& path, IArray* parameters) {
  for (std::int32_t i = 0; i < m_paramCount; ++i) {
    ComPtr<IGPValue> value;
    if (i == index || m_paramRecords[i].direction != qiroGPParameterDirectionOutput) continue;
    UnpackGPValue(parameters, i, nullptr, value.out());
    if (textOf(value.get()).CompareNoCase(path) == 0) return true;
  }
  return false;
}

}  // namespace qiro
