// Copy Raster: a tool of rasters as short as it can be. The settings do the rest: extent, snap raster,
// coordinate system, resampling, NoData, compression, pyramids and statistics.
#include "platform/geometry/geometry.h"
#include "platform/gp/valuetext.h"
#include "platform/raster/raster.h"
#include "toolboxes/management/tools.h"

namespace management {
namespace {

class CopyRaster final : public Object<GPFunctionBase> {
 public:
  CopyRaster() : Object(L"CopyRaster", CLSID_ManagementToolbox) {}

  HRESULT get_ParameterInfo(IArray** out) override {
    return parameters({{L"in_raster", L"Input Raster", L"DERasterDataset"},
                       {L"out_raster", L"Output Raster", L"DERasterDataset", kOutput},
                       {L"config_keyword", L"Configuration Keyword", L"GPString", kOptional}},
                      out);
  }

  HRESULT UpdateParameters(IArray* values, IGPEnvironmentManager* environments) override {
    proposeOutput(this, environments, values, 1, 0);
    return S_OK;
  }
  // Each format has its own rules for names and bands.
  HRESULT UpdateMessages(IArray* values, IGPEnvironmentManager*, IGPMessages* messages) override {
    TestOutputRasterFileName(values, messages, -1, 0, 1);
    TestInputNotOutput(create<IGPUtilities>(CLSID_GPUtilities).get(), values, values, 0, -1, 1, messages);
    return S_OK;
  }

  HRESULT Execute(IArray* values, ITrackCancel* cancel, IGPEnvironmentManager* environments,
                  IGPMessages* messages) override {
    const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
    ComPtr<IGPValue> input;
    ComPtr<IDataElement> output;
    ComPtr<IRaster> raster;
    BString keyword;
    GetBSTRValue(values, 2, keyword.out());
    RETURN_IF_FAILED(UnpackGPValue(values, 0, input.out()));
    RETURN_IF_FAILED(UnpackDataElement(values, 1, output.out()));
    RETURN_IF_FAILED(utilities->OpenRaster(input.get(), raster.out()));
    const auto snapRaster = GetOutputSnapRaster(environments);
    if (const String named = GetStringEnv(environments, GPEnvConstants::c_snapRaster);
        !snapRaster && !named.IsEmpty()) {
      constexpr std::int32_t kNoDataset = 110;
      AddMessageArgs(qiroGPMessageTypeError, kNoDataset, messages, named);
      return E_FAIL;
    }
    const bool staysCoded =
        GetRasterEnvResampleType(environments) != RSP_NearestNeighbor && hasCodes(raster.get());
    RETURN_IF_FAILED(SaveRasterAsRasterDataset(
        utilities.get(), withKeyword(environments, keyword).get(), output.get(), raster.get(),
        GetAOI(environments, nullptr).get(), GetOutputSpatialRef(environments).get(), snapRaster.get(),
        nullptr, staysCoded ? RSP_NearestNeighbor : -1, messages, cancel));
    if (staysCoded && !showsStoredCells(raster.get()))
      messages->AddMessage(
          (textOf(input.get()) +
           L" has codes, as its table of colours or values says: the nearest cells were taken, "
           L"and no means.")
              .c_str());
    return S_OK;
  }
};

}  // namespace

ComPtr<IGPEnvironmentManager> withKeyword(IGPEnvironmentManager* environments, const BString& keyword) {
  ComPtr<IGPEnvironmentManager> own(environments);
  ComPtr<IGPEnvironment> setting;
  if (keyword.IsEmpty()) return own;
  own = create<IGPEnvironmentManager>(CLSID_GPEnvironmentManager);
  if (!own) return nullptr;
  own->putref_Parent(environments);
  own->FindEnvironment(GPEnvConstants::c_configKeyword, setting.out());
  own->SetEnvironmentValue(setting.get(), Variant(keyword));
  return own;
}

ComPtr<IGPFunction> makeCopyRaster() { return make<CopyRaster>(); }

}  // namespace management
