// The name that an output has until the user gives it one: "Slope_dem1", made of the tool, the first input
// and a number, in a workspace that can take it. Nothing is called so yet.
#include "platform/carto/layer.h"
#include "platform/com/answer.h"
#include "platform/datafiles/catalogpath.h"
#include "platform/geodatabase/place.h"
#include "platform/raster/analysisutil.h"
#include "qiro/raster/gprasterfuncbase.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "qiro/toolbase/namingrun.h"
#include "qiro/toolbase/outputnames.h"
#include "src/raster/values.h"

namespace qiro {

using namespace rastertools;

namespace {

constexpr std::int32_t kLastNumber = 999998;
constexpr std::int32_t kNameLimit = 16;        // of outputs that are no rasters
constexpr std::int32_t kRasterFileLimit = 16;  // of rasters in files with an extension
constexpr std::int32_t kToolLetters = 7;       // of the tool's name, before an input's
// What no database takes in a name, but for the full stop behind an owner.
constexpr std::wstring_view kNotInNames = L" ()[]$%@#!^&*-`~+=|,<>?{};:'\"";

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

// The proposals for one output.
class GPRasterFuncBase::OutputNaming {
 public:
  OutputNaming(GPRasterFuncBase& tool, std::int32_t index, const OutputParamExtra& extra, IGPValue& output,
               const ComPtr<IGPValue>& input)
      : tool_(tool), index_(index), extra_(extra), output_(output) {
    source_.value = input;
    tool.GetInputPaths(input.get(), source_.path, source_.container);
  }

  // Where the output goes, and how long its name may be there.
  HRESULT choosePlace(IArray* values, IArray* parameters, const wchar_t* given,
                      const wchar_t* defaultExtension, IGPEnvironmentManager* environments) {
    ComPtr<IGPDataType> type;
    BOOL reserved = 0;
    const bool isRaster = query<IDERasterDataset>(&output_) != nullptr;
    output_.get_DataType(type.out());
    names_.workspace = given;
    // An output whose place is gone is moved into the current workspace: there its name has to be free.
    const String current = GPFunctionBase::GetCurrentWorkspace(environments);
    if (given && *given && !current.IsEmpty() && !Place::at(given, L"").existing())
      names_.workspace = current;
    if (isRaster) tool_.GetOutputRasterNameLenLimit(index_, values, source_.value.get(), &names_.limit);
    tool_.SetDefaultOutputExtension(type.get(), index_, tool_.recordAt(index_), parameters, names_.extension);
    const auto settleWorkspace = [&] {
      return tool_.GetDefaultOutputWorkspaceInfo(source_.path, source_.container, type.get(),
                                                 names_.workspace, &notWorkspace_, workspace_.out(),
                                                 &reserved);
    };
    RETURN_IF_FAILED(settleWorkspace());
    if (isRaster && !Place::at(names_.workspace, L"").takes(DataKind::raster)) {
      names_.workspace = GPCatalogPath(GPCatalogPath(names_.workspace).GetDatabase()).GetPath();
      RETURN_IF_FAILED(settleWorkspace());
    }
    if (isRaster && defaultExtension && !notWorkspace_)
      names_.extension = defaultExtension, names_.limit = kRasterFileLimit;
    // Only files have extensions.
    if (notWorkspace_ || GEOUTIL_GetWorkspaceType(names_.workspace) != qiroFileSystemWorkspace)
      names_.extension = L"";
    if (!given || !*given) tool_.GetOutputWorkspaceQualifier(workspace_.get(), names_.qualifier);
    return S_OK;
  }

  // The tool's name and the input's.
  void chooseStem() {
    ComPtr<IName> name;
    const GPCatalogPath path(source_.path.c_str());
    if (!path.IsEmpty()) tool_.m_utilities->GetNameForPath(path, name.out());
    if (query<IDatasetName>(name)) tool_.GetOutputWorkspaceQualifier(name.get(), source_.qualifier);
    if (query<IRasterCatalogName>(workspace_)) names_.catalog = withoutExtensions(path.GetBaseName());

    const bool isAlone = !source_.value || !source_.container.IsEmpty();
    names_.stem = isAlone ? extra_.toolName : extra_.toolName.Left(kToolLetters) + L"_";
    if (!source_.container.IsEmpty() || path.IsEmpty()) return;
    const String extension = path.GetExtension(true);
    names_.stem += notWorkspace_ && !extension.IsEmpty() ? extension.Mid(1) : source_.name();
  }

  // An output keeps the name that it has when that is a proposal too.
  HRESULT takeFirstFree(NamedOutput& output, const String& current, IArray* parameters,
                        IGPEnvironmentManager* environments) {
    const auto claimed = query<IGPClaimedOutputs>(environments);
    return answer([&]() -> HRESULT {
      for (std::int32_t number = 1; number <= kLastNumber; ++number) {
        const String path = wholePath(names_.path(number));
        if (claimed && claimed->IsClaimed(path) == S_OK) continue;
        if (!current.IsEmpty() && path.CompareNoCase(current) == 0) return S_OK;
        if (!isOtherOutput(path, parameters) && !exists(path, output.isLayer())) return output.rename(path);
      }
      return S_OK;
    });
  }

 private:
  String wholePath(const String& path) {
    BString whole;
    const HRESULT hr = query<IGPUtilitiesData>(tool_.m_utilities)->QualifyPath(path, whole.out());
    return hr == S_OK && !whole.IsEmpty() ? String(whole.c_str()) : path;
  }
  // Two outputs of a tool would get the same name.
  bool isOtherOutput(const String& path, IArray* parameters) {
    for (std::int32_t i = 0; i < tool_.m_paramCount; ++i) {
      ComPtr<IGPValue> value;
      if (i == index_ || tool_.m_paramRecords[i].direction != qiroGPParameterDirectionOutput) continue;
      UnpackGPValue(parameters, i, nullptr, value.out());
      if (textOf(value.get()).CompareNoCase(path) == 0) return true;
    }
    return false;
  }
  bool exists(const String& path, bool isLayer) {
    ComPtr<ILayer> layer;
    if (query<IRasterCatalogName>(workspace_)) return tool_.isItemOfCatalog(path);
    if (!free_.takeIfFree(path)) return true;
    if (isLayer && extra_.toolName.CompareNoCase(L"MakeRasterLayer") == 0)
      tool_.m_utilities->FindLayer(path, layer.out(), nullptr);
    return layer != nullptr;
  }

  GPRasterFuncBase& tool_;
  FreeNames free_{tool_.m_utilities.get()};
  std::int32_t index_;
  const OutputParamExtra& extra_;
  IGPValue& output_;
  Source source_;
  Proposals names_;
  BOOL notWorkspace_ = 0;  // the place is a dataset that holds others
  ComPtr<IName> workspace_;
};

HRESULT GPRasterFuncBase::UpdateDefaultOutputName(std::int32_t index, IArray* values, IArray* parameters,
                                                  const wchar_t* workspace,
                                                  IGPEnvironmentManager* environments) {
  return UpdateDefaultOutputName2(index, values, parameters, workspace, environments, L"tif");
}

HRESULT GPRasterFuncBase::UpdateDefaultOutputName2(std::int32_t index, IArray* values, IArray* parameters,
                                                   const wchar_t* workspace,
                                                   IGPEnvironmentManager* environments,
                                                   const wchar_t* defaultExtension) {
  if (!values) return E_POINTER;
  ComPtr<IGPValue> value, input;
  BOOL altered = 0;
  if (!UnpackGPValueForUpdateOutput(parameters, index, value.out(), &altered) || !value) return S_OK;
  const bool hasName = isFilled(value.get());
  if (hasName && (altered || !environments)) return S_OK;
  ClearParameterAltered(parameters, index);
  NamedOutput output(value.get());
  if (!output) return S_OK;
  const String current = hasName ? output.name() : String();
  if (GetFirstInputForDefaultOutputName(values, input.out()) == S_FALSE) {
    value->Empty();
    return GPFunctionBase::PackGPValue(value.get(), parameters, index);
  }

  const OutputParamExtra* const extra = GetOutParamExtraxFromIndex(index);
  if (!extra) return S_OK;
  OutputNaming naming(*this, index, *extra, *value, input);
  RETURN_IF_FAILED(naming.choosePlace(values, parameters, workspace, defaultExtension, environments));
  naming.chooseStem();
  RETURN_IF_FAILED(naming.takeFirstFree(output, current, parameters, environments));
  // A variable with a name keeps it: that may be the user's.
  return !hasName && NamingRun::isOn() ? GPFunctionBase::PackGPValue(value.get(), parameters, index) : S_OK;
}

}  // namespace qiro
