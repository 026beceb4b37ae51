// Which files of a folder belong to which data there.
#include "platform/datafiles/sharedfiles.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <fstream>

#include "platform/datafiles/ownfiles.h"
#include "tests/support/environment.h"

namespace qiro::test {
namespace {

namespace fs = std::filesystem;

// Each file contains its own name, so a test can tell from the text which file was read. An
// existing file is overwritten.
void write(const TemporaryFolder& folder, std::initializer_list<const char*> names) {
  for (const char* const name : names) std::ofstream(folder.path() / name) << name;
}
const std::string kSystem = "GEOGCS[\"somewhere\"]";

TEST(SharedFiles, AreKnown) {
  const TemporaryFolder folder;
  write(folder, {"a.shp", "a.flt", "a.TIF", "b.shp", "b.dbf", "c.bil", "c.bsq", "d.SHP", "e.csv", "e.TXT",
                 "f.csv", "f.dbf", "g.dbf", "g.txt", "h.tif", "H.TIF", "I.shp", "j.tif", "j.dwg", "j.shp",
                 "k.bil", "k",     "l.png", "l.pgw", "l.aux", "m.shp", "m.las", "n.shp", "n.tab", "o.dbf",
                 "o.las", "p.shp", "p.pdf", "p.atx", "q.bil", "q.Bsq", "r.5"});
  // A folder named like the data does not count as other data, so l.prj is not shared. The plain
  // file k does count, since data may have no extension, and makes k.hdr shared.
  fs::create_directory(folder.path() / "l");
  // A file is shared if other data of the same name would read it, too: a.flt also reads a.prj,
  // but only the shapes read a.dbf. The dataset itself need not exist, as with i.tif. Rows such as
  // h.tif with H.tfw need a file system that keeps upper and lower case apart.
  const struct {
    const char *dataset, *file;
    bool isShared;
  } cases[] = {
      {"a.shp", "a.prj", true},      {"a.flt", "a.prj", true},  {"a.shp", "a.dbf", false},
      {"b.shp", "b.prj", false},     {"a.flt", "a.hdr", false}, {"c.bil", "c.hdr", true},
      {"c.bil", "c.HDR", true},      {"a.flt", "a.wld", true},  {"c.bil", "c.bil.hdr", false},
      {"a.TIF", "a.tfw", false},     {"d.shp", "d.PRJ", false}, {"e.csv", "e.csvt", true},
      {"f.csv", "f.cpg", true},      {"f.dbf", "f.cpg", true},  {"f.csv", "f.csvt", false},
      {"g.dbf", "g.cpg", false},     {"h.tif", "h.tfw", false}, {"h.tif", "H.tfw", true},
      {"h.tif", "H.tif.ovr", true},  {"i.tif", "I.prj", true},  {"i.tif", "I.tfw", false},
      {"h.tif", "h.tif.OVR", false}, {"j.tif", "j.wld", true},  {"j.tif", "j.tfw", false},
      {"k.bil", "k.hdr", true},      {"l.png", "l.wld", false}, {"l.png", "l.prj", false},
      {"m.shp", "m.prj", false},     {"p.shp", "p.prj", false}, {"n.shp", "n.ind", true},
      {"o.dbf", "o.prj", true},      {"o.dbf", "o.cpg", false}, {"q.bil", "q.hdr", true},
      {"r.5.bil", "r.5.hdr", true},
  };
  for (const auto& [dataset, file, isShared] : cases)
    EXPECT_EQ(isReadByOthers(folder.path() / dataset, folder.path() / file), isShared) << dataset << file;
}

TEST(SharedFiles, OfAnotherOneInOtherLettersAreNotRead) {
  const TemporaryFolder folder;
  write(folder, {"a.shp", "A.prj"});
  const std::wstring data = folder.file(L"a.shp"), system = folder.file(L"a.prj");
  // There is no a.prj, so the file in other letters is taken, as its text shows. Once A.shp
  // exists, A.prj belongs to that one and nothing is read.
  EXPECT_EQ(readOwnText(data, system), "A.prj");
  write(folder, {"A.shp"});
  EXPECT_EQ(readOwnText(data, system), "");
}

TEST(LeftFiles, GoWhereTheyAreNobodysElse) {
  // The lists name what may lie beside each kind of data. The table below only refers to them, so
  // they have to outlive it.
  const std::vector<std::string> ofRaster = {"a.tif.ovr", "a.wld", "a.aux", "a.tab", "a_rpc.txt"},
                                 ofShapes = {"a.shp", "a.dbf", "a.qix", "a.prj", "a.dbf.xml"},
                                 ofLetters = {"a.cpg"}, ofCells = {"a.hdr", "a.bil.hdr"};
  // The dataset is already gone; there lists what is still in the folder, and left what may go
  // after it. With A.dwg in the folder a.wld stays, since the drawing may use it, while a.tif.ovr
  // carries the full name of the raster and can go. If A.tif is there, everything stays.
  const struct {
    const char* dataset;
    const std::vector<std::string>& beside;
    std::initializer_list<const char*> there;
    std::vector<std::string> left;
  } cases[] = {
      {"a.tif", ofRaster, {"a.tif.ovr", "a.wld", "a_rpc.txt"}, {"a.tif.ovr", "a.wld", "a_rpc.txt"}},
      {"a.tif", ofRaster, {"A.TIF.ovr", "a.tif.OVR", "A.WLD"}, {"A.TIF.ovr", "A.WLD", "a.tif.OVR"}},
      {"a.tif", ofRaster, {"a.tif.ovr", "a.wld", "a_rpc.txt", "A.dwg"}, {"a.tif.ovr"}},
      {"a.tif", ofRaster, {"a.tif.ovr", "a.b.wld", "ab.wld", "a.tif.bak"}, {"a.tif.ovr"}},
      {"a.tif", ofRaster, {"a.prj", "a.wld", "a.hdr"}, {"a.wld"}},
      {"a.tif", ofRaster, {"a.tif.ovr", "a.wld", "a"}, {"a.tif.ovr"}},
      {"a.tif", ofRaster, {"A.tif", "a.tif.ovr", "a.wld"}, {}},
      {"a.shp", ofShapes, {"a.QIX", "A.prj", "a.dbf.xml"}, {"A.prj", "a.QIX", "a.dbf.xml"}},
      {"a.shp", ofShapes, {"a.qix", "a.prj", "a.dbf.xml", "a.las"}, {"a.dbf.xml", "a.qix"}},
      {"a.shp", ofShapes, {"a.prj", "a.csv", "a.gpkg", "a.GeoJSON", "a.kml", "a.tbx", "a.vrt"}, {"a.prj"}},
      {"a.shp", ofLetters, {"a.cpg", "a.gpkg", "a.tif", "a.mrf"}, {"a.cpg"}},
      {"a.shp", ofLetters, {"a.cpg", "a.txt"}, {}},
      {"a.bil", ofCells, {"a.bil.hdr", "a.hdr", "a.las"}, {"a.bil.hdr"}},
      {"a.shp", ofShapes, {"a.qix", "a.DBF"}, {}},
      {"a.shp", ofShapes, {"a.qix", "a.prj", "a.docx", "a.pdf"}, {"a.prj", "a.qix"}},
      {"a.tif", ofRaster, {"a.wld", "a.txt", "a.qgs"}, {"a.wld"}},
  };
  for (const auto& each : cases) {
    const TemporaryFolder folder;
    write(folder, each.there);
    // write has put only the file's name into it, which is no coordinate system, and so it would
    // be kept as somebody else's. The check for existence avoids adding a file that the case does
    // not have.
    for (const char* const system : {"a.prj", "A.prj"})
      if (fs::exists(folder.path() / system)) std::ofstream(folder.path() / system) << kSystem;
    std::vector<std::string> left = leftToNobody(folder.path() / each.dataset, each.beside);
    // The order in which the files are found does not matter, so both lists are sorted before they
    // are compared.
    std::ranges::sort(left);
    std::vector<std::string> wanted = each.left;
    std::ranges::sort(wanted);
    EXPECT_EQ(left, wanted) << each.dataset << " beside " << *each.there.begin();
  }
}

// Whatever else is called so: they say themselves whose they are.
TEST(LeftFiles, ThatNameTheirRasterGoWithIt) {
  const TemporaryFolder folder;
  // A document of the same name makes the owner of a.aux and a.tab doubtful, so that their text
  // has to decide.
  write(folder, {"a.docx"});
  // Each call replaces the text of the file and asks about this one name only, so the answer is 1
  // if it goes with the raster and 0 if it stays.
  const auto left = [&](const char* name, const std::string& text) {
    std::ofstream(folder.path() / name) << text;
    return leftToNobody(folder.path() / "a.tif", {name}).size();
  };
  // The name inside is matched whatever its case: A.TIF stands for a.tif.
  EXPECT_EQ(left("a.aux", "EHFA_HEADER_TAG … Eimg_DependentFile A.TIF"), 1);
  EXPECT_EQ(left("a.aux", "EHFA_HEADER_TAG … Eimg_DependentFile a.img"), 0);
  EXPECT_EQ(left("a.tab", "!table\nDefinition Table\n  File \"a.tif\"\n  Type \"RASTER\""), 1);
  // Naming the raster is not enough; the file must also be built like a description of one.
  EXPECT_EQ(left("a.tab", "sheet\tpicture\n1\ta.tif\n"), 0) << "a table of the user";
  // The a.tab of the calls above is still there and would count as other data, just like the
  // document. With both gone, nothing is left that could own a.aux.
  for (const char* const gone : {"a.docx", "a.tab"}) fs::remove(folder.path() / gone);
  EXPECT_EQ(left("a.aux", "EHFA_HEADER_TAG … Eimg_DependentFile a.img"), 1) << "which is gone, too";
  EXPECT_EQ(left("a.aux", "\\relax"), 0) << "of a text";
}

// Several programs call their projects so.
TEST(SystemFiles, AreKnownByWhatTheyTell) {
  const struct {
    std::string text;
    bool isSystem;
  } cases[] = {
      {"PROJCS[\"a\"", true},
      {"  GEOGCRS [\"a\"", true},
      {"Projection    UTM\nZone 33", true},
      {"", true},
      {std::string(145, '\0'), true},
      {"EPSG:25833", true},
      {"+proj=utm +zone=33", true},
      {"[Project]\nname=a", false},
      {"<project/>", false},
      {"NBITS 16", false},
      {"PK\x03\x04", false},
  };
  for (const auto& [text, isSystem] : cases) {
    const TemporaryFolder folder;
    const fs::path shapes = folder.path() / "a.shp", system = folder.path() / "a.prj";
    std::ofstream(system) << text;
    // There is only one candidate, so the size is 0 or 1 and can be compared with the truth value.
    EXPECT_EQ(leftToNobody(shapes, {"a.prj"}).size(), isSystem) << text;
    EXPECT_EQ(mayChangeSystemFile(shapes), isSystem) << text;
    // The shapes come only now because the two checks above are about a place where they do not
    // exist. A file that is no coordinate system then counts as read by others, hence the opposite
    // answer.
    write(folder, {"a.shp"});
    EXPECT_EQ(isReadByOthers(shapes, system), !isSystem) << text;
  }
}

}  // namespace
}  // namespace qiro::test
