/*
 * Pairs names of data types with words for what people write as their values, and makes a phrase
 * from them. One caller can take the whole table through typeTexts, another can ask textsOf about
 * a single type, which it finds by name in that same table. The table is constant, so no call has
 * to come first, and its texts last as long as the program.
 */
#include "platform/gp/typetexts.h"

#include <algorithm>

#include "platform/gp/gpdatatype.h"
#include "platform/text/told.h"

namespace qiro {
namespace {

// A row with two texts keeps the default example from TypeText, an empty text and not a null
// pointer. The example gets printed behind ", like ", so the words have to read well in front of
// it. textsOf takes the first row that fits, so a second row for the same type would have no
// effect there.
constexpr TypeText kTexts[] = {
    {L"GPString", L"any text"},
    {L"GPLong", L"a whole number", L"12"},
    {L"GPDouble", L"a number", L"12.5"},
    {L"GPBoolean", L"true or false"},
    {L"GPDate", L"a date, with a time or without", L"2024-05-31 18:30:00"},
    {L"GPVariant", L"any value"},
    {L"GPSQLExpression", L"a condition", L"LANES > 2 AND NAME LIKE 'A%'"},
    {L"GPLinearUnit", L"a distance", L"10 Meters"},
    {L"GPArealUnit", L"an area", L"2 Hectares"},
    {L"GPExtent", L"XMIN YMIN XMAX YMAX, a dataset, MAXOF, MINOF or DEFAULT", L"8 45 12 50"},
    {L"GPEnvelope", L"XMIN YMIN XMAX YMAX", L"8 45 12 50"},
    {L"GPPoint", L"two numbers, to the east and to the north", L"8.5 50.1"},
    {L"GPSpatialReference", L"a well-known text, a name or number of the EPSG register, or a dataset",
     L"EPSG:25833"},
    {L"GPCoordinateSystem", L"a well-known text, a name or number of the EPSG register, or a dataset",
     L"EPSG:25833"},
    {L"GPRandomNumberGenerator", L"a seed, and ACM599, STANDARD_C or MERSENNE_TWISTER", L"7 ACM599"},
    {L"analysis_cell_size", L"a number, a raster, MAXOF or MINOF"},
    {L"GPCellSizeXY", L"two numbers", L"30 20"},
    {L"GPGSXGDBEnvTileSize", L"two whole numbers", L"128 128"},
    {L"GPGSXGDBEnvCompression", L"LZ77, JPEG or JPEG2000 with a quality, LERC with an error, or NONE",
     L"JPEG 75"},
    {L"GPGSXGDBEnvPyramid",
     L"NONE, or PYRAMIDS with levels, resampling, compression, quality and SKIP_FIRST or NO_SKIP",
     L"PYRAMIDS -1 NEAREST DEFAULT 75 NO_SKIP"},
    {L"GPGSXGDBEnvStatistics", L"NONE, or STATISTICS with the steps between cells across and down",
     L"STATISTICS 1 1"},
    {L"Field", L"the name of a field"},
    {L"GPFields", L"definitions of fields, as a tool has made them"},
    {L"GPFieldNameList", L"names of fields, separated by ;"},
    {L"GPFieldMapping", L"the text of a FieldMappings object"},
    {L"GPFieldInfo", L"fields of a layer, separated by ;", L"NAME TITLE VISIBLE NONE"},
    {L"GPLayer", L"the name of a layer, or a layer file"},
    {L"GPGroupLayer", L"the name of a group layer, or a layer file"},
    {L"GPFeatureLayer", L"the name of a layer, a layer file, or the path of a feature class"},
    {L"GPRasterLayer", L"the name of a layer, a layer file, or the path of a raster"},
    {L"GPTableView", L"the name of a layer, a layer file, or the path of a table"},
    {L"GPValueTable", L"rows separated by ;, and cells by blanks", L"'Main Street' 2;Lane 1"},
    {L"GPDataTable", L"rows separated by ;, and cells by blanks"},
    {L"GPRecordSet", L"the path of a table, or its rows as a service sends them"},
    {L"GPFeatureRecordSetLayer", L"the path of a feature class, or its features as a service sends them"},
    {L"GPRasterData", L"the path of a raster, or what a service sends"},
    {L"GPDataFile", L"the path of a file, or what a service sends"},
    {L"DEWorkspace", L"a folder, a geodatabase or a connection file"},
    {L"DEFolder", L"a folder"},
    {L"DEFile", L"a file"},
    {L"GPNetCDFWorkspace", L"a NetCDF file (.nc)"},
    {L"DELayer", L"a layer file (.lyr)"},
    {L"DETable", L"the path of a table"},
    {L"DEFeatureClass", L"the path of a feature class"},
    {L"DEShapefile", L"the path of a shapefile"},
    {L"DEFeatureDataset", L"the path of a feature dataset"},
    {L"DERasterCatalog", L"the path of a raster catalog"},
    {L"DERepresentationClass", L"the path of a representation"},
    {L"DERelationshipClass", L"the path of a relationship class"},
    {L"DERasterDataset", L"the path of a raster"},
    {L"GPGSXGeoData", L"the path of a raster, or of features that become one"},
    {L"GPRasterFormulated", L"the path of a raster, or a number that stands for one"},
    {L"DERasterBand", L"the path of a raster's band", L"elevation.tif/Band_1"},
    {L"DECoverage", L"the path of a coverage, which nothing here reads"},
    {L"DEMapDocument", L"a map (.mxd)"},
};

}  // namespace

// A view of the table with its length, not a copy; new rows show up here without a change.
std::span<const TypeText> typeTexts() { return kTexts; }

String textsOf(IGPDataType* type) {
  // For a list of GPDouble the member type gives the name, so the answer is that of a single
  // number. Where no member type comes back, the type itself is named. Only one level is
  // unwrapped.
  const auto member = told(type, &IGPMultiValueType::get_MemberDataType);
  const String name = dataTypeName(member ? member.get() : type);
  const auto found = std::ranges::find_if(kTexts, [&](const TypeText& each) { return name == each.type; });
  // A type without a row gives an empty text, not a failure.
  if (found == std::end(kTexts)) return {};
  // The first character tells whether there is an example: in an empty one it is the closing zero.
  // GPDouble gives "a number, like 12.5", GPString just "any text". The words become a String
  // first, as two plain pointers cannot be joined with +.
  return *found->example ? String(found->words) + L", like " + found->example : String(found->words);
}

}  // namespace qiro
