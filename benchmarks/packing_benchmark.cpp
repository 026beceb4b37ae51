// What packages of toolboxes cost: 200 scripts without data, and 200 that share a geodatabase of a gigabyte.
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <string>

#include "benchmarks/measure.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/workspace.h"
#include "platform/gp/tooledit.h"
#include "qiro/consolidation/consolidateprojectclass.h"

using namespace qiro;

namespace {

namespace fs = std::filesystem;

// Fills a temporary folder with a toolbox of script tools, packs it with ConsolidateToolboxes and
// prints the time against a goal. makeToolbox prepares the tools, and pack times one package and
// removes it again. The two races differ in the line that they give to the scripts: one needs no
// data, the other names the same geodatabase in each script. The first is measured against a fixed
// time, the second against cp. Both work in the same folder, so their toolboxes and packages need
// different names.
const int kTools = sized(200, 5);

// Each tool gets a script of its own beside the toolbox: tool Plain7 runs Plain7.py, which sets
// number to 7. The number makes the scripts differ, so that no two files to be packed are alike.
ComPtr<IGPToolbox> makeToolbox(const fs::path& folder, const wchar_t* name, const std::string& script) {
  ComPtr<IWorkspace> toolboxes;
  ComPtr<IGPToolbox> toolbox;
  need(create<IWorkspaceFactory>(CLSID_ToolboxWorkspaceFactory)
           ->OpenFromFile(folder.wstring().c_str(), 0, toolboxes.out()),
       "folder");
  need(query<IToolboxWorkspace>(toolboxes)->CreateToolbox(name, name, toolbox.out()), "toolbox");
  for (int i = 0; i < kTools; ++i) {
    const std::wstring tool = name + std::to_wstring(i);
    const fs::path file = folder / (tool + L".py");
    ComPtr<IGPTool> made;
    // The stream is a temporary and closes at the end of this statement, so the script is complete
    // before a tool points to it.
    std::ofstream(file) << "import tovask\nnumber = " << i << "\n" << script;
    need(toolbox->CreateTool(qiroGPToolKindScript, tool.c_str(), L"", L"", L"", nullptr, made.out()), "tool");
    need(query<IGPScriptTool>(made)->put_FileName(file.wstring().c_str()), "script");
    // Comes after put_FileName, so that the path of the script is part of what is stored.
    need(made->Store(), "store");
  }
  return toolbox;
}

// Only the packaging and the sync are timed. As the package is removed afterwards, the same name
// can serve again, which raceSharedData does three times.
double pack(const fs::path& folder, const char* name, const ComPtr<IGPToolbox>& toolbox) {
  const fs::path package = folder / name;
  const auto toolboxes = create<ISet>(CLSID_Set);
  fs::create_directory(package);
  need(toolboxes->Add(toolbox.get()), "set");
  const double time = seconds([&] {
    need(ConsolidateProjectClass().ConsolidateToolboxes(toolboxes.get(), true, true, package.wstring(),
                                                        nullptr, false, L"", nullptr, nullptr, nullptr),
         "package");
    // With -f the whole file system that holds the package is written out, as it is on the side of
    // cp, so both bear the same burden from other programs.
    need(std::system(("sync -f '" + package.string() + "'").c_str()), "sync");
  });
  fs::remove_all(package);
  return time;
}

void raceScripts(const fs::path& folder) {
  const auto toolbox = makeToolbox(folder, L"Plain", "tovask.AddMessage('number %d' % number)\n");
  const double time = pack(folder, "plain", toolbox);
  std::printf("%d scripts without data: %.2f s\n", kTools, time);
  // The yardstick is 5 s whatever kTools is: a package in 4 s gives 0.80.
  std::printf("race packing_scripts ratio %.2f goal 1.00\n", time / 5);
}

// Both until the copy is on the disk: the best of three runs each, in turn.
void raceSharedData(const fs::path& folder, int megabytes) {
  need(create<IWorkspaceFactory>(CLSID_FileGeodatabaseWorkspaceFactory)
           ->Create(folder.wstring().c_str(), L"large", nullptr, 0, nullptr),
       "geodatabase");
  const std::string data = (folder / "large.gdb").string(), copy = (folder / "copy").string();
  // Makes one row of 1,000,000 random bytes for each megabyte, as i counts from 1 up to the
  // number: 1000 gives a gigabyte. The first SELECT has no condition, so even 0 leaves one row.
  const std::string fill = "sqlite3 '" + data +
                           "/geodatabase.gpkg' \"CREATE TABLE cells AS WITH RECURSIVE n(i) AS " +
                           "(SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < " + std::to_string(megabytes) +
                           ") SELECT i, randomblob(1000000) AS cells FROM n\"";
  need(std::system(fill.c_str()), "fill");
  // All the scripts name one path. The goal of 1.20 leaves no room for copying that geodatabase a
  // second time.
  const auto toolbox = makeToolbox(folder, L"Shared", "tovask.ListWorkspaces('" + data + "')\n");
  double plain = 1e9, ours = 1e9;
  for (int i = 0; i < 3; ++i) {
    plain = std::min(
        plain, seconds([&] {
          need(std::system(("cp -r '" + data + "' '" + copy + "' && sync -f '" + copy + "'").c_str()), "cp");
        }));
    // If the copy stayed, the next cp -r would put the data beneath it instead of in its place.
    fs::remove_all(copy);
    ours = std::min(ours, pack(folder, "shared", toolbox));
  }
  std::printf("%d scripts that share %d MB: cp %.2f s, packaged %.2f s\n", kTools, megabytes, plain, ours);
  std::printf("race packing_shared ratio %.2f goal 1.20\n", ours / plain);
}

}  // namespace

// packing_benchmark [MEGABYTES]
int main(int count, char** arguments) {
  const auto folder = fs::temp_directory_path() / ("packing" + std::to_string(getpid()));
  fs::create_directory(folder);
  raceScripts(folder);
  raceSharedData(folder, count > 1 ? std::atoi(arguments[1]) : sized(1000, 1));
  fs::remove_all(folder);
}
