// Files of each ending, as GDAL's tools write them: what is listed can be opened and is what its description
// says, and copies, packages and deletions take what lies beside it along.
#include "platform/datafiles/dataformats.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/place.h"
#include "platform/gp/utilities.h"
#include "qiro/consolidation/consolidateprojectclass.h"
#include "qiro/scripting/listing.h"
#include "qiro/utilities/folderpaste.h"
#include "tests/consolidation/packing.h"

namespace qiro::test {
namespace {

namespace fs = std::filesystem;

// Takes one file of each ending through everything that can be done with it, and checks that each
// step treats it as the same thing. A Case gives the shell command that makes the file and says
// what it should be taken for. SetUp runs the command in a folder of its own and remembers the
// content as GDAL reads it; the test then lists, copies, packs, changes and deletes the file. The
// order matters: the content is compared until the writing step changes it, and deletion comes
// last because it empties the folder.
struct Case {
  const char* name;
  const char* file;
  const char* made;       // by a command in its folder: $1 is the sample, $2 the file
  const wchar_t* listed;  // among what
  DataKind kind;
  const wchar_t* dataset = nullptr;  // by its path; null where nothing here reads it
  const char* beside = "";           // what GDAL has written with it
};
// GoogleTest prints a parameter through this function; without it a failure would show the bytes
// of the struct.
void PrintTo(const Case& each, std::ostream* out) { *out << each.name; }

class Formats : public Packing, public ::testing::WithParamInterface<Case> {
 protected:
  void SetUp() override {
    Packing::SetUp();
    fs::create_directory(data);
    fs::create_directory(folder.path() / "copy");
    // The command runs within data, so files written beside the main one land there too. Besides
    // $1 and $2 it can use $3, the elevation raster.
    answerOf("cd '" + data.string() + "' && set -- '" + sampleData("africa.gpkg").string() + "' '" +
             GetParam().file + "' '" + sampleData("elevation.tif").string() + "' && " + GetParam().made);
    content = contentOf(file);
  }
  std::vector<std::wstring> files() const {
    std::vector<std::wstring> names;
    for (const auto& entry : fs::directory_iterator(data)) names.push_back(entry.path().filename().wstring());
    return names;
  }
  // The copy and all that belongs to it; what waits in the log of a database is in the copy itself.
  void expectWhole(const fs::path& copy) const {
    EXPECT_EQ(contentOf(copy), content) << copy;
    // Whatever lies beside the source must lie beside the copy, except the companions of an open
    // database: those must be absent, since their changes belong in the copied database.
    for (const std::wstring& name : files())
      EXPECT_EQ(fs::exists(copy.parent_path() / name), !isBesideDatabase(name)) << copy << narrow(name);
  }
  // What GDAL reads, without what other formats cannot tell.
  std::string contentOf(const fs::path& place) const {
    // For a raster the checksums of its bands stand for the content.
    if (GetParam().kind == DataKind::raster)
      return run("gdalinfo -checksum '" + place.string() + "' | grep Checksum");
    // The CSV: prefix makes GDAL read a text table whatever its ending, such as .txt or .tab.
    const bool isText = formatOf(place.wstring()).kind == DataFormatKind::textTable;
    // Formats differ in the order of rows and in quoting, so the header line and the quotation
    // marks are removed and the rest is sorted. What remains can be compared between a source and
    // its copy in another format.
    return run("ogr2ogr 2>/dev/null -f CSV /vsistdout/ '" + std::string(isText ? "CSV:" : "") +
               place.string() + "' lots -select name,region | tail -n +2 | tr -d '\"' | sort");
  }
  // Compares names without regard to case, so that lots.GPKG is found too.
  bool isListedAs(const wchar_t* kind) const {
    StringArray names;
    EXPECT_OK(listData({.path = data.wstring(), .kind = kind}, names));
    for (int i = 0; i < names.GetCount(); ++i)
      if (FileSystemPath(names[i]).GetFile().CompareNoCase(file.filename().wstring().c_str()) == 0)
        return true;
    return false;
  }

  // Members are initialized in the order of their declaration, so data has to stand before file.
  const fs::path data = folder.path() / "data", file = data / GetParam().file;
  std::string content;
};

TEST_P(Formats, AreOneThingToAllWhoAsk) {
  // A failed command would give an empty text, and two empty texts would pass as equal in all the
  // comparisons below.
  ASSERT_GT(content.size(), 10u);
  // Egypt was deleted in the log only. If it shows up here, the main file was read without its log
  // and the later comparisons would prove nothing.
  if (formatOf(file.wstring()).isSqlite()) {
    ASSERT_EQ(content.find("Egypt"), std::string::npos);
  }

  // Listed, described and opened.
  for (const wchar_t* const kind : {L"FEATURECLASS", L"TABLE", L"RASTER", L"WORKSPACE"})
    EXPECT_EQ(isListedAs(kind), std::wstring_view(kind) == GetParam().listed) << narrow(kind);
  EXPECT_TRUE(isListedAs(L"FILE"));
  EXPECT_EQ(Place::at(file.wstring(), L"").kind(), GetParam().kind);

  // Copied whole.
  ComPtr<IName> name;
  EXPECT_OK(packageRun.utilities->GetNameForPath(file.wstring().c_str(), name.out()));
  const fs::path copy = folder.path() / "copy" / GetParam().file;
  EXPECT_OK(GeoprocessingUtil::FolderPaste(name.get(), file.wstring(), nullptr, copy.wstring()));
  expectWhole(copy);

  // Packed, by itself and with its folder.
  if (GetParam().dataset) {
    // A database is packed as rows in a new one, so the path of the copy ends in the table and its
    // parent is what gets compared. Other formats keep their files and must come with all that
    // lies beside them.
    EXPECT_OK(pack({data.wstring() + L"/" + GetParam().dataset}));
    const fs::path packed = package / copies.at(0);
    if (GetParam().kind == DataKind::workspace)
      EXPECT_EQ(contentOf(packed.parent_path()), content);
    else
      expectWhole(packed);
  }
  // Emptied because the folder is now packed as a whole into the same place. Afterwards the source
  // is read once more, to show that copying and packing have not changed it.
  fs::remove_all(package), fs::create_directory(package);
  EXPECT_OK(ConsolidateProjectClass().ConsolidateFolder(data.wstring().c_str(), false, package.wstring(),
                                                        nullptr, false, false, L"", nullptr, nullptr));
  expectWhole(package / GetParam().file);
  EXPECT_EQ(contentOf(file), content);

  // Written.
  if (GetParam().kind == DataKind::workspace) {
    // The name is set between CreateRow and Store. The database with a trigger refuses rows
    // without a name, so nothing may be inserted before Store.
    ComPtr<IRow> row;
    ASSERT_OK(query<ITable>(dataset(data.wstring() + L"/" + GetParam().dataset))->CreateRow(row.out()));
    ASSERT_OK(setValue(row.get(), L"name", Variant(L"Atlantis")));
    ASSERT_OK(row->Store());
    row = nullptr;
    EXPECT_NE(contentOf(file).find("Atlantis"), std::string::npos);
  }

  // Deleted.
  ComPtr<IDataElement> element;
  EXPECT_OK(packageRun.utilities->MakeDataElementFromName(name.get(), element.out()));
  EXPECT_OK(packageRun.utilities->Delete(query<IGPValue>(element).get()));
  // The folder must be empty, so the deletion has to take the side files and logs as well. The
  // name after << is read only when the check fails, when there is a first file to tell of.
  EXPECT_TRUE(files().empty()) << narrow(files()[0]);
}

// A program that died has left a change in the log.
#define WITH_LOG                                                                  \
  " && sqlite3 $2 'PRAGMA journal_mode = WAL' 'PRAGMA wal_autocheckpoint = 0' "   \
  "\"DELETE FROM lots WHERE name = 'Egypt'\" \".shell mkdir log && cp $2* log\" " \
  "&& rm $2* && mv log/* . && rmdir log"
// Written as new.gpkg and then renamed, so that the format can stand behind another ending, as in
// lots.sqlite. WITH_LOG copies the files while sqlite3 still has them open, because closing the
// last connection would merge the log into the database and delete it.
constexpr char kGeoPackage[] = "ogr2ogr -f GPKG -nln lots new.gpkg $1 countries && mv new.gpkg $2" WITH_LOG;
constexpr char kSqlite[] = "ogr2ogr -f SQLite -nln lots $2 $1 countries" WITH_LOG;
// The trigger stops any insert that comes without a name, which puts the writing step of the test
// to the proof.
constexpr char kRuled[] =
    "ogr2ogr -f SQLite -nln lots $2 $1 countries && sqlite3 $2 'CREATE TRIGGER named BEFORE INSERT ON lots WHEN "
    "new.name IS NULL BEGIN SELECT RAISE(ABORT, named); END'" WITH_LOG;
// The columns are parted by tabs although GDAL's driver is that for CSV; the renaming gives the
// file its .txt or .tab ending.
constexpr char kText[] = "ogr2ogr -f CSV -lco SEPARATOR=TAB new.csv $1 countries && mv new.csv $2";

constexpr wchar_t kFeatures[] = L"FEATURECLASS", kTable[] = L"TABLE", kRaster[] = L"RASTER",
                  kWorkspace[] = L"WORKSPACE";
// An empty listed means that none of the four kinds may show the file, though it still counts as a
// FILE. OtherDatabase is made by the same command as Sqlite, so the ending .db alone makes the
// difference. Some commands are chosen for what they leave beside the file: the column types of
// the CSV, the spill file of the Imagine raster and the overviews of the TIFF. Names have to be
// unique and of letters and digits, since GoogleTest builds the test names from them.
INSTANTIATE_TEST_SUITE_P(
    OfEachEnding, Formats,
    ::testing::Values(
        Case{"GeoPackage", "lots.gpkg", kGeoPackage, kWorkspace, DataKind::workspace, L"lots.gpkg/lots"},
        Case{"Capitals", "lots.GPKG", kGeoPackage, kWorkspace, DataKind::workspace, L"lots.GPKG/lots"},
        Case{"Geodatabase", "lots.geodatabase", kGeoPackage, kWorkspace, DataKind::workspace,
             L"lots.geodatabase/lots"},
        Case{"GeoPackageAsSqlite", "lots.sqlite", kGeoPackage, kWorkspace, DataKind::workspace,
             L"lots.sqlite/lots"},
        Case{"Sqlite", "lots.sqlite", kSqlite, kWorkspace, DataKind::workspace, L"lots.sqlite/lots"},
        Case{"SqliteWithRules", "lots.sqlite", kRuled, kWorkspace, DataKind::workspace, L"lots.sqlite/lots"},
        Case{"OtherDatabase", "lots.db", kSqlite, L"", DataKind::file},
        Case{"Shapefile", "lots.shp", "ogr2ogr -lco ENCODING=UTF-8 $2 $1 countries", kFeatures,
             DataKind::features, L"lots.shp"},
        Case{"Dbase", "lots.dbf", "ogr2ogr -f 'ESRI Shapefile' -nlt NONE $2 $1 countries && rm lots.prj",
             kTable, DataKind::table, L"lots.dbf"},
        Case{"Csv", "lots.csv", "ogr2ogr -lco CREATE_CSVT=YES $2 $1 countries", kTable, DataKind::table,
             L"lots.csv"},
        Case{"Txt", "lots.txt", kText, kTable, DataKind::table, L"lots.txt"},
        Case{"Tab", "lots.tab", kText, kTable, DataKind::table, L"lots.tab"},
        Case{"GeoJson", "lots.geojson", "ogr2ogr $2 $1 countries -nln lots", L"", DataKind::file},
        Case{"Imagine", "lots.img", "gdal_translate -q -of HFA -co USE_SPILL=YES $3 $2", kRaster,
             DataKind::raster, L"lots.img"},
        Case{"Tiff", "lots.tif", "gdal_translate -q $3 $2 && gdaladdo -q -ro $2 2", kRaster, DataKind::raster,
             L"lots.tif"}),
    [](const auto& each) { return std::string(each.param.name); });

}  // namespace
}  // namespace qiro::test
