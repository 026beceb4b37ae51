#include "platform/geodatabase/files/shapefilereader.h"

#include <algorithm>
#include <cmath>

#include "platform/geodatabase/store/shapeblob.h"
#include "platform/geometry/wkb.h"

namespace qiro::store {
ShapefileReader::ShapefileReader(OpenShapefile parts, const RowQuery& query,
                                 std::optional<std::vector<std::int64_t>> candidates)
    : parts_(std::move(parts)),
      attributes_(*parts_.attributes),
      end_(parts_.attributes->count()),
      candidates_(std::move(candidates)) {
  if (parts_.shapes) shapes_.emplace(parts_.shapes->records());
  if (parts_.shapes && query.box) box_.emplace(*parts_.info, *query.box);
  if (!query.where.empty() || !query.order.empty()) {
    RowQuery rest;  // the area and the ids are looked after here
    rest.where = query.where;
    rest.order = query.order;
    filter_ = std::make_unique<RowFilter>(*parts_.info, rest);
    readOnly(filter_->ids());
  }
  const bool ordered = filter_ && filter_->hasOrder();
  if (!ordered && !query.stable) return;
  std::vector<std::int64_t> found;
  while (findNext()) {
    if (ordered)
      filter_->note(row_, [this](std::int32_t field) { return cell(field); });
    else
      found.push_back(row_);
  }
  candidates_ = ordered ? filter_->idsInOrder() : std::move(found);
  next_ = 0;
  chosen_ = true;
}

// Ids are the places of the rows.
void ShapefileReader::readOnly(const IdRange& ids) {
  const auto rows = static_cast<double>(end_);
  end_ = static_cast<std::int64_t>(std::clamp(std::floor(ids.last) + 1, 0.0, rows));
  if (!candidates_) next_ = static_cast<std::size_t>(std::clamp(std::ceil(ids.first), 0.0, rows));
}

bool ShapefileReader::next() {
  if (!chosen_) return findNext();
  // A row that went since it was chosen is passed over.
  while (next_ < candidates_->size()) {
    row_ = (*candidates_)[next_++];
    if (attributes_.go(static_cast<std::uint32_t>(row_))) return true;
  }
  return false;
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
  row_ = row;
  return attributes_.go(static_cast<std::uint32_t>(row)) && (!box_ || box_->meets(boxOfRecord(record()))) &&
         (!filter_ || filter_->passes(row, [this](std::int32_t field) { return cell(field); }));
}

std::string_view ShapefileReader::record() { return shapes_->record(static_cast<std::uint32_t>(row_)); }

Cell ShapefileReader::cell(std::int32_t field) {
  if (field == parts_.info->oid) return Cell::of(row_);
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
