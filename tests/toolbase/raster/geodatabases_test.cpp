// Rasters in geodatabases, and raster catalogs.
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <thread>

#include "platform/geodatabase/dataelement.h"
#include "platform/os/hiddenfolder.h"
#include "platform/raster/rastercatalog.h"
#include "platform/raster/rasterstore.h"
#include "platform/raster/rasterutil.h"
#include "qiro/outputs/outputs.h"
#include "tests/support/rasters.h"
#include "tests/toolbase/fixture.h"

namespace qiro::test {
namespace {

// The tests work on the geodatabase city.gdb, a folder that holds the files of its rasters beside
// its tables. They save through the tools' functions, read the cells back through open, and
// compare rasterFiles before and after to see that no file is lost or left over.
class GeodatabaseRasters : public Geodatabase {
 protected:
  void SetUp() override {
    Geodatabase::SetUp();
    utilities = create<IGPUtilities>(CLSID_GPUtilities);
  }
  // The name may have two parts: \"sheets/north\" is the row north of the raster catalog sheets.
  std::wstring inCity(const wchar_t* name) const { return folder.file(L"city.gdb") + L"/" + name; }
  // An existing raster of the name is replaced. The result is handed back unchecked because some
  // tests expect a failure.
  HRESULT save(const wchar_t* name, IRaster* raster) {
    const auto element = create<IDataElement>(CLSID_DERasterDataset);
    element->put_CatalogPath(inCity(name).c_str());
    return GPFunctionBase::SaveRasterAsRasterDataset(utilities.get(), environments().get(), element.get(),
                                                     raster, nullptr, nullptr, nullptr, nullptr, -1, nullptr,
                                                     nullptr);
  }
  // The result is null if the dataset cannot be opened. The failure is noted, but the test goes
  // on.
  static ComPtr<IRaster> open(const std::wstring& path) {
    ComPtr<IRasterDataset> dataset;
    ComPtr<IRaster> raster;
    EXPECT_OK(RasterUtil::OpenRasterDataset(path.c_str(), dataset.out()));
    if (dataset) {
      EXPECT_OK(dataset->CreateFullRaster(raster.out()));
    }
    return raster;
  }
  std::size_t rasterFiles() const { return rasterFilesIn(folder.path() / "city.gdb"); }
  ComPtr<IRasterCatalog> makeCatalog(const wchar_t* name, bool managed) {
    // The namespace has to be named here: within the class plain makeCatalog finds this method,
    // which hides the free function.
    return test::makeCatalog(workspace.get(), name, managed);
  }

  ComPtr<IGPUtilities> utilities;
};

TEST_F(GeodatabaseRasters, AreDatasetsLikeOthers) {
  const auto heights = relief();
  ASSERT_OK(save(L"heights", heights.get()));
  EXPECT_EQ(numbersOf(open(inCity(L"heights")).get()), numbersOf(heights.get()));
  ComPtr<IEnumDatasetName> names;
  ComPtr<IDatasetName> name;
  BString text;
  ASSERT_OK(workspace->get_DatasetNames(qiroDTRasterDataset, names.out()));
  ASSERT_OK(names->Next(name.out()));
  ASSERT_OK(name->get_Name(text.out()));
  EXPECT_STREQ(text.c_str(), L"heights");

  // What the utilities tell of it.
  ComPtr<IDataElement> element;
  std::int32_t bands = 0;
  ASSERT_OK(utilities->MakeDataElementFromName(query<IName>(name).get(), element.out()));
  ASSERT_TRUE(query<IDERasterDataset>(element));
  query<IDERasterDataset>(element)->get_BandCount(&bands);
  EXPECT_EQ(bands, 1);

  const std::size_t files = rasterFiles();
  ASSERT_OK(save(L"heights", relief({.columns = 10}).get()));
  // The number of files stays the same only if the replacement removes the files of the old raster
  // as it adds its own.
  EXPECT_EQ(rasterFiles(), files);  // the old ones are gone
  ComPtr<IUnknown> dataset;
  // The name was listed before the raster was replaced and must lead to the new one: 10 columns by
  // 40 rows are the 400 cells below.
  ASSERT_OK(query<IName>(name)->Open(dataset.out()));
  ASSERT_OK(query<IDataset>(dataset)->Rename(L"hills"));
  EXPECT_EQ(numbersOf(open(inCity(L"hills")).get()).size(), 400u);
  ASSERT_OK(query<IDataset>(dataset)->Delete());
  EXPECT_EQ(rasterFiles(), 0u);
}

// A process that is killed while it writes cells or pyramids leaves them to whoever opens the geodatabase
// next.
TEST_F(GeodatabaseRasters, TakeTheirNamesInOtherLetters) {
  // The second place has no file behind it, so both kinds of storage are tested with the same
  // steps.
  for (const std::wstring& place : {inCity(L""), std::wstring(L"in_memory/")}) {
    const auto element = create<IDataElement>(CLSID_DERasterDataset);
    element->put_CatalogPath((place + L"heights").c_str());
    ASSERT_OK(GPFunctionBase::SaveRasterAsRasterDataset(utilities.get(), environments().get(), element.get(),
                                                        relief().get(), nullptr, nullptr, nullptr, nullptr,
                                                        -1, nullptr, nullptr));
    ComPtr<IRasterDataset> dataset;
    BString name;
    ASSERT_OK(RasterUtil::OpenRasterDataset((place + L"heights").c_str(), dataset.out()));
    // Only the case of a letter changes. A check whether the new name is free must not take the
    // raster itself for another one of that name.
    ASSERT_OK(query<IDataset>(dataset)->Rename(L"Heights"));
    ComPtr<IWorkspace> home;
    ComPtr<IEnumDatasetName> names;
    ComPtr<IDatasetName> listed;
    // The workspace is asked of the dataset, since the one in memory is not the fixture's own.
    ASSERT_OK(query<IDataset>(dataset)->get_Workspace(home.out()));
    ASSERT_OK(home->get_DatasetNames(qiroDTRasterDataset, names.out()));
    ASSERT_OK(names->Next(listed.out()));
    listed->get_Name(name.out());
    EXPECT_STREQ(name.c_str(), L"Heights");
    EXPECT_EQ(numbersOf(open(place + L"Heights").get()), numbersOf(relief().get()));
  }
}

TEST_F(GeodatabaseRasters, AreNotLeftHalfWritten) {
  ASSERT_OK(save(L"heights", relief().get()));
  const std::size_t files = rasterFiles();
  // SQLite connections must not be carried into a child process, so the geodatabase is closed
  // before the fork and each process opens it for itself.
  closeWorkspace();
  const pid_t child = fork();
  if (child == 0) {
    openWorkspace();
    const HiddenFolder pyramids(folder.path() / "city.gdb");
    // _exit ends the child without running destructors, as a kill would: the hidden folder and the
    // begun raster stay behind. Its code is 0 only if the half file was really written.
    _exit(writeFileWhole(rastersOf(workspace.get()).begin(L"hills", *rasterFormat(L"GRID")), "half") ? 0 : 1);
  }
  int status = -1;
  waitpid(child, &status, 0);
  // Status 0 means that the child ended by itself with code 0. After a crash or a failed write the
  // counts below would prove nothing.
  ASSERT_EQ(status, 0);
  // The leftover has to be counted before the geodatabase is opened again, because opening is what
  // removes it.
  EXPECT_EQ(rasterFiles(), files + 1);
  openWorkspace();
  EXPECT_EQ(rasterFiles(), files);
  // The hidden folder bears the number of the user, and the parent and the child have the same
  // one.
  EXPECT_FALSE(
      std::filesystem::exists(folder.path() / "city.gdb" / (".replacing-" + std::to_string(getuid()))));
  EXPECT_EQ(numbersOf(open(inCity(L"heights")).get()).size(), 2400u);
}

TEST_F(GeodatabaseRasters, GoAlongWhenItIsCopied) {
  ASSERT_OK(save(L"heights", relief().get()));
  std::filesystem::create_directory(folder.path() / "copies");
  ComPtr<IName> name;
  VARIANT_BOOL copied = VARIANT_FALSE;
  ASSERT_OK(query<IDataset>(workspace)->get_FullName(name.out()));
  // The cells are in files beside the database, so a copy of the tables alone would list a raster
  // that cannot be read.
  ASSERT_OK(
      factory->Copy(query<IWorkspaceName>(name).get(), folder.file(L"copies").c_str(), nullptr, &copied));
  EXPECT_EQ(numbersOf(open(folder.file(L"copies/city.gdb/heights")).get()), numbersOf(relief().get()));
}

TEST_F(GeodatabaseRasters, ComeBackWhenTheirReplacementIsUndone) {
  ASSERT_OK(save(L"heights", relief().get()));
  const auto transaction = query<IWorkspaceTransaction>(workspace);
  ASSERT_OK(transaction->StartTransaction());
  // The replacement must not destroy the old files while the transaction is open, or nothing would
  // be left for the abort to bring back. With 2400 cells it is the old raster again, with 400 it
  // would be the new one.
  ASSERT_OK(save(L"heights", relief({.columns = 10}).get()));
  ASSERT_OK(transaction->AbortTransaction());
  EXPECT_EQ(numbersOf(open(inCity(L"heights")).get()).size(), 2400u);

  const auto sheets = makeCatalog(L"sheets", true);
  // In a catalog a row refers to the raster, so here the row and its file have to come back
  // together. The row is the first of its catalog and has the id 1.
  ASSERT_OK(save(L"sheets/north", relief().get()));
  ASSERT_OK(transaction->StartTransaction());
  ASSERT_OK(save(L"sheets/north", relief({.columns = 10}).get()));
  ASSERT_OK(transaction->AbortTransaction());
  ComPtr<IRasterDataset> item;
  ComPtr<IRaster> raster;
  ASSERT_OK(openCatalogItem(sheets.get(), 1, item.out()));
  ASSERT_OK(item->CreateFullRaster(raster.out()));
  EXPECT_EQ(numbersOf(raster.get()).size(), 2400u);

  // The same when somebody writes into the dataset of the row.
  ASSERT_OK(transaction->StartTransaction());
  ASSERT_OK(fillRaster(relief({.columns = 10}).get(), item.get(), 1, nullptr));
  ASSERT_OK(transaction->AbortTransaction());
  // The item is opened anew, so that what is read comes from the row as it is after the abort and
  // not from the object that was written through.
  ASSERT_OK(openCatalogItem(sheets.get(), 1, item.out()));
  ASSERT_OK(item->CreateFullRaster(raster.out()));
  EXPECT_EQ(numbersOf(raster.get()).size(), 2400u);
}

// A geodatabase has a format of its own, whatever the raster was stored in before.
TEST_F(GeodatabaseRasters, AreCopiedFromFilesOfAllFormats) {
  ComPtr<IWorkspace> files;
  ASSERT_OK(create<IWorkspaceFactory>(CLSID_RasterWorkspaceFactory)
                ->OpenFromFile(folder.path().wstring().c_str(), 0, files.out()));
  // The file names have endings, but both copies are called heights, as the geodatabase needs none
  // to tell the format.
  for (const auto& [file, format] :
       {std::pair(L"heights.img", L"IMAGINE Image"), std::pair(L"heights.bil", L"BIL")}) {
    ComPtr<IRasterDataset> saved;
    ComPtr<IDataset> copy;
    ASSERT_OK(query<IRasterSaveAs>(relief())->SaveAs(file, files.get(), format, nullptr, saved.out()));
    ASSERT_OK(query<IDataset>(saved)->Copy(L"heights", workspace.get(), copy.out()));
    EXPECT_EQ(numbersOf(open(inCity(L"heights")).get()), numbersOf(relief().get()));
    ASSERT_OK(copy->Delete());  // no copy replaces another
  }
}

// Readers find the old raster or the new one, and no writer leaves a file that nobody knows.
TEST_F(GeodatabaseRasters, AreReplacedWhileOthersReadAndWrite) {
  const auto heights = relief();
  ASSERT_OK(save(L"heights", heights.get()));
  // writers counts the threads that still save, and failures gathers from all three threads, the
  // reading one included. Both are declared before the threads, so they outlive them even if the
  // test ends early.
  std::atomic<int> failures = 0, writers = 2;
  std::vector<std::jthread> threads;
  for (int thread = 0; thread < 2; ++thread) {
    threads.emplace_back([&] {
      for (int round = 0; round < 40; ++round) {
        ComPtr<IRasterDataset> saved;
        // The comparison gives 0 or 1, so each save that fails adds one. The two threads save 80
        // times in all under the same name.
        failures += query<IRasterSaveAs>(relief())->SaveAs(L"heights", workspace.get(), L"", nullptr,
                                                           saved.out()) != S_OK;
      }
      // This comes after the last save, so the loop below keeps reading for as long as anybody
      // writes.
      --writers;
    });
  }
  while (writers > 0) {
    ComPtr<IRasterDataset> dataset;
    failures += RasterUtil::OpenRasterDataset(inCity(L"heights").c_str(), dataset.out()) != S_OK;
  }
  // Clearing the vector joins the threads. Only then are the failures final and the files at rest.
  threads.clear();
  EXPECT_EQ(failures, 0) << pendingError();
  // Of the 81 rasters saved under this name one is left, and so is one file.
  EXPECT_EQ(rasterFiles(), 1u);
}

TEST_F(GeodatabaseRasters, TakeNoNamesOfTables) {
  createPoints(L"wells", 1);
  // Tables and rasters share their names within a geodatabase. The refusal must also leave no file
  // behind, which the count of 0 shows.
  EXPECT_NE(save(L"wells", relief().get()), S_OK);
  pendingError();
  EXPECT_EQ(rasterFiles(), 0u);
}

TEST_F(GeodatabaseRasters, AreMadeEmptyAndFilled) {
  ComPtr<IRasterDataset> made;
  rstPixelType type = PixelUnknown;
  const auto origin = makePoint(500000, 5398800);
  ASSERT_OK(GPFunctionBase::CreateRasterDatasetFromStringEx(
      utilities.get(), inCity(L"empty").c_str(), 30, L"16_BIT_SIGNED", spatialReferenceOf(32633).get(), 1,
      environments().get(), &type, made.out(), origin.get(), 40, 60));
  EXPECT_EQ(type, PixelS16);
  ASSERT_OK(fillRaster(relief().get(), made.get(), 1, nullptr));
  EXPECT_EQ(numbersOf(open(inCity(L"empty")).get()), numbersOf(relief().get()));
  // The name is refused although size and reference differ from those of the raster that has it.
  // Unlike saving, making an empty raster replaces nothing.
  EXPECT_EQ(GPFunctionBase::CreateRasterDatasetFromStringEx(utilities.get(), inCity(L"empty").c_str(), 30,
                                                            L"16_BIT_SIGNED", nullptr, 1, nullptr, &type,
                                                            made.out(), nullptr, 1, 1),
            detail::code(0x80040303));
}

TEST_F(GeodatabaseRasters, AreRowsOfCatalogs) {
  const auto sheets = makeCatalog(L"sheets", true);
  ASSERT_TRUE(sheets);
  ASSERT_OK(save(L"sheets/north", relief().get()));
  ASSERT_OK(save(L"sheets/north", relief({.columns = 20}).get()));
  const auto table = query<ITable>(sheets);
  // The second save found the row north and replaced its raster instead of adding a row. The 800
  // cells below are its 20 columns by 40 rows.
  ASSERT_EQ(count(table.get()), 1);
  ComPtr<IRasterDataset> item;
  ComPtr<IRaster> raster;
  ASSERT_OK(openCatalogItem(sheets.get(), 1, item.out()));
  ASSERT_OK(item->CreateFullRaster(raster.out()));
  EXPECT_EQ(numbersOf(raster.get()).size(), 800u);
  ComPtr<IRow> row;
  ASSERT_OK(table->GetRow(1, row.out()));
  const Variant outline = valueOf(query<IRowBuffer>(row).get(), L"Shape");
  // The catalog keeps outlines in degrees. The raster begins at 500000 in UTM zone 33, which is
  // the central meridian of that zone, 15 degrees east.
  EXPECT_NEAR(envelopeOf(query<IGeometry>(outline.object()).get()).XMin, 15, 1e-6);

  // A catalog that refers to rasters keeps none itself.
  const auto links = makeCatalog(L"links", false);
  EXPECT_EQ(save(L"links/north", relief().get()), E_FAIL);
  pendingError();
  ASSERT_OK(save(L"heights", relief().get()));
  ComPtr<IRasterDataset> heights;
  ASSERT_OK(RasterUtil::OpenRasterDataset(inCity(L"heights").c_str(), heights.out()));
  const std::size_t files = rasterFiles();
  ASSERT_OK(GPFunctionBase::LoadRasterDatasetIntoCatalog(utilities.get(), heights.get(), links.get(), L"",
                                                         nullptr, environments().get()));
  // The new row only points to heights, so loading writes no file.
  EXPECT_EQ(rasterFiles(), files);
  EXPECT_EQ(valuesOf(query<ITable>(links).get(), L"NAME"), "heights");
  // The path of the row must be free.
  EXPECT_EQ(
      GPFunctionBase::LoadRasterDatasetIntoCatalog(utilities.get(), heights.get(), links.get(), L"heights",
                                                   inCity(L"links/heights").c_str(), environments().get()),
      E_FAIL);
  // The refused call must not leave a row of its own.
  EXPECT_EQ(count(query<ITable>(links).get()), 1);

  ComPtr<IRasterDataset> replaced;
  // The row keeps its id and gets a new name and an empty raster. The cells follow with
  // fillRaster, which also brings the new width: 5 columns by 40 rows are the 200 cells expected
  // below.
  ASSERT_OK(GPFunctionBase::ReplaceRasterDatasetInCatalog(utilities.get(), sheets.get(), 1, L"south",
                                                          raster.get(), L"", true, false,
                                                          environments().get(), replaced.out(), false));
  ASSERT_OK(fillRaster(relief({.columns = 5, .type = PixelU8, .noData = std::nullopt}).get(), replaced.get(),
                       1, nullptr));
  ASSERT_OK(openCatalogItem(sheets.get(), 1, item.out()));
  ASSERT_OK(item->CreateFullRaster(raster.out()));
  EXPECT_EQ(numbersOf(raster.get()).size(), 200u);
  EXPECT_EQ(valuesOf(table.get(), L"NAME"), "south");
}

// A row has a name in its catalog alone, and the cell size that was asked for.
TEST_F(GeodatabaseRasters, AreMadeEmptyInCatalogs) {
  const auto sheets = makeCatalog(L"sheets", true);
  // The table takes the name wells in the geodatabase but not within sheets, so the first raster
  // is made all the same.
  createPoints(L"wells", 1);
  const auto origin = makePoint(500000, 5398800);
  ComPtr<IRasterDataset> first, second;
  const auto make = [&](const wchar_t* name, ComPtr<IRasterDataset>& made) {
    rstPixelType type = PixelUnknown;
    return GPFunctionBase::CreateRasterDatasetFromStringEx(
        utilities.get(), inCity(name).c_str(), 30, L"16_BIT_SIGNED", spatialReferenceOf(32633).get(), 1,
        environments().get(), &type, made.out(), origin.get(), 40, 60);
  };
  ASSERT_OK(make(L"sheets/wells", first));
  EXPECT_EQ(make(L"sheets/wells", second), detail::code(0x80040303));
  // The call that was refused has added no second row.
  EXPECT_EQ(count(query<ITable>(sheets).get()), 1);
  ComPtr<IRaster> raster;
  ComPtr<IPnt> cell;
  double size = 0;
  ASSERT_OK(first->CreateFullRaster(raster.out()));
  ASSERT_OK(query<IRasterProps>(raster)->get_MeanCellSize(cell.out()));
  cell->get_X(&size);
  EXPECT_EQ(size, 30);
}

// Geodatabases make rasters of another's shape without a size, which comes with its properties.
TEST_F(GeodatabaseRasters, TakeTheSizeOfTheRasterThatTheyAreMadeFor) {
  const auto sheets = makeCatalog(L"sheets", true);
  // The same steps must work for a dataset of its own and for a row of a catalog.
  for (const wchar_t* const name : {L"like", L"sheets/like"}) {
    ComPtr<IRasterDataset> made;
    ComPtr<IRaster> raster;
    ASSERT_OK(GPFunctionBase::CreateRasterDatasetFromRaster(utilities.get(), inCity(name).c_str(),
                                                            relief().get(), L"", true, false, nullptr,
                                                            made.out(), false, nullptr, nullptr));
    // Without this step the dataset has no size to make a full raster of. It gets 60 columns and
    // 40 rows from relief, the 2400 cells checked below.
    ASSERT_OK(AlterRasterProperties(relief().get(), made.get()));
    ASSERT_OK(made->CreateFullRaster(raster.out()));
    EXPECT_EQ(numbersOf(raster.get()).size(), 2400u) << narrow(name);
    rstPixelType type = PixelUnknown;
    query<IRasterProps>(raster)->get_PixelType(&type);
    EXPECT_EQ(type, PixelU8);
  }
  // Only the second name goes into the catalog. The first makes a dataset beside it.
  EXPECT_EQ(count(query<ITable>(sheets).get()), 1);
}

TEST_F(GeodatabaseRasters, LoseWhatNobodyNeedsWhenItIsCompacted) {
  const auto sheets = makeCatalog(L"sheets", true);
  ASSERT_OK(save(L"sheets/north", relief().get()));
  ASSERT_OK(save(L"heights", relief().get()));
  std::ofstream(folder.path() / "city.gdb" / "river.tif") << "somebody else's";
  std::filesystem::last_write_time(folder.path() / "city.gdb" / "river.tif", {});
  // The files are counted before the leftover is made, so the same number after Compact means that
  // the leftover is gone and that the rasters in use are not.
  const std::size_t files = rasterFiles();
  const auto left = folder.path() / "city.gdb" / "r5_1_1.tif";
  std::ofstream(left) << "left by a row that is gone";
  // The leftover is made to look two hours old. This has to follow the writing, which sets the
  // time to now.
  std::filesystem::last_write_time(left, std::filesystem::last_write_time(left) - std::chrono::hours(2));
  ASSERT_OK(query<IDatabaseCompact>(workspace)->Compact());
  EXPECT_EQ(rasterFiles(), files);
  ComPtr<IRasterDataset> item;
  // The file of this raster is known through a row of the catalog and not through a dataset, so
  // Compact has to look there as well before it deletes.
  EXPECT_OK(openCatalogItem(sheets.get(), 1, item.out()));
  EXPECT_TRUE(item);
}

TEST_F(GeodatabaseRasters, CatalogsAreMadeFromOthers) {
  const auto sheets = makeCatalog(L"sheets", true);
  BaseArray<FieldMapObject*> records;
  // This is declared after records and is therefore destroyed before it, while the array is still
  // there.
  AutoCleanupFieldMapObject cleanup{records};
  ComPtr<IRasterCatalog> made;
  const auto make = [&](const wchar_t* name, const ComPtr<IUnknown>& input) {
    return GPFunctionBase::CreateRasterCatalogFromString(utilities.get(), inCity(name).c_str(), GP_ALL,
                                                         arrayOf<IUnknown>({input}).get(), made.out(),
                                                         environments().get(), records, L"", -1, -1, -1);
  };
  ASSERT_OK(make(L"copies", query<IUnknown>(sheets)));
  // Both start at -1, so a call that sets nothing fails the checks below.
  std::int32_t raster = -1, name = -1;
  ASSERT_OK(made->get_RasterFieldIndex(&raster));
  ASSERT_OK(made->get_NameFieldIndex(&name));
  EXPECT_GE(raster, 0);
  EXPECT_GE(name, 0);
  // The same input is refused the second time only because copies is there now.
  EXPECT_EQ(make(L"copies", query<IUnknown>(sheets)), GP_E_OUTPUT_EXISTS);
  // A feature class has no rasters to take over, so it is no input for a catalog even under a free
  // name.
  EXPECT_EQ(make(L"others", query<IUnknown>(createPoints(L"wells", 1))), E_FAIL);
  pendingError();
}

TEST_F(GeodatabaseRasters, NeedAFolder) {
  const auto files = create<IWorkspaceFactory>(CLSID_SqliteWorkspaceFactory);
  ComPtr<IWorkspace> single;
  ASSERT_OK(files->Create(folder.path().wstring().c_str(), L"single", nullptr, 0, nullptr));
  ASSERT_OK(files->OpenFromFile(folder.file(L"single.geodatabase").c_str(), 0, single.out()));
  // A geodatabase in a single file has no folder for raster files and does not offer the interface
  // at all, so callers can ask for it before they try to save.
  EXPECT_FALSE(query<IRasterWorkspaceEx>(single));
  EXPECT_TRUE(query<IRasterWorkspaceEx>(workspace));
}

}  // namespace
}  // namespace qiro::test
