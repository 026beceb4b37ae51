/*
 * Brings one dataset into the package by the first route that fits it. copyData gathers the source
 * and the decision on copying in a Journey, and takeRoute asks the questions of kRoutes from top
 * to bottom. A question may leave a dataset in `found`, which the function beside it then uses.
 * Roads that make a copy end in recordCopy, which enters it in run.copies, where later calls look
 * it up. Some roads call copyData again, for members, shapes or the rows that attachments belong
 * to, so the state in `run` can change while a route is being chosen.
 */
#include "src/consolidation/copydata.h"

#include <algorithm>
#include <iterator>
#include <optional>

#include "platform/carto/repointing.h"
#include "platform/com/answer.h"
#include "platform/com/clone.h"
#include "platform/com/elements.h"
#include "platform/com/runningtracker.h"
#include "platform/datafiles/dataformats.h"
#include "platform/geodatabase/filter.h"
#include "platform/geodatabase/relationship.h"
#include "platform/gp/toolbox.h"
#include "platform/os/files.h"
#include "platform/os/process.h"
#include "platform/raster/formats.h"
#include "platform/raster/rasterdataset.h"
#include "platform/raster/writtenname.h"
#include "platform/text/errortext.h"
#include "platform/text/filesystempath.h"
#include "platform/text/told.h"
#include "qiro/utilities/copydata.h"
#include "src/consolidation/datadecisions.h"
#include "src/consolidation/foldercopies.h"
#include "src/consolidation/packrows.h"
#include "src/consolidation/privateplaces.h"
#include "src/consolidation/rastercopies.h"
#include "src/consolidation/specialcopies.h"
#include "src/consolidation/swizzle.h"
#include "src/consolidation/toolboxes/tools.h"
#include "src/consolidation/workspacekinds.h"

namespace qiro::consolidation {
namespace {

// One dataset on its way. What a question finds out is kept for its road.
struct Journey {
  PackageRun& run;
  const Source source;
  const CopyDecision copies;
  ComPtr<IDataset> found = nullptr;

  Target& target() const { return run.targetOf(source.workspace); }
  // Rows and cells go into a geodatabase, else the files as they are. Joins and points have none of their own.
  bool isConverted() const {
    // Only a dataset in a folder that neither the decision nor the option sends to a geodatabase,
    // and that is not made of tables, goes as files.
    return !source.isInFolder() || copies.local || run.options.forceSimpleCopy ||
           isMadeOfTables(source.name.get());
  }
  bool isEventSource() const { return query<IXYEventSourceName>(source.name) != nullptr; }
};

// A path that doesn't open gives null instead of an exception, so questions can try a place and
// callers decide whether a miss is a failure.
ComPtr<IDataset> datasetAt(const PackageRun& run, const String& path) {
  const KeptError quiet;
  ComPtr<IUnknown> dataset;
  run.utilities->OpenDatasetFromPath(path, dataset.out());
  return query<IDataset>(dataset);
}

Packed kept(Journey& journey) { return {journey.source.dataset, true}; }
Packed keptPrivate(Journey& journey) { return {journey.source.dataset, true, {}, true}; }
// Not marked as kept, though it is the source's own dataset: who wants to know whether there is a
// copy has to compare the objects.
Packed asItIs(Journey& journey) { return {journey.source.dataset, false}; }
Packed asFound(Journey& journey) { return {journey.found, false}; }

bool isSwizzled(Journey& journey) { return journey.run.stores.swizzling; }
Packed swizzled(Journey& journey) {
  // The tables are changed in a clone, so the source's own name still leads to the old data.
  const auto name = cloneOf(journey.source.name);
  const HRESULT changed = changeTables(
      name.get(), [&](IName* table) { return swizzleWorkspace(journey.run, table, false) ? S_OK : S_FALSE; });
  check(changed);
  // With no table changed, opening the clone would only give the same data again.
  if (changed != S_OK) return asItIs(journey);
  ComPtr<IUnknown> dataset;
  check(name->Open(dataset.out()));
  return {query<IDataset>(dataset), false};
}

// What points and joins are made of; others are tables themselves.
std::vector<ComPtr<IName>> tablesOf(const ComPtr<IName>& name) {
  ComPtr<IName> table;
  ComPtr<IDatasetName> first, second;
  if (const auto points = query<IXYEventSourceName>(name)) {
    check(points->get_EventTableName(table.out()));
    return tablesOf(table);
  }
  const auto join = query<IJoinedName>(name);
  if (!join) return {name};
  check(join->get_FirstName(first.out()));
  check(join->get_SecondName(second.out()));
  auto tables = tablesOf(query<IName>(first));
  std::ranges::copy(tablesOf(query<IName>(second)), std::back_inserter(tables));
  return tables;
}

// Points and joins are as private as a table that they are made of.
bool isPrivate(PackageRun& run, const ComPtr<IName>& name) {
  // One private table is enough. A table is private if its path starts with a slash, holds no
  // connection file, lies neither in the packed folder nor in the package's own folders, and
  // mayBringData refuses it. An empty path fails the first test and so isn't private.
  return std::ranges::any_of(tablesOf(name), [&](const ComPtr<IName>& table) {
    const String path = table ? catalogPathOf(table.get()) : String();
    const bool isInPackedFolder = !placeInCopy(path, run.sourceFolder, run.targetFolder).IsEmpty();
    return path.StartsWith(L"/") && endOfConnectionFile(path) == 0 && !isInPackedFolder &&
           !run.folders.hold(path) && !mayBringData(run, path);
  });
}

// Rows of a server that are joined to those of a file here are nowhere together: both come along.
bool isJoinedToFile(const ComPtr<IName>& name) {
  const auto tables = tablesOf(name);
  // A single table is not joined to anything, so at least two are needed before their workspaces
  // matter.
  return tables.size() > 1 && std::ranges::any_of(tables, [](const ComPtr<IName>& table) {
           // Starts as remote, so a table that names no workspace does not count as a file.
           auto type = qiroRemoteDatabaseWorkspace;
           const auto workspace = told(table, &IDatasetName::get_WorkspaceName);
           if (workspace) check(workspace->get_Type(&type));
           return type != qiroRemoteDatabaseWorkspace && !isInDataStore(table.get(), false);
         });
}

// Perhaps a stranger has made the map or toolbox that shows it.
bool isPrivateFile(Journey& journey) {
  // Data on a server is asked about only when it is joined to a file, since that file would come
  // along with it.
  return (!journey.source.isRemote() || isJoinedToFile(journey.source.name)) &&
         isPrivate(journey.run, journey.source.name);
}

// Folders and whole geodatabases.
bool isWorkspace(Journey& journey) { return query<IWorkspace>(journey.source.dataset) != nullptr; }
Packed workspace(Journey& journey) {
  ComPtr<IDataElement> element;
  BString path;
  // copyWorkspace works on elements of the catalog, so the name is turned into one first. The copy
  // is then opened anew from the path that its element reports.
  check(journey.run.utilities->MakeDataElementFromName(journey.source.name.get(), element.out()));
  if (!element) throw Failure{E_FAIL, L"It has no place in the catalog."};
  check(copyWorkspace(journey.run, *element)->get_CatalogPath(path.out()));
  journey.found = datasetAt(journey.run, path.c_str());
  if (!journey.found) throw Failure{E_FAIL, L"Its copy does not open."};
  return asFound(journey);
}

bool isFeatureDataset(Journey& journey) { return query<IFeatureDataset>(journey.source.dataset) != nullptr; }
Packed membersOfFeatureDataset(Journey& journey) {
  const Source& source = journey.source;
  ComPtr<IEnumDataset> members;
  ComPtr<ISpatialReference> reference = journey.run.options.spatialReference;
  // The dataset's own spatial reference is used only if the options ask for no other.
  if (!reference) check(query<IGeoDataset>(source.dataset)->get_SpatialReference(reference.out()));
  // The copy is made before its members, so that they have a feature dataset to go into.
  const auto copy = journey.target().featureDataset(source.datasetName, reference.get());
  check(source.dataset->get_Subsets(members.out()));
  // Each member finds a route of its own and is recorded by it. If one fails, the exception passes
  // through, and the feature dataset is not recorded.
  for (const ComPtr<IDataset>& member : elementsOf(members)) copyData(journey.run, member);
  return recordCopy(journey.run, source, query<IDataset>(copy));
}

bool isRowCopyName(Journey& journey) {
  const auto& name = journey.source.name;
  return query<IRowCopyName>(name) || query<IStreamedRowCopyName>(name);
}
bool isUnwantedView(Journey& journey) {
  // The decision has one answer for servers and one for local data, and the source's kind chooses
  // between them.
  const bool isCopied = journey.source.isRemote() ? journey.copies.remote : journey.copies.local;
  return isRowCopyName(journey) && !isCopied;
}
bool isOnServersList(Journey& journey) {
  // A join with a file may be left where it is only if everything is kept by reference. Otherwise
  // a later route has to bring both sides.
  const bool mayStay = journey.run.options.keepAllByReference || !isJoinedToFile(journey.source.name);
  return mayStay && isKeptByReference(journey.run, journey.source.name.get());
}

bool staysOnServer(Journey& journey) {
  // A join with a file is excluded even when remote data is not to be copied, because the server
  // can't give its other half.
  return journey.source.isRemote() && !journey.copies.remote && !isJoinedToFile(journey.source.name);
}
// Results and tools take their connection along; maps have it in their layers.
bool takesConnectionFile(Journey& journey) {
  return journey.source.isRemote() && !journey.run.packageItemName.IsEmpty() &&
         endOfConnectionFile(journey.source.path) > 0;
}
// The copy is without the password, and whoever opens the package logs in with his own.
Packed behindConnectionFile(Journey& journey) {
  const Source& source = journey.source;
  const String path = journey.run.connectionFiles.pathInPackage(
      source.path, journey.run.folders.folderFor(source.path), source.workspace.get());
  const auto dataset = datasetAt(journey.run, path);
  // The copied connection has no password, so the dataset may not open now. Then the source's own
  // one goes back together with the path in the package, which tells the caller where it will be.
  return dataset ? Packed{dataset, false} : Packed{source.dataset, false, path};
}
Packed onItsServer(Journey& journey) {
  const Source& source = journey.source;
  // Without a file to copy, the dataset stays as it is, but its password does not travel either,
  // so the user is told.
  if (!takesConnectionFile(journey))
    return journey.run.connectionFiles.tellOfLogin(*source.workspace), asItIs(journey);
  const Packed packed = behindConnectionFile(journey);
  // A path means that the copy did not open, and then there is no dataset that could be recorded.
  return packed.path.IsEmpty() ? recordCopy(journey.run, source, packed.dataset) : packed;
}

Packed knownToServer(Journey& journey) {
  // Unlike onItsServer this records nothing, and only the dataset without a connection file is
  // marked as kept.
  return takesConnectionFile(journey) ? behindConnectionFile(journey) : kept(journey);
}

bool isInPackage(Journey& journey) {
  const String& path = journey.source.workspacePath;
  // Lying in the package's folders is not enough: the workspace must also be one of the targets
  // that this run writes to.
  return !path.IsEmpty() && journey.run.folders.hold(path) && journey.run.targets.isOne(path);
}

// Its folder or workspace was copied as a whole, and has it at the same place.
bool cameWithItsHolder(Journey& journey) {
  if (isMadeOfTables(journey.source.name.get())) return false;  // its tables came, and it is made of these
  const PackageRun& run = journey.run;
  // With "/a" as holder and "/p" as its copy, "/a/x.gdb/T" is looked for at "/p/x.gdb/T". Null if
  // the source lies outside the holder or nothing opens there.
  const auto below = [&](const String& holder, const String& copy) {
    const String place = placeInCopy(journey.source.path, holder, copy);
    return place.IsEmpty() ? nullptr : datasetAt(run, place);
  };
  journey.found = below(run.sourceFolder, run.targetFolder);
  // This has to come before the question below, so that a file that is taken whole now is already
  // found as such.
  if (!journey.found && run.options.copySqliteSources) journey.target().takeWholeFile();
  if (!journey.found && run.targets.isCopiedWhole(journey.source.workspace.get())) {
    const Target& target = journey.target();
    // The copy may lie in a copied folder or be a workspace of its own, and the target knows which
    // of its paths matches the source's workspace.
    journey.found = below(journey.source.workspacePath,
                          target.isFolderCopied ? target.folderPath() : target.workspacePath());
  }
  return journey.found != nullptr;
}

// Files that a script needs come by themselves, and keep their places.
bool hasItsPlace(Journey& journey) {
  if (!journey.source.isInFolder()) return false;
  const String place = journey.run.folders.placeOf(journey.source.path);
  // The file is looked for first, so a place that is merely planned is not opened.
  journey.found = FileExists(place.view()) ? datasetAt(journey.run, place) : nullptr;
  return journey.found != nullptr;
}

// A shapefile and its table are one dataset and have one copy, whichever is asked for first.
bool isTableOfShapefile(Journey& journey) {
  const FileSystemPath table(journey.source.path);
  // For "/d/roads.dbf" this is "/d/roads.shp". Without that file the table stands for itself and
  // takes a later route.
  const String shapes = table.GetPath() + L"/" + table.GetBaseName() + L".shp";
  const bool isTable = journey.source.isInFolder() && formatOf(table.view()).kind == DataFormatKind::table;
  journey.found = isTable && FileExists(shapes.view()) ? datasetAt(journey.run, shapes) : nullptr;
  return journey.found != nullptr;
}
Packed tableOfShapefile(Journey& journey) {
  // Asks for the shapes in place of the table, so both requests end at the same copy.
  const Packed packed = copyData(journey.run, journey.found);
  FileSystemPath copy(packed.dataset ? catalogPathOf(packed.dataset.get()) : String());
  // The shapes stay where they are, so the table that was asked for does, too, with the same mark
  // of privacy.
  if (packed.isKept) return {journey.source.dataset, true, {}, packed.isPrivate};
  if (formatOf(copy.view()).kind != DataFormatKind::features) return packed;  // it has become rows
  // The table lies beside the copied shapes under their name: a copy "/p/roads.shp" leads to
  // "/p/roads.dbf".
  copy.SetExtension(FileSystemPath(journey.source.path).GetExtension());
  return {datasetAt(journey.run, copy), false};
}

bool wasCopiedBefore(Journey& journey) {
  const auto copy = journey.run.copies.copyOf(journey.source.name.get());
  ComPtr<IUnknown> opened;
  // A recorded copy that no longer opens is a failure, and is not quietly made a second time.
  if (copy) check(copy->Open(opened.out()));
  journey.found = query<IDataset>(opened);
  return journey.found != nullptr;
}

// Tables of attachments belong to the rows that they are attached to, and come with these. The other side of the
// two, seen from the one that has the role; null for none.
ComPtr<IDataset> acrossAttachments(const ComPtr<IDataset>& table, qiroRelRole role) {
  const KeptError quiet;
  const auto objects = query<IObjectClass>(table);
  ComPtr<IEnumRelationshipClass> relationships;
  if (objects) objects->get_RelationshipClasses(role, relationships.out());
  for (const ComPtr<IRelationshipClass>& each : elementsOf(relationships)) {
    VARIANT_BOOL ofAttachments = VARIANT_FALSE;
    ComPtr<IObjectClass> other;
    // A relationship that does not answer is passed over like one that has nothing to do with
    // attachments. The first one that has decides.
    if (FAILED(each->get_IsAttachmentRelationship(&ofAttachments)) || !ofAttachments) continue;
    role == qiroRelRoleOrigin ? each->get_DestinationClass(other.out()) : each->get_OriginClass(other.out());
    return query<IDataset>(other);
  }
  return nullptr;
}
bool cameWithItsRows(Journey& journey) {
  // The table of attachments is the destination of its relationship, so the origin on the other
  // side holds the rows.
  const auto owner = acrossAttachments(journey.source.dataset, qiroRelRoleDestination);
  const Packed packed = owner ? copyData(journey.run, owner) : Packed();
  // The way back, in the copy: there the rows are the origin. If they were kept or came without
  // attachments, `found` stays null and the table goes on to later routes.
  if (packed.dataset && !packed.isKept) journey.found = acrossAttachments(packed.dataset, qiroRelRoleOrigin);
  return journey.found != nullptr;
}
// The rows brought this table along without recording it, so it is entered here under its own
// source.
Packed recorded(Journey& journey) { return recordCopy(journey.run, journey.source, journey.found); }

bool isReadByNobody(Journey& journey) {
  const WorkspaceKind* const kind = workspaceKindOf(journey.source.factory);
  // A kind that isn't in the list does not count as unreadable here, as its data may still have
  // cells or rows.
  return kind && !kind->isReadHere;
}
Packed refuse(Journey& journey) {
  // Serves two routes: one has a kind with a name, while at the end of the list there may be none,
  // and general words take its place.
  const WorkspaceKind* const kind = workspaceKindOf(journey.source.factory);
  throw Failure{E_NOTIMPL, L"'" + journey.source.path.str() + L"' cannot be packaged: it is a " +
                               (kind ? kind->name : L"dataset of a kind that has neither rows nor cells") +
                               L"."};
}

// Small devices and other coordinate systems need features, and an extent chooses among these alone: the
// table behind them would go whole.
bool isEventSource(Journey& journey) {
  // Asked first, because the lines below rely on a source that has a table. When the answer is no
  // in the end, the points still count as converted, pass by the routes for files, and go as rows.
  if (!journey.isEventSource()) return false;
  const Options& options = journey.run.options;
  return !options.forceSimpleCopy && !options.isOfflinePackage() && !options.spatialReference &&
         !wantedRows(journey.run, *query<ITable>(journey.source.dataset));
}
Packed eventSource(Journey& journey) {
  NamesInCopy fields;
  const auto copy = copyEventSource(journey.run, journey.source, fields);
  return recordCopy(journey.run, journey.source, copy, std::move(fields));
}

bool isRaster(Journey& journey) {
  return query<IRasterDataset>(journey.source.dataset) || query<IRasterBand>(journey.source.dataset);
}
bool isRasterWithoutSchema(Journey& journey) { return isRaster(journey) && journey.run.options.schemaOnly; }
Packed warnOnly(Journey& journey) {
  GeoprocessingUtil::GenerateSchemaWarningMessage(journey.source.path);
  // No dataset comes back at all, so callers have to test for null even where nothing was thrown.
  return {nullptr, true};
}
Packed raster(Journey& journey) {
  const Source& source = journey.source;
  Target& target = journey.target();
  const bool converts = journey.isConverted();
  const std::wstring file = FileSystemPath(source.path).GetFile().str();
  const bool isPart = !partOfFile(file).empty();  // it gets a file of its own
  // In a geodatabase the copy needs a free name. As a file it keeps its own, unless the source is
  // a part of a larger file, whose name is then rewritten.
  const String name = converts ? target.freeName(source.nameForCopy(target.workspace()))
                               : target.fileName(String(isPart ? writtenNameOf(file) : file));
  return recordCopy(journey.run, source, copyRaster(journey.run, source, target, name, converts));
}

// True for whatever isn't converted, shapefile or not. Its route therefore stands behind those for
// rasters and text files, which must be sorted out before.
bool isFile(Journey& journey) { return !journey.isConverted(); }
bool isTextFile(Journey& journey) {
  return isFile(journey) && journey.source.factory == CLSID_TextFileWorkspaceFactory;
}
Packed textFile(Journey& journey) {
  return recordCopy(journey.run, journey.source,
                    copyTextTable(journey.run, journey.source, journey.target()));
}
Packed shapefile(Journey& journey) {
  NamesInCopy fields;
  const auto copy = copyShapefile(journey.run, journey.source, journey.target(), fields);
  return recordCopy(journey.run, journey.source, copy, std::move(fields));
}

bool hasRows(Journey& journey) { return query<ITable>(journey.source.dataset) != nullptr; }
Packed rows(Journey& journey) {
  const Source& source = journey.source;
  Target& target = journey.target();
  NamesInCopy fields;
  // packRows fills in the field names while it copies, so they can be handed on only after it has
  // returned.
  const auto copy = packRows(journey.run, target,
                             {.source = query<ITable>(source.dataset),
                              .name = target.freeName(source.nameForCopy(target.workspace())),
                              .featureDataset = source.featureDataset,
                              .namesInCopy = &fields});
  return recordCopy(journey.run, source, query<IDataset>(copy), std::move(fields));
}

bool isAnything(Journey&) { return true; }

// The first whose question is answered by yes.
constexpr struct {
  // Noted in run.routes beside the source's path.
  const wchar_t* name;
  // Questions may do work, not just look: cameWithItsRows copies the rows, and cameWithItsHolder
  // may take a whole file. Moving a route therefore changes what was already done when the next
  // ones are asked.
  bool (*isDue)(Journey&);
  // Called directly after its own question, with the same journey, so `found` holds what that
  // question left there.
  Packed (*take)(Journey&);
} kRoutes[] = {
    {L"pointed at the server's data", isSwizzled, swizzled},
    {L"known to the server", isOnServersList, knownToServer},
    {L"unwanted view", isUnwantedView, kept},
    {L"private", isPrivateFile, keptPrivate},
    {L"workspace", isWorkspace, workspace},
    {L"stays on its server", staysOnServer, onItsServer},
    {L"in the package", isInPackage, asItIs},
    {L"came with its holder", cameWithItsHolder, asFound},
    {L"in its place", hasItsPlace, asFound},
    {L"table of a shapefile", isTableOfShapefile, tableOfShapefile},
    {L"copied before", wasCopiedBefore, asFound},
    {L"feature dataset", isFeatureDataset, membersOfFeatureDataset},
    {L"attached to rows", cameWithItsRows, recorded},
    {L"points of a table", isEventSource, eventSource},
    {L"unreadable", isReadByNobody, refuse},
    {L"raster without schema", isRasterWithoutSchema, warnOnly},
    {L"raster", isRaster, raster},
    {L"text file", isTextFile, textFile},
    {L"shapefile", isFile, shapefile},
    {L"rows", hasRows, rows},
    {L"unknown", isAnything, refuse},
};

Packed takeRoute(Journey& journey) {
  for (const auto& route : kRoutes) {
    if (!route.isDue(journey)) continue;
    // Noted before the road is taken, so a road that fails shows up as well.
    journey.run.routes.push_back({journey.source.path, route.name});
    return route.take(journey);
  }
  throw E_UNEXPECTED;
}

// Rasters are packaged whole; who asked for a band gets the copy's.
Packed bandOf(const Packed& packed, const ComPtr<IDataset>& asked) {
  const auto copies = query<IRasterBandCollection>(packed.dataset);
  // Handed on unchanged unless a band was asked for and the copy is a whole raster. A copy that
  // already is a band needs no search.
  if (!query<IRasterBand>(asked) || !copies || query<IRasterBand>(packed.dataset)) return packed;
  BString name;
  ComPtr<IRasterBand> band;
  check(asked->get_Name(name.out()));
  // Found by name, not by position, so the copied raster must have kept the names of its bands.
  check(copies->FindBand(name, band.out()));
  return {query<IDataset>(band), packed.isKept, {}, packed.isPrivate};
}

Packed copyTool(PackageRun& run, const ComPtr<IGPTool>& tool) {
  const auto packed = packTool(run, tool);
  // Getting the same object back means that the tool was not copied, and it is marked as kept.
  return {query<IDataset>(packed), isSameObject(packed, tool)};
}

}  // namespace

Packed copyData(PackageRun& run, const ComPtr<IDataset>& dataset) {
  RunningTracker::goOn();
  // Tools leave here, before a Source is made: they have a packing of their own and take none of
  // the routes.
  if (const auto tool = query<IGPTool>(dataset)) return copyTool(run, tool);
  const Source source(dataset);
  OutputDebugStringW(L"ConsolidateProjectClass::CopyData source path " + source.path.str() + L"\n");
  // The decision is made once, so that the questions of one journey can't get different answers.
  Journey journey{run, source, decideForPublishing(run.options, source.name.get())};
  try {
    return bandOf(takeRoute(journey), dataset);
  } catch (...) {
    // Whatever failed below knows little of what was asked for.
    const HRESULT code = answerException();
    // An abort goes on unchanged, so that callers still see it as one and not as a dataset that
    // failed.
    if (code == E_ABORT) throw;
    const String words = takeErrorText();
    // Words that already name this source are not wrapped again. If a member of a feature dataset
    // fails, its own message names the member, and the outer call adds the dataset that was asked
    // for, unless its path is already in the words.
    if (words.Find(source.path.view()) >= 0) throw Failure{code, words.str()};
    throw Failure{code, L"'" + source.path.str() + L"' could not be packaged. " + words.str()};
  }
}

Packed recordCopy(PackageRun& run, const Source& source, const ComPtr<IDataset>& copy, NamesInCopy fields) {
  // Here a copy that was made but can't be opened becomes a failure, so roads may pass on a null
  // without testing it.
  if (!copy) throw Failure{E_FAIL, L"The copy of '" + source.path.str() + L"' does not open."};
  ComPtr<IName> name;
  check(copy->get_FullName(name.out()));
  // Data that the server already holds is left out of the list of copies, except where a join with
  // a file made it come along.
  if (!isInDataStore(source.name.get(), false) || isJoinedToFile(source.name))
    run.copies.add(source.name.get(), name.get());
  // The field names are kept for sources in a data store, too, since the fields may be called
  // differently in what is returned.
  run.copies.addFields(source.name.get(), std::move(fields));
  return {copy, false};
}

}  // namespace qiro::consolidation
