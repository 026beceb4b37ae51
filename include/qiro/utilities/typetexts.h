// Dataset types and linear units by the texts that parameters, lists of renamed data and XML write.
#pragma once

#include "platform/geodatabase/dataset.h"
#include "platform/geometry/units.h"
#include "platform/text/bstring.h"

namespace qiro::GeoprocessingUtil {

// "FeatureClass"; "Unknown" for what has no text. The caller frees it.
void ConvertDTIntoString(qiroDatasetType type, BSTR* text);
// Without regard to case; qiroDTAny for other texts.
void ConvertStringIntoDT(const wchar_t* text, qiroDatasetType* type);

// "qiroMeters"; letter case counts.
BString ConvertUnitsToXMLString(qiroUnits units);
qiroUnits ConvertXMLStringToUnits(const BString& text);

}  // namespace qiro::GeoprocessingUtil
