// Data that other programs made, by every road into every kind of place: what a copy has lost, as these
// programs read it, a message has named. tests/data/foreigndata.py makes the data and compares.
#include <fstream>

#include "framework/messages/runningmessages.h"
#include "platform/geodatabase/datasetcopy.h"
#include "platform/os/utf8.h"
#include "qiro/utilities/copydata.h"
#include "tests/copying/copytest.h"

namespace qiro::test {
namespace {

// The roads are the function behind the copy tools, the copying of a table that is already open,
// and the copying of data by names.
enum class Road { copyFeatures, copyTable, copyData };
enum class Target { geodatabase, folder, memory, server };

struct Case {
  Road road;
  Target target;
};

// A dataset to copy. hasShapes decides whether a feature class or a table is asked for, and which
// ending the file gets in a folder.
struct Source {
  const wchar_t* workspace;  // a geodatabase; empty: the folder itself
  const wchar_t* name;
  // The two are joined by a bar, as in the lines that the script reads.
  const char* forGdal;  // the data source and the layer, when they are called otherwise
  bool hasShapes;
};
// Some names have a dot in them, which may be taken for the mark between an owner and a table or
// for the start of a file ending.
constexpr Source kSources[] = {
    {L"rich.gpkg", L"roads.2023", "", true},
    {L"rich.gpkg", L"plain", "", false},
    {L"rich.gpkg", L"few", "", false},
    {L"kinds.gpkg", L"points", "", true},
    {L"kinds.gpkg", L"heights", "", true},
    {L"kinds.gpkg", L"multipoints", "", true},
    {L"kinds.gpkg", L"polygons", "", true},
    {L"kinds.gpkg", L"multipolygons", "", true},
    {L"kinds.gpkg", L"curves", "", true},
    {L"kinds.gpkg", L"circles", "", true},
    {L"kinds.gpkg", L"collections", "", true},
    {L"kinds.gpkg", L"levels", "", true},
    {L"kinds.gpkg", L"mixed", "", true},
    {L"", L"rivers.2023.shp", "rivers.2023.shp|rivers.2023", true},
    {L"", L"towns.csv", "towns.csv|towns", false},
};

// Has the script make the sources in one folder, copies them by the road and into the target of
// the case, and lets the script compare the two sides. Copies into memory also need the
// geodatabase of the test, where GDAL can read them.
class EveryRoad : public Copies, public ::testing::WithParamInterface<Case> {
 protected:
  // Only a server needs the other kind; a folder and memory go with a geodatabase in a file.
  Kind kind() const override { return GetParam().target == Target::server ? Kind::server : Kind::file; }
  // Gives back all that the command prints. The callers send its errors along by 2>&1 and expect
  // no words at all, so a complaint of the script or of the shell fails the test and is shown in
  // it.
  static std::string run(const std::string& command) {
    std::string words;
    std::FILE* const pipe = popen(command.c_str(), "r");
    for (int c; (c = std::fgetc(pipe)) != EOF;) words += static_cast<char>(c);
    pclose(pipe);
    return words;
  }
  std::string script() const {
    return "/usr/bin/python3 '" + (folder.path() / "foreigndata.py").string() + "' ";
  }

  // The sources lie in made and the outputs for a folder in out, so that a copy never meets a
  // source of the same name.
  void SetUp() override {
    Copies::SetUp();
    test::copyData("foreigndata", folder.path());
    std::filesystem::create_directory(folder.path() / "made");
    std::filesystem::create_directory(folder.path() / "out");
    ASSERT_EQ(run(script() + "make '" + (folder.path() / "made").string() + "' 2>&1"), "");
  }

  // A source in a geodatabase becomes made/rich.gpkg/plain, one without a workspace
  // made/towns.csv.
  std::wstring pathOf(const Source& source) const {
    return folder.file(L"made/") + (*source.workspace ? std::wstring(source.workspace) + L"/" : L"") +
           source.name;
  }
  ComPtr<IName> nameAt(const std::wstring& path) {
    ComPtr<IName> name;
    EXPECT_OK(utilities->GetNameForPath(path.c_str(), name.out()));
    return name;
  }
  // A geodatabase and a server are both the workspace of the test itself; only a folder and memory
  // are opened here in its place.
  ComPtr<IWorkspace> openTarget() {
    ComPtr<IWorkspace> target = workspace;
    const auto open = [&](const CLSID& kind, const std::wstring& place) {
      EXPECT_OK(create<IWorkspaceFactory>(kind)->OpenFromFile(place.c_str(), 0, target.out()));
    };
    if (GetParam().target == Target::folder) open(CLSID_ShapefileWorkspaceFactory, folder.file(L"out"));
    if (GetParam().target == Target::memory) open(CLSID_InMemoryWorkspaceFactory, L"in_memory");
    return target;
  }
  // Only the first road takes the messages as an argument. What the other two have to tell is
  // gathered by the RunningMessages that a test holds around this call, so it must be alive until
  // the call is over.
  HRESULT copyBy(Road road, const Source& source, const std::wstring& name, IWorkspace& target) {
    ComPtr<IUnknown> opened;
    BString place;
    // Within a folder the file ending decides the format, and a table without shapes becomes a
    // DBF; elsewhere a dataset has a name only.
    const std::wstring ending = GetParam().target != Target::folder ? L""
                                : source.hasShapes                  ? L".shp"
                                                                    : L".dbf";
    target.get_PathName(place.out());
    const std::wstring output = std::wstring(place.view()) + L"/" + name + ending;
    if (road == Road::copyFeatures)
      return GPCopyDeleteFeatures(utilities.get(), pathValue(pathOf(source)).get(), pathValue(output).get(),
                                  false, false, source.hasShapes ? qiroCopyToFeatureClass : qiroCopyToTable,
                                  L"", -1, -1, -1, messages.get(), environments.get(), cancel.get());
    const auto from = nameAt(pathOf(source));
    if (!from) return E_FAIL;
    if (road == Road::copyData) {
      // This road wants the name object of the target workspace besides the path of the output.
      ComPtr<IName> to;
      query<IDataset>(&target)->get_FullName(to.out());
      return GeoprocessingUtil::CopyData(from.get(), pathOf(source).c_str(), nullptr, output.c_str(),
                                         to.get(), nullptr, L"", nullptr, false, true, nullptr, nullptr,
                                         nullptr, false, nullptr, nullptr, nullptr, nullptr);
    }
    RETURN_IF_FAILED(from->Open(opened.out()));
    // Brings the outcome of copyTable into an HRESULT, so that all three roads end alike for the
    // tests.
    return answer([&] { copyTable(*query<ITable>(opened), name, target); });
  }
  std::string told() const {
    std::string all;
    std::int32_t count = 0;
    messages->get_Count(&count);
    for (std::int32_t i = 0; i < count; ++i) {
      BString text;
      ComPtr<IGPMessage> message;
      messages->get_Message(i, message.out());
      message->get_Description(text.out());
      all += toUtf8(text.view()) + "\n";
    }
    return all;
  }
  // Names a copy the way the script looks for it, as data source and layer: copy1 in a folder is
  // out/copy1.shp|copy1. Memory shares the case of a geodatabase, because its copies are moved on
  // into the file before they are compared.
  std::string copyForGdal(const std::wstring& name, bool hasShapes) const {
    const std::string own = toUtf8(name);
    switch (GetParam().target) {
      case Target::folder:
        return (folder.path() / "out" / own).string() + (hasShapes ? ".shp|" : ".dbf|") + own;
      case Target::server:
        return onServer->forGdal() + "|" + own;
      default:
        return file() + "|" + own;
    }
  }
};

TEST_P(EveryRoad, BringsEverythingOrTellsWhatIsMissing) {
  int number = 0;
  std::string pairs;
  for (const Source& source : kSources) {
    SCOPED_TRACE(narrow(source.name));
    // What is told has to belong to this source alone, since it goes into the pair with it and
    // excuses what is missing there.
    messages->Clear();
    // Numbered names are plain for every target, so no source name with a dot or an ending has to
    // be altered for them.
    const std::wstring name = L"copy" + std::to_wstring(++number);
    {
      const RunningMessages running(messages.get());
      const auto target = openTarget();
      const HRESULT copied = copyBy(GetParam().road, source, name, *target);
      if (FAILED(copied)) {
        // A failure that says why is no silent loss: one shapefile holds one kind of shapes.
        EXPECT_NE(pendingError() + told(), "");
        EXPECT_EQ(GetParam().target, Target::folder) << told();
        continue;
      }
      if (std::wstring_view(source.name) == L"roads.2023") {
        // GDAL finds no documents of servers, nor those beside shapefiles.
        BString document;
        ComPtr<ITable> table;
        const std::wstring ending = GetParam().target == Target::folder ? L".shp" : L"";
        ASSERT_OK(query<IFeatureWorkspace>(target)->OpenTable((name + ending).c_str(), table.out()));
        EXPECT_OK(query<IMetadataAccess>(table)->get_Metadata(document.out()));
        EXPECT_NE(narrow(document.view()).find("<title>Roads</title>"), std::string::npos) << told();
      }
      // Other programs cannot look into the memory of this process, so the copy is copied once
      // more, into the geodatabase in the file. This happens while the messages are still
      // gathered, so losses on this second way are named too. The copy in memory is then deleted,
      // for the tests share that workspace.
      if (GetParam().target == Target::memory) {
        ComPtr<ITable> table;
        ASSERT_OK(query<IFeatureWorkspace>(target)->OpenTable(name.c_str(), table.out()));
        copyTable(*table, name, *workspace);
        query<IDataset>(table)->Delete();
      }
    }
    // Told or not, rows or values that the server refuses are no loss to be accepted here.
    if (GetParam().target == Target::server) {
      EXPECT_EQ(told().find("were refused"), std::string::npos) << told();
    }
    const std::string made = (folder.path() / "made").string() + "/";
    const std::string original =
        *source.forGdal ? made + source.forGdal : made + narrow(source.workspace) + "|" + narrow(source.name);
    // Each entry is the original, the copy, the messages, and a line with a dot alone that ends
    // it.
    pairs += original + "\n" + copyForGdal(name, source.hasShapes) + "\n" + told() + "\n.\n";
  }
  // Lets go of the file before another process reads it.
  closeWorkspace();
  std::ofstream(folder.path() / "pairs") << pairs;
  EXPECT_EQ(run(script() + "compare < '" + (folder.path() / "pairs").string() + "' 2>&1"), "");
}

// Positions and dates of a text table stay texts, though they look like numbers.
TEST_P(EveryRoad, TellsOnceWhichColumnsStayTexts) {
  // As numbers 1.1 and 1.10 would be the same, so positions have to stay texts. Preis has decimal
  // commas and is a number, so no message may name it.
  std::ofstream(folder.path() / "made" / "works.csv")
      << "Pos;Preis;Tag\n1.1;3,50;17.01.2026\n1.10;980,00;18.01.2026\n";
  messages->Clear();
  const RunningMessages running(messages.get());
  const auto target = openTarget();
  ASSERT_OK(copyBy(GetParam().road, {L"", L"works.csv", "", false}, L"works", *target)) << told();
  std::string texts;
  std::istringstream lines(told());
  // Keeps only the messages about texts, cut before the reason, so that a column told twice would
  // give its line twice.
  for (std::string line; std::getline(lines, line);)
    if (line.find("is text") != std::string::npos) texts += line.substr(0, line.find(", as")) + "\n";
  EXPECT_EQ(texts, "works.csv: 'Pos' is text\nworks.csv: 'Tag' is text\n") << told();
  ComPtr<ITable> copy;
  ASSERT_OK(query<IFeatureWorkspace>(target)->OpenTable(
      GetParam().target == Target::folder ? L"works.dbf" : L"works", copy.out()));
  // As texts, both days begin with 1 and sort before '2026-01-15', so no row is found; as dates,
  // both would be later and the count would be 2.
  EXPECT_EQ(count(copy.get(), where(L"Tag > '2026-01-15'").get()), 0) << "a copy compares letters";
  if (GetParam().target == Target::memory) query<IDataset>(copy)->Delete();  // which others share
}

// A geodatabase becomes one of another kind, and a folder its datasets.
class WholeWorkspaces : public EveryRoad {};
INSTANTIATE_TEST_SUITE_P(Roads, WholeWorkspaces,
                         ::testing::Values(Case{Road::copyData, Target::geodatabase},
                                           Case{Road::copyData, Target::folder}),
                         [](const auto& test) {
                           return test.param.target == Target::folder ? "IntoAFolder" : "IntoAGeodatabase";
                         });

TEST_P(WholeWorkspaces, ArriveOrTellWhatIsMissing) {
  const bool toFolder = GetParam().target == Target::folder;
  std::string pairs;
  // Copies a whole workspace with one call and adds a pair for each dataset named in copies. All
  // of these pairs carry the same messages, since they are told for the call and not for a
  // dataset.
  const auto copyAll = [&](const std::wstring& source,
                           const std::vector<std::pair<const char*, const char*>>& copies) {
    messages->Clear();
    {
      const RunningMessages running(messages.get());
      ComPtr<IName> to;
      const auto target = openTarget();
      query<IDataset>(target)->get_FullName(to.out());
      // The output is the workspace itself here, where copyBy names a dataset in it.
      const std::wstring output = toFolder ? folder.file(L"out") : path();
      ASSERT_OK(GeoprocessingUtil::CopyData(nameAt(source).get(), source.c_str(), nullptr, output.c_str(),
                                            to.get(), nullptr, L"", nullptr, false, true, nullptr, nullptr,
                                            nullptr, false, nullptr, nullptr, nullptr, nullptr))
          << told();
    }
    // The first letter of a copy tells whether it has shapes: roads_2023, rivers_2023 and mixed
    // do; plain, few and towns do not.
    for (const auto& [original, copy] : copies)
      pairs += (folder.path() / "made" / original).string() + "\n" +
               copyForGdal(fromUtf8(copy), *copy == 'r' || *copy == 'm') + "\n" + told() + "\n.\n";
  };
  copyAll(folder.file(L"made/rich.gpkg"),
          {{"rich.gpkg|roads.2023", "roads_2023"}, {"rich.gpkg|plain", "plain"}, {"rich.gpkg|few", "few"}});
  // A dot does not stay in the name of a copy, and the new name has to be told, for otherwise
  // nobody would find the dataset.
  EXPECT_NE(told().find("'roads.2023' is 'roads_2023'"), std::string::npos) << told();
  // None of these goes along into either target, so each must be named by what it belonged to.
  for (const char* const lost : {"the trigger 'noted'", "the domain 'codes' of the field 'code'",
                                 "the relationship of 'roads.2023' and 'plain'"})
    EXPECT_NE(told().find(lost), std::string::npos) << lost << told();
  copyAll(folder.file(L"made/kinds.gpkg"), {{"kinds.gpkg|mixed", "mixed"}});
  // A shapefile holds one kind of shapes, so a row of another kind loses its shape in a folder,
  // while a geodatabase keeps it. The message must be there in the one case and absent in the
  // other.
  EXPECT_EQ(told().find("mixed: 1 row was copied without a shape") != std::string::npos, toFolder) << told();
  // This shape is lost in both targets.
  EXPECT_NE(told().find("damaged: 1 row was copied without a shape"), std::string::npos) << told();
  copyAll(folder.file(L"made"),
          {{"rivers.2023.shp|rivers.2023", "rivers_2023"}, {"towns.csv|towns", "towns"}});
  // When a folder is copied, the geodatabases in it stay behind, and the message lists them.
  EXPECT_NE(told().find("the copy does not have 'kinds.gpkg', 'rich.gpkg'"), std::string::npos) << told();
  closeWorkspace();
  std::ofstream(folder.path() / "pairs") << pairs;
  EXPECT_EQ(run(script() + "compare < '" + (folder.path() / "pairs").string() + "' 2>&1"), "");
}

// All pairs of a road and a target but one: copyData into memory has no case.
constexpr Case kCases[] = {{Road::copyFeatures, Target::geodatabase}, {Road::copyFeatures, Target::folder},
                           {Road::copyTable, Target::geodatabase},    {Road::copyTable, Target::folder},
                           {Road::copyData, Target::geodatabase},     {Road::copyData, Target::folder},
                           {Road::copyFeatures, Target::memory},      {Road::copyTable, Target::memory},
                           {Road::copyFeatures, Target::server},      {Road::copyTable, Target::server},
                           {Road::copyData, Target::server}};
// The lists follow the order of Road and Target, whose values are the indexes; a new value there
// needs its word at the same place here. copyTable with folder gives CopyTableIntoAFolder.
std::string nameOfCase(const ::testing::TestParamInfo<Case>& info) {
  constexpr const char* roads[] = {"CopyFeatures", "CopyTable", "CopyData"};
  constexpr const char* targets[] = {"IntoAGeodatabase", "IntoAFolder", "IntoMemory", "OnServer"};
  return std::string(roads[static_cast<int>(info.param.road)]) + targets[static_cast<int>(info.param.target)];
}
INSTANTIATE_TEST_SUITE_P(Roads, EveryRoad, ::testing::ValuesIn(kCases), nameOfCase);

}  // namespace
}  // namespace qiro::test
