/*
 * Points layers and tables at packaged copies of their data and carries over what depends on field
 * names. packLayers clones each layer, so that one object keeps the old state while the other is
 * changed, and packLayer then handles the data and the members of groups. packWithFields does the
 * work for one item: data, joins and relates first, then the fields compared, then selection,
 * drawing, conditions and labels. Where data is left out, the copy stays without a source;
 * failures that must stop the run are thrown.
 */
#include "src/consolidation/maps/layercopy.h"

#include "platform/carto/joins.h"
#include "platform/carto/layerkinds.h"
#include "platform/carto/layerrows.h"
#include "platform/carto/repointing.h"
#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/com/elements.h"
#include "platform/com/runningtracker.h"
#include "platform/geodatabase/datasetcopy.h"
#include "platform/geodatabase/joinedtable.h"
#include "platform/geodatabase/selection.h"
#include "platform/text/bstring.h"
#include "platform/text/told.h"
#include "qiro/support/texthelpers.h"
#include "src/consolidation/copydata.h"
#include "src/consolidation/datadecisions.h"
#include "src/consolidation/maps/fieldfixes.h"
#include "src/consolidation/maps/needs.h"
#include "src/consolidation/maps/packagedjoins.h"
#include "src/consolidation/rastercopies.h"
#include "src/consolidation/warnings.h"
#include "src/utilities/report.h"

namespace qiro::consolidation {
namespace {

constexpr std::int32_t kRestrictedSource = 1149, kRestrictedKind = 1338, kNoData = 1184;

// The message is reported before the throw, so the bare E_FAIL carries no text. Failure is used
// where the text travels with the exception.
[[noreturn]] void fail(std::int32_t message, const String& layer) {
  report(qiroGPMessageTypeError, message, layer);
  throw E_FAIL;
}

// A layer that lacks one of the interfaces, or does not answer, counts as not restricted.
bool hasRestrictedSource(IUnknown* layer) {
  ComPtr<IUnknown> restriction;
  VARIANT_BOOL restricted = VARIANT_FALSE;
  const auto kind = query<IRestrictedLayerA>(layer);
  if (!kind || FAILED(kind->get_Restriction(restriction.out()))) return false;
  const auto flag = query<IRestrictionFlag>(restriction);
  return flag && SUCCEEDED(flag->get_IsRestricted(&restricted)) && restricted;
}

// A source that opens as something other than a dataset is lost as well. One that names several
// datasets never counts as lost here.
bool hasLostData(IUnknown* layer) {
  const KeptError quiet;
  ComPtr<IUnknown> opened;
  const auto name = told(layer, &IDataLayer::get_DataSourceName);
  return name && !query<IArray>(name) && (FAILED(name->Open(opened.out())) || !query<IDataset>(opened));
}
// With all others of the map that have lost theirs: whoever mends it sees what there is to do.
[[noreturn]] void failForLostData(IUnknown* layer, IMap* map) {
  // Without a map, or if the search finds none, the layer at hand is reported alone. Otherwise
  // there is one message for each lost layer, also those within groups, and for each lost table,
  // before the single throw.
  std::vector<String> lost;
  ComPtr<IEnumLayer> layers;
  if (map) check(map->get_Layers(&IDataLayer::iid, VARIANT_TRUE, layers.out()));
  for (const ComPtr<ILayer>& each : elementsOf(layers))
    if (hasLostData(each.get())) lost.push_back(nameOfLayer(each.get()));
  const auto tables = query<IStandaloneTableCollection>(map);
  for (const ComPtr<IStandaloneTable>& each : elementsOf(tables))
    if (hasLostData(each.get())) lost.push_back(nameOfLayer(each.get()));
  if (lost.empty()) lost.push_back(nameOfLayer(layer));
  for (const String& name : lost) report(qiroGPMessageTypeError, kNoData, name);
  throw E_FAIL;
}

// Nobody knows how layers of other kinds are pointed at a copy. What they show stays here.
bool isUnknownKind(ILayer* layer) {
  // The answer is true for all that is neither handled nor a group; the warning comes only where
  // there is data that somebody could miss.
  if (query<IHandledLayer>(layer) || query<ICompositeLayer>(layer)) return false;
  if (told(layer, &IDataLayer::get_DataSourceName) || query<IDataset>(layer))
    report(
        qiroGPMessageTypeWarning, kNotEverythingPackaged,
        L"The data of the layer '" + nameOfLayer(layer) + L"', which is of a kind that packages do not know");
  return true;
}
// The kind is asked of the layer as it stands in the map, the mark of the inner one. isUnknownKind
// may warn, so ask this once for each layer.
bool isLeftAlone(ILayer* layer, ILayer* inner) {
  const auto features = query<IFeatureLayer>(layer);
  return isUnknownKind(layer) || query<ILeftAloneLayer>(inner) ||
         (features && query<ILeftAloneFeatureClass>(dataOf(layer)));
}

// Where there is no call for removal, a join with nothing takes the place of the present one.
// Items that offer neither are left as they are.
void removeJoins(IUnknown* layer) {
  if (const auto removal = query<IJoinRemoval>(layer))
    check(removal->RemoveJoins(nullptr));
  else if (const auto host = query<IJoinHost>(layer))
    check(host->AddJoin(nullptr, qiroLeftOuterJoin));
}

// A source that names several datasets: each of them is copied.
bool packNamesIn(PackageRun& run, IUnknown* copy) {
  // The array is the copy's own and is changed in place. A name that does not open keeps its
  // entry. If a later dataset is private, the earlier ones are already replaced, which does no
  // harm as the caller then takes the whole source away.
  const auto names = query<IArray>(told(copy, &IDataLayer::get_DataSourceName));
  const auto edit = query<IArrayEdit>(names);
  for (std::int32_t i = 0; edit && i < countOf(names.get()); ++i) {
    const auto name = elementAt<IName>(names.get(), i);
    ComPtr<IUnknown> opened;
    ComPtr<IName> now;
    if (name) name->Open(opened.out());
    const auto dataset = query<IDataset>(opened);
    if (!dataset) continue;
    const Packed packed = copyData(run, dataset);
    if (!packed.dataset) throw E_FAIL;
    if (packed.isPrivate) return false;
    check(packed.dataset->get_FullName(now.out()));
    check(edit->Replace(i, now.get()));
  }
  return true;
}

// Some layers want the dataset object itself and say so; the others are pointed at it by name.
void showDataset(IUnknown* copy, IDataset* dataset) {
  ComPtr<IName> name;
  VARIANT_BOOL takesObject = VARIANT_FALSE;
  const auto objects = query<IDatasetObjectSource>(copy);
  if (objects && SUCCEEDED(objects->get_UsesDatasetObject(&takesObject)) && takesObject)
    return check(objects->putref_Dataset(dataset));
  check(dataset->get_FullName(name.out()));
  check(repointLayer(copy, name.get()));
}

// The data of a layer or table, and the copy pointed at it. False for data that this package leaves out, and for
// what is private.
bool packData(PackageRun& run, IUnknown* source, IUnknown* copy, IMap* map) {
  const auto name = told(source, &IDataLayer::get_DataSourceName);
  ComPtr<IUnknown> opened;
  // The joins go before the copy is pointed elsewhere, also if it has no source. packJoins puts
  // them back afterwards, from the source.
  removeJoins(copy);
  if (!name) return true;
  if (query<IArray>(name)) return packNamesIn(run, copy);
  // With keepsLostLayers, data that fails to open was already caught by isStillThere; without it,
  // this is where the loss is found.
  if (FAILED(name->Open(opened.out())) || !query<IDataset>(opened)) failForLostData(source, map);
  RunningTracker::goOn();
  // What is joined to a table comes after it.
  const auto tables = tablesIn(query<ITable>(opened));
  const auto dataset = query<IDataset>(tables.empty() ? opened : query<IUnknown>(tables.front()));
  const Packed packed = copyData(run, dataset);
  // In a document that keeps lost layers, data that could not be copied is treated like private
  // data: the caller empties the layer and goes on. Elsewhere it ends the run.
  if (packed.isPrivate || (!packed.dataset && run.inHand.keepsLostLayers)) return false;
  if (!packed.dataset)
    throw Failure{E_FAIL, L"The data of '" + nameOfLayer(source).str() + L"' could not be copied."};
  // Once, whoever else shows the table and has had it copied. One that stays where it is keeps its images, also where
  // the way to its server lies in the package.
  const String place = catalogPathOf(packed.dataset.get());
  const bool isCopy = !packed.isKept && run.folders.hold(place) && endOfConnectionFile(place) == 0;
  const auto rows = query<IRasterCatalogLayer>(copy) && isCopy ? query<ITable>(packed.dataset) : nullptr;
  // insert tells whether the place is new, so a second layer on the same catalog does not copy its
  // images again. The images are read from the source's table and entered in that of the copy.
  if (rows && run.maps.withImages.insert(place.str()).second)
    copyImagesOfCatalog(run, *query<ITable>(dataset), *rows);
  // Data that stays where it is needs no new source: the copy already names it.
  if (!packed.isKept) showDataset(copy, packed.dataset.get());
  return true;
}

// Data that a server has stays there; all else moves along with the package.
void putRelativeBase(PackageRun& run, IUnknown* copy) {
  const auto data = query<IDataLayer>(copy);
  if (!data) return;
  const auto name = told(copy, &IDataLayer::get_DataSourceName);
  // The place is read from the copy, so this has to follow packData. An empty base goes with data
  // that stays outside; for the rest it is the release folder.
  const bool stays = (run.options.keepAllByReference && !run.folders.hold(catalogPathOf(name.get()))) ||
                     isInDataStore(name.get(), true);
  check(data->put_RelativeBase(stays ? L"" : run.folders.release().c_str()));
}

// The copy has all rows selected anew, or none.
template <class Definition, class Selection>
void loseSelection(IUnknown* source, IUnknown* copy) {
  // Layers and standalone tables have different interfaces for the same two things, hence the
  // template. The selection is cleared in any case; a defining selection is replaced only if the
  // source has one.
  ComPtr<ISelectionSet> defining, none;
  const auto definition = query<Definition>(source), own = query<Definition>(copy);
  if (const auto selection = query<Selection>(copy)) check(selection->Clear());
  if (!definition || !own) return;
  check(definition->get_DefinitionSelectionSet(defining.out()));
  if (!defining) return;
  // An empty set of the copy's own table, not null: null is what an item without a defining
  // selection has, and the copy would then show all rows.
  check(shownTable(copy)->Select(nullptr, qiroSelectionTypeIDSet, qiroSelectionOptionEmpty, nullptr,
                                 none.out()));
  check(own->putref_DefinitionSelectionSet(none.get()));
}

// Selected rows are found by their ids: these stay as they are, unless the source has none that last.
void takeOverSelection(IUnknown* source, IUnknown* copy, const CopiedFields& fields) {
  const auto shown = shownTable(source);
  // The ids that count are those of the first table, to which the others are joined.
  if (hasPassingIds(*tablesIn(shown).front())) {
    warn(L"The selected rows of '" + nameOfLayer(source) +
         L"' stay here: its table has no ids that last, by which the package could find them.");
    query<ILayerDefinition>(source) ? loseSelection<ILayerDefinition, ILayerSelection>(source, copy)
                                    : loseSelection<ITableDefinition, ITableSelection>(source, copy);
    return;
  }
  BString name;
  check(shown->get_OIDFieldName(name.out()));
  fields.find(name.c_str());
}

// Where lost data is no failure: false, after a warning, for what does not open any more.
template <class Open>
bool isStillThere(PackageRun& run, IUnknown* layer, Open open) {
  // Without keepsLostLayers nothing is opened here and the answer is true: a loss then shows up
  // later, where the data is needed.
  if (!run.inHand.keepsLostLayers) return true;
  const HRESULT hr = answer(open);
  if (FAILED(hr)) warnOfLoss(L"Data of the layer '" + nameOfLayer(layer).str() + L"'", hr);
  return SUCCEEDED(hr);
}
HRESULT openData(IUnknown* layer) {
  ComPtr<IUnknown> opened;
  const auto name = told(layer, &IDataLayer::get_DataSourceName);
  // No source, or several names, is no loss: packData deals with both.
  if (!name || query<IArray>(name)) return S_OK;
  RETURN_IF_FAILED(name->Open(opened.out()));
  // The shown table is asked for only to see whether it can be had; its value is dropped.
  return shownTable(layer), S_OK;
}
HRESULT openRelates(IUnknown* layer) {
  // Items that have no relates at all succeed.
  ComPtr<IEnumRelationshipClass> relates;
  const auto collection = query<IRelateCollection>(layer);
  return collection ? collection->get_RelationshipClasses(relates.out()) : S_OK;
}

void removeRelates(IUnknown* copy) {
  if (const auto relates = query<IRelateEdit>(copy)) check(relates->RemoveAll());
}
// The layer stays in its document, which then names no place of this machine.
void takeDataAway(IUnknown* copy) {
  // Joins and relates go first, while the copy still has its data; they would name places as well.
  // The layer must have IDataLayer.
  removeJoins(copy);
  removeRelates(copy);
  const auto data = query<IDataLayer>(copy);
  check(data->put_DataSourceName(nullptr));
  check(data->put_RelativeBase(L""));
}

// Names the layer when its condition asks a server's field that is a plain text in the package: it may choose other
// rows there.
FieldFinder tellingOfTypes(IUnknown* layer, const CopiedFields& fields) {
  // Only the search for a single field is replaced; the rest of the finder works as before. The
  // lambda holds `fields` by reference and the layer as a bare pointer, so the finder must not
  // outlive either.
  FieldFinder find = fields.finder();
  find.field = [layer, &fields](const String& name) {
    if (const String type = fields.lossOf(name); !type.IsEmpty())
      warn(L"The condition of the layer '" + nameOfLayer(layer) + L"' asks the field '" + name +
           L"'. The package has a "
           L"text there, without " +
           type + L": look whether the layer shows the same rows.");
    return fields.find(name);
  };
  return find;
}

// The order matters: each step works on what the former left in the copy. Each early return
// empties the copy, so that no half-changed source remains in it.
void packWithFields(PackageRun& run, IUnknown* source, IUnknown* copy, IMap* map) {
  recordNeeds(run, source);
  if (!isStillThere(run, source, [&] { return openData(source); })) return takeDataAway(copy);
  if (!packData(run, source, copy, map)) return takeDataAway(copy);
  RunningTracker::goOn();
  // Joined tables belong to the data: if they cannot come along, the layer is emptied. Relates
  // that are lost are merely removed, and the layer keeps its data.
  if (!packJoins(run, source, copy)) return takeDataAway(copy);
  if (isStillThere(run, source, [&] { return openRelates(source); }))
    packRelates(run, source, copy);
  else
    removeRelates(copy);
  // Both tables are taken with their joins, so this must wait for packJoins. Before that the copy
  // would lack the joined fields, and their names could not be matched.
  const CopiedFields fields(run, shownTable(source).get(), shownTable(copy).get());
  const FieldFinder find = fields.finder();
  if (selectionOf(source)) takeOverSelection(source, copy, fields);
  takeOverDrawing(source, copy);
  // The copy's workspace is right only now that it has been pointed at the packaged data; SQL is
  // brought from the one to the other.
  const Databases databases{told(dataOf(source), &IDataset::get_Workspace),
                            told(dataOf(copy), &IDataset::get_Workspace)};
  if (const auto features = query<IGeoFeatureLayer>(copy)) {
    ComPtr<IFeatureRenderer> renderer;
    check(features->get_Renderer(renderer.out()));
    fixRenderer(run, renderer.get(), find, fields.fieldsNow().get(), databases.before.get(), map);
  }
  // Only conditions use the finder that warns, as they choose rows. Renderers and labels take the
  // quiet one.
  fixConditions(source, copy, databases, tellingOfTypes(source, fields));
  fixLabels(source, copy, databases, find);
  fixFieldInfo(source, copy, fields);
  takeOverLegend(source, copy);
  // Last, since it depends on where the copy's source finally lies.
  putRelativeBase(run, copy);
}

void leaveOut(StringArray& names, IUnknown* layer) { names.Add(nameOfLayer(layer)); }

// Schemas have no cells. A document that lies in a packed folder keeps its layers: their data may lie there
// too.
bool isRefused(const PackageRun& run, IUnknown* layer) {
  return run.options.schemaOnly && !run.inHand.keepsLostLayers && isRefusedInSchemas(layer);
}

// What becomes of the members of a group.
class Members {
 public:
  // The map may be null; it is only handed on. One object serves one group, with pack before
  // replaceIn.
  Members(PackageRun& run, IMap* map) : run_(run), map_(map) {}

  void pack(ICompositeLayer& source, ICompositeLayer& copy) {
    std::int32_t count = 0;
    check(source.get_Count(&count));
    // Source and copy are walked in step by index, which needs both to have the same members in
    // the same order. So nothing is deleted here: with member 1 of three gone, the copy's third
    // would stand at 1 + 0 places before its partner.
    for (std::int32_t i = 0; i < count; ++i) {
      ComPtr<ILayer> member, own;
      check(source.get_Layer(i, member.out()));
      check(copy.get_Layer(i, own.out()));
      if (member && own) pack(unwrapped(member), own);
    }
  }
  void replaceIn(IUnknown* copy) {
    const auto group = query<IGroupLayer>(copy);
    if (!group) return;
    // The old ones are deleted first, by object and not by index, so the shifting of places does
    // not matter. Copies that are no IGroupLayer keep their members.
    for (const auto& layer : gone_) check(group->Delete(layer.get()));
    for (const auto& layer : added_) check(group->Add(layer.get()));
  }

 private:
  void pack(const ComPtr<ILayer>& member, const ComPtr<ILayer>& own) {
    if (query<INeverPackagedLayer>(member)) {
      leaveOut(run_.warnings.excludedLayerNames, member.get());
      gone_.push_back(own);
    } else if (isRefused(run_, member.get()) && !query<IRestrictedLayerC>(member)) {
      leaveOut(run_.warnings.schemaOnlyPaths, member.get());
      gone_.push_back(own);
    } else if (const auto other = replacementOf(member)) {
      // The replacement is filled before it is added to the group, and the copy that it stands for
      // goes.
      packLayer(run_, member, other, map_);
      gone_.push_back(own), added_.push_back(other);
    } else {
      packLayer(run_, member, own, map_);
    }
  }
  ComPtr<ILayer> replacementOf(const ComPtr<ILayer>& member) {
    if (!query<IReplaceableLayer>(member)) return nullptr;
    // A plain clone is thrown away: the copied group already holds one of this member.
    const ClonedLayer clone = cloneLayer(run_, member, map_);
    return clone.isReplacement ? clone.layer : nullptr;
  }

  PackageRun& run_;
  IMap* const map_;
  // What replaceIn deletes from the copied group, and what it adds in return.
  std::vector<ComPtr<ILayer>> gone_, added_;
};

// The new layer draws at the scale of the map.
ComPtr<ILayer> replacement(const ComPtr<ILayer>& layer, const ComPtr<ILayer>& inner, IMap* map) {
  const auto made = create<ILayer>(CLSID_ReplacementLayer);
  double value = 0;
  if (!made)
    throw Failure{E_NOTIMPL, L"The layer '" + nameOfLayer(layer.get()).str() +
                                 L"' can only be packaged with its data unconverted."};
  check(made->put_Name(nameOfLayer(inner.get())));
  // Without a map, or when it gives no scale, the value is 1.
  if (!map || FAILED(map->get_ReferenceScale(&value))) value = 1;
  if (const auto reference = query<IReferenceValue>(made))
    check(reference->put_ReferenceValue(RoundHalfAway(value)));
  // A layer without a wrapper is done. Otherwise the wrapper is cloned and its inner layer takes
  // on the state of the new one, so that the settings of the wrapper stay.
  if (isSameObject(layer.get(), inner.get())) return made;
  ComPtr<IUnknown> wrapper;
  check(CloneObject(layer.get(), wrapper.out()));
  check(AssignObjectState(made.get(), unwrapped(query<ILayer>(wrapper)).get()));
  return query<ILayer>(wrapper);
}

}  // namespace

// One wrapper is taken off, not several. The layer itself comes back if there is none or if it
// does not give its inner one; null stays null.
ComPtr<ILayer> unwrapped(const ComPtr<ILayer>& layer) {
  ComPtr<ILayer> inner;
  const auto wrapper = query<ILayerWrapper>(layer);
  return wrapper && SUCCEEDED(wrapper->get_InnerLayer(inner.out())) && inner ? inner : layer;
}

bool isRefusedInSchemas(IUnknown* layer) {
  return query<IRasterLayer>(layer) || query<IRasterCatalogLayer>(layer) || query<IRestrictedLayerB>(layer) ||
         query<IRestrictedLayerC>(layer);
}

// There are three outcomes: a replacement, marked as such; a clone; or no layer at all if cloning
// fails, which packLayers treats as a layer to leave out.
ClonedLayer cloneLayer(PackageRun& run, const ComPtr<ILayer>& layer, IMap* map) {
  const auto inner = unwrapped(layer);
  if (query<IReplaceableLayer>(inner) &&
      decideForPublishing(run.options, told(inner, &IDataLayer::get_DataSourceName).get()).local)
    return {replacement(layer, inner, map), true};
  ComPtr<IUnknown> clone;
  if (FAILED(CloneObject(layer.get(), clone.out()))) return {};
  // Such a clone is of no use before a map has it.
  if (const auto attachment = query<IMapAttachment>(clone); attachment && query<IRasterLayerHolder>(clone)) {
    // With no map to attach to, the layer itself is returned, so that source and copy are then one
    // object.
    if (!map) return {layer};
    check(attachment->Attach(map, 0));
  }
  return {query<ILayer>(clone)};
}

// For a single layer the restrictions of schemas are failures, checked before anything is copied.
// `copy` is changed and `source` only read, so callers decide which of the two objects stays in
// the document.
void packLayer(PackageRun& run, const ComPtr<ILayer>& source, const ComPtr<ILayer>& copy, IMap* map) {
  if (run.options.schemaOnly && hasRestrictedSource(source.get()))
    fail(kRestrictedSource, nameOfLayer(source.get()));
  if (isRefused(run, source.get())) fail(kRestrictedKind, nameOfLayer(source.get()));
  // Data is handled on the inner layers, members on the outer ones. A group that has data of its
  // own gets both.
  const auto from = unwrapped(source), to = unwrapped(copy);
  if (isLeftAlone(source.get(), from.get())) return;
  RunningTracker::goOn();
  if (query<IDataLayer>(from)) packWithFields(run, from.get(), to.get(), map);

  const auto members = query<ICompositeLayer>(source), own = query<ICompositeLayer>(copy);
  // These groups count as one whole: their members are not packed one by one.
  if (!members || !own || query<IRestrictedLayerA>(source) || query<IUnwalkedComposite>(source)) return;
  Members packing(run, map);
  packing.pack(*members, *own);
  packing.replaceIn(copy.get());
}

void packTable(PackageRun& run, const ComPtr<IStandaloneTable>& source,
               const ComPtr<IStandaloneTable>& copy) {
  RunningTracker::goOn();
  // Without a map, lost data is reported for this table alone.
  packWithFields(run, source.get(), copy.get(), nullptr);
}

void packLayers(PackageRun& run, const DocumentLayers& all, IMap* map) {
  // The needs of all layers are recorded before the first is changed or removed.
  for (const auto& layer : all.layers) recordNeeds(run, layer.get());
  for (const auto& layer : all.layers) {
    RunningTracker::goOn();
    const bool isPacked = !query<INeverPackagedLayer>(layer);
    // An empty clone stands for a layer that is never packaged, and for one that cannot be cloned;
    // both are left out in the same way.
    const ClonedLayer clone = isPacked ? cloneLayer(run, layer, map) : ClonedLayer();
    if (!clone.layer) {
      leaveOut(run.warnings.excludedLayerNames, layer.get());
      all.leaveOut(layer.get());
    } else if (clone.isReplacement) {
      // Here the layer of the document is the source, and the new one is filled before it takes
      // that place.
      packLayer(run, layer, clone.layer, map);
      all.replace(layer.get(), clone.layer.get());
    } else {
      // The roles are the other way round: the clone keeps the old state as the source, and the
      // layer in the document is changed. It thus keeps its place and whatever else refers to it.
      packLayer(run, clone.layer, layer, map);
    }
  }
}

DocumentLayers layersOf(const ComPtr<IMap>& map) {
  DocumentLayers all;
  // The layers are gathered first, so that deleting from the map does not disturb the walk in
  // packLayers. The functions below hold the map themselves and may outlive the caller's pointer.
  for (const ComPtr<ILayer>& layer : elementsOf(map)) all.layers.push_back(layer);
  all.leaveOut = [map](ILayer* layer) { check(map->DeleteLayer(layer)); };
  all.replace = [map](ILayer* old, ILayer* other) {
    std::int32_t place = 0;
    // The place has to be found before the old layer is deleted. If it stood at 2, the new one is
    // added and then moved to 2; without this the drawing order could change.
    for (ComPtr<ILayer> layer; SUCCEEDED(map->get_Layer(place, layer.out())); ++place)
      if (isSameObject(layer.get(), old)) break;
    check(map->DeleteLayer(old));
    check(map->AddLayer(other));
    if (const auto order = query<IMapEdit>(map)) check(order->MoveLayer(other, place));
  };
  return all;
}

DocumentLayers layersOf(const ComPtr<IGlobeDocument>& globe) {
  DocumentLayers all;
  for (const ComPtr<ILayer>& layer : elementsOf(globe)) all.layers.push_back(layer);
  all.leaveOut = [globe](ILayer* layer) { check(globe->DeleteLayer(layer)); };
  // Unlike in a map, the new layer is not moved: it stands where AddLayer puts it.
  all.replace = [globe](ILayer* old, ILayer* other) {
    check(globe->DeleteLayer(old));
    check(globe->AddLayer(other));
  };
  return all;
}

}  // namespace qiro::consolidation
