/*
 * Copies a whole list of datasets into a workspace, a feature dataset or a folder. All names are
 * checked and all tables opened before anything is written; then tables, rasters and the classes
 * of feature datasets are copied, and relationship classes last, because they need the copies of
 * both their classes. What was copied and what was left out is kept by the identity of the source,
 * and the later steps look there. A source that cannot be read is left out and told, while other
 * failures end the transfer and undo it. Folders are filled through a hidden one that is moved out
 * at the end, other workspaces within a transaction.
 */
#include "platform/geodatabase/transfer/datasettransfer.h"

#include "platform/com/createinstance.h"
#include "platform/com/elements.h"
#include "platform/com/losses.h"
#include "platform/geodatabase/datasetname.h"
#include "platform/geodatabase/lateindexes.h"
#include "platform/geodatabase/place.h"
#include "platform/geodatabase/relationship.h"
#include "platform/geodatabase/transaction.h"
#include "platform/geodatabase/transfer/attachmentcopy.h"
#include "platform/geodatabase/transfer/copiedrows.h"
#include "platform/geometry/spatialreference.h"
#include "platform/os/stagedfolder.h"
#include "platform/text/errortext.h"

namespace qiro {
namespace {

// Never returns null. copyEverything relies on STG_E_FILENOTFOUND as the sign that something is
// gone.
ComPtr<IUnknown> opened(IDatasetName* dataset) {
  const auto name = query<IName>(dataset);
  ComPtr<IUnknown> object;
  if (name) check(name->Open(object.out()));
  if (!object) throw Failure{STG_E_FILENOTFOUND, L"'" + nameOf(dataset) + L"' cannot be opened."};
  return object;
}

// A mapping without a target name takes that of its source.
std::wstring targetName(INameMapping& mapping) {
  BString name;
  check(mapping.get_TargetName(name.out()));
  return name.IsEmpty() ? nameOf(sourceOf(mapping).get()) : std::wstring(name.view());
}

bool goesIntoExisting(INameMapping& mapping) {
  const auto container = query<INameMappingContainer>(&mapping);
  // A mapping that is no container counts as new, so its name has to be free in the target.
  VARIANT_BOOL isNew = VARIANT_TRUE;
  if (container) check(container->get_NewContainer(&isNew));
  return !isNew;
}

// The key of all the maps and sets here. It is taken from a dataset's name when the copy is noted
// and from the opened class when a relationship looks for it, so both must give the same.
std::wstring identityOf(IUnknown* data) { return Place::of(data).identity(); }

// Goes through all that a copy would read.
bool isReadable(IDatasetName& source) {
  // leaveOut takes the error text of the failed copy after this look, so the look must not put its
  // own in its place.
  const KeptError kept;
  return SUCCEEDED(answer([&] {
    const auto table = query<ITable>(opened(&source));
    ComPtr<ICursor> rows;
    ComPtr<IRow> row;
    ComPtr<IFields> fields;
    std::int32_t count = 0;
    if (!table) throw E_FAIL;
    check(table->Search(nullptr, VARIANT_TRUE, rows.out()));
    check(table->get_Fields(fields.out()));
    check(fields->get_FieldCount(&count));
    HRESULT next = S_OK;
    while ((next = rows->NextRow(row.out())) == S_OK) {
      // Each value is fetched, since a row may be found and still hold a value that cannot be
      // read.
      for (std::int32_t i = 0; i < count; ++i) {
        Variant value;
        check(row->get_Value(i, value.out()));
      }
    }
    // The loop also ends when a row fails. This tells such an end from the last row.
    check(next);
  }));
}

// A raster tells only by its copy that it is damaged.
bool isOfSource(IDatasetName& source, HRESULT failure) {
  // Cancelling, a kind that is not supported and a full disk are never the fault of one source,
  // and the next dataset would fare no better. For the rest a table is read through once more: if
  // that works, the target is to blame and the transfer ends. Data that is no table fails this
  // reading and so counts as the cause.
  if (failure == E_ABORT || failure == E_NOTIMPL || failure == STG_E_MEDIUMFULL) return false;
  return typeOf(&source) == qiroDTRasterDataset || !isReadable(source);
}

}  // namespace

// The target may be a workspace or a feature dataset. For the latter both are set, and feature
// classes then go into the dataset while all else goes beside it.
TransferPlace openTarget(IName& target) {
  ComPtr<IUnknown> object;
  check(target.Open(object.out()));
  TransferPlace place{query<IWorkspace>(object), query<IFeatureDataset>(object), nullptr};
  if (!place.workspace && place.dataset) check(query<IDataset>(object)->get_Workspace(place.workspace.out()));
  if (!place.workspace) throw Failure{E_INVALIDARG, L"The target is no workspace."};
  return place;
}

DatasetTransfer::DatasetTransfer(IName* target, Options options) : options_(std::move(options)) {
  if (!target) throw E_POINTER;
  target_ = openTarget(*target);
  VARIANT_BOOL ofFiles = VARIANT_FALSE;
  check(target_.workspace->IsDirectory(&ofFiles));
  ofFiles_ = ofFiles != VARIANT_FALSE;
}

// True when nothing was left out. What was gathered is not reset at the start, so each transfer
// takes a new object, as the extraction does.
bool DatasetTransfer::copy(IEnumNameMapping& mappings) {
  TargetNames names(*target_.workspace);
  prepare(mappings, names);
  RunningSteps steps(count_);
  // Points to a local object and is good only while this call runs.
  steps_ = &steps;
  try {
    if (ofFiles_)
      copyIntoFolder(mappings);
    else
      inTransaction(target_.workspace.get(), [&] {
        LateIndexes indexes(*target_.workspace);
        copyEverything(mappings, target_);
        // Within the transaction and after the last row, so that the indexes are built over
        // finished tables and vanish with them on failure.
        indexes.make();
      });
  } catch (...) {
    // Rasters and the like were made by their own Copy and are deleted by hand here.
    for (const ComPtr<IDataset>& other : others_) other->Delete();
    throw;
  }
  return leftOut_.empty();
}

// Nothing is written when a name is taken. Attachments go with the tables that they belong to.
void DatasetTransfer::prepare(IEnumNameMapping& mappings, TargetNames& names) {
  ComPtr<INameMapping> mapping;
  check(mappings.Reset());
  // Children are counted by the inner calls, so count_ matches the steps that copyAll takes
  // through all levels.
  for (; mappings.Next(mapping.out()) == S_OK; ++count_) {
    const auto source = sourceOf(*mapping);
    const std::wstring name = targetName(*mapping);
    // A feature dataset that exists already is meant to be filled, so its name may be taken. The
    // same names go down to the children, which means that a class in a new dataset is also
    // compared with all that stands outside it.
    if (!goesIntoExisting(*mapping)) {
      if (names.isTaken(name)) throw Failure{HRESULT_FROM_WIN32(80), L"'" + name + L"' exists already."};
      names.take(name);
    }
    ComPtr<IEnumNameMapping> children;
    check(mapping->get_Children(children.out()));
    if (children) prepare(*children, names);
    const qiroDatasetType type = typeOf(source.get());
    if (type != qiroDTTable && type != qiroDTFeatureClass && type != qiroDTRasterCatalog) continue;
    ComPtr<ITable> table;
    // A table that does not open is left out now, and copyOrLeaveOut later passes over it.
    const HRESULT open = answer([&] { table = query<ITable>(opened(source.get())); });
    if (FAILED(open)) leaveOut(*source, open);
    // Collected before any copy is made, because an attachment table may stand in the list ahead
    // of the table it belongs to.
    if (const auto attachments = table ? attachmentsOf(*table) : nullptr)
      attachments_.insert(identityOf(attachments.get()));
  }
}

void DatasetTransfer::copyIntoFolder(IEnumNameMapping& mappings) {
  BString path;
  ComPtr<IWorkspaceFactory> factory;
  check(target_.workspace->get_PathName(path.out()));
  check(target_.workspace->get_WorkspaceFactory(factory.out()));
  // The copies are made in a folder that is not the target yet. Only when all have succeeded does
  // moveOut bring them there.
  StagedFolder staged(std::wstring(path.view()));
  {
    // The block closes the hidden workspaces before the files are moved.
    Place hidden;
    check(factory->OpenFromFile(staged.path().c_str(), 0, hidden.workspace.out()));
    // Rasters in a folder need a workspace of their own kind, which copyOne prefers for data
    // without rows.
    if (const auto rasters = create<IWorkspaceFactory>(CLSID_RasterWorkspaceFactory))
      check(rasters->OpenFromFile(staged.path().c_str(), 0, hidden.rasters.out()));
    copyEverything(mappings, hidden);
    copied_.clear();  // closes the files
    others_.clear();  // moved, or gone with the folder
  }
  staged.moveOut();
}

void DatasetTransfer::copyEverything(IEnumNameMapping& mappings, const Place& place) {
  copyAll(mappings, place);
  // If the only table wanted cannot be read, the transfer fails with that table's error. If one of
  // two was copied, it goes on and copy returns false.
  if (!leftOut_.empty() && copied_.empty() && others_.empty())
    throw firstFailure_;  // nothing else was wanted
  for (const ComPtr<INameMapping>& each : relationships_) {
    const HRESULT copied = answer([&] { copyRelationship(*each, place); });
    if (copied == STG_E_FILENOTFOUND)
      leaveOut(*sourceOf(*each), copied);  // another program has deleted one of its classes
    else
      check(copied);
  }
}

void DatasetTransfer::copyAll(IEnumNameMapping& mappings, const Place& place) {
  check(mappings.Reset());
  for (const ComPtr<INameMapping>& mapping : elementsOf(&mappings)) {
    steps_->step();
    const auto source = sourceOf(*mapping);
    const qiroDatasetType type = typeOf(source.get());
    // Put off until all classes are copied, for either end may come later in the list or in
    // another feature dataset.
    if (type == qiroDTRelationshipClass)
      relationships_.push_back(mapping);
    else if (type == qiroDTFeatureDataset)
      copyContainer(*mapping, *source, place);
    else if (!attachments_.contains(identityOf(source.get())))
      copyOrLeaveOut(*source, targetName(*mapping), place);
  }
}

void DatasetTransfer::copyOrLeaveOut(IDatasetName& source, const std::wstring& name, const Place& place) {
  if (leftOut_.contains(identityOf(&source))) return;
  const HRESULT copied = answer([&] { copyOne(source, name, place); });
  if (SUCCEEDED(copied)) return;
  // The code alone is thrown on; the words that belong to it are still waiting as the error text.
  if (!isOfSource(source, copied)) throw copied;
  leaveOut(source, copied);
}

void DatasetTransfer::leaveOut(IDatasetName& source, HRESULT why) {
  // Taking the text also clears it, so that it does not turn up with a later failure. The first
  // failure is kept for copyEverything, and this must be settled before the set below gets its
  // first entry.
  const Failure failure{why, takeErrorText().str()};
  if (leftOut_.empty()) firstFailure_ = failure;
  leftOut_.insert(identityOf(&source));
  const Losses losses(nameOf(&source));
  Losses::tell(L"it cannot be read and is left out" + (failure.words.empty() ? L"" : L": " + failure.words));
}

void DatasetTransfer::copyOne(IDatasetName& source, const std::wstring& name, const Place& place) {
  const auto object = opened(&source);
  const auto table = query<ITable>(object);
  const bool withShapes = query<IFeatureClass>(table) != nullptr;
  // A raster catalog has shapes too, but it is made in the workspace and not in the feature
  // dataset.
  const bool isMember = withShapes && typeOf(&source) != qiroDTRasterCatalog;  // of feature datasets
  CopyOptions options{.dataset = isMember ? place.dataset.get() : nullptr,
                      .schemaOnly = options_.schemaOnly,
                      .reference = withShapes ? options_.reference : nullptr};
  options.mayLoseShapes = true;  // one that is damaged, or that files do not know, must not stop all others
  // Comes after the defaults, so the caller's choice has the last word, also about schemaOnly.
  if (options_.chooseRows) options_.chooseRows(source, options);
  if (!table)
    return copyWhole(object, nameOf(&source), name, place.rasters ? *place.rasters : *place.workspace,
                     options.schemaOnly);
  Copied copied;
  // copyTable fills in the names while it runs, so copied may be moved into the map only
  // afterwards.
  options.namesInCopy = &copied.fields;
  copied.table = copyTable(*table, name, *place.workspace, options);
  copied_[identityOf(&source)] = std::move(copied);
}

// Rasters and others without rows.
void DatasetTransfer::copyWhole(const ComPtr<IUnknown>& object, const std::wstring& source,
                                const std::wstring& name, IWorkspace& workspace, bool schemaOnly) {
  const auto dataset = query<IDataset>(object);
  VARIANT_BOOL can = VARIANT_FALSE;
  if (!dataset || FAILED(dataset->CanCopy(&can)) || !can)
    throw Failure{E_NOTIMPL, L"'" + source + L"' is of a kind that cannot be transferred."};
  if (schemaOnly) throw Failure{E_NOTIMPL, L"'" + source + L"' has no schema that could be copied alone."};
  ComPtr<IDataset> copy;
  check(dataset->Copy(name.c_str(), &workspace, copy.out()));
  // Remembered so that a later failure can delete it.
  if (copy) others_.push_back(std::move(copy));
}

// A folder has no feature datasets: the classes stand beside the others there.
void DatasetTransfer::copyContainer(INameMapping& mapping, IDatasetName& source, const Place& place) {
  // The dataset is empty at first and stays so for folders, where the classes are then made in the
  // workspace itself.
  Place inside{place.workspace, nullptr, place.rasters};
  if (ofFiles_) {
    const Losses losses(nameOf(&source));
    Losses::tell(L"its classes lie in the folder itself, which knows no feature datasets");
  }
  if (!ofFiles_) {
    const auto workspace = query<IFeatureWorkspace>(place.workspace);
    if (!workspace) throw Failure{E_INVALIDARG, L"The target cannot hold feature datasets."};
    const std::wstring name = targetName(mapping);
    if (goesIntoExisting(mapping)) {
      check(workspace->OpenFeatureDataset(name.c_str(), inside.dataset.out()));
    } else {
      ComPtr<ISpatialReference> reference(options_.reference);
      // Without a reference from the caller, the new dataset takes the system of the source's, and
      // its classes follow it.
      if (!reference) check(query<IGeoDataset>(opened(&source))->get_SpatialReference(reference.out()));
      check(workspace->CreateFeatureDataset(name.c_str(), reference.get(), inside.dataset.out()));
    }
  }
  ComPtr<IEnumNameMapping> children;
  check(mapping.get_Children(children.out()));
  if (children) copyAll(*children, inside);
}

// Between the copies of its two classes; one that has not both is left out.
void DatasetTransfer::copyRelationship(INameMapping& mapping, const Place& place) {
  // What cannot be made here is only told: it does not enter leftOut_, so copy may still return
  // true.
  const std::wstring name = nameOf(sourceOf(mapping).get());
  const auto relationship = query<IRelationshipClass>(opened(sourceOf(mapping).get()));
  VARIANT_BOOL ofAttachments = VARIANT_FALSE;
  if (!relationship) return;
  check(relationship->get_IsAttachmentRelationship(&ofAttachments));
  if (ofAttachments) return;  // made with the attachments
  const Losses losses(name);
  if (ofFiles_) return Losses::missing({L"the relationship: folders know none"});
  BString forward, backward, primary, foreign;
  ComPtr<IObjectClass> origin, destination;
  auto cardinality = qiroRelCardinalityOneToMany;
  check(relationship->get_OriginClass(origin.out()));
  check(relationship->get_DestinationClass(destination.out()));
  // A class that was left out, or was never in the list, has no entry, and then there is nothing
  // to tie the relationship to.
  const auto from = copied_.find(identityOf(origin.get())), to = copied_.find(identityOf(destination.get()));
  if (from == copied_.end() || to == copied_.end())
    return Losses::missing({L"the relationship: it does not have both of its classes"});
  check(relationship->get_ForwardPathLabel(forward.out()));
  check(relationship->get_BackwardPathLabel(backward.out()));
  check(relationship->get_OriginPrimaryKey(primary.out()));
  check(relationship->get_OriginForeignKey(foreign.out()));
  check(relationship->get_Cardinality(&cardinality));
  // The keys are named as the copies name them: if the origin's OBJECTID is called FID in its
  // copy, the relationship is made with FID. An empty name means that the key field stayed behind.
  const std::wstring* const ownKey = from->second.fields.find(primary.view());
  const std::wstring* const otherKey = to->second.fields.find(foreign.view());
  if (!ownKey || ownKey->empty() || !otherKey || otherKey->empty())
    return Losses::missing({L"the relationship: the copies do not have both of its keys"});
  const auto workspace = query<IFeatureWorkspace>(place.workspace);
  ComPtr<IRelationshipClass> copy;
  check(workspace->CreateRelationshipClass(targetName(mapping).c_str(),
                                           query<IObjectClass>(from->second.table).get(),
                                           query<IObjectClass>(to->second.table).get(), forward, backward,
                                           cardinality, ownKey->c_str(), otherKey->c_str(), copy.out()));
}

}  // namespace qiro
