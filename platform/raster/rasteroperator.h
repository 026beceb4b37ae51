// Operators: the objects in which raster tools compute. A tool hands its operator the environment of the
// analysis and what is known of the outputs, then asks it for a raster, whose cells are computed when they
// are saved (cells.h).
#pragma once

#include "platform/com/unknown.h"

namespace qiro {

struct IDatasetName;
struct IRasterAnalysisEnvironment;

struct IRasterAnalysisPrivate : IUnknown {
  static constexpr GUID iid = "{6B0E2D51-8C43-4F7A-9D15-3E7A60C2B420}"_guid;
  virtual HRESULT putref_AnalysisEnvironment(IRasterAnalysisEnvironment* environment) = 0;
};

// An operator that writes its outputs itself.
struct IRasterOpBase : IUnknown {
  static constexpr GUID iid = "{6B0E2D51-8C43-4F7A-9D15-3E7A60C2B421}"_guid;
  virtual HRESULT SetOutputName(std::int32_t output, IDatasetName* name) = 0;
};

enum qiroRasterPixelKind : std::int32_t { qiroIntegerPixels = 1, qiroFloatingPixels = 2 };

struct IRasterOpBaseSPS : IUnknown {
  static constexpr GUID iid = "{6B0E2D51-8C43-4F7A-9D15-3E7A60C2B422}"_guid;
  virtual HRESULT SetOutputPixelKind(std::int32_t output, qiroRasterPixelKind kind, std::int32_t bits) = 0;
  virtual HRESULT SetOutputBandCount(std::int32_t count) = 0;  // -1 when it is not known
  // For features that become rasters: from these the operator works out a cell size. Null clears them.
  virtual HRESULT SetCallbackEnvironment(IUnknown* environment) = 0;
  virtual HRESULT SetCallbackParameters(IUnknown* cellSizeParameter, IUnknown* otherParameter) = 0;
};

}  // namespace qiro
