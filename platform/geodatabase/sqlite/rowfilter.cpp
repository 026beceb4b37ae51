#include "platform/geodatabase/store/rowfilter.h"
#include "platform/geodatabase/store/searchbox.h"

#include <algorithm>

#include "platform/com/losses.h"
#include "platform/geodatabase/sqlite/condition.h"
#include "platform/geodatabase/sqlite/lookedatrow.h"
#include "platform/geodatabase/store/cellvalue.h"
#include "platform/geodatabase/store/shapeblob.h"
#include "platform/os/utf8.h"

namespace qiro::store {
namespace {

void addFieldsIn(const Expression& expression, const TableInfo& table, std::vector<std::int32_t>& fields) {
  forEachPart(expression, [&](const Expression& part) {
    if (part.kind != Expression::Kind::column) return;
    const std::int32_t field = table.find(part.name.back());
    if (field >= 0 && std::ranges::find(fields, field) == fields.end()) fields.push_back(field);
  });
}

bool isReal(const FieldInfo& field) {
  return (field.type == qiroFieldTypeSingle || field.type == qiroFieldTypeDouble) &&
         field.column != ColumnKind::bigInteger;
}

// Numbers that keep their digits are compared with all that are written, and divided as what their field is.
void takeLongNumbers(Expression& part, const TableInfo& table, bool isDivided = false) {
  isDivided = isDivided || (part.kind == Expression::Kind::operation && part.operation == Operator::divide);
  for (Expression& each : part.parts) takeLongNumbers(each, table, isDivided);
  if (part.kind == Expression::Kind::number && !isDivided) {
    if (const auto whole = longWholeIn(toUtf8(part.text))) part.text = std::to_wstring(*whole);
  } else if (part.kind == Expression::Kind::column && isDivided) {
    const std::int32_t field = table.find(part.name.back());
    if (field < 0 || !isReal(table.fields[static_cast<std::size_t>(field)])) return;
    Expression real;
    real.kind = Expression::Kind::cast, real.type = CastType::real;
    real.parts.push_back(std::move(part));
    part = typed(std::move(real));
  }
}

std::string columnsOf(const TableInfo& table, const std::vector<std::int32_t>& fields) {
  std::string result;
  for (const std::int32_t at : fields)
    result += ", " + identifier(table.fields[static_cast<std::size_t>(at)].name);
  return result;
}

// In a row that is looked at alone. SQLite finds no column there that is called "true".
std::string placeOf(std::int32_t field) { return "field" + std::to_string(field); }

// Where a text meets a number, the field decides what is compared, as in databases.
std::string valuesOf(const TableInfo& table, const std::vector<std::int32_t>& fields) {
  std::string result;
  for (const std::int32_t at : fields) {
    const ValueType type = valueTypeOf(table.fields[static_cast<std::size_t>(at)]);
    const bool isNumber = type == ValueType::number || type == ValueType::truth;
    const std::string cell = "qiro_cell(" + std::to_string(at) + ")";
    result += ", " + (isNumber                  ? "CAST(" + cell + " AS NUMERIC)"
                      : type == ValueType::text ? "CAST(" + cell + " AS TEXT)"
                                                : cell);
    result += " AS " + placeOf(at);
  }
  return result;
}

class FieldsOfRow final : public SqliteDialect {
 public:
  explicit FieldsOfRow(const TableInfo& table) : table_(table) {}
  std::string column(const std::vector<std::wstring>& name, std::span<const TableUse>) const override {
    const std::int32_t at = name.size() == 1 ? table_.find(name.front()) : -1;
    if (at < 0) throw Failure{E_INVALIDARG, L"There is no field '" + dotted(name) + L"'."};
    return placeOf(at);
  }

 private:
  const TableInfo& table_;
};

// There is no other table, and a query over these rows would have no end.
void refuseQueries(const Expression& condition) {
  forEachPart(condition, [](const Expression& part) {
    if (!part.query.empty())
      throw Failure{E_INVALIDARG,
                    L"The rows of files and joins are tested one by one: a condition on them has no query."};
  });
}

// Answers for one row after the other, without an end, whether it passes. The condition cannot name these
// rows.
std::string passing(const TableInfo& table, const std::vector<std::int32_t>& fields,
                    const Expression& condition) {
  const std::string row = "SELECT 0" + valuesOf(table, fields);
  return "SELECT CASE WHEN (" + sqlOf(condition, FieldsOfRow(table)) +
         ") THEN 1 ELSE 0 END FROM (WITH RECURSIVE qiro_rows AS (" + row + " UNION ALL " + row +
         " FROM qiro_rows) SELECT * FROM qiro_rows)";
}

}  // namespace

struct RowFilter::Impl {
  std::optional<Database> database;  // in memory, for who has a condition or an order
  std::int32_t shape = -1;
  std::optional<SearchBox> box;
  std::optional<std::vector<std::int64_t>> ids;  // in ascending order
  IdRange possible;
  std::vector<bool> areReal;  // by field, for who has a condition or an order
  std::vector<std::int32_t> conditionFields, orderFields;
  Statement condition, noteRow, ordered;

  // What a value is decides how it is divided and written: 60 by 100 is 0.6 in a field of real numbers, however the file has
  // written them. Whole ones that would be rounded keep their digits.
  Cell value(std::int32_t field, const CellOf& cellOf) const {
    const Cell cell = cellOf(field);
    const bool isShort =
        cell.kind == Cell::Kind::integer && cell.integer > -kRounded && cell.integer < kRounded;
    return isShort && areReal[static_cast<std::size_t>(field)] ? Cell::of(static_cast<double>(cell.integer))
                                                               : cell;
  }
};

RowFilter::RowFilter(const TableInfo& table, const RowQuery& query) : impl_(std::make_unique<Impl>()) {
  if (!query.where.empty() || !query.order.empty()) {
    impl_->database.emplace(L"", Database::Mode::memory);
    for (const FieldInfo& field : table.fields) impl_->areReal.push_back(isReal(field));
  }
  impl_->shape = table.shape;
  if (query.box) impl_->box.emplace(table, *query.box);
  impl_->ids = query.ids;
  if (impl_->ids) std::ranges::sort(*impl_->ids);
  if (Expression condition = typedCondition(query.where, table); !condition.isEmpty()) {
    refuseQueries(condition);
    takeLongNumbers(condition, table);
    if (table.oid >= 0)
      impl_->possible = idsWithin(condition, table.fields[static_cast<std::size_t>(table.oid)].name);
    addFieldsIn(condition, table, impl_->conditionFields);
    impl_->condition = impl_->database->prepareReading(passing(table, impl_->conditionFields, condition));
  }
  if (std::vector<OrderTerm> order = typedOrder(query.order, table); !order.empty()) {
    for (OrderTerm& term : order) {
      addFieldsIn(term.value, table, impl_->orderFields);
      takeLongNumbers(term.value, table);
    }
    impl_->database->run("CREATE TABLE noted (qiro_id INTEGER" + columnsOf(table, impl_->orderFields) + ")");
    std::string places = "?";
    for (std::size_t i = 0; i < impl_->orderFields.size(); ++i) places += ", ?";
    impl_->noteRow = impl_->database->prepare("INSERT INTO noted VALUES (" + places + ")");
    impl_->ordered =
        impl_->database->prepareReading("SELECT qiro_id FROM noted " + sqlOf(order, SqliteDialect()));
  }
}

RowFilter::~RowFilter() = default;

bool RowFilter::passes(std::int64_t id, const CellOf& cellOf) {
  if (impl_->ids && !std::ranges::binary_search(*impl_->ids, id)) return false;
  if (impl_->box && impl_->shape >= 0) {
    if (!impl_->box->meets(readShapeBlob(cellOf(impl_->shape).data).box)) return false;
  }
  if (!impl_->condition) return true;
  const Losses::Unheard comparing;  // a copy loses nothing yet
  const CellOf values = [&](std::int32_t field) { return impl_->value(field, cellOf); };
  LookedAtRow(values).step(impl_->condition);
  return impl_->condition.integer(0) != 0;
}

IdRange RowFilter::ids() const { return impl_->possible; }

bool RowFilter::hasOrder() const { return static_cast<bool>(impl_->ordered); }

void RowFilter::note(std::int64_t id, const CellOf& cellOf) {
  const Losses::Unheard comparing;  // a copy loses nothing yet
  int place = 1;
  impl_->noteRow.bind(place, id);
  for (const std::int32_t field : impl_->orderFields)
    impl_->noteRow.bind(++place, impl_->value(field, cellOf));
  impl_->noteRow.run();
}

std::vector<std::int64_t> RowFilter::idsInOrder() {
  std::vector<std::int64_t> ids;
  while (impl_->ordered.step()) ids.push_back(impl_->ordered.integer(0));
  return ids;
}

}  // namespace qiro::store
