// RasterTool: what the tools of this toolbox have in common. A tool lists its parameters and outputs, says
// what it takes, and names the cells that it computes; the rest is here.
//
//   class Slope final : public Object<RasterTool> {
//    public:
//     Slope() : Object(L"Slope", parameters(), outputs()) { … SetRasterDomain(&record(0), …); }
//    protected:
//     std::shared_ptr<raster::CellSource> compute() override { return std::make_shared<SlopeCells>(…); }
//   };
//
// `compute` answers at once: the cells are computed block by block when the result is saved (operators.h).
#pragma once

#include <memory>
#include <vector>

#include "platform/raster/cells.h"
#include "qiro/raster/gprasterfuncbase.h"

namespace rastertools {

using namespace qiro;
using ParamRecord = GPGSXFunc::ParamRecord;

inline constexpr CLSID CLSID_RasterToolbox = "{A3C9E1D4-5B27-4F60-8E1A-7D2C6B90F314}"_guid;

// The records of "in_raster" and "out_raster", which most tools have.
ParamRecord inputRaster();
ParamRecord outputRaster();

struct ToolOutput {
  std::int32_t parameter;
  double code = 0;  // qiro/raster/paramrecord.h
};

// What the base tells of the outputs, for tools that compute by it.
class OperatorSettings final : public Object<IRasterAnalysisPrivate, IRasterOpBaseSPS> {
 public:
  HRESULT putref_AnalysisEnvironment(IRasterAnalysisEnvironment* given) override {
    return environment = given, S_OK;
  }
  HRESULT SetOutputPixelKind(std::int32_t output, qiroRasterPixelKind kind, std::int32_t) override {
    return isInteger.resize(static_cast<std::size_t>(output) + 1),
           isInteger.back() = kind == qiroIntegerPixels, S_OK;
  }
  HRESULT SetOutputBandCount(std::int32_t count) override { return bandCount = count, S_OK; }
  HRESULT SetCallbackEnvironment(IUnknown*) override { return S_OK; }
  HRESULT SetCallbackParameters(IUnknown*, IUnknown*) override { return S_OK; }

  ComPtr<IRasterAnalysisEnvironment> environment;
  std::vector<bool> isInteger;  // by output
  std::int32_t bandCount = -1;
};

class RasterTool : public GPRasterFuncBase {
 public:
  using Interfaces = InterfaceList<IGPFunction>;

  RasterTool(const wchar_t* name, std::vector<ParamRecord> records, const std::vector<ToolOutput>& outputs);
  RasterTool(const RasterTool&) = delete;
  RasterTool& operator=(const RasterTool&) = delete;
  ~RasterTool() override;

  HRESULT GetRenderer(IGPParameter* parameter, VARIANT* renderer) override;
  HRESULT Validate(IArray* parameters, VARIANT_BOOL updateValues, IGPEnvironmentManager* environments,
                   IGPMessages** messages) override;
  HRESULT Execute(IArray* parameters, ITrackCancel* cancel, IGPEnvironmentManager* environments,
                  IGPMessages* messages) override;

 protected:
  // The cells of the first output. The getters of the base read the values; failures are thrown.
  virtual std::shared_ptr<raster::CellSource> compute() = 0;
  // Makes the outputs. Tools whose result is no raster do it their own way.
  virtual HRESULT produce();

  HRESULT InitParamFromRecord(IGPParameterEdit* parameter, ParamRecord* record) override;
  HRESULT QueryOutputPixelType(OutputParamExtra* extra, IArray* values, VARIANT_BOOL* integer) override;
  HRESULT MakeOperator(IRasterAnalysisPrivate** rasterOp) override;
  HRESULT UpdateParams(IArray* parameters, IGPMessages* messages) override;
  HRESULT ValidateParams(IArray* parameters, IGPMessages* messages) override;

  // The keywords that a text parameter takes.
  void allow(std::int32_t index, std::initializer_list<const wchar_t*> keywords);

  ParamRecord& record(std::int32_t index) { return records_[static_cast<std::size_t>(index)]; }
  const OperatorSettings& settings() const { return *settings_; }

 private:
  HRESULT run(IArray* parameters, IGPEnvironmentManager* environments, IGPMessages* messages);
  HRESULT settleCells(IArray* parameters, IGPEnvironmentManager* environments, IGPMessages* messages);
  HRESULT mergeCellSize(IArray* parameters, IGPEnvironmentManager* environments, IGPMessages* messages);
  HRESULT mergeMask(IGPEnvironmentManager* environments, IGPMessages* messages);
  void readValues(IArray* parameters);
  HRESULT explainMissingCells();
  void tellBands(IGPMessages* messages);
  std::int32_t firstOutput();
  HRESULT validateOne(std::int32_t index, IArray* parameters, IGPMessages* messages);

  std::vector<ParamRecord> records_;
  ComPtr<OperatorSettings> settings_;
  BString workspace_;  // where the settings of the call put outputs; empty when they say nothing
};

}  // namespace rastertools
