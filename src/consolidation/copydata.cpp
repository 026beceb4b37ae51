#include "src/consolidation/copydata.h"

#include <optional>

#include "platform/com/answer.h"
#include "platform/com/clone.h"
#include "platform/com/runningtracker.h"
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
#include "qiro/utilities/copydata.h"
#include "src/consolidation/datadecisions.h"
#include "src/consolidation/foldercopies.h"
#include "src/consolidation/privateplaces.h"
#include "src/consolidation/rastercopies.h"
#include "src/consolidation/rowcopy.h"
#include "src/consolidation/specialcopies.h"
#include "src/consolidation/swizzle.h"
#include "src/consolidation/toolboxes/tools.h"
#include "src/consolidation/workspacekinds.h"

namespace qiro::consolidation {
namespace {

// One dataset on its way. What a question finds out is kept for its road.
struct Journey {
  Session& session;
  const Source source;
  const CopyDecision copies;
  ComPtr<IDataset> found = nullptr;

  Target& target() const { return session.targetOf(source.workspace); }
  // Rows and cells go into a geodatabase, else the files as they are.
  bool isConverted() const {
    return !source.isInFolder() || copies.local || session.options.forceSimpleCopy || isEventSource();
  }
  bool isEventSource() const { return query<IXYEventSourceName>(source.name) != nullptr; }
};

ComPtr<IDataset> datasetAt(const Session& session, const String& path) {
  const KeptError quiet;
  ComPtr<IUnknown> dataset;
  session.utilities->OpenDatasetFromPath(path, dataset.out());
  return query<IDataset>(dataset);
}

Packed kept(Journey& journey) { return {journey.source.dataset, true}; }
Packed keptPrivate(Journey& journey) { return {journey.source.dataset, true, {}, true}; }
Packed asItIs(Journey& journey) { return {journey.source.dataset, false}; }
Packed asFound(Journey& journey) { return {journey.found, false}; }

bool isSwizzled(Journey& journey) { return journey.session.stores.swizzling; }
Packed swizzled(Journey& journey) {
  const auto name = cloneOf(journey.source.name);
  if (!swizzleWorkspace(journey.session, name.get(), false)) return asItIs(journey);
  ComPtr<IUnknown> dataset;
  check(name->Open(dataset.out()));
  return {query<IDataset>(dataset), false};
}

// Points and joins are as private as a table that they are made of.
bool isPrivate(Session& session, const ComPtr<IName>& name) {
  ComPtr<IName> table;
  ComPtr<IDatasetName> first, second;
  if (const auto points = query<IXYEventSourceName>(name)) {
    check(points->get_EventTableName(table.out()));
    return isPrivate(session, table);
  }
  if (const auto join = query<IJoinedName>(name)) {
    check(join->get_FirstName(first.out()));
    check(join->get_SecondName(second.out()));
    return isPrivate(session, query<IName>(first)) || isPrivate(session, query<IName>(second));
  }
  const String path = name ? catalogPathOf(name.get()) : String();
  const bool isInPackedFolder = !placeInCopy(path, session.sourceFolder, session.targetFolder).IsEmpty();
  return path.StartsWith(L"/") && endOfConnectionFile(path) == 0 && !isInPackedFolder &&
         !session.folders.hold(path) && !mayBringData(session, path);
}

// Perhaps a stranger has made the map or toolbox that shows it.
bool isPrivateFile(Journey& journey) {
  return !journey.source.isRemote() && isPrivate(journey.session, journey.source.name);
}

// Folders and whole geodatabases.
bool isWorkspace(Journey& journey) { return query<IWorkspace>(journey.source.dataset) != nullptr; }
Packed workspace(Journey& journey) {
  ComPtr<IDataElement> element;
  BString path;
  check(journey.session.utilities->MakeDataElementFromName(journey.source.name.get(), element.out()));
  if (!element) throw Failure{E_FAIL, L"It has no place in the catalog."};
  check(copyWorkspace(journey.session, *element)->get_CatalogPath(path.out()));
  journey.found = datasetAt(journey.session, path.c_str());
  if (!journey.found) throw Failure{E_FAIL, L"Its copy does not open."};
  return asFound(journey);
}

bool isFeatureDataset(Journey& journey) { return query<IFeatureDataset>(journey.source.dataset) != nullptr; }
Packed membersOfFeatureDataset(Journey& journey) {
  const Source& source = journey.source;
  ComPtr<IEnumDataset> members;
  ComPtr<IDataset> member;
  ComPtr<ISpatialReference> reference = journey.session.options.spatialReference;
  if (!reference) check(query<IGeoDataset>(source.dataset)->get_SpatialReference(reference.out()));
  const auto copy = journey.target().featureDataset(source.datasetName, reference.get());
  check(source.dataset->get_Subsets(members.out()));
  while (members && members->Next(member.out()) == S_OK) copyData(journey.session, member);
  return recordCopy(journey.session, source, query<IDataset>(copy));
}

bool isRowCopyName(Journey& journey) {
  const auto& name = journey.source.name;
  return query<IRowCopyName>(name) || query<IStreamedRowCopyName>(name);
}
bool isUnwantedView(Journey& journey) {
  const bool isCopied = journey.source.isRemote() ? journey.copies.remote : journey.copies.local;
  return isRowCopyName(journey) && !isCopied;
}
bool isOnServersList(Journey& journey) {
  return isKeptByReference(journey.session, journey.source.name.get());
}

bool staysOnServer(Journey& journey) { return journey.source.isRemote() && !journey.copies.remote; }
// Results and tools take their connection along; maps have it in their layers.
Packed throughConnectionFile(Journey& journey) {
  const Source& source = journey.source;
  if (journey.session.packageItemName.IsEmpty() || endOfConnectionFile(source.path) == 0)
    return asItIs(journey);
  const String path = journey.session.connectionFiles.pathInPackage(
      source.path, journey.session.folders.folderFor(source.path), source.workspace.get());
  // The copy is without the password, and whoever opens the package logs in with his own.
  const auto dataset = datasetAt(journey.session, path);
  return dataset ? recordCopy(journey.session, source, dataset) : Packed{source.dataset, false, path};
}

bool isInPackage(Journey& journey) {
  const String& path = journey.source.workspacePath;
  return !path.IsEmpty() && journey.session.folders.hold(path) && journey.session.targets.isOne(path);
}

// Its folder or workspace was copied as a whole, and has it at the same place.
bool cameWithItsHolder(Journey& journey) {
  if (isMadeOfTables(journey.source.name.get())) return false;  // its tables came, and it is made of these
  const Session& session = journey.session;
  const auto below = [&](const String& holder, const String& copy) {
    const String place = placeInCopy(journey.source.path, holder, copy);
    return place.IsEmpty() ? nullptr : datasetAt(session, place);
  };
  journey.found = below(session.sourceFolder, session.targetFolder);
  if (!journey.found && session.options.copySqliteSources) journey.target().takeWholeFile();
  if (!journey.found && session.targets.isCopiedWhole(journey.source.workspace.get())) {
    const Target& target = journey.target();
    journey.found = below(journey.source.workspacePath,
                          target.isFolderCopied ? target.folderPath() : target.workspacePath());
  }
  return journey.found != nullptr;
}

// Files that a script needs come by themselves, and keep their places.
bool hasItsPlace(Journey& journey) {
  if (!journey.source.isInFolder()) return false;
  const String place = journey.session.folders.placeOf(journey.source.path);
  journey.found = FileExists(place.view()) ? datasetAt(journey.session, place) : nullptr;
  return journey.found != nullptr;
}

bool wasCopiedBefore(Journey& journey) {
  const auto copy = journey.session.copies.copyOf(journey.source.name.get());
  ComPtr<IUnknown> opened;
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
  for (ComPtr<IRelationshipClass> each; relationships && relationships->Next(each.out()) == S_OK;) {
    VARIANT_BOOL ofAttachments = VARIANT_FALSE;
    ComPtr<IObjectClass> other;
    if (FAILED(each->get_IsAttachmentRelationship(&ofAttachments)) || !ofAttachments) continue;
    role == qiroRelRoleOrigin ? each->get_DestinationClass(other.out()) : each->get_OriginClass(other.out());
    return query<IDataset>(other);
  }
  return nullptr;
}
bool cameWithItsRows(Journey& journey) {
  const auto owner = acrossAttachments(journey.source.dataset, qiroRelRoleDestination);
  const Packed packed = owner ? copyData(journey.session, owner) : Packed();
  if (packed.dataset && !packed.isKept) journey.found = acrossAttachments(packed.dataset, qiroRelRoleOrigin);
  return journey.found != nullptr;
}
Packed recorded(Journey& journey) { return recordCopy(journey.session, journey.source, journey.found); }

bool isReadByNobody(Journey& journey) {
  const WorkspaceKind* const kind = workspaceKindOf(journey.source.factory);
  return kind && !kind->isReadHere;
}
Packed refuse(Journey& journey) {
  const WorkspaceKind* const kind = workspaceKindOf(journey.source.factory);
  throw Failure{E_NOTIMPL, L"'" + journey.source.path.str() + L"' cannot be packaged: it is a " +
                               (kind ? kind->name : L"dataset of a kind that has neither rows nor cells") +
                               L"."};
}

// Small devices and other coordinate systems need features, and an extent chooses among these alone: the
// table behind them would go whole.
bool isEventSource(Journey& journey) {
  if (!journey.isEventSource()) return false;
  const Options& options = journey.session.options;
  return !options.forceSimpleCopy && !options.isOfflinePackage() && !options.spatialReference &&
         !wantedRows(journey.session, *query<ITable>(journey.source.dataset));
}
Packed eventSource(Journey& journey) {
  NamesInCopy fields;
  const auto copy = copyEventSource(journey.session, journey.source, fields);
  return recordCopy(journey.session, journey.source, copy, std::move(fields));
}

bool isRaster(Journey& journey) {
  return query<IRasterDataset>(journey.source.dataset) || query<IRasterBand>(journey.source.dataset);
}
bool isRasterWithoutSchema(Journey& journey) {
  return isRaster(journey) && journey.session.options.schemaOnly;
}
Packed warnOnly(Journey& journey) {
  GeoprocessingUtil::GenerateSchemaWarningMessage(journey.source.path);
  return {nullptr, true};
}
Packed raster(Journey& journey) {
  const Source& source = journey.source;
  Target& target = journey.target();
  const bool converts = journey.isConverted();
  const std::wstring file = FileSystemPath(source.path).GetFile().str();
  const bool isPart = !partOfFile(file).empty();  // it gets a file of its own
  const String name = converts ? target.freeName(source.datasetName)
                               : target.fileName(String(isPart ? writtenNameOf(file) : file));
  return recordCopy(journey.session, source, copyRaster(journey.session, source, target, name, converts));
}

bool isFile(Journey& journey) { return !journey.isConverted(); }
bool isTextFile(Journey& journey) {
  return isFile(journey) && journey.source.factory == CLSID_TextFileWorkspaceFactory;
}
Packed textFile(Journey& journey) {
  return recordCopy(journey.session, journey.source,
                    copyTextTable(journey.session, journey.source, journey.target()));
}
Packed shapefile(Journey& journey) {
  NamesInCopy fields;
  const auto copy = copyShapefile(journey.session, journey.source, journey.target(), fields);
  return recordCopy(journey.session, journey.source, copy, std::move(fields));
}

bool hasRows(Journey& journey) { return query<ITable>(journey.source.dataset) != nullptr; }
Packed rows(Journey& journey) {
  const Source& source = journey.source;
  Target& target = journey.target();
  NamesInCopy fields;
  const auto copy = copyRows(journey.session, target,
                             {.source = query<ITable>(source.dataset),
                              .name = target.freeName(source.datasetName),
                              .featureDataset = source.featureDataset,
                              .namesInCopy = &fields});
  return recordCopy(journey.session, source, query<IDataset>(copy), std::move(fields));
}

bool isAnything(Journey&) { return true; }

// The first whose question is answered by yes.
constexpr struct {
  const wchar_t* name;
  bool (*isDue)(Journey&);
  Packed (*take)(Journey&);
} kRoutes[] = {
    {L"pointed at the server's data", isSwizzled, swizzled},
    {L"known to the server", isOnServersList, kept},
    {L"unwanted view", isUnwantedView, kept},
    {L"private", isPrivateFile, keptPrivate},
    {L"workspace", isWorkspace, workspace},
    {L"stays on its server", staysOnServer, throughConnectionFile},
    {L"in the package", isInPackage, asItIs},
    {L"came with its holder", cameWithItsHolder, asFound},
    {L"in its place", hasItsPlace, asFound},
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
    journey.session.routes.push_back({journey.source.path, route.name});
    return route.take(journey);
  }
  throw E_UNEXPECTED;
}

// Rasters are packaged whole; who asked for a band gets the copy's.
Packed bandOf(const Packed& packed, const ComPtr<IDataset>& asked) {
  const auto copies = query<IRasterBandCollection>(packed.dataset);
  if (!query<IRasterBand>(asked) || !copies || query<IRasterBand>(packed.dataset)) return packed;
  BString name;
  ComPtr<IRasterBand> band;
  check(asked->get_Name(name.out()));
  check(copies->FindBand(name, band.out()));
  return {query<IDataset>(band), packed.isKept, {}, packed.isPrivate};
}

Packed copyTool(Session& session, const ComPtr<IGPTool>& tool) {
  const auto packed = packTool(session, tool);
  return {query<IDataset>(packed), isSameObject(packed, tool)};
}

}  // namespace

Packed copyData(Session& session, const ComPtr<IDataset>& dataset) {
  RunningTracker::goOn();
  if (const auto tool = query<IGPTool>(dataset)) return copyTool(session, tool);
  const Source source(dataset);
  OutputDebugStringW(L"ConsolidateProjectClass::CopyData source path " + source.path.str() + L"\n");
  Journey journey{session, source, decideForPublishing(session.options, source.name.get())};
  try {
    return bandOf(takeRoute(journey), dataset);
  } catch (...) {
    // Whatever failed below knows little of what was asked for.
    const HRESULT code = answerException();
    if (code == E_ABORT) throw;
    const String words = takeErrorText();
    if (words.Find(source.path.view()) >= 0) throw Failure{code, words.str()};
    throw Failure{code, L"'" + source.path.str() + L"' could not be packaged. " + words.str()};
  }
}

Packed recordCopy(Session& session, const Source& source, const ComPtr<IDataset>& copy, NamesInCopy fields) {
  if (!copy) throw Failure{E_FAIL, L"The copy of '" + source.path.str() + L"' does not open."};
  ComPtr<IName> name;
  check(copy->get_FullName(name.out()));
  if (!isInDataStore(source.name.get(), false)) session.copies.add(source.name.get(), name.get());
  session.copies.addFields(source.name.get(), std::move(fields));
  return {copy, false};
}

}  // namespace qiro::consolidation
