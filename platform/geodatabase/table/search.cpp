/*
 * Turns a filter, and a selection if there is one, into a query that the store runs and a shape
 * test for what the query leaves open. Whoever reads with that query puts each row through passes,
 * and calls requireFilling where rows were picked by id, since ids say nothing once the table has
 * been filled anew. The functions at the end do both and give back ids alone.
 */
#include "platform/geodatabase/table/search.h"

#include <algorithm>

#include "platform/geodatabase/filter.h"
#include "platform/geodatabase/replaceddata.h"
#include "platform/geodatabase/store/namedfields.h"
#include "platform/geodatabase/store/replacedtable.h"
#include "platform/geodatabase/table/owndeletions.h"
#include "platform/geodatabase/table/tableobject.h"

namespace qiro {

Search::Search(std::shared_ptr<const store::TableInfo> info, IQueryFilter* filter, const SortedIds* ids)
    : layout(std::make_shared<RowLayout>(std::move(info))) {
  const store::TableInfo& table = *layout->info;
  query.table = &table;
  if (ids) keepTo(*ids);
  if (!filter) return;

  BString names, where, order;
  check(filter->get_SubFields(names.out()));
  check(filter->get_WhereClause(where.out()));
  check(filter->get_PostfixClause(order.out()));
  query.fields = store::fieldsIn(table, names.view());
  query.where = where.view();
  query.order = order.view();

  if (const auto carrier = qiro::query<IFilterFIDSet>(filter)) {
    ComPtr<IFIDSet> set;
    check(carrier->get_FIDSet(set.out()));
    if (set) {
      refuseReplaced(set.get());
      const SortedIds wanted = idsOf(set.get());
      // keepTo overwrites what the call above has set, so the selection has to go into the
      // intersection again: 1, 2, 3 selected and 2, 3, 4 in the filter's set leave 2 and 3.
      keepTo(ids ? SortedIds::combine(*ids, wanted, qiroSetIntersection) : wanted);
    }
  }
  if (table.shape < 0) return;

  const std::wstring& shapeName = table.fields[static_cast<std::size_t>(table.shape)].name;
  ComPtr<ISpatialReference> output;
  check(filter->get_OutputSpatialReference(shapeName.c_str(), output.out()));
  // Stays null where the filter asks for the reference that the table has already.
  if (output && layout->shape.reference && !store::sameReference(output.get(), layout->shape.reference.get()))
    layout->output = output;
  if (const auto extended = qiro::query<IFilterExtended>(filter))
    check(extended->get_FilterTolerance(&layout->deviation));
  const auto spatial = qiro::query<ISpatialFilter>(filter);
  ComPtr<IGeometry> geometry;
  if (spatial) check(spatial->get_Geometry(geometry.out()));
  if (!geometry) return;

  qiroSpatialRelEnum relation = qiroSpatialRelUndefined;
  BString matrix;
  check(spatial->get_SpatialRel(&relation));
  check(spatial->get_SpatialRelDescription(matrix.out()));
  store::ShapeProbe probe =
      store::shapeProbe(geometry.get(), relation, std::wstring(matrix.view()), layout->shape.reference.get());
  query.box = probe.box;
  test = std::move(probe.test);
  // The test reads the shape from the row, so a list of fields without it gets it added. An empty
  // list stays empty; with the shape put in, it would name that field alone.
  if (test && !query.fields.empty() && std::ranges::find(query.fields, table.shape) == query.fields.end()) {
    query.fields.push_back(table.shape);
  }
}

void Search::keepTo(const SortedIds& ids) {
  query.ids = ids.list();
  query.areKept = true;
  // An empty selection has no id that could mean another row, so it is bound to no filling.
  const bool areAny = ids.foundAt && !ids.list().empty();
  filling = areAny ? std::optional(ids.foundAt->filling) : std::nullopt;
}

void Search::requireFilling(TableObject& table) const {
  const bool areOthers = filling && (*filling != fillingOf(table) || !table.store().isInPlace());
  if (areOthers) store::refuseReplacedRows(layout->info->name);
}

bool Search::passes(store::RowReader& reader) const {
  if (!test) return true;
  const store::Cell shape = reader.cell(layout->info->shape);
  return !shape.isNull() && test->passes(shape.data);
}

namespace {

std::vector<std::int64_t> rowsOf(TableObject& table, Search search, std::shared_ptr<void>* held) {
  search.query.held = held != nullptr;
  const store::TableInfo& info = *search.layout->info;
  // Ids come from the reader itself, so one field is enough: the shape for a test, else the id
  // field, or field 0 where oid is -1.
  search.query.fields = {search.test ? info.shape : std::max(info.oid, 0)};
  search.query.order.clear();
  std::vector<std::int64_t> rows;
  const auto reader = table.store().read(search.query);
  while (reader->next()) {
    if (!search.passes(*reader)) continue;
    // Only a row that passes needs a key; a search that finds nothing succeeds without one.
    if (reader->id() == store::noId) refuseWithoutKey(info);
    rows.push_back(reader->id());
  }
  if (held && !rows.empty()) *held = reader->hold(rows);
  // Comes after reading and holding, so that a filling replaced in the meantime is noticed, too.
  search.requireFilling(table);
  return rows;
}

}  // namespace

std::vector<std::int64_t> rowsFound(TableObject& table, IQueryFilter* filter, const SortedIds* within) {
  return rowsOf(table, Search(table.info(), filter, within), nullptr);
}
std::vector<std::int64_t> rowsHeld(TableObject& table, IQueryFilter* filter, std::shared_ptr<void>& held,
                                   const SortedIds* within) {
  return rowsOf(table, Search(table.info(), filter, within), &held);
}

SortedIds idsOf(TableObject& table, IQueryFilter* filter, const SortedIds* within) {
  if (table.info()->oid < 0) throw Failure{E_FAIL, L"The table has no object ids."};
  SortedIds ids;
  ids.foundAt = within ? within->foundAt : momentOf(table);  // before others can change which rows these are
  for (const std::int64_t row : rowsFound(table, filter, within)) ids.add(row);
  return ids;
}

}  // namespace qiro
