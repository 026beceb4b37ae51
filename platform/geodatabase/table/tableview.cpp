/*
 * Shows part of a table as a read-only table of its own, narrowed by fields, conditions and an
 * area, and with shapes whose z, m or reference may differ. viewOf wraps the table in a ViewStore
 * and opens it through a ViewPlace that knows no other dataset. Queries arrive in the view's field
 * numbers; inTable rewrites them for the table and adds the view's condition, and ViewReader
 * translates the cells back and tests the shapes. The list of places links both numberings; it is
 * fixed once the store is built and shared with the readers.
 */
#include "platform/geodatabase/tableview.h"

#include <algorithm>
#include <map>

#include "platform/geodatabase/condition.h"
#include "platform/geodatabase/store/growingtable.h"
#include "platform/geodatabase/store/outsidecondition.h"
#include "platform/geodatabase/store/shapeblob.h"
#include "platform/geodatabase/table/owndeletions.h"
#include "platform/geodatabase/table/tableobject.h"
#include "platform/geodatabase/workspace/workspaceobject.h"
#include "platform/geometry/coordinatesystem.h"
#include "platform/geometry/wkb.h"

namespace qiro {
namespace {

using store::Cell;
using store::TableInfo;

// The area that shapes must meet. Its test belongs to one reader: it is made anew for each.
struct Area {
  // Null when the view has no area; then there is no probe and no test.
  ComPtr<IGeometry> geometry;
  ComPtr<ISpatialReference> reference;  // of the rows

  std::optional<store::ShapeProbe> probe() const {
    if (!geometry) return {};
    return store::shapeProbe(geometry.get(), qiroSpatialRelIntersects, L"", reference.get());
  }
};

// Where the shown fields stand in the table. Readers may outlive their view.
using Places = std::shared_ptr<const std::vector<std::int32_t>>;

// The rows of the open table, with the view's places for its fields.
class ViewReader final : public store::RowReader {
 public:
  // `shape` is the field's number in the view, not in the table. `test` is null without an area,
  // and `fitted` is empty when shapes pass unchanged.
  ViewReader(std::unique_ptr<store::RowReader> rows, Places places, std::int32_t shape,
             std::unique_ptr<store::ShapeTest> test, std::optional<store::ShapeColumn> fitted)
      : rows_(std::move(rows)),
        places_(std::move(places)),
        shape_(shape),
        test_(std::move(test)),
        fitted_(std::move(fitted)) {}

  // Moves on until a row meets the area. Rows without a shape never do, so they vanish from a view
  // that has one.
  bool next() override {
    while (rows_->next()) {
      if (!test_) return true;
      const Cell shape = rows_->cell((*places_)[static_cast<std::size_t>(shape_)]);
      if (!shape.isNull() && test_->passes(shape.data)) return true;
    }
    return false;
  }
  std::int64_t id() override { return rows_->id(); }
  Cell cell(std::int32_t field) override {
    // With places 0, 3, 4 the view's field 1 is read from the table's field 3.
    const Cell cell = rows_->cell((*places_)[static_cast<std::size_t>(field)]);
    return fitted_ && field == shape_ && !cell.isNull() ? fittedShape(cell) : cell;
  }

 private:
  // Without the z and m that the view does not have.
  Cell fittedShape(const Cell& cell) {
    const store::ShapeBlob blob = store::readShapeBlob(cell.data);
    Shape shape;
    // Bytes that cannot be read as a shape are passed on unchanged instead of failing the row.
    if (!readWkb(blob.wkb, shape)) return cell;
    shape.setAware(fitted_->z, fitted_->m, false);
    bytes_.clear();
    // The extent goes into the header, so it is taken after z and m were adapted. The buffer is a
    // member that each call clears and fills again.
    store::appendShapeHeader(bytes_, blob.reference, shape.extent(), shape.type != qiroGeometryPoint);
    appendWkb(shape, bytes_);
    return Cell::bytes(bytes_);
  }

  const std::unique_ptr<store::RowReader> rows_;
  const Places places_;
  const std::int32_t shape_;
  const std::unique_ptr<store::ShapeTest> test_;
  const std::optional<store::ShapeColumn> fitted_;
  std::string bytes_;
};

// Answers for the view as a store would, but keeps no rows: reading, counting and the state of
// filling all come from the table behind it.
class ViewStore final : public store::TableStore, public store::GrowingTable {
 public:
  ViewStore(ComPtr<TableObject> table, const TableView& view)
      : table_(std::move(table)), whole_(table_->info()), area_{view.area, nullptr} {
    TableInfo shown = *whole_;
    // The copy keeps the table's name and other properties; only what depends on field positions
    // or subtypes is cleared and built again.
    shown.fields.clear();
    shown.subtypes.clear(), shown.subtypeField.clear();
    shown.oid = shown.shape = -1;
    std::vector<std::int32_t> places;
    std::map<std::int32_t, std::wstring> aliases;  // of the shown fields, by their places
    // Keyed by the position in the table. If a field is named twice, the first alias stays.
    for (const TableView::Field& field : view.fields) aliases.emplace(whole_->find(field.name), field.alias);
    for (std::int32_t i = 0; i < static_cast<std::int32_t>(whole_->fields.size()); ++i) {
      store::FieldInfo field = whole_->fields[static_cast<std::size_t>(i)];
      const auto named = aliases.find(i);
      // The object id and the shape are always shown, named or not. If a table has id, name,
      // shape, city and only city is named, the places are 0, 2, 3.
      if (!view.allFields && named == aliases.end() && i != whole_->oid && i != whole_->shape) continue;
      if (named != aliases.end() && !named->second.empty()) field.alias = named->second;
      if (i == whole_->oid) shown.oid = static_cast<std::int32_t>(places.size());
      if (i == whole_->shape) {
        // The field is not added yet, so the present size is the number it is about to get: 1 for
        // the shape in that example.
        shown.shape = static_cast<std::int32_t>(places.size());
        // This call also sets the area's reference and `fitted_`, which the readers need later.
        field.geometry = shapesOf(field.geometry.get(), view);
      }
      places.push_back(i);
      shown.fields.push_back(std::move(field));
    }
    places_ = std::make_shared<const std::vector<std::int32_t>>(std::move(places));
    info_ = std::make_shared<const TableInfo>(std::move(shown));
    // Needs the finished `info_`, because `view.condition` is written in terms of the shown
    // fields. `view.where` is joined on as it stands.
    where_ = bothConditions(store::conditionOver(*info_, view.condition), view.where);
    isForOwner_ = view.isForOwner;
  }

  std::shared_ptr<const TableInfo> info() override { return info_; }

  std::unique_ptr<store::RowReader> read(const store::RowQuery& query) override {
    std::optional<store::ShapeProbe> probe = area_.probe();
    store::RowQuery rows = inTable(query);
    // The area's box only narrows what the table reads. A box that the query brings may stay in
    // its place, since the test still decides on each shape.
    if (probe && !rows.box) rows.box = probe->box;
    auto reader = table_->store().read(rows);
    return std::make_unique<ViewReader>(std::move(reader), places_, info_->shape,
                                        probe ? std::move(probe->test) : nullptr, fitted_);
  }
  std::int64_t count(const store::RowQuery& query) override {
    // Without an area the table can count by itself. Otherwise the shapes have to be read and
    // tested, and nothing but the shape is asked for.
    if (!area_.geometry) return table_->store().count(inTable(query));
    store::RowQuery shapes = query;
    shapes.fields = {info_->shape};
    shapes.order.clear();
    std::int64_t count = 0;
    for (const auto rows = read(shapes); rows->next();) ++count;
    return count;
  }
  // The extent of the whole table; neither the area nor the condition narrows it.
  store::Box extent() override { return table_->store().extent(); }

  // Its ids mean the rows of the table. Deletions are counted there alone: newer rows say nothing here.
  std::int64_t filling() override { return fillingOf(*table_); }
  std::int64_t fillingNow() override { return fillingNowOf(*table_); }
  std::optional<std::int64_t> lastRow() override { return {}; }

 private:
  ComPtr<IGeometryDef> shapesOf(IGeometryDef* own, const TableView& view) {
    store::ShapeColumn column = store::shapeColumnOf(own);
    const bool hadZ = column.z, hadM = column.m;
    if (view.type) column.type = *view.type;
    if (view.hasZ) column.z = *view.hasZ;
    if (view.hasM) column.m = *view.hasM;
    const auto given = coordinateSystemOf(view.reference.get());
    // A given reference replaces the table's own only if it is turned or the table's shapes have
    // no coordinate system. In all other cases the rows keep theirs.
    if (given && (given->isTurned() || !coordinateSystemOf(column.reference.get())))
      column.reference = view.reference;
    area_.reference = column.reference;
    // Set only if z or m really change, because each shape then has to be decoded and written anew
    // when it is read.
    if (column.z != hadZ || column.m != hadM) fitted_ = column;
    return store::definitionOf(column);
  }

  // What is asked of the view as a question to the table.
  store::RowQuery inTable(const store::RowQuery& query) const {
    store::RowQuery rows = query;
    rows.table = whole_.get();
    rows.where =
        bothConditions(isForOwner_ ? query.where : store::conditionOver(*info_, query.where), where_);
    if (!isForOwner_) rows.order = store::orderOver(*info_, query.order);
    rows.fields.clear();
    // An empty list means all fields of the view. Passed on empty it would ask for all fields of
    // the table, so the places are listed one by one.
    const bool allFields = query.fields.empty();
    for (std::size_t i = 0; i < places_->size(); ++i) {
      const auto field = static_cast<std::int32_t>(i);
      // The shape is fetched even if nobody asked for it, since ViewReader cannot test the area
      // without it.
      const bool isTested = area_.geometry && field == info_->shape;
      if (allFields || isTested || std::ranges::find(query.fields, field) != query.fields.end())
        rows.fields.push_back((*places_)[i]);
    }
    return rows;
  }

  // Must stay declared before `whole_`: members are initialised in this order, and `whole_` asks
  // this one after the constructor's parameter has been moved away.
  const ComPtr<TableObject> table_;
  const std::shared_ptr<const TableInfo> whole_;
  std::wstring where_;
  bool isForOwner_ = false;
  Area area_;
  Places places_;
  std::shared_ptr<const TableInfo> info_;
  std::optional<store::ShapeColumn> fitted_;  // when shapes lose or get a z or m
};

// Where a view lies: alone, so that nobody finds the table behind it or its neighbours.
class ViewPlace final : public store::WorkspaceStore {
 public:
  ViewPlace(std::shared_ptr<store::TableStore> view, qiroWorkspaceType type)
      : view_(std::move(view)), type_(type) {}

  std::wstring path() const override { return {}; }
  qiroWorkspaceType type() const override { return type_; }
  CLSID factory() const override { return CLSID_SubstituteWorkspace; }
  bool canWrite() const override { return false; }
  std::vector<store::DatasetInfo> datasets() override {
    const auto info = view_->info();
    return {{info->name, info->shape < 0 ? qiroDTTable : qiroDTFeatureClass, L""}};
  }
  // Finds the view under the table's name, without regard to case, and throws for every other
  // name.
  std::shared_ptr<store::TableStore> openTable(std::wstring_view name) override {
    if (!equalNoCase(name, view_->info()->name))
      throw Failure{E_FAIL, L"There is no table '" + std::wstring(name) + L"'."};
    return view_;
  }

 private:
  const std::shared_ptr<store::TableStore> view_;
  const qiroWorkspaceType type_;
};

}  // namespace

// Joins two conditions so that both must hold; one that says nothing drops out.
std::wstring bothConditions(const std::wstring& a, const std::wstring& b) {
  // If one of them is empty, the sum is just the other; if both are, the result is empty.
  if (a.empty() || b.empty()) return a + b;
  if (store::parsedCondition(a).isEmpty()) return b;
  if (store::parsedCondition(b).isEmpty()) return a;
  // AND binds tighter than OR: without the brackets, A = 1 OR B = 2 joined with C = 3 would let
  // rows with A = 1 through whatever C is.
  return L"(" + a + L") AND (" + b + L")";
}

// Makes the same test as viewOf, so callers can ask first instead of meeting its exception.
bool isViewable(ITable& table) { return dynamic_cast<TableObject*>(&table) != nullptr; }

void requireHarmless(const std::wstring& condition) { store::requireHarmless(condition); }

ComPtr<ITable> viewOf(ITable& table, const TableView& view) {
  auto* const own = dynamic_cast<TableObject*>(&table);
  if (!own) throw Failure{E_INVALIDARG, L"Only tables of a workspace can be shown in part."};
  // Shared, because the place holds it and hands it out again in openTable.
  const auto shown = std::make_shared<ViewStore>(ComPtr<TableObject>(own), view);
  const auto place = std::make_shared<ViewPlace>(shown, own->workspace().store().type());
  // Opened under the name that the view took over from the table, the only one its place knows.
  return ComPtr<ITable>(make<WorkspaceObject>(place)->openTable(shown->info()->name).get());
}

}  // namespace qiro
