#include "platform/geodatabase/store/rowfilter.h"

#include <algorithm>

#include "platform/geodatabase/sqlite/condition.h"
#include "platform/geodatabase/sqlite/database.h"
#include "platform/geodatabase/store/shapeblob.h"
#include "platform/os/utf8.h"
#include "platform/text/string.h"

namespace qiro::store {
namespace {

// Fields that a text names, perhaps: those whose name stands in it anywhere.
std::vector<std::int32_t> fieldsIn(const TableInfo& table, const std::wstring& text) {
  std::vector<std::int32_t> result;
  for (std::int32_t i = 0; i < static_cast<std::int32_t>(table.fields.size()); ++i) {
    if (String(text).FindNoCase(table.fields[static_cast<std::size_t>(i)].name) >= 0) result.push_back(i);
  }
  return result;
}

std::string columnsOf(const TableInfo& table, const std::vector<std::int32_t>& fields, const char* before) {
  std::string result;
  for (const std::int32_t field : fields) {
    result += std::string(", ") + before + identifier(table.fields[static_cast<std::size_t>(field)].name);
  }
  return result;
}

}  // namespace

struct RowFilter::Impl {
  Database database{L"", Database::Mode::memory};
  std::int32_t shape = -1;
  std::optional<Box> box;
  std::optional<std::vector<std::int64_t>> ids;  // in ascending order
  std::vector<std::int32_t> conditionFields, orderFields;
  Statement condition, noteRow, ordered;

  void bind(Statement& statement, int first, const std::vector<std::int32_t>& fields,
            const CellOf& cellOf) const {
    for (const std::int32_t field : fields) statement.bind(first++, cellOf(field));
  }
};

RowFilter::RowFilter(const TableInfo& table, const RowQuery& query) : impl_(std::make_unique<Impl>()) {
  impl_->shape = table.shape;
  impl_->box = query.box;
  impl_->ids = query.ids;
  if (impl_->ids) std::ranges::sort(*impl_->ids);
  if (const std::string condition = checkedCondition(query.where); !condition.empty()) {
    impl_->conditionFields = fieldsIn(table, query.where);
    impl_->condition = impl_->database.prepareReading("SELECT 1 FROM (SELECT 0" +
                                                      columnsOf(table, impl_->conditionFields, "? AS ") +
                                                      ") WHERE (" + condition + "\n)");
  }
  if (const std::string order = checkedOrder(query.order); !order.empty()) {
    impl_->orderFields = fieldsIn(table, query.order);
    impl_->database.run("CREATE TABLE noted (qiro_id INTEGER" + columnsOf(table, impl_->orderFields, "") +
                        ")");
    std::string places = "?";
    for (std::size_t i = 0; i < impl_->orderFields.size(); ++i) places += ", ?";
    impl_->noteRow = impl_->database.prepare("INSERT INTO noted VALUES (" + places + ")");
    impl_->ordered = impl_->database.prepareReading("SELECT qiro_id FROM noted " + order);
  }
}

RowFilter::~RowFilter() = default;

bool RowFilter::passes(std::int64_t id, const CellOf& cellOf) {
  if (impl_->ids && !std::ranges::binary_search(*impl_->ids, id)) return false;
  if (impl_->box && impl_->shape >= 0) {
    const Box box = readShapeBlob(cellOf(impl_->shape).data).box;
    const Box& wanted = *impl_->box;
    if (box.empty() || box.minX > wanted.maxX || box.maxX < wanted.minX || box.minY > wanted.maxY ||
        box.maxY < wanted.minY) {
      return false;
    }
  }
  if (!impl_->condition) return true;
  impl_->bind(impl_->condition, 1, impl_->conditionFields, cellOf);
  const bool passing = impl_->condition.step();
  impl_->condition.reset();
  return passing;
}

bool RowFilter::hasOrder() const { return static_cast<bool>(impl_->ordered); }

void RowFilter::note(std::int64_t id, const CellOf& cellOf) {
  impl_->noteRow.bind(1, id);
  impl_->bind(impl_->noteRow, 2, impl_->orderFields, cellOf);
  impl_->noteRow.run();
}

std::vector<std::int64_t> RowFilter::idsInOrder() {
  std::vector<std::int64_t> ids;
  while (impl_->ordered.step()) ids.push_back(impl_->ordered.integer(0));
  return ids;
}

}  // namespace qiro::store
