#include "qiro/utilities/typetexts.h"

namespace qiro::GeoprocessingUtil {
namespace {

struct TypeText {
  qiroDatasetType type;
  const wchar_t* text;
};
constexpr TypeText kTypes[] = {{qiroDTContainer, L"Container"},
                               {qiroDTGeo, L"GeoDataset"},
                               {qiroDTFeatureDataset, L"FeatureDataset"},
                               {qiroDTFeatureClass, L"FeatureClass"},
                               {qiroDTPlanarGraph, L"PlanarGraph"},
                               {qiroDTGeometricNetwork, L"GeometricNetwork"},
                               {qiroDTTopology, L"Topology"},
                               {qiroDTText, L"TextDataset"},
                               {qiroDTTable, L"TableDataset"},
                               {qiroDTRelationshipClass, L"RelationshipClass"},
                               {qiroDTRasterDataset, L"RasterDataset"},
                               {qiroDTRasterBand, L"RasterBand"},
                               {qiroDTTin, L"TinDataset"},
                               {qiroDTCadDrawing, L"CadDrawing Dataset"},
                               {qiroDTRasterCatalog, L"Raster Catalog"},
                               {qiroDTToolbox, L"Toolbox"},
                               {qiroDTTool, L"Tool"},
                               {qiroDTNetworkDataset, L"NetworkDataset"},
                               {qiroDTTerrain, L"Terraindataset"},
                               {qiroDTRepresentationClass, L"FeatureClassRepresentation"},
                               {qiroDTCadastralFabric, L"CadastralFabric"},
                               {qiroDTSchematicDataset, L"SchematicDataset"},
                               {qiroDTLocator, L"AddressLocator"},
                               {qiroDTMap, L"Map"},
                               {qiroDTLayer, L"Layer"},
                               {qiroDTStyle, L"Style"},
                               {qiroDTMosaicDataset, L"MosaicDataset"},
                               {qiroDTLasDataset, L"LasDataset"}};

// By the unit's number.
constexpr const wchar_t* kUnits[] = {
    L"qiroUnknownUnits", L"qiroInches",         L"qiroPoints",      L"qiroFeet",        L"qiroYards",
    L"qiroMiles",        L"qiroNauticalMiles",  L"qiroMillimeters", L"qiroCentimeters", L"qiroMeters",
    L"qiroKilometers",   L"qiroDecimalDegrees", L"qiroDecimeters"};

}  // namespace

void ConvertDTIntoString(qiroDatasetType type, BSTR* text) {
  if (!text) return;
  const wchar_t* name = L"Unknown";
  for (const TypeText& each : kTypes) {
    if (each.type == type) name = each.text;
  }
  *text = SysAllocString(name);
}

void ConvertStringIntoDT(const wchar_t* text, qiroDatasetType* type) {
  if (!type) return;
  *type = qiroDTAny;
  for (const TypeText& each : kTypes) {
    if (text && equalNoCase(each.text, text)) *type = each.type;
  }
}

BString ConvertUnitsToXMLString(qiroUnits units) {
  const auto number = static_cast<std::size_t>(units);
  return kUnits[number < std::size(kUnits) ? number : 0];
}

qiroUnits ConvertXMLStringToUnits(const BString& text) {
  for (std::size_t i = 1; i < std::size(kUnits); ++i) {
    if (text == kUnits[i]) return static_cast<qiroUnits>(i);
  }
  return qiroUnknownUnits;
}

}  // namespace qiro::GeoprocessingUtil
