#include "qiro/scripting/openrows.h"

#include <functional>
#include <limits>
#include <memory>
#include <optional>

#include "platform/com/createinstance.h"
#include "platform/com/elements.h"
#include "platform/geodatabase/conditiontime.h"
#include "platform/geodatabase/filter.h"
#include "platform/geodatabase/idset.h"
#include "platform/geodatabase/joinedtable.h"
#include "platform/geodatabase/meantfield.h"
#include "platform/geodatabase/replaceddata.h"
#include "platform/geodatabase/tableview.h"
#include "platform/geodatabase/workspace.h"
#include "platform/geometry/chosentransformations.h"
#include "platform/gp/layervalues.h"
#include "platform/text/stringarray.h"
#include "platform/text/told.h"
#include "qiro/copying/areafilters.h"
#include "qiro/copying/awareness.h"
#include "qiro/copying/objectids.h"
#include "qiro/copying/selections.h"
#include "qiro/copying/vertexattributes.h"
#include "qiro/support/gpenvconstants.h"
#include "qiro/toolbase/gpfunctionbase.h"

namespace qiro {
namespace {

enum Message : std::int32_t { kNoTableToSort = 972, kOutOfMemory = 426 };

IQueryFilter* needFilter(ComPtr<IQueryFilter>& filter) {
  if (!filter) filter = create<IQueryFilter>(CLSID_QueryFilter);
  return filter.get();
}

String shapeFieldOf(const ComPtr<IFeatureClass>& features) {
  return told(features, &IFeatureClass::get_ShapeFieldName);
}

String idFieldOf(ITable* table) { return told(table, &ITable::get_OIDFieldName); }

void addName(String& list, const String& name) {
  if (name.IsEmpty()) return;
  if (!list.IsEmpty()) list += L",";
  list += name;
}

// A row that is written back needs more than the script asked for: in a folder of files its id and its
// shape, elsewhere the measures that go with the shape.
String fieldsToUpdate(ITable* table, const ComPtr<IFeatureClass>& features, String names) {
  ComPtr<IWorkspace> workspace;
  qiroWorkspaceType type = qiroLocalDatabaseWorkspace;
  const String shape = shapeFieldOf(features);
  if (const auto dataset = query<IDataset>(table)) dataset->get_Workspace(workspace.out());
  if (workspace) workspace->get_Type(&type);
  if (type == qiroFileSystemWorkspace) {
    addName(names, shape);
    addName(names, idFieldOf(table));
    return names;
  }
  ComPtr<IFields> fields;
  if (!features || names.FindNoCase(shape.view()) < 0 || FAILED(table->get_Fields(fields.out())))
    return names;
  for (const ComPtr<IField>& field : elementsOf(fields)) {
    BString name;
    if (!GPFunctionBase::IsGeometryAttribute(field.get(), shape)) continue;
    field->get_Name(name.out());
    addName(names, name.c_str());
  }
  return names;
}

// A layer with a join. Rows are written to its first table, and only those that it shows.
struct JoinedRows {
  ComPtr<ITable> table;
  ComPtr<IQueryFilter> filter;

  // For the first table.
  HRESULT choose(ComPtr<IQueryFilter>& chosen) const {
    ComPtr<ISelectionSet> shown;
    RETURN_IF_FAILED(
        table->Select(filter.get(), qiroSelectionTypeIDSet, qiroSelectionOptionNormal, nullptr, shown.out()));
    chosen.reset();
    return answer(
        [&] { return query<IFilterFIDSet>(needFilter(chosen))->putref_FIDSet(idSetOf(shown.get()).get()); });
  }
};

// The table behind the value; of features also what their shapes are like.
HRESULT decodeValue(const CursorQuery& query, IGPUtilities* utilities, IGPEnvironmentManager* environments,
                    RowsKind& kind, ComPtr<ITable>& table, ComPtr<IFeatureClass>& features,
                    ComPtr<IQueryFilter>& filter, std::optional<JoinedRows>& joined) {
  if (SUCCEEDED(utilities->DecodeFeatureLayer(query.value.get(), features.out(), filter.out())) && features) {
    table = qiro::query<ITable>(features);
    if (const auto layer = qiro::query<IGPFeatureLayer>(query.value))
      layer->get_FieldInfo(kind.fieldInfo.out());
    features->get_ShapeType(&kind.geometryType);
    RETURN_IF_FAILED(FeatureClassHasZM(features.get(), &kind.hasZ, &kind.hasM));
    kind.defaultZ = VertexAttributes(features.get(), environments).mayLackZ()
                        ? std::numeric_limits<double>::quiet_NaN()
                        : GetDefaultZ(environments, features.get());
    const auto dataset = qiro::query<IGeoDataset>(features);
    if (dataset && !query.reference) dataset->get_SpatialReference(kind.reference.out());
  } else {
    RETURN_IF_FAILED(utilities->DecodeTableView(query.value.get(), table.out(), filter.out()));
    if (const auto view = qiro::query<IGPTableView>(query.value)) view->get_FieldInfo(kind.fieldInfo.out());
  }
  if (query.reference) kind.reference = query.reference;
  if (!table) return E_FAIL;
  if (kind.purpose != RowPurpose::search) {
    if (qiro::query<IRelQueryTable>(table)) {
      joined = JoinedRows{table, filter};
      RETURN_IF_FAILED(joined->choose(filter));
      table = tablesIn(table).front();
    }
    features = qiro::query<IFeatureClass>(table);
  }
  return table->get_Fields(kind.fields.out());
}

// Which fields a filter has read; none for all of them.
std::vector<bool> fieldsRead(const NamedFields& named, IFields& fields, IQueryFilter* filter) {
  const std::vector<std::int32_t> asked = named.list(told(filter, &IQueryFilter::get_SubFields));
  if (asked.empty()) return {};
  std::vector<bool> read(static_cast<std::size_t>(told(&fields, &IFields::get_FieldCount)));
  for (const std::int32_t field : asked) read[static_cast<std::size_t>(field)] = true;
  return read;
}

void limitFields(const CursorQuery& query, bool update, ITable* table, const NamedFields& named,
                 const ComPtr<IFeatureClass>& features, ComPtr<IQueryFilter>& filter) {
  const std::vector<std::int32_t> asked = named.list(query.fields);
  if (asked.empty()) return;  // for all
  String names = update ? fieldsToUpdate(table, features, named.listOf(asked)) : idFieldOf(table);
  if (!update) {
    addName(names, named.listOf(asked));
    // Rows can only be sorted by what is read.
    for (const NamedFields::Ordered& each : named.order(query.sort))
      addName(names, named.listOf({each.field}));
  }
  check(needFilter(filter)->put_SubFields(names));
}

HRESULT limit(const CursorQuery& query, bool update, ITable* table, const NamedFields& named,
              const ComPtr<ISpatialReference>& reference, const ComPtr<IFeatureClass>& features,
              ComPtr<IQueryFilter>& filter) {
  if (!query.where.IsEmpty()) {
    const String shown = told(filter, &IQueryFilter::get_WhereClause);
    RETURN_IF_FAILED(answer([&] {
      check(needFilter(filter)->put_WhereClause(String(bothConditions(shown.str(), query.where.str()))));
    }));
  }
  if (query.area && features) {
    ComPtr<IQueryFilter> inArea;
    RETURN_IF_FAILED(UpdateQueryFilterByAOIEx(features.get(), filter.get(),
                                              qiro::query<IGeometry>(query.area).get(), inArea.out()));
    filter = inArea;
  }
  RETURN_IF_FAILED(answer([&] { limitFields(query, update, table, named, features, filter); }));
  if (features && reference)
    needFilter(filter)->putref_OutputSpatialReference(shapeFieldOf(features), reference.get());
  return S_OK;
}

HRESULT tellCode(IGPUtilities* utilities, Message code, HRESULT hr) {
  const auto service = query<IGPErrorService>(utilities);
  if (service) service->ReportByCode(qiroGPMessageTypeError, code);
  return hr;
}

using OpenCursor = std::function<HRESULT(ICursor** cursor)>;

// Chooses its rows with the first one that is wanted: others may write until then.
class ChosenLater final : public Object<ICursor> {
 public:
  using Choose = std::function<HRESULT(ComPtr<ICursor>& rows)>;

  // `rows`: tell the fields until then.
  ChosenLater(ComPtr<ICursor> rows, Choose choose) : rows_(std::move(rows)), choose_(std::move(choose)) {}

  HRESULT get_Fields(IFields** fields) override { return rows_->get_Fields(fields); }
  HRESULT FindField(const wchar_t* name, std::int32_t* index) override {
    return rows_->FindField(name, index);
  }
  HRESULT NextRow(IRow** row) override {
    if (choose_) {
      const ConditionTime same(readAt_);
      RETURN_IF_FAILED(choose_(rows_));
      choose_ = nullptr;
    }
    return rows_->NextRow(row);
  }
  HRESULT UpdateRow(IRow* row) override { return rows_->UpdateRow(row); }
  HRESULT DeleteRow() override { return rows_->DeleteRow(); }
  HRESULT InsertRow(IRowBuffer*, VARIANT*) override { return E_NOTIMPL; }
  HRESULT Flush() override { return rows_->Flush(); }

 private:
  ComPtr<ICursor> rows_;
  Choose choose_;  // null once they are chosen
  const ConditionTime::Moment readAt_ = ConditionTime::now();
};

// `openAgain`: null where nobody else changes these rows.
HRESULT sortRows(const String& order, const NamedFields& named, IQueryFilter* filter, IGPUtilities* utilities,
                 OpenCursor openAgain, OpenedRows::Source& rows) {
  const auto sorter = create<ITableSort>(CLSID_TableSort);
  if (!sorter) return E_FAIL;
  HRESULT hr = sorter->putref_Table(rows.table.get());
  if (FAILED(hr)) return tellCode(utilities, kNoTableToSort, hr);
  if (filter) RETURN_IF_FAILED(sorter->putref_QueryFilter(filter));

  RETURN_IF_FAILED(answer([&] {
    std::vector<std::int32_t> fields;
    for (const NamedFields::Ordered& each : named.order(order)) {
      const String name = named.listOf({each.field});
      fields.push_back(each.field);
      check(sorter->put_Ascending(name, each.isDescending ? VARIANT_FALSE : VARIANT_TRUE));
      check(sorter->put_CaseSensitive(name, VARIANT_TRUE));
    }
    check(sorter->put_Fields(named.listOf(fields)));
  }));
  const auto sort = [sorter, openAgain = std::move(openAgain)](ComPtr<ICursor>& chosen) {
    if (openAgain) RETURN_IF_FAILED(openAgain(chosen.out()));
    RETURN_IF_FAILED(sorter->putref_Cursor(chosen.get()));
    const HRESULT sorted = sorter->Sort(nullptr);
    if (sorted == E_OUTOFMEMORY)
      tellCode(create<IGPUtilities>(CLSID_GPUtilities).get(), kOutOfMemory, sorted);
    RETURN_IF_FAILED(sorted);
    return sorter->get_Rows(chosen.out());
  };
  rows.cursor = ComPtr<ICursor>(make<ChosenLater>(rows.cursor, sort));
  return rows.areChosenLater = true, S_OK;
}

// What rows to change must go on to fulfil.
ComPtr<IQueryFilter> conditionOf(const ComPtr<IQueryFilter>& filter) {
  const auto condition = create<IQueryFilter>(CLSID_QueryFilter);
  condition->put_WhereClause(told(filter, &IQueryFilter::get_WhereClause));
  return condition;
}

// Rows that the script will have store themselves: they are its own from here on, as those of update cursors.
HRESULT openToStore(ITable& table, IQueryFilter& filter, bool selected, ICursor** cursor) {
  if (!selected) return table.Update(&filter, VARIANT_FALSE, cursor);
  ComPtr<ISelectionSet> selection;
  RETURN_IF_FAILED(
      table.Select(&filter, qiroSelectionTypeIDSet, qiroSelectionOptionNormal, nullptr, selection.out()));
  const auto updating = query<ISelectionSetUpdate>(selection);
  return updating ? updating->Update(&filter, VARIANT_FALSE, cursor) : E_NOINTERFACE;
}

// To read, or to change.
HRESULT openAsked(const CursorQuery& query, IGPUtilities* utilities, const RowsKind& kind,
                  const ComPtr<IFeatureClass>& features, ComPtr<IQueryFilter> filter,
                  const std::optional<JoinedRows>& joined, OpenedRows::Source& rows) {
  const bool update = kind.purpose == RowPurpose::update;
  const NamedFields named(*kind.fields, told(qiro::query<IDataset>(rows.table), &IDataset::get_Name));
  RETURN_IF_FAILED(limit(query, update, rows.table.get(), named, kind.reference, features, filter));
  // The rows that a join shows are no selection of somebody's: they are written as those of a plain table.
  const bool selected = HasSelection(rows.table.get(), joined ? nullptr : filter.get());
  constexpr VARIANT_BOOL recycling = VARIANT_FALSE;  // scripts may keep the shapes of rows
  rows.access =
      selected || (update && !query.sort.IsEmpty()) ? RowAccess::byItself : RowAccess::throughCursor;
  // Nobody else may change rows between the look at them and what is written back. Those that store
  // themselves would also be written to the disk one by one.
  if (update) rows.transactions = startCursorTransaction(qiro::query<IDataset>(rows.table).get());
  const auto search = [table = rows.table, filter, selected](ICursor** cursor) {
    return selected ? GetTableSearchCursor(table.get(), filter.get(), nullptr, recycling, cursor)
                    : table->Search(filter.get(), recycling, cursor);
  };
  const auto openToUpdate = [table = rows.table, access = rows.access, selected](ComPtr<IQueryFilter>& chosen,
                                                                                 ICursor** cursor) {
    if (access == RowAccess::throughCursor) return table->Update(chosen.get(), recycling, cursor);
    needFilter(chosen)->put_SubFields(L"*");
    return openToStore(*table, *chosen, selected, cursor);
  };
  const auto chooseShown = [openToUpdate, asked = query, joined, table = rows.table, named, features,
                            reference = kind.reference](ICursor** cursor) {
    ComPtr<IQueryFilter> shown;
    RETURN_IF_FAILED(joined->choose(shown));
    RETURN_IF_FAILED(limit(asked, true, table.get(), named, reference, features, shown));
    return openToUpdate(shown, cursor);
  };
  RETURN_IF_FAILED(update ? openToUpdate(filter, rows.cursor.out()) : search(rows.cursor.out()));
  RETURN_IF_FAILED(answer([&] { rows.asked = fieldsRead(named, *kind.fields, filter.get()); }));
  const OpenCursor again = !update ? OpenCursor(search) : joined ? OpenCursor(chooseShown) : nullptr;
  if (!query.sort.IsEmpty())
    return sortRows(query.sort, named, (update ? conditionOf(filter) : filter).get(), utilities, again, rows);
  rows.areChosenLater = update && joined;
  if (rows.areChosenLater)
    rows.cursor = ComPtr<ICursor>(
        make<ChosenLater>(rows.cursor, [again](ComPtr<ICursor>& chosen) { return again(chosen.out()); }));
  return S_OK;
}

// What the rows come from, with their kind.
HRESULT openSource(RowPurpose purpose, const CursorQuery& query, IGPUtilities* utilities,
                   IGPEnvironmentManager* environments, RowsKind& kind, OpenedRows::Source& rows) {
  ComPtr<IFeatureClass> features;
  ComPtr<IQueryFilter> filter;  // may stay null
  std::optional<JoinedRows> joined;
  if (!utilities || !query.value) return E_FAIL;
  kind.purpose = purpose;
  RETURN_IF_FAILED(answer([&] { kind.transformations = transformationsIn(environments); }));
  RETURN_IF_FAILED(decodeValue(query, utilities, environments, kind, rows.table, features, filter, joined));
  RETURN_IF_FAILED(
      answer([&] { rows.warning = toldOfReplaced(told(filter, &IFilterFIDSet::get_FIDSet).get()); }));
  if (purpose != RowPurpose::search) rows.edits = EditBracket(utilities, rows.table.get());
  if (purpose != RowPurpose::insert) return openAsked(query, utilities, kind, features, filter, joined, rows);
  rows.transactions = startCursorTransaction(qiro::query<IDataset>(rows.table).get());
  return rows.table->Insert(VARIANT_FALSE, rows.cursor.out());
}

}  // namespace

std::vector<std::string> transformationsIn(IGPEnvironmentManager* settings) {
  const String names = GPFunctionBase::GetStringEnv(settings, GPEnvConstants::c_geographicTransformations);
  return names.IsEmpty() ? ChosenTransformations::current() : transformationsNamed(names.view());
}

HRESULT openRows(RowPurpose purpose, const CursorQuery& query, IGPUtilities* utilities,
                 IGPEnvironmentManager* environments, std::unique_ptr<OpenedRows>& rows) {
  RowsKind kind;
  OpenedRows::Source source;
  RETURN_IF_FAILED(openSource(purpose, query, utilities, environments, kind, source));
  rows = std::make_unique<OpenedRows>(std::move(kind), std::move(source));
  return S_OK;
}

}  // namespace qiro
