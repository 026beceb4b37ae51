// Packages of folders and of whole geodatabases.
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <fstream>

#include "framework/messages/runningmessages.h"
#include "platform/carto/layerkinds.h"
#include "platform/carto/map.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/gp/geoprocessor.h"
#include "platform/gp/result.h"
#include "platform/gp/tooledit.h"
#include "platform/os/begunfolder.h"
#include "platform/text/stringarray.h"
#include "platform/text/told.h"
#include "qiro/consolidation/consolidateprojectclass.h"
#include "src/consolidation/foldercopies.h"
#include "tests/consolidation/packing.h"
#include "tests/support/messages.h"
#include "tests/toolbase/fixture.h"

namespace qiro::test {
namespace {

namespace fs = std::filesystem;
using namespace consolidation;

// A folder called town is filled with files, geodatabases, layers, tools or links, packed, and the
// package is then examined. packTown goes through ConsolidateFolder and hands back its result, so
// that refusals and cancelled runs can be checked too. Other tests call makePackage themselves and
// copy single files, datasets or whole geodatabases within it. Messages are collected while a
// RunningMessages object lives, so it has to be made before the packing starts. Many tests delete
// town before they look, which proves that the package stands by itself.
class FolderPackages : public Packing {
 protected:
  void SetUp() override {
    Packing::SetUp();
    // Makes town and maps in one step; write does not create folders, so they have to be there
    // first.
    fs::create_directories(town / "maps");
    write("town/readme.txt", "hello");
  }
  // Names are relative to the folder above town, hence the prefixes town/ and package/. A file
  // that exists is replaced.
  void write(const std::string& name, const std::string& text) const {
    std::ofstream(folder.path() / name) << text;
  }
  // A file that cannot be read fails the test and gives an empty string, so joined contents do not
  // hide a missing file.
  std::string contentOf(const fs::path& file) const {
    std::string bytes;
    EXPECT_TRUE(readFile(file.wstring(), bytes)) << file;
    return bytes;
  }
  // The result is returned unchecked because several tests expect a failure. Each call packs with
  // an object of its own, so nothing carries over from an earlier run.
  HRESULT packTown(const fs::path& into, ITrackCancel* cancel = nullptr, IStringArray* files = nullptr) {
    return ConsolidateProjectClass().ConsolidateFolder(town.wstring().c_str(), false, into.wstring(), nullptr,
                                                       false, false, L"", files, cancel);
  }
  // What is told on the way.
  std::string packWorkspaces(const std::vector<fs::path>& places, const Options& options) {
    const auto messages = create<IGPMessages>(CLSID_GPMessages);
    // From here until the function returns, what the run tells is added to the messages above.
    const RunningMessages running(messages.get());
    EXPECT_OK(consolidation::makePackage(packageRun, {package.wstring()}, options, [&] {
      for (const fs::path& place : places) copyWorkspace(packageRun, *elementAt(place));
    }));
    std::int32_t count = 0;
    std::string told;
    messages->get_Count(&count);
    for (std::int32_t at = 0; at < count; ++at) told += textOf(messages.get(), at) + "\n";
    return told;
  }
  // The listing has paths and checksums in sorted order, so a file that is added, removed, renamed
  // or altered makes a difference. Names must have no blanks, as xargs would part them.
  std::string sumsOf(const fs::path& place) const {
    return run("cd " + place.string() + " && find . -type f | sort | xargs md5sum");
  }
  // Turns a path into the data element that copyWorkspace and copyFileData take, by way of the
  // name found for it.
  ComPtr<IDataElement> elementAt(const fs::path& path) const {
    ComPtr<IName> name;
    ComPtr<IDataElement> element;
    EXPECT_OK(packageRun.utilities->GetNameForPath(path.wstring().c_str(), name.out()));
    EXPECT_OK(packageRun.utilities->MakeDataElementFromName(name.get(), element.out()));
    return element;
  }

  const fs::path town = folder.path() / "town";
};

TEST_F(FolderPackages, HoldWhatTheFolderHoldsAndLeaveItAsItWas) {
  copyData("shapefiles/countries", town / "maps");
  createPoints(L"wells", 4);
  ASSERT_OK(query<IMetadataAccess>(dataset(path(L"wells")))
                ->put_Metadata(L"<metadata><at>/home/markname</at></metadata>"));
  // Closed first, as the geodatabase is moved into town as a folder.
  closeWorkspace();
  fs::rename(folder.path() / "city.gdb", town / "city.gdb");
  write("town/plan.pdf", "plan");
  write("town/plan.pdf.xml", "<metadata><title>Plan</title><from>SERVER=markserver;USER=u</from></metadata>");
  // Locks inside of a geodatabase are left behind. A file such as poetry.lock, which merely ends
  // alike, is the user's and has to come.
  write("town/city.gdb/busy.lock", "");
  // maps.xml lies beside the folder maps and so looks like its metadata. It is a document of the
  // user's and must arrive unchanged, with the path it mentions.
  const std::string project = "<project><file>/home/anna/plan.pdf</file></project>";
  write("town/maps.xml", project), write("town/poetry.lock", "versions"),
      write("town/survey_timestamps", "noon");
  const std::string before = sumsOf(town);
  ASSERT_OK(packTown(package));
  // Cleaning is done on the copies: not one byte in the source may differ afterwards.
  EXPECT_EQ(sumsOf(town), before);
  fs::remove_all(town);
  EXPECT_EQ(contentOf(package / "readme.txt"), "hello");
  EXPECT_FALSE(fs::exists(package / "city.gdb/busy.lock"));
  EXPECT_EQ(contentOf(package / "maps.xml"), project) << "no metadata of the folder beside it";
  EXPECT_EQ(contentOf(package / "poetry.lock") + contentOf(package / "survey_timestamps"), "versionsnoon");
  EXPECT_EQ(askSqlite((package / "city.gdb/geodatabase.gpkg").string(), "SELECT count(*) FROM wells"), "4");
  // The metadata loses the connection but keeps its title, so it is not simply dropped.
  EXPECT_NE(contentOf(package / "plan.pdf.xml").find("Plan"), std::string::npos);
  // One word was in the metadata file of the plan and the other inside of the geodatabase.
  for (const char* const word : {"markserver", "markname"}) EXPECT_FALSE(holds(word)) << word;
}

TEST_F(FolderPackages, BringWhatLinksLeadToButForKeys) {
  fs::create_directory(folder.path() / ".keys");
  write(".keys/mine", "secret"), write("shared.txt", "shared");
  // The target is relative to the link's own folder, so it leads to the file beside town.
  fs::create_symlink("../shared.txt", town / "shared.txt");
  fs::create_symlink("../.keys", town / "maps/keys");
  // Followed blindly, this link would bring the whole file system, town itself included.
  fs::create_symlink("/", town / "everything");
  // These endings belong to files whose content is looked into on the way, and opening a pipe that
  // nobody writes to does not return.
  for (const char* const name : {"pipe.lyr", "pipe.vrt", "readme.txt.xml"})  // who read one would wait
    ASSERT_EQ(::mkfifo((town / name).c_str(), 0600), 0);
  // A leading dot alone is no reason to leave something out, if it lies in the folder itself.
  fs::create_directory(town / ".own"), write("town/.own/notes", "own");
  ASSERT_OK(packTown(package));
  EXPECT_EQ(contentOf(package / "shared.txt") + contentOf(package / ".own/notes"), "sharedown");
  EXPECT_FALSE(holds("secret"));
  EXPECT_FALSE(fs::exists(package / "everything"));
}

TEST_F(FolderPackages, BringConnectionsToServersWithoutTheirSecrets) {
  // Three shapes of such a file: pairs parted by semicolons with a capital in the key, pairs on
  // lines of their own, and bytes that are no pairs at all.
  write("town/gis.vqc", "URL=https://gis.example.org/services;user=anna;Password=secret");
  write("town/portal.vqc", "url=https://gis.example.org/services\nexternaltoken=secret\n");
  write("town/others.vqc", "\x01\x02 secret");
  ASSERT_OK(packTown(package)) << pendingError();
  EXPECT_FALSE(holds("secret"));
  // Address and user name stay, so that the reader can connect with a password of their own.
  EXPECT_NE(contentOf(package / "gis.vqc").find("anna"), std::string::npos);
  EXPECT_NE(contentOf(package / "portal.vqc").find("gis.example.org"), std::string::npos);
}

TEST_F(FolderPackages, BringGeodatabasesOfOtherProgramsAsTheyAre) {
  // The file geodatabase is written by GDAL and not by this library, and is compared by what
  // ogrinfo reads from it.
  run("ogr2ogr -f OpenFileGDB -nlt MULTIPOLYGON '" + (town / "others.gdb").string() + "' '" +
      sampleData("africa.gpkg").string() + "' countries");
  // It has the ending of a database but is plain text, which must neither fail the run nor be
  // changed.
  write("town/notes.gpkg", "only notes");
  // The command ends in an open quotation mark, which is closed after each path.
  const std::string read = "ogrinfo -ro -al -q '", before = run(read + (town / "others.gdb").string() + "'");
  const auto messages = create<IGPMessages>(CLSID_GPMessages);
  {
    const RunningMessages running(messages.get());
    ASSERT_OK(packTown(package));
  }
  EXPECT_EQ(run(read + (package / "others.gdb").string() + "'"), before);
  EXPECT_EQ(contentOf(package / "notes.gpkg"), "only notes");
  std::int32_t warnings = 0;
  messages->get_Count(&warnings);
  EXPECT_EQ(warnings, 2);  // they may tell of this machine
}

// SQLite's files have many endings.
TEST_F(FolderPackages, BringNoPlacesThatDatabasesMention) {
  for (const char* const name : {"a.gpkg", "b.sqlite", "c.db", "d.geodatabase"}) {
    fs::copy_file(sampleData("africa.gpkg"), town / name);
    // There is no condition, so the path is put into the description of each entry of the table of
    // contents.
    askSqlite((town / name).string(), "UPDATE gpkg_contents SET description = 'of /home/anna/secret/a.shp'");
  }
  ASSERT_OK(packTown(package)) << pendingError();
  // The entire package is searched, so a remnant of the old text within a database file would be
  // found as well.
  EXPECT_FALSE(holds("anna"));
  EXPECT_TRUE(fs::exists(package / "c.db"));
}

TEST_F(FolderPackages, NameTheirAddressesWithSecretsOrCutThem) {
  // The same address is used in three ways: with a secret in a script, with one in a data file,
  // and with a placeholder in a script.
  const std::string address = "https://host/a?f=json&token=";
  // The last byte is not valid UTF-8 by itself, which shows whether a script that is changed keeps
  // its other bytes.
  write("town/read.py", "url = '" + address + "secret' + '\xE4'\n"),
      write("town/notes.json", address + "mine");
  write("town/other.py", "url = '" + address + "%s' % token");
  const auto messages = create<IGPMessages>(CLSID_GPMessages);
  const RunningMessages running(messages.get());
  ASSERT_OK(packTown(package));
  // The parameter goes together with its separator: ?f=json&token=secret becomes ?f=json, and the
  // lone byte is still there.
  EXPECT_EQ(contentOf(package / "read.py"), "url = 'https://host/a?f=json' + '\xE4'\n");
  // The %s is filled in when the script runs, so there is no secret to cut.
  EXPECT_EQ(contentOf(package / "other.py"), "url = '" + address + "%s' % token");
  // A file that is not a script is left as it was.
  EXPECT_EQ(contentOf(package / "notes.json"), address + "mine");
  std::int32_t told = 0;
  messages->get_Count(&told);
  // One for the script that was cut and one for the data file that kept its address; the
  // placeholder gives no cause.
  EXPECT_EQ(told, 2);
}

// Any file may have the name of the mark.
TEST_F(FolderPackages, AreNotHalfForAFileThatSomebodyElseHasMade) {
  // An empty file names nothing that was begun.
  write("town/.begun", "");
  EXPECT_FALSE(BegunFolder::isHalf(town / "maps"));
  // Now the file speaks of maps, and that must not make a half of city.gdb.
  write("town/.begun", "maps");
  EXPECT_FALSE(BegunFolder::isHalf(town / "city.gdb"));
}

TEST_F(FolderPackages, NameTheFilesThatRastersMadeOfOthersWillMiss) {
  write("town/near.tif", "cells");
  // The first source lies beside the mosaic and comes along with it; the second is an absolute
  // path outside of the folder.
  write("town/mosaic.vrt",
        "<VRTDataset><SourceFilename relativeToVRT=\"1\">near.tif</SourceFilename>"
        "<SourceFilename relativeToVRT=\"0\">/elsewhere/far.tif</SourceFilename></VRTDataset>");
  const auto messages = create<IGPMessages>(CLSID_GPMessages);
  const RunningMessages running(messages.get());
  ASSERT_OK(packTown(package));
  // The codes of all messages are compared at once, so a second warning about near.tif would fail
  // here.
  EXPECT_EQ(codesOf(messages.get()), "1091");
  EXPECT_NE(textOf(messages.get(), 0).find("/elsewhere/far.tif"), std::string::npos);
}

TEST_F(FolderPackages, LayersShowThePackagedData) {
  createPoints(L"wells", 4);
  closeWorkspace();
  fs::rename(folder.path() / "city.gdb", town / "city.gdb");
  const auto layers = query<IGPUtilities2>(packageRun.utilities);
  {
    const auto layer = create<IFeatureLayer>(CLSID_FeatureLayer);
    const auto wells = query<IFeatureClass>(dataset((town / "city.gdb/wells").wstring()));
    ASSERT_OK(layer->putref_FeatureClass(wells.get()));
    ASSERT_OK(query<ILayer>(layer)->put_Name(L"Wells"));
    ASSERT_OK(layers->SaveLayerFile(query<ILayer>(layer).get(), (town / "maps/wells.lyr").wstring().c_str()));
    const auto heights = create<IRasterLayer>(CLSID_RasterLayer);  // of the folder above its file
    fs::copy(sampleData("elevation.tif"), town / "heights.tif");
    ASSERT_OK(heights->CreateFromFilePath((town / "heights.tif").wstring().c_str()));
    ASSERT_OK(
        layers->SaveLayerFile(query<ILayer>(heights).get(), (town / "maps/heights.lyr").wstring().c_str()));
  }
  // A file that has the ending but cannot be read as a layer must not stop the run. It is copied
  // as it is.
  write("town/broken.lyr", "no layer");
  ASSERT_OK(packTown(package));
  // From here on a layer that still pointed to town would have no data.
  fs::remove_all(town);
  EXPECT_EQ(contentOf(package / "broken.lyr"), "no layer");
  ComPtr<ILayer> layer;
  ComPtr<IFeatureClass> wells;
  ASSERT_OK(layers->OpenLayerFile((package / "maps/wells.lyr").wstring().c_str(), layer.out()));
  ASSERT_OK(query<IFeatureLayer>(layer)->get_FeatureClass(wells.out()));
  ASSERT_TRUE(wells);
  EXPECT_EQ(count(query<ITable>(wells).get()), 4);
  ASSERT_OK(layers->OpenLayerFile((package / "maps/heights.lyr").wstring().c_str(), layer.out()));
  EXPECT_TRUE(told(layer, &ILayer::get_Valid));
  fs::create_directory(package / "sent");  // in one folder with its data, as it is sent to somebody
  // The layer was made for data one folder above it. Now both lie side by side, as filename()
  // drops the folder maps, and the layer must find its raster there too.
  for (const char* const each : {"maps/heights.lyr", "heights.tif"})
    fs::rename(package / each, package / "sent" / fs::path(each).filename());
  ASSERT_OK(layers->OpenLayerFile((package / "sent/heights.lyr").wstring().c_str(), layer.out()));
  EXPECT_TRUE(told(layer, &ILayer::get_Valid));
  // Not even a path that is no longer used may remain in a file of the package.
  EXPECT_FALSE(holds(town.string()));
}

// A globe is pointed at a copy, as maps are. Toolboxes and results go as they are, and it is told what they will miss.
TEST_F(FolderPackages, NameWhatTheirToolsUseFromElsewhere) {
  // These points stay in city.gdb beside town, so everything below that refers to them reaches out
  // of the folder.
  createPoints(L"wells", 4);
  const auto globe = create<IGlobeDocument>(CLSID_GlobeDocument);
  const auto layer = create<IFeatureLayer>(CLSID_FeatureLayer);
  ASSERT_OK(layer->putref_FeatureClass(query<IFeatureClass>(dataset(path(L"wells"))).get()));
  ASSERT_OK(globe->New((town / "earth.3dd").wstring().c_str()));
  ASSERT_OK(globe->AddLayer(query<ILayer>(layer).get()));
  ASSERT_OK(globe->SaveAs((town / "earth.3dd").wstring().c_str(), VARIANT_TRUE, VARIANT_FALSE));

  const auto geoprocessor = create<IGeoProcessorImpl>(CLSID_GeoProcessor);
  const auto process = create<IMdProcess>(CLSID_MdProcess);
  ComPtr<IGPTool> copying, task;
  ComPtr<IGPValue> wells, springs;
  ComPtr<IWorkspace> toolboxes;
  ComPtr<IGPToolbox> toolbox;
  ComPtr<IGeoProcessorResult> result;
  ASSERT_OK(geoprocessor->FindTool(L"CopyFeatures_sample", copying.out()));
  ASSERT_OK(process->putref_Tool(copying.get()));
  ASSERT_OK(dataTypeByName(L"DEFeatureClass")->CreateValue(path(L"wells").c_str(), wells.out()));
  // The task is stored with this input alone. The output is put in further down, so that it
  // belongs to the result and not to the toolbox.
  ASSERT_OK(process->PutValue(L"in_features", wells.get()));
  ASSERT_OK(create<IWorkspaceFactory>(CLSID_ToolboxWorkspaceFactory)
                ->OpenFromFile(town.wstring().c_str(), 0, toolboxes.out()));
  ASSERT_OK(query<IToolboxWorkspace>(toolboxes)->CreateToolbox(L"Town", L"town", toolbox.out()));
  ASSERT_OK(toolbox->CreateTool(qiroGPToolKindTask, L"Job", L"", L"", L"", nullptr, task.out()));
  ASSERT_OK(query<IGPTask>(task)->putref_Process(process.get()));
  ASSERT_OK(task->Store());
  // What is preset in the folder: data, and a text that leads there.
  ComPtr<IGPTool> reading;
  copyData("shapefiles/countries", town / "maps");
  // The three presets differ in kind: a dataset that can be followed into the package, a text that
  // is a path, and a text that has a path within it.
  ASSERT_OK(toolbox->CreateTool(qiroGPToolKindScript, L"Read", L"", L"", L"", nullptr, reading.out()));
  ASSERT_OK(query<IGPToolParameters>(reading)->putref_Parameters(
      arrayOf<IGPParameter>(
          {parameterOf(L"data", L"DEFeatureClass",
                       valueOf(L"DEFeatureClass", (town / "maps/countries.shp").wstring().c_str())),
           parameterOf(L"text", L"GPString", valueOf(L"GPString", (town / "readme.txt").wstring().c_str())),
           parameterOf(L"switch", L"GPString",
                       valueOf(L"GPString", (L"--plan=" + (town / "plan.txt").wstring()).c_str()))})
          .get()));
  ASSERT_OK(reading->Store());
  ASSERT_OK(dataTypeByName(L"DEFeatureClass")
                ->CreateValue((town / "springs.shp").wstring().c_str(), springs.out()));
  // The output lies inside of town, so the result must not be reported as missing it.
  ASSERT_OK(process->PutValue(L"out_features", springs.get()));
  ASSERT_OK(geoprocessor->Run(process.get(), nullptr, nullptr, VARIANT_FALSE, result.out()));
  ASSERT_OK(ConsolidateProjectClass().SaveResult(result.get(), (town / "run.rlt").wstring().c_str()));

  // One script has the full path of the outside data. The next one, in Climb.pyt, goes one folder
  // up from its own place and arrives at the same data.
  std::ofstream(town / "count.py") << "told = rows('" << narrow(path(L"wells")) << "')\n";
  std::ofstream(town / "Climb.pyt") << "import os\nhere = os.path.dirname(__file__)\n"
                                       "told = rows(os.path.join(here, '..', 'city.gdb', 'wells'))\n";
  // Both paths of this one end inside of town: the first is absolute and will be wrong elsewhere,
  // the second goes up and comes back, and still works in the package.
  std::ofstream(town / "near.py") << "import os\ntold = open('" << (town / "count.py").string()
                                  << "'), open(os.path.join(os.path.dirname(__file__), '..', 'town', 'a'))\n";
  const auto messages = create<IGPMessages>(CLSID_GPMessages);
  {
    const RunningMessages running(messages.get());
    ASSERT_OK(packTown(package));
  }
  std::string told;
  std::int32_t count = 0;
  messages->get_Count(&count);
  for (std::int32_t at = 0; at < count; ++at) told += textOf(messages.get(), at) + "\n";
  // The messages make a distinction: a file uses what lies outside of the folder, and names a
  // place inside of it by a path that will not hold after the move.
  const std::string uses = "uses '" + narrow(path(L"wells")) + "' from outside of the folder";
  EXPECT_NE(told.find("'Town.tbx' " + uses), std::string::npos) << told;
  EXPECT_NE(told.find("'run.rlt' " + uses), std::string::npos) << told;
  EXPECT_NE(told.find("'count.py' " + uses), std::string::npos) << told;
  EXPECT_NE(told.find("'Climb.pyt' " + uses), std::string::npos) << told;
  // Nothing that near.py mentions is outside, so it is told of for its absolute path but not for a
  // missing file.
  EXPECT_EQ(told.find("'near.py' uses"), std::string::npos) << told;
  EXPECT_NE(told.find("'near.py' names '" + (town / "count.py").string()), std::string::npos) << told;
  EXPECT_EQ(told.find("springs"), std::string::npos) << told;
  EXPECT_NE(told.find("'Town.tbx' names '" + (town / "readme.txt").string()), std::string::npos) << told;
  EXPECT_NE(told.find("'Town.tbx' names '" + (town / "plan.txt").string()), std::string::npos) << told;
  // The dataset preset in the tool comes along with the folder, so there is nothing to tell.
  EXPECT_EQ(told.find("countries"), std::string::npos) << told;
  const auto packed = create<IGlobeDocument>(CLSID_GlobeDocument);
  ComPtr<ILayer> shown;
  ComPtr<IName> name;
  ASSERT_OK(packed->Open((package / "earth.3dd").wstring().c_str(), L""));
  ASSERT_OK(packed->get_Layer(0, shown.out()));
  ASSERT_OK(query<IDataLayer>(shown)->get_DataSourceName(name.out()));
  // The globe is the exception among these files: its layer has been turned to the copy that was
  // packed for it.
  EXPECT_EQ(catalogPathOf(name.get()), (package / "city.gdb/wells").wstring().c_str());
}

TEST_F(FolderPackages, AreRefusedInsideOfTheFolderAndOverOtherFiles) {
  // A package inside of its own source would be copied into itself.
  fs::create_directory(town / "package");
  EXPECT_TRUE(FAILED(packTown(town / "package")));
  EXPECT_TRUE(fs::is_empty(town / "package"));
  // town has a readme.txt too, so packing would have to write over this one.
  std::ofstream(package / "readme.txt") << "mine";
  EXPECT_TRUE(FAILED(packTown(package)));
  EXPECT_EQ(contentOf(package / "readme.txt"), "mine");
  // The refusal comes before the first file is written, and the package still has its one entry.
  EXPECT_EQ(std::distance(fs::directory_iterator(package), {}), 1);
}

// The layer file brings data from elsewhere, which lies beside the copied files.
TEST_F(FolderPackages, LeaveNothingWhenTheyFail) {
  const auto layer = create<IFeatureLayer>(CLSID_FeatureLayer);
  ASSERT_OK(layer->putref_FeatureClass(query<IFeatureClass>(createPoints(L"wells", 4)).get()));
  ASSERT_OK(query<IGPUtilities2>(packageRun.utilities)
                ->SaveLayerFile(query<ILayer>(layer).get(), (town / "maps/wells.lyr").wstring().c_str()));
  write("town/plan.pdf", "plan"), write("town/plan.pdf.xml", "<metadata/>");
  // The user already has a folder maps with a file in it. Cleaning up may remove what the run put
  // there, but not the folder with what it held before.
  fs::create_directory(package / "maps");
  write("package/maps/mine.txt", "mine");
  int times = 0;
  // Each round cancels a little later than the one before, until a run gets through. E_ABORT
  // merely lets the loop begin, and the limit ends it if no run succeeds.
  for (HRESULT result = E_ABORT; result != S_OK && times < 200;) {
    result = packTown(package, cancelSoon(++times).get());
    const std::string files = run("cd '" + package.string() + "' && find . -type f");
    // Both directions are checked at once: a run that fails leaves exactly the user's file, and
    // one that succeeds leaves more.
    ASSERT_EQ(files == "./maps/mine.txt\n", result != S_OK) << times << ": " << files;
  }
  // Had the runs stopped at a few points only, the clean-up would hardly have been tried.
  EXPECT_GT(times, 8);
  EXPECT_TRUE(fs::exists(package / "city.gdb"));
  EXPECT_TRUE(fs::exists(package / "plan.pdf.xml"));
}

// Whoever opens what it has left is told. Files of the folder's user lie among it, so nothing is deleted.
TEST_F(FolderPackages, StayAsAKilledRunHasLeftThem) {
  createPoints(L"wells", 4);
  closeWorkspace();
  fs::rename(folder.path() / "city.gdb", town / "city.gdb");
  // Pairs of a file and its metadata, so that a run can also be killed between the two.
  for (const char* const name : {"a.xml", "a", "b.xml", "b"})
    write("town/" + std::string(name), "<metadata/>");
  const auto namesIn = [&](const fs::path& place) {
    return run("cd " + place.string() + " && find . | sort");
  };
  bool wasKilled = true;
  // The run is killed at a later point each time, at 3, 7, 11 and so on, until one ends by itself
  // before its turn comes.
  for (int time = 3; wasKilled; time += 4) {
    SCOPED_TRACE(time);
    write("package/mine.txt", "mine");
    const pid_t packing = fork();
    // The child packs in a process of its own, so the kill does not take the test along. _exit
    // skips the exit handlers and static destructors that the child has from its parent.
    if (packing == 0) _exit(packTown(package, cancelSoon(time, true).get()) == S_OK ? 0 : 1);
    int status = 0;
    waitpid(packing, &status, 0);
    // A child that ends by itself, with either code, was not killed, and this is then the last
    // round.
    wasKilled = WIFSIGNALED(status);
    // The same flag is expected of the package and of the geodatabase within, so after a complete
    // run neither may still count as half.
    EXPECT_EQ(BegunFolder::isHalf(package), wasKilled);
    EXPECT_EQ(BegunFolder::isHalf(package / "city.gdb"), wasKilled);
    EXPECT_FALSE(BegunFolder::isHalf(package / "mine.txt"));
    // This file comes after the kill, as if the user went on working in the folder.
    write("package/late.txt", "late");
    const std::string left = namesIn(package);
    // This fails in both cases: after a kill because the package is half, and after a complete run
    // because its files are in the way.
    EXPECT_TRUE(FAILED(packTown(package)));
    const std::string words = pendingError();
    EXPECT_EQ(words.find("holds half") != std::string::npos, wasKilled);
    // What came after the run began cannot be told from its own files, so it is listed, whereas
    // mine.txt was known beforehand.
    EXPECT_EQ(words.find("'late.txt'") != std::string::npos, wasKilled) << words;
    EXPECT_EQ(words.find("mine.txt"), std::string::npos) << "it was there before";
    // Neither the killed run's files nor the user's are touched by the refused one.
    EXPECT_EQ(namesIn(package), left);
    fs::remove_all(package), fs::create_directory(package);
  }
}

TEST_F(FolderPackages, FailWhenTheyWouldStayMarkedAsBegun) {
  const fs::path mark = package / ".begun";
  for (const bool withParts : {true, false}) {
    // The callback puts a folder that is not empty in place of the mark, and fs::remove cannot
    // delete such a folder. A package that would stay marked counts as failed, even though its
    // content was finished.
    EXPECT_EQ(consolidation::makePackage(packageRun, {package.wstring(), withParts}, {},
                                         [&] { fs::remove(mark), fs::create_directories(mark / "stays"); }),
              E_FAIL);
    EXPECT_NE(pendingError().find(".begun"), std::string::npos);
    // The failure takes the packed data away again.
    EXPECT_FALSE(fs::exists(package / "v105"));
    fs::remove_all(mark);
  }
}

// Who uses single datasets and then all of their geodatabase gets what was missing.
TEST_F(FolderPackages, WholeGeodatabasesCompleteSingleDatasets) {
  createPoints(L"wells", 4), createPoints(L"springs", 2);
  // The first round copies the geodatabase at once and serves as the comparison; the second has
  // one dataset there already.
  for (const bool single : {false, true}) {
    SCOPED_TRACE(single);
    fs::remove_all(package), fs::create_directory(package);
    const auto whole = elementAt(path());
    ASSERT_OK(consolidation::makePackage(packageRun, {package.wstring()}, {}, [&] {
      if (single) consolidation::copyData(packageRun, dataset(path(L"wells")));
      const auto copy = copyWorkspace(packageRun, *whole);
      BString place;
      copy->get_CatalogPath(place.out());
      EXPECT_EQ(place.view(), (package / "v105/city.gdb").wstring());
      // Asking again must neither double the rows nor make another geodatabase, which the checks
      // below would show.
      copyWorkspace(packageRun, *whole);  // the second user gets the same
      const Packed springs = consolidation::copyData(packageRun, dataset(path(L"springs")));
      EXPECT_TRUE(catalogPathOf(springs.dataset.get()).StartsWithNoCase(place.view()));
    }));
    const std::string file = (package / "v105/city.gdb/geodatabase.gpkg").string();
    // The operator || joins texts in SQLite, so 42 stands for 4 wells and 2 springs.
    EXPECT_EQ(askSqlite(file, "SELECT (SELECT count(*) FROM wells) || (SELECT count(*) FROM springs)"), "42");
    // A single entry means that the dataset and the whole geodatabase have gone to the same place.
    EXPECT_EQ(std::distance(fs::directory_iterator(package / "v105"), {}), 1);
  }
}

// Where rows are left out, one dataset comes after the other.
TEST_F(FolderPackages, TellWhichDatasetsOfAGeodatabaseDoNotOpen) {
  createPoints(L"wells", 4), createPoints(L"springs", 2);
  closeWorkspace();
  // SQLite accepts a view of a table that does not exist and fails when it is read. The dataset is
  // therefore still listed but does not open.
  askSqlite(file(), "DROP TABLE springs; CREATE VIEW springs AS SELECT * FROM dried_up");
  Options options;
  options.schemaOnly = true;
  const std::string told = packWorkspaces({path()}, options);
  EXPECT_NE(told.find("'springs'"), std::string::npos) << told;
  // The other dataset arrives in spite of it, as an empty table.
  EXPECT_EQ(askSqlite((package / "v105/city.gdb/geodatabase.gpkg").string(), "SELECT count(*) FROM wells"),
            "0");
}

// What a value names is packed for its tool: a folder whole, and of a geodatabase what the extent wants.
TEST_F(FolderPackages, TellWhatComesInSpiteOfAnExtentAndWhatDoesNot) {
  const std::string tiles = (folder.path() / "tiles.gpkg").string(),
                    place = sampleData("elevation.tif").string();
  // Byte cells give ordinary image tiles under the name relief. The next command adds features to
  // the same file, so it holds both kinds.
  run("gdal_translate -q -of GPKG -ot Byte -co RASTER_TABLE=relief '" + place + "' '" + tiles + "'");
  run("ogr2ogr -update '" + tiles + "' '" + sampleData("africa.gpkg").string() + "' countries");
  Options options;
  options.extent = create<IEnvelope>(CLSID_Envelope);
  ASSERT_OK(options.extent->PutCoords(0, 0, 10, 10));
  // Both places are packed in one run, and the messages about the folder and the geodatabase come
  // back as one text.
  const std::string all = packWorkspaces({town, tiles}, options);
  EXPECT_NE(all.find("all its rows"), std::string::npos) << all;
  EXPECT_NE(all.find("the tiles 'relief'"), std::string::npos) << all;
}

TEST_F(FolderPackages, FilesThatAreTablesTooComeOnce) {
  write("town/wells.csv", "NAME\nfirst\n");
  ASSERT_OK(consolidation::makePackage(packageRun, {package.wstring()}, {}, [&] {
    const Packed table = consolidation::copyData(packageRun, dataset((town / "wells.csv").wstring()));
    BString place;
    // The first call takes the file as a table and this one as a plain file. Both must lead to one
    // copy.
    copyFileData(packageRun, *elementAt(town / "wells.csv"))->get_CatalogPath(place.out());
    EXPECT_EQ(place.view(), catalogPathOf(table.dataset.get()).view());
  }));
}

TEST_F(FolderPackages, FilesOfOneNameStayApart) {
  // Folder and file have the same names as those in town, so both would have the same place in the
  // package.
  fs::create_directories(folder.path() / "other/town");
  write("other/town/readme.txt", "other");
  std::vector<std::string> texts;
  ASSERT_OK(consolidation::makePackage(packageRun, {package.wstring()}, {}, [&] {
    for (const fs::path& file :
         {town / "readme.txt", folder.path() / "other/town/readme.txt", town / "readme.txt"}) {
      BString place;
      copyFileData(packageRun, *elementAt(file))->get_CatalogPath(place.out());
      texts.push_back(narrow(place.view()));
    }
  }));
  EXPECT_EQ(contentOf(texts[0]) + contentOf(texts[1]), "helloother");
  // The repeated file is known by its source and gets its first place again.
  EXPECT_EQ(texts[0], texts[2]);

  // The user's files go along with a folder that has some already.
  ComPtr<IStringArray> files;
  ASSERT_OK(StringArray({folder.file(L"other/town/readme.txt")}).copyTo(files.out()));
  // The packed folder has a userdata of its own with a file of the same name, just where the
  // additional files would go.
  fs::create_directory(town / "userdata"), write("town/userdata/readme.txt", "mine");
  fs::remove_all(package), fs::create_directory(package);
  ASSERT_OK(packTown(package, nullptr, files.get())) << pendingError();
  EXPECT_EQ(contentOf(package / "userdata/readme.txt"), "mine");
  // The additional file moves to a folder with a number, and the one from town stays as it was.
  EXPECT_EQ(contentOf(package / "userdata1/readme.txt"), "other");
}

}  // namespace
}  // namespace qiro::test
