/*
 * Holds one row: its values, and the ways to read, change, store and delete it. A row that a
 * cursor shows fetches a cell from the RowReader until its slot is marked as read; from then on
 * its own cell counts. keepValues and leave cut it off before the reader moves on. Changes gather
 * in the slots and reach the table through Store or writeChanges, after hold has made sure that
 * the row is still there. Shapes stay stored blobs until a geometry is asked for, and go from row
 * to row without becoming one.
 */
#include "platform/geodatabase/table/rowobject.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <span>
#include <utility>

#include "platform/com/losses.h"
#include "platform/com/writtendate.h"
#include "platform/geodatabase/fieldvalue.h"
#include "platform/geodatabase/files/dbffile.h"
#include "platform/geodatabase/schema/fieldobject.h"
#include "platform/geodatabase/shapeforcopy.h"
#include "platform/geodatabase/store/raisedshape.h"
#include "platform/geodatabase/store/shapeblob.h"
#include "platform/geodatabase/table/owndeletions.h"
#include "platform/geodatabase/workspace/changes.h"
#include "platform/geodatabase/workspace/workspaceobject.h"
#include "platform/geometry/coordinatesystem.h"
#include "platform/geometry/globe.h"
#include "platform/geometry/spatialreferenceenvironment.h"
#include "platform/os/utf8.h"

namespace qiro {

using store::Cell;

RowLayout::RowLayout(std::shared_ptr<const store::TableInfo> table) : info(std::move(table)) {
  if (info->shape >= 0)
    shape = store::shapeColumnOf(info->fields[static_cast<std::size_t>(info->shape)].geometry.get());
  // Negative if there is no such field, so comparing it with a position never fits then.
  subtype = info->find(info->subtypeField);
  for (std::int32_t i = 0; i < static_cast<std::int32_t>(info->fields.size()); ++i) {
    const store::FieldInfo& field = info->fields[static_cast<std::size_t>(i)];
    // The first raster field counts, where a table has several.
    if (field.type == qiroFieldTypeRaster && raster < 0) raster = i;
    if (field.type == qiroFieldTypeGlobalID)
      globalId = i;
    else if (!field.nullable && !field.filledByStore && !field.computed && i != info->oid && i != info->shape)
      needed.push_back(i);
  }
}

const ComPtr<IFields>& RowLayout::fields() const {
  // Made when first asked for, then shared by the rows of this layout.
  if (!fields_) fields_ = make<Fields>(info->fields);
  return fields_;
}

std::int32_t objectIdOf(std::int64_t row) {
  // 2147483647 is returned as it is, 2147483648 is refused and not cut to a wrong id.
  if (row >= INT32_MIN && row <= INT32_MAX) return static_cast<std::int32_t>(row);
  throw Failure{DISP_E_OVERFLOW, L"The object id " + std::to_wstring(row) + L" is too large."};
}

void refuseWithoutKey(const store::TableInfo& table) {
  throw Failure{E_FAIL, L"The rows of '" + table.name +
                            L"' cannot be changed or deleted: it has no key that tells them apart."};
}

// Tells whether a value can go from one field to the other as it is stored, except that a shape
// may still have to be projected or given z and m.
bool fitsProjected(const RowLayout& from, std::int32_t source, const RowLayout& to, std::int32_t target) {
  const store::FieldInfo& given = from.info->fields[static_cast<std::size_t>(source)];
  const store::FieldInfo& wanted = to.info->fields[static_cast<std::size_t>(target)];
  if (given.type != wanted.type) return false;
  if (target == to.info->shape) {
    // z and m may be missing in the source but not in the target alone: false <= true passes, true
    // <= false does not. Rows that are read projected are left out, since their stored shape is
    // not the one they show.
    return source == from.info->shape && !from.output && from.shape.z <= to.shape.z &&
           from.shape.m <= to.shape.m && from.shape.type == to.shape.type;
  }
  // A length of 0 is no limit. Texts of 40 fit into 50, but not those of 50 into 40, nor unlimited
  // ones into 50.
  const bool unlimited = wanted.length <= 0;
  return given.type != qiroFieldTypeString || unlimited ||
         (given.length > 0 && given.length <= wanted.length);
}

// Stricter than fitsProjected: a shape also needs the same z, m and reference, so that its blob
// can be copied unchanged.
bool fitsAsItIs(const RowLayout& from, std::int32_t source, const RowLayout& to, std::int32_t target) {
  return fitsProjected(from, source, to, target) &&
         (target != to.info->shape ||
          (from.shape.z == to.shape.z && from.shape.m == to.shape.m &&
           store::sameReference(from.shape.reference.get(), to.shape.reference.get())));
}

RowObject::RowObject(ComPtr<TableObject> table, std::shared_ptr<const RowLayout> layout)
    : table_(std::move(table)), layout_(std::move(layout)) {
  slots_.resize(layout_->info->fields.size());
  cells_.resize(slots_.size(), Cell::unset());
  // There is no reader to fetch from, so the row's own cells have to count from the start.
  for (Slot& slot : slots_) slot.read = true;
  InitDefaultValues();
  for (Slot& slot : slots_) slot.changed = false;  // nobody has put them
}

RowObject::RowObject(ComPtr<TableObject> table, std::shared_ptr<const RowLayout> layout,
                     store::RowReader& reader, std::optional<std::int64_t> filling)
    : table_(std::move(table)), layout_(std::move(layout)) {
  slots_.resize(layout_->info->fields.size());
  cells_.resize(slots_.size());
  show(reader, filling);
}

RowObject::~RowObject() = default;

HRESULT RowObject::QueryInterface(REFIID id, void** out) {
  // The object itself is handed out under its own id. That is how query<RowObject> tells rows of
  // ours from others.
  if (out && id == RowObject::iid) {
    *out = this;
    AddRef();
    return S_OK;
  }
  const bool ofShapes = id == IFeature::iid || id == IFeatureBuffer::iid || id == IFeatureProject::iid ||
                        id == IFeatureShapeInput::iid;
  // A row without a shape field must not pass for a feature, though the class has the interfaces.
  if (ofShapes && layout_->info->shape < 0) {
    if (!out) return E_POINTER;
    *out = nullptr;
    return E_NOINTERFACE;
  }
  return Object::QueryInterface(id, out);
}

// Makes the object stand for the reader's current row. The reader is not owned: before it moves or
// goes, keepValues or leave has to be called if somebody still uses the row. Changes that were not
// written are dropped here.
void RowObject::show(store::RowReader& reader, std::optional<std::int64_t> filling) {
  reader_ = &reader;
  filling_ = filling;
  id_ = reader.id();
  inTable_ = true;
  isHeld_ = isGone_ = false;
  shape_.reset();
  for (Slot& slot : slots_) slot.read = slot.changed = false;
}

// Makes sure that the row is still the one that was read, before it is changed or deleted. What is
// returned has to be kept until the change is done. With isToStay a missing row is an error;
// without it, it is noted in isGone_. A row without a filling is not checked.
std::shared_ptr<void> RowObject::hold(bool isToStay) {
  if (!filling_) return nullptr;
  auto held = reader_ && !isHeld_ ? holdInTable(isToStay) : nullptr;
  // Compared after the row is held: if the table was filled anew before that, the id may be
  // somebody else's by now.
  if (!isGone_ && *filling_ != fillingOf(*table_))
    throw Failure{E_FAIL, L"The row " + std::to_wstring(id_) + L" of '" + layout_->info->name +
                              L"' does not exist any more: the table was written anew."};
  return held;
}

std::shared_ptr<void> RowObject::holdInTable(bool isToStay) {
  std::vector<std::int64_t> rows{id_};
  auto held = reader_->hold(rows);
  // The reader has taken the id out of the list, so it could not hold the row. If the id is still
  // in the table, the row has changed so that the search does not find it any more, and that is
  // refused for deletions too.
  if (rows.empty()) {
    const std::wstring row = L"row " + std::to_wstring(id_) + L" of '" + layout_->info->name + L"'";
    if (table_->hasRow(id_))
      throw Failure{E_FAIL, L"Others have changed the " + row +
                                L" meanwhile: it is none of those that were asked for any more."};
    if (isToStay) throw Failure{E_FAIL, L"The " + row + L" does not exist any more."};
    isGone_ = true;
  }
  isHeld_ = !isGone_;
  return held;
}

void RowObject::keepValues() {
  if (!reader_) return;
  for (std::int32_t i = 0; i < static_cast<std::int32_t>(slots_.size()); ++i) {
    // setCell copies texts and bytes, which otherwise point into memory of the reader.
    if (!slots_[static_cast<std::size_t>(i)].read) setCell(i, reader_->cell(i));
  }
  // Comes last: if copying runs out of memory, the row still has its reader, and the cursor can
  // call leave.
  reader_ = nullptr;
}

// The copy has its own values and no reader or filling, so it outlives the cursor's next step and
// hold does not check it. Its slots count as unchanged, even where this row has changes that are
// not written.
ComPtr<RowObject> RowObject::copy() {
  auto result = make<RowObject>(table_, layout_);
  for (std::int32_t i = 0; i < static_cast<std::int32_t>(slots_.size()); ++i) result->setCell(i, cell(i));
  result->id_ = id_;
  result->inTable_ = inTable_;
  return result;
}

void RowObject::leave() {
  reader_ = nullptr;
  for (std::size_t i = 0; i < slots_.size(); ++i) {
    // What was not fetched in time becomes an empty cell; values that were read or put stay. No
    // memory is needed for it, since this is called when there is none.
    if (!slots_[i].read) cells_[i] = {};
  }
}

bool RowObject::isHeldByOthers() {
  AddRef();
  // One reference is the cursor's own, so more than one left means that somebody else has the row.
  return Release() > 1;
}

// Texts and bytes in the result may point into the reader or the slot, so they are good until the
// reader moves or the cell is set again.
Cell RowObject::cell(std::int32_t index) {
  const auto at = static_cast<std::size_t>(index);
  return slots_[at].read || !reader_ ? cells_[at] : reader_->cell(index);
}

void RowObject::setCell(std::int32_t index, const Cell& cell) {
  const auto at = static_cast<std::size_t>(index);
  cells_[at] = cell;
  if (cell.kind == Cell::Kind::text || cell.kind == Cell::Kind::bytes) {
    // The cell has just a view of its data. The bytes go into the slot first, and then the cell is
    // made to point there.
    slots_[at].bytes.assign(cell.data);
    cells_[at].data = slots_[at].bytes;
  }
  slots_[at].read = true;
}

// Unlike setCell this copies no bytes: the caller has to keep them as long as the row uses the
// cell.
void RowObject::borrowCell(std::int32_t index, const Cell& cell) {
  cells_[static_cast<std::size_t>(index)] = cell;
  slots_[static_cast<std::size_t>(index)].read = true;
}

std::span<const Cell> RowObject::cells() {
  if (reader_) {
    for (std::int32_t i = 0; i < static_cast<std::int32_t>(cells_.size()); ++i) {
      // The slot is not marked as read, so the cells are fetched again next time, and keepValues
      // still copies them.
      if (!slots_[static_cast<std::size_t>(i)].read) cells_[static_cast<std::size_t>(i)] = reader_->cell(i);
    }
  }
  return cells_;
}

std::optional<std::int64_t> RowObject::givenId() const {
  const std::int32_t oid = layout_->info->oid;
  if (oid < 0 || !slots_[static_cast<std::size_t>(oid)].changed) return {};
  const Cell& cell = cells_[static_cast<std::size_t>(oid)];
  // An id counts as given if it was put and is a whole number above 0. For 0, -1 or a text there
  // is none.
  return cell.kind == Cell::Kind::integer && cell.integer > 0 ? std::optional(cell.integer) : std::nullopt;
}

void RowObject::inserted(std::int64_t id) {
  id_ = id;
  inTable_ = true;
  if (layout_->info->oid >= 0) setCell(layout_->info->oid, Cell::of(id));
  // The values are in the table now, so a later Store writes just what is changed after this.
  for (Slot& slot : slots_) slot.changed = false;
}

std::optional<std::int64_t> RowObject::cellId() {
  if (layout_->info->oid < 0) return {};
  const Cell id = cell(layout_->info->oid);
  return id.kind == Cell::Kind::integer ? std::optional(id.integer) : std::nullopt;
}

void RowObject::writeChangesTo(std::int64_t id) const {
  std::vector<std::int32_t> fields;
  std::vector<Cell> values;
  for (std::int32_t i = 0; i < static_cast<std::int32_t>(slots_.size()); ++i) {
    // The id is what the row is found by, and is not written even if it was put.
    if (!slots_[static_cast<std::size_t>(i)].changed || i == layout_->info->oid) continue;
    fields.push_back(i);
    values.push_back(cells_[static_cast<std::size_t>(i)]);
  }
  if (!fields.empty()) table_->store().updateOf(*layout_->info, id, fields, values);
}

void RowObject::writeChanges() {
  // Asked before the changes are looked at, so a row without a key is refused even if there is
  // nothing to write.
  if (id_ == store::noId) refuseWithoutKey(*layout_->info);
  if (std::ranges::none_of(slots_, &Slot::changed)) return;
  const auto held = hold(true);
  writeChangesTo(id_);
  // Not reached if the update throws, so the changes are still there for another try.
  for (Slot& slot : slots_) slot.changed = false;
}

HRESULT RowObject::get_Fields(IFields** fields) {
  return answer([&] { return layout_->fields().copyTo(fields); });
}

HRESULT RowObject::get_Value(std::int32_t index, VARIANT* value) {
  if (!value) return E_POINTER;
  if (!isField(index)) return reportError(E_INVALIDARG, L"The row has no field at this position.");
  return answer([&] {
    // A shape that is projected or already decoded is given as a geometry of the caller's own;
    // changing it does not touch shape_. Otherwise the stored cell is decoded like the other
    // values.
    if (index == layout_->info->shape && (layout_->output || shape_)) {
      const ComPtr<IGeometry> shape = shape_ ? cloneOf(shape_) : decodeShape();
      // Built before the old value is cleared, so a shape that cannot be read leaves the caller's
      // variable as it was.
      Variant result = shape ? Variant(static_cast<IUnknown*>(shape.get())) : Variant::null();
      VariantClear(value);
      *value = result.detach();
      return;
    }
    decode(cell(index), layout_->info->fields[static_cast<std::size_t>(index)], value);
  });
}

namespace {
// Other programs put ids of more than 32 bits into tables, and fractions into columns of whole numbers. They are read as the
// doubles that they are.
qiroFieldType typeToRead(const Cell& cell, qiroFieldType type) {
  // The comparison relies on the types of whole numbers standing first in the enumeration, up to
  // qiroFieldTypeInteger.
  const bool isWhole = type <= qiroFieldTypeInteger || type == qiroFieldTypeOID;
  // 2.5 in a column of whole numbers is read as a double, 2.0 is not; an id of 3000000000 is,
  // since it does not fit into 32 bits.
  const bool isFraction = cell.kind == Cell::Kind::real && cell.real != std::nearbyint(cell.real);
  const bool isLargeId = type == qiroFieldTypeOID && cell.kind == Cell::Kind::integer &&
                         !std::in_range<std::int32_t>(cell.integer);
  return (isWhole && isFraction) || isLargeId ? qiroFieldTypeDouble : type;
}
}  // namespace

// Others also put texts into columns of numbers, numbers into those of dates, and such that are too large for theirs. Readers
// are refused what means none there; a copy goes on without it and tells it.
void RowObject::decode(const Cell& cell, const store::FieldInfo& field, VARIANT* value) const {
  try {
    store::decodeCell(cell, typeToRead(cell, field.type), layout_->shape.reference.get(), value);
  } catch (const Failure& failure) {
    const bool isBlank =
        cell.kind == Cell::Kind::text && cell.data.find_first_not_of(' ') == std::string::npos;
    const bool isTooLarge = failure.code == DISP_E_OVERFLOW;
    const bool isForeign = failure.code == DISP_E_TYPEMISMATCH && field.type != qiroFieldTypeGeometry;
    if (!isTooLarge && !isForeign) throw;
    // Blanks in place of a number pass as null for everybody. Other such values do so just while
    // losses are heard; else the failure is thrown on with the field and the row in its words.
    if (!isBlank && !Losses::areHeard()) {
      const std::wstring row = id_ == store::noId ? L"a row" : L"row " + std::to_wstring(id_);
      throw Failure{failure.code, L"'" + field.name + L"' cannot be read in " + row + L" of '" +
                                      layout_->info->name + L"': " + failure.words};
    }
    Losses::count(field.name, isBlank      ? L"an empty text in place of another type, and left out"
                              : isTooLarge ? L"too large for the field, and left out"
                                           : L"of another type, and left out");
    VariantClear(value);
    value->vt = VT_NULL;
  }
}

void RowObject::changed(std::int32_t index) {
  slots_[static_cast<std::size_t>(index)].read = true;
  slots_[static_cast<std::size_t>(index)].changed = true;
  // The decoded shape is that of the old value and would hide the new one.
  if (index == layout_->info->shape) shape_.reset();
  // A code that was put counts as given, and InitDefaultValues does not replace it.
  if (index == layout_->subtype) isSubtypeOld_ = false;
}

namespace {
// Copies take texts along for which no column of a file has room: the file itself cuts and counts them.
bool isCutByFile(TableObject& table, const store::FieldInfo& field, const VARIANT& value) {
  // Without a listener for losses nobody would learn of the cut, so the usual limit stays in force
  // then.
  return value.vt == VT_BSTR && Losses::areHeard() &&
         qiro::textOf(value.bstrVal).size() > static_cast<std::size_t>(field.length) &&
         store::DbfFile::cutsTexts(field) && !table.workspace().store().isDatabase();
}

// Files keep days alone: those that are written, whatever the zone. Empty for all other values.
Variant clockForFile(TableObject& table, const store::FieldInfo& field, const VARIANT& value) {
  if (field.type != qiroFieldTypeDate || value.vt != VT_BSTR || table.workspace().store().isDatabase())
    return {};
  const auto date = dateIn(qiro::textOf(value.bstrVal));
  // A text that says 01:30 on 1 January in a zone five hours ahead stays 1 January, though it is
  // still 31 December in UTC. A text without a zone gives an empty result and is encoded the usual
  // way.
  return date && date->zone ? Variant::date(dateAt(date->clock)) : Variant();
}
}  // namespace

// Encodes a value and marks the field as changed. With checked, computed fields and values that
// the field does not allow are refused; the unchecked way is for raw values and ids. Everything
// that can refuse comes before setCell, so a refused value leaves the old one in place.
HRESULT RowObject::put(std::int32_t index, const VARIANT& value, bool checked) {
  if (!isField(index)) return reportError(E_INVALIDARG, L"The row has no field at this position.");
  return answer([&] {
    const auto at = static_cast<std::size_t>(index);
    const store::FieldInfo& field = layout_->info->fields[at];
    // A new row may be given an empty value for a computed field, which a caller does who goes
    // through the fields one by one.
    if (checked && field.computed && index != layout_->info->oid && (inTable_ || !Variant(value).isEmpty()))
      refuseComputed(field.name);
    std::int32_t reference = layout_->info->shapeReference;
    // The table has no single reference for its shapes, so the number stored with this one comes
    // from the shape itself.
    if (index == layout_->info->shape && reference == 0 && table_) {
      ComPtr<ISpatialReference> own;
      if (const auto shape = query<IGeometry>(Variant(value).object()))
        shape->get_SpatialReference(own.out());
      reference = table_->store().idOfReference(own.get());
    }
    std::optional<store::FieldInfo> endless;
    // A length of 0 means no limit, so encoding lets the long text through. The field is copied
    // because the layout is shared.
    if (table_ && isCutByFile(*table_, field, value)) endless = field, endless->length = 0;
    const Variant clock = table_ ? clockForFile(*table_, field, value) : Variant();
    Cell cell = store::encodeCell(clock.isEmpty() ? value : clock, endless ? *endless : field, layout_->shape,
                                  reference, offered_);
    if (checked) store::requireValue(field, cell);
    // An empty value in a field that refuses null is marked as not set, which keeps it apart from
    // a null that somebody has put.
    cell.isUnset = !checked && !field.nullable && value.vt == VT_EMPTY;
    setCell(index, cell);
    changed(index);
  });
}

HRESULT RowObject::put_Value(std::int32_t index, const VARIANT& value) { return put(index, value, true); }
HRESULT RowObject::put_RawValue(std::int32_t index, const VARIANT& value) { return put(index, value, false); }
HRESULT RowObject::LeaveToTable(std::int32_t index) {
  // S_FALSE tells the caller that the field was left alone: it is not one the table works out, or
  // the row is stored already.
  const bool isLeft =
      !inTable_ && isField(index) && layout_->info->fields[static_cast<std::size_t>(index)].workedOut;
  return isLeft ? put(index, Variant(), false) : S_FALSE;
}

HRESULT RowObject::CanTakeValue(IRowBuffer* source, const FieldPair& fields) {
  const auto row = query<RowObject>(source);
  if (!row || !row->isField(fields.source) || !isField(fields.target)) return S_FALSE;
  const RowLayout& from = row->layout();
  // Rasters are not compared further, since takeRaster brings them over in its own way.
  if (fields.source == from.raster && fields.target == layout_->raster) return S_OK;
  // Goes by the fields and not by the value at hand, so the answer holds for the other rows of the
  // two tables as well.
  const bool refusesNull = !layout_->info->fields[static_cast<std::size_t>(fields.target)].nullable &&
                           from.info->fields[static_cast<std::size_t>(fields.source)].nullable;
  return !refusesNull && fitsProjected(from, fields.source, *layout_, fields.target) ? S_OK : S_FALSE;
}

// Takes over stored values without making variants of them. The pairs have to be such as
// CanTakeValue agrees to: positions and types are not looked at again. If one value fails, those
// before it stay taken.
HRESULT RowObject::TakeValues(IRowBuffer* source, std::int32_t count, const FieldPair* fields) {
  const auto row = query<RowObject>(source);
  if (!row) return reportError(E_INVALIDARG, L"The row does not come from a table of ours.");
  return answer([&] {
    for (const FieldPair& pair : std::span(fields, static_cast<std::size_t>(count))) {
      const Cell value = row->cell(pair.source);
      if (pair.target == layout_->info->shape && !value.isNull()) {
        takeShape(*row, value.data);
      } else if (pair.target == layout_->raster && !value.isNull()) {
        takeRaster(*row, pair.target, value.data);
      } else {
        setCell(pair.target, value);
      }
      changed(pair.target);
    }
  });
}

// The index goes in and out: the search starts at it, and it comes back as the place in the list
// of pairs, not as a field. To go on, the caller passes the next place; -1 says that there is
// none.
HRESULT RowObject::FindBeyond(std::int32_t count, const FieldPair* fields, std::int32_t* index) {
  if (!index) return E_POINTER;
  return answer([&] {
    for (; *index < count; ++*index) {
      const std::int32_t target = fields[*index].target;
      const store::FieldInfo& field = layout_->info->fields[static_cast<std::size_t>(target)];
      if (!store::isWithinLimits(field, cell(target))) return;
    }
    *index = -1;
  });
}

// Where rows have no rasters, the name of a file would lead nowhere.
void RowObject::takeRaster(const RowObject& source, std::int32_t target, std::string_view value) {
  TablePart* const from = source.table_->part();
  TablePart* const to = table_->part();
  // The source keeps no rasters of its own, so its bytes are taken over as they are.
  if (!from) return setCell(target, Cell::bytes(value));
  setCell(target, to ? Cell::bytes(to->take(*from, source.id(), value)) : Cell());
}

// As it is stored, or projected without making an object of it.
void RowObject::takeShape(const RowObject& source, std::string_view blob) {
  store::ShapeBlob stored = store::readShapeBlob(blob);
  // Refused before anything is written, so a broken blob does not reach the new table.
  if (!stored.valid || !store::isWholeWkb(stored.wkb)) store::refuseShape(blob, source.nameOfShape());
  const store::ShapeColumn &own = layout_->shape, &other = source.layout().shape;
  // A target with z takes a shape without it if it may lack z; otherwise the missing ordinates
  // have to be added. The same goes for m.
  const bool lacksSome = (own.z && !own.mayLackZ && !other.z) || (own.m && !own.mayLackM && !other.m);
  std::string raised;
  if (const std::string wkb = lacksSome ? store::raisedShape(stored.wkb, own.z, own.m) : ""; !wkb.empty()) {
    store::appendShapeHeader(raised, stored.reference, stored.box, !stored.box.IsEmpty());
    // The bytes are appended first and blob is pointed at them afterwards, as the string may move
    // while it grows. The parts are read again because they pointed into the old blob; raised has
    // to live as long as they are used.
    blob = raised += wkb;
    stored = store::readShapeBlob(raised);
  }
  const std::int32_t index = layout_->info->shape;
  ISpatialReference* const from = source.layout().shape.reference.get();
  const auto at = static_cast<std::size_t>(index);
  // Above 0 where the table keeps a reference with each row: the shape then stays unprojected, and
  // just the number in its header is new.
  const std::int32_t ofRow = layout_->info->shapeReference == 0 ? table_->store().idOfReference(from) : 0;
  if (ofRow > 0) {
    slots_[at].bytes.clear();
    store::appendShapeHeader(slots_[at].bytes, ofRow, stored.box, !stored.box.IsEmpty());
    slots_[at].bytes += stored.wkb;
    return void(cells_[at] = Cell::bytes(slots_[at].bytes));
  }
  if (store::sameReference(from, layout_->shape.reference.get())) return setCell(index, Cell::bytes(blob));
  slots_[at].bytes.clear();
  store::projectShape(blob, from, layout_->info->shapeReference, layout_->shape, slots_[at].bytes);
  cells_[at] = Cell::bytes(slots_[at].bytes);
}

HRESULT RowObject::put_ObjectID(std::int32_t id) {
  if (layout_->info->oid < 0) return reportError(E_FAIL, L"The table has no object ids.");
  // Not checked as a user's value would be. givenId tells it afterwards if it is above 0.
  return put(layout_->info->oid, Variant(id), false);
}

HRESULT RowObject::put_GlobalID(std::int32_t index, const wchar_t* id) {
  RETURN_IF_FAILED(put(index, Variant(id), false));
  // Set after the value was accepted, so a refused id does not count as given.
  globalIdGiven_ = true;
  return S_OK;
}

HRESULT RowObject::get_OID(std::int32_t* id) {
  if (!id) return E_POINTER;
  if (layout_->info->oid < 0) return reportError(E_FAIL, L"The table has no object ids.");
  *id = -1;
  return answer([&] {
    // A row that is not in its table yet, or no more, keeps the -1.
    if (inTable_) *id = objectIdOf(id_);
  });
}

HRESULT RowObject::get_Table(IClass** table) {
  return ComPtr<IClass>(static_cast<ITable*>(table_.get())).copyTo(table);
}

// Others wait for the file from the first change on: they get it back also where the table refuses this one.
HRESULT RowObject::writeAlone(const std::function<void()>& steps) {
  return answer([&] {
    // Asked before the steps run, so nothing is written under an id that the transaction has given
    // back.
    if (storedIn_ && storedIn_->isUndone())  // its id may be that of somebody else's row by now
      throw Failure{E_FAIL, L"The row " + std::to_wstring(id_) + L" of '" + layout_->info->name +
                                L"' does not exist any more: the transaction that stored it was undone."};
    try {
      steps();
    } catch (...) {
      const KeptError kept;
      // The inner answer takes up a failure of this flush, so that the caller hears of the first
      // one.
      answer([&] { table_->store().flush(); });
      throw;
    }
    table_->store().flush();
    // Others are told after the flush, when the change can be read.
    noteChange(*table_);
  });
}

HRESULT RowObject::Store() {
  return writeAlone([&] {
    if (inTable_ || id_ != store::noId) return writeChanges();  // which refuses one that was deleted
    const auto writer = table_->store().writerOf(*layout_->info);
    inserted(table_->insert(*writer, *this, false));
    // Remembers the open transaction, if any, so that writeAlone can tell later whether the row
    // was undone with it.
    storedIn_ = table_->workspace().openChanges();
    writer->flush();
  });
}

HRESULT RowObject::Delete() {
  if (!inTable_) return reportError(E_FAIL, L"The row is not in its table.");
  RETURN_IF_FAILED(writeAlone([&] {
    if (id_ == store::noId) refuseWithoutKey(*layout_->info);
    const auto held = hold(false);
    // Fetched before the row is removed, so that its values can be read after the deletion.
    keepValues();
    removeRows(*table_, {&id_, 1});
  }));
  // Not reached if the deletion failed, and the row then still counts as stored. S_FALSE says that
  // others had deleted it first. id_ stays, so Store does not insert the row again.
  inTable_ = false;
  return isGone_ ? S_FALSE : S_OK;
}

std::wstring RowObject::nameOfShape() const {
  return id_ == store::noId ? L"A shape of '" + layout_->info->name + L"'"
                            : L"The shape of row " + std::to_wstring(id_);
}

// Makes a new geometry from the stored blob at each call. It is projected if the layout asks for
// it; else, where there is a system to compare in, its places are checked and it is mended at the
// 180th meridian. A null cell gives no shape, and a blob that cannot be read is refused.
ComPtr<IGeometry> RowObject::decodeShape() {
  const Cell blob = cell(layout_->info->shape);
  if (blob.isNull()) return nullptr;
  ComPtr<IGeometry> shape = store::decodeShape(blob.data, layout_->shape.reference.get());
  if (!shape) store::refuseShape(blob.data, nameOfShape());
  if (layout_->output) return check(project(shape.get(), layout_->output.get(), layout_->deviation)), shape;
  const auto system = systemToCompareIn();
  if (!system) return shape;
  checkPlaces(shapeOf(shape.get())->xy, *system);
  auto mended = mendedAt180(*shapeOf(shape.get()), *system);
  return mended ? makeGeometry(std::move(*mended), layout_->shape.reference.get()) : shape;
}

// That of the rows, for who does not keep the shapes; else null.
std::shared_ptr<const CoordinateSystem> RowObject::systemToCompareIn() const {
  return layout_->deviation > 0 ? coordinateSystemOf(layout_->shape.reference.get()) : nullptr;
}

HRESULT RowObject::get_Shape(IGeometry** shape) {
  if (!shape) return E_POINTER;
  *shape = nullptr;
  return answer([&] {
    // Kept from the first call on: callers get the same object, until the value changes or another
    // row is shown. get_ShapeCopy gives one of their own.
    if (!shape_) shape_ = decodeShape();
    return shape_.copyTo(shape);
  });
}

HRESULT RowObject::get_ShapeCopy(IGeometry** shape) {
  if (!shape) return E_POINTER;
  *shape = nullptr;
  return answer([&] { return (shape_ ? cloneOf(shape_) : decodeShape()).copyTo(shape); });
}

HRESULT RowObject::putref_Shape(IGeometry* shape) {
  if (!shape) return put(layout_->info->shape, Variant::null(), true);
  // Where shapes come projected they are put back the same way.
  ComPtr<ISpatialReference> reference;
  ComPtr<IGeometry> given(shape);
  RETURN_IF_FAILED(shape->get_SpatialReference(reference.out()));
  if (layout_->output && !reference) {
    // The reference is set on a copy, so the caller's own shape is not altered.
    given = cloneOf(shape);
    if (!given) return E_OUTOFMEMORY;
    RETURN_IF_FAILED(given->putref_SpatialReference(layout_->output.get()));
  }
  return put(layout_->info->shape, Variant(static_cast<IUnknown*>(given.get())), true);
}

HRESULT RowObject::get_Extent(IEnvelope** extent) {
  return answer([&] {
    // The stored box is that of the unprojected shape in x and y, so it will not do where shapes
    // are projected or have z or m, or where a decoded one is there already.
    if (!shape_ && !layout_->output && !layout_->shape.z && !layout_->shape.m) {
      // The stored shape tells it without being decoded.
      const store::ShapeBlob blob = store::readShapeBlob(cell(layout_->info->shape).data);
      const auto system = systemToCompareIn();
      store::Box box = blob.box;
      if (system) {
        checkPlaces(std::array{WKSPoint{box.XMin, box.YMin}, WKSPoint{box.XMax, box.YMax}}, *system);
        // Mending can move places across the 180th meridian, so the box has to follow for it to
        // agree with the shape that get_Shape gives.
        box = boxWhenMended(box, *system);
      }
      // Null and unreadable blobs go on to get_Shape, which gives nothing for the first and
      // refuses the second.
      if (blob.valid) return makeEnvelope(box, layout_->shape.reference.get()).copyTo(extent);
    }
    ComPtr<IGeometry> shape;
    check(get_Shape(shape.out()));
    if (!shape) return makeEnvelope({}, nullptr).copyTo(extent);
    return shape->get_Envelope(extent);
  });
}

HRESULT RowObject::Project(ISpatialReference* reference) {
  ComPtr<IGeometry> shape;
  // Works on a copy, so a geometry that callers have from get_Shape keeps its places. The result
  // is a change of this row, which is not written before Store.
  RETURN_IF_FAILED(get_ShapeCopy(shape.out()));
  if (!shape) return S_OK;
  RETURN_IF_FAILED(shape->Project(reference));
  return putref_Shape(shape.get());
}

HRESULT RowObject::get_SubtypeCode(std::int32_t* code) {
  const std::int32_t field = layout_->info->find(layout_->info->subtypeField);
  if (field < 0) return reportError(E_FAIL, L"The table has no subtypes.");
  Variant value;
  RETURN_IF_FAILED(get_Value(field, value.out()));
  return answerValue(value.isEmpty() ? layout_->info->defaultSubtype : value.integer(), code);
}

HRESULT RowObject::put_SubtypeCode(std::int32_t code) {
  const std::int32_t field = layout_->info->find(layout_->info->subtypeField);
  if (field < 0) return reportError(E_FAIL, L"The table has no subtypes.");
  return put_Value(field, Variant(code));
}

// Puts the defaults of the fields first and those of the subtype's rules after them, so that the
// latter win. The code is put in between, as it decides which rules apply. Except for the subtype,
// values that are there already are overwritten.
HRESULT RowObject::InitDefaultValues() {
  const store::TableInfo& info = *layout_->info;
  for (std::int32_t i = 0; i < static_cast<std::int32_t>(info.fields.size()); ++i) {
    const Variant& value = info.fields[static_cast<std::size_t>(i)].defaultValue;
    // A subtype that a stored row has, or that was put since, is kept, and the rules are chosen by
    // it.
    const bool isGiven = i == layout_->subtype && (inTable_ || !isSubtypeOld_) && !cell(i).isNull();
    if (isGiven) continue;  // the row is one already
    if (!value.isEmpty()) RETURN_IF_FAILED(put_Value(i, value));
  }
  if (info.subtypes.empty()) return S_OK;
  std::int32_t code = info.defaultSubtype;
  get_SubtypeCode(&code);
  const auto subtype = std::ranges::find(info.subtypes, code, &store::SubtypeInfo::code);
  // A code that the table does not list has no rules, and the row keeps the defaults of its
  // fields.
  if (subtype == info.subtypes.end()) return S_OK;
  RETURN_IF_FAILED(put_SubtypeCode(code));
  for (const store::SubtypeInfo::FieldRule& rule : subtype->rules) {
    const std::int32_t field = info.find(rule.field);
    if (field >= 0 && !rule.defaultValue.isEmpty()) RETURN_IF_FAILED(put_Value(field, rule.defaultValue));
  }
  return S_OK;
}

bool hasNoPlace(IRow& row, std::int32_t shapeField) {
  const auto own = query<RowObject>(&row);
  // Looks at the stored bytes without making a geometry. For rows that are not ours the answer is
  // no.
  return own && store::lacksPlaces(store::readShapeBlob(own->cell(shapeField).data).wkb);
}

}  // namespace qiro
