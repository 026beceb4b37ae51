/*
 * Reads the condition and the selected ids that values of layers and table views hold themselves,
 * and carries them over to the copied data. withRows hides which of two interfaces a value has,
 * and the rest goes through it. recordNeedsOfRows belongs before the copying; afterwards
 * valueOfPacked makes a value from a layer that is packed, and withRowsOf puts the rows of a
 * source on a value that names the copy. Neither changes the source, as they work on clones or on
 * values newly made.
 */
#include "src/consolidation/toolboxes/ownrows.h"

#include "platform/carto/layerrows.h"
#include "platform/com/answer.h"
#include "platform/com/clone.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/idset.h"
#include "platform/geodatabase/joinedtable.h"
#include "platform/geodatabase/place.h"
#include "platform/gp/fieldvalues.h"
#include "platform/gp/gpvalue.h"
#include "platform/gp/layerobjects.h"
#include "platform/gp/layervalues.h"
#include "platform/gp/saidname.h"
#include "platform/text/objectstream.h"
#include "platform/text/told.h"
#include "src/consolidation/maps/fieldfixes.h"
#include "src/consolidation/maps/needs.h"
#include "src/consolidation/maps/packagedjoins.h"

namespace qiro::consolidation {
namespace {

// An empty condition and null ids mean that the value sets no limit of its own. Values that are
// neither feature layers nor table views have both.
struct OwnRows {
  BString where;
  ComPtr<IFIDSet> ids;
};

// Layers of features and table views say the same under two interfaces.
template <class Work>
void withRows(IGPValue* value, Work work) {
  // The return keeps a value with both interfaces from being worked on twice.
  if (const auto layer = query<IGPFeatureLayer>(value)) return work(*layer);
  if (const auto view = query<IGPTableView>(value)) work(*view);
}

OwnRows ownRowsOf(IGPValue* value) {
  OwnRows rows;
  withRows(value, [&](auto& own) {
    check(own.get_WhereClause(rows.where.out()));
    check(own.get_FIDSet(rows.ids.out()));
  });
  return rows;
}

ComPtr<IDataElement> elementOf(IGPValue* value) {
  // A view's table goes first. The layer's element is asked for only where there is none.
  const auto table = told(value, &IGPTableView::get_DETable);
  return table ? query<IDataElement>(table) : told(value, &IGPLayer::get_DataElement);
}
String ownPathOf(IGPValue* value) { return told(elementOf(value), &IDataElement::get_CatalogPath); }

ComPtr<IGPFieldInfo> fieldInfoOf(IGPValue* value) {
  ComPtr<IGPFieldInfo> info;
  withRows(value, [&](auto& rows) { check(rows.get_FieldInfo(info.out())); });
  return info;
}

// As they are stored: without the table in which they were selected, which will be gone where the package is used.
ComPtr<IFIDSet> idsAlone(const ComPtr<IFIDSet>& ids) {
  ComPtr<IStream> stream;
  ComPtr<IFIDSet> stored;
  if (!ids) return nullptr;
  check(CreateMemoryStream(stream.out()));
  check(SaveObject(ids.get(), stream.get(), false));
  // Saving leaves the stream at its end, and loading has to read from the start.
  check(stream->Seek(0, STREAM_SEEK_SET, nullptr));
  check(LoadObject(stored, stream.get()));
  return stored;
}

ComPtr<ITable> tableOf(const PackageRun& run, IGPValue* value) {
  const KeptError quiet;
  ComPtr<ITable> table;
  // The answer is not checked: a value that cannot be opened gives null here, and
  // recordNeedsOfRows then records nothing.
  run.utilities->DecodeTableView(value, table.out(), nullptr);
  return table;
}

}  // namespace

bool isMeantBy(const PackageRun& run, IGPValue* value, IUnknown* layer) {
  const String path = ownPathOf(value);
  const auto data = path.IsEmpty() ? nullptr : dataOf(layer);
  BString workspace;
  // Without a path in the value or data in the layer there is nothing that could speak against the
  // layer.
  if (!data) return true;
  // The path of a value may be relative, and the current workspace says where it begins.
  check(run.utilities->get_CurrentWorkspace(workspace.out()));
  const bool hasRows = query<IGPFeatureLayer>(value) || query<IGPTableView>(value);
  // The same data with another condition is another layer. Ids are not compared, so a changed
  // selection alone does not matter.
  return Place::of(data.get()) == Place::at(path, workspace.c_str()) &&
         (!hasRows || rowsOf(layer).where == ownRowsOf(value).where.c_str());
}

String pathBehindName(IGPValue* value) {
  return nameIn(textOf(value)).IsEmpty() ? String() : ownPathOf(value);
}

void recordNeedsOfRows(PackageRun& run, IGPValue* value) {
  const OwnRows rows = ownRowsOf(value);
  // The table is opened only if there is a condition or a selection to record for it.
  const auto table = rows.where.IsEmpty() && !rows.ids ? nullptr : tableOf(run, value);
  if (table && rows.ids) recordNeedOfIds(run, *table);
  if (table && !rows.where.IsEmpty()) recordNeedsOfCondition(run, *table, rows.where.c_str());
}

ComPtr<IGPValue> valueOfPacked(PackageRun& run, const ComPtr<IGPValue>& source, IUnknown* packed,
                               const String& name, bool isOfStep) {
  ComPtr<IGPValue> made;
  check(query<IGPLayerObjects>(run.utilities)->MakeValueOfLayer(packed, made.out()));
  // A clone keeps what else the source holds. For a group the newly made value is taken instead.
  const auto copy = query<IGPCompositeLayer>(source) ? made : cloneOf(source);
  const OwnRows own = ownRowsOf(source.get()), now = ownRowsOf(made.get());
  const bool isPlain = tablesIn(shownTable(packed)).size() < 2 &&
                       !isMadeOfTables(told(packed, &IDataLayer::get_DataSourceName).get());
  // Null for joins and tables shown as points. It is still set below, because the clone would else
  // go on knowing the data of the source.
  const auto element = isPlain ? elementOf(made.get()) : nullptr;
  const auto layer = query<IGPLayer>(copy);
  const auto view = query<IGPTableView>(copy);
  // A source without a path is only a name and has no selection of its own to keep, so that of the
  // packed layer counts.
  const auto ids = ownPathOf(source.get()).IsEmpty() ? now.ids : own.ids;
  // Else they would go before what earlier steps select in the layer, which is known by its name alone.
  const bool isLeftToLayer =
      isOfStep && !element && now.ids && idsOf(ids.get()).list() == idsOf(now.ids.get()).list();
  if (layer) check(layer->putref_DataElement(element.get()));
  if (view) check(view->putref_DETable(query<IDETable>(element).get()));
  withRows(copy.get(), [&](auto& rows) {
    check(rows.putref_FieldInfo(fieldInfoOf(made.get()).get()));
    // The condition comes from the packed layer and not from the source, whose fields may have
    // other names than the copied ones.
    check(rows.put_WhereClause(now.where));
    check(rows.putref_FIDSet(isLeftToLayer ? nullptr : idsAlone(ids).get()));
  });
  check(layer ? layer->put_NameString(name) : view->put_NameString(name));
  // The layer is attached after the name is set, as a new name makes the value forget which layer
  // it meant.
  keepLayerObject(copy.get(), packed);
  keepSaidName(copy.get(),
               nameOfLayer(packed));  // without its group, as steps call the layers that they make of it
  return copy;
}

ComPtr<IGPValue> withRowsOf(PackageRun& run, const ComPtr<IGPValue>& source, const ComPtr<IGPValue>& packed) {
  const OwnRows rows = ownRowsOf(source.get());
  ComPtr<IDataElement> element;
  if (rows.where.IsEmpty() && !rows.ids) return packed;
  check(run.utilities->DecodeDataElement(packed.get(), element.out()));
  const auto copy = cloneOf(source);
  // Both tables are opened to compare their fields. If copying turned LANDUSE_CODE into
  // LANDUSE_CO, the condition is rewritten to the new name, while the ids go over as they are.
  const auto before = tableOf(run, source.get()), now = tableOf(run, packed.get());
  const CopiedFields fields(run, before.get(), now.get());
  if (const auto layer = query<IGPLayer>(copy)) check(layer->putref_DataElement(element.get()));
  if (const auto view = query<IGPTableView>(copy))
    check(view->putref_DETable(query<IDETable>(element).get()));
  withRows(copy.get(), [&](auto& own) {
    check(own.put_WhereClause(textWithNewNames(rows.where.c_str(), fields.finder())));
    check(own.putref_FIDSet(idsAlone(rows.ids).get()));
  });
  // A name comes last: it forgets which layer was meant here.
  if (const auto layer = query<IGPLayer>(copy)) check(layer->put_NameString(textOf(packed.get())));
  if (const auto view = query<IGPTableView>(copy)) check(view->put_NameString(textOf(packed.get())));
  return copy;
}

}  // namespace qiro::consolidation
