// Small services for objects: the value inside a value, a mark for those that a background operation uses,
// and objects kept in memory.
//
//   SetInUseInBackground(layer, VARIANT_TRUE);
//
//   ComPtr<IObjectStream> kept;
//   SaveToMemoryBlob(layer, kept.out());
//   LoadFromMemoryBlob(kept.get(), copy.out());       // as often as one likes
#pragma once

#include "platform/gp/datatype.h"
#include "platform/text/objectstream.h"

namespace qiro::GeoprocessingUtil {

// A value that only wraps a text or an object becomes a value of the data type; others are handed out as they
// are. Null for an empty one, and for other content.
HRESULT DecodeDatasetParam(IGPValue* value, IGPDataType* dataType, IGPValue** decoded);

// Marks an object, and the one that it stands around. An object without a flag of its own carries a mark, if
// it can.
void SetInUseInBackground(IUnknown* object, VARIANT_BOOL flag);
// The inner object's answer counts, where there is one.
void GetInUseInBackground(IUnknown* object, VARIANT_BOOL* flag);

// Null when the object cannot be saved, or read back.
void SaveToMemoryBlob(IUnknown* object, IObjectStream** stream);
void LoadFromMemoryBlob(IObjectStream* stream, IUnknown** object);

}  // namespace qiro::GeoprocessingUtil
