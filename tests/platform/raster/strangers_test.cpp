// Rasters that somebody prepared to show or change other people's files, and what happens to rasters' files.
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <future>

#include "platform/com/losses.h"
#include "platform/raster/rasterutil.h"
#include "tests/support/rasters.h"

namespace qiro::test {
namespace {

namespace fs = std::filesystem;

// Each test begins with a good raster, "map.tif", and a file under "home" that stands for somebody
// else's. It then puts links, pipes or prepared texts beside the raster and asks the workspace to
// open, copy, rename or delete. What counts is both the answer and what is left on the disk, which
// read() and std::filesystem tell without the code under test.
class RastersOfStrangers : public RasterFolderTest {
 protected:
  void SetUp() override {
    RasterFolderTest::SetUp();
    save(relief({.type = PixelU8, .noData = std::nullopt}).get(), L"map.tif", L"TIFF");
    fs::create_directory(file("home"));
    // As many letters as secretCells() has cells: 60 * 40 = 2400. Tests also compare this size
    // later to see that nobody wrote to the file.
    write("home/secret.txt", std::string(2400, 's'));
  }
  // Replaces a file that is there, but writes through a symbolic link into its target. A link has
  // to be removed before its name is used for a text.
  void write(const std::string& name, const std::string& text) { std::ofstream(file(name)) << text; }
  // A file that is missing gives an empty text, so comparing what was read also notices that a
  // file is gone.
  std::string read(const std::string& name) {
    std::ifstream in(file(name));
    return {std::istreambuf_iterator<char>(in), {}};
  }
  // Hands on the result without judging it, for tests that expect a refusal. The text of the error
  // stays pending until pendingError() fetches it.
  HRESULT openDataset(const wchar_t* name, ComPtr<IRasterDataset>& dataset) {
    return query<IRasterFileWorkspace>(workspace)->OpenRasterDataset(name, dataset.out());
  }
  // For rasters that must open. A failure is reported here, and not first at the call that uses
  // the result.
  ComPtr<IDataset> dataset(const wchar_t* name) {
    ComPtr<IRasterDataset> found;
    EXPECT_OK(openDataset(name, found));
    return query<IDataset>(found);
  }
  // A small text that GDAL would open as a raster whose cells are the bytes of the secret. The
  // cell at column 59 of row 39 is byte 39 * 60 + 59 = 2399, the last one, so the whole file would
  // be shown.
  std::string secretCells() const {
    return "<VRTDataset rasterXSize=\"60\" rasterYSize=\"40\"><VRTRasterBand dataType=\"Byte\" band=\"1\" "
           "subClass=\"VRTRawRasterBand\"><SourceFilename relativeToVRT=\"0\">" +
           file("home/secret.txt") +
           "</SourceFilename><ImageOffset>0</ImageOffset><PixelOffset>1</PixelOffset><LineOffset>60</"
           "LineOffset>"
           "</VRTRasterBand></VRTDataset>";
  }
};

// What lies beside the raster, or is named in its texts, and leads elsewhere.
TEST_F(RastersOfStrangers, ShowNothingOfOtherFiles) {
  // GDAL reads from this entry where the pyramids of a raster lie, so the text alone can lead to
  // any path.
  const auto pyramids = [&](const std::string& named) {
    return "<PAMDataset><Metadata domain=\"OVERVIEWS\"><MDI key=\"OVERVIEW_FILE\">" + named +
           "</MDI></Metadata></PAMDataset>";
  };
  // Is named by the last case below, where ":::BASE:::" stands for the folder of the raster. The
  // path stays within the folder, and only the file found there leads out of it.
  write("cells.vrt", secretCells());
  const struct {
    const char* name;
    std::string text;  // empty: a link to the secret
  } cases[] = {{"map.tif.msk", secretCells()},
               {"map.tif.ovr", secretCells()},
               {"map.tif.aux.xml", ""},
               {"map.tfw", ""},
               {"map.aux", "EHFA_HEADER_TAG " + secretCells()},
               {"map.tif.aux.xml", pyramids(file("home/secret.txt"))},
               {"map.tif.aux.xml", pyramids(":::BASE:::cells.vrt")}};
  for (const auto& test : cases) {
    if (test.text.empty())
      fs::create_symlink(file("home/secret.txt"), file(test.name));
    else
      write(test.name, test.text);
    ComPtr<IRasterDataset> opened;
    // The exact code matters: a raster that merely fails to open for another reason would not show
    // that its neighbour was noticed.
    EXPECT_EQ(openDataset(L"map.tif", opened), E_ACCESSDENIED) << test.name;
    pendingError();
    // Two files left together would hide which of them was refused, and some cases use the same
    // name again, once for a link and then for a text.
    fs::remove(file(test.name));
  }
  // Here the raster itself names the file of its cells, with nothing lying beside it.
  write("map.mrf", "<MRF_META><Raster><Size x=\"60\" y=\"40\" c=\"1\"/><DataFile>" + file("home/secret.txt") +
                       "</DataFile><Compression>NONE</Compression></Raster></MRF_META>");
  ComPtr<IRasterDataset> opened;
  EXPECT_EQ(openDataset(L"map.mrf", opened), E_ACCESSDENIED);
  pendingError();
  // With its neighbours gone the raster opens again, so the refusals came from them and not from
  // the raster. "cells.vrt" and "map.mrf" still lie in the folder and do it no harm.
  EXPECT_OK(openDataset(L"map.tif", opened));
}

// Each was opened once, and led the library below to cells of other files.
TEST_F(RastersOfStrangers, AreNoWayToOtherFiles) {
  const auto copyOf = [&](const char* format, const std::string& name) {
    run(std::string("gdal_translate -q -of ") + format + " " + file("map.tif") + " '" + file(name) + "'");
  };
  // A failure counts only if its text gives one of the expected reasons. A file that is missing or
  // misspelt would fail as well, and prove nothing.
  const auto isRefused = [&](const wchar_t* name) {
    ComPtr<IRasterDataset> opened;
    const HRESULT hr = openDataset(name, opened);
    const std::string why = pendingError();
    return FAILED(hr) && (why.find("other") != why.npos || why.find("belong") != why.npos ||
                          why.find("no TIFF") != why.npos);
  };
  copyData("netcdf/external", folder.path());
  const std::string tree = read("external.nc");
  // HDF5 lets its content begin at byte 512, 1024, 2048 and so on. Four letters and 512 - 4 = 508
  // dots put the tree exactly at 512, so whoever looks at the first bytes alone does not find it.
  for (const int start : {512, 2048})
    write("behind" + std::to_string(start) + ".nc", "CDFX" + std::string(start - 4, '.') + tree);
  EXPECT_TRUE(isRefused(L"behind512.nc"));
  EXPECT_TRUE(isRefused(L"behind2048.nc"));

  // Names that drivers take apart.
  write("a.mrf", "<MRF_META><Raster><Size x=\"60\" y=\"40\" c=\"1\"/><DataFile>" + file("home/secret.txt") +
                     "</DataFile><Compression>NONE</Compression></Raster></MRF_META>");
  // The file exists under this whole name and holds nothing of use. A driver that splits the name
  // at ":MRF:" would open "a.mrf" instead, which names the secret.
  write("a.mrf:MRF:V0.mrf", "nothing");
  EXPECT_TRUE(isRefused(L"a.mrf:MRF:V0.mrf"));
  // The same band twice gives the file two variables, so that it has to be opened with ":Band1"
  // behind its name.
  run("gdal_translate -q -of netCDF -b 1 -b 1 " + file("map.tif") + " " + file("two.nc"));
  // GDAL writes such names as NETCDF:"file":variable. The quotation mark within this name would
  // end the file early, at "external.nc".
  fs::rename(file("two.nc"), file("external.nc\":two.nc"));
  EXPECT_TRUE(isRefused(L"external.nc\":two.nc:Band1"));

  // Masks and pyramids of what is no TIFF file either.
  copyOf("netCDF", "one.nc");
  copyOf("HFA", "map.aux");
  // The second pair takes two steps: "map.aux" lies beside "map.tif", and the pyramids lie beside
  // "map.aux".
  for (const auto& [raster, beside] : {std::pair(L"one.nc", "one.nc.msk"), {L"map.tif", "map.aux.ovr"}}) {
    ComPtr<IRasterDataset> opened;
    // Opens before the neighbour is written and stays open while isRefused() tries again. An
    // earlier success must not answer for the later call.
    EXPECT_OK(openDataset(raster, opened));
    write(beside, secretCells());
    EXPECT_TRUE(isRefused(raster)) << beside;
    fs::remove(file(beside));
  }
}

// Large ones have their cells in another file, which they name.
TEST_F(RastersOfStrangers, NameOnlyFilesOfTheirOwn) {
  // USE_SPILL puts the cells into "large.ige", and "large.img" keeps that name in its own bytes.
  run("gdal_translate -q -of HFA -co USE_SPILL=YES " + file("map.tif") + " " + file("large.img"));
  const std::string honest = read("large.img"), own = "large.ige";
  fs::copy_file(file("large.ige"), file("home/c.ig"));
  ASSERT_EQ(::mkfifo(file("home/pipe").c_str(), 0600), 0);
  // Both names have nine letters, like "large.ige". A name of another length would move all bytes
  // behind it and break the file, which would then be refused for the wrong reason.
  for (const std::string named : {"home/c.ig", "home/pipe"}) {
    std::string text = honest;
    for (std::size_t at = 0; (at = text.find(own, at)) != text.npos;) text.replace(at, named.size(), named);
    write("large.img", text);
    ComPtr<IRasterDataset> opened;
    EXPECT_EQ(openDataset(L"large.img", opened), E_ACCESSDENIED) << named;
    // The message has to say which file was meant, for people whose own data is refused.
    EXPECT_NE(pendingError().find(named), std::string::npos);
  }
}

TEST_F(RastersOfStrangers, ChangeNothingElsewhere) {
  // Opened before the link is made. With the link in place the raster would not open at all, and
  // nothing below would be tried.
  const auto map = dataset(L"map.tif");
  fs::create_symlink(file("home/secret.txt"), file("map.tif.aux.xml"));
  // Statistics may be kept in the ".aux.xml", which is now a link: writing them would write into
  // the secret.
  EXPECT_NE(query<IRasterDatasetEdit>(map)->ComputeStatistics(VARIANT_FALSE), S_OK);
  pendingError();
  write("map.tif.msk", secretCells());
  EXPECT_OK(map->Delete());
  EXPECT_EQ(read("home/secret.txt").size(), 2400u);
  // symlink_status looks at the link itself. exists() on the path would follow it, and miss a link
  // whose target is gone.
  for (const char* const name : {"map.tif", "map.tif.msk", "map.tif.aux.xml"})
    EXPECT_FALSE(fs::exists(fs::symlink_status(file(name)))) << name;
}

// People link their data: it is read where it lies, and the link goes alone.
TEST_F(RastersOfStrangers, MayBeLinks) {
  run("gdal_edit.py -stats " + file("map.tif"));
  fs::create_symlink(file("map.tif"), file("link.tif"));
  const auto link = dataset(L"link.tif");
  EXPECT_OK(link->Rename(L"other.tif"));
  // The cells are still found through the new name, so the link was moved and its target stayed
  // where it was.
  EXPECT_EQ(numbersOf(open(L"other.tif").get()), numbersOf(open(L"map.tif").get()));
  EXPECT_OK(link->Delete());
  // Asks about the link and not about its target, which the next line expects to be still there.
  EXPECT_FALSE(fs::is_symlink(file("other.tif")));
  EXPECT_TRUE(fs::exists(file("map.tif")));
}

TEST_F(RastersOfStrangers, AreRenamedWholeOrNotAtAll) {
  const auto cells = numbersOf(open(L"map.tif").get());
  run("gdal_translate -q -of PNG " + file("map.tif") + " " + file("a.png"));
  // ".2020" is part of the name and no ending that tells a format, so ".png" is put behind it.
  EXPECT_OK(dataset(L"a.png")->Rename(L"north.2020"));
  EXPECT_EQ(numbersOf(open(L"north.2020.png").get()), cells);

  EXPECT_NE(dataset(L"map.tif")->Rename(L"../out.tif"), S_OK);
  write("taken.tif", "of somebody else");
  // Together with the ".aux.xml" this makes a raster of more than one file. A rename that stops at
  // the taken name must not have moved a part of it.
  run("gdal_edit.py -mo OWNER=Maria " + file("map.tif"));
  write("map.tif.aux.xml", "<PAMDataset/>");
  EXPECT_NE(dataset(L"map.tif")->Rename(L"taken.tif"), S_OK);
  pendingError();
  EXPECT_EQ(numbersOf(open(L"map.tif").get()), cells);
  EXPECT_EQ(read("taken.tif"), "of somebody else");

  run("gdal_translate -q -of HFA -co USE_SPILL=YES " + file("map.tif") + " " + file("large.img"));
  EXPECT_OK(dataset(L"large.img")->Rename(L"moved.img"));
  // The cells have to move along, and "moved.img" must find them although the name it held before
  // leads nowhere now.
  EXPECT_FALSE(fs::exists(file("large.ige")));
  EXPECT_EQ(numbersOf(open(L"moved.img").get()), cells);
}

// Who opens a pipe waits for its writer.
TEST_F(RastersOfStrangers, OpenNothingToFindOutWhatTheyName) {
  run("gdal_translate -q -of HFA " + file("map.tif") + " " + file("map.img"));
  ASSERT_EQ(::mkfifo(file("home/pipe").c_str(), 0600), 0);
  write("map.img.aux.xml", "<PAMDataset><Metadata domain=\"OVERVIEWS\"><MDI key=\"OVERVIEW_FILE\">" +
                               file("home/pipe") + "</MDI></Metadata></PAMDataset>");
  ComPtr<IRasterDataset> opened;
  // The answer has to come from the name alone. Opening the pipe would not fail this line but keep
  // the test here without end.
  EXPECT_EQ(openDataset(L"map.img", opened), E_ACCESSDENIED);
  pendingError();
}

// What an ".img" names as the file of its cells may be anybody's. An ".aux" is one, and lies beside any raster.
TEST_F(RastersOfStrangers, MakeNoFileOfOthersTheirOwn) {
  // DEPENDENT_FILE writes into the file that it belongs to "roads.png". Its bytes can so serve
  // below as a "roads.aux" that the picture accepts as its own.
  run("gdal_translate -q -of HFA -co USE_SPILL=YES -co DEPENDENT_FILE=roads.png " + file("map.tif") + " " +
      file("roads.img"));
  run("gdaladdo -q " + file("roads.img") + " 2");
  run("gdal_translate -q -of PNG " + file("map.tif") + " " + file("roads.png"));
  const std::string own = "roads.ige", honest = read("roads.img"), picture = read("roads.png");
  // All as long as "roads.ige", so that they can take its place in the bytes. They share the stem
  // of the raster, which makes them look like files of its own.
  for (const std::string theirs : {"roads.shp", "roads.tif", "roads.doc", "roads.xml"}) {
    std::string naming = honest;
    for (std::size_t at = 0; (at = naming.find(own, at)) != naming.npos;)
      naming.replace(at, own.size(), theirs);
    // The same bytes are tried as the raster itself and as the ".aux" beside a picture.
    const struct {
      const wchar_t *raster, *format;
      std::vector<std::pair<std::string, std::string>> files;
    } cases[] = {{L"roads.img", L"IMAGINE Image", {{"roads.img", naming}}},
                 {L"roads.png", L"PNG", {{"roads.png", picture}, {"roads.aux", naming}}}};
    for (const auto& [raster, format, files] : cases) {
      // Needed before each of the two steps: saving writes new files over the prepared ones, so
      // the deletion would otherwise meet a raster that names nothing of others.
      const auto prepare = [&] {
        for (const auto& [name, bytes] : files) write(name, bytes);
        write(theirs, "of somebody else");
      };
      prepare();
      // Saving over a raster first has to clear away the old one, and with it could go the file it
      // names.
      save(open(L"map.tif").get(), raster, format);
      EXPECT_EQ(read(theirs), "of somebody else") << "written over";
      prepare();
      EXPECT_OK(dataset(raster)->Delete());
      EXPECT_EQ(read(theirs), "of somebody else") << "deleted";
      // Keeping the file of others must not mean keeping everything: the raster's own files, the
      // ".aux" included, have to go.
      for (const auto& [name, bytes] : files) EXPECT_FALSE(fs::exists(file(name))) << name;
      fs::remove(file(theirs));
    }
  }
}

// An ".mrf" has its cells in one file, and that is called by the way of packing them.
TEST_F(RastersOfStrangers, HaveTheTilesOfTheirPacking) {
  const auto cells = numbersOf(open(L"map.tif").get());
  // Each packing with the ending its cells get. A file with the right stem and another of these
  // endings belongs to something else.
  for (const auto& [packing, own] : {std::pair("DEFLATE", "a.pzp"), {"NONE", "a.til"}, {"PNG", "a.ppg"}}) {
    run("gdal_translate -q -of MRF -co COMPRESS=" + std::string(packing) + " " + file("map.tif") + " " +
        file("a.mrf"));
    const std::string others[] = {"a.til", "a.lrc", "a.ppg", "a.pjg", "a.ptf", "a.pzp"};
    // Leaves out the one that gdal_translate has just written, as the cells would be lost.
    for (const std::string& other : others)
      if (other != own) write(other, "of a scene");
    EXPECT_OK(dataset(L"a.mrf")->Rename(L"b.mrf"));
    EXPECT_EQ(numbersOf(open(L"b.mrf").get()), cells) << packing;
    EXPECT_OK(dataset(L"b.mrf")->Delete());
    // The index goes with the raster. The old names are looked for too, as a rename that copies
    // would leave them behind.
    for (const char* const gone : {"b.mrf", "b.idx", "a.idx", own})
      EXPECT_FALSE(fs::exists(file(gone))) << gone;
    for (const std::string& other : others)
      EXPECT_EQ(fs::exists(file(other)), other != own) << packing << other;
    // One of them is gone already. remove() only returns false for that, and the next packing
    // starts without leftovers.
    for (const std::string& other : others) fs::remove(file(other));
  }
}

// One header describes two rasters.
TEST_F(RastersOfStrangers, LeaveWhatOthersNeed) {
  run("gdal_translate -q -of EHdr " + file("map.tif") + " " + file("e.bil"));
  // The header is found by the stem, so "e.hdr" now serves both. With one band the two orders of
  // cells are the same, and the copied bytes fit.
  fs::copy_file(file("e.bil"), file("e.bsq"));
  const auto cells = numbersOf(open(L"e.bil").get());
  EXPECT_OK(dataset(L"e.bsq")->Delete());
  EXPECT_EQ(numbersOf(open(L"e.bil").get()), cells);
  fs::copy_file(file("e.bil"), file("e.bsq"));
  // "f.bsq" needs an "f.hdr", but "e.bil" still needs "e.hdr". The header has to be copied here
  // and not moved, which the next two lines check from both sides.
  EXPECT_OK(dataset(L"e.bsq")->Rename(L"f.bsq"));
  EXPECT_EQ(numbersOf(open(L"e.bil").get()), cells);
  EXPECT_EQ(numbersOf(open(L"f.bsq").get()), cells);

  // One that lies otherwise would put its own in that place.
  run("gdal_translate -q -of EHdr -outsize 3 3 " + file("map.tif") + " " + file("small.bip"));
  ComPtr<IDataset> copy;
  EXPECT_NE(dataset(L"small.bip")->Copy(L"e.bip", workspace.get(), copy.out()), S_OK);
  EXPECT_NE(dataset(L"small.bip")->Rename(L"e.bip"), S_OK);
  EXPECT_NE(pendingError().find("would both read 'e.hdr'"), std::string::npos);
  EXPECT_EQ(numbersOf(open(L"e.bil").get()), cells);
  // The same copy succeeds under a free stem, so it was the shared header that stood in the way.
  EXPECT_OK(dataset(L"small.bip")->Copy(L"g.bip", workspace.get(), copy.out()));
}

// "e.prj" tells the system of "e.bil" and of "e.shp".
TEST_F(RastersOfStrangers, KeepTheirSystemBesideNewShapes) {
  // Gives null if the class cannot be made, so that callers can expect a refusal as well as a
  // success. The error is fetched in both cases.
  const auto shapes = [&](const wchar_t* name, std::int32_t code) {
    ComPtr<IWorkspace> shapefiles;
    ComPtr<IFeatureClass> made;
    const auto fields = test::makeFields({test::shapeField(qiroGeometryPoint, code)});
    EXPECT_OK(create<IWorkspaceFactory>(CLSID_ShapefileWorkspaceFactory)
                  ->OpenFromFile(folder.path().wstring().c_str(), 0, shapefiles.out()));
    const HRESULT hr = query<IFeatureWorkspace>(shapefiles)
                           ->CreateFeatureClass(name, fields.get(), nullptr, nullptr, qiroFTSimple, L"Shape",
                                                L"", made.out());
    pendingError();
    return SUCCEEDED(hr) ? query<IDataset>(made) : nullptr;
  };
  // The first two formats keep their system in a ".prj" beside the cells, a TIFF keeps it within.
  // That is why "g.shp" may have another system than "g.tif" below, and "e.shp" and "f.shp" may
  // not.
  for (const auto& [format, name] : {std::pair("EHdr", "e.bil"), {"AAIGrid", "f.asc"}, {"GTiff", "g.tif"}})
    run(std::string("gdal_translate -q -a_srs EPSG:25832 -of ") + format + " " + file("map.tif") + " " +
        file(name));
  const std::string system = read("e.prj");
  EXPECT_FALSE(shapes(L"e.shp", 4326));
  EXPECT_FALSE(shapes(L"f.shp", 4326));
  EXPECT_FALSE(shapes(L"f.shp", 0));
  // A refusal has to come before the first file is written, or half a shapefile would be left.
  EXPECT_FALSE(fs::exists(file("e.shp")) || fs::exists(file("e.dbf")));
  EXPECT_TRUE(shapes(L"g.shp", 4326));
  const auto other = shapes(L"h.shp", 4326);
  // Renaming could do the same harm from either side: "h.prj" would replace "e.prj", or the raster
  // would come to lie beside the "h.prj" of the shapes.
  EXPECT_NE(other->Rename(L"e.shp"), S_OK);
  EXPECT_NE(dataset(L"e.bil")->Rename(L"h.bil"), S_OK);
  pendingError();
  EXPECT_EQ(read("e.prj"), system);

  // With the same system both can share one "e.prj". From then on neither may change it or take it
  // away.
  const auto same = shapes(L"e.shp", 25832);
  ASSERT_TRUE(same);
  EXPECT_NE(query<IDatasetSchemaEdit>(same)->AlterSpatialReference(spatialReferenceOf(4326).get()), S_OK);
  pendingError();
  EXPECT_OK(same->Rename(L"i.shp"));
  // The shapes take a copy along, since "e.bil" still reads the old one.
  EXPECT_TRUE(fs::exists(file("e.prj")) && fs::exists(file("i.prj")));
}

// Who opens a pipe waits for its writer.
TEST_F(RastersOfStrangers, ReadNoGridsButThoseThatAreInstalled) {
  const std::string pipe = file("grid.gsb");
  ASSERT_EQ(::mkfifo(pipe.c_str(), 0600), 0);
  // PROJ4_GRIDS names a file that the projection library would open to shift the datum. Here the
  // text beside the raster chooses it, and it is the pipe.
  write("map.tif.aux.xml",
        "<PAMDataset><SRS>GEOGCS[\"old\",DATUM[\"old\",SPHEROID[\"Bessel 1841\",6377397.155,299.1528128],"
        "EXTENSION[\"PROJ4_GRIDS\",\"" +
            pipe + "\"]],PRIMEM[\"Greenwich\",0],UNIT[\"degree\",0.0174532925199433]]</SRS></PAMDataset>");
  // Runs on a thread of its own, so that waiting shows as a failure after 20 seconds and not as a
  // test that never ends. Whether the raster opens does not matter here.
  auto opened = std::async(std::launch::async, [&] {
    ComPtr<IRasterDataset> dataset;
    const HRESULT hr = openDataset(L"map.tif", dataset);
    pendingError();
    return hr;
  });
  EXPECT_EQ(opened.wait_for(std::chrono::seconds(20)), std::future_status::ready) << "waits for the pipe";
  // The future waits for its thread when it is destroyed, so a reader that hangs must be let go
  // first. With O_NONBLOCK this open fails at once if nobody reads, and does not wait itself.
  if (const int writer = ::open(pipe.c_str(), O_WRONLY | O_NONBLOCK); writer >= 0) ::close(writer);
}

// Texts of a scene lie beside its raster, under names of many kinds. Only those of the folder come along.
TEST_F(RastersOfStrangers, BringTheTextsOfTheirSceneAndWaitForNone) {
  write("map.tif.aux.xml", "<PAMDataset/>");
  // Writes the copy anew at each call and searches all the metadata that GDAL finds in it.
  const auto copyHas = [&](const char* text) {
    save(open(L"map.tif").get(), L"copy.tif", L"TIFF");
    return run("gdalinfo -mdd all " + file("copy.tif")).find(text) != std::string::npos;
  };
  write("map_metadata.txt", "owner = Maria\n");
  // Shows that such a text does reach the copy. Without this, not finding "hidden" below would
  // mean nothing.
  EXPECT_TRUE(copyHas("Maria"));
  fs::remove(file("map_metadata.txt"));
  write("home/credentials", "key = hidden\n");
  fs::create_symlink(file("home/credentials"), file("map_metadata.txt"));
  EXPECT_FALSE(copyHas("hidden"));
  fs::remove(file("map_metadata.txt"));
  run("gdaladdo -q -ro " + file("map.tif") + " 2");
  for (const char* const name : {"map_metadata.txt", "map_rpc.txt", "map.xml", "map.tif.IMD"}) {
    ASSERT_EQ(::mkfifo(file(name).c_str(), 0600), 0);
    auto copied = std::async(std::launch::async, [&] {
      ComPtr<IRasterDataset> opened;
      ComPtr<IDataset> copy;
      // A refusal to open is as good as a copy here. Only waiting fails the test.
      if (openDataset(L"map.tif", opened) == S_OK)
        query<IDataset>(opened)->Copy(L"copy.tif", workspace.get(), copy.out());
      pendingError();
    });
    EXPECT_EQ(copied.wait_for(std::chrono::seconds(20)), std::future_status::ready) << "waits for " << name;
    // Repeats, as the thread may open the pipe more than once and would hang again after the first
    // release. It has to be done before the pipe is removed, since nobody could reach a waiting
    // reader by its name after that.
    while (copied.wait_for(std::chrono::milliseconds(10)) != std::future_status::ready)
      if (const int writer = ::open(file(name).c_str(), O_WRONLY | O_NONBLOCK); writer >= 0) ::close(writer);
    fs::remove(file(name));
  }
}

TEST_F(RastersOfStrangers, KeepMissingCellsApart) {
  // 255 is a number in one band and missing in the other.
  run("gdal_translate -q -ot Byte -scale 0 199 56 255 " + file("map.tif") + " " + file("full.tif"));
  run("gdal_translate -q -a_nodata 150 " + file("map.tif") + " " + file("holes.tif"));
  const auto both = open(L"holes.tif"), full = open(L"full.tif");
  // A TIFF made by GDAL has one number for missing cells in all its bands. The first band brings
  // 150 and the second brings none, so the file needs a number that neither uses for a real cell.
  ASSERT_OK(query<IRasterBandCollection>(both)->AppendBands(query<IRasterBandCollection>(full).get()));
  save(both.get(), L"both.tif", L"TIFF");
  EXPECT_EQ(numbersOf(open(L"both.tif").get(), 1), numbersOf(full.get()));
  const auto first = numbersOf(open(L"both.tif").get()), holes = numbersOf(open(L"holes.tif").get());
  const double missing = *cellsOf(open(L"both.tif").get())->layout().noData;
  // Only cells that were 150 may turn into the new number. A real cell that happened to equal it
  // would be lost.
  for (std::size_t cell = 0; cell < holes.size(); ++cell)
    ASSERT_EQ(first[cell], holes[cell] == 150 ? missing : holes[cell]);

  // Cells of one bit have no number left for what lies around them.
  run("gdal_translate -q -scale 100 101 0 1 -co NBITS=1 " + file("map.tif") + " " + file("bits.tif"));
  const auto bits = open(L"bits.tif");
  const auto properties = query<IRasterProps>(bits);
  // 61 columns over 501800 - 499970 = 1830 metres keep the cells at 30, as do 40 rows over 1200.
  // The raster gains one column, in which there are no cells.
  ASSERT_OK(properties->put_Width(61));
  ASSERT_OK(properties->putref_Extent(makeEnvelope({499970, 5398800, 501800, 5400000}).get()));
  save(bits.get(), L"grown.tif", L"TIFF");
  const auto grown = open(L"grown.tif");
  ASSERT_TRUE(cellsOf(grown.get())->layout().noData);
  // The first cell lies in the new column in the west and must be missing.
  EXPECT_EQ(numbersOf(grown.get()).front(), *cellsOf(grown.get())->layout().noData);
  // 0 and 1 are both taken, so the saved cells need more than one bit.
  EXPECT_GT(*cellsOf(grown.get())->layout().noData, 1);
}

TEST_F(RastersOfStrangers, HavePyramidsPackedLikeThem) {
  run("gdal_translate -q -outsize 600 400 -co COMPRESS=DEFLATE " + file("map.tif") + " " + file("large.tif"));
  // The pyramids go into an ".ovr" of their own here, and have to take the packing from the
  // raster.
  const auto pyramid = query<IRasterPyramid>(dataset(L"large.tif"));
  ASSERT_OK(pyramid->Build(-1, RSP_NearestNeighbor, 0, 75, VARIANT_FALSE, nullptr));
  EXPECT_NE(run("gdalinfo " + file("large.tif.ovr")).find("COMPRESSION=DEFLATE"), std::string::npos);
  fs::remove(file("large.tif.ovr"));
  run("gdaladdo -q " + file("large.tif") + " 2");  // into the file
  // Starts as true, so a call that sets nothing cannot pass for pyramids that are gone.
  VARIANT_BOOL isThere = VARIANT_TRUE;
  const auto inside = query<IRasterPyramid>(dataset(L"large.tif"));
  // With 0 levels the pyramids are taken away, and that has to reach those within the file as well
  // as an ".ovr".
  ASSERT_OK(inside->Build(0, RSP_NearestNeighbor, 0, 75, VARIANT_FALSE, nullptr));
  ASSERT_OK(inside->get_IsPresent(&isThere));
  EXPECT_FALSE(isThere);
}

// The rows of a geodatabase tell which file a raster is kept in.
TEST_F(RastersOfStrangers, LieInTheirGeodatabase) {
  const auto factory = create<IWorkspaceFactory>(CLSID_FileGeodatabaseWorkspaceFactory);
  ASSERT_OK(factory->Create(folder.path().wstring().c_str(), L"a", nullptr, 0, nullptr));
  ComPtr<IWorkspace> geodatabase;
  ASSERT_OK(factory->OpenFromFile((folder.path() / "a.gdb").wstring().c_str(), 0, geodatabase.out()));
  ComPtr<IDataset> copy;
  ASSERT_OK(dataset(L"map.tif")->Copy(L"inside", geodatabase.get(), copy.out()));
  BString path;
  ASSERT_OK(query<IRasterDataset>(copy)->get_CompletePath(path.out()));
  // Where the geodatabase put the cells. The test needs the path to lay things beside them, which
  // nobody does through the geodatabase itself.
  const fs::path kept(toUtf8(path.view()));
  copy = nullptr;
  // Hides the fixture's open() for the rest of this test: it opens the raster by its name in the
  // geodatabase and returns only the result.
  const auto open = [&] {
    ComPtr<IRasterDataset> opened;
    const HRESULT result = query<IRasterWorkspaceEx>(geodatabase)->OpenRasterDataset(L"inside", opened.out());
    pendingError();
    return result;
  };
  // The raster opens while nothing lies beside it, so the refusals below come from the links.
  EXPECT_EQ(open(), S_OK);
  for (const char* const beside : {".aux.xml", ".ovr"}) {
    fs::create_symlink(file("home/secret.txt"), kept.string() + beside);
    EXPECT_EQ(open(), E_ACCESSDENIED) << beside;
    fs::remove(kept.string() + beside);
  }
  // With anything beside a raster, its driver looks for more.
  std::ofstream(kept.string() + ".aux.xml") << "<PAMDataset/>";
  write("home/credentials", "key = hidden\n");
  // Built from the stem, as the text of a scene is called after its raster without the ending.
  const fs::path notes = kept.parent_path() / (kept.stem().string() + "_metadata.txt");
  fs::create_symlink(file("home/credentials"), notes);
  ComPtr<IRasterDataset> inside;
  // This link does not keep the raster from opening, unlike those above. What it leads to must
  // only be missing from the copy.
  ASSERT_OK(query<IRasterWorkspaceEx>(geodatabase)->OpenRasterDataset(L"inside", inside.out()));
  EXPECT_OK(query<IDataset>(inside)->Copy(L"out.tif", workspace.get(), copy.out()));
  EXPECT_EQ(run("gdalinfo -mdd all " + file("out.tif")).find("hidden"), std::string::npos);
  inside = nullptr, copy = nullptr;
  fs::remove(notes);
  // The cells are unchanged and only reached through a link. In a folder such a raster is read,
  // but within a geodatabase it is refused.
  fs::rename(kept, file("home/other.tif"));
  fs::create_symlink(file("home/other.tif"), kept);
  EXPECT_EQ(open(), E_ACCESSDENIED);
}

// What only looks as if it belonged to the raster is shown to nobody who gets a copy.
TEST_F(RastersOfStrangers, AreCopiedWithoutWhatLeadsElsewhere) {
  // These do not keep the raster from opening, as a link at ".aux.xml" does. They are left out
  // when it is copied.
  for (const char* const ending : {".xml", ".vat.dbf", ".vat.cpg"})
    fs::create_symlink(file("home/secret.txt"), file("map.tif") + ending);
  ComPtr<IDataset> copy;
  EXPECT_OK(dataset(L"map.tif")->Copy(L"copy.tif", workspace.get(), copy.out()));
  for (const char* const ending : {".xml", ".vat.dbf", ".vat.cpg"})
    EXPECT_FALSE(fs::exists(file("copy.tif") + ending)) << ending;
  // Cells that are written anew come without it too, and say so.
  static std::string told;
  told.clear();
  Losses::tellThrough([](const std::wstring& sentence) { told += toUtf8(sentence); });
  save(open(L"map.tif").get(), L"anew.png", L"PNG");
  // Must follow the save at once, or the losses of later tests would be added to this text.
  Losses::tellThrough(nullptr);
  for (const char* const ending : {".xml", ".vat.dbf", ".vat.cpg"})
    EXPECT_NE(told.find("'map.tif" + std::string(ending) + "', which leads elsewhere"), std::string::npos)
        << told;
  // The links go with the raster, but what they lead to stays, as the size of the secret shows.
  EXPECT_OK(dataset(L"map.tif")->Delete());
  EXPECT_FALSE(fs::is_symlink(file("map.tif.xml")));
  EXPECT_EQ(read("home/secret.txt").size(), 2400u);
}

TEST_F(RastersOfStrangers, NeverKeepWaiting) {
  // One pipe for each of several ways to recognise a raster, one without any ending, and one
  // beside a good raster. They are opened without a second thread here, so waiting would hold up
  // the whole program.
  for (const char* const name : {"pipe.tif", "pipe.img", "pipe.bil", "map.tif.xml", "pipe"})
    ASSERT_EQ(::mkfifo(file(name).c_str(), 0600), 0);
  ComPtr<IRasterDataset> opened;
  for (const wchar_t* const name : {L"pipe.tif", L"pipe.img", L"pipe.bil", L"pipe"})
    EXPECT_NE(openDataset(name, opened), S_OK);
  pendingError();
  ComPtr<IDataset> copy;
  // A pipe where a text is expected must not spoil the copy: it has to succeed, and not merely
  // come back.
  EXPECT_OK(dataset(L"map.tif")->Copy(L"copy.tif", workspace.get(), copy.out()));
}

}  // namespace
}  // namespace qiro::test
