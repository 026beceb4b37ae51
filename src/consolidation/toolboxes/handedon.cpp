/*
 * Sees to it that data which one tool writes and another reads has a single place in the package.
 * Makers first walks the tools of a toolbox and those that they run, and notes their outputs: what
 * stays outside in run.tools.outputs, other full paths in run.tools.made. While data is packed,
 * placeToBeMade gives a place to what is noted as made but not there yet. When the tools are
 * packed, joinPlaces looks for each output among the data asked for and writes the common place
 * into the packed tools. All of this hangs on the shared run and has to come in that order.
 */
#include "src/consolidation/toolboxes/handedon.h"

#include <algorithm>

#include "platform/carto/repointing.h"
#include "platform/com/answer.h"
#include "platform/com/elements.h"
#include "platform/com/runningtracker.h"
#include "platform/datafiles/catalogpath.h"
#include "platform/gp/layervalues.h"
#include "platform/gp/tooledit.h"
#include "platform/gp/valuetext.h"
#include "platform/os/canonicalpath.h"
#include "platform/os/files.h"
#include "platform/text/documentplace.h"
#include "platform/text/told.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "src/consolidation/datadecisions.h"
#include "src/consolidation/packagetokens.h"
#include "src/consolidation/scripts/programparts.h"
#include "src/consolidation/source.h"
#include "src/consolidation/toolboxes/fieldtexts.h"
#include "src/consolidation/toolboxes/models.h"
#include "src/consolidation/toolboxes/packdata.h"
#include "src/consolidation/toolboxes/toolsettings.h"
#include "src/consolidation/toolboxes/toolwalk.h"
#include "src/consolidation/warnings.h"
#include "src/utilities/folderworkspaces.h"
#include "src/utilities/valuepaths.h"

namespace qiro::consolidation {
namespace {

// --- Who makes what ----------------------------------------------------------------------------------------

class Makers {
 public:
  explicit Makers(PackageRun& run) : run_(run) {}

  void goThrough(IGPToolbox& toolbox) {
    ComPtr<IEnumGPTool> tools;
    if (query<IScriptFileToolbox>(&toolbox)) return;  // its script says where
    check(toolbox.get_Tools(tools.out()));
    for (const ComPtr<IGPTool>& tool : elementsOf(tools)) goThrough(tool);
  }

 private:
  // A tool whose toolbox has no path, or is a script, is passed over. Each other tool is put into
  // seen_ before its steps are entered, so models that run each other come to an end.
  void goThrough(const ComPtr<IGPTool>& tool) {
    const auto toolbox = told(tool, &IGPTool::get_Toolbox);
    const auto isTool = [&](const auto& known) { return isSameObject(known, tool); };
    if (told(toolbox, &IGPToolbox::get_PathName).IsEmpty() || query<IScriptFileToolbox>(toolbox)) return;
    if (std::ranges::any_of(seen_, isTool)) return;
    seen_.push_back(tool);
    RunningTracker::goOn();
    // A process can run a tool of another toolbox than the walk began with, so the toolbox is set
    // anew for each tool and for what it runs.
    const WithinToolbox here(run_, told(toolbox, &IGPToolbox::get_PathName));
    if (const auto own = query<IGPToolParameters>(tool)) {
      ComPtr<IArray> parameters;
      check(tool->get_ParameterInfo(parameters.out()));
      noteValues(parameters.get());
    }
    if (const auto task = query<IGPTask>(tool)) goThrough(told(task, &IGPTask::get_Process).get());
    if (const auto own = query<IGPModelTool>(tool)) {
      ComPtr<IEnumMdProcess> processes;
      const auto model = told(own, &IGPModelTool::get_Model);
      const WithSettings its(
          run_, query<IGPEnvironmentManager>(told(model, &IToolModel::get_VariableManager)).get());
      check(model->get_Processes(processes.out()));
      for (const ComPtr<IMdProcess>& process : elementsOf(processes)) goThrough(process.get());
    }
  }
  void goThrough(IMdProcess* process) {
    ComPtr<IArray> parameters;
    if (!process) return;
    check(process->get_Parameters(parameters.out()));
    {
      // The scope ends before the tool of the process is entered: these settings count for the
      // values of the process alone.
      const WithSettings its(run_, told(process, &IMdProcess::get_EnvironmentManager).get());
      noteValues(parameters.get());
    }
    if (const auto tool = told(process, &IMdProcess::get_Tool)) goThrough(tool);
  }
  void noteValues(IArray* parameters) {
    if (run_.options.extent) recordNeedsOf(run_, *parameters);  // an earlier tool may do with less
    for (const auto& parameter : elementsOf<IGPParameter>(parameters)) {
      ComPtr<IGPValue> value;
      if (!isOutput(parameter.get())) continue;
      check(GPFunctionBase::UnpackGPValue(parameter.get(), value.out()));
      const String path = value ? pathMeant(run_, textOf(value.get())) : String();
      // Of paths that do not stay outside, empty and relative ones are left out, since nobody
      // could find them by where they lie. The path is its own answer here, so that placeToBeMade
      // learns how the maker spells it.
      if (staysOutside(path))
        run_.tools.outputs.keep(path);
      else if (!path.IsEmpty() && !GPCatalogPath(path).IsRelative())
        run_.tools.made.add(path, path);
    }
  }

  PackageRun& run_;
  std::vector<ComPtr<IGPTool>> seen_;
};

// The geodatabase that data lies in, or its folder.
String holderOf(const String& path) {
  // A path that is a geodatabase itself is held by its folder: "/town/city.gdb/mid" gives
  // "/town/city.gdb", but "/town/city.gdb" gives "/town", as "/town/mid.shp" does.
  const String database = GPCatalogPath(path).GetDatabase();
  return database.IsEmpty() || database == path ? FileSystemPath(path).GetPath() : database;
}

// --- One place for both --------------------------------------------------------------------------------------

// Tools name their outputs in many ways: in models, tasks and defaults.
class NewPlaces : public ToolWalk {
 public:
  using Places = std::map<String, String, LessNoCase>;  // in the package: new ones by old ones
  explicit NewPlaces(const Places& places) : places_(places) {}

 private:
  void changeValue(IGPValue* value) override {
    changePaths(value, [&](const String& path) {
      // Whole paths are compared, in any case of letters. The answer is an empty path for what has
      // no new place.
      const auto now = places_.find(path);
      return NewPath{now == places_.end() ? String() : now->second};
    });
  }

  const Places& places_;
};

// Who asks for the table of a shapefile, or lists the files of its folder, means the shapefile that is made.
String withOwnEnding(const String& copy, const String& path) {
  // With the copy "/package/v105/mid.dbf" and the path "/town/mid.shp" the answer is
  // "/package/v105/mid.shp": the 4 letters of ".dbf" go, and the other ending takes their place.
  constexpr wchar_t kTable[] = L".dbf", kShapes[] = L".shp";
  const bool isTable = copy.EndsWithNoCase(kTable) && path.EndsWithNoCase(kShapes);
  return isTable ? copy.Left(copy.GetLength() - 4) + kShapes : copy;
}

// Where tools look for data that another one makes; empty where none does. They may ask for all that a workspace has.
String placeAsked(PackageRun& run, const KnownData& asked, const String& path) {
  // The data itself comes first, then what holds it, from the nearest outwards. If
  // "/town/city.gdb" was copied to "/package/v105/city.gdb", the path "/town/city.gdb/mid" leaves
  // "/mid" and gives "/package/v105/city.gdb/mid". Data that exists already is packed instead, and
  // the answer is where that went.
  if (const String* const copy = asked.find(path)) return withOwnEnding(*copy, path);
  for (String holder = FileSystemPath(path).GetPath(); holder.GetLength() > 1;
       holder = FileSystemPath(holder).GetPath())
    if (const String* const copy = asked.find(holder))
      return GPCatalogPath(path).Exists() ? packData(run, path) : *copy + path.Mid(holder.GetLength());
  return {};
}

// Who reads by a layer file asks for what that shows, and for what is joined there.
void addShownIn(const PackageRun& run, const String& file, KnownData& asked) {
  const KeptError quiet;
  ComPtr<ILayer> layer;
  if (!file.EndsWithNoCase(L".lyr") || FAILED(openLayerFile(file, layer.out()))) return;
  // The names are only looked at: the callback sets no other and answers S_FALSE. Data that has no
  // copy in the run is not added.
  check(repointNames(layer.get(), [&](IName* name, qiroDataLink) {
    if (const auto copy = run.copies.copyOf(name)) asked.add(catalogPathOf(name), catalogPathOf(copy.get()));
    return S_FALSE;
  }));
}

}  // namespace

void noteWhatToolsMake(PackageRun& run, IGPToolbox& toolbox) { Makers(run).goThrough(toolbox); }

bool isMadeByTools(const PackageRun& run, const String& path) {
  return run.tools.made.find(path) && FileExists(holderOf(path).view());
}

// Only for a path that isMadeByTools has confirmed: what find answers is used without a test for
// null.
String placeToBeMade(PackageRun& run, const String& path) {
  // Tools may say one file in different letters, and a server's table with its owner or without.
  const String& made = *run.tools.made.find(path);
  const bool isOne = hasConnectionFile(path) || made.CompareNoCase(path) == 0;
  // The maker's spelling decides. Whoever spells the same data otherwise gets the place of the
  // maker's path, so both end at one.
  if (isOne && made != path) return packData(run, made);
  const String holder = holderOf(path);
  const bool isFolder = GPCatalogPath(holder).GetDatabase().IsEmpty();
  const auto workspace = isFolder ? folderWorkspace(holder) : workspaceAt(run, holder);
  Target& target = run.targetOf(workspace);
  if (isFolder) {
    // Its maker may say "mid", and others "Mid.shp": it has one name here, too.
    const String name = FileSystemPath(made).GetBaseName(), said = FileSystemPath(path).GetFile();
    // With "/town/mid" made and "/town/Mid.shp" asked for, "mid" and what follows the first three
    // letters of "Mid.shp" give "mid.shp".
    run.tools.scriptFolders.insert(target.folder().str());
    return target.folderPath() + L"/" + target.fileName(name + said.Mid(name.GetLength()));
  }
  // The geodatabase has to go along even when nothing is copied into it, because a tool will write
  // there.
  target.isNeeded = true;
  target.workspace();
  if (hasConnectionFile(path))  // the tables of several owners lie there
    return target.workspacePath() + L"/" +
           target.freeName(ownName(*workspace, GPCatalogPath(path).GetFile()));
  // All that follows the geodatabase is kept, a dataset in between too:
  // "/town/city.gdb/transport/mid" keeps "/transport/mid".
  return target.workspacePath() + path.Mid(holder.GetLength());
}

const String& folderForFile(const PackageRun& run, Target& target, const String& file) {
  return isMadeByTools(run, file) ? target.folder() : target.commonFolder();
}

void joinPlaces(PackageRun& run, IMdProcess* process) {
  KnownData asked;
  NewPlaces::Places places;
  const String& release = run.folders.release();
  for (const auto& [path, copy] : run.tools.data)
    if (!run.tools.shown.contains(path)) asked.add(path, copy), addShownIn(run, path, asked);
  // Kept data answers with its own path. Unless that lies in the release folder, a tool that makes
  // such data gets the warning below.
  for (const std::wstring& path : run.tools.kept) asked.add(path, path);
  const auto made = run.tools.outputs.all();
  for (const auto& [path, scratch] : made) {
    const String place = placeAsked(run, asked, path);
    if (place.IsEmpty()) continue;
    // Tools can meet only within the release folder, and not behind a connection file. Otherwise
    // the writer keeps its scratch place.
    if (!isWrittenIn(place.view(), release.view()) || hasConnectionFile(place)) {
      warn(L"One tool makes '" + String(path) +
           L"', and another reads it. At the server the first writes to its scratch "
           L"place, and the other reads what the server has there.");
      continue;
    }
    // The packed tools name the scratch place by now, so this is what gets replaced, not the old
    // path. The writers are noted relative to the release folder: "/package/v105/city.gdb/mid"
    // becomes "city.gdb/mid", and the 1 skips the slash.
    places[scratch] = place;
    run.tools.writers.insert(place.Mid(release.GetLength() + 1).str());
  }
  if (places.empty()) return;
  // All places are gathered before the first tool is changed, so one walk through a tool does for
  // all of them.
  NewPlaces all(places);
  for (const auto& known : run.tools.packedTools) {
    RunningTracker::goOn();
    all.changeTool(*known.copy);
    const TravellingFolder package(run.folders.package());
    check(known.copy->Store());
  }
  if (process) all.changeProcess(*process);
}

}  // namespace qiro::consolidation
