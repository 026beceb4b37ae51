// Raster catalogs: what lists say of them, and what becomes of their rasters when they or their rows are
// copied and deleted.
#include <semaphore>
#include <thread>

#include "platform/geodatabase/filecopy.h"
#include "platform/geodatabase/transfer.h"
#include "platform/raster/rasterstore.h"
#include "qiro/utilities/copydata.h"
#include "tests/copying/copytest.h"
#include "tests/support/rasters.h"

namespace qiro::test {
namespace {

// Takes one catalog through listing, renaming, copying, transfer and deletion, and compares two
// things: the rasters that its rows open, and the number of raster files in the geodatabase's
// folder. A raster is told by its number of columns, so a text such as "10 20" shows both which
// rasters there are and their order. SetUp leaves two rows with one file each, and the file counts
// in the tests start from these two. The catalog is held open in a field, while copies are opened
// by name.
class RasterCatalogs : public Copies {
 protected:
  // The base comes first, since the catalog is made in its workspace. The names have an
  // apostrophe, double quotes and an umlaut, so a copy that puts them into SQL or text without
  // care would show.
  void SetUp() override {
    Copies::SetUp();
    sheets = makeCatalog(workspace.get(), L"Blätter");
    addSheet(sheets, L"O'Neill \"north\"", 10);
    addSheet(sheets, L"süd", 20);
  }
  // A raster of so many columns, which tell it from others.
  static void addSheet(const ComPtr<IRasterCatalog>& catalog, const wchar_t* name, std::int32_t columns) {
    // The row number -1 asks for a new row; a real number, as the writer thread below passes it,
    // replaces that row's raster. An assertion that fails here leaves only this helper, and SetUp
    // goes on.
    ComPtr<IRasterDataset> item;
    const auto raster = relief({.columns = columns});
    ASSERT_OK(putCatalogItem({catalog.get(), -1, name, raster.get()}, item.out()));
  }
  // The columns of all rasters.
  static std::string sizesIn(const ComPtr<IUnknown>& catalog) {
    std::string sizes;
    const auto table = query<ITable>(catalog);
    // Ids are taken to run from 1 to the number of rows, which holds as long as no single row has
    // been deleted from the catalog.
    for (std::int32_t id = 1; table && id <= count(table.get()); ++id) {
      ComPtr<IRasterDataset> item;
      ComPtr<IRaster> raster;
      // A raster that cannot be opened stays in the text as 0, so a lost file gives "0 20" and not
      // a shorter list.
      std::int32_t columns = 0;
      EXPECT_OK(openCatalogItem(query<IRasterCatalog>(catalog).get(), id, item.out()));
      if (item && SUCCEEDED(item->CreateFullRaster(raster.out())))
        query<IRasterProps>(raster)->get_Width(&columns);
      sizes += (sizes.empty() ? "" : " ") + std::to_string(columns);
    }
    return sizes;
  }
  // Names stand in the order in which the workspace lists them, with nothing sorted here; a type
  // without datasets gives an empty text.
  static std::string namesIn(const ComPtr<IWorkspace>& workspace, qiroDatasetType type) {
    ComPtr<IEnumDatasetName> names;
    ComPtr<IDatasetName> name;
    std::string text;
    EXPECT_OK(workspace->get_DatasetNames(type, names.out()));
    while (names->Next(name.out()) == S_OK) {
      BString own;
      name->get_Name(own.out());
      text += (text.empty() ? "" : " ") + narrow(own.view());
    }
    return text;
  }
  std::size_t files(const char* geodatabase = "city.gdb") const {
    return rasterFilesIn(folder.path() / geodatabase);
  }
  // Goes by the name alone, without opening the dataset. A name that is not found returns the
  // failure of the lookup, and nothing is deleted.
  HRESULT deleteByName(const wchar_t* name) {
    const auto names = query<IWorkspaceNames>(workspace);
    ComPtr<IDatasetName> found;
    RETURN_IF_FAILED(names->GetName(qiroDTAny, name, found.out()));
    return names->DeleteByName(found.get());
  }
  ComPtr<IWorkspace> newGeodatabase(const wchar_t* name) {
    ComPtr<IWorkspaceName> made;
    ComPtr<IUnknown> opened;
    EXPECT_OK(factory->Create(folder.path().wstring().c_str(), name, nullptr, 0, made.out()));
    EXPECT_OK(query<IName>(made)->Open(opened.out()));
    return query<IWorkspace>(opened);
  }
  HRESULT copyData(IUnknown* source, const ComPtr<IWorkspace>& target, bool schemaOnly = false) {
    ComPtr<IName> from, to;
    BString path, targetPath;
    query<IDataset>(source)->get_FullName(from.out());
    query<IDataset>(target)->get_FullName(to.out());
    query<IDataset>(source)->get_Name(path.out());
    target->get_PathName(targetPath.out());
    std::wstring output(targetPath.view());
    // A dataset goes to its own name below the target's path, but a whole workspace goes to the
    // target's path itself.
    if (!query<IWorkspace>(source)) output += L"/" + std::wstring(path.view());
    return GeoprocessingUtil::CopyData(from.get(), path.c_str(), nullptr, output.c_str(), to.get(), nullptr,
                                       L"", nullptr, schemaOnly, true, nullptr, nullptr, nullptr, false,
                                       nullptr, nullptr, nullptr, nullptr);
  }
  // Opens the catalog anew, so that a test sees what is stored and not what an object from before
  // still holds.
  static ComPtr<IRasterCatalog> catalogIn(const ComPtr<IWorkspace>& workspace, const wchar_t* name) {
    ComPtr<IRasterCatalog> catalog;
    EXPECT_OK(query<IRasterWorkspaceEx>(workspace)->OpenRasterCatalog(name, catalog.out()));
    return catalog;
  }

  ComPtr<IRasterCatalog> sheets;
};

TEST_F(RasterCatalogs, RefuseNamesThatTheyCannotKeep) {
  ComPtr<IRasterDataset> item;
  const auto raster = relief({});
  const std::wstring name(5000, L'n');
  const std::size_t before = files();
  // The raster is a file of its own beside the table, so a row that is refused for its 5000
  // characters could leave a file without a row. Hence both rows and files are counted.
  EXPECT_TRUE(FAILED(putCatalogItem({sheets.get(), -1, name.c_str(), raster.get()}, item.out())));
  EXPECT_EQ(count(query<ITable>(sheets).get()), 2);
  EXPECT_EQ(files(), before);
}

TEST_F(RasterCatalogs, AreListedAsWhatTheyAre) {
  createPoints(L"wells", 1);
  EXPECT_EQ(namesIn(workspace, qiroDTFeatureClass), "wells");
  EXPECT_EQ(namesIn(workspace, qiroDTRasterCatalog), narrow(L"Blätter"));
  // A catalog must not turn up among the raster datasets as well.
  EXPECT_EQ(namesIn(workspace, qiroDTRasterDataset), "");
  qiroDatasetType type = qiroDTAny;
  ASSERT_OK(query<IDataset>(sheets)->get_Type(&type));
  EXPECT_EQ(type, qiroDTRasterCatalog);

  // Another one takes the name of one that was renamed.
  ASSERT_OK(query<IDataset>(sheets)->Rename(L"old"));
  makeCatalog(workspace.get(), L"Blätter", false);
  EXPECT_EQ(namesIn(workspace, qiroDTRasterCatalog), narrow(L"Blätter old"));
  // The object that was opened before the renaming has to follow its table to the new name, and
  // not read the empty catalog that now has the old one.
  EXPECT_EQ(sizesIn(sheets), "10 20");
}

TEST_F(RasterCatalogs, TakeTheirRastersAlongWhenTheyAreDeleted) {
  ASSERT_EQ(files(), 2u);
  const auto transaction = query<IWorkspaceTransaction>(workspace);
  ASSERT_OK(transaction->StartTransaction());
  ASSERT_OK(deleteByName(L"Blätter"));
  // Undoing brings back the rows, which is worth something only if their files are still there:
  // they may not be removed before the transaction is kept.
  ASSERT_OK(transaction->AbortTransaction());
  // Opens the rasters and does not just count rows, so files that went too early would show as 0.
  EXPECT_EQ(sizesIn(catalogIn(workspace, L"Blätter")), "10 20");
  ASSERT_OK(deleteByName(L"Blätter"));
  EXPECT_EQ(files(), 0u);
  EXPECT_EQ(namesIn(workspace, qiroDTAny), "");
}

TEST_F(RasterCatalogs, GiveCopiesOfTheirRowsRastersOfTheirOwn) {
  ASSERT_OK(copy(L"Blätter", inCity(L"copied"), qiroCopyToRasterCatalog)) << codes();
  ASSERT_OK(copy(L"Blätter", inCity(L"copied"), qiroCopyToRasterCatalog)) << codes();  // appends
  EXPECT_EQ(codes(), "");
  // Two files of the source and two for each of the two copies.
  EXPECT_EQ(files(), 6u);
  // With the source and its files gone, the copied rows can be opened only if they have files of
  // their own.
  ASSERT_OK(deleteByName(L"Blätter"));
  const auto copied = catalogIn(workspace, L"copied");
  EXPECT_EQ(sizesIn(copied), "10 20 10 20");
  EXPECT_EQ(valuesOf(query<ITable>(copied).get(), L"NAME"),
            narrow(L"O'Neill \"north\" süd O'Neill \"north\" süd"));
}

// A buffer may be older than what the table knows of itself.
TEST_F(RasterCatalogs, CopyTheFileOfARowOnce) {
  const auto table = query<ITable>(sheets);
  const auto wells = createPoints(L"wells", 1);
  ComPtr<IRow> row;
  ComPtr<IRowBuffer> buffer;
  ComPtr<ICursor> inserts;
  std::int32_t field = -1;
  ASSERT_OK(sheets->get_RasterFieldIndex(&field));
  ASSERT_OK(table->GetRow(2, row.out()));
  ASSERT_OK(table->CreateRowBuffer(buffer.out()));
  // The same field on both sides: the buffer takes over nothing but the raster of row 2, which has
  // 20 columns.
  const FieldPair raster{field, field};
  ASSERT_OK(query<IRowValueTransfer>(buffer)->TakeValues(query<IRowBuffer>(row).get(), 1, &raster));
  // Changes the geodatabase between the filling of the buffer and its insertion, without touching
  // the catalog.
  ASSERT_OK(query<IDataset>(wells)->Rename(L"springs"));
  ASSERT_OK(table->Insert(VARIANT_FALSE, inserts.out()));
  ASSERT_OK(inserts->InsertRow(buffer.get(), nullptr));
  // One more than the two of SetUp: a file made when the value is taken and another one at the
  // insertion would give 4.
  EXPECT_EQ(files(), 3u);
  ASSERT_OK(inserts->InsertRow(query<IRowBuffer>(row).get(), nullptr));  // a row that is there already
  EXPECT_EQ(files(), 4u);
  EXPECT_EQ(sizesIn(sheets), "10 20 20 20");
}

TEST_F(RasterCatalogs, AreNoTargetForFeatures) {
  createPoints(L"wells", 1);
  EXPECT_NE(copy(L"wells", inCity(L"Blätter"), qiroCopyToRasterCatalog), S_OK);
  EXPECT_NE(copy(L"wells", inCity(L"new"), qiroCopyToRasterCatalog), S_OK);
  EXPECT_NE(copy(L"Blätter", inCity(L"wells")), S_OK);
  // The name "new" is missing here: the refused copy must not leave an empty catalog behind.
  EXPECT_EQ(namesIn(workspace, qiroDTAny), narrow(L"Blätter wells"));
}

// Those that refer to rasters elsewhere go on doing so.
TEST_F(RasterCatalogs, KeepTheirReferencesInCopies) {
  ComPtr<IRasterDataset> heights, item;
  // Saved as a dataset of its own, this raster is the third file in the folder.
  ASSERT_OK(query<IRasterSaveAs>(relief({.columns = 30}))
                ->SaveAs(L"heights", workspace.get(), L"", nullptr, heights.out()));
  // With false the catalog only refers to rasters that are kept elsewhere; without it, as in
  // SetUp, it keeps files itself.
  const auto links = makeCatalog(workspace.get(), L"links", false);
  ASSERT_OK(putCatalogItem({links.get(), -1, L"heights", heights.get()}, item.out()));
  ASSERT_OK(copy(L"links", inCity(L"copied"), qiroCopyToRasterCatalog)) << codes();
  // Two files of the sheets and one of the heights: neither the reference nor its copy adds any.
  EXPECT_EQ(files(), 3u);
  EXPECT_EQ(sizesIn(catalogIn(workspace, L"copied")), "30");
  // A catalog that keeps its rasters itself gets them.
  ASSERT_OK(copy(L"links", inCity(L"Blätter"), qiroCopyToRasterCatalog)) << codes();
  EXPECT_EQ(files(), 4u);
  EXPECT_EQ(sizesIn(sheets), "10 20 30");
  // And it is referred to like any other place.
  ASSERT_OK(copy(L"Blätter", inCity(L"links"), qiroCopyToRasterCatalog)) << codes();
  // The three rows that were added refer to the files of the other catalog, so the number stays at
  // 4.
  EXPECT_EQ(files(), 4u);
  EXPECT_EQ(sizesIn(links), "30 10 20 30");
}

TEST_F(RasterCatalogs, LeaveNothingBehindWhenACopyFails) {
  // The file of the second row is gone.
  const std::string file = ask("SELECT CAST(Raster AS TEXT) FROM \"Blätter\" WHERE OBJECTID = 2");
  // The raster column, read as text, gives the path of the file relative to the geodatabase's
  // folder.
  ASSERT_TRUE(std::filesystem::remove(folder.path() / "city.gdb" / file));

  // The first row can still be copied, so there is something to take back when the second one
  // fails: the new catalog and the file of its first row.
  EXPECT_NE(copy(L"Blätter", inCity(L"copied"), qiroCopyToRasterCatalog), S_OK);
  EXPECT_EQ(namesIn(workspace, qiroDTAny), narrow(L"Blätter"));
  // What is left is the file of the source's first row.
  EXPECT_EQ(files(), 1u);
  const auto other = newGeodatabase(L"other");
  EXPECT_NE(copyData(workspace.get(), other), S_OK);
  EXPECT_EQ(namesIn(other, qiroDTAny), "");
  EXPECT_EQ(files("other.gdb"), 0u);
  pendingError();
}

// Copies of the whole folder have rows of one moment, and the rasters of these.
TEST_F(RasterCatalogs, AreWholeInCopiesOfABusyGeodatabase) {
  // Replaces the raster of row 1 again and again by one of the same size, so "10 20" is right at
  // whatever moment a copy is made. A row that was copied without its file would give 0. The
  // thread is asked to stop and is joined when the test is left, also by a failed assertion.
  const std::jthread writer([&](const std::stop_token& isCopied) {
    while (!isCopied.stop_requested()) {
      ComPtr<IRasterDataset> item;
      const auto raster = relief({.columns = 10});
      EXPECT_OK(putCatalogItem({sheets.get(), 1, L"again", raster.get()}, item.out()));
    }
  });
  for (int i = 0; i < 10; ++i) {
    const std::wstring name = L"copy" + std::to_wstring(i) + L".gdb";
    EXPECT_NO_THROW(copyFolder(folder.file(L"city.gdb"), folder.file(name)));
    ComPtr<IWorkspace> copied;
    ASSERT_OK(factory->OpenFromFile(folder.file(name).c_str(), 0, copied.out()));
    EXPECT_EQ(sizesIn(catalogIn(copied, L"Blätter")), "10 20");
  }
}

// A thread may begin its transaction before the last one has heard that its own is kept.
TEST_F(RasterCatalogs, KeepFilesWhenAnotherThreadUndoesItsOwn) {
  RasterStore& store = rastersOf(workspace.get());
  // The semaphores force the one order that matters: the other thread begins while the first
  // transaction is still open, and undoes its own only after the first was kept.
  std::binary_semaphore began(0), kept(0);
  store.transactionBegan();
  const std::wstring file = store.begin(L"", *rasterFormat(L"FGDBR"));
  // There has to be a real file at the path, or the check at the end would have nothing to find.
  ASSERT_TRUE(writeFileWhole(file, "raster"));
  std::thread other([&] {
    store.transactionBegan();
    began.release();
    kept.acquire();
    store.transactionEnded(false);
  });
  began.acquire();
  store.transactionEnded(true);
  kept.release();
  other.join();
  // The file was begun before the other thread came in, so it belongs to the transaction that was
  // kept.
  EXPECT_TRUE(FileExists(file));
}

TEST_F(RasterCatalogs, GoAlongWithTheirGeodatabase) {
  createPoints(L"wells", 1);
  const auto other = newGeodatabase(L"other");
  const auto transfer = create<IGeoDataTransfer>(CLSID_GeoDataTransfer);
  const auto sources = create<INameCollection>(CLSID_NameCollection);
  ComPtr<IName> from, to;
  ComPtr<IEnumNameMapping> mappings;
  ASSERT_OK(query<IDataset>(workspace)->get_FullName(from.out()));
  ASSERT_OK(query<IDataset>(other)->get_FullName(to.out()));
  // The geodatabase itself is the only source; the catalog has to come along as a part of it.
  ASSERT_OK(sources->Add(from.get()));
  ASSERT_OK(
      transfer->GenerateNameMapping(query<IEnumName>(sources).get(), to.get(), mappings.out(), nullptr));
  ASSERT_OK(transfer->Transfer(mappings.get(), to.get()));
  EXPECT_EQ(sizesIn(catalogIn(other, L"Blätter")), "10 20");
  EXPECT_EQ(files("other.gdb"), 2u);

  const auto empty = newGeodatabase(L"empty");
  ASSERT_OK(copyData(sheets.get(), empty, true));
  EXPECT_EQ(namesIn(empty, qiroDTRasterCatalog), narrow(L"Blätter"));
  // Only the schema was asked for: the catalog is there without rows, and so without files.
  EXPECT_EQ(files("empty.gdb"), 0u);
}

}  // namespace
}  // namespace qiro::test
