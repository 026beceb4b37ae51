// Where an application says who hears what its scripts call back: signs of life and what is no message of a run.
#pragma once

#include "platform/gp/geoprocessor.h"

namespace qiro {

// Answered by a geoprocessor.
struct IGeoprocessorCallbacks : IUnknown {
  static constexpr GUID iid = "{5B0E7E0C-6B53-4C4B-9B0E-2D1C5A3F7E64}"_guid;
  virtual HRESULT putref_CallbackSink(IGeoprocessorCallbackSink* sink) = 0;  // null for nobody
};

}  // namespace qiro
