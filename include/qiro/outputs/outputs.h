// Making new outputs, for tools whose whole work that is.
#pragma once

#include "platform/com/comptr.h"
#include "platform/text/string.h"

namespace qiro {

struct IEnvelope;
struct IFeatureClass;
struct IFields;
struct IGPEnvironmentManager;
struct IGPUtilities;
struct ISpatialReference;
struct ITrackCancel;

// A new output would take the place of one that exists.
inline constexpr HRESULT GP_E_OUTPUT_EXISTS = detail::code(0x80040404);

// An empty feature class at a path, with the fields of a template beside its id and its shape. An
// existing one goes first where the environments allow it, as the last thing before the new one is made.
// `geometry`: POINT, MULTIPOINT, POLYLINE, POLYGON or MULTIPATCH. All pointers but the last may be null.
HRESULT PerformCreateFeatureClass(const String& path, const wchar_t* geometry, IGPUtilities* utilities,
                                  IGPEnvironmentManager* environments, ITrackCancel* tracker,
                                  IFeatureClass** featureClass, IFields* templateFields,
                                  ISpatialReference* reference, IEnvelope* extent, const String& idField);

}  // namespace qiro
