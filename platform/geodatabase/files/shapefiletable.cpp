#include "platform/geodatabase/files/shapefiletable.h"

#include <chrono>
#include <random>
#include <set>

#include "platform/com/losses.h"
#include "platform/com/runningtracker.h"
#include "platform/datafiles/ownfiles.h"
#include "platform/datafiles/sharedfiles.h"
#include "platform/geodatabase/files/shapefileparts.h"
#include "platform/geodatabase/shapeforcopy.h"
#include "platform/geodatabase/store/replacedtable.h"
#include "platform/geodatabase/store/shapeblob.h"
#include "platform/geodatabase/store/shapes.h"
#include "platform/geodatabase/store/toldfields.h"
#include "platform/geometry/systemfile.h"
#include "platform/os/draftfiles.h"
#include "platform/os/filenumber.h"
#include "platform/os/filerights.h"
#include "platform/os/files.h"
#include "platform/os/utf8.h"
#include "platform/text/filesystempath.h"

namespace qiro::store {
namespace {

// New files of a dataset, written beside it and put in the place of the old ones in one step.
class NewParts {
 public:
  explicit NewParts(const std::wstring& base)
      : base_(base),
        files_(toSystemPath(base).parent_path().empty() ? "." : toSystemPath(base).parent_path()) {}

  std::wstring base() const {
    return fromUtf8((files_.place() / std::filesystem::path(toUtf8(base_)).filename()).string());
  }
  void takePlace() {
    std::vector<std::string> names;
    for (const wchar_t* const ending : {L".shp", L".shx", L".dbf"}) {
      const std::wstring made = base() + ending;
      if (!FileExists(made)) continue;
      names.push_back(toSystemPath(partOf(base_, ending)).filename().string());  // maybe in other letters
      std::filesystem::rename(toUtf8(made), files_.place() / names.back());
    }
    files_.keepInsteadOf(names, names.back());
  }

 private:
  std::wstring base_;
  DraftFiles files_;
};

// Who changes the rows would change them in somebody else's table.
void refuseForeignParts(const std::wstring& base, bool withShapes) {
  const std::wstring shapes = partOf(base, L".shp"), rows = partOf(base, L".dbf");
  const std::wstring& dataset = withShapes && isThere(shapes) ? shapes : rows;
  for (const std::wstring& part : {rows, partOf(base, L".shx")}) {
    if (isThere(part) && !isOwnFile(dataset, part))
      throw Failure{E_ACCESSDENIED, L"'" + dataset + L"' cannot be opened: '" + part +
                                        L"' is no file of its folder. Put the file itself there."};
  }
}

ComPtr<ISpatialReference> readReference(const std::wstring& base) {
  const std::string text = readOwnText(partOf(base, L".shp"), partOf(base, L".prj"));
  if (text.empty()) return unknownSpatialReference();
  const auto reference = spatialReferenceOf(fromUtf8(text));
  return reference ? reference : unknownSpatialReference();
}

void writeReference(const std::wstring& base, ISpatialReference* reference) {
  const std::filesystem::path shapes = toSystemPath(partOf(base, L".shp"));
  const std::string system = toUtf8(describeReference(reference).definition);
  refuseOtherSystem(shapes, system);
  const std::wstring file = partOf(base, L".prj");
  if (isReadByOthers(shapes, toSystemPath(file)) && sharesSystemOfOthers(shapes, system)) return;
  if (system.empty())
    DeleteFileW(file);
  else if (!writeFileBeside(shapes, toSystemPath(file), system))
    throw Failure{lastErrorCode(), L"'" + file + L"' cannot be written."};
}

// Attributes come under names of their own where the file's is taken: by the id, the shape or another one.
void addAttributes(TableInfo& info, const std::vector<FieldInfo>& attributes) {
  for (FieldInfo field : attributes) {
    const std::wstring name = field.name;
    for (int number = 1; info.find(field.name) >= 0; ++number) {
      const std::wstring ending = L"_" + std::to_wstring(number);
      field.name = std::wstring(beginningOf(name, 10 - ending.size())) + ending;
    }
    info.fields.push_back(std::move(field));
  }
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

// The one of its files that is always there.
LastingNumber fileOf(const std::wstring& base, bool hasShapes) {
  return lastingNumberOfFile(toSystemPath(partOf(base, hasShapes ? L".shp" : L".dbf")));
}

// Tables of this process whose rows somebody knows by their places, though nobody has them open. They are not
// packed.
class PlacesInUse {
 public:
  explicit PlacesInUse(std::wstring base) : base_(std::move(base)) {
    const std::lock_guard lock(mutex());
    all().insert(base_);
  }
  ~PlacesInUse() {
    const std::lock_guard lock(mutex());
    all().erase(all().find(base_));
  }
  PlacesInUse(const PlacesInUse&) = delete;
  PlacesInUse& operator=(const PlacesInUse&) = delete;
  static bool areIn(const std::wstring& base) {
    const std::lock_guard lock(mutex());
    return all().contains(base);
  }

 private:
  static std::mutex& mutex() {
    static auto& only = *new std::mutex;
    return only;
  }
  static std::multiset<std::wstring>& all() {
    static auto& only = *new std::multiset<std::wstring>;
    return only;
  }
  std::wstring base_;
};

}  // namespace

class ShapefileWriter final : public RowWriter {
 public:
  // Its rows have the fields of `told`.
  ShapefileWriter(std::shared_ptr<ShapefileTable> table, std::shared_ptr<const TableInfo> told)
      : table_(std::move(table)), told_(std::move(told)) {
    const std::lock_guard lock(table_->mutex_);
    table_->writers_.push_back(this);
  }
  ~ShapefileWriter() override {
    try {
      flush();
    } catch (...) {  // whoever wants to know calls flush
    }
    const std::lock_guard lock(table_->mutex_);
    std::erase(table_->writers_, this);
  }
  std::int64_t insert(std::span<const Cell> row, std::optional<std::int64_t> id) override {
    const std::lock_guard lock(table_->mutex_);
    const std::uint32_t place = table_->insert(withFieldsOfNow(row), id);
    if (inserted_.empty() || inserted_.back().end != place) inserted_.push_back({place, place});
    ++inserted_.back().end;
    return place;
  }
  void flush() override { table_->flush(); }
  void takeBack() override {
    const std::lock_guard lock(table_->mutex_);
    table_->takeBack(std::exchange(inserted_, {}));
  }

  // The places behind are gone, and may be those of others' rows soon.
  void forget(std::uint32_t count) {
    std::erase_if(inserted_, [&](const ShapefileTable::Places& rows) { return rows.begin >= count; });
    if (!inserted_.empty()) inserted_.back().end = std::min(inserted_.back().end, count);
  }

 private:
  std::span<const Cell> withFieldsOfNow(std::span<const Cell> row) {
    const auto now = table_->info();
    if (now == told_) return row;
    if (now != now_) places_ = placesToWrite(*told_, *now), now_ = now;
    row_.assign(now->fields.size(), Cell::unset());
    for (std::size_t i = 0; i < row.size(); ++i) row_[static_cast<std::size_t>(places_[i])] = row[i];
    return row_;
  }

  std::shared_ptr<ShapefileTable> table_;
  std::shared_ptr<const TableInfo> told_, now_;
  std::vector<std::int32_t> places_;  // of the fields told, in the table as it is now
  std::vector<Cell> row_;
  std::vector<ShapefileTable::Places> inserted_;
};

ShapefileTable::ShapefileTable(const std::wstring& base, const std::wstring& name, RandomFile::Mode mode)
    : base_(base), name_(name), mode_(mode), lock_(partOf(base, L".dbf")) {
  const bool withShapes = !equalNoCase(FileSystemPath(name).GetExtension(false).view(), L"dbf");
  // Other programs replace one file behind the other: the first one has to be there still when the last one is open.
  constexpr int kAttempts = 10;
  for (int i = 0; i < kAttempts && !(parts_.attributes && parts_.attributes->isInPlace()); ++i) {
    parts_.attributes = std::make_shared<DbfFile>(base, mode);
    refuseForeignParts(base, withShapes);
    if (withShapes && FileExists(partOf(base, L".shp")))
      parts_.shapes = std::make_shared<ShpFile>(base, mode);
  }
  if (parts_.shapes && rows() > parts_.shapes->count())
    throw Failure{E_FAIL, L"'" + base + L".shp' is incomplete: there are more rows than shapes."};
  describe();
}

void ShapefileTable::describe() {
  auto info = std::make_shared<TableInfo>();
  info->name = name_;
  FieldInfo id;
  id.name = parts_.shapes ? L"FID" : L"OID";
  id.type = qiroFieldTypeOID;
  id.required = true, id.editable = false, id.nullable = false;
  info->fields.push_back(std::move(id));
  info->oid = 0;
  if (parts_.shapes) {
    const std::int32_t code = parts_.shapes->code();
    if (shapeTypeOf(code) == qiroGeometryNull)
      throw Failure{E_FAIL, L"'" + base_ + L".shp' holds shapes of a kind that cannot be read."};
    FieldInfo shape;
    shape.name = L"Shape";
    shape.type = qiroFieldTypeGeometry;
    shape.required = true;
    shape.geometry =
        definitionOf({shapeTypeOf(code), hasZ(code), parts_.shapes->hasMeasures(), readReference(base_)});
    info->fields.push_back(std::move(shape));
    info->shape = 1;
  }
  addAttributes(*info, parts_.attributes->fields());
  parts_.info = std::move(info);
}

ShapefileTable::~ShapefileTable() {
  try {
    if (removed_ || !hasOwnRows()) return;  // new files of others stay as they are
    if (shapesChanged_) {
      startChanging();
      findExtent();
    }
    flush();
    // While others use the table, what was deleted or replaced stays where it is.
    const bool hasGaps = deleted_ || (parts_.shapes && parts_.shapes->hasGaps());
    if (hasGaps && !PlacesInUse::areIn(base_) && lock_.takeAlone()) {
      refresh();
      pack();
    }
  } catch (...) {  // the marks of deleted rows stay, and count
  }
}

void ShapefileTable::create(const std::wstring& base, const TableInfo& info) {
  std::vector<std::wstring> own;
  for (const wchar_t* const ending : {L".shp", L".shx", L".dbf", L".cpg", L".prj"})
    if (!isReadByOthers(toUtf8(base + L".shp"), toUtf8(base + ending))) own.push_back(base + ending);
  if (const std::wstring index = partOf(base, L".shx");
      info.shape >= 0 && isThere(index) && isReadByOthers(toUtf8(base + L".shp"), toUtf8(index)))
    DraftFiles::refuseToChange(toUtf8(index));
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
    for (const std::wstring& file : own) DeleteFileW(file);
    throw;
  }
}

bool ShapefileTable::isInPlace() {
  const std::lock_guard lock(mutex_);
  if (!hasOwnRows()) return false;
  if (!changing_) learnRows();
  return true;
}

// Who packs the table takes its mark away. A copy has the mark, and looks the same: under another name only the file itself
// is the table.
RecognisedTable::Test ShapefileTable::recognise() {
  const std::lock_guard lock(mutex_);
  if (changing_ || !hasOwnRows()) return nullptr;
  learnRows();
  const RecordFile::State before = records().state();
  return [before, mark = mark_, base = base_, file = fileOf(base_, parts_.shapes != nullptr),
          places = std::make_shared<const PlacesInUse>(base_)](TableStore& now) {
    auto* const table = dynamic_cast<ShapefileTable*>(&now);
    if (!table) return false;
    const std::lock_guard known(table->mutex_);
    if (table->base_ != base && fileOf(table->base_, table->parts_.shapes != nullptr) != file) return false;
    const RecordFile::State state = table->records().state();
    return (state.size == before.size && state.changedAt == before.changedAt) ||
           (mark != 0 && table->parts_.attributes->mark() == mark);
  };
}

std::optional<std::int64_t> ShapefileTable::lastRow() { return std::int64_t{candidates({}).end} - 1; }

bool ShapefileTable::hasOwnRows() const {
  return parts_.attributes->isInPlace() &&
         (changing_ || (!mayBeLookalikes_ && knownRecords_.areIn(records())) ||
          (mark_ != 0 && parts_.attributes->mark() == mark_));
}

void ShapefileTable::learnRows() {
  if (!knownRecords_.learn(records())) return;
  mark_ = parts_.attributes->mark();
  if (mark_ == 0 && knownRecords_.areAny())
    mark_ = knownRecords_.checksum();  // as who changes them will mark them
}

// Before its first change.
void ShapefileTable::markRows() {
  if (std::exchange(isMarked_, true)) return;
  for (const auto& each : std::exchange(replaced_, {}))
    if (const auto table = each.lock()) table->mayBeLookalikes_ = true;
  learnRows();
  while (mark_ == 0) mark_ = std::random_device()();
  if (parts_.attributes->mark() != mark_) parts_.attributes->putMark(mark_);
}

const RecordFile& ShapefileTable::records() const {
  if (parts_.shapes) return *parts_.shapes;
  return *parts_.attributes;
}

std::shared_ptr<const TableInfo> ShapefileTable::info() {
  const std::lock_guard lock(mutex_);
  return parts_.info;
}

// One change, flushed at its end unless it is one of several.
class ShapefileTable::Changing {
 public:
  explicit Changing(ShapefileTable& table) : lock_(table.mutex_), table_(table), alone_(!table.changing_) {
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
  std::lock_guard<std::recursive_mutex> lock_;
  ShapefileTable& table_;
  bool alone_;
};

void ShapefileTable::startChanging() {
  if (changing_) return;
  if (refuseChange_) refuseChange_();
  if (!parts_.attributes->canWrite() || (parts_.shapes && !parts_.shapes->canWrite()))
    throw Failure{E_ACCESSDENIED, L"'" + base_ + L"' is write-protected."};
  if (!hasOwnRows()) refuseReplaced(parts_.info->name);
  lock_.startWriting();
  changing_ = true;
  shapeIndexesGone_ = attributeIndexesGone_ = false;
  refresh();
  markRows();
  flushed_ = rows();
  // New shapes are added to the extent, so it must be there.
  if (parts_.shapes && !parts_.shapes->extent()) findExtent();
}

// The attributes go first: whoever adds rows writes their count last.
void ShapefileTable::refresh() {
  lock_.needOwn();
  const std::uint32_t before = rows();
  parts_.attributes->refresh();
  if (rows() > before) rowsOfOthers_ += rows() - before;
  if (!parts_.shapes) return;
  parts_.shapes->refresh();
  extentIsOld_ = shapesChanged_;
}

void ShapefileTable::shapesChange() {
  if (!std::exchange(shapeIndexesGone_, true))
    dropShapeIndexes(base_, !std::exchange(shapeIndexesSought_, true));
}
void ShapefileTable::attributesChange() {
  if (!std::exchange(attributeIndexesGone_, true))
    dropAttributeIndexes(base_, !std::exchange(attributeIndexesSought_, true));
}

std::unique_ptr<RowReader> ShapefileTable::read(const RowQuery& query) {
  const std::lock_guard lock(mutex_);
  if (!changing_) refresh();
  isInPlace();  // by its records it is known when rows are written back
  return std::make_unique<ShapefileReader>(weak_from_this(), parts_, query);
}

ShapefileTable::Candidates ShapefileTable::candidates(const std::optional<SearchBox>& area) {
  const std::lock_guard lock(mutex_);
  if (!changing_) refresh();
  return {rows(), area && parts_.shapes ? rowsMeeting(*area) : std::nullopt};
}

std::shared_ptr<void> ShapefileTable::holdRows() { return std::make_shared<Changing>(*this); }

std::optional<std::vector<std::int64_t>> ShapefileTable::rowsMeeting(const SearchBox& area) {
  const ShpFile::State state = parts_.shapes->state();
  if (asked_ != state) {  // a single question is answered sooner without an index
    index_.reset();
    asked_ = state;
    return {};
  }
  if (!index_) {
    // Two changes within one tick of the clock leave the same time.
    constexpr std::int64_t kTick = 20'000'000;
    const auto now = std::chrono::system_clock::now().time_since_epoch();
    if (std::chrono::nanoseconds(now).count() - state.changedAt < kTick) return {};
    std::vector<RowBoxes::Entry> boxes;
    ShpRecords shapes = parts_.shapes->records();
    for (std::uint32_t row = 0; row < rows(); ++row) {
      const Box box = boxOfRecord(shapes.record(row));
      if (!box.IsEmpty()) boxes.push_back({row, box});
    }
    index_ = std::make_unique<RowBoxes>(boxes);
  }
  return index_->rowsMeeting(area);
}

std::int64_t ShapefileTable::count(const RowQuery& query) {
  const auto reader = read(query);
  std::int64_t rows = 0;
  while (reader->next()) ++rows;
  return rows;
}

Box ShapefileTable::extent() {
  const std::lock_guard lock(mutex_);
  if (!parts_.shapes) return {};
  if (extentIsOld_ || !parts_.shapes->extent()) findExtent();
  return parts_.shapes->extent()->box;
}

void ShapefileTable::findExtent() {
  Extent extent;
  DbfRows attributes(*parts_.attributes);
  ShpRecords shapes = parts_.shapes->records();
  for (std::uint32_t row = 0; row < rows(); ++row) {
    if (attributes.go(row)) extent = joined(extent, extentOfRecord(shapes.record(row)));
  }
  parts_.shapes->setExtent(extent);
  extentIsOld_ = false;
}

std::unique_ptr<RowWriter> ShapefileTable::writer() { return writerOf(*info()); }
std::unique_ptr<RowWriter> ShapefileTable::writerOf(const TableInfo& known) {
  const std::lock_guard lock(mutex_);
  if (!parts_.attributes->canWrite() || (parts_.shapes && !parts_.shapes->canWrite()))
    throw Failure{E_ACCESSDENIED, L"'" + base_ + L"' is write-protected."};
  const bool isNow = &known == parts_.info.get();
  return std::make_unique<ShapefileWriter>(shared_from_this(),
                                           isNow ? parts_.info : std::make_shared<const TableInfo>(known));
}

std::string ShapefileTable::recordOf(const Cell& cell) const {
  Shape shape;
  if (!cell.isNull() && !readShapeForCopy(readShapeBlob(cell.data).wkb, shape)) refuseShape(cell.data);
  const qiroGeometryType wanted = shapeTypeOf(parts_.shapes->code());
  if (!shape.isEmpty() && shape.type != wanted)
    throw Failure{E_INVALIDARG, L"'" + name_ + L"' holds shapes of another kind."};
  if (!cell.isNull() && shape.isEmpty()) Losses::count(L"Shape", L"empty, and stored as missing");
  if (hasZ(parts_.shapes->code()) && !shape.isEmpty() && !shape.hasZ)
    Losses::count(L"Shape", L"without Z values, and given 0");
  return writeShapeRecord(std::move(shape), parts_.shapes->code());
}

// Places up to there get rows that are deleted from the beginning, and are not packed for that.
void ShapefileTable::leaveEmpty(std::int64_t end) {
  for (std::uint32_t id = rows(); id < end; id = rows()) {
    if (parts_.shapes) parts_.shapes->put(id, recordOf({}));
    parts_.attributes->appendDeleted();
  }
}

std::uint32_t ShapefileTable::insert(std::span<const Cell> row, std::optional<std::int64_t> wanted) {
  const std::lock_guard lock(mutex_);
  startChanging();
  const auto first = static_cast<std::size_t>(parts_.firstAttribute());
  for (std::size_t i = first; i < row.size(); ++i)
    if (parts_.attributes->isTooNarrow(i - first, row[i])) return widen(i - first), insert(row, wanted);
  if (keepsPositions_ && wanted && *wanted <= INT32_MAX) leaveEmpty(*wanted);
  const std::uint32_t id = rows();
  // The row counts once its attributes are there; the shape of one that they refuse is written over.
  if (parts_.shapes) {
    shapesChange();
    parts_.shapes->put(id, recordOf(row[static_cast<std::size_t>(parts_.info->shape)]));
  }
  attributesChange();
  parts_.attributes->append(row.subspan(first));
  return id;
}

void ShapefileTable::update(std::int64_t id, std::span<const std::int32_t> fields,
                            std::span<const Cell> values) {
  const Changing change(*this);
  const auto row = static_cast<std::uint32_t>(id);
  if (id < 0 || id >= rows()) throw Failure{E_INVALIDARG, L"There is no such row in '" + name_ + L"'."};
  if (parts_.attributes->isDeleted(row))
    throw Failure{E_FAIL,
                  L"The row " + std::to_wstring(id) + L" of '" + name_ + L"' does not exist any more."};
  for (std::size_t i = 0; i < fields.size(); ++i) {
    const std::int32_t attribute = fields[i] - parts_.firstAttribute();
    if (attribute < 0 || !parts_.attributes->isTooNarrow(static_cast<std::size_t>(attribute), values[i]))
      continue;
    widen(static_cast<std::size_t>(attribute));
    return update(id, fields, values);
  }
  // A value that does not fit must not leave half of a change.
  std::optional<std::string> shape;
  std::vector<std::size_t> changed;
  std::vector<Cell> cells;
  for (std::size_t i = 0; i < fields.size(); ++i) {
    if (fields[i] == parts_.info->shape) {
      shape = recordOf(values[i]);
    } else if (fields[i] != parts_.info->oid) {
      changed.push_back(static_cast<std::size_t>(fields[i] - parts_.firstAttribute()));
      cells.push_back(values[i]);
    }
  }
  if (!changed.empty()) {
    attributesChange();
    parts_.attributes->replace(row, changed, cells);
    if (!parts_.shapes) knownRecords_.forget(row, row + 1);
  }
  if (!shape) return;
  shapesChange();
  knownRecords_.forget(row, row + 1);
  parts_.shapes->put(row, *shape);
  extentIsOld_ = shapesChanged_ = true;
}

void ShapefileTable::updateOf(const TableInfo& known, std::int64_t id, std::span<const std::int32_t> fields,
                              std::span<const Cell> values) {
  const std::lock_guard lock(mutex_);  // the fields stay where they are until it is written
  if (&known == parts_.info.get()) return update(id, fields, values);
  update(id, placesToWrite(known, fields, *parts_.info), values);
}

// All of them or none: callers tell what is gone by whether this has failed.
void ShapefileTable::remove(std::span<const std::int64_t> ids) {
  const Changing change(*this);
  std::vector<std::uint32_t> there;
  for (const std::int64_t id : ids) {
    const auto row = static_cast<std::uint32_t>(id);
    if (id >= 0 && id < rows() && !parts_.attributes->isDeleted(row)) there.push_back(row);
  }
  if (there.empty()) return;
  attributesChange();
  shapesChange();
  auto next = there.begin();
  try {
    for (; next != there.end(); ++next) parts_.attributes->markDeleted(*next);
  } catch (...) {
    while (next != there.begin()) parts_.attributes->bringBack(*--next);
    throw;
  }
  deleted_ = true;
  extentIsOld_ = shapesChanged_ = parts_.shapes != nullptr;
}

void ShapefileTable::flush() {
  const std::lock_guard lock(mutex_);
  if (!changing_) return;
  const struct End {
    ShapefileTable& table;
    ~End() { table.changing_ = false, table.lock_.endWriting(); }
  } end{*this};
  try {
    // The attributes go last: their count says how many rows there are.
    if (parts_.shapes) parts_.shapes->flush(rows());
    parts_.attributes->flush();
    knownRecords_.written(records());
  } catch (...) {
    dropNewRows();
    throw;
  }
}

// Not all that is new is there: then none of it counts, for us and for other programs.
void ShapefileTable::dropNewRows() noexcept {
  try {
    cutBack(flushed_);
  } catch (...) {  // the disk fails altogether, which is told already
  }
}

void ShapefileTable::cutBack(std::uint32_t count) {
  parts_.attributes->cutBack(count);
  if (parts_.shapes) parts_.shapes->cutBack(count);
  knownRecords_.forget(count, std::numeric_limits<std::uint32_t>::max());
  extentIsOld_ = shapesChanged_ = parts_.shapes != nullptr;
  flushed_ = std::min(flushed_, count);
  for (ShapefileWriter* writer : writers_) writer->forget(count);
}

// Rows at the end go with their places. Those that others have added behind stay where they are, and so do
// places that somebody may be reading: there the rows are deleted.
void ShapefileTable::takeBack(std::span<const Places> inserted) {
  const Changing change(*this);
  if (parts_.attributes.use_count() == 1 && lock_.takeAlone()) {
    for (; !inserted.empty() && inserted.back().end == rows(); inserted = inserted.first(inserted.size() - 1))
      cutBack(inserted.back().begin);
    lock_.share();
  }
  std::vector<std::int64_t> rest;
  for (const Places& rows : inserted)
    for (std::uint32_t row = rows.begin; row < rows.end; ++row) rest.push_back(row);
  if (!rest.empty()) remove(rest);
}

void ShapefileTable::setReference(ISpatialReference* reference) {
  const std::lock_guard lock(mutex_);
  if (!parts_.shapes) return;
  writeReference(base_, reference);
  describe();
}

void ShapefileTable::addField(const FieldInfo& field) {
  if (info()->find(field.name) >= 0)
    throw Failure{E_INVALIDARG, L"'" + name_ + L"' has a field '" + field.name + L"' already."};
  changeFields({.added = &field});
}

void ShapefileTable::deleteField(std::wstring_view name) {
  const std::int32_t field = info()->find(name);
  if (field < parts_.firstAttribute())
    throw Failure{E_INVALIDARG,
                  L"'" + name_ + L"' has no field '" + std::wstring(name) + L"' that could go."};
  if (parts_.attributes->fields().size() == 1)
    throw Failure{E_INVALIDARG,
                  L"'" + name_ + L"' must keep one field: files of its kind have no rows without."};
  changeFields({.dropped = static_cast<std::size_t>(field - parts_.firstAttribute())});
}

// Searches for an area make their index by themselves; here it is only forgotten.
void ShapefileTable::addIndex(const IndexInfo& index) {
  const auto known = info();
  if (known->shape < 0 || index.fields.size() != 1 || known->find(index.fields.front()) != known->shape)
    return TableStore::addIndex(index);
  const std::lock_guard lock(mutex_);
  index_.reset();
}

void ShapefileTable::lockSchema(bool exclusive) {
  const std::lock_guard lock(mutex_);
  if (!exclusive) return lock_.release();
  if (!lock_.keepAlone())
    throw Failure{HRESULT_FROM_WIN32(33), L"'" + name_ + L"' is open in another program."};
}

// The attributes are written anew, beside the old ones, and then take their place.
void ShapefileTable::changeFields(const DbfFile::Changes& changes) {
  const std::lock_guard lock(mutex_);  // until the new ones are known here
  {
    const Changing change(*this);
    if (!lock_.takeAlone())
      throw Failure{E_ACCESSDENIED,
                    L"The fields of '" + name_ + L"' cannot change: another program has it open."};
    try {
      NewParts changed(base_);
      parts_.attributes->copyTo(changed.base(), changes);
      dropAttributeIndexes(base_);
      changed.takePlace();
    } catch (...) {
      lock_.share();
      throw;
    }
  }
  parts_.attributes = std::make_shared<DbfFile>(base_, mode_);
  if (!changes.widened) describe();  // it is the same field
  lock_.share();
}

// What is written so far counts first: its number is in the file that is written anew.
void ShapefileTable::widen(std::size_t attribute) {
  flush();
  changeFields({.widened = attribute});
}

void ShapefileTable::renamed(const std::wstring& base, const std::wstring& name) {
  const std::lock_guard lock(mutex_);
  base_ = base;
  name_ = name;
  lock_.moved(partOf(base, L".dbf"));
  parts_.attributes->moved(base);
  describe();
}

// Rows are copied as they are: packing changes no type, no width and no encoding of files of others. Who has cancelled his
// tool does not wait for it: the rows are gone, and their places may stay. The mark stays where no row gets another place.
void ShapefileTable::pack() {
  constexpr std::uint32_t kRowsAtOnce = 4096;
  NewParts packed(base_);
  bool moves = deleted_;
  if (parts_.shapes) {
    DbfRows attributes(*parts_.attributes);
    parts_.shapes->copyTo(packed.base(), [&](std::uint32_t row) {
      if (row % kRowsAtOnce == 0 && RunningTracker::isCancelled()) throw E_ABORT;
      if (row >= rows()) return false;
      const bool stays = attributes.go(row);
      moves = moves || !stays;
      return stays;
    });
  }
  parts_.attributes->copyTo(packed.base(), {.withoutDeleted = moves});
  dropShapeIndexes(base_);
  dropAttributeIndexes(base_);
  packed.takePlace();
}

}  // namespace qiro::store
