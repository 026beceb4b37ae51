// Packs what a folder, a dataset, a map, a toolbox, a result or a task uses into a folder that works on
// another machine, or stages it for a service.
//
//   ConsolidateProjectClass package;
//   RETURN_IF_FAILED(package.ConsolidateFolder(L"/data/town", false, L"/packages/town", nullptr, false, false, L"",
//                                              nullptr, cancel));
//
// An object is for one package. The sources are only read. A call that fails leaves the package folder as it
// was. Texts may be null, and so may extents, lists of files and trackers.
//
// Warnings name what does not come along, and what will not work elsewhere. They are messages of the tool
// that runs: package from the Execute of one, and its user reads them.
//
// What the drivers have in common:
// - `packageFolder` exists and lies in no geodatabase.
// - `copyDataA` copies data of folders and local geodatabases into geodatabases of the package, `copyDataB` that of
//   databases on servers. What they leave out stays where it is, or goes along as files; points of a server's table that
//   is joined to a file come with the rows of both.
// - `extent` cuts data down to the features that meet it; with `extentForDatabasesOnly` only that from servers.
// - `schemaOnly` takes tables without their rows.
// - A packed folder keeps all its rows: extent and `schemaOnly` count for what its documents take from elsewhere.
// - `configKeyword` is for the geodatabases that are written; `extraFiles` go along as they are.
#pragma once

#include <memory>

#include "platform/com/array.h"
#include "platform/com/trackcancel.h"
#include "platform/geodatabase/transfer.h"
#include "platform/geometry/geometry.h"
#include "platform/geometry/spatialreference.h"
#include "platform/gp/result.h"
#include "platform/gp/toolbox.h"
#include "platform/text/bitset.h"
#include "platform/text/filesystempath.h"
#include "platform/text/objectstream.h"
#include "qiro/server/swizzlehelper.h"

namespace qiro {

struct IFeatureRenderer;
namespace consolidation {
struct PackageRun;
}

class ConsolidateProjectClass {
 public:
  ConsolidateProjectClass();
  ~ConsolidateProjectClass();
  ConsolidateProjectClass(const ConsolidateProjectClass& other);
  ConsolidateProjectClass& operator=(const ConsolidateProjectClass& other);

  HRESULT ConsolidateFolder(const wchar_t* folderPath, bool ignoredFlag, FileSystemPath packageFolder,
                            IEnvelope* extent, bool extentForDatabasesOnly, bool schemaOnly,
                            const wchar_t* configKeyword, IStringArray* extraFiles,
                            ITrackCancel* trackCancel);
  HRESULT ConsolidateLocator(ILocatorName* locator, bool locatorFlag, FileSystemPath packageFolder,
                             IStringArray* extraFiles, ITrackCancel* trackCancel, IEnvelope* extent);
  // `keywordOrOptions`: the keyword, or "olm" and other options between colons for a package that works
  // offline.
  HRESULT ConsolidateMap(const wchar_t* mapDocument, bool copyDataA, bool copyDataB,
                         FileSystemPath packageFolder, IEnvelope* extent, bool extentForDatabasesOnly,
                         bool schemaOnly, bool withToolboxes, bool withTools, bool convertAllData,
                         bool skipServerSupportTests, bool copySqliteSources, const wchar_t* keywordOrOptions,
                         IStringArray* extraFiles, ITrackCancel* trackCancel,
                         ISpatialReference* spatialReference);
  HRESULT ConsolidateLayers(IArray* layers, bool copyDataA, bool copyDataB, FileSystemPath packageFolder,
                            IEnvelope* extent, bool extentForDatabasesOnly, bool schemaOnly, bool ignoredFlag,
                            bool skipServerSupportTests, const wchar_t* configKeyword,
                            bool convertComplexLayers, IStringArray* extraFiles, ITrackCancel* trackCancel);
  // Packs the first toolbox of the set.
  HRESULT ConsolidateToolboxes(ISet* toolboxes, bool copyDataA, bool copyDataB, FileSystemPath packageFolder,
                               IEnvelope* extent, bool extentForDatabasesOnly, const wchar_t* configKeyword,
                               IStringArray* ignoredList, IStringArray* extraFiles,
                               ITrackCancel* trackCancel);
  HRESULT ConsolidateResult(IGeoProcessorResult* result, bool copyDataA, bool copyDataB,
                            FileSystemPath packageFolder, IEnvelope* extent, bool extentForDatabasesOnly,
                            bool convertAllData, bool skipServerSupportTests, const wchar_t* configKeyword,
                            IStringArray* ignoredList, IStringArray* extraFiles, ITrackCancel* trackCancel);
  HRESULT ConsolidateTask(IGPToolbox* toolbox, bool copyDataA, bool copyDataB, FileSystemPath packageFolder,
                          IEnvelope* extent, bool extentForDatabasesOnly, bool schemaOnly,
                          bool stageForService, bool rebuildServiceToolbox, const wchar_t* name,
                          IStringArray* otherFiles, IStringArray* extraFiles, ITrackCancel* trackCancel);

  // The next three bring more into the package that this object has made, with the same options. E_FAIL when
  // there is none. After SwizzleToolbox the last two name the server's data, and copy none.

  // The data that a task presets, and that its user may choose. S_FALSE for other tools.
  HRESULT ProcessTask(IGPTool* tool);
  // A module that scripts of the package import, with what it uses itself. Nothing may lie at `newPath` yet.
  // `toolbox` is the one whose scripts import it, or null; `folder` changes nothing, since scripts name data
  // as seen from their toolbox.
  HRESULT SwizzleImportScript(const wchar_t* path, const wchar_t* newPath, const wchar_t* folder,
                              IGPToolbox* toolbox);
  // What a script's parser has found (IGPScriptTool::ParseScript) gets its new values, for who writes the
  // script himself (IScriptParser::RebuildText). `importedScripts`, which may be null, are left alone, and
  // grow by those that the findings import.
  HRESULT UpdatePythonScriptStrings(IArray* findings, const wchar_t* folder, IGPToolbox* toolbox,
                                    IStringArray* importedScripts);

  // Writes one result to a file; its data stays where it lies.
  HRESULT SaveResult(IGeoProcessorResult* result, String resultPath);
  // Points a toolbox and the stored result beside it at the data that a server has registered.
  HRESULT SwizzleToolbox(SwizzleHelper* swizzleHelper, const wchar_t* toolboxPath, IArray* folderDataStores,
                         IArray* databaseDataStores, const wchar_t* serverHostName);

  // Staging for a service. The lists receive the names of what was copied, of its copies at the same places,
  // and of what stays where it is, because the server has it; each may be null.
  HRESULT StageGlobeService(const wchar_t* globeDocument, bool copyDataA, bool copyDataB,
                            FileSystemPath packageFolder, const wchar_t* name, ITrackCancel* trackCancel,
                            qiroTellixVersion release, IArray** copiedSources, IArray** copies,
                            IArray** keptByReference);
  HRESULT StageMapService(const wchar_t* mapDocument, bool copyDataA, bool copyDataB, bool preserveAll,
                          FileSystemPath packageFolder, IEnvelope* extent, const wchar_t* name,
                          ITrackCancel* trackCancel, qiroTellixVersion release, IArray** copiedSources,
                          IArray** copies, IArray** keptByReference);
  HRESULT StageGPService(const wchar_t* toolbox, bool keepAllByReference, String packageBaseName,
                         bool copyDataA, bool copyDataB, FileSystemPath packageFolder, const wchar_t* name,
                         ITrackCancel* trackCancel, qiroTellixVersion release, IArray** copiedSources,
                         IArray** copies, IArray** keptByReference);
  // `source`: a dataset or a layer file. `auxiliaryFiles`: the service's properties, which name other data of
  // it.
  HRESULT StageImageService(const wchar_t* source, bool copyDataA, bool copyDataB,
                            FileSystemPath packageFolder, const wchar_t* name, ITrackCancel* trackCancel,
                            qiroTellixVersion release, IPropertySet* auxiliaryFiles, IArray** copiedSources,
                            IArray** copies, IArray** keptByReference);

  // Whether data lies in a folder or database that is registered with the server. With
  // `notThroughConnectionFile` a database does not count that is reached by a connection file on disk.
  bool IsInDataStore(IName* name, bool notThroughConnectionFile);
  bool IsInDataStore(const wchar_t* path, bool notThroughConnectionFile);
  // Whether a server can read data of this kind of workspace; `kind` changes nothing.
  bool IsSupportedOnServer(IName* name, std::int32_t kind);
  bool IsSupportedOnServer(const wchar_t* path, std::int32_t kind);
  // Whether it is of a kind that servers do not take at all.
  bool IsUnSupported(IName* name);
  bool IsUnSupported(const wchar_t* path);

  // What a script tool's script uses, without copying anything or running it: the texts that are given to
  // tools, or the others. `outputMarks` has a bit for each text that is an output. S_FALSE for a tool without
  // a script, or with one that cannot be read.
  HRESULT ParseProjectData(IGPTool* tool, bool inToolCalls, IStringArray** texts, BitSet& outputMarks);
  // The same for findings that the caller has already (IGPScriptTool::ParseScript).
  HRESULT ParseProjectDataFromArray(IGPTool* tool, IArray* findings, bool inToolCalls, IStringArray** texts,
                                    BitSet& outputMarks);
  // Adds a set of properties for each place: "SOURCE_TOOL" and "SOURCE_SCRIPT" where they are known,
  // "SOURCE_LINENO", "DATA_VALUE". The tool may be null.
  HRESULT ParseProjectDataFromArrayEx(IGPTool* tool, const wchar_t* scriptPath, IArray* findings,
                                      bool inToolCalls, IArray* records);
  // The scripts that it imports, as often as it says so; without those that these import.
  HRESULT ParsePythonImportData(IGPTool* tool, IStringArray** scripts);
  HRESULT ParsePythonImportDataFromArray(IArray* findings, IStringArray** scripts);
  // The toolboxes that the script and those that it imports name, each once.
  HRESULT ParseToolboxData(IGPTool* tool, IStringArray** toolboxes);

  // The field of a copy that the source calls `name`: an equal name, or the last part of a qualified one.
  // E_FAIL for none. `source`, the workspace that the data comes from, may be null.
  HRESULT FindField(std::int32_t fieldCount, IFields* fields, const wchar_t* name, BSTR* found,
                    IWorkspace* source);
  // Brings the fields that a renderer names to those of a copy, also in the renderers inside of it.
  HRESULT UpdateRenderer(IFeatureRenderer* renderer, std::int32_t fieldCount, IFields* fields,
                         IWorkspace* source);

  // Copies all that a folder holds into another one.
  HRESULT SimpleDirectoryCopy(String sourceFolder, String targetFolder);

 private:
  std::unique_ptr<consolidation::PackageRun> run_;
};

}  // namespace qiro
