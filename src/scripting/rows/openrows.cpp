#include "qiro/scripting/openrows.h"

#include <algorithm>
#include <functional>
#include <limits>
#include <memory>
#include <optional>
#include <utility>

#include "platform/com/createinstance.h"
#include "platform/com/elements.h"
#include "platform/geodatabase/condition.h"
#include "platform/geodatabase/conditiontime.h"
#include "platform/geodatabase/deletedmeanwhile.h"
#include "platform/geodatabase/filter.h"
#include "platform/geodatabase/idset.h"
#include "platform/geodatabase/joinedtable.h"
#include "platform/geodatabase/meantfield.h"
#include "platform/geodatabase/replaceddata.h"
#include "platform/geodatabase/tableview.h"
#include "platform/geodatabase/workspace.h"
#include "platform/geometry/chosentransformations.h"
#include "platform/gp/layervalues.h"
#include "platform/text/errortext.h"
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

void addCondition(ComPtr<IQueryFilter>& filter, const String& condition) {
  const String shown = told(filter, &IQueryFilter::get_WhereClause);
  check(needFilter(filter)->put_WhereClause(String(bothConditions(shown.str(), condition.str()))));
}

void addName(String& list, const String& name) {
  if (name.IsEmpty()) return;
  if (!list.IsEmpty()) list += L",";
  list += name;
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

HRESULT tellCode(IGPUtilities* utilities, Message code, HRESULT hr) {
  const auto service = query<IGPErrorService>(utilities);
  if (service) service->ReportByCode(qiroGPMessageTypeError, code);
  return hr;
}

using OpenCursor = std::function<HRESULT(ICursor** cursor)>;

// Chooses its rows with the first one that is wanted: others may write until then.
class ChosenLater final : public Object<ICursor, ITakenRows> {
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
  bool IsDeleted(std::int64_t row) override {
    const auto taken = query<ITakenRows>(rows_);
    return taken && taken->IsDeleted(row);
  }
  void GoBackTo(std::int64_t row) override {
    if (const auto taken = query<ITakenRows>(rows_)) taken->GoBackTo(row);
  }

 private:
  ComPtr<ICursor> rows_;
  Choose choose_;  // null once they are chosen
  const ConditionTime::Moment readAt_ = ConditionTime::now();
};

// Rows that the script will have store themselves: they are its own from here on, as those of update cursors.
HRESULT openToStore(ITable& table, IQueryFilter& filter, bool selected, ICursor** cursor) {
  if (!selected) return table.Update(&filter, VARIANT_FALSE, cursor);
  ComPtr<ISelectionSet> selection;
  RETURN_IF_FAILED(
      table.Select(&filter, qiroSelectionTypeIDSet, qiroSelectionOptionNormal, nullptr, selection.out()));
  const auto updating = query<ISelectionSetUpdate>(selection);
  return updating ? updating->Update(&filter, VARIANT_FALSE, cursor) : E_NOINTERFACE;
}

// From what a script asks for to an open cursor. Cursors that choose their rows later keep a copy.
class Opening {
 public:
  Opening(RowPurpose purpose, CursorQuery query, IGPUtilities* utilities)
      : query_(std::move(query)), utilities_(utilities) {
    kind_.purpose = purpose;
  }

  HRESULT open(IGPEnvironmentManager* environments, OpenedRows::Source& rows) {
    if (!utilities_ || !query_.value) return E_FAIL;
    RETURN_IF_FAILED(answer([&] { kind_.transformations = transformationsIn(environments); }));
    RETURN_IF_FAILED(decodeValue(environments));
    RETURN_IF_FAILED(
        answer([&] { rows.warning = toldOfReplaced(told(filter_, &IFilterFIDSet::get_FIDSet).get()); }));
    rows.table = table_;
    if (kind_.purpose != RowPurpose::search) rows.edits = EditBracket(utilities_.get(), table_.get());
    if (kind_.purpose != RowPurpose::insert) return openAsked(rows);
    rows.transactions = startCursorTransaction(query<IDataset>(table_).get());
    return table_->Insert(VARIANT_FALSE, rows.cursor.out());
  }
  const RowsKind& kind() const { return kind_; }

 private:
  bool updates() const { return kind_.purpose == RowPurpose::update; }
  String idField() const { return told(table_, &ITable::get_OIDFieldName); }
  String shapeField() const { return told(features_, &IFeatureClass::get_ShapeFieldName); }

  // The table behind the value; of features also what their shapes are like.
  HRESULT decodeValue(IGPEnvironmentManager* environments) {
    IGPValue* const value = query_.value.get();
    // New rows have nothing to do with those that are selected.
    IQueryFilter** const chosen = kind_.purpose == RowPurpose::insert ? nullptr : filter_.out();
    if (SUCCEEDED(utilities_->DecodeFeatureLayer(value, features_.out(), chosen)) && features_) {
      table_ = query<ITable>(features_);
      features_->get_ShapeType(&kind_.geometryType);
      RETURN_IF_FAILED(FeatureClassHasZM(features_.get(), &kind_.hasZ, &kind_.hasM));
      kind_.defaultZ = VertexAttributes(features_.get(), environments).mayLackZ()
                           ? std::numeric_limits<double>::quiet_NaN()
                           : GetDefaultZ(environments, features_.get());
      const auto dataset = query<IGeoDataset>(features_);
      if (dataset && !query_.reference) dataset->get_SpatialReference(kind_.reference.out());
    } else {
      RETURN_IF_FAILED(utilities_->DecodeTableView(value, table_.out(), chosen));
      takeErrorText();  // that it has no features
    }
    // A table view may show features, and a layer is one, too.
    if (const auto view = query<IGPTableView>(value)) view->get_FieldInfo(kind_.fieldInfo.out());
    if (query_.reference) kind_.reference = query_.reference;
    if (!table_) return E_FAIL;
    if (kind_.purpose != RowPurpose::search) {
      if (query<IRelQueryTable>(table_)) {
        joined_ = JoinedRows{table_, filter_};
        RETURN_IF_FAILED(table_->get_Fields(kind_.joined.out()));
        RETURN_IF_FAILED(answer([&] { leaveToJoin(); }));
        if (chosen) RETURN_IF_FAILED(joined_->choose(filter_));
        table_ = tablesIn(table_).front();
      }
      features_ = query<IFeatureClass>(table_);
    }
    return table_->get_Fields(kind_.fields.out());
  }

  // A condition on the other tables. One on the first stays with its rows, which must go on to fulfil it.
  void leaveToJoin() {
    const auto own = told(tablesIn(table_).front(), &ITable::get_Fields);
    const auto ownCount = std::ranges::count_if(elementsOf(own), [](const ComPtr<IField>& field) {
      return told(field, &IField::get_Type) != qiroFieldTypeRaster;
    });
    const NamedFields shown(*kind_.joined);
    bool asksOthers = false;
    store::forEachPart(store::parsedCondition(query_.where.view()), [&](const store::Expression& part) {
      if (part.kind == store::Expression::Kind::column)
        asksOthers |= shown.find(String(store::dotted(part.name))) >= ownCount;
    });
    if (asksOthers) addCondition(joined_->filter, std::exchange(query_.where, {}));
  }

  qiroWorkspaceType workspaceType() const {
    const auto workspace = told(query<IDataset>(table_), &IDataset::get_Workspace);
    return workspace ? told(workspace, &IWorkspace::get_Type) : qiroLocalDatabaseWorkspace;
  }

  // A row that is written back needs more than the script asked for: in a folder of files its id and its
  // shape, elsewhere the measures that go with the shape.
  String fieldsToUpdate(String names) const {
    const String shape = shapeField();
    if (workspaceType() == qiroFileSystemWorkspace) {
      addName(names, shape);
      addName(names, idField());
      return names;
    }
    ComPtr<IFields> fields;
    if (!features_ || names.FindNoCase(shape.view()) < 0 || FAILED(table_->get_Fields(fields.out())))
      return names;
    for (const ComPtr<IField>& field : elementsOf(fields)) {
      BString name;
      if (!GPFunctionBase::IsGeometryAttribute(field.get(), shape)) continue;
      field->get_Name(name.out());
      addName(names, name.c_str());
    }
    return names;
  }

  void limitFields(ComPtr<IQueryFilter>& filter) const {
    const std::vector<std::int32_t> asked = named_->list(query_.fields);
    if (asked.empty()) return;  // for all
    String names = updates() ? fieldsToUpdate(named_->listOf(asked)) : idField();
    if (!updates()) {
      addName(names, named_->listOf(asked));
      // Rows can only be sorted by what is read.
      for (const NamedFields::Ordered& each : named_->order(query_.sort))
        addName(names, named_->listOf({each.field}));
    }
    check(needFilter(filter)->put_SubFields(names));
  }

  // To what the script asks for.
  HRESULT limit(ComPtr<IQueryFilter>& filter) const {
    if (!query_.where.IsEmpty()) RETURN_IF_FAILED(answer([&] { addCondition(filter, query_.where); }));
    if (query_.area && features_) {
      ComPtr<IQueryFilter> inArea;
      RETURN_IF_FAILED(UpdateQueryFilterByAOIEx(features_.get(), filter.get(),
                                                query<IGeometry>(query_.area).get(), inArea.out()));
      filter = inArea;
    }
    RETURN_IF_FAILED(answer([&] { limitFields(filter); }));
    if (features_ && kind_.reference)
      needFilter(filter)->putref_OutputSpatialReference(shapeField(), kind_.reference.get());
    return S_OK;
  }

  HRESULT search(ICursor** cursor) const {
    return isSelected_ ? GetTableSearchCursor(table_.get(), filter_.get(), nullptr, kRecycling, cursor)
                       : table_->Search(filter_.get(), kRecycling, cursor);
  }
  HRESULT openToUpdate(ComPtr<IQueryFilter>& chosen, ICursor** cursor) const {
    if (access_ == RowAccess::throughCursor) return table_->Update(chosen.get(), kRecycling, cursor);
    needFilter(chosen)->put_SubFields(L"*");
    return openToStore(*table_, *chosen, isSelected_, cursor);
  }
  // What a join shows by now.
  HRESULT openShown(ICursor** cursor) const {
    ComPtr<IQueryFilter> shown;
    RETURN_IF_FAILED(joined_->choose(shown));
    RETURN_IF_FAILED(limit(shown));
    return openToUpdate(shown, cursor);
  }

  // To read, or to change.
  HRESULT openAsked(OpenedRows::Source& rows) {
    named_.emplace(*kind_.fields, told(query<IDataset>(table_), &IDataset::get_Name));
    RETURN_IF_FAILED(limit(filter_));
    // The rows that a join shows are no selection of somebody's: they are written as those of a plain table.
    isSelected_ = HasSelection(table_.get(), joined_ ? nullptr : filter_.get());
    const bool isSorted = !query_.sort.IsEmpty();
    access_ = isSelected_ || (updates() && isSorted) ? RowAccess::byItself : RowAccess::throughCursor;
    rows.access = access_;
    // Nobody else may change rows between the look at them and what is written back. Those that store
    // themselves would also be written to the disk one by one.
    if (updates()) rows.transactions = startCursorTransaction(query<IDataset>(table_).get());
    RETURN_IF_FAILED(updates() ? openToUpdate(filter_, rows.cursor.out()) : search(rows.cursor.out()));
    RETURN_IF_FAILED(answer([&] { rows.asked = fieldsRead(); }));
    if (isSorted) return sort(rows);
    rows.areKept = !updates() && workspaceType() == qiroRemoteDatabaseWorkspace;
    rows.areChosenLater = updates() && joined_;
    if (rows.areChosenLater)
      rows.cursor = ComPtr<ICursor>(make<ChosenLater>(
          rows.cursor, [again = again()](ComPtr<ICursor>& chosen) { return again(chosen.out()); }));
    return S_OK;
  }

  // Which fields the filter has read; none for all of them.
  std::vector<bool> fieldsRead() const {
    const std::vector<std::int32_t> asked = named_->list(told(filter_, &IQueryFilter::get_SubFields));
    if (asked.empty()) return {};
    std::vector<bool> read(static_cast<std::size_t>(told(kind_.fields, &IFields::get_FieldCount)));
    for (const std::int32_t field : asked) read[static_cast<std::size_t>(field)] = true;
    return read;
  }

  // Opens the rows once more; null where nobody else changes them.
  OpenCursor again() const {
    if (!updates()) return [opening = *this](ICursor** cursor) { return opening.search(cursor); };
    if (joined_) return [opening = *this](ICursor** cursor) { return opening.openShown(cursor); };
    return nullptr;
  }

  // What the rows must go on to fulfil.
  ComPtr<IQueryFilter> conditionToSort() const {
    if (!updates()) return filter_;
    const auto condition = create<IQueryFilter>(CLSID_QueryFilter);
    condition->put_WhereClause(told(filter_, &IQueryFilter::get_WhereClause));
    return condition;
  }

  HRESULT sort(OpenedRows::Source& rows) const {
    const auto sorter = create<ITableSort>(CLSID_TableSort);
    if (!sorter) return E_FAIL;
    HRESULT hr = sorter->putref_Table(table_.get());
    if (FAILED(hr)) return tellCode(utilities_.get(), kNoTableToSort, hr);
    if (const auto filter = conditionToSort()) RETURN_IF_FAILED(sorter->putref_QueryFilter(filter.get()));

    RETURN_IF_FAILED(answer([&] {
      std::vector<std::int32_t> fields;
      for (const NamedFields::Ordered& each : named_->order(query_.sort)) {
        const String name = named_->listOf({each.field});
        fields.push_back(each.field);
        check(sorter->put_Ascending(name, each.isDescending ? VARIANT_FALSE : VARIANT_TRUE));
        check(sorter->put_CaseSensitive(name, VARIANT_TRUE));
      }
      check(sorter->put_Fields(named_->listOf(fields)));
    }));
    const auto sort = [sorter, again = again()](ComPtr<ICursor>& chosen) {
      if (again) RETURN_IF_FAILED(again(chosen.out()));
      RETURN_IF_FAILED(sorter->putref_Cursor(chosen.get()));
      const HRESULT sorted = sorter->Sort(nullptr);
      if (sorted == E_OUTOFMEMORY)
        tellCode(create<IGPUtilities>(CLSID_GPUtilities).get(), kOutOfMemory, sorted);
      RETURN_IF_FAILED(sorted);
      return sorter->get_Rows(chosen.out());
    };
    rows.cursor = ComPtr<ICursor>(make<ChosenLater>(rows.cursor, sort));
    rows.areChosenLater = true, rows.areKept = !updates();
    return S_OK;
  }

  static constexpr VARIANT_BOOL kRecycling = VARIANT_FALSE;  // scripts may keep the shapes of rows

  CursorQuery query_;
  const ComPtr<IGPUtilities> utilities_;
  RowsKind kind_;
  ComPtr<ITable> table_;              // the first one of a join, where rows are written
  ComPtr<IFeatureClass> features_;    // the same; null for a table
  ComPtr<IQueryFilter> filter_;       // may stay null
  std::optional<JoinedRows> joined_;  // where rows are written
  std::optional<NamedFields> named_;
  bool isSelected_ = false;
  RowAccess access_ = RowAccess::insert;
};

}  // namespace

std::vector<std::string> transformationsIn(IGPEnvironmentManager* settings) {
  const String names = GPFunctionBase::GetStringEnv(settings, GPEnvConstants::c_geographicTransformations);
  return names.IsEmpty() ? ChosenTransformations::current() : transformationsNamed(names.view());
}

HRESULT openRows(RowPurpose purpose, const CursorQuery& query, IGPUtilities* utilities,
                 IGPEnvironmentManager* environments, std::unique_ptr<OpenedRows>& rows) {
  Opening opening(purpose, query, utilities);
  OpenedRows::Source source;
  RETURN_IF_FAILED(opening.open(environments, source));
  rows = std::make_unique<OpenedRows>(opening.kind(), std::move(source));
  return S_OK;
}

}  // namespace qiro
