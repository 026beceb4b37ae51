// The projections that coordinate systems are built from, with the parameters that each takes.
#pragma once

#include <string>

#include "platform/geometry/coordinatesystem.h"
#include "platform/geometry/spatialreference.h"

namespace qiro {

// A projection with the parameters it takes, all zero. One of an unknown code defines no system.
ComPtr<IProjection> makeProjection(std::int32_t code);
// That of a projected system, with its values.
ComPtr<IProjection> projectionOf(const CoordinateSystem& system);
ComPtr<IProjectionParameter> makeProjectionParameter(std::int32_t code);
ComPtr<ILinearUnit> makeLinearUnit(std::wstring name, std::int32_t code, double metres);

// Writes the projection as CoordinateSystem::projectedOn takes it. Lengths among the parameters are
// in the unit given. E_INVALIDARG, with words, for what is not known.
HRESULT describeProjection(IProjection* projection, IArray* parameters, double metresPerUnit,
                           std::string& definition);

}  // namespace qiro
