// RasterTool: what the tools of this toolbox have in common. A tool lists its parameters and outputs, says
// what it takes, and makes the raster of its cells; the rest is here.
//
//   class Slope final : public Object<RasterTool> {
//    public:
//     Slope() : Object(L"Slope", kParameters, kOutputs) { … SetRasterDomain(&record(0), …); }
//    protected:
//     HRESULT Compute(IArray* values, ComPtr<IGeoDataset>& result) override;
//   };
//
// Compute answers at once: its raster is computed block by block when it is saved (operators.h).
#pragma once

#include <vector>

#include "qiro/raster/gprasterfuncbase.h"

namespace rastertools {

using namespace qiro;

inline constexpr CLSID CLSID_RasterToolbox = "{A3C9E1D4-5B27-4F60-8E1A-7D2C6B90F314}"_guid;

struct ToolOutput {
  std::int32_t parameter;
  const wchar_t* namePrefix;  // of its default name
  double code = 0;            // qiro/raster/paramrecord.h
};

class RasterTool : public GPRasterFuncBase {
 public:
  using Interfaces = InterfaceList<IGPFunction>;

  RasterTool(const wchar_t* name, std::vector<GPGSXFunc::ParamRecord> records,
             std::vector<ToolOutput> outputs);
  RasterTool(const RasterTool&) = delete;
  RasterTool& operator=(const RasterTool&) = delete;
  ~RasterTool() override;

  HRESULT GetRenderer(IGPParameter* parameter, VARIANT* renderer) override;
  HRESULT Validate(IArray* values, VARIANT_BOOL updateValues, IGPEnvironmentManager* environments,
                   IGPMessages** messages) override;
  HRESULT Execute(IArray* values, ITrackCancel* cancel, IGPEnvironmentManager* environments,
                  IGPMessages* messages) override;

 protected:
  // The raster of the tool's first output. The getters of the base read the values.
  virtual HRESULT Compute(ComPtr<IGeoDataset>& result) = 0;

  HRESULT InitParamFromRecord(IGPParameterEdit* parameter, ParamRecord* record) override;
  HRESULT QueryOutputPixelType(OutputParamExtra* extra, IArray* values, VARIANT_BOOL* integer) override;
  HRESULT MakeOperator(IRasterAnalysisPrivate** rasterOp) override;
  HRESULT UpdateParams(IArray* parameters, IGPMessages* messages) override;
  HRESULT ValidateParams(IArray* parameters, IGPMessages* messages) override;

  ParamRecord& record(std::int32_t index) { return records_[static_cast<std::size_t>(index)]; }

 private:
  HRESULT run(IArray* values, IGPEnvironmentManager* environments, IGPMessages* messages);
  HRESULT settleCells(IArray* values, IGPEnvironmentManager* environments, IGPMessages* messages);

  std::vector<ParamRecord> records_;
};

}  // namespace rastertools
