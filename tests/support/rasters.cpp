/*
 * Supplies raster tests with data whose values are known in advance and with ways to read results
 * back. A relief is computed from a formula by a cell source that stores no cells, while numbersOf
 * reads any raster as doubles, so both sides of a comparison have the same form. The fixture opens
 * its folder as a raster workspace in SetUp, and save and open work through that workspace.
 */
#include "tests/support/rasters.h"

#include <cmath>
#include <cstdio>

namespace qiro::test {
namespace {

class ReliefCells final : public raster::CellSource {
 public:
  explicit ReliefCells(const Relief& relief) : relief_(relief) {
    layout_.grid = {relief.xMin, relief.yMax, relief.cell, relief.cell, relief.columns, relief.rows};
    if (relief.code != 0) layout_.system = CoordinateSystem::fromCode(relief.code);
    // The source itself is in doubles for any wanted type; relief() sets that type on the raster
    // afterwards.
    layout_.type = PixelF64;
    layout_.bands = relief.bands;
    layout_.noData = relief.noData;
  }
  const raster::Layout& layout() const override { return layout_; }
  // Fills the buffer row by row without gaps, so it must have room for the window's columns times
  // rows doubles. Columns and rows count from the whole grid's corner, so a cell has the same
  // value whatever window it is read through.
  void read(std::int32_t band, const raster::Window& window, void* cells) override {
    auto* cell = static_cast<double*>(cells);
    for (std::int32_t row = window.row; row < window.row + window.rows; ++row) {
      for (std::int32_t column = window.column; column < window.column + window.columns; ++column)
        *cell++ = valueAt(band, column, row);
    }
  }

 private:
  double valueAt(std::int32_t band, std::int32_t column, std::int32_t row) const {
    // Whole-number division makes the hole columns 12 to 15 and rows 6 to 8, twelve cells in each
    // band. It needs a NoData value to write.
    if (relief_.noData && relief_.withHole && column / 4 == 3 && row / 3 == 2) return *relief_.noData;
    // The result is a whole number from 1 to 199, so it fits even an unsigned byte and loses
    // nothing in a change of type. Column 0, row 0 of band 0 gives 100.
    return std::floor(100 + 99 * std::sin(column / 9.0 + band) * std::cos(row / 7.0));
  }

  Relief relief_;
  raster::Layout layout_;
};

}  // namespace

ComPtr<IRaster> relief(const Relief& wanted) {
  auto raster = rasterOf(std::make_shared<ReliefCells>(wanted));
  query<IRasterProps>(raster)->put_PixelType(wanted.type);
  return raster;
}

std::vector<double> numbersOf(IUnknown* object, std::int32_t band) {
  const auto cells = cellsOf(object);
  const raster::CellGrid& grid = cells->layout().grid;
  const raster::Window all{0, 0, grid.columns, grid.rows};
  std::vector<double> numbers(all.cells());
  raster::readNumbers(*cells, band, all, numbers.data());
  return numbers;
}

ComPtr<IRasterCatalog> makeCatalog(IWorkspace* workspace, const wchar_t* name, bool managed) {
  const auto raster = makeField(L"Raster", qiroFieldTypeRaster);
  const auto definition = create<IRasterDef>(CLSID_RasterDef);
  definition->put_IsManaged(managed ? VARIANT_TRUE : VARIANT_FALSE);
  definition->putref_SpatialReference(spatialReferenceOf(32633).get());
  query<IFieldEdit>(raster)->putref_RasterDef(definition.get());
  const auto fields = makeFields({makeField(L"OBJECTID", qiroFieldTypeOID), shapeField(qiroGeometryPolygon),
                                  makeField(L"NAME", qiroFieldTypeString, 40), raster});
  ComPtr<IRasterCatalog> catalog;
  EXPECT_OK(query<IRasterWorkspaceEx>(workspace)->CreateRasterCatalog(name, fields.get(), L"Shape", L"Raster",
                                                                      L"", catalog.out()));
  return catalog;
}

std::size_t rasterFilesIn(const std::filesystem::path& geodatabase) {
  std::size_t count = 0;
  // A file counts by the first letter of its name alone; the comparison adds 1 or 0, so
  // geodatabase.gpkg is passed over.
  for (const auto& entry : std::filesystem::directory_iterator(geodatabase))
    count += entry.path().filename().string().starts_with("r");
  return count;
}

std::string run(const std::string& command) {
  // Error output is joined to the rest, so a failure shows the program's own words.
  std::FILE* const pipe = ::popen((command + " 2>&1").c_str(), "r");
  std::string text;
  char part[4096];
  while (const std::size_t size = std::fread(part, 1, sizeof part, pipe)) text.append(part, size);
  EXPECT_EQ(::pclose(pipe), 0) << command << "\n" << text;
  return text;
}

void RasterFolderTest::SetUp() {
  const auto factory = create<IWorkspaceFactory>(CLSID_RasterWorkspaceFactory);
  ASSERT_TRUE(factory);
  ASSERT_OK(factory->OpenFromFile(folder.path().wstring().c_str(), 0, workspace.out()));
}

ComPtr<IRasterDataset> RasterFolderTest::save(IRaster* raster, const wchar_t* name, const wchar_t* format,
                                              IRasterStorageDef* storage) {
  ComPtr<IRasterDataset> saved;
  EXPECT_OK(query<IRasterSaveAs>(raster)->SaveAs(name, workspace.get(), format, storage, saved.out()));
  return saved;
}

ComPtr<IRaster> RasterFolderTest::open(const wchar_t* name) {
  ComPtr<IRasterDataset> dataset;
  ComPtr<IRaster> raster;
  EXPECT_OK(query<IRasterFileWorkspace>(workspace)->OpenRasterDataset(name, dataset.out()));
  // A dataset that did not open has already failed the test; the caller then gets a null pointer.
  if (dataset) {
    EXPECT_OK(dataset->CreateFullRaster(raster.out()));
  }
  return raster;
}

}  // namespace qiro::test
