#include "platform/geodatabase/files/shapefiletable.h"

#include <algorithm>

#include "platform/geodatabase/store/rowfilter.h"
#include "platform/geodatabase/store/shapeblob.h"
#include "platform/geodatabase/store/shapes.h"
#include "platform/geodatabase/store/utf8.h"
#include "platform/geometry/wkb.h"
#include "platform/os/files.h"

namespace qiro::store {
namespace {

// Packing writes new files beside the old ones, the attributes last, and then puts them in their place in
// this order. So files that a killed program left behind tell how far it came.
constexpr const wchar_t* kPacked[] = {L".shp", L".shx", L".dbf"};
constexpr wchar_t kPacking[] = L".packing~";

void takePacked(const std::wstring& base) {
  for (const wchar_t* ending : kPacked) {
    if (FileExists(base + kPacking + ending))
      std::filesystem::rename(toSystemPath(base + kPacking + ending), toSystemPath(base + ending));
  }
}
void dropPacked(const std::wstring& base) {
  for (const wchar_t* ending : {L".dbf", L".shp", L".shx"}) DeleteFileW(base + kPacking + ending);
}
// The files are opened after this.
const std::wstring& withPackingEnded(const std::wstring& base, TableLock& lock) {
  const bool written = FileExists(base + kPacking + L".dbf");
  if ((!written && !FileExists(base + kPacking + L".shp")) || !lock.takeAlone()) return base;
  const bool begunToTake = FileExists(base + L".shp") && !FileExists(base + kPacking + L".shp");
  written&& begunToTake ? takePacked(base) : dropPacked(base);
  lock.share();
  return base;
}

ComPtr<ISpatialReference> readReference(const std::wstring& base) {
  std::string text;
  if (!readFile(base + L".prj", text)) return unknownSpatialReference();
  const auto reference = spatialReferenceOf(fromUtf8(text));
  return reference ? reference : unknownSpatialReference();
}

void writeReference(const std::wstring& base, ISpatialReference* reference) {
  BString text;
  if (!reference || FAILED(reference->ExportToText(text.out())) || text.IsEmpty()) {
    DeleteFileW(base + L".prj");
  } else if (!writeFileWhole(base + L".prj", toUtf8(text.view()))) {
    throw Failure{lastErrorCode(), L"'" + base + L".prj' cannot be written."};
  }
}

bool meets(const Box& a, const Box& b) {
  return !a.empty() && a.minX <= b.maxX && a.maxX >= b.minX && a.minY <= b.maxY && a.maxY >= b.minY;
}

std::vector<FieldInfo> attributesOf(const TableInfo& info) {
  std::vector<FieldInfo> attributes;
  for (std::size_t i = 0; i < info.fields.size(); ++i) {
    if (static_cast<std::int32_t>(i) != info.oid && static_cast<std::int32_t>(i) != info.shape)
      attributes.push_back(info.fields[i]);
  }
  // A dBASE table has at least one field.
  if (attributes.empty()) {
    attributes.emplace_back();
    attributes.back().name = L"Id";
    attributes.back().type = qiroFieldTypeInteger;
  }
  return attributes;
}

}  // namespace

class ShapefileReader final : public RowReader {
 public:
  ShapefileReader(std::shared_ptr<ShapefileTable> table, const RowQuery& query)
      : table_(std::move(table)), end_(table_->rows()), box_(query.box), filter_(*table_->info_, query) {
    if (filter_.hasOrder()) {
      while (findNext()) filter_.note(row_, [this](std::int32_t field) { return cell(field); });
      order_ = filter_.idsInOrder();
    } else if (query.inOrderOfIds && query.ids) {
      order_.emplace();
      for (const std::int64_t id : *query.ids) {
        if (id >= 0 && id < end_ && passes(static_cast<std::uint32_t>(id))) order_->push_back(id);
      }
    } else if (query.stable) {
      order_.emplace();
      while (findNext()) order_->push_back(row_);
    }
  }

  bool next() override {
    if (!order_) return findNext();
    if (at_ >= order_->size()) return false;
    row_ = static_cast<std::uint32_t>((*order_)[at_++]);
    return true;
  }
  std::int64_t id() override { return row_; }
  Cell cell(std::int32_t field) override { return table_->cell(row_, field); }

 private:
  bool findNext() {
    while (next_ < end_) {
      if (passes(next_++)) return true;
    }
    return false;
  }
  // The envelope in front of a shape decides before the shape is read.
  bool passes(std::uint32_t row) {
    row_ = row;
    if (table_->attributes_.isDeleted(row)) return false;
    if (box_ && table_->shapes_ && !meets(boxOfRecord(table_->shapes_->record(row)), *box_)) return false;
    return filter_.passes(row, [this](std::int32_t field) { return cell(field); });
  }

  std::shared_ptr<ShapefileTable> table_;
  std::uint32_t end_;
  std::optional<Box> box_;
  RowFilter filter_;
  std::optional<std::vector<std::int64_t>> order_;
  std::size_t at_ = 0;
  std::uint32_t next_ = 0;
  std::uint32_t row_ = 0;
};

class ShapefileWriter final : public RowWriter {
 public:
  explicit ShapefileWriter(std::shared_ptr<ShapefileTable> table) : table_(std::move(table)) {}
  ~ShapefileWriter() override {
    try {
      flush();
    } catch (...) {  // whoever wants to know calls flush
    }
  }
  std::int64_t insert(std::span<const Cell> row, std::optional<std::int64_t>) override {
    return table_->insert(row);
  }
  void flush() override { table_->flush(); }

 private:
  std::shared_ptr<ShapefileTable> table_;
};

ShapefileTable::ShapefileTable(const std::wstring& base, const std::wstring& name, RandomFile::Mode mode)
    : base_(base),
      lock_(base + L".dbf"),
      attributes_(withPackingEnded(base, lock_), mode),
      info_(std::make_shared<TableInfo>()) {
  if (FileExists(base + L".shp")) shapes_ = std::make_unique<ShpFile>(base, mode);
  info_->name = name;
  FieldInfo id;
  id.name = shapes_ ? L"FID" : L"OID";
  id.type = qiroFieldTypeOID;
  id.required = true, id.editable = false, id.nullable = false;
  info_->fields.push_back(std::move(id));
  info_->oid = 0;
  if (shapes_) {
    if (shapeTypeOf(shapes_->code()) == qiroGeometryNull)
      throw Failure{E_FAIL, L"'" + base + L".shp' holds shapes of a kind that cannot be read."};
    FieldInfo shape;
    shape.name = L"Shape";
    shape.type = qiroFieldTypeGeometry;
    shape.required = true;
    shape.geometry = definitionOf(
        {shapeTypeOf(shapes_->code()), hasZ(shapes_->code()), shapes_->hasMeasures(), readReference(base)});
    info_->fields.push_back(std::move(shape));
    info_->shape = 1;
    firstAttribute_ = 2;
    if (attributes_.count() > shapes_->count()) {
      throw Failure{E_FAIL, L"'" + base + L".shp' is incomplete: there are more rows than shapes."};
    }
  }
  info_->fields.insert(info_->fields.end(), attributes_.fields().begin(), attributes_.fields().end());
}

ShapefileTable::~ShapefileTable() {
  try {
    if (shapesChanged_) {
      startChanging();
      findExtent();
    }
    flush();
    // While others use the table, its deleted rows stay where they are.
    if (deleted_ && lock_.takeAlone()) {
      refresh();
      pack();
    }
  } catch (...) {  // the marks of deleted rows stay, and count
  }
}

void ShapefileTable::create(const std::wstring& base, const TableInfo& info) {
  try {
    if (info.shape >= 0) {
      const ShapeColumn shape =
          shapeColumnOf(info.fields[static_cast<std::size_t>(info.shape)].geometry.get());
      const std::int32_t code = shapeCode(shape.type, shape.z, shape.m);
      if (code == 0) throw Failure{E_INVALIDARG, L"A shapefile cannot keep shapes of this kind."};
      ShpFile::create(base, code, shape.m);
      writeReference(base, shape.reference.get());
    }
    DbfFile::create(base, attributesOf(info));
  } catch (...) {
    for (const wchar_t* ending : {L".shp", L".shx", L".dbf", L".prj", L".cpg"}) DeleteFileW(base + ending);
    throw;
  }
}

std::uint32_t ShapefileTable::rows() const { return attributes_.count(); }

Cell ShapefileTable::cell(std::uint32_t row, std::int32_t field) {
  if (field == info_->oid) return Cell::of(std::int64_t{row});
  if (field != info_->shape) return attributes_.cell(row, static_cast<std::size_t>(field - firstAttribute_));
  const std::string_view record = shapes_->record(row);
  const Shape shape = readShapeRecord(record);
  if (shape.isEmpty()) return {};
  blob_.clear();
  appendShapeHeader(blob_, 0, boxOfRecord(record), shape.type != qiroGeometryPoint);
  appendWkb(shape, blob_);
  return Cell::bytes(blob_);
}

// One change, flushed at its end unless it is one of several.
class ShapefileTable::Changing {
 public:
  explicit Changing(ShapefileTable& table) : table_(table), alone_(!table.changing_) {
    table.startChanging();
  }
  ~Changing() {
    if (!alone_) return;
    try {
      table_.flush();
    } catch (...) {  // the next flush tries again, and says so
    }
  }
  Changing(const Changing&) = delete;
  Changing& operator=(const Changing&) = delete;

 private:
  ShapefileTable& table_;
  bool alone_;
};

void ShapefileTable::startChanging() {
  if (changing_) return;
  lock_.startWriting();
  refresh();
  changing_ = true;
}

// The attributes go first: whoever adds rows writes their count last.
void ShapefileTable::refresh() {
  attributes_.refresh();
  if (!shapes_) return;
  shapes_->refresh();
  extentIsOld_ = shapesChanged_;
}

std::unique_ptr<RowReader> ShapefileTable::read(const RowQuery& query) {
  if (!changing_) refresh();
  return std::make_unique<ShapefileReader>(shared_from_this(), query);
}

std::int64_t ShapefileTable::count(const RowQuery& query) {
  const auto reader = read(query);
  std::int64_t rows = 0;
  while (reader->next()) ++rows;
  return rows;
}

Box ShapefileTable::extent() {
  if (extentIsOld_) findExtent();
  return shapes_ ? shapes_->extent() : Box{};
}

void ShapefileTable::findExtent() {
  Box extent;
  for (std::uint32_t row = 0; row < rows(); ++row) {
    if (!attributes_.isDeleted(row)) extent = joined(extent, boxOfRecord(shapes_->record(row)));
  }
  shapes_->setExtent(extent);
  extentIsOld_ = false;
}

std::unique_ptr<RowWriter> ShapefileTable::writer() {
  if (!attributes_.canWrite() || (shapes_ && !shapes_->canWrite()))
    throw Failure{E_ACCESSDENIED, L"'" + base_ + L"' is write-protected."};
  return std::make_unique<ShapefileWriter>(shared_from_this());
}

std::string ShapefileTable::recordOf(const Cell& cell) const {
  Shape shape;
  if (!cell.isNull() && !readWkb(readShapeBlob(cell.data).wkb, shape))
    throw Failure{E_FAIL, L"A shape is damaged."};
  const qiroGeometryType wanted = shapeTypeOf(shapes_->code());
  if (!shape.isEmpty() && shape.type != wanted)
    throw Failure{E_INVALIDARG, L"'" + info_->name + L"' holds shapes of another kind."};
  return writeShapeRecord(std::move(shape), shapes_->code());
}

std::int64_t ShapefileTable::insert(std::span<const Cell> row) {
  startChanging();
  const std::uint32_t id = rows();
  // The row counts once its attributes are there; the shape of one that they refuse is written over.
  if (shapes_) shapes_->put(id, recordOf(row[static_cast<std::size_t>(info_->shape)]));
  attributes_.append(row.subspan(static_cast<std::size_t>(firstAttribute_)));
  return id;
}

void ShapefileTable::update(std::int64_t id, std::span<const std::int32_t> fields,
                            std::span<const Cell> values) {
  const Changing change(*this);
  const auto row = static_cast<std::uint32_t>(id);
  if (id < 0 || row >= rows())
    throw Failure{E_INVALIDARG, L"There is no such row in '" + info_->name + L"'."};
  // A value that does not fit must not leave half of a change.
  std::optional<std::string> shape;
  std::vector<std::size_t> changed;
  std::vector<Cell> cells;
  for (std::size_t i = 0; i < fields.size(); ++i) {
    if (fields[i] == info_->shape) {
      shape = recordOf(values[i]);
    } else if (fields[i] != info_->oid) {
      changed.push_back(static_cast<std::size_t>(fields[i] - firstAttribute_));
      cells.push_back(values[i]);
    }
  }
  if (!changed.empty()) attributes_.replace(row, changed, cells);
  if (!shape) return;
  shapes_->put(row, *shape);
  extentIsOld_ = shapesChanged_ = true;
}

void ShapefileTable::remove(std::span<const std::int64_t> ids) {
  const Changing change(*this);
  for (const std::int64_t id : ids) {
    if (id < 0 || id >= rows()) continue;
    attributes_.markDeleted(static_cast<std::uint32_t>(id));
    deleted_ = true;
    extentIsOld_ = shapesChanged_ = shapes_ != nullptr;
  }
}

// The attributes go last: their count says how many rows there are.
void ShapefileTable::flush() {
  if (!changing_) return;
  if (shapes_) shapes_->flush(rows());
  attributes_.flush();
  changing_ = false;
  lock_.endWriting();
}

void ShapefileTable::setReference(ISpatialReference* reference) {
  if (!shapes_) return;
  writeReference(base_, reference);
  auto changed = std::make_shared<TableInfo>(*info_);
  FieldInfo& shape = changed->fields[static_cast<std::size_t>(changed->shape)];
  ShapeColumn column = shapeColumnOf(shape.geometry.get());
  column.reference = reference;
  shape.geometry = definitionOf(column);
  info_ = std::move(changed);
}

bool ShapefileTable::isOfPacking(std::wstring_view name) {
  return name.find(kPacking) != std::wstring_view::npos;
}

// Rows are copied as they are: packing changes no type, no width and no encoding of files of others.
void ShapefileTable::pack() {
  const std::wstring packed = base_ + kPacking;
  try {
    if (shapes_) {
      ShpFile::create(packed, shapes_->code(), shapes_->hasMeasures());
      ShpFile target(packed, RandomFile::Mode::write);
      std::uint32_t kept = 0;
      for (std::uint32_t row = 0; row < rows(); ++row) {
        if (!attributes_.isDeleted(row)) target.put(kept++, shapes_->record(row));
      }
      target.flush(kept);
    }
    attributes_.copyKept(packed);
  } catch (...) {
    dropPacked(base_);
    throw;
  }
  takePacked(base_);
}

}  // namespace qiro::store
