// The environment of an analysis: one record behind its three interfaces.
#include "platform/raster/analysisenvironment.h"

#include "platform/com/createinstance.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geometry/geometry.h"
#include "platform/os/files.h"
#include "platform/raster/analysisutil.h"

namespace qiro {
namespace {

// One struct holds all settings so that CopySettings can be a single assignment: a field added
// here is copied without further code. Copies share the objects behind the pointers.
struct Settings {
  ComPtr<ISpatialReference> reference;
  std::int32_t cellSizeKind = qiroLargestCellSize;
  double cellSize = 0;
  std::int32_t extentKind = qiroIntersectionOfExtents;
  // Set exactly when extentKind is qiroGivenSetting; SetExtent changes the two together.
  ComPtr<IEnvelope> extent;
  VARIANT_BOOL extentIsDerived = VARIANT_FALSE;
  ComPtr<IWorkspace> workspace;
  std::int32_t overwrite = qiroMayOverwrite;
  String keyword;
  std::int32_t compression = 0, quality = 0;
  std::int32_t pyramidLevels = 0, pyramidResampling = 1;
  VARIANT_BOOL skipsFirstLevel = VARIANT_FALSE;
  VARIANT_BOOL statistics = VARIANT_FALSE;
  std::int32_t skipX = 1, skipY = 1;
  String ignored;
  std::int32_t tileWidth = 0, tileHeight = 0;
  // The datasets and the elements below are independent settings: putting a snap raster or a mask
  // does not touch its element, nor the other way round.
  ComPtr<IGeoDataset> snapRaster, mask, cellSizeDataset;
  ComPtr<IDEGeoDataset> snapRasterElement, maskElement;
};

class AnalysisEnvironment final
    : public Object<IRasterAnalysisEnvironment, IAnalysisEnvironmentReader, IAnalysisEnvironmentExtended> {
 public:
  // The object itself is kept, not a copy, so later changes to it show here too.
  HRESULT putref_OutSpatialReference(ISpatialReference* reference) override {
    return put(own_.reference, reference);
  }
  HRESULT get_OutSpatialReference(ISpatialReference** reference) override {
    return own_.reference.copyTo(reference);
  }

  // The size matters only for qiroGivenSetting; for other kinds the passed number is ignored and 0
  // is stored. A given 30 is kept as 30.0, while qiroLargestCellSize with 30 leaves 0.
  HRESULT SetCellSize(std::int32_t kind, const VARIANT* size) override {
    double number = 0;
    if (kind == qiroGivenSetting) {
      Variant given = size ? Variant(*size) : Variant();
      // Converted on a copy, before anything is stored, so a size that is not a number leaves the
      // former kind and size in place.
      RETURN_IF_FAILED(given.ChangeType(VT_R8));
      number = given.dblVal;
    }
    own_.cellSizeKind = kind, own_.cellSize = number;
    return S_OK;
  }
  HRESULT GetCellSize(std::int32_t* kind, double* size) override {
    RETURN_IF_FAILED(answerValue(own_.cellSizeKind, kind));
    return answerValue(own_.cellSize, size);
  }
  // A given extent needs an envelope, and this is checked before any change, so a refused call
  // alters nothing. Other kinds drop the envelope that was stored, even when a new one is passed
  // along.
  HRESULT SetExtent(std::int32_t kind, const VARIANT* extent, const VARIANT* snapRaster) override {
    const Variant given = extent ? Variant(*extent) : Variant(),
                  snap = snapRaster ? Variant(*snapRaster) : Variant();
    const auto envelope = query<IEnvelope>(given.isObject() ? given.object() : nullptr);
    if (kind == qiroGivenSetting && !envelope) return E_INVALIDARG;
    own_.extentKind = kind, own_.extent = kind == qiroGivenSetting ? envelope : nullptr;
    // A call without a snap raster keeps the present one. To clear it, pass null to
    // putref_SnapRaster, which writes the same field.
    if (const auto raster = query<IGeoDataset>(snap.isObject() ? snap.object() : nullptr))
      own_.snapRaster = raster;
    return S_OK;
  }
  HRESULT GetExtent(std::int32_t* kind, IEnvelope** extent) override {
    RETURN_IF_FAILED(answerValue(own_.extentKind, kind));
    // Callers get a copy, so changing it does not change the settings. For kinds without an
    // envelope the answer is null, and nothing is cloned.
    return (own_.extent ? cloneOf(own_.extent) : own_.extent).copyTo(extent);
  }
  HRESULT get_ExtentIsDerived(VARIANT_BOOL* derived) override {
    return answerValue(own_.extentIsDerived, derived);
  }
  // A flag on its own: SetExtent does not reset it, so whoever changes the extent has to keep it
  // in step.
  HRESULT put_ExtentIsDerived(VARIANT_BOOL derived) override { return put(own_.extentIsDerived, derived); }

  // Without a workspace of its own it opens the temporary folder as a raster workspace. That one
  // is not stored, so it is opened anew on each call until a workspace is put; putting null
  // returns to this state.
  HRESULT get_OutWorkspace(IWorkspace** workspace) override {
    if (own_.workspace) return own_.workspace.copyTo(workspace);
    return GEOUTIL_OpenWorkspace(CLSID_RasterWorkspaceFactory, temporaryFolder().c_str(), workspace);
  }
  HRESULT putref_OutWorkspace(IWorkspace* workspace) override { return put(own_.workspace, workspace); }

  HRESULT get_Overwrite(std::int32_t* setting) override { return answerValue(own_.overwrite, setting); }
  HRESULT put_Overwrite(std::int32_t setting) override { return put(own_.overwrite, setting); }
  HRESULT get_ConfigKeyword(BSTR* keyword) override { return answerText(own_.keyword.view(), keyword); }
  HRESULT put_ConfigKeyword(const wchar_t* keyword) override { return put(own_.keyword, keyword); }
  // The outputs are answered in turn, and the first refused pointer ends the call. Earlier outputs
  // are then already written; the other getters with several outputs work the same way.
  HRESULT GetCompression(std::int32_t* type, std::int32_t* quality) override {
    RETURN_IF_FAILED(answerValue(own_.compression, type));
    return answerValue(own_.quality, quality);
  }
  // The comma stores the type first; put then stores the quality and supplies the S_OK for both.
  HRESULT PutCompression(std::int32_t type, std::int32_t quality) override {
    return own_.compression = type, put(own_.quality, quality);
  }
  HRESULT GetPyramid(std::int32_t* levels, std::int32_t* resampling, VARIANT_BOOL* skipFirst) override {
    RETURN_IF_FAILED(answerValue(own_.pyramidLevels, levels));
    RETURN_IF_FAILED(answerValue(own_.pyramidResampling, resampling));
    return answerValue(own_.skipsFirstLevel, skipFirst);
  }
  HRESULT PutPyramid(std::int32_t levels, std::int32_t resampling, VARIANT_BOOL skipFirst) override {
    return own_.pyramidLevels = levels, own_.pyramidResampling = resampling,
           put(own_.skipsFirstLevel, skipFirst);
  }
  HRESULT GetStatistics(VARIANT_BOOL* calculate, std::int32_t* skipX, std::int32_t* skipY,
                        BSTR* ignored) override {
    RETURN_IF_FAILED(answerValue(own_.statistics, calculate));
    RETURN_IF_FAILED(answerValue(own_.skipX, skipX));
    RETURN_IF_FAILED(answerValue(own_.skipY, skipY));
    return answerText(own_.ignored.view(), ignored);
  }
  // The skip factors and the ignored values are stored even when calculate is false, so they are
  // still there if statistics are switched on later with the same numbers.
  HRESULT PutStatistics(VARIANT_BOOL calculate, std::int32_t skipX, std::int32_t skipY,
                        const wchar_t* ignored) override {
    own_.statistics = calculate, own_.skipX = skipX, own_.skipY = skipY;
    return put(own_.ignored, ignored);
  }
  HRESULT GetTileSize(std::int32_t* width, std::int32_t* height) override {
    RETURN_IF_FAILED(answerValue(own_.tileWidth, width));
    return answerValue(own_.tileHeight, height);
  }
  HRESULT PutTileSize(std::int32_t width, std::int32_t height) override {
    return own_.tileWidth = width, put(own_.tileHeight, height);
  }

  // The record is reachable only through the class itself, hence the cast. Null and other
  // implementations of the interface are refused with E_INVALIDARG. On success every setting is
  // replaced, including those that are unset in the source.
  HRESULT CopySettings(IRasterAnalysisEnvironment* from) override {
    const auto* const other = dynamic_cast<AnalysisEnvironment*>(from);
    return other ? put(own_, other->own_) : E_INVALIDARG;
  }

  HRESULT get_SnapRaster(IGeoDataset** raster) override { return own_.snapRaster.copyTo(raster); }
  HRESULT putref_SnapRaster(IGeoDataset* raster) override { return put(own_.snapRaster, raster); }
  HRESULT get_SnapRasterElement(IDEGeoDataset** element) override {
    return own_.snapRasterElement.copyTo(element);
  }
  HRESULT putref_SnapRasterElement(IDEGeoDataset* element) override {
    return put(own_.snapRasterElement, element);
  }
  HRESULT get_Mask(IGeoDataset** mask) override { return own_.mask.copyTo(mask); }
  HRESULT putref_Mask(IGeoDataset* mask) override { return put(own_.mask, mask); }
  HRESULT get_MaskElement(IDEGeoDataset** element) override { return own_.maskElement.copyTo(element); }
  HRESULT putref_MaskElement(IDEGeoDataset* element) override { return put(own_.maskElement, element); }
  HRESULT get_CellSizeDataset(IGeoDataset** dataset) override { return own_.cellSizeDataset.copyTo(dataset); }
  HRESULT putref_CellSizeDataset(IGeoDataset* dataset) override { return put(own_.cellSizeDataset, dataset); }

 private:
  // Two type parameters let a raw pointer go into a ComPtr and a plain text into a String through
  // their own assignments. The S_OK lets a setter be one expression.
  template <class Member, class Value>
  static HRESULT put(Member& member, const Value& value) {
    return member = value, S_OK;
  }

  Settings own_;
};

const ClassRegistration registration =
    registerClass<AnalysisEnvironment>(CLSID_RasterAnalysisEnvironment, L"qiro.RasterAnalysisEnvironment");

}  // namespace
}  // namespace qiro
