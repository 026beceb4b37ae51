// Rasters that other programs made: what they say beside their cells counts here too, and goes along.
#include <sys/resource.h>
#include <unistd.h>

#include <csignal>
#include <filesystem>
#include <fstream>

#include "platform/raster/rasterutil.h"
#include "qiro/toolbase/replacedoutputs.h"
#include "tests/support/rasters.h"

namespace qiro::test {
namespace {

// Each test begins with source.tif, a relief of bytes without a no data value, 60 columns by 40
// rows, from which GDAL's programs make the foreign files.
class ForeignRasters : public RasterFolderTest {
 protected:
  void SetUp() override {
    RasterFolderTest::SetUp();
    save(relief({.type = PixelU8, .noData = std::nullopt}).get(), L"source.tif", L"TIFF");
  }
  std::string translate(const std::string& options, const std::string& name) {
    return run("gdal_translate -q " + options + " " + file("source.tif") + " " + file(name));
  }
  // A VRT of three bands whose text `change` may change, as a file of the name.
  void writeChanged(const std::string& name, const std::string& options,
                    const std::function<void(std::string&)>& change) {
    // The VRT serves as an editable description of the raster: what the options of gdal_translate
    // cannot say, such as a no data value per band, is written into its text. The three bands are
    // copies of the same one, so their cells are alike until `change` sets them apart.
    translate("-of VRT -b 1 -b 1 -b 1", "bands.vrt");
    std::ifstream in(file("bands.vrt"));
    std::string text{std::istreambuf_iterator<char>(in), {}};
    change(text);
    std::ofstream(file("bands.vrt")) << text;
    run("gdal_translate -q " + options + " " + file("bands.vrt") + " " + file(name));
  }
  static void insertBehind(std::string& text, const std::string& mark, const std::string& words) {
    const std::size_t at = text.find('>', text.find(mark));
    ASSERT_NE(at, std::string::npos);
    text.insert(at + 1, words);
  }
  // What gdalinfo says of the bands, without how they are stored.
  std::string bands(const std::string& name) {
    std::istringstream info(run("gdalinfo -checksum " + file(name)));
    std::string all, line;
    while (std::getline(info, line)) {
      // The lines keep the order of the bands, so two files agree when their cells, masks, scales
      // and no data values do, whatever their blocks or compression.
      for (const char* const part : {"Checksum", "Mask Flags", "Offset:", "Unit", "NoData"})
        if (line.find(part) != std::string::npos) all += line + "\n";
    }
    return all;
  }
};

TEST_F(ForeignRasters, KeepMasksScalesAndAlphaBands) {
  // Between these entries gdaldem interpolates: a height of 50 gets an alpha of about 127, not
  // just 0 or 255.
  std::ofstream(file("zones.txt")) << "0 0 0 0 0\n100 9 9 9 255\n255 200 200 200 255\n";
  run("gdaldem color-relief -q -alpha " + file("source.tif") + " " + file("zones.txt") + " " +
      file("alpha.tif"));
  // The same colors with their opacity as a mask instead of a fourth band; four.tif below has four
  // bands of which none is alpha. The copies must keep these kinds apart.
  run("gdal_translate -q -b 1 -b 2 -b 3 -mask 4 " + file("alpha.tif") + " " + file("masked.tif"));
  translate("-ot Int16 -a_scale 0.1 -a_offset 5", "scaled.tif");
  translate("-b 1 -b 1 -b 1 -b 1 -co ALPHA=NO -co PHOTOMETRIC=MINISBLACK", "four.tif");
  for (const char* const name : {"alpha", "masked", "scaled", "four"}) {
    const std::string from = std::string(name) + ".tif", to = std::string(name) + "_copy.tif";
    save(open(fromUtf8(from).c_str()).get(), fromUtf8(to).c_str(), L"TIFF");
    EXPECT_EQ(bands(from), bands(to)) << name;
  }
}

// A file of four bands of bytes is no picture with an alpha band.
TEST_F(ForeignRasters, AreProjectedWithAllTheirBands) {
  translate("-b 1 -b 1 -b 1 -b 1 -co ALPHA=NO -co PHOTOMETRIC=MINISBLACK", "four.tif");
  const auto raster = open(L"four.tif");
  // Saving now projects the cells into the new system. The fourth band is a copy of the first and
  // has to stay equal to it, which holds as long as it is treated like the others and not as
  // opacity.
  ASSERT_OK(query<IRasterProps>(raster)->putref_SpatialReference(spatialReferenceOf(3035).get()));
  save(raster.get(), L"projected.tif", L"TIFF");
  const auto projected = open(L"projected.tif");
  EXPECT_EQ(numbersOf(projected.get(), 0), numbersOf(projected.get(), 3));
}

TEST_F(ForeignRasters, HaveOneNoDataValueForAllBands) {
  writeChanged("several.img", "-of HFA", [](std::string& text) {
    insertBehind(text, "band=\"2\"", "<NoDataValue>100</NoDataValue>");
    insertBehind(text, "band=\"3\"", "<NoDataValue>101</NoDataValue>");
  });
  const std::vector<double> given = numbersOf(open(L"source.tif").get());
  save(open(L"several.img").get(), L"several.tif", L"TIFF");
  const auto saved = open(L"several.tif");
  const double missing = *cellsOf(saved.get())->layout().noData;
  for (const int band : {0, 1, 2}) {
    std::vector<double> expected = given;
    // Bands are counted from 0 here and from 1 in the VRT: band 1 had 100 and band 2 had 101, so
    // 99 + band is the value to be replaced. Band 0 had none, and its cells stay as they were.
    if (band > 0) std::ranges::replace(expected, 99.0 + band, missing);
    EXPECT_EQ(numbersOf(saved.get(), band), expected) << band;
  }
}

TEST_F(ForeignRasters, AreTurnedToTheNorth) {
  const auto placed = [&](const std::string& name, const std::string& place) {
    writeChanged(name, "", [&](std::string& text) {
      // 14 is the length of the opening tag, so `from` is the first character of the six
      // coefficients, which end at the next tag.
      const std::size_t from = text.find("<GeoTransform>") + 14;
      text.replace(from, text.find('<', from) - from, place);
    });
    return open(fromUtf8(name).c_str());
  };
  // The last coefficient is the row step: +30 from 5398800 upwards, so the first row of the file
  // is the southernmost.
  const auto south = placed("south.tif", "500000, 30, 0, 5398800, 0, 30");
  const std::vector<double> given = numbersOf(open(L"source.tif").get()), flipped = numbersOf(south.get());
  ASSERT_EQ(given.size(), flipped.size());
  // Row 0 of the source must be row 39 of what is read, row 1 must be row 38, and so on, since
  // reading puts the northernmost row first.
  for (std::size_t row = 0; row < 40; ++row)
    EXPECT_TRUE(std::equal(given.begin() + 60 * static_cast<long>(row),
                           given.begin() + 60 * static_cast<long>(row + 1),
                           flipped.begin() + 60 * static_cast<long>(39 - row)));
  EXPECT_EQ(cellsOf(south.get())->layout().grid.cellY, 30);

  // The corners around a rotated raster are no data.
  const auto rotated = placed("rotated.tif", "500000, 25, 10, 5400000, 10, -25");
  const auto missing = cellsOf(rotated.get())->layout().noData;
  ASSERT_TRUE(missing);
  // The first cell is the upper left one of the upright grid around the raster. Along the first
  // row the raster rises by 60 times 10, so the top of the grid is 600 above 5400000, and this
  // corner is outside the raster.
  EXPECT_EQ(numbersOf(rotated.get()).front(), *missing);
}

TEST_F(ForeignRasters, OfComplexCellsAreRefused) {
  translate("-ot CFloat32", "complex.tif");
  const auto raster = open(L"complex.tif");
  // Reading throws, while the interface answers with a failure code; neither may quietly drop the
  // imaginary part.
  EXPECT_THROW(numbersOf(raster.get()), Failure);
  ComPtr<IRasterDataset> saved;
  EXPECT_NE(query<IRasterSaveAs>(raster)->SaveAs(L"x.tif", workspace.get(), L"TIFF", nullptr, saved.out()),
            S_OK);
  pendingError();
}

// They begin like a TIFF file, and belong to one.
TEST_F(ForeignRasters, AreListedWithoutTheirPyramidsAndMasks) {
  // The setting puts the mask into masked.tif.msk, and -ro below puts the pyramids into
  // masked.tif.ovr. Both are TIFF files themselves, so their first bytes do not tell them from
  // rasters.
  translate("-mask 1 --config GDAL_TIFF_INTERNAL_MASK NO", "masked.tif");
  run("gdaladdo -q -ro " + file("masked.tif") + " 2");
  ASSERT_TRUE(FileExists(folder.file(L"masked.tif.ovr")) && FileExists(folder.file(L"masked.tif.msk")));
  ComPtr<IEnumDatasetName> names;
  ASSERT_OK(workspace->get_DatasetNames(qiroDTRasterDataset, names.out()));
  std::wstring found;
  for (ComPtr<IDatasetName> name; names->Next(name.out()) == S_OK;) {
    BString text;
    name->get_Name(text.out());
    found += std::wstring(text.view()) + L" ";
  }
  EXPECT_EQ(found, L"masked.tif source.tif ");
}

TEST_F(ForeignRasters, TakeThePyramidsOfTheirPyramidsAlong) {
  translate("", "large.tif");
  // gdaladdo makes large.tif.ovr from large.tif, and large.tif.ovr.ovr from that. The order
  // counts, as the second run needs the file of the first.
  for (const char* const name : {"large.tif", "large.tif.ovr"}) run("gdaladdo -q -ro " + file(name) + " 2");
  ASSERT_TRUE(FileExists(folder.file(L"large.tif.ovr.ovr")));
  ComPtr<IRasterDataset> large;
  ASSERT_OK(query<IRasterFileWorkspace>(workspace)->OpenRasterDataset(L"large.tif", large.out()));
  EXPECT_OK(query<IDataset>(large)->Delete());
  for (const wchar_t* const name : {L"large.tif", L"large.tif.ovr", L"large.tif.ovr.ovr"})
    EXPECT_FALSE(FileExists(folder.file(name)));
}

TEST_F(ForeignRasters, HaveTheirPyramidsInAnyLetters) {
  translate("", "A.TIF");
  run("gdaladdo -q -ro " + file("A.TIF") + " 2");
  // The pyramids no longer have the name that GDAL gave them. Rename must find and move them all
  // the same, so that nothing stays under the old name.
  std::filesystem::rename(file("A.TIF.ovr"), file("A.TIF.OVR"));
  ComPtr<IRasterDataset> raster;
  ASSERT_OK(query<IRasterFileWorkspace>(workspace)->OpenRasterDataset(L"A.TIF", raster.out()));
  EXPECT_OK(query<IDataset>(raster)->Rename(L"B.TIF"));
  EXPECT_FALSE(FileExists(folder.file(L"A.TIF.OVR")));
}

TEST_F(ForeignRasters, LeaveTheFilesOfOthers) {
  const std::string scene = "LC08_L1TP_192026_20200101_20200113_01_T1_";
  for (const char* const band : {"B1.TIF", "B2.TIF"}) translate("", scene + band);
  std::ofstream(file(scene + "MTL.txt")) << "GROUP = L1_METADATA_FILE\n  GROUP = PRODUCT_METADATA\n"
                                            "    SPACECRAFT_ID = \"LANDSAT_8\"\n"
                                            "  END_GROUP = PRODUCT_METADATA\n"
                                            "END_GROUP = L1_METADATA_FILE\nEND\n";
  // wells.prj comes from the raster here, but a shapefile of the same name would use it too, so it
  // has to stay once wells.shp is there. wells.hdr describes the cells of the raster and goes with
  // it. In the same way, the metadata of the scene must outlast band B1, as B2 is still there.
  translate("-of EHdr", "wells.bil");
  std::ofstream(file("wells.shp")) << "shapes";
  for (const std::string& name : {scene + "B1.TIF", std::string("wells.bil")}) {
    ComPtr<IRasterDataset> dataset;
    ASSERT_OK(
        query<IRasterFileWorkspace>(workspace)->OpenRasterDataset(fromUtf8(name).c_str(), dataset.out()));
    ASSERT_OK(query<IDataset>(dataset)->Delete());
  }
  EXPECT_TRUE(std::filesystem::exists(file(scene + "MTL.txt")));
  EXPECT_TRUE(std::filesystem::exists(file("wells.prj")));
  EXPECT_FALSE(std::filesystem::exists(file("wells.hdr")));
}

// Other systems know no letter case, and what comes from there has any. Here, GDAL finds most of such files all the same.
TEST_F(ForeignRasters, TakeTheirFilesInOtherLettersAlong) {
  // `options` and `made` create the files, `moved` is a shell command that changes the letters of
  // their names, `raster` is the name to open afterwards, and `copy` that of the copy. The cases
  // cover what lies beside a raster: the .ige file with the cells, the .hdr file with their
  // layout, the .prj file, and the world file, where the BASELINE profile keeps the place out of
  // the TIFF's own tags.
  const struct {
    const char *options, *made, *moved, *raster, *copy;
  } kCases[] = {
      {"-of HFA -co USE_SPILL=YES", "dem.img", "mv dem.img DEM.img", "DEM.img", "new.img"},
      {"-of HFA -co USE_SPILL=YES", "dem.img", "mv dem.ige dem.IGE", "dem.img", "new.img"},
      {"-of EHdr", "dem.bil", "mv dem.hdr dem.HDR", "dem.bil", "new.bil"},
      {"-of EHdr", "dem.bil", "mv dem.hdr DEM.HDR && mv dem.prj DEM.PRJ", "dem.bil", "new.bil"},
      {"-of EHdr", "dem.bil", "for f in dem.*; do mv $f $(echo $f | tr a-z A-Z); done", "DEM.BIL", "new.bil"},
      {"-co PROFILE=BASELINE -co TFW=YES", "dem.tif", "mv dem.tfw DEM.TFW", "dem.tif", "new.tif"},
  };
  for (const auto& [options, made, moved, raster, copy] : kCases) {
    SCOPED_TRACE(moved);
    translate(options, made);
    // grep ends with status 1 when it finds nothing; `|| true` makes an empty list a success.
    const std::string go = "cd " + folder.path().string() + " && ", of = "gdalinfo -checksum ",
                      only = " | grep -E 'Size is|CRS|Origin|Checksum'", others = "ls | grep -i dem || true";
    const std::string before = run(go + of + made + only);
    run(go + moved);
    ASSERT_NE(before.find("Origin"), std::string::npos);
    ComPtr<IRasterDataset> dataset;
    ComPtr<IDataset> copied;
    ASSERT_OK(
        query<IRasterFileWorkspace>(workspace)->OpenRasterDataset(fromUtf8(raster).c_str(), dataset.out()));
    ASSERT_OK(query<IDataset>(dataset)->Copy(fromUtf8(copy).c_str(), workspace.get(), copied.out()));
    // substr(3) cuts `new` off: new.img gives .img, and so renamed.img.
    ASSERT_OK(query<IDataset>(dataset)->Rename(fromUtf8("renamed" + std::string(copy).substr(3)).c_str()));
    // The copy is called new and the raster renamed, so a file that still has dem in its name, in
    // whatever letters, was left behind.
    EXPECT_EQ(run(go + others), "");
    for (const char* const name : {"new", "renamed"})
      EXPECT_EQ(run(go + of + name + std::string(copy).substr(3) + only), before) << name;
    ASSERT_OK(copied->Delete());
    ASSERT_OK(query<IDataset>(dataset)->Delete());
    EXPECT_EQ(run(go + "ls | grep -E 'new|renamed' || true"), "");
  }
}

// Somebody has given the raster another name: it goes on naming the file in which its cells lie, and so may others.
TEST_F(ForeignRasters, GiveCopiesTheCellsThatTheyNameOtherwise) {
  translate("-of HFA -co USE_SPILL=YES", "dem.img");
  const std::string go = "cd " + folder.path().string() + " && ";
  const auto seen = [&](const char* name) {
    return run(go + "gdalinfo -checksum " + name + " | grep -E 'Size is|Origin|Checksum'");
  };
  // dem.img holds no cells but names dem.ige, where they lie. It is copied alone, so new.img names
  // dem.ige too, and two rasters share the cells.
  run(go + "cp dem.img new.img");
  const std::string before = seen("dem.img");
  const auto opened = [&](const wchar_t* name) {
    ComPtr<IRasterDataset> dataset;
    EXPECT_OK(query<IRasterFileWorkspace>(workspace)->OpenRasterDataset(name, dataset.out()));
    return query<IDataset>(dataset);
  };
  ComPtr<IDataset> copy;
  // The copy gets cells of its own in copy.ige, and so it can still be read after dem.ige is gone.
  // Renaming and deleting the other raster must leave dem.ige alone as long as dem.img needs it;
  // it goes together with dem.img.
  ASSERT_OK(opened(L"new.img")->Copy(L"copy.img", workspace.get(), copy.out()));
  ASSERT_OK(opened(L"new.img")->Rename(L"other.img"));
  EXPECT_EQ(seen("other.img"), before);
  ASSERT_OK(opened(L"other.img")->Delete());
  EXPECT_EQ(seen("dem.img"), before);
  ASSERT_OK(opened(L"dem.img")->Delete());
  EXPECT_FALSE(std::filesystem::exists(file("dem.ige")));
  EXPECT_EQ(seen("copy.img"), before);

  // Now the cells of copy.img are missing. Copying it must fail, name the missing file rather than
  // a temporary one, and leave the folder as it was; ls -A lists hidden files too.
  run(go + "rm copy.ige");
  const std::string names = run(go + "ls -A");
  EXPECT_TRUE(FAILED(opened(L"copy.img")->Copy(L"late.img", workspace.get(), copy.out())));
  const std::string why = pendingError();
  EXPECT_NE(why.find("copy.ige'"), std::string::npos) << why;
  EXPECT_EQ(why.find(".replacing"), std::string::npos) << why;
  EXPECT_EQ(run(go + "ls -A"), names);
}

TEST_F(ForeignRasters, TakeTheirWorldFileAlongWhenTheyGetOtherLetters) {
  translate("-co TFW=YES", "hill.tif");
  ComPtr<IRasterDataset> dataset;
  ASSERT_OK(query<IRasterFileWorkspace>(workspace)->OpenRasterDataset(L"hill.tif", dataset.out()));
  // The names differ in letter case alone, and yet the raster and its world file must both be
  // moved, as the file system here tells them apart.
  ASSERT_OK(query<IDataset>(dataset)->Rename(L"Hill.tif"));
  EXPECT_TRUE(std::filesystem::exists(file("Hill.tif")) && std::filesystem::exists(file("Hill.tfw")));
  ASSERT_OK(query<IDataset>(dataset)->Delete());
  EXPECT_FALSE(std::filesystem::exists(file("Hill.tfw")));
}

// What a PNG cannot hold stands beside it, and was gone when it could not be written anew.
TEST_F(ForeignRasters, KnowTheirPlaceAfterAFullDisk) {
  translate("-of PNG -ot Byte -b 1", "map.png");
  ComPtr<IRasterDataset> dataset;
  ASSERT_OK(query<IRasterFileWorkspace>(workspace)->OpenRasterDataset(L"map.png", dataset.out()));
  const std::string before = run("gdalinfo " + file("map.png"));
  ASSERT_NE(before.find("Origin"), std::string::npos);
  rlimit limit = {};
  getrlimit(RLIMIT_FSIZE, &limit);
  // Acts like a full disk: no file may grow beyond 10 bytes. Writing past that raises SIGXFSZ,
  // which would end the process, so it is ignored and the write fails with an error. The hard
  // limit stays as it was, since an ordinary user could not raise it again.
  const rlimit full = {10, limit.rlim_max};
  const auto handler = std::signal(SIGXFSZ, SIG_IGN);
  setrlimit(RLIMIT_FSIZE, &full);
  const HRESULT changed =
      query<IDatasetSchemaEdit>(dataset)->AlterSpatialReference(spatialReferenceOf(25833).get());
  ComPtr<IDataset> copy;
  // Takes the error of the change away, so that the text checked at the end comes from the
  // copying.
  pendingError();
  const HRESULT copied = query<IDataset>(dataset)->Copy(L"copy.png", workspace.get(), copy.out());
  // Put back before the checks, for gdalinfo would inherit the limit and the ignored signal.
  setrlimit(RLIMIT_FSIZE, &limit);
  std::signal(SIGXFSZ, handler);
  EXPECT_TRUE(FAILED(changed));
  EXPECT_EQ(run("gdalinfo " + file("map.png")), before);
  EXPECT_TRUE(FAILED(copied));
  EXPECT_NE(pendingError().find("'" + file("copy.png") + "'"), std::string::npos);  // not where it was begun
}

// Drivers take what they cannot read for missing, and the raster would lie nowhere. What belongs to others of that name
// may be closed, or lead elsewhere.
TEST_F(ForeignRasters, AreRefusedWhenWhatBelongsToThemCannotBeRead) {
  namespace fs = std::filesystem;
  translate("-co TFW=YES", "map.tif");
  run("gdalinfo -stats " + file("map.tif"));
  // Another user has to be able to enter the folder, or the refusals below would have the wrong
  // cause.
  fs::permissions(folder.path(), fs::perms(0755));
  const uid_t user = geteuid();
  constexpr uid_t nobody = 65534;
  // Named like map.tif but for the ending, these belong to other rasters: links that lead out of
  // the folder, and one closed file, must not keep map.tif from opening.
  for (const char* const others :
       {"map.prj", "map.hdr", "map.jgw", "map.idx", "map.img.aux.xml", "map.jpg.ovr"})
    fs::create_symlink("/etc/passwd", file(others));
  std::ofstream(file("map.bil.hdr")) << "closed";
  fs::permissions(file("map.bil.hdr"), fs::perms::none);
  for (const char* const name : {"map.tfw", "map.tif.aux.xml"}) {
    // First closed, then readable again: the raster must be refused with the name of the file in
    // the error, and then open. As 0644 comes last, the next file is tested with this one
    // readable.
    for (const int rights : {0000, 0644}) {
      fs::permissions(file(name), fs::perms(rights));
      ComPtr<IRasterDataset> dataset;
      ASSERT_EQ(seteuid(user == 0 ? nobody : user), 0);  // root may read whatever the file says
      const HRESULT opened =
          query<IRasterFileWorkspace>(workspace)->OpenRasterDataset(L"map.tif", dataset.out());
      ASSERT_EQ(seteuid(user), 0);
      EXPECT_EQ(FAILED(opened), rights == 0) << name;
      EXPECT_EQ(pendingError().find(name) != std::string::npos, rights == 0) << name;
    }
  }
}

// Whatever is wrong with it, it is somebody's.
TEST_F(ForeignRasters, ThatCannotBeOpenedComeBackWhenTheNewOneFails) {
  namespace fs = std::filesystem;
  const auto factory = create<IWorkspaceFactory>(CLSID_FileGeodatabaseWorkspaceFactory);
  ComPtr<IWorkspace> geodatabase;
  ASSERT_OK(factory->Create(folder.path().wstring().c_str(), L"a", nullptr, 0, nullptr));
  ASSERT_OK(factory->OpenFromFile((folder.path() / "a.gdb").wstring().c_str(), 0, geodatabase.out()));
  const auto saveIn = [&](IWorkspace* place, const wchar_t* name) {
    ComPtr<IRasterDataset> saved;
    return query<IRasterSaveAs>(relief())->SaveAs(name, place, L"TIFF", nullptr, saved.out());
  };
  const auto read = [](const fs::path& path) {
    std::string bytes;
    EXPECT_TRUE(readFile(path.wstring(), bytes)) << path;
    return bytes;
  };
  // Saves over an existing raster within a run that then fails, and checks that the old bytes are
  // back. The run is made before the saving, so that it can keep what is replaced. If the saving
  // went well, the run is ended with E_FAIL, so that it fails in either case; the result of the
  // saving itself is returned for the caller to check.
  const auto staysWhenReplaced = [&](IWorkspace* place, const wchar_t* name, const fs::path& path) {
    const std::string before = read(path);
    ReplacedOutputs run(true);
    const HRESULT saved = saveIn(place, name);
    EXPECT_TRUE(FAILED(run.finish(FAILED(saved) ? saved : E_FAIL, nullptr)));
    EXPECT_EQ(read(path), before) << path;
    return saved;
  };
  ASSERT_OK(saveIn(geodatabase.get(), L"inside"));
  ComPtr<IRasterDataset> inside;
  BString kept;
  ASSERT_OK(query<IRasterWorkspaceEx>(geodatabase)->OpenRasterDataset(L"inside", inside.out()));
  ASSERT_OK(inside->get_CompletePath(kept.out()));
  // Cut to 99 bytes, the files no longer open as rasters, and just their bytes can be compared.
  for (const fs::path& path : {fs::path(kept.view()), fs::path(file("source.tif"))})
    fs::resize_file(path, 99);
  EXPECT_OK(staysWhenReplaced(geodatabase.get(), L"inside", kept.view()));
  EXPECT_OK(staysWhenReplaced(workspace.get(), L"source.tif", file("source.tif")));
  // The new one cannot be opened either, and is no less the run's.
  ASSERT_OK(saveIn(workspace.get(), L"linked.tif"));
  // The link counts as a file of the raster by its name and leads out of the folder, so what is
  // saved cannot be opened: the saving reports E_ACCESSDENIED, and the old file must return even
  // so.
  fs::create_symlink("/etc/passwd", file("linked.aux"));
  EXPECT_EQ(staysWhenReplaced(workspace.get(), L"linked.tif", file("linked.tif")), E_ACCESSDENIED);
}

// Statistics of other cells say nothing, though there are as many of them.
TEST_F(ForeignRasters, GiveTheirStatisticsToTheSameCellsAlone) {
  run("gdalinfo -stats " + file("source.tif"));
  // The window is as large as the source but begins 5 columns and 5 rows further on: 60 by 40
  // cells again, so their number does not show the difference.
  translate("-srcwin 5 5 60 40", "moved.tif");
  const auto dataset = [&](const wchar_t* name) {
    ComPtr<IRasterDataset> found;
    query<IRasterFileWorkspace>(workspace)->OpenRasterDataset(name, found.out());
    return found;
  };
  translate("", "same.tif");
  EXPECT_TRUE(RasterUtil::CanCopyStats(dataset(L"source.tif").get(), dataset(L"same.tif").get()));
  EXPECT_FALSE(RasterUtil::CanCopyStats(dataset(L"source.tif").get(), dataset(L"moved.tif").get()));
}

// Rows of cells have no marks of their own: what a cut file lacks must not be read as zeros.
TEST_F(ForeignRasters, AreRefusedWhenTheyAreCut) {
  translate("-of ENVI", "cut.bil");
  // 60 by 40 cells of one byte need 2400 bytes; at 1000 the file ends within the 17th row.
  std::filesystem::resize_file(file("cut.bil"), 1000);
  ComPtr<IRasterDataset> dataset;
  EXPECT_LT(query<IRasterFileWorkspace>(workspace)->OpenRasterDataset(L"cut.bil", dataset.out()), 0);
  pendingError();
  // New ones are whole from the start.
  EXPECT_OK(query<IRasterFileWorkspace>(workspace)->CreateRasterDataset(
      L"new.bil", L"BIL", nullptr, 300, 200, 1, 1, 2, PixelU8, nullptr, VARIANT_TRUE, dataset.out()));
  // They take the place of a cut one with all its files.
  save(relief().get(), L"old.bil", L"BIL");
  std::filesystem::resize_file(file("old.bil"), 1000);
  // The run is there before the saving, so that the cut raster can be replaced within it, though
  // it does not open. The new one has 30 columns, and the old description would not fit it.
  ReplacedOutputs run(true);
  save(relief({.columns = 30}).get(), L"old.bil", L"BIL");
  EXPECT_OK(run.finish(S_OK, nullptr));
}

}  // namespace
}  // namespace qiro::test
