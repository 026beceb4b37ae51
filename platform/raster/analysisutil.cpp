/*
 * Looks up items of raster catalogs, picks pixel types with their NoData values, and compares
 * references and measures cells for raster tools. The functions share no state and need no order
 * among themselves; results go out through pointers and references. A catalog name goes through
 * ParsingRcRdsNames, which fetches a row by its id or leaves the search to `findItem`. Pixel types
 * are chosen either from a range of values or from what a format can store. Code that throws, such
 * as `counted`, runs inside `answer`, so that callers get a result code.
 */
#include "platform/raster/analysisutil.h"

#include <algorithm>
#include <cmath>
#include <span>

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/filter.h"
#include "platform/geometry/geometry.h"
#include "platform/raster/formats.h"

namespace qiro {
namespace {

bool hasColorMap(IRaster* raster) {
  ComPtr<IRasterColorMap> colors;
  return SUCCEEDED(raster->get_ColorMap(colors.out())) && colors;
}

// The row with the name, when there is one.
HRESULT findItem(IRasterCatalog* catalog, const String& name, std::int32_t* objectId, IRow** row) {
  std::int32_t index = -1;
  ComPtr<IFields> fields;
  ComPtr<IField> field;
  ComPtr<ICursor> rows;
  ComPtr<IRow> found;
  BString fieldName;
  const auto table = query<ITable>(catalog);
  const auto filter = create<IQueryFilter>(CLSID_QueryFilter);
  RETURN_IF_FAILED(catalog->get_NameFieldIndex(&index));
  // Success without touching the outputs means "no such item"; the caller has set them to -1 and
  // null before.
  if (index < 0 || !filter) return S_OK;
  RETURN_IF_FAILED(table->get_Fields(fields.out()));
  RETURN_IF_FAILED(fields->get_Field(index, field.out()));
  RETURN_IF_FAILED(field->get_Name(fieldName.out()));
  String quoted = name;
  // Inside an SQL text a quote is written twice: O'Hara is searched as 'O''Hara'.
  quoted.Replace(L"'", L"''");
  RETURN_IF_FAILED(
      filter->put_WhereClause(String::formatted(L"%s = '%s'", fieldName.c_str(), quoted.c_str())));
  RETURN_IF_FAILED(table->Search(filter.get(), VARIANT_FALSE, rows.out()));
  // The first row counts; more rows with the same name are not looked for.
  RETURN_IF_FAILED(rows->NextRow(found.out()));
  if (!found) return S_OK;
  RETURN_IF_FAILED(found->get_OID(objectId));
  return found.copyTo(row);
}

// Rounds to the nearest count, but a length above 0 gets at least one cell: 95 by 10 gives 10, and
// 3 by 10 gives 1 instead of 0. The limit is checked before the conversion, which would be
// undefined beyond it.
std::int32_t counted(double length, double cell) {
  if (!(length > 0)) return 0;
  const double cells = std::floor(length / cell + 0.5);
  if (cells > std::numeric_limits<std::int32_t>::max())
    throw Failure{E_INVALIDARG, L"The cell size is too small for the extent."};
  return std::max(static_cast<std::int32_t>(cells), 1);
}

}  // namespace

std::int32_t ParsingRcRdsNames(IRasterCatalog* catalog, String& name, String&, std::int32_t* objectId,
                               String& itemName, IRow** row) {
  const auto table = query<ITable>(catalog);
  if (!table || !objectId || !row) return -1;
  *objectId = -1;
  *row = nullptr;
  constexpr std::wstring_view prefix = L"OBJECTID=";
  // An id must belong to an existing row, otherwise the answer is -1. `itemName` is left alone on
  // this path.
  if (name.StartsWithNoCase(prefix)) {
    *objectId = String(name.view().substr(prefix.size())).AsLong();
    return FAILED(table->GetRow(*objectId, row)) ? -1 : 0;
  }
  if (name.IsEmpty()) return -1;
  itemName = name;
  // A name that is not found is a success as well: the id stays -1 and the row null, by which
  // callers tell a new item from an existing one.
  return SUCCEEDED(findItem(catalog, name, objectId, row)) ? 0 : -1;
}

rstPixelType GEOUTIL_GetPixelTypeFromMinMax2(double minimum, double maximum, VARIANT_BOOL flag,
                                             Variant& noData, VARIANT_BOOL) {
  // Tried in this order, so the first that fits wins. 0 to 254 fits PixelU8 with 255 left over; 0
  // to 255 leaves nothing free there and goes on to PixelS16; 0 to 40000 needs PixelU16.
  constexpr rstPixelType whole[] = {PixelU8, PixelS16, PixelU16, PixelS32, PixelU32, PixelF64};
  constexpr rstPixelType real[] = {PixelF32, PixelF64};
  const auto choose = [&](std::span<const rstPixelType> types) {
    for (const rstPixelType type : types) {
      if (const auto free = freeValue(type, minimum, maximum)) {
        noData = pixelValue(*free, type);
        return type;
      }
    }
    // When no type has a value to spare, the widest one is taken and NoData stays empty.
    noData = Variant();
    return PixelF64;
  };
  return flag == VARIANT_FALSE ? choose(whole) : choose(real);
}

HRESULT GEOUTIL_SetSaveAsPixelTypeNoData(IRaster* raster, IWorkspace*, String& format, std::int32_t) {
  const auto properties = query<IRasterProps>(raster);
  if (!properties) return E_POINTER;
  rstPixelType type = PixelUnknown;
  // A raster that is no collection of bands counts as one band.
  std::int32_t bands = 1;
  Variant noData;
  RETURN_IF_FAILED(properties->get_PixelType(&type));
  RETURN_IF_FAILED(properties->get_NoDataValue(noData.out()));
  if (const auto collection = query<IRasterBandCollection>(raster))
    RETURN_IF_FAILED(collection->get_Count(&bands));
  const rstPixelType stored = storedPixelType(format.view(), type, bands, hasColorMap(raster));
  if (stored == PixelUnknown)
    return reportError(E_INVALIDARG, L"'" + format.str() + L"' does not store such cells.");
  // An array of NoData values is not converted; only the pixel type changes.
  if (noData.vt & VT_ARRAY) return properties->put_PixelType(stored);
  // A value that the cells cannot have gives way to one that they can.
  if (!noData.isEmpty() && ChangeType(&noData, stored) != 0) {
    // Takes the end of the range that is less likely in the way: for PixelU8, which starts at 0,
    // -9999 becomes 255; for PixelS16 a value that does not fit becomes -32768.
    const PixelRange range = *rangeOf(stored);
    noData = pixelValue(range.smallest == 0 ? range.largest : range.smallest, stored);
  }
  // The type goes first, because the NoData value has already been made for it.
  RETURN_IF_FAILED(properties->put_PixelType(stored));
  return noData.isEmpty() ? S_OK : properties->put_NoDataValue(noData);
}

std::int32_t GEOUTIL_IsSameSpatialReference(ISpatialReference* a, ISpatialReference* b) {
  // The pointers are compared first, so two nulls are the same.
  return a == b || isSameSystem(a, b);
}
std::int32_t GEOUTIL_IsRasterSpatialRefCompatiable(ISpatialReference* from, ISpatialReference* to) {
  return GEOUTIL_IsSameSpatialReference(from, to);
}

HRESULT GEOUTIL_ProjectCellSize(IEnvelope* extent, ISpatialReference* from, double cellSize,
                                ISpatialReference* to, double* result) {
  if (!extent || !result) return E_POINTER;
  return answer([&] {
    double x = cellSize, y = cellSize;
    // Works on a copy of the extent that carries `from`, so the caller's envelope keeps its own
    // reference. Both sizes are projected, but only the one in x is handed out, and only on
    // success.
    check(ProjectCellSize(makeEnvelope(envelopeOf(extent), from).get(), to, x, y));
    *result = x;
  });
}

HRESULT GEOUTIL_GetRowColCountFromExtentCellSize(IEnvelope* extent, double cellX, double cellY,
                                                 std::int32_t* rows, std::int32_t* columns) {
  if (!extent || !rows || !columns) return E_POINTER;
  *rows = *columns = 0;
  // Also refuses sizes that are not numbers. Rows and columns are 0 by then.
  if (!(cellX > 0 && cellY > 0)) return reportError(E_INVALIDARG, L"A cell size must be above 0.");
  return answer([&] {
    const WKSEnvelope box = envelopeOf(extent);
    *columns = counted(box.Width(), cellX);
    *rows = counted(box.Height(), cellY);
  });
}

}  // namespace qiro
