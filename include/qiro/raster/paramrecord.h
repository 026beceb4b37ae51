// How a raster tool describes itself: one record for each parameter, one more for each output of which more
// is known. Tools write their records as a table (examples/rastertools).
#pragma once

#include "platform/com/variant.h"
#include "platform/gp/parameter.h"
#include "platform/text/string.h"

namespace qiro::GPGSXFunc {

// The array belongs to the tool. Objects that are missing are made when they are needed.
struct ParamRecord {
  const wchar_t* name = nullptr;
  const wchar_t* dataTypeName = nullptr;  // for the tool: the type by its name
  const wchar_t* displayName = nullptr;   // messages use it, or else the name
  std::int32_t direction = qiroGPParameterDirectionInput;
  std::int32_t parameterType = qiroGPParameterTypeRequired;
  std::int32_t displayOrder = 0;         // for the tool
  const CLSID* dataTypeCLSID = nullptr;  // outputs of CLSID_DERasterDatasetType are rasters
  const IID* dataTypeIID = nullptr;      // what the type answers: IGPGSXGeoDataType, IGPMultiValueType, …
  const wchar_t* category = nullptr;     // for the tool
  const wchar_t* environment = nullptr;  // for the tool: the setting that is the default
  const VARIANT* defaultVariant = nullptr;  // a literal default: a text, a boolean, a number
  ComPtr<IGPDataType> dataType = nullptr;
  ComPtr<IGPDomain> domain = nullptr;
  ComPtr<IGPValue> defaultValue = nullptr;
  std::uint32_t dependencyMask = 0;  // bit i: it depends on parameter i
  std::intptr_t toolWords[5] = {};   // for the tool
};

// What an output will be like. A code number packs four digits and a fraction: 0.3121 is 3, 1, 2, 1.
struct OutputParamExtra {
  OutputParamExtra(std::int32_t index, const String& tool, double code);

  std::int32_t paramIndex;
  // The first: 4 when a raster takes its bands from the inputs; 0 points, 1 lines, 2 polygons for features.
  // The fourth: the parameter (from 1) whose text field the table gets.
  std::int32_t precisionDigits[4] = {};
  double workingFraction = 0;  // is set to `fraction` before each use
  double fraction = 0;
  ComPtr<IArray> extraFields;  // IField objects that the output's table has in addition; may be null
  std::int32_t extraFieldsFlag = 0;
  String toolName;  // also begins the output's default name
};

}  // namespace qiro::GPGSXFunc
