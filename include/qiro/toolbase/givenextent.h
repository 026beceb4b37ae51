// Where the setting "extent" lies: the one rule of all tools. A dataset, or an envelope with a coordinate
// system, brings its own; plain numbers count in the system of the data that a tool reads, whatever its
// output gets.
#pragma once

#include "platform/com/comptr.h"

namespace qiro {

struct IEnvelope;
struct IGPEnvironmentManager;
struct ISpatialReference;

// A copy of an extent, in a wanted system or else in its own. An empty one when nothing of it has a place
// there; null for null.
ComPtr<IEnvelope> placedExtent(IEnvelope* extent, ISpatialReference* ofData,
                               ISpatialReference* wanted = nullptr);
// That of the settings; null when they give none.
ComPtr<IEnvelope> givenExtent(IGPEnvironmentManager* environments, ISpatialReference* ofData,
                              ISpatialReference* wanted = nullptr);
// The same for the system of a dataset.
ComPtr<IEnvelope> givenExtentFor(IGPEnvironmentManager* environments, IUnknown* dataset,
                                 ISpatialReference* wanted = nullptr);

}  // namespace qiro
