/*
 * Notes, before data is copied, which tables must come whole in spite of an extent and which ones
 * have their ids used, and answers for both later on. Recorder goes through the joins, relates,
 * conditions, labels and renderer of a layer and puts the identities of the tables' places into
 * the needs of the run. The answers know just what was recorded by then, so the layers and
 * conditions have to be gone through before their tables are copied.
 */
#include "src/consolidation/maps/needs.h"

#include "platform/carto/joins.h"
#include "platform/carto/layerkinds.h"
#include "platform/carto/layerrows.h"
#include "platform/carto/renderer.h"
#include "platform/com/answer.h"
#include "platform/com/elements.h"
#include "platform/geodatabase/joinedtable.h"
#include "platform/geodatabase/meantfield.h"
#include "platform/geodatabase/place.h"
#include "platform/geodatabase/renamedclause.h"
#include "platform/text/bstring.h"
#include "platform/text/told.h"
#include "src/consolidation/maps/copiedfields.h"
#include "src/consolidation/maps/fieldfixes.h"
#include "src/consolidation/maps/layercopy.h"
#include "src/consolidation/maps/packagedjoins.h"
#include "src/utilities/report.h"

namespace qiro::consolidation {
namespace {

// Two objects opened on the same place share one identity, which is what lets a need noted for one
// hold for the other. Empty if the name leads to no place.
std::wstring identityOf(ITable& table) {
  const auto name = told(&table, &IDataset::get_FullName);
  const Place place = Place::of(name.get());
  return place ? place.identity() : std::wstring();
}

// Servers that no file leads to have no path.
String nameToTell(ITable& table) {
  const auto dataset = query<IDataset>(&table);
  const String path = catalogPathOf(dataset.get());
  BString name;
  if (path.IsEmpty()) check(dataset->get_Name(name.out()));
  return path.IsEmpty() ? String(name) : path;
}

// Holds only a reference to the needs of the run, so a new one for each layer or condition still
// adds to the same sets.
class Recorder {
 public:
  explicit Recorder(MapState::Needs& needs) : needs_(needs) {}

  void record(IUnknown* layer) {
    const auto shown = shownTable(layer);
    if (!shown) return;
    const auto tables = tablesIn(shown);
    // The first table is the one that the others are joined to. With Roads joined to Owners and
    // Codes, Owners and Codes come whole, as an extent would take away rows that Roads still
    // matches.
    for (std::size_t i = 1; i < tables.size(); ++i) comesWhole(tables[i]);
    // The file of rows may be that of a shapefile, which an extent would cut for the layer that shows it.
    if (!query<IFeatureClass>(tables.front())) comesWhole(tables.front());
    // A selection counts as a use of the ids of the first table, the one whose rows are selected.
    if (selectionOf(layer)) idsCount(tables.front());
    recordJoins(shown);
    recordRelates(layer);
    recordCondition(shown, definitionOf(layer));
    const auto labels = query<ILabelClassCollection>(layer);
    for (const ComPtr<ILabelClass>& label : elementsOf(labels)) {
      BString text;
      if (SUCCEEDED(label->get_WhereClause(text.out()))) recordCondition(shown, text.c_str());
    }
    recordShownFields(shown, layer);
  }

  // Uses the renaming of clauses as a way to visit what a clause names: the callbacks record, and
  // the text that comes out in `same` is dropped.
  void recordCondition(const ComPtr<ITable>& shown, const String& text) {
    BString same;
    if (text.IsEmpty()) return;
    const auto field = [&](const std::wstring& name) {
      recordField(shown, name.c_str());
      return std::vector<std::wstring>();
    };
    // Another table that the clause names is looked for beside the first shown one. It comes
    // whole, since rows missing from it would change what the condition chooses. Its fields are
    // answered with their own names, or with an empty one if it has no such field.
    const auto table = [&](const std::wstring& name) -> RenamedTable {
      const auto read = name.empty() ? nullptr : tableBeside(tablesIn(shown).front(), name.c_str());
      if (!read) return {};
      comesWhole(read);
      return {{}, [this, read](const std::wstring& each) {
                return recordField(read, each.c_str()) ? each : std::wstring();
              }};
    };
    renameFieldsInClause(text, field, same.out(), table);
  }

 private:
  void comesWhole(const ComPtr<ITable>& table) { needs_.whole.insert(identityOf(*table)); }
  void idsCount(const ComPtr<ITable>& table) { needs_.ids.insert(identityOf(*table)); }

  // Whether the table has the field.
  bool recordField(const ComPtr<ITable>& table, const String& name) {
    ComPtr<IFields> fields;
    if (!table) return false;
    check(table->get_Fields(fields.out()));
    const std::int32_t index = meantField(*fields, name);
    if (index < 0) return false;
    BString id;
    // In a joined table a field belongs to one of the tables underneath, and it is that one whose
    // ids count. If the field that is meant comes from OBJECTID of Owners, and that is the id
    // field there, Owners is noted and not the table on the other side.
    const FieldOrigin origin = originsOfFields(table.get()).at(static_cast<std::size_t>(index));
    check(origin.table->get_OIDFieldName(id.out()));
    if (origin.field.CompareNoCase(id) == 0) idsCount(origin.table);
    return true;
  }

  // Labels and classes may go by ids, too.
  void recordShownFields(const ComPtr<ITable>& shown, IUnknown* layer) {
    // Labels are gone through by the code that fixes them in copies. The clone takes the place of
    // such a copy, and `find` records each name that it is asked for without offering another.
    const auto copy = cloneOf(layer);
    const FieldFinder find{[&](const String& name) {
      recordField(shown, name);
      return std::optional<FieldName>();
    }};
    fixLabels(layer, copy.get(), {}, find);
    fixFields(told(layer, &IGeoFeatureLayer::get_Renderer).get(), find);
  }

  // A key that is the id field of its table ties the other side's rows to those ids, so they count
  // as used.
  void recordKeys(IRelationshipClass& relationship) {
    ComPtr<IObjectClass> origin, destination;
    const KeptRelationship kept(relationship);
    check(relationship.get_OriginClass(origin.out()));
    check(relationship.get_DestinationClass(destination.out()));
    recordField(query<ITable>(origin), kept.originKey);
    recordField(query<ITable>(destination), kept.destinationKey);
  }
  void recordJoins(const ComPtr<ITable>& shown) {
    const auto join = query<IRelQueryTable>(shown);
    ComPtr<ITable> source, partner;
    ComPtr<IRelationshipClass> relationship;
    if (!join) return;
    check(join->get_RelationshipClass(relationship.out()));
    check(join->get_SourceTable(source.out()));
    check(join->get_DestinationTable(partner.out()));
    recordKeys(*relationship);
    // Either side may be a join itself; the recursion ends at tables that are no join.
    recordJoins(source), recordJoins(partner);
  }
  void recordRelates(IUnknown* layer) {
    const auto relates = told(layer, &IRelateCollection::get_RelationshipClasses);
    for (const ComPtr<IRelationshipClass>& relate : elementsOf(relates)) {
      ComPtr<IObjectClass> destination;
      check(relate->get_DestinationClass(destination.out()));
      // The destination may have joins of its own, and then each table in it comes whole.
      for (const auto& table : tablesIn(query<ITable>(destination))) comesWhole(table);
      recordKeys(*relate);
    }
  }

  MapState::Needs& needs_;
};

}  // namespace

void recordNeeds(PackageRun& run, IUnknown* layer) {
  const KeptError quiet;
  if (!layer) return;
  if (const auto members = query<ICompositeLayer>(layer)) {
    for (const ComPtr<ILayer>& member : elementsOf(members)) recordNeeds(run, member.get());
  }
  // A layer that is only wrapped is recorded as the inner one, which is where its table and joins
  // are.
  const auto inner = unwrapped(query<ILayer>(layer));
  answer([&] { Recorder(run.maps.needs).record(inner ? inner.get() : layer); });  // who copies it tells
}

void recordNeedsOfFile(PackageRun& run, const String& path) {
  const KeptError quiet;
  ComPtr<ILayer> layer;
  // Without an extent the file is not even opened: no rows are cut then that would have to be
  // kept.
  if (!run.options.extent || !path.EndsWithNoCase(L".lyr")) return;
  if (SUCCEEDED(openLayerFile(path, layer.out()))) recordNeeds(run, layer.get());
}

void recordNeedsOfCondition(PackageRun& run, ITable& table, const String& condition) {
  const KeptError quiet;
  answer([&] { Recorder(run.maps.needs).recordCondition(ComPtr<ITable>(&table), condition); });
}

// For callers that know that ids are used without a clause or layer to show it. In a joined table
// this holds for each table that it is made of.
void recordNeedOfIds(PackageRun& run, ITable& table) {
  for (const auto& each : tablesIn(ComPtr<ITable>(&table))) run.maps.needs.ids.insert(identityOf(*each));
}

// Meant to be asked as often as needed: the answer stays the same, but the warning comes only the
// first time, when the place goes into `told`.
bool isNeededWhole(PackageRun& run, ITable& table) {
  MapState::Needs& needs = run.maps.needs;
  const std::wstring place = needs.whole.empty() ? std::wstring() : identityOf(table);
  if (!needs.whole.contains(place)) return false;
  if (needs.told.insert(place).second)
    warn(L"'" + nameToTell(table) +
         L"' is packaged with what lies outside of the extent: other data is joined or related to it, or "
         L"chosen "
         L"by it.");
  return true;
}
bool areIdsNeeded(const PackageRun& run, ITable& table) {
  const MapState::Needs& needs = run.maps.needs;
  // A script that asks by ids settles it for every table; otherwise the identity is worked out
  // only if some table has been noted.
  return needs.allIds || (!needs.ids.empty() && needs.ids.contains(identityOf(table)));
}

}  // namespace qiro::consolidation
