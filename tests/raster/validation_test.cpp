// What raster tools refuse before they run, in which words, and what they keep of old outputs.
#include <fstream>

#include "platform/com/variantarray.h"
#include "platform/gp/geoprocessor.h"
#include "tests/raster/scripttools.h"

namespace qiro::test {
namespace {

// Fixture for the tests below. A test finds a raster dem.tif, a geodatabase city.gdb and a folder
// sub, runs tools through gp, and then reads the messages or looks at what is on disk.
class RasterValidation : public RasterTools {
 protected:
  void SetUp() override {
    RasterTools::SetUp();
    save(relief().get(), L"dem.tif", L"TIFF");
    // The factory gets the bare name city and adds the ending itself; the tests open city.gdb.
    create<IWorkspaceFactory>(CLSID_FileGeodatabaseWorkspaceFactory)
        ->Create(folder.path().wstring().c_str(), L"city", nullptr, 0, nullptr);
    // Serves as an output name that is taken by a folder, as a place for tables, and as a detour
    // in paths such as sub/../dem.tif, which need a folder that exists.
    std::filesystem::create_directory(folder.path() / "sub");
  }
  // Whether a message has the code and the words.
  bool isTold(std::int32_t code, const std::string& words) {
    // One variant takes the answers of all the calls here, so the count and the text are copied
    // out before the next call overwrites them.
    Variant result;
    std::int32_t count = 0;
    gp.get(L"MessageCount", result);
    count = result.lVal;
    for (std::int32_t i = 0; i < count; ++i) {
      gp.call(L"GetMessage", {i}, result);
      const std::string text = toUtf8(result.text().view());
      gp.call(L"GetReturnCode", {i}, result);
      // Code and words have to be in the same message. A code in one message and the words in
      // another do not count.
      if (result.lVal == code && text.find(words) != std::string::npos) return true;
    }
    return false;
  }
};

TEST_F(RasterValidation, EveryFaultHasItsNumberItsParameterAndItsWords) {
  save(relief().get(), L"old.tif", L"TIFF");
  // Gives sub some content, so that the end of the test can show that a refused output left the
  // folder as it was.
  std::ofstream(folder.path() / "sub" / "notes.txt") << "mine";
  ComPtr<IWorkspace> city;
  ComPtr<IFeatureClass> roads;
  ASSERT_OK(create<IWorkspaceFactory>(CLSID_FileGeodatabaseWorkspaceFactory)
                ->OpenFromFile(folder.file(L"city.gdb").c_str(), 0, city.out()));
  // Takes the name roads in city.gdb with something that is no raster, for the row that expects
  // 864 there.
  ASSERT_OK(query<IFeatureWorkspace>(city)->CreateFeatureClass(
      L"roads",
      makeFields({makeField(L"OBJECTID", qiroFieldTypeOID), shapeField(qiroGeometryPolyline)}).get(), nullptr,
      nullptr, qiroFTSimple, L"Shape", L"", roads.out()));
  // A row is one faulty call, its code and a piece of the message. The place decides which rule a
  // name meets: "my slope" is 877 in a folder but 354 in city.gdb, and a.tif is fine in a folder
  // but 354 in city.gdb. "slopeofthehills" has 15 letters where 13 are allowed. Only the old.tif
  // row turns overwriting off, because a raster there is refused for nothing but being there.
  const struct {
    const wchar_t *input, *output, *measure;
    std::int32_t code;
    const char* words;
    bool overwrite = true;
  } cases[] = {
      {L"", L"a.tif", L"DEGREE", 859, "Input Raster"},
      {L"gone.tif", L"a.tif", L"DEGREE", 865, "Input Raster: "},
      {L"dem.tif", L"nowhere/a.tif", L"DEGREE", 875, "Output Raster: "},
      {L"dem.tif", L"a.xyz", L"DEGREE", 876, "Output Raster: "},
      {L"dem.tif", L"my slope", L"DEGREE", 877, "Output Raster: "},
      {L"dem.tif", L"slopeofthehills", L"DEGREE", 878, "Use 13 characters"},
      {L"dem.tif", L"old.tif", L"DEGREE", 872, "Output Raster: ", false},
      {L"dem.tif", L"sub", L"DEGREE", 864, "sub' is something else"},
      {L"dem.tif", L"city.gdb/roads", L"DEGREE", 864, "roads' is something else"},
      {L"dem.tif", L"city.gdb", L"DEGREE", 876, "Output Raster: "},
      {L"dem.tif", L"dem.tif/a.tif", L"DEGREE", 875, "Output Raster: "},
      {L"dem.tif", L"city.gdb/a.tif", L"DEGREE", 354, "Output Raster: The name"},
      {L"dem.tif", L"city.gdb/my slope", L"DEGREE", 354, "Output Raster: The name"},
      {L"dem.tif", L"city.gdb/1slope", L"DEGREE", 361, "Output Raster: The name"},
      {L"dem.tif", L"in_memory/a.tif", L"DEGREE", 1167, "memory"},
      {L"dem.tif", L"a.tif", L"RADIANS", 864, "Output Measurement: "},
  };
  for (const auto& test : cases) {
    // Put anew for each row, since the setting stays in gp and the false of the old.tif row would
    // otherwise reach the rows after it.
    gp.put(L"overwriteOutput", test.overwrite);
    EXPECT_TRUE(FAILED(tool(L"Slope_raster", {test.input, test.output, test.measure}))) << test.code;
    EXPECT_TRUE(isTold(test.code, test.words)) << test.code << "\n" << messages;
    // A fault found beforehand is told in its own words, without the general line about a failed
    // tool.
    EXPECT_EQ(messages.find("failed with code"), std::string::npos) << messages;
  }
  EXPECT_TRUE(std::filesystem::exists(folder.path() / "sub" / "notes.txt"));
  EXPECT_FALSE(std::filesystem::exists(file("a.tif")));
}

// The same real-valued raster is refused as zones and accepted as the values to be summed up by
// zone, so the rule is about the role and not about the file.
TEST_F(RasterValidation, ZonesAreWholeNumbers) {
  save(relief({.type = PixelF32}).get(), L"real.tif", L"TIFF");
  EXPECT_TRUE(FAILED(tool(L"ZoneTable_raster", {L"real.tif", L"Value", L"dem.tif", L"zones.dbf"})));
  EXPECT_TRUE(isTold(864, "kind")) << messages;
  EXPECT_EQ(tool(L"ZoneTable_raster", {L"dem.tif", L"Value", L"real.tif", L"zones.dbf"}), S_OK) << messages;
}

TEST_F(RasterValidation, AMissingPlaceIsToldOnce) {
  // The workspace is a folder that does not exist. The input has its full path, so only the
  // relative output a.tif depends on the workspace and fails with it.
  gp.put(L"workspace", folder.file(L"gone").c_str());
  EXPECT_TRUE(FAILED(tool(L"Slope_raster", {folder.file(L"dem.tif").c_str(), L"a.tif"})));
  EXPECT_TRUE(isTold(875, "Create it")) << messages;
  // First and last find are at the same position, so the name is not repeated in a second message.
  EXPECT_EQ(messages.find("gone"), messages.rfind("gone")) << messages;
}

TEST_F(RasterValidation, TablesGoIntoFoldersInAnyLettersAndIntoNoDamagedGeodatabase) {
  std::ofstream(file("bad.gpkg")) << "text";
  // The folder was created as sub; the other letter case has to lead to it as well.
  EXPECT_OK(tool(L"ZoneTable_raster", {L"dem.tif", L"Value", L"dem.tif", L"SUB/zones.dbf"})) << messages;
  EXPECT_TRUE(FAILED(tool(L"ZoneTable_raster", {L"dem.tif", L"Value", L"dem.tif", L"bad.gpkg/zones"})));
  EXPECT_NE(messages.find("bad.gpkg' is no geodatabase"), std::string::npos) << messages;
}

TEST_F(RasterValidation, CellSizesThatFitNothingAreTold) {
  // These are refused as soon as they are put, so the words come from the thrown error and not
  // from the messages of a tool.
  for (const wchar_t* const size : {L"steep", L"0", L"-5", L"gone.tif"}) {
    EXPECT_TRUE(FAILED(gp.put(L"cellSize", size)));
    EXPECT_NE(narrow(gp.thrown().view()).find("Use a number greater than 0"), std::string::npos);
  }
  // Both are numbers greater than 0, so the check above has nothing against them. They are refused
  // only when a tool applies them to a raster.
  for (const wchar_t* const size : {L"1e99", L"1e-99"}) {
    gp.put(L"cellSize", size);
    EXPECT_TRUE(FAILED(tool(L"Slope_raster", {L"dem.tif", L"a.tif"})));
    EXPECT_NE(messages.find("cells of the size 1e"), std::string::npos) << messages;
  }
}

// Scripts are told before; programs give their words to the tool itself.
TEST_F(RasterValidation, WordsAreNoNumbers) {
  // Calls Execute on a geoprocessor of its own instead of going through gp. Paths are full because
  // no workspace is set on it, and "steep" stands where the tool wants a number.
  const auto values = create<IVariantArray>(CLSID_VariantArray);
  const auto geoprocessor = create<IGeoProcessor>(CLSID_GeoProcessor);
  for (const std::wstring& value :
       {folder.file(L"dem.tif"), folder.file(L"a.tif"), std::wstring(L"DEGREE"), std::wstring(L"steep")})
    values->Add(Variant(value.c_str()));
  EXPECT_TRUE(FAILED(geoprocessor->Execute(L"Slope_raster", values.get(), nullptr, nullptr)));
  EXPECT_FALSE(std::filesystem::exists(file("a.tif")));
}

TEST_F(RasterValidation, CellsSnapToRastersAlone) {
  // The stream is a temporary and closes at the end of the statement, so the text is on disk
  // before ogr2ogr turns it into a point shapefile.
  std::ofstream(file("places.csv")) << "NR,WKT\n1,POINT(1 2)\n";
  run("ogr2ogr " + file("places.shp") + " " + file("places.csv"));
  // One setting names data that exists but is no raster, the other names nothing. Both are told
  // when the tool runs.
  for (const wchar_t* const setting : {L"places.shp", L"gone.tif"}) {
    gp.put(L"snapRaster", setting);
    EXPECT_TRUE(FAILED(tool(L"Slope_raster", {L"dem.tif", L"a.tif"})));
    EXPECT_NE(messages.find("Snap Raster"), std::string::npos) << messages;
  }
  // The counterpart: with a raster as the setting the same call succeeds, so the refusals above
  // came from the setting alone.
  gp.put(L"snapRaster", L"dem.tif");
  EXPECT_OK(tool(L"Slope_raster", {L"dem.tif", L"a.tif"})) << messages;
}

TEST_F(RasterValidation, SettingsNameDataAsToolsDo) {
  for (const wchar_t* const setting : {L"snapRaster", L"mask", L"cellSize", L"extent"}) {
    SCOPED_TRACE(narrow(setting));
    EXPECT_OK(gp.put(setting, L"%workspace%/dem.tif"));
    EXPECT_OK(tool(L"Slope_raster", {L"dem.tif", L"a.tif"})) << messages;
    // Takes dem.tif out of this setting again, so that the next one is tried by itself.
    EXPECT_OK(gp.put(setting, L""));
  }
}

TEST_F(RasterValidation, AnInputIsNoOutputHoweverItIsSpelled) {
  save(relief().get(), L"three.tif", L"TIFF");
  std::filesystem::create_symlink(file("dem.tif"), file("link.tif"));
  // Makes the raster that the last pair names twice, in different letters and by a detour.
  ASSERT_EQ(tool(L"Slope_raster", {L"dem.tif", L"city.gdb/steep"}), S_OK) << messages;
  const std::wstring there = folder.path().wstring();
  // Pairs of input and output that lead to the same data: by full path, through sub and back, by a
  // symbolic link in either direction, from a band to its whole raster, and in other letters
  // within a geodatabase.
  const std::pair<std::wstring, std::wstring> cases[] = {
      {L"dem.tif", L"dem.tif"},
      {L"dem.tif", there + L"/dem.tif"},
      {there + L"/sub/../dem.tif", L"dem.tif"},
      {L"dem.tif", L"sub/../dem.tif"},
      {L"dem.tif", L"link.tif"},
      {L"link.tif", L"dem.tif"},
      {L"dem.tif/Band_1", L"dem.tif"},
      {L"city.gdb/steep", L"sub/../city.gdb/STEEP"},
  };
  // Kept to show that the refusals come before anything is written into the input.
  const auto before = cellsOf("dem.tif");
  for (const auto& [input, output] : cases) {
    EXPECT_TRUE(FAILED(tool(L"Slope_raster", {input.c_str(), output.c_str()}))) << toUtf8(output);
    EXPECT_TRUE(isTold(670, "same as the input")) << toUtf8(input) << " " << toUtf8(output) << "\n"
                                                  << messages;
  }
  EXPECT_EQ(cellsOf("dem.tif"), before);
}

TEST_F(RasterValidation, ProposedNamesAreFreeAndAccepted) {
  save(relief().get(), L"my dem (1).tif", L"TIFF");
  // No output is given, so the tool makes up a name from its own, shortened to MovingW in one row,
  // the input's and the first free number. "my dem (1)" becomes my_dem_1, and the numbers 1 and 2
  // after it give 11 and 12. Names in city.gdb have no ending. The rows depend on their order: the
  // last one gets 3 and 4 because the first one took 1 and 2.
  const struct {
    const wchar_t *workspace, *tool, *input;
    std::vector<Variant> more;
    std::string expected[2];
    const wchar_t* scratch = L"";
  } cases[] = {
      {L"", L"Slope_raster", L"dem.tif", {}, {"Slope_dem1.tif", "Slope_dem2.tif"}},
      {L"", L"Slope_raster", L"my dem (1).tif", {}, {"Slope_my_dem_11.tif", "Slope_my_dem_12.tif"}},
      {L"", L"MovingWindow_raster", L"dem.tif", {}, {"MovingW_dem1.tif", "MovingW_dem2.tif"}},
      {L"/city.gdb", L"Slope_raster", L"dem.tif", {}, {"city.gdb/Slope_dem1", "city.gdb/Slope_dem2"}},
      {L"", L"Slope_raster", L"dem.tif", {}, {"Slope_dem3.tif", "Slope_dem4.tif"}, L"/gone"},
  };
  for (const auto& test : cases) {
    gp.put(L"workspace", (folder.path().wstring() + test.workspace).c_str());
    gp.put(L"scratchWorkspace", test.scratch);
    // The second round repeats the call while the first output is still there, so the number has
    // to go up by one.
    for (const std::string& expected : test.expected) {
      // A full path, because dem.tif stays in the folder even when the workspace is city.gdb.
      const std::wstring input = folder.file(test.input);
      ASSERT_EQ(tool(test.tool, {input.c_str()}), S_OK) << messages;
      EXPECT_FALSE(cellsOf(expected.c_str()).empty()) << expected << "\n" << messages;
    }
  }
}

TEST_F(RasterValidation, OutputsReplaceTheirLikeAlone) {
  save(relief({.columns = 5, .rows = 5}).get(), L"old.tif", L"TIFF");
  for (const char* const name : {"text.tif", "disk.img"}) std::ofstream(file(name)) << "no raster";
  ASSERT_EQ(tool(L"Slope_raster", {L"dem.tif", L"old.tif"}), S_OK) << messages;
  EXPECT_EQ(cellsOf("old.tif").size(), cellsOf("dem.tif").size());
  for (const wchar_t* const name : {L"text.tif", L"disk.img"}) {
    EXPECT_TRUE(FAILED(tool(L"Slope_raster", {L"dem.tif", name}))) << messages;
    // "no raster" has 9 characters, so a size of 9 means that the refused file was not replaced or
    // emptied.
    EXPECT_EQ(std::filesystem::file_size(folder.file(name)), 9u);
  }
}

// Else they would be in the way for ever.
TEST_F(RasterValidation, DamagedOutputsAreReplacedLikeOthers) {
  // Damage of several kinds: a file with nothing in it, files cut to their first 100 bytes, and a
  // geodatabase raster whose tif files are gone. Unlike the text files of the test before, these
  // began as outputs of the tool.
  const struct {
    const wchar_t* output;
    const char* damage;
  } cases[] = {{L"old.tif", "truncate -s 0 old.tif"},
               {L"old.tif", "truncate -s 100 old.tif"},
               {L"old.img", "truncate -s 100 old.img"},
               {L"city.gdb/old", "rm city.gdb/*.tif"}};
  for (const auto& [output, damage] : cases) {
    SCOPED_TRACE(damage);
    // The first run makes a sound output for the damage to spoil; the second has to replace it and
    // end with as many cells as the input.
    ASSERT_EQ(tool(L"Slope_raster", {L"dem.tif", output}), S_OK) << messages;
    // The damage commands use relative names, so the shell has to change to the test folder first.
    run("cd '" + folder.path().string() + "' && " + damage);
    EXPECT_EQ(tool(L"Slope_raster", {L"dem.tif", output}), S_OK) << messages;
    EXPECT_EQ(cellsOf(toUtf8(output).c_str()).size(), cellsOf("dem.tif").size());
  }
}

}  // namespace
}  // namespace qiro::test
