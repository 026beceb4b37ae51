// Data that is damaged, or gone but for what lay beside it: new data takes its place as if it were whole. GDAL's tools judge.
#include "platform/com/answer.h"
#include "platform/geodatabase/newdata.h"
#include "platform/geodatabase/replacement.h"
#include "platform/geodatabase/workspacefactories.h"
#include "platform/raster/rasterengine.h"
#include "qiro/toolbase/replacedoutputs.h"
#include "tests/support/rasters.h"
#include "tests/support/sizeddata.h"

namespace qiro::test {
namespace {

namespace fs = std::filesystem;

// The commands run with the folder as their working directory. Their output then has bare file
// names and can be compared between two temporary folders.
std::string in(const TemporaryFolder& folder, const std::string& command) {
  return run("cd '" + folder.path().string() + "' && " + command);
}

// The scripts and rename() count on the stem "current", so a new row has to keep it.
struct Data {
  const char* name;
  const wchar_t* file;
  DataKind kind;
  int size;
  const char* leave;  // what lies beside it by and by, and that somebody deletes it
  const char* look;   // what others see
};
// GoogleTest finds this by its argument's namespace and shows the name in its messages instead of
// the bytes of the struct.
void PrintTo(const Data& data, std::ostream* stream) { *stream << data.name; }
// Shapefile and table share the first script: "rm -f" does not mind that a table has no .shp or
// .shx. In the second, current.aux with the first overviews is set aside as "old" while gdaladdo
// writes others, and then comes back, so that both kinds lie there. Its steps are joined by "&&",
// so the raster itself goes only if all before it has worked.
constexpr char
    kBesideShapes[] =
        "for part in qix sbn sbx idm ind shp.xml dbf.xml; do echo '<old/>' > current.$part; done; "
        "echo 1252 > current.cpg; echo 'LOCAL_CS[\"elsewhere\"]' > current.prj; rm -f current.shp "
        "current.shx current.dbf",
    kBesideRaster[] =
        "gdaladdo -q -ro --config USE_RRD YES current.tif 4 && mv current.aux old && "
        "gdaladdo -q -ro current.tif 2 && mv old current.aux && gdalinfo -stats current.tif >/dev/null && "
        "gdal_translate -q -ot Byte -mo INTERNAL_MASK_FLAGS_1=2 current.tif mask.tif && "
        "mv mask.tif current.tif.msk && rm -f mask.tif.aux.xml && echo '<old/>' > current.tif.xml && "
        "echo damaged | tee current.tif.msk.ovr current.imd > current_rpc.txt && "
        "printf '7\\n0\\n0\\n-7\\n7000\\n7000\\n' | tee current.tfw > current.wld && rm current.tif";
// Each look begins with "ls -A", so a file too many fails the comparison even if GDAL ignores it.
const Data kData[] = {
    {"shapefile", L"current.shp", DataKind::features, 3, kBesideShapes,
     "ls -A && ogrinfo -al -ro current.shp"},
    {"table", L"current.dbf", DataKind::table, 3, kBesideShapes, "ls -A && ogrinfo -al -ro current.dbf"},
    {"raster", L"current.tif", DataKind::raster, 600, kBesideRaster, "ls -A && gdalinfo current.tif"}};

// write, replace and rename have one signature and are static, so a test can go through them as
// plain function pointers. All of them end with data of the parameter's size under the parameter's
// name.
class LeftBehind : public ::testing::TestWithParam<Data> {
 protected:
  // The default name is evaluated at each call, so it is that of the parameter under test.
  static Place at(const TemporaryFolder& folder, const std::wstring& name = GetParam().file) {
    return Place::at(folder.file(name).c_str(), L"", GetParam().kind);
  }
  static void write(const TemporaryFolder& folder) {
    writeSized(at(folder), GetParam().kind, GetParam().size);
  }
  static void replace(const TemporaryFolder& folder) {
    replaceSized(at(folder), GetParam().kind, GetParam().size);
  }
  // New data can also come to its name by being renamed. It is made whole under another stem
  // first, and only the renaming meets what was left behind.
  static void rename(const TemporaryFolder& folder) {
    const Data& data = GetParam();
    // "current" has 7 letters: of "current.shp" the ending ".shp" remains, which makes "next.shp".
    const std::wstring other = L"next" + std::wstring(data.file).substr(7);
    writeSized(at(folder, other), data.kind, data.size);
    EXPECT_OK(query<IDataset>(at(folder, other).open())->Rename(data.file));
  }
  static std::string seenIn(const TemporaryFolder& folder) { return in(folder, GetParam().look); }
};
INSTANTIATE_TEST_SUITE_P(Kinds, LeftBehind, ::testing::ValuesIn(kData),
                         [](const auto& data) { return data.param.name; });

// What the new data should look like is taken from a folder that never held anything else. Two
// spellings of the leftovers times three ways to make data give six folders for each kind, and
// none inherits files from another round.
TEST_P(LeftBehind, DoesNotCountForTheNextDataOfItsName) {
  const TemporaryFolder clean;
  write(clean);
  const std::string wanted = seenIn(clean);
  // The second command turns current.prj into CURRENT.PRJ and so on, so that the leftovers can
  // only be found by ignoring letter case.
  for (const char* const letters : {"true", "for file in *; do mv $file $(echo $file | tr a-z A-Z); done"}) {
    for (const auto make : {&write, &replace, &rename}) {
      const TemporaryFolder folder;
      write(folder);
      in(folder, GetParam().leave);
      in(folder, letters);
      make(folder);
      EXPECT_EQ(seenIn(folder), wanted) << letters;
    }
  }
}

// Both results use the same folder, the failure first: only if it restores each leftover does the
// success start from the same state. The checksums cover names, sizes and contents of all files
// there.
TEST_P(LeftBehind, IsBackWhenItsRunFails) {
  const TemporaryFolder folder;
  write(folder);
  in(folder, GetParam().leave);
  const std::string before = in(folder, "cksum *");
  for (const HRESULT result : {E_FAIL, S_OK}) {
    // The run has to exist before the data is replaced, and finish() then decides whether the old
    // or the new files remain.
    ReplacedOutputs run(true);
    replace(folder);
    EXPECT_EQ(run.finish(result, nullptr), result);
    if (FAILED(result)) {
      EXPECT_EQ(in(folder, "cksum *"), before);
    }
  }
  const TemporaryFolder clean;
  write(clean);
  EXPECT_EQ(seenIn(folder), seenIn(clean));
}

// Nobody knows all that may be called so.
TEST_P(LeftBehind, StaysWhereItMayBelongToOthers) {
  const TemporaryFolder clean, folder;
  write(clean);
  in(folder,
     "for part in dwg wld clr sbn; do printf '7\\n0\\n0\\n-7\\n7000\\n7000\\n' > current.$part; done");
  // current.sbn was written as well but is not compared: only the other three have to stay as they
  // are.
  const std::string others = "cksum current.dwg current.wld current.clr", before = in(folder, others);
  write(folder);
  EXPECT_EQ(in(folder, others), before);
  // For shapes and tables there is no current.tif, so grep finds nothing and "|| true" hides its
  // exit code. Both sides are then empty. For a raster the comparison shows that the world file
  // with 7000 has not moved it.
  const std::string place = "gdalinfo current.tif 2>&1 | grep -A1 Origin || true";
  EXPECT_EQ(in(folder, place), in(clean, place));
}

// Cells of eight bits suit all the formats used below, GIF and JPEG among them.
void save(const TemporaryFolder& folder, const wchar_t* name, const wchar_t* format) {
  const auto picture = relief({.type = PixelU8, .noData = {}});
  ComPtr<IWorkspace> workspace;
  ComPtr<IRasterDataset> saved;
  // ASSERT leaves only save(), not the test that called it, which goes on with its own checks.
  ASSERT_OK(create<IWorkspaceFactory>(CLSID_RasterWorkspaceFactory)
                ->OpenFromFile(folder.path().wstring().c_str(), 0, workspace.out()));
  EXPECT_OK(query<IRasterSaveAs>(picture)->SaveAs(name, workspace.get(), format, nullptr, saved.out()));
}

// The picture has eight bits per cell. If the old header with "NBITS 16" were still read, gdalinfo
// would report other cells than in the clean folder.
TEST(LeftHeaders, DoNotCountForNewCells) {
  const TemporaryFolder clean, folder;
  in(folder,
     "for part in hdr clr stx; do echo 'NBITS 16' > sheet.$part; done; "
     "echo 'LOCAL_CS[\"elsewhere\"]' > sheet.prj");
  const std::string look = "ls -A; gdalinfo sheet.bil";
  save(clean, L"sheet.bil", L"BIL");
  save(folder, L"sheet.bil", L"BIL");
  EXPECT_EQ(in(folder, look), in(clean, look));
}

// Its header has its whole name, and an index tells the file with its tiles.
TEST(LeftHeaders, OfDeletedCellsLeaveTheirNameFree) {
  const struct {
    const wchar_t *name, *format;
  } kCells[] = {{L"dem.bil", L"BIL"}, {L"dem.dat", L"ENVI"}, {L"dem.mrf", L"MRF"}};
  for (const auto& [name, format] : kCells) {
    SCOPED_TRACE(toUtf8(name));
    const TemporaryFolder folder;
    save(folder, name, format);
    // The first save gives the pattern: the names of all files, and the checksum of the cells.
    // After the cells alone are deleted, a second save has to give exactly the same again.
    const std::string file = toUtf8(name), look = "ls -A; gdalinfo -checksum " + file,
                      whole = in(folder, look);
    for (const char* const others : {"true", "touch dem.dwg dem.shp"}) {
      in(folder, "rm " + file + "; " + others);
      save(folder, name, format);
      // The neighbours were only needed during the save. They go before the look, as "ls -A" would
      // list them; in the round without them "-f" keeps rm quiet.
      in(folder, "rm -f dem.dwg dem.shp");
      EXPECT_EQ(in(folder, look), whole) << others;
    }
  }
}

// They only have the endings of what rasters leave.
TEST(LeftFiles, OfOtherProgramsStay) {
  const struct {
    const wchar_t *name, *format;
    const char* other;
    // The first four rows leave this out and get "measured".
    std::string text = "measured";
  } kOthers[] = {
      {L"flut.bil", L"BIL", "flut.prj"},
      {L"flut.tif", L"TIFF", "flut.rrd"},
      {L"flut.tif", L"TIFF", "flut.rde"},
      {L"flut.tif", L"TIFF", "flut.aux"},
      {L"flut.bil", L"BIL", "flut.hdr", "#?RADIANCE"},  // a picture
  };
  for (const auto& [name, format, other, text] : kOthers) {
    const TemporaryFolder folder;
    // The echo goes into the file and prints nothing, so "before" is just what the later "cat" has
    // to print again.
    const std::string look = std::string("cat ") + other,
                      before = in(folder, "echo '" + text + "' > " + other + "; " + look);
    save(folder, name, format);
    EXPECT_EQ(in(folder, look), before) << other;
    // Leaving the other file alone is not enough: the new raster beside it must open as well.
    EXPECT_NE(in(folder, "gdalinfo " + toUtf8(name)).find("Size is"), std::string::npos) << other;
  }
}

// Shapes can be made in two ways, and the tests below expect the same answers of both. Here they
// are written to the draft, and keep() comes last, when they are complete.
void makeAsDraft(const Place& place) {
  NewData made(place, DataKind::features, false);
  writeSized(made.draft(), DataKind::features, 3);
  made.keep();
}
// The class is created directly under its final name. A failure has to get out through check(),
// because the tests read the outcome from answer() around the call.
void makeInPlace(const Place& place) {
  const auto fields = makeFields({shapeField(qiroGeometryPoint), makeField(L"NUM", qiroFieldTypeInteger)});
  ComPtr<IFeatureClass> made;
  check(query<IFeatureWorkspace>(place.workspace())
            ->CreateFeatureClass(place.name(), fields.get(), nullptr, nullptr, qiroFTSimple, L"Shape", L"",
                                 made.out()));
}

// Drawings have fonts whose names end like the index of shapes.
TEST(LeftFiles, ThatAreFontsStopNewShapes) {
  // Only a.shx is there, no a.shp, so the name looks free until the parts are considered. The
  // error has to name that file, and the checksums show that the attempt has neither changed nor
  // added one.
  for (const auto make : {&makeAsDraft, &makeInPlace}) {
    const TemporaryFolder folder;
    const std::string before = in(folder, "echo 'AutoCAD-86 shapes' > a.shx; cksum *");
    const Place place = Place::at(folder.file(L"a.shp").c_str(), L"", DataKind::features);
    EXPECT_TRUE(FAILED(answer([&] { make(place); })));
    EXPECT_NE(pendingError().find("a.shx' exists already"), std::string::npos);
    EXPECT_EQ(in(folder, "cksum *"), before);
  }
}

// Other programs write tables of shapes as texts: "a.csvt" has the types of the columns, and "a.prj" the system.
TEST(SystemFiles, OfTextsStayWhenOtherDataOfTheirNameGoes) {
  const TemporaryFolder folder;
  in(folder, "printf 'WKT\nPOINT (1 2)\n' > a.csv; echo WKT > a.csvt; echo 'LOCAL_CS[\"here\"]' > a.prj");
  const std::string look = "cksum a.csv a.csvt a.prj", before = in(folder, look);
  const Place table = Place::at(folder.file(L"a.dbf").c_str(), L"", DataKind::table);
  writeSized(table, DataKind::table, 3);
  // Two steps could take the files of the text along: deleting the table called "a", and then
  // writing a raster called "a". One comparison after both covers them.
  EXPECT_OK(query<IDataset>(table.open())->Delete());
  save(folder, L"a.dat", L"ENVI");
  EXPECT_EQ(in(folder, look), before);
}

// "a.prj" belongs to a drawing, or is the project of some program. Where it tells a system that nobody there needs, it goes.
TEST(SystemFiles, OfOthersAreNotReplacedByThoseOfNewShapes) {
  // The two systems differ in whether the new shapes could use the file as it is: beside a.dwg,
  // the one of kElsewhere stops them, while that of kSame lets them be made and stays.
  constexpr const char *kElsewhere = "gdalsrsinfo -o wkt_esri EPSG:25833 > a.prj; ",
                       *kSame = "gdalsrsinfo -o wkt_esri EPSG:4326 > a.prj; ";
  constexpr const char* kLook =
      "stat -c %i a.prj && cat a.prj";  // the very file: a full disk has no room for another one
  // isInTheWay means that the shapes must not be made at all, and stays that a.prj keeps its inode
  // and its text. In these rows whatever is in the way also stays. With kElsewhere, a.jpg alone
  // lets a.prj be replaced, but a.jpg with a.JGW does not.
  const struct {
    std::string there;
    bool isInTheWay, stays;
  } kCases[] = {
      {std::string(kElsewhere) + "touch a.dwg; echo '<old/>' | tee a.qix a.cpg > a.shp.xml", true, true},
      {std::string(kElsewhere) + "touch a.jpg a.JGW", true, true},  // it has no system in itself
      {std::string(kElsewhere) + "touch a.jpg", false, false},
      {std::string(kSame) + "touch a.dwg", false, true},
      {"echo '[Project]' > a.prj", true, true},
      {kElsewhere, false, false},
      {std::string(kElsewhere) + "touch a.gpkg a.kml a.csv a.geojson a.pdf a.tbx", false, false},
  };
  for (const auto& [there, isInTheWay, stays] : kCases) {
    for (const auto make : {&makeAsDraft, &makeInPlace}) {
      SCOPED_TRACE(there);
      const TemporaryFolder folder;
      in(folder, there);
      const std::string before = in(folder, "cksum *"), system = in(folder, kLook);
      const HRESULT result =
          answer([&] { make(Place::at(folder.file(L"a.shp").c_str(), L"", DataKind::features)); });
      EXPECT_EQ(FAILED(result), isInTheWay);
      // This works in both directions: where stays is false, an unchanged a.prj is a failure, too.
      EXPECT_EQ(in(folder, kLook) == system, stays);
      // Where the shapes are made, the message must be absent, so one from an earlier row must not
      // linger.
      EXPECT_EQ(pendingError().find("a.prj' exists already") != std::string::npos, isInTheWay);
      if (isInTheWay) {
        EXPECT_EQ(in(folder, "cksum *"), before);
      }
    }
  }
}

// The shapes bring a.prj themselves; only a.dwg, which comes later, makes it a shared file. From
// then on its checksum must survive a change of system, two renamings and the deletion.
TEST(SystemFiles, OfOthersStayWhereShapesGoOrChange) {
  const TemporaryFolder folder;
  const Place place = Place::at(folder.file(L"a.shp").c_str(), L"", DataKind::features);
  writeSized(place, DataKind::features, 3);
  const std::string look = "cksum a.prj", system = in(folder, "touch a.dwg; " + look);
  const auto shapes = query<IDataset>(place.open());
  // 0 stands for the unknown system here. Neither taking the system away nor changing it to
  // another may touch the shared file, so both are refused.
  for (const std::int32_t other : {0, 25833})
    EXPECT_TRUE(FAILED(query<IDatasetSchemaEdit>(shapes)->AlterSpatialReference(
        (other == 0 ? unknownSpatialReference() : spatialReferenceOf(other)).get())));
  EXPECT_NE(pendingError().find("a.prj' exists already"), std::string::npos);
  EXPECT_OK(shapes->Rename(L"b.shp"));
  // The shapes leave a.prj to the drawing and still get a file of their own, b.prj.
  EXPECT_EQ(in(folder, look + "; ls b.prj"), system + "b.prj\n");
  // Going back is allowed although a.prj exists. At the end b.prj is gone as well, and only the
  // drawing and its system remain.
  EXPECT_OK(shapes->Rename(L"a.shp"));
  EXPECT_OK(shapes->Delete());
  EXPECT_EQ(in(folder, look + "; ls"), system + "a.dwg\na.prj\n");
}

// Programs of others may have put them there: names are told apart by letter case.
TEST(RastersInOtherLetters, KeepTheirFilesAndGiveNone) {
  // This needs a file system that tells A.tif from a.tif.
  const TemporaryFolder folder;
  const auto write = [&](const wchar_t* name) {
    replaceSized(Place::at(folder.file(name).c_str(), L"", DataKind::raster), DataKind::raster, 600);
  };
  write(L"A.tif");
  // Overviews, statistics and a world file are made for A.tif alone. The copy a.tif gets the cells
  // but none of the files beside them.
  in(folder,
     "gdaladdo -q -ro A.tif 2 && gdalinfo -stats A.tif && "
     "printf '7\\n0\\n0\\n-7\\n7000\\n7000\\n' > A.tfw && cp A.tif a.tif");
  const std::string before = in(folder, "cksum A.*");
  // The first round opens the copy made by "cp", the second the raster that write() has put in its
  // place. Either must count one file, itself, and no pyramid levels, although A.tif has both
  // beside it.
  for (int i = 0; i < 2; ++i) {
    const auto made = raster::engine().open(folder.file(L"a.tif"));
    EXPECT_EQ(made->pyramidLevels(), 0);
    EXPECT_EQ(made->files().size(), 1);
    write(L"a.tif");
    EXPECT_EQ(in(folder, "cksum A.*"), before);
  }
}

// A link that belongs to others stays, and nothing is read with it: so the new raster cannot be opened.
TEST(RefusedRasters, AreNotLeftBehind) {
  const TemporaryFolder folder;
  const std::string before = in(folder, "touch current.dwg && ln -s /etc/hostname current.wld && ls -A");
  const Place place = Place::at(folder.file(L"current.tif").c_str(), L"", DataKind::raster);
  // The run is there before the attempt, so that finish(E_FAIL) can end what SaveAs began. The
  // names in the folder, with the link and the drawing, must then be the same as before.
  ReplacedOutputs run(true);
  ComPtr<IRasterDataset> saved;
  EXPECT_TRUE(FAILED(query<IRasterSaveAs>(relief())->SaveAs(place.name(), place.workspace().get(), L"TIFF",
                                                            nullptr, saved.out())));
  EXPECT_NE(pendingError().find("current.wld"), std::string::npos);
  EXPECT_EQ(run.finish(E_FAIL, nullptr), E_FAIL);
  EXPECT_EQ(in(folder, "ls -A"), before);
}

// "sheet.wld" says where "sheet.jpg" lies, and would say it of "sheet.png", too.
TEST(WorldFiles, OfOtherPicturesStayAndMoveNoNewOne) {
  const struct {
    const wchar_t *name, *format;
  } kPictures[] = {
      {L"sheet.png", L"PNG"}, {L"sheet.bmp", L"BMP"}, {L"sheet.gif", L"GIF"}, {L"sheet.tif", L"TIFF"}};
  for (const auto& [name, format] : kPictures) {
    SCOPED_TRACE(toUtf8(name));
    const std::string look = "gdalinfo " + toUtf8(name) + " | grep -A1 Origin";
    const TemporaryFolder alone, shared;
    save(alone, name, format);
    save(shared, L"sheet.jpg", L"JPEG");
    // "sheet.jpg.*" does not match sheet.jpg itself. Without its own side files the picture has
    // its place from sheet.wld alone, so any change to that file would show in gdalinfo.
    in(shared, "rm sheet.jpg.*; printf '7\\n0\\n0\\n-7\\n7000\\n7000\\n' > sheet.wld");
    const std::string other = in(shared, "cat sheet.wld; gdalinfo sheet.jpg");
    save(shared, name, format);
    // The new picture has to lie where it lies without neighbours, not at the 7000 of sheet.wld.
    EXPECT_EQ(in(shared, look), in(alone, look));
    EXPECT_EQ(in(shared, "cat sheet.wld; gdalinfo sheet.jpg"), other);
  }
}

// Whose they are, only their folder could tell. Cells without an ending have their header in "b.hdr".
TEST(FilesOfOthers, AreNotReplacedByDataThatTakesAFreeName) {
  // This makes a.bil with its header in a.hdr. The .xml files go, so that the files under test are
  // what is left to collide.
  constexpr const char* kCells = "gdal_translate -q -of EHdr a.tif a.bil && rm -f *.xml";
  const struct {
    // A row reads: rename "a" with this ending to "b", beside other, while file is taken. In the
    // third, a.bil would bring a.hdr along as b.hdr, but b.hdr is there beside a file "b", so the
    // renaming fails and the error names b.hdr.
    const char *data, *make, *other, *file;
  } kRenamed[] = {
      {"tif", "echo 7 > a.wld", "b.dwg", "b.wld"},
      {"tif", "echo 7 > a.tfw", "b.ecw", "b.tfw"},
      {"bil", kCells, "b", "b.hdr"},
      {"bil", kCells, "b.img", "b.hdr"},
      {"bil", kCells, "b.las", "b.prj"},
      {"shp", "true", "b.las", "b.prj"},
      {"shp", "true", "b.txt", "b.cpg"},
  };
  for (const auto& [data, make, other, file] : kRenamed) {
    SCOPED_TRACE(std::string(data) + " beside " + other + " and " + file);
    const TemporaryFolder folder;
    // Both are made for every row, as kCells converts a.tif and the last rows need a.shp.
    writeSized(Place::at(folder.file(L"a.tif").c_str(), L"", DataKind::raster), DataKind::raster, 600);
    writeSized(Place::at(folder.file(L"a.shp").c_str(), L"", DataKind::features), DataKind::features, 3);
    // tee writes the same word to both files, so their checksums reveal a replacement of either.
    in(folder, std::string(make) + "; echo others | tee " + other + " > " + file);
    const std::string before = in(folder, "cksum *");
    const DataKind kind = data == std::string("shp") ? DataKind::features : DataKind::raster;
    const std::wstring ending = fromUtf8(data);
    const auto renamed = query<IDataset>(Place::at(folder.file(L"a." + ending).c_str(), L"", kind).open());
    EXPECT_TRUE(FAILED(renamed->Rename((L"b." + ending).c_str())));
    EXPECT_NE(pendingError().find(std::string(file) + "'"), std::string::npos);
    EXPECT_EQ(in(folder, "cksum *"), before);
  }
}

// "a.wld" would move the new picture, and the place for its own file is taken.
TEST(FilesOfOthers, AreNotReplacedByThePlaceOfANewPicture) {
  const TemporaryFolder folder;
  in(folder, "touch a.dwg a.pdf; printf '7\\n0\\n0\\n-7\\n7000\\n7000\\n' | tee a.wld > a.pgw");
  const std::string before = in(folder, "cksum *");
  const Place place = Place::at(folder.file(L"a.png").c_str(), L"", DataKind::raster);
  ComPtr<IRasterDataset> saved;
  EXPECT_TRUE(FAILED(query<IRasterSaveAs>(relief({.type = PixelU8, .noData = {}}))
                         ->SaveAs(place.name(), place.workspace().get(), L"PNG", nullptr, saved.out())));
  // The world file named must be a.pgw, the picture's own, and not a.wld.
  EXPECT_NE(pendingError().find("a.pgw' exists already"), std::string::npos);
  EXPECT_EQ(in(folder, "cksum *"), before);
}

// A report lies beside the data, and next month's letters, system and place are other ones.
TEST(NightlyJobs, AreNotStoppedByWhatLiesBesideTheirOutput) {
  for (const char* const beside : {"a.docx", "a.csv"}) {
    SCOPED_TRACE(beside);
    const TemporaryFolder folder;
    in(folder, std::string("echo n > ") + beside +
                   "; echo CP1252 > a.cpg; echo 'LOCAL_CS[\"elsewhere\"]' > a.prj; touch a.tfw");
    const Place shapes = Place::at(folder.file(L"a.shp").c_str(), L"", DataKind::features),
                picture = Place::at(folder.file(L"a.tif").c_str(), L"", DataKind::raster);
    // The first night meets the files of others, the second also the output of the first. Shapes
    // and picture share the stem and one run, so neither may stop the other.
    for (int night = 0; night < 2; ++night) {
      ReplacedOutputs run(true);
      replaceSized(shapes, DataKind::features, 3);
      replaceSized(picture, DataKind::raster, 600);
      EXPECT_OK(run.finish(S_OK, nullptr));
    }
    // The old CP1252 has given way to the letters of the new table. Only five characters are
    // compared, so a line end does not matter.
    EXPECT_EQ(in(folder, "cat a.cpg").substr(0, 5), "UTF-8");
  }
}

TEST(DamagedData, GivesWayLikeWholeData) {
  // The damage is a missing part, an empty file or a cut header: that of a .shp takes 100 bytes,
  // of which 50 remain, and that of a .dbf at least 32, of which 20 remain.
  for (const char* const damage : {"rm a.shx", "rm a.dbf", "truncate -s 50 a.shp", "truncate -s 0 a.shp",
                                   "truncate -s 20 a.dbf", "truncate -s 0 a.dbf"}) {
    // An output may be named without its ending and still means a.shp.
    for (const wchar_t* const name : {L"a", L"a.shp"}) {
      SCOPED_TRACE(std::string(damage) + ", output " + toUtf8(name));
      const TemporaryFolder folder;
      writeSized(Place::at(folder.file(L"a.shp").c_str(), L"", DataKind::features), DataKind::features, 3);
      const std::string names = in(folder, "ls -A");
      in(folder, damage);
      const std::string before = in(folder, "cksum *");
      // The failed run comes first and has to bring back the damaged files byte for byte. The
      // successful one then starts from the same damage.
      for (const HRESULT result : {E_FAIL, S_OK}) {
        ReplacedOutputs run(true);
        replaceSized(Place::at(folder.file(name).c_str(), L"", DataKind::features), DataKind::features, 7);
        EXPECT_EQ(run.finish(result, nullptr), result);
        if (FAILED(result)) {
          EXPECT_EQ(in(folder, "cksum *"), before);
        }
      }
      // The names are those from before the damage: a part that was removed is there again, and
      // nothing else has been added.
      EXPECT_EQ(in(folder, "ls -A"), names);
      EXPECT_NE(in(folder, "ogrinfo -al -so a.shp").find("Feature Count: 7"), std::string::npos);
    }
  }
}

// A disk image may be called ".img", and other databases have files called ".dbf".
TEST(DamagedData, GivesWayAndNothingElseThatIsCalledLikeIt) {
  const struct {
    const wchar_t* name;
    DataKind kind;
    const wchar_t* format = L"";
  } cases[] = {{L"a.tif", DataKind::raster, L"TIFF"},
               {L"a.img", DataKind::raster, L"IMAGINE Image"},
               {L"a.bmp", DataKind::raster, L"BMP"},
               {L"a.gif", DataKind::raster, L"GIF"},
               {L"a.png", DataKind::raster, L"PNG"},
               {L"a.jpg", DataKind::raster, L"JPEG"},
               {L"a.jp2", DataKind::raster, L"JP2"},
               {L"a.bil", DataKind::raster, L"BIL"},
               {L"a.mrf", DataKind::raster, L"MRF"},
               {L"a.shp", DataKind::features},
               {L"a.dbf", DataKind::table}};
  for (const auto& [name, kind, format] : cases) {
    SCOPED_TRACE(toUtf8(name));
    const TemporaryFolder folder;
    const Place place = Place::at(folder.file(name).c_str(), L"", kind);
    ComPtr<IRasterDataset> saved;
    if (kind == DataKind::raster)
      ASSERT_OK(query<IRasterSaveAs>(relief({.type = PixelU8, .noData = {}}))
                    ->SaveAs(place.name(), place.workspace().get(), format, nullptr, saved.out()));
    else
      writeSized(place, kind, 3);
    // The dataset is released before its file is cut from outside.
    saved.reset();
    // The sizes fall, because truncate would fill a shorter file up with zeros. Even an empty file
    // must not be refused.
    for (const int size : {20, 2, 0}) {
      in(folder, "truncate -s " + std::to_string(size) + " " + toUtf8(name));
      EXPECT_FALSE(place.refusal(kind, true)) << size;
    }
    // All files go first, so that no header or side file is left and the content alone decides.
    in(folder, "rm *; printf '\\353\\074\\220mkfs.fat, and many files' > " + toUtf8(name));
    const auto refusal = place.refusal(kind, true);
    // ASSERT, because the next line reads through the result.
    ASSERT_TRUE(refusal);
    EXPECT_EQ(refusal->reason, Fault::otherKind);
  }
  // Rasters of other programs may begin with their cells, or with what another ending promises.
  for (const auto& [name, driver] :
       {std::pair(L"a.img", "ENVI"), std::pair(L"a.jpg", "PNG"), std::pair(L"a.tif", "HFA")}) {
    // Here ending and content disagree, as with a PNG called a.jpg. It is a raster all the same,
    // so it may be replaced.
    const TemporaryFolder folder;
    in(folder,
       "gdal_create -q -ot Byte -burn 7 -outsize 4 4 -of " + std::string(driver) + " " + toUtf8(name));
    EXPECT_FALSE(Place::at(folder.file(name).c_str(), L"", DataKind::raster).refusal(DataKind::raster, true))
        << driver;
  }
}

}  // namespace
}  // namespace qiro::test
