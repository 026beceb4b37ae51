// Rows in order: by several fields, each up or down.
#include <algorithm>
#include <functional>
#include <map>
#include <numeric>

#include "platform/com/createinstance.h"
#include "platform/com/writtendate.h"
#include "platform/geodatabase/meantfield.h"
#include "platform/geodatabase/slowcaller.h"
#include "platform/geodatabase/store/sortedrows.h"
#include "platform/geodatabase/store/valueorder.h"
#include "platform/geodatabase/table/cursorobject.h"
#include "platform/geodatabase/table/tableobject.h"
#include "platform/text/told.h"

namespace qiro {
namespace {

// The defaults apply to fields that nobody made a choice for: ascending, without regard to case.
// The index stays -1 until sortFields sets it.
struct SortField {
  std::int32_t index = -1;
  bool ascending = true;
  bool caseSensitive = false;
};

// Rows that are kept in memory, for cursors whose rows cannot be fetched again.
class RowsInMemory final : public Object<ICursor> {
 public:
  RowsInMemory(ComPtr<IFields> fields, std::vector<ComPtr<IRow>> rows)
      : fields_(std::move(fields)), rows_(std::move(rows)) {}
  HRESULT get_Fields(IFields** fields) override { return fields_.copyTo(fields); }
  HRESULT FindField(const wchar_t* name, std::int32_t* index) override {
    return fields_->FindField(name, index);
  }
  HRESULT NextRow(IRow** row) override {
    if (!row) return E_POINTER;
    *row = nullptr;
    // At the end the row stays null and the position does not move, so further calls keep
    // answering S_FALSE.
    return next_ == rows_.size() ? S_FALSE : rows_[next_++].copyTo(row);
  }
  HRESULT UpdateRow(IRow* row) override { return row ? row->Store() : E_POINTER; }
  // Means the row handed out last, which stands one before the position. Before the first NextRow
  // there is none.
  HRESULT DeleteRow() override { return next_ == 0 ? E_FAIL : rows_[next_ - 1]->Delete(); }
  HRESULT InsertRow(IRowBuffer*, VARIANT*) override { return E_NOTIMPL; }
  HRESULT Flush() override { return S_OK; }

 private:
  ComPtr<IFields> fields_;
  std::vector<ComPtr<IRow>> rows_;
  std::size_t next_ = 0;
};

// The setters only record what is wanted; Sort reads all rows and builds the finished cursor, and
// get_Rows hands that out. A setter called after Sort therefore changes nothing until Sort runs
// again.
class TableSort final : public Object<ITableSort> {
 public:
  HRESULT putref_Table(ITable* table) override {
    table_ = table;
    return S_OK;
  }
  HRESULT putref_Cursor(ICursor* cursor) override {
    cursor_ = cursor;
    return S_OK;
  }
  HRESULT putref_QueryFilter(IQueryFilter* filter) override {
    filter_ = filter;
    return S_OK;
  }
  HRESULT put_Fields(const wchar_t* names) override {
    return answer([&] { order_ = names; });
  }
  // The choice is stored as a function and applied in Sort, so it may come before the table, the
  // cursor or the fields are set. Choices run in the order of the calls: for the same field the
  // later one wins.
  HRESULT put_Ascending(const wchar_t* field, VARIANT_BOOL ascending) override {
    return choose(field, [ascending](SortField& each) { each.ascending = ascending; });
  }
  HRESULT put_CaseSensitive(const wchar_t* field, VARIANT_BOOL sensitive) override {
    return choose(field, [sensitive](SortField& each) { each.caseSensitive = sensitive; });
  }

  HRESULT Sort(ITrackCancel*) override {
    if (!cursor_ && !table_) return reportError(E_UNEXPECTED, L"There is nothing to sort.");
    return answer([&] {
      const ReadsOn readsOn;
      // A given cursor goes before the table, and the filter is then not used for reading. The
      // table still matters, because sortedRows uses it to recognise its own rows.
      ComPtr<ICursor> rows = cursor_;
      if (!rows) check(table_->Search(filter_.get(), VARIANT_FALSE, rows.out()));
      sorted_ = sortedRows(*rows);
    });
  }
  // Each call hands out the same cursor, so a second caller goes on where the first one stopped.
  HRESULT get_Rows(ICursor** rows) override {
    if (!sorted_) return reportError(E_UNEXPECTED, L"The rows are not sorted yet.");
    return sorted_.copyTo(rows);
  }

 private:
  using Choice = std::function<void(SortField&)>;
  // The keys stand in the order of the sort fields. An entry carries either an id, by which its
  // row can be had again, or the row itself with `id` left at noId.
  struct Entry {
    std::vector<Variant> keys;
    std::int64_t id = store::noId;
    ComPtr<IRow> row;
  };

  HRESULT choose(const wchar_t* fields, Choice choice) {
    return answer([&] { choices_.emplace_back(fields, std::move(choice)); });
  }
  // Turns the names into indexes of the cursor's fields, since the keys are read from its rows.
  std::vector<SortField> sortFields(ICursor& rows) {
    ComPtr<IFields> shown;
    check(rows.get_Fields(shown.out()));
    const NamedFields named(*shown, told(query<IDataset>(table_), &IDataset::get_Name));
    // Collected by index, so choices made under different spellings of one field meet in one
    // place. A choice for a field that is not sorted by is simply never read.
    std::map<std::int32_t, SortField> chosen;
    for (const auto& [fields, choice] : choices_)
      for (const std::int32_t index : named.list(fields)) choice(chosen[index]);
    std::vector<SortField> result;
    for (const std::int32_t index : named.list(order_)) {
      result.push_back(chosen[index]);
      // Entries that the map created on demand still hold -1 here.
      result.back().index = index;
    }
    return result;
  }

  // Reads the cursor to its end, sorts the entries and picks the kind of cursor to give back: one
  // on the table if all rows can be had again, else one that holds the rows in memory.
  ComPtr<ICursor> sortedRows(ICursor& rows) {
    const std::vector<SortField> fields = sortFields(rows);
    auto* const own = dynamic_cast<TableObject*>(table_.get());
    const auto* const source = dynamic_cast<ReadCursor*>(&rows);
    const bool updating = source && source->isUpdating();
    // Others may write before the first row comes: who only reads has them all by then.
    std::unique_ptr<store::SortedRows> along;
    // From here on an entry's id may be the value that `keep` returns for the stored row, not the
    // object id; rowsOf passes these back to the same object.
    if (own && !updating) along = std::make_unique<store::SortedRows>(fieldsOf(*own));
    // Asked before the first row is read, so that changes made by others during the reading count
    // too.
    const auto asOf = own && updating ? own->store().changesOfOthers() : std::nullopt;
    std::vector<Entry> entries;
    ComPtr<IRow> row;
    HRESULT result = S_OK;
    while ((result = rows.NextRow(row.out())) == S_OK) {
      Entry entry;
      for (const SortField& field : fields)
        check(row->get_Value(field.index, entry.keys.emplace_back().out()));
      const auto ownRow = query<RowObject>(row);
      if (own && ownRow) entry.id = ownRow->id();
      // A row that cannot be read again is kept; cursors may show all rows through one object.
      if (entry.id == store::noId)
        entry.row = ownRow ? query<IRow>(ownRow->copy()) : row;
      else if (along)
        entry.id = along->keep(entry.id, [&](std::int32_t field) { return ownRow->cell(field); });
      entries.push_back(std::move(entry));
    }
    // The loop also ends on an error. S_FALSE passes as the normal end, and a failure throws
    // before a partial result is sorted.
    check(result);
    // Must come before the sorting, as it replaces written dates in the keys by numbers.
    if (own) takeDays(*own->info(), rows, fields, entries);
    // Stable, so rows with equal keys stay in the order in which the cursor gave them.
    std::ranges::stable_sort(entries, [&](const Entry& a, const Entry& b) {
      for (std::size_t i = 0; i < fields.size(); ++i) {
        const int order = compareValues(a.keys[i], b.keys[i], fields[i].caseSensitive);
        // For keys 3 and 5 the order is negative: ascending gives true and 3 comes first,
        // descending gives false. Equal keys move on to the next field, and full equality must
        // answer false for the sort to work.
        if (order != 0) return (order < 0) == fields[i].ascending;
      }
      return false;
    });
    const bool areKept =
        std::ranges::any_of(entries, [](const Entry& entry) { return entry.row.get() != nullptr; });
    // Without a table of this kind no entry ever received an id, so each one holds its row and the
    // memory cursor below has them all.
    if (own && !areKept) return rowsOf(*own, entries, source, asOf, std::move(along));
    std::vector<ComPtr<IRow>> kept;
    for (Entry& entry : entries) kept.push_back(std::move(entry.row));
    ComPtr<IFields> columns;
    check(rows.get_Fields(columns.out()));
    return make<RowsInMemory>(columns, std::move(kept));
  }

  // Days that text tables have like 17.01.2026 come in their own order, not in that of their letters.
  static void takeDays(const store::TableInfo& table, ICursor& rows, const std::vector<SortField>& by,
                       std::vector<Entry>& entries) {
    const auto shown = told(&rows, &ICursor::get_Fields);
    for (std::size_t key = 0; key < by.size(); ++key) {
      ComPtr<IField> field;
      check(shown->get_Field(by[key].index, field.out()));
      // The cursor may show fewer fields than the table or show them in another order, so the
      // field is looked up again by name.
      const std::int32_t at = table.meant(told(field, &IField::get_Name).view());
      if (at >= 0 && !table.fields[static_cast<std::size_t>(at)].writtenDate.empty()) takeDays(entries, key);
    }
  }
  // 3/5/2026 is 5 March as everywhere, unless others in the column show that the day comes first.
  static void takeDays(std::vector<Entry>& entries, std::size_t key) {
    // Gives nothing for values that are not text or not a date. To read the day first, slashes and
    // hyphens become dots: 3/5/2026 turns into 3.5.2026.
    const auto clockIn = [key](const Entry& entry, bool isDayFirst) -> std::optional<std::int64_t> {
      if (!entry.keys[key].isText()) return {};
      std::wstring text = entry.keys[key].text().str();
      if (isDayFirst) std::ranges::replace(text, L'/', L'.'), std::ranges::replace(text, L'-', L'.');
      const auto date = dateIn(text);
      return date ? std::optional(date->clock) : std::nullopt;
    };
    const auto datesBy = [&](bool isDayFirst) {
      return std::ranges::count_if(entries,
                                   [&](const Entry& each) { return clockIn(each, isDayFirst).has_value(); });
    };
    // A tie keeps the month first. With 17/1/2026 in the column, reading the day first yields one
    // more date, and then 3/5/2026 becomes 3 May as well.
    const bool isDayFirst = datesBy(true) > datesBy(false);
    // Texts that are no date keep their text as key.
    for (Entry& entry : entries)
      if (const auto clock = clockIn(entry, isDayFirst))
        entry.keys[key] = Variant(static_cast<double>(*clock));
  }

  std::vector<std::int32_t> fieldsOf(TableObject& table) const {
    // An empty list in a query means all fields. It is spelled out here, so a table of three
    // fields gives 0, 1, 2.
    std::vector<std::int32_t> fields = Search(table.info(), filter_.get()).query.fields;
    if (fields.empty())
      fields.resize(table.info()->fields.size()), std::iota(fields.begin(), fields.end(), 0);
    return fields;
  }

  // The rows of a table come as they were taken along. Those to change are read again in their order, and `asOf` tells
  // whether others have written since.
  ComPtr<ICursor> rowsOf(TableObject& table, const std::vector<Entry>& entries, const ReadCursor* source,
                         const std::optional<std::int64_t>& asOf, std::unique_ptr<store::SortedRows> along) {
    Search search(table.info(), filter_.get());
    // The new cursor takes over the filling of the one the rows were read from, instead of
    // starting from the present one.
    if (source) search.filling = source->filling();
    search.test.reset();  // they have passed it
    std::vector<std::int64_t> places;
    for (const Entry& entry : entries) places.push_back(entry.id);
    if (along) {
      along->comeIn(std::move(places));
      return make<ReadCursor>(ComPtr<TableObject>(&table), std::move(search), std::move(along));
    }
    search.query.order.clear();  // the condition stays
    search.query.box.reset();
    // The ids stand in sorted order, say 7, 2, 5, and `inOrderOfIds` makes the store keep to it.
    // That is why the filter's own order had to go.
    search.query.ids = std::move(places);
    search.query.inOrderOfIds = search.query.areKept = true;
    search.query.asOf = asOf;
    // Only an updating source gets here, as all others brought rows along; hence no recycling, and
    // updating on.
    return make<ReadCursor>(ComPtr<TableObject>(&table), std::move(search), false, true);
  }

  ComPtr<ITable> table_;
  ComPtr<ICursor> cursor_;
  ComPtr<IQueryFilter> filter_;
  String order_;
  std::vector<std::pair<String, Choice>> choices_;  // for the fields of these names
  ComPtr<ICursor> sorted_;
};
const ClassRegistration registration = registerClass<TableSort>(CLSID_TableSort, L"qiro.TableSort");

}  // namespace

}  // namespace qiro
