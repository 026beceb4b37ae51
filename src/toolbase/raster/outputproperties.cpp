// What a raster output will be, told before the tool runs.
#include <cmath>

#include "platform/com/createinstance.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/fields.h"
#include "platform/geometry/geometry.h"
#include "qiro/outputs/rasters.h"

namespace qiro {
namespace {

// These go into the band's TableKind, which is chosen by the same condition as HasTable, so the
// two agree.
enum : std::int32_t { kWithTable = 1, kWithoutTable = 99 };

struct TableField {
  const wchar_t* name;
  qiroFieldType type;
};

// Gives the band its reference, extent, cell size and, where they can be worked out, its row and
// column counts. The extent must not be null; describeOutput checks that before it calls.
void placeBand(const ComPtr<IDERasterBand>& band, IEnvelope* extent, double cellSize) {
  ComPtr<ISpatialReference> reference;
  const WKSEnvelope box = envelopeOf(extent);
  query<IGeometry>(extent)->get_SpatialReference(reference.out());
  const auto place = query<IDEGeoDataset>(band);
  place->putref_SpatialReference(reference.get());
  place->putref_Extent(extent);
  band->put_CellSizeX(cellSize);
  band->put_CellSizeY(cellSize);
  // Rounds to the nearest whole cell, with halves going up. A box 104 high with cells of 10 gives
  // floor(10.4 + 0.5) = 10 rows, and one 105 high gives floor(10.5 + 0.5) = 11.
  const double rows = std::floor(box.Height() / cellSize + 0.5),
               columns = std::floor(box.Width() / cellSize + 0.5);
  constexpr double most = std::numeric_limits<std::int32_t>::max();
  // The tests are negated so that NaN, which fails each comparison, is turned away too. A double
  // beyond the 32-bit range has no defined conversion to an integer, so the band then keeps its
  // extent and cell size but gets no height or width.
  if (!(cellSize > 0) || !(rows <= most) || !(columns <= most)) return;
  band->put_Height(static_cast<std::int32_t>(rows));
  band->put_Width(static_cast<std::int32_t>(columns));
}

// The fields are collected in a list of their own, in the order given, and reach the table only at
// the end. If one of them cannot be created, the table is left as it was and not half described.
void describeTable(const ComPtr<IDERasterBand>& band, std::initializer_list<TableField> fields) {
  const auto table = query<IDETable>(band);
  const auto list = create<IFieldsEdit>(CLSID_Fields);
  if (!table || !list) return;
  for (const TableField& wanted : fields) {
    const auto field = create<IFieldEdit>(CLSID_Field);
    if (!field) return;
    field->put_Name(wanted.name);
    field->put_Type(wanted.type);
    list->AddField(query<IField>(field).get());
  }
  table->put_HasOID(VARIANT_TRUE);
  table->put_OIDFieldName(L"ObjectID");
  table->putref_Fields(query<IFields>(list).get());
}

// Both public functions end here. An empty field list stands for a raster that is not integer, so
// one argument decides the integer flag, the table flag, the table kind and whether fields are
// described.
HRESULT describeOutput(IDERasterDataset* element, const wchar_t* format, IEnvelope* extent, double cellSize,
                       std::initializer_list<TableField> fields) {
  const auto data = query<IDataElement>(element);
  const auto band = create<IDERasterBand>(CLSID_DERasterBand);
  const auto bands = create<IArray>(CLSID_Array);
  if (!data || !band || !bands) return E_FAIL;
  const bool isInteger = fields.size() > 0;
  element->put_BandCount(1);
  element->put_Format(format);
  band->put_IsInteger(isInteger ? VARIANT_TRUE : VARIANT_FALSE);
  band->put_HasTable(isInteger ? VARIANT_TRUE : VARIANT_FALSE);
  band->put_TableKind(isInteger ? kWithTable : kWithoutTable);
  // Without an extent the band stays unplaced: no reference, cell size, height or width is put,
  // and cellSize is not read.
  if (extent) placeBand(band, extent, cellSize);
  if (isInteger) describeTable(band, fields);
  bands->Add(band.get());
  // The element reaches its single band through this array of children, which replaces the
  // children it had.
  data->putref_Children(bands.get());
  data->put_ChildrenExpanded(VARIANT_TRUE);
  data->put_FullPropsRetrieved(VARIANT_TRUE);
  return S_OK;
}

}  // namespace

// Answers for a GRID. An integer raster gets the table fields VALUE and COUNT, both integer. Any
// value other than VARIANT_FALSE counts as integer.
HRESULT SetRasterOutputProperties(IDERasterDataset* element, IEnvelope* extent, double cellSize,
                                  VARIANT_BOOL isInteger) {
  if (isInteger == VARIANT_FALSE) return describeOutput(element, L"GRID", extent, cellSize, {});
  return describeOutput(element, L"GRID", extent, cellSize,
                        {{L"VALUE", qiroFieldTypeInteger}, {L"COUNT", qiroFieldTypeInteger}});
}

// Answers for a TIFF whose cells come from a field of the given type. COUNT is a double here,
// unlike in the GRID form above.
HRESULT SetRasterOutputProperties(IDERasterDataset* element, IEnvelope* extent, double cellSize,
                                  qiroFieldType type, const wchar_t* name) {
  const TableField value{L"VALUE", qiroFieldTypeInteger}, count{L"COUNT", qiroFieldTypeDouble};
  // These types take the path without a table, as the empty list makes describeOutput mark the
  // band as not integer.
  if (type == qiroFieldTypeSingle || type == qiroFieldTypeDouble || type == qiroFieldTypeGeometry)
    return describeOutput(element, L"TIFF", extent, cellSize, {});
  // Only this case reads name. A string field called ZONE gives a table of VALUE, COUNT and ZONE,
  // with the texts beside the integer cell values.
  if (type == qiroFieldTypeString)
    return describeOutput(element, L"TIFF", extent, cellSize, {value, count, {name, qiroFieldTypeString}});
  return describeOutput(element, L"TIFF", extent, cellSize, {value, count});
}

}  // namespace qiro
