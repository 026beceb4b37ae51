/*
 * Shows the rows of another table as points, whose shapes are worked out from coordinate fields
 * while reading and are stored nowhere. known() finds the fields by name and derives the table's
 * description with the shape added; it keeps both until the inner table gives out another
 * description. read() turns a query into one the inner table can answer, with coordinates in place
 * of the shape, and wraps the rows in an EventReader. That reader makes the points and applies the
 * box itself, which is why counting within a box means reading the rows.
 */
#include "platform/geodatabase/table/eventtable.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <mutex>

#include "platform/geodatabase/files/texttablenumber.h"
#include "platform/geodatabase/store/shapeblob.h"
#include "platform/text/numbers.h"

namespace qiro::store {
namespace {

// Stands for a missing coordinate; hasPoint() recognises it because it is not finite.
constexpr double kNone = std::numeric_limits<double>::quiet_NaN();

// A column that is no column of numbers, as one row has "-", may have coordinates all the same: "8,5" is one. "48,123"
// may be more than a thousand, and is none.
double numberIn(std::string_view text) {
  if (const auto number = qiro::numberIn(text)) return *number;
  const auto by = [&](DecimalSign sign) {
    const bool isNumber = !numberBy(sign, text).is(WrittenNumber::kText);
    return isNumber ? qiro::numberIn(withPoint(text, sign)) : std::nullopt;
  };
  const auto byPoint = by(DecimalSign::point), byComma = by(DecimalSign::comma);
  // Where both signs yield a number they have to agree. 48123 against 48.123 leaves the row
  // without a coordinate, which is better than a point in the wrong place.
  if (byPoint && byComma) return *byPoint == *byComma ? *byPoint : kNone;
  return byPoint ? *byPoint : byComma.value_or(kNone);
}

double numberIn(const Cell& cell) {
  switch (cell.kind) {
    case Cell::Kind::integer:
      return static_cast<double>(cell.integer);
    case Cell::Kind::real:
      return cell.real;
    case Cell::Kind::text:
      return numberIn(cell.data);
    default:
      return kNone;
  }
}

// Writes the value as it lies in memory, so the type of the argument decides how many bytes are
// added. Pass exactly the type the format wants.
void append(std::string& bytes, const auto& value) {
  bytes.append(reinterpret_cast<const char*>(&value), sizeof value);
}

// Reads the table's rows, and makes a point of each when somebody asks for it.
class EventReader final : public RowReader {
 public:
  EventReader(std::unique_ptr<RowReader> rows, std::shared_ptr<const TableInfo> table,
              std::array<std::int32_t, 3> coordinates, const std::optional<Box>& box)
      : rows_(std::move(rows)), table_(std::move(table)), coordinates_(coordinates), box_(box) {}

  bool next() override {
    while (rows_->next()) {
      isRead_ = false;
      // Without a box the coordinates are not even looked at, and rows without a point come too.
      // With one, such rows drop out, while points on its edge count as inside.
      if (!box_ || (hasPoint() && box_->XMin <= at_[0] && at_[0] <= box_->XMax && box_->YMin <= at_[1] &&
                    at_[1] <= box_->YMax))
        return true;
    }
    return false;
  }
  std::int64_t id() override { return rows_->id(); }
  Cell cell(std::int32_t field) override {
    // The shape stands behind the table's own fields, so their numbers are the same here and in
    // the inner table.
    if (field != table_->shape) return rows_->cell(field);
    return hasPoint() ? Cell::bytes(blob()) : Cell{};
  }

  // False for a row without numbers.
  bool hasPoint() {
    // The flag is set before the cells are read, so each row is converted at most once, also when
    // it turns out to have no point.
    if (!std::exchange(isRead_, true)) {
      for (std::size_t i = 0; i < at_.size(); ++i)
        at_[i] = coordinates_[i] < 0 ? kNone : numberIn(rows_->cell(coordinates_[i]));
    }
    // z is not asked for: a row with x and y but no usable z keeps its point, and blob() writes 0
    // for its height.
    return std::isfinite(at_[0]) && std::isfinite(at_[1]);
  }
  // A box without size, at the point. Only meaningful after hasPoint() was true for this row, as
  // at_ otherwise still has the numbers of an earlier one.
  Box place() const { return {at_[0], at_[1], at_[0], at_[1]}; }

 private:
  // The view points into bytes_, which the next call overwrites.
  std::string_view blob() {
    constexpr std::uint32_t kPoint = 1, kPointZ = 1001;
    const bool hasZ = coordinates_[2] >= 0;
    bytes_.clear();
    appendShapeHeader(bytes_, table_->shapeReference, place(), false);
    append(bytes_, std::uint8_t{1});  // the order of bytes
    append(bytes_, hasZ ? kPointZ : kPoint);
    append(bytes_, at_[0]);
    append(bytes_, at_[1]);
    if (hasZ) append(bytes_, std::isfinite(at_[2]) ? at_[2] : 0.0);
    return bytes_;
  }

  std::unique_ptr<RowReader> rows_;
  std::shared_ptr<const TableInfo> table_;
  std::array<std::int32_t, 3> coordinates_;
  std::optional<Box> box_;
  bool isRead_ = false;
  std::array<double, 3> at_{};
  std::string bytes_;
};

}  // namespace

EventTable::EventTable(std::shared_ptr<TableStore> table, CoordinateFields fields,
                       ComPtr<ISpatialReference> reference, std::function<ComPtr<IName>()> makeName)
    : table_(std::move(table)),
      fields_(std::move(fields)),
      shape_{qiroGeometryPoint, !fields_[2].empty(), false, std::move(reference)},
      makeName_(std::move(makeName)) {
  known();  // says at once which field is missing
}

std::wstring EventTable::nameFor(std::wstring_view table) {
  // In folders tables are called like their files.
  const std::size_t dot = table.find(L'.');
  // Exactly one dot makes it a file: "wells.csv" becomes "wells_events", while "db.owner.wells"
  // keeps all its parts and becomes "db.owner.wells_events".
  const bool isFile = dot != std::wstring_view::npos && table.find(L'.', dot + 1) == std::wstring_view::npos;
  return std::wstring(isFile ? table.substr(0, dot) : table) + L"_events";
}

std::shared_ptr<const EventTable::Known> EventTable::known() {
  const auto table = table_->info();
  const std::lock_guard lock(mutex_);
  // The same pointer means the same description. Callers hold what they got through their own
  // shared_ptr, so it stays whole for them when another thread replaces known_.
  if (known_ && known_->table == table) return known_;
  const auto own = std::make_shared<TableInfo>(*table);
  Known found{table, own, {-1, -1, -1}};
  for (std::size_t i = 0; i < fields_.size(); ++i) {
    found.coordinates[i] = fields_[i].empty() ? -1 : table->find(fields_[i]);
    // x and y have to be there; z may be left out by an empty name, but a z that is named and not
    // found is an error too.
    if (found.coordinates[i] < 0 && (i < 2 || !fields_[i].empty()))
      throw Failure{E_INVALIDARG, L"'" + table->name + L"' has no field '" + fields_[i] +
                                      L"' for the coordinates of its points."};
  }
  FieldInfo shape;
  shape.name = own->find(L"Shape") < 0 ? L"Shape" : L"Shape_point";
  shape.type = qiroFieldTypeGeometry;
  shape.editable = false, shape.required = true;
  shape.geometry = definitionOf(shape_);
  own->name = nameFor(table->name);
  // Taken before the shape is added: with five fields it gets number 5, and the others keep
  // theirs.
  own->shape = static_cast<std::int32_t>(own->fields.size());
  own->fields.push_back(std::move(shape));
  known_ = std::make_shared<const Known>(std::move(found));
  return known_;
}

std::shared_ptr<const TableInfo> EventTable::info() { return known()->own; }

std::unique_ptr<RowReader> EventTable::read(const RowQuery& query) {
  const auto now = known();
  RowQuery inner = query;
  // The field numbers were looked up in this very description, so the query names it along with
  // them.
  inner.table = now->table.get();
  inner.box.reset();
  // With the shape as field 5 and x and y in 2 and 3, a query for 0 and 5 becomes one for 0, 2 and
  // 3. The coordinates are also added when only the box needs them. As x and y are always there,
  // the list cannot become empty by losing the shape.
  if (!inner.fields.empty() && (query.box || std::ranges::count(inner.fields, now->own->shape))) {
    std::erase(inner.fields, now->own->shape);
    for (const std::int32_t field : now->coordinates) {
      if (field >= 0 && !std::ranges::count(inner.fields, field)) inner.fields.push_back(field);
    }
  }
  return std::make_unique<EventReader>(table_->read(inner), now->own, now->coordinates, query.box);
}

std::int64_t EventTable::count(const RowQuery& query) {
  // Without a box, rows without a point count as well, just as read() returns them, so the inner
  // table can count by itself.
  if (!query.box) {
    RowQuery inner = query;
    inner.table = nullptr, inner.fields.clear();
    return table_->count(inner);
  }
  std::int64_t rows = 0;
  for (const auto reader = read(query); reader->next();) ++rows;
  return rows;
}

Box EventTable::extent() {
  const auto now = known();
  RowQuery query;
  query.table = now->table.get();
  for (const std::int32_t field : now->coordinates) {
    if (field >= 0) query.fields.push_back(field);
  }
  // Made directly instead of through read(), since hasPoint() and place() are not part of
  // RowReader. This way no shape is built just to measure it.
  EventReader rows(table_->read(query), now->own, now->coordinates, std::nullopt);
  Box all;
  while (rows.next()) {
    // Rows without a point must stay out, or their NaN would get into the box.
    if (rows.hasPoint()) all.Union(rows.place());
  }
  return all;
}

}  // namespace qiro::store
