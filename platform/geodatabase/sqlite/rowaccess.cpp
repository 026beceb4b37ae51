#include "platform/geodatabase/sqlite/rowaccess.h"

#include "platform/geodatabase/sqlite/condition.h"
#include "platform/geodatabase/store/shapeblob.h"
#include "platform/geodatabase/store/utf8.h"

namespace qiro::store {
namespace {

// The part of a statement from WHERE on, and the values in it.
class Selection {
 public:
  Selection(const TableSchema& schema, const RowQuery& query) {
    if (const std::string condition = checkedCondition(query.where); !condition.empty()) {
      add("(" + condition + "\n)");
    }
    if (query.box) addBox(schema, *query.box);
    if (query.ids) addIds(schema, *query.ids);
  }

  void add(const std::string& condition) { text_ += (text_.empty() ? " WHERE " : " AND ") + condition; }
  void add(const std::string& condition, std::int64_t value) {
    add(condition);
    values_.push_back(Cell::of(value));
  }
  const std::string& text() const { return text_; }

  Statement prepare(Database& database, const std::string& head, const std::string& tail,
                    std::wstring_view where) {
    try {
      // The index makes statements of its own when it is first used; conditions of callers may make none.
      if (!index_.empty()) database.prepare("SELECT id FROM " + index_);
      Statement statement = database.prepareReading(head + text_ + tail);
      int parameter = 0;
      for (const Cell& value : values_) statement.bind(++parameter, value);
      return statement;
    } catch (const Failure& failure) {
      if (where.empty()) throw;
      throw Failure{E_INVALIDARG,
                    L"The condition '" + std::wstring(where) + L"' is not valid: " + failure.words};
    }
  }

 private:
  void addBox(const TableSchema& schema, const Box& box) {
    const auto wanted = [&](std::initializer_list<double> values) {
      for (const double value : values) values_.push_back(Cell::of(value));
    };
    if (schema.hasSpatialIndex) {
      index_ = identifier(schema.rtree());
      add(schema.oid + " IN (SELECT id FROM " + index_ +
          " WHERE minx <= ? AND maxx >= ? AND miny <= ? AND maxy >= ?)");
      // The index keeps floats, and compares them with the values as floats.
      const IndexEntry rounded = indexEntry(0, box);
      wanted({rounded.maxX, rounded.minX, rounded.maxY, rounded.minY});
    } else if (schema.info.shape >= 0) {
      add("qiro_meets(" + schema.columns[static_cast<std::size_t>(schema.info.shape)] + ", ?, ?, ?, ?)");
      wanted({box.minX, box.minY, box.maxX, box.maxY});
    }
  }

  void addIds(const TableSchema& schema, const std::vector<std::int32_t>& ids) {
    ids_ = "[";
    for (const std::int32_t id : ids) ids_ += (ids_.size() > 1 ? "," : "") + std::to_string(id);
    ids_ += "]";
    add(schema.oid + " IN (SELECT value FROM json_each(?))");
    values_.push_back(Cell::text(ids_));
  }

  std::string text_;
  std::string index_;  // the spatial index, where it is asked
  std::string ids_;
  std::vector<Cell> values_;
};

class Reader final : public RowReader {
 public:
  Reader(GeoPackageTable& table, const RowQuery& query)
      : store_(table.store().shared_from_this()), schema_(table.schema()), selection_(*schema_, query) {
    std::string columns = schema_->info.oid < 0 ? "0" : schema_->oid;
    positions_.assign(schema_->columns.size(), -1);
    const auto want = [&](std::size_t field) {
      if (positions_[field] >= 0) return;
      positions_[field] = ++wanted_;
      columns += ", " + schema_->columns[field];
    };
    if (query.fields.empty())
      for (std::size_t i = 0; i < positions_.size(); ++i) want(i);
    for (const std::int32_t field : query.fields) want(static_cast<std::size_t>(field));

    Database& database = store_->database();
    const std::string from = " FROM " + identifier(schema_->name);
    const std::string order = query.order.empty() ? "" : "\n" + checkedOrder(query.order);
    const bool hasIds = schema_->info.oid >= 0;
    if (hasIds && (query.stable || query.inOrderOfIds)) {
      if (query.inOrderOfIds) {
        chosen_.assign(query.ids->begin(), query.ids->end());
      } else {
        Statement ids = selection_.prepare(database, "SELECT " + schema_->oid + from, order, query.where);
        while (ids.step()) chosen_.push_back(ids.integer(0));
      }
      statement_ = database.prepare("SELECT " + columns + from + " WHERE " + schema_->oid + " = ?");
      byId_ = true;
    } else {
      if (hasIds) leaveOutLaterRows(database, from, !query.where.empty());
      statement_ = selection_.prepare(database, "SELECT " + columns + from, order, query.where);
    }
  }

  bool next() override {
    if (!byId_) return !ended_ && !(ended_ = !statement_.step());
    while (nextChosen_ < chosen_.size()) {
      statement_.reset();
      if (statement_.bind(1, chosen_[nextChosen_++]).step()) return true;  // else deleted meanwhile
    }
    return false;
  }
  std::int64_t id() override { return schema_->info.oid < 0 ? -1 : statement_.integer(0); }
  Cell cell(std::int32_t field) override {
    const int position = positions_[static_cast<std::size_t>(field)];
    return position < 0 ? Cell{} : statement_.cell(position);
  }

 private:
  // A scan would meet the rows that are appended while it runs, without end when a table is copied
  // into itself.
  void leaveOutLaterRows(Database& database, const std::string& from, bool conditional) {
    Statement last = database.prepare("SELECT max(" + schema_->oid + ")" + from);
    if (last.step()) selection_.add((conditional ? "+" : "") + schema_->oid + " <= ?", last.integer(0));
  }

  std::shared_ptr<GeoPackageStore> store_;
  std::shared_ptr<const TableSchema> schema_;
  Selection selection_;
  Statement statement_;
  std::vector<int> positions_;  // of fields among the statement's columns
  int wanted_ = 0;
  bool byId_ = false;
  bool ended_ = false;
  std::vector<std::int64_t> chosen_;
  std::size_t nextChosen_ = 0;
};

class Writer final : public RowWriter {
 public:
  explicit Writer(std::shared_ptr<GeoPackageTable> table)
      : table_(std::move(table)), schema_(table_->schema()) {
    std::string columns, values;
    for (const std::string& column : schema_->columns) {
      columns += (columns.empty() ? "" : ", ") + column;
      values += values.empty() ? "?" : ", ?";
    }
    statement_ = table_->store().database().prepare("INSERT INTO " + identifier(schema_->name) + " (" +
                                                    columns + ") VALUES (" + values + ")");
  }
  ~Writer() override {
    try {
      flush();
    } catch (...) {
      // Whoever must know calls flush.
    }
  }

  std::int64_t insert(std::span<const Cell> row, std::optional<std::int64_t> id) override {
    const auto lock = table_->store().database().guard();
    table_->store().beginWriting();
    const TableInfo& info = schema_->info;
    Box box;
    for (std::int32_t i = 0; i < static_cast<std::int32_t>(row.size()); ++i) {
      const Cell& cell = row[static_cast<std::size_t>(i)];
      if (i == info.oid)
        statement_.bind(i + 1, id ? Cell::of(*id) : Cell{});
      else if (i == info.shape && !cell.isNull())
        box = bindShape(i + 1, cell);
      else
        statement_.bind(i + 1, cell);
    }
    statement_.run();
    const std::int64_t newId = table_->store().database().lastId();
    table_->inserted(newId, box);
    return newId;
  }

  void flush() override { table_->flush(); }

 private:
  // Shapes from elsewhere carry the id that their reference had there.
  Box bindShape(int parameter, const Cell& cell) {
    const ShapeBlob shape = readShapeBlob(cell.data);
    if (!shape.valid) throw Failure{E_INVALIDARG, L"The shape is damaged."};
    if (shape.reference == schema_->referenceId) {
      statement_.bind(parameter, cell);
    } else {
      patched_.clear();
      appendShapeHeader(patched_, schema_->referenceId, shape.box, cell.data.size() - shape.wkb.size() > 8);
      patched_ += shape.wkb;
      statement_.bind(parameter, Cell::bytes(patched_));
    }
    return shape.box;
  }

  std::shared_ptr<GeoPackageTable> table_;
  std::shared_ptr<const TableSchema> schema_;
  Statement statement_;
  std::string patched_;
};

}  // namespace

std::unique_ptr<RowReader> openReader(GeoPackageTable& table, const RowQuery& query) {
  return std::make_unique<Reader>(table, query);
}

std::int64_t countRows(GeoPackageTable& table, const RowQuery& query) {
  const auto schema = table.schema();
  Selection selection(*schema, query);
  Statement count = selection.prepare(table.store().database(),
                                      "SELECT count(*) FROM " + identifier(schema->name), "", query.where);
  return count.step() ? count.integer(0) : 0;
}

std::unique_ptr<RowWriter> openWriter(std::shared_ptr<GeoPackageTable> table) {
  return std::make_unique<Writer>(std::move(table));
}

}  // namespace qiro::store
