// Another program writes a table anew while somebody has its rows in hand. Their ids mean others then:
// nothing that he does with them reaches the new rows.
#include "platform/geodatabase/idset.h"
#include "tests/support/geodatabase.h"

namespace qiro::test {
namespace {

// The order counts: isInFolder() takes all from folder on for tables in a folder, and useOldRows()
// writes over the files in place from sameFiles on. A new kind has to stand where both comparisons
// come out right for it.
enum class Where { file, fileOfOthers, server, folder, sameFiles, sameTable };

// Each kind begins with six rows in lots, opened before they are replaced. useOldRows() takes
// rows, cursors and ids from that table, has it written anew from others, and tries them one after
// another.
class ReplacedTable : public Geodatabase, public ::testing::WithParamInterface<Where> {
 protected:
  void SetUp() override {
    Geodatabase::SetUp();
    createPoints(GetParam() == Where::fileOfOthers ? L"first" : L"lots", 6);
    createPoints(L"others", 9);
    ASSERT_OK(query<IWorkspaceFactory>(create<IWorkspaceFactory>(CLSID_ShapefileWorkspaceFactory))
                  ->OpenFromFile(folder.path().wstring().c_str(), 0, files.out()));
    if (isInFolder()) write("lots", "lots");
    // Here ogr2ogr makes lots itself, and its second run replaces what the first one made: the
    // table has already been replaced once when it is opened.
    if (GetParam() == Where::fileOfOthers) write("first", "lots"), write("first", "lots");
    ASSERT_OK(open(lots));
  }
  Kind kind() const override { return GetParam() == Where::server ? Kind::server : Kind::file; }

  bool isInFolder() const { return GetParam() >= Where::folder; }
  bool isPlain() const { return GetParam() == Where::sameTable; }  // without shapes
  HRESULT open(ComPtr<ITable>& table) {
    return (isInFolder() ? query<IFeatureWorkspace>(files) : features)
        ->OpenTable(isPlain() ? L"lots.dbf" : L"lots", table.out());
  }
  void write(const std::string& from, const std::string& to) {
    const std::string source = onServer ? "'" + onServer->forGdal() + "'" : file();

    const std::string target =
        isInFolder() ? folder.path().string() + "/" + to + (isPlain() ? ".dbf" : ".shp") : source;
    // In a geodatabase the target is the source itself: -update keeps its other tables, and
    // -overwrite replaces the one that -nln names.
    const std::string options = isInFolder() ? " -overwrite " : " -update -overwrite ";
    // Descending order turns the rows round: the first one written from others has NUM 8, where
    // the old first one had 0, or 5 if it came through here too. So an old id meets a row, but
    // another one.
    const std::string command = "ogr2ogr" + options + "-nln " + to + " " + target + " " + source +
                                " -dialect sqlite -sql 'SELECT " + (isPlain() ? "" : "Shape, ") +
                                "NUM, NAME FROM " + from + " ORDER BY NUM DESC'";
    ASSERT_EQ(std::system(command.c_str()), 0) << command;
  }
  void useOldRows();
  void expectRefused(HRESULT hr, const char* what) {
    EXPECT_TRUE(FAILED(hr)) << what;
    EXPECT_NE(pendingError().find(" again."), std::string::npos) << what;  // "Open it again", "Select them …"
  }

  ComPtr<IWorkspace> files;
  ComPtr<ITable> lots;
};

void ReplacedTable::useOldRows() {
  // A shapefile loses its deleted rows when nobody holds it any more.
  ASSERT_OK(lots->DeleteSearchedRows(where(L"NUM = 5").get()));
  // The second filter has no condition; it gets the selection's ids further down, so that its
  // deletion goes by ids alone.
  const auto some = where(L"NUM < 3"), all = create<IQueryFilter>(CLSID_QueryFilter);
  ComPtr<ISelectionSet> selection, others;
  ComPtr<ICursor> cursor, updating, inserting, found;
  ComPtr<IRow> row, next;
  ComPtr<IRowBuffer> buffer;
  ASSERT_OK(
      lots->Select(some.get(), qiroSelectionTypeIDSet, qiroSelectionOptionNormal, nullptr, selection.out()));
  ASSERT_OK(lots->Search(some.get(), VARIANT_FALSE, cursor.out()));
  ASSERT_OK(cursor->NextRow(row.out()));
  // This row has to stand without its cursor, while the updating cursor stays open with its row
  // until the table has been replaced.
  cursor.reset();
  ASSERT_OK(lots->Update(nullptr, VARIANT_FALSE, updating.out()));
  ASSERT_OK(updating->NextRow(next.out()));
  ASSERT_OK(lots->CreateRowBuffer(buffer.out()));
  ASSERT_OK(lots->Insert(VARIANT_TRUE, inserting.out()));
  const auto ids = idSetOf(selection.get());
  ASSERT_OK(query<IFilterFIDSet>(all)->putref_FIDSet(ids.get()));
  ComPtr<IRow> own;  // what he writes himself does not make the table another one, nor all others his
  ASSERT_OK(lots->CreateRow(own.out()));
  ASSERT_OK(own->Store());

  // cp writes the new bytes into the files that are there: they stay the same files, and just
  // their contents are others.
  if (GetParam() >= Where::sameFiles) {
    write("others", "beside");
    // A plain table has no shp and shx: where an end is missing, the test before || is true and
    // nothing is copied.
    const std::string copy =
        "for end in shp shx dbf; do [ ! -f beside.$end ] || cp beside.$end lots.$end; done";
    ASSERT_EQ(std::system(("cd " + folder.path().string() + " && " + copy).c_str()), 0);
  } else {
    write("others", "lots");
  }

  expectRefused(lots->DeleteSearchedRows(all.get()), "filter with ids");
  expectRefused(selection->Search(nullptr, VARIANT_FALSE, found.out()), "selection");
  expectRefused(query<ITableSetDelete>(lots)->DeleteRows(query<IUnknown>(ids).get()), "set of ids");
  // This changes the row in memory alone and succeeds; the refusal is due when it is stored.
  ASSERT_OK(setValue(row.get(), L"NAME", L"old"));
  expectRefused(row->Store(), "row that is stored");
  expectRefused(row->Delete(), "row that is deleted");
  ASSERT_OK(setValue(next.get(), L"NAME", L"old"));
  expectRefused(updating->UpdateRow(next.get()), "updating cursor");
  expectRefused(updating->DeleteRow(), "deleting cursor");
  ASSERT_OK(setValue(buffer.get(), L"NAME", L"old"));
  // An inserting cursor may keep rows back until Flush(), so either call may bring the refusal.
  // Flush() is asked only if InsertRow() took the row.
  const HRESULT inserted = inserting->InsertRow(buffer.get(), nullptr);
  expectRefused(FAILED(inserted) ? inserted : inserting->Flush(), "inserting cursor");
}

TEST_P(ReplacedTable, KeepsItsNewRowsFromWhoHasOldOnesInHand) {
  useOldRows();
  lots.reset();
  ASSERT_OK(open(lots));
  // Nine rows of others from the highest NUM down: none is gone, none is called "old", and no
  // tenth has come.
  EXPECT_EQ(valuesOf(lots.get(), L"NAME"), "p8 p7 p6 p5 p4 p3 p2 p1 p0");
}

INSTANTIATE_TEST_SUITE_P(Kinds, ReplacedTable,
                         ::testing::Values(Where::file, Where::fileOfOthers, Where::server, Where::folder,
                                           Where::sameFiles, Where::sameTable),
                         [](const auto& kind) {
                           // A kind that is added to the values but not here would be called
                           // InTheSameFiles too, and GoogleTest refuses a name that comes twice.
                           return kind.param == Where::file           ? "InAFile"
                                  : kind.param == Where::fileOfOthers ? "OfAnotherProgram"
                                  : kind.param == Where::server       ? "OnServer"
                                  : kind.param == Where::folder       ? "InAFolder"
                                  : kind.param == Where::sameTable    ? "InTheSameTable"
                                                                      : "InTheSameFiles";
                         });

}  // namespace
}  // namespace qiro::test
