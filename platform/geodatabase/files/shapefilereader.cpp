/*
 * Gives the rows of a query one by one, by their places in the files. The first next() calls
 * begin(), which fixes the end and the candidates; then rows are either tested as they come, or
 * all chosen first by choose() where the query is stable or ordered. passes() is the one test for
 * both ways, and moves the reader to the row that cell() and id() answer for. At the end it is
 * checked whether the files were changed or replaced meanwhile.
 */
#include "platform/geodatabase/files/shapefilereader.h"

#include <algorithm>
#include <cmath>

#include "platform/geodatabase/files/shapefiletable.h"
#include "platform/geodatabase/renewedrows.h"
#include "platform/geodatabase/store/shapeblob.h"
#include "platform/geodatabase/store/toldfields.h"
#include "platform/geometry/wkb.h"

namespace qiro::store {

ShapefileReader::ShapefileReader(std::weak_ptr<ShapefileTable> table, OpenShapefile parts,
                                 const RowQuery& query)
    : table_(std::move(table)),
      parts_(std::move(parts)),
      attributes_(*parts_.attributes),
      candidates_(query.ids),
      isStable_(query.stable) {
  if (query.table && !parts_.info->hasNumbersOf(*query.table)) findTold(*query.table, query.fields);
  if (parts_.shapes) shapes_.emplace(parts_.shapes->records());
  if (parts_.shapes && query.box) box_.emplace(*parts_.info, *query.box);
  if (candidates_ && !query.inOrderOfIds) std::ranges::sort(*candidates_);
  if (query.where.empty() && query.order.empty()) return;
  RowQuery rest;  // the area and the ids are looked after here
  rest.where = query.where;
  rest.order = query.order;
  filter_ = std::make_unique<RowFilter>(*parts_.info, rest);
}

void ShapefileReader::findTold(const TableInfo& told, const std::vector<std::int32_t>& wanted) {
  for (const FieldInfo& field : told.fields) places_.push_back(placeNow(field, *parts_.info));
  const auto isGone = [this](std::int32_t field) { return places_[static_cast<std::size_t>(field)] < 0; };
  // Without a list all fields are wanted, so one that is gone is enough to refuse. Otherwise only
  // the wanted ones count, and cell() gives null for the others.
  if (wanted.empty() ? std::ranges::count(places_, -1) > 0 : std::ranges::any_of(wanted, isGone))
    refuseChanged();
}

void ShapefileReader::begin() {
  isBegun_ = true;
  const auto table = table_.lock();
  // With ids given the table need not search the area: passes() tests the box of each of these
  // rows.
  auto now = table ? table->candidates(candidates_ ? std::nullopt : box_)
                   : ShapefileTable::Candidates{parts_.attributes->count(), {}};
  end_ = count_ = now.end;
  if (table) rowsOfOthers_ = table->rowsOfOthers();
  begun_ = states();
  if (!candidates_) candidates_ = std::move(now.rows);
  if (filter_) readOnly(filter_->ids());
  if (isStable_ || (filter_ && filter_->hasOrder())) choose();
}

void ShapefileReader::choose() {
  const bool isOrdered = filter_ && filter_->hasOrder();
  // Called for what it remembers: a change during the choosing is noticed when the first chosen
  // row is looked at again.
  hasChanged();
  std::vector<std::int64_t> found;
  while (findNext()) {
    if (isOrdered)
      filter_->note(row_, [this](std::int32_t field) { return cellNow(field); });
    else
      found.push_back(row_);
  }
  candidates_ = isOrdered ? filter_->idsInOrder() : std::move(found);
  next_ = 0;
  isChosen_ = true;
}

// Ids are the places of the rows.
void ShapefileReader::readOnly(const IdRange& ids) {
  // Ids from 2.5 to 7.2 leave the rows 3 to 7: next_ becomes 3 and end_ 8. With candidates next_
  // counts their list, not rows, so only the end is moved.
  const auto rows = static_cast<double>(end_);
  end_ = static_cast<std::int64_t>(std::clamp(std::floor(ids.last) + 1, 0.0, rows));
  if (!candidates_) next_ = static_cast<std::size_t>(std::clamp(std::ceil(ids.first), 0.0, rows));
}

bool ShapefileReader::next() {
  if (!isBegun_) begin();
  if (!isChosen_ && findNext()) return true;
  while (isChosen_ && next_ < candidates_->size())
    if (isStillMeant((*candidates_)[next_++])) return true;
  if (areGone_) tellRenewed();
  if (!isStable_) requireSameRows();
  return false;
}

void ShapefileReader::refuseChanged() const {
  throw Failure{E_FAIL, L"'" + parts_.info->name + L"' was changed while it was read; read it again."};
}

// Others may have copied other data over the files: the first rows are of the old one then, and the rest is not. Who
// changes rows is refused when he does.
void ShapefileReader::requireSameRows() const {
  // The table is asked only if a file's state differs from the one at the beginning.
  const auto table = states() == begun_ ? nullptr : table_.lock();
  if (table && !table->isInPlace()) refuseChanged();
}

// Rows that were to come are gone. Where others have put new ones there, it would look as if there were no more.
void ShapefileReader::tellRenewed() {
  areGone_ = false;
  const auto table = table_.lock();
  if (!table) return;
  // The end moves up to the present count, or passes() would refuse the new rows.
  end_ = table->candidates({}).end;
  if (table->rowsOfOthers() == rowsOfOthers_) return;
  forget();
  // Only a row behind the old end that meets the query matters; others would not have come anyway.
  std::int64_t row = count_;
  while (row < end_ && !passes(row)) ++row;
  if (row == end_) return;
  if (!isStable_) refuseChanged();
  RenewedRows::tell(parts_.info->name);
}

std::vector<RecordFile::State> ShapefileReader::states() const {
  std::vector<RecordFile::State> now{parts_.attributes->state()};
  if (parts_.shapes) now.push_back(parts_.shapes->state());
  return now;
}

// Since the last look at the files.
bool ShapefileReader::hasChanged() {
  auto now = states();
  return std::exchange(seen_, now) != now;
}

// Of a row that was chosen.
bool ShapefileReader::isStillMeant(std::int64_t row) {
  // Once the files have changed, all later rows are tested in full; until then it is enough that
  // they are not deleted.
  if (hasChanged()) forget(), areOld_ = true;
  row_ = row;
  return areOld_ ? passes(row) : isRow(row);
}

// Places of rows that were deleted before are passed over.
bool ShapefileReader::isRow(std::int64_t row) {
  if (attributes_.go(static_cast<std::uint32_t>(row))) return true;
  // A deleted row counts as gone only if the files have changed since the beginning.
  areGone_ = areGone_ || states() != begun_;
  return false;
}

void ShapefileReader::forget() {
  attributes_.forget();
  if (shapes_) shapes_->forget();
}

std::shared_ptr<void> ShapefileReader::hold(std::vector<std::int64_t>& rows) {
  const auto table = table_.lock();
  if (!table) return nullptr;
  // Held before the rows are tested, so that what passes is tested on the rows as they are held.
  // What no longer passes leaves the caller's list.
  auto held = table->holdRows();
  forget();
  const std::int64_t here = row_;
  std::erase_if(rows, [this](std::int64_t row) { return !passes(row); });
  passes(here);  // it still stands there
  return held;
}

bool ShapefileReader::findNext() {
  const std::size_t end = candidates_ ? candidates_->size() : static_cast<std::size_t>(end_);
  while (next_ < end) {
    const std::size_t at = next_++;
    if (passes(candidates_ ? (*candidates_)[at] : static_cast<std::int64_t>(at))) return true;
  }
  return false;
}

bool ShapefileReader::passes(std::int64_t row) {
  if (row < 0 || row >= end_) return false;
  // Set before the tests, because record() and cellNow() read the row from here.
  row_ = row;
  return isRow(row) && (!box_ || box_->meets(boxOfRecord(record()))) &&
         (!filter_ || filter_->passes(row, [this](std::int32_t field) { return cellNow(field); }));
}

std::string_view ShapefileReader::record() { return shapes_->record(static_cast<std::uint32_t>(row_)); }

Cell ShapefileReader::cell(std::int32_t field) {
  if (places_.empty()) return cellNow(field);
  const std::int32_t place = places_[static_cast<std::size_t>(field)];
  return place < 0 ? Cell() : cellNow(place);
}

Cell ShapefileReader::cellNow(std::int32_t field) {
  if (field == parts_.info->oid) return Cell::of(row_);
  // Beside shapes the attributes begin at field 2, so field 4 is attribute 2; without shapes it is
  // attribute 3.
  if (field != parts_.info->shape)
    return attributes_.cell(static_cast<std::size_t>(field - parts_.firstAttribute()));
  const std::string_view bytes = record();
  const Shape shape = readShapeRecord(bytes);
  if (shape.isEmpty()) return {};
  blob_.clear();
  appendShapeHeader(blob_, 0, boxOfRecord(bytes), shape.type != qiroGeometryPoint);
  appendWkb(shape, blob_);
  return Cell::bytes(blob_);
}

}  // namespace qiro::store
