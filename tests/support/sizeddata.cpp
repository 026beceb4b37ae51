/*
 * Writes tables, feature classes and rasters whose size is their mark, and reads that size back.
 * For tables and feature classes the size is the number of rows; for rasters it is the number of
 * columns, while the rows stay at the default of Relief. Replacing a table goes through a NewData
 * draft that is kept once it has been written, while a raster is written straight to its place.
 */
#include "tests/support/sizeddata.h"

#include "platform/geodatabase/newdata.h"
#include "tests/support/rasters.h"

namespace qiro::test {

void writeSized(const Place& place, DataKind kind, int size) {
  const auto target = query<IFeatureWorkspace>(place.workspace());
  ComPtr<ITable> table;
  if (kind == DataKind::raster) {
    ComPtr<IRasterDataset> saved;
    EXPECT_OK(query<IRasterSaveAs>(relief({.columns = size}).get())
                  ->SaveAs(place.name(), place.workspace().get(), place.isInFolder() ? L"TIFF" : L"", nullptr,
                           saved.out()));
    return;
  }
  if (kind == DataKind::features) {
    const auto fields = makeFields({shapeField(qiroGeometryPoint), makeField(L"NUM", qiroFieldTypeInteger)});
    ComPtr<IFeatureClass> made;
    ASSERT_OK(target->CreateFeatureClass(place.name(), fields.get(), nullptr, nullptr, qiroFTSimple, L"Shape",
                                         L"", made.out()));
    table = query<ITable>(made);
  } else {
    const auto fields = makeFields({makeField(L"NUM", qiroFieldTypeInteger)});
    ASSERT_OK(target->CreateTable(place.name(), fields.get(), nullptr, nullptr, L"", table.out()));
  }
  ComPtr<ICursor> cursor;
  ComPtr<IRowBuffer> row;
  ASSERT_OK(table->CreateRowBuffer(row.out()));
  ASSERT_OK(table->Insert(VARIANT_TRUE, cursor.out()));
  // The same buffer goes in each time with no value set, since the count alone matters.
  for (int i = 0; i < size; ++i) ASSERT_OK(cursor->InsertRow(row.get(), nullptr));
  ASSERT_OK(cursor->Flush());
}

void replaceSized(const Place& place, DataKind kind, int size) {
  if (kind == DataKind::raster) return writeSized(place, kind, size);
  NewData made(place, kind, true);
  writeSized(made.draft(), kind, size);
  made.keep();
}

int sizeOf(const Place& place) {
  // Nothing there is -1, which keeps it apart from an empty table with 0.
  if (!place.existing()) return -1;
  const auto opened = place.open();
  const auto dataset = query<IRasterDataset>(opened);
  if (!dataset) return count(query<ITable>(opened).get());
  ComPtr<IRaster> raster;
  EXPECT_OK(dataset->CreateFullRaster(raster.out()));
  // The raster gives all its cells, so dividing by the rows leaves the columns: 5 columns and r
  // rows make 5r / r = 5.
  return static_cast<int>(numbersOf(raster.get()).size()) / Relief().rows;
}

}  // namespace qiro::test
