/*
 * Collects the pieces of an overlay and writes them in batches, as features or as plain table rows
 * that tell a measure and a percentage. open looks up the target fields and has to come first; add
 * then queues pieces and writes a batch when enough have gathered; finish writes the rest and
 * flushes. For a batch, the source rows are fetched by id, each once, and their attributes pass
 * through one shared row buffer into the insert cursor. Whether shapeField_ is negative decides
 * between the two kinds of output.
 */
#include "overlayoutput.h"

#include "overlayrun.h"
#include "platform/geometry/operations.h"
#include "platform/text/told.h"
#include "platform/text/variantvalue.h"
#include "qiro/copying/mapwarnings.h"

namespace sample {
namespace {

// Pieces that are written at once, and the corners that these may have.
constexpr std::size_t kPieces = 2'000, kCorners = 500'000;

// The unit depends on the dimension: an area for polygons, a length for lines, otherwise the
// number of points, so a multipoint of 5 points measures 5.
double measureOf(const Shape& shape) {
  return shape.dimension() == 2   ? areaOf(shape)
         : shape.dimension() == 1 ? lengthOf(shape)
                                  : static_cast<double>(shape.size());
}

}  // namespace

// The dimension is the index and is not checked, so it has to be 0, 1 or 2.
const wchar_t* measureFieldName(std::int32_t dimension) {
  constexpr const wchar_t* names[] = {L"POINTS", L"LENGTH", L"AREA"};
  return names[dimension];
}

// RecordedFields and KeptIds are bound to the buffer, and the buffer has to exist before they are
// made.
HRESULT OverlayOutput::open(OverlayBase& overlay) {
  RETURN_IF_FAILED(task_.output->CreateRowBuffer(buffer_.out()));
  RETURN_IF_FAILED(task_.output->Insert(VARIANT_TRUE, inserts_.out()));
  fields_.emplace(task_.records, buffer_);
  leaveOutDerivedFields(overlay);
  if (task_.leavesOneRowEach)
    ids_.emplace(*query<ITable>(task_.layers[0].featureClass), *task_.output, buffer_);
  const auto features = query<IFeatureClass>(task_.output);
  if (!features) {
    percentageField_ = measureField(kPercentageField);
    // The records decide which of the three measures the output has; that field becomes
    // sizeField_, and its dimension goes into the warning.
    for (const std::int32_t dimension : {0, 1, 2}) {
      const wchar_t* const name = measureFieldName(dimension);
      if (measureField(name) < 0) continue;
      sizeField_ = measureField(name);
      WarnOfMeasures((String(name) + L" and " + kPercentageField).c_str(), dimension, reference_,
                     task_.layers[0].featureClass.get(), task_.messages);
    }
    return S_OK;
  }
  BString shapeName;
  VARIANT_BOOL hasZ = VARIANT_FALSE, hasM = VARIANT_FALSE;
  RETURN_IF_FAILED(features->get_ShapeFieldName(shapeName.out()));
  RETURN_IF_FAILED(features->FindField(shapeName, &shapeField_));
  RETURN_IF_FAILED(overlay.HasZM(features.get(), &hasZ, &hasM));
  hasZ_ = hasZ != VARIANT_FALSE, hasM_ = hasM != VARIANT_FALSE;
  vertices_.emplace(features.get(), task_.environments);
  return S_OK;
}

// The areas and lengths that a database has derived from the shapes of an input are not those of its pieces.
void OverlayOutput::leaveOutDerivedFields(OverlayBase& overlay) {
  for (std::size_t input = 0; input < task_.layers.size(); ++input) {
    IFeatureClass* const features = task_.layers[input].featureClass.get();
    ComPtr<IFields> fields;
    BString shapeName;
    std::int32_t *map = nullptr, derived = 0, count = 0;
    if (FAILED(features->get_Fields(fields.out())) || FAILED(features->get_ShapeFieldName(shapeName.out())) ||
        FAILED(fields->get_FieldCount(&count)) ||
        FAILED(overlay.MapGeometryAttributes(fields.get(), shapeName, &map, &derived))) {
      continue;
    }
    // Takes over the array, so that it is freed at the end of each round of the loop.
    const std::unique_ptr<std::int32_t[]> owner(map);
    for (std::int32_t field = 0; field < count; ++field) {
      if (map[field] == -1) fields_->leaveOut(static_cast<std::int32_t>(input), field);
    }
    // Derived fields are not copied, but an output field that refuses null still needs a value.
    // Those are remembered here, and writePieces computes them from the piece itself.
    for (const FieldMapObject* record : task_.records) {
      const bool isDerived = record->inputIndex == static_cast<std::int32_t>(input) &&
                             record->sourceFieldIndex >= 0 && map[record->sourceFieldIndex] == -1;
      if (isDerived && needsValue(record->outputFieldIndex)) measuredFields_.push_back(record);
    }
  }
}

bool OverlayOutput::needsValue(std::int32_t field) const {
  ComPtr<IFields> fields;
  ComPtr<IField> own;
  return field >= 0 && SUCCEEDED(task_.output->get_Fields(fields.out())) &&
         SUCCEEDED(fields->get_Field(field, own.out())) && !told(own, &IField::get_IsNullable);
}

// An input may have a field of the same name: the output's own one is called otherwise then.
std::int32_t OverlayOutput::measureField(const wchar_t* name) const {
  // Compares the source name of the record, not the name in the output, and only for given fields.
  // The result is an index in the output, or -1.
  for (const FieldMapObject* record : task_.records) {
    if (record->inputIndex == FieldMapObject::kGivenFields &&
        record->sourceFieldName.CompareNoCase(name) == 0)
      return record->outputFieldIndex;
  }
  return -1;
}

// For a table, the size of the first feature is noted now, since only ids and rows are kept of the
// features. If its dimension differs from the piece's, as for a line cut from a polygon, whole
// stays 0 and the percentage becomes null.
HRESULT OverlayOutput::add(Shape&& shape, const TE_Feature* const* from, std::int32_t count) {
  Piece piece;
  if (shapeField_ < 0 && shape.dimension() == from[0]->shape.dimension())
    piece.whole = measureOf(from[0]->shape);
  piece.shape = std::move(shape);
  for (std::int32_t input = 0; input < count; ++input) {
    piece.ids.push_back(from[input]->id);
    piece.rows.push_back(from[input]->row);
  }
  corners_ += piece.shape.size();
  pieces_.push_back(std::move(piece));
  // The new piece already counts: the 2,000th one triggers the writing, and so does a single piece
  // of 600,000 corners.
  return pieces_.size() < kPieces && corners_ < kCorners ? S_OK : writePieces();
}

// Pieces below the limits of a batch are still waiting in memory, so without this call they would
// not reach the output.
HRESULT OverlayOutput::finish() {
  RETURN_IF_FAILED(writePieces());
  const HRESULT flushed = inserts_->Flush();
  inserts_.reset();
  return flushed;
}

HRESULT OverlayOutput::writePieces() {
  std::vector<Rows> rows(task_.layers.size());
  for (std::size_t input = 0; input < rows.size(); ++input) {
    // Reading is skipped for inputs whose fields are not used. The first input is also needed when
    // its ids are taken over.
    if (fields_->uses(static_cast<std::int32_t>(input)) || (input == 0 && ids_ && ids_->areTaken()))
      RETURN_IF_FAILED(readRows(input, rows[input]));
  }
  for (Piece& piece : pieces_) {
    for (std::size_t input = 0; input < rows.size(); ++input) {
      // A piece may come from fewer features than there are inputs. The missing ones get a null
      // row, and take is called for them as well, because the buffer still holds the values of the
      // piece before.
      const auto found = input < piece.ids.size() ? rows[input].find(piece.ids[input]) : rows[input].end();
      IRow* row = found != rows[input].end() ? found->second.get() : nullptr;
      // A row that was brought along wins over one found by id, as such a feature may have no id
      // to find.
      if (input < piece.rows.size() && piece.rows[input]) row = static_cast<IRow*>(piece.rows[input].get());
      RETURN_IF_FAILED(fields_->take(static_cast<std::int32_t>(input), row));
      if (input == 0 && ids_) RETURN_IF_FAILED(ids_->take(row));
    }
    for (const FieldMapObject* field : measuredFields_) {
      // The source name tells the measure: SHAPE_Area gives the area, SHAPE_Length the length.
      const bool isArea = field->sourceFieldName.FindNoCase(L"area") >= 0;
      RETURN_IF_FAILED(
          buffer_->put_Value(field->outputFieldIndex, Variant((isArea ? areaOf : lengthOf)(piece.shape))));
    }
    RETURN_IF_FAILED(shapeField_ >= 0 ? putShape(std::move(piece.shape)) : putMeasures(piece));
    RETURN_IF_FAILED(inserts_->InsertRow(buffer_.get(), nullptr));
  }
  pieces_.clear();
  corners_ = 0;
  return S_OK;
}

HRESULT refuseDeleted() {
  return reportError(E_FAIL, L"Features of an input were deleted while the tool was running. Run it again.");
}

// Fetches the rows that the waiting pieces refer to, except those brought along. Ids are made
// unique first, since many pieces can share a feature: 7, 3, 7 becomes 3, 7, and then exactly two
// rows have to come back. Fewer mean that features have gone, and the run ends with an error.
HRESULT OverlayOutput::readRows(std::size_t input, Rows& rows) const {
  std::vector<std::int32_t> ids;
  for (const Piece& piece : pieces_) {
    if (input < piece.ids.size() && !piece.rows[input]) ids.push_back(piece.ids[input]);
  }
  std::ranges::sort(ids);
  ids.erase(std::ranges::unique(ids).begin(), ids.end());
  if (ids.empty()) return S_OK;
  ComPtr<IFeatureCursor> cursor;
  ComPtr<IFeature> row;
  std::int32_t id = 0;
  // The map keeps every row beyond the next step of the cursor, so the cursor must not reuse one
  // row object for all.
  RETURN_IF_FAILED(task_.layers[input].featureClass->GetFeatures(
      Variant::array(ids.data(), static_cast<std::int32_t>(ids.size())), VARIANT_FALSE, cursor.out()));
  HRESULT next = S_OK;
  while ((next = cursor->NextFeature(row.out())) == S_OK) {
    RETURN_IF_FAILED(row->get_OID(&id));
    rows.emplace(id, ComPtr<IRow>(row.get()));
  }
  RETURN_IF_FAILED(next);
  if (rows.size() == ids.size()) return S_OK;
  return refuseDeleted();
}

HRESULT OverlayOutput::putShape(Shape&& shape) {
  return answer([&]() -> HRESULT {
    // Z and M stay only where both the shape and the output have them.
    shape.setAware(shape.hasZ && hasZ_, shape.hasM && hasM_, shape.hasIds);
    const auto geometry = makeGeometry(std::move(shape), reference_);
    RETURN_IF_FAILED(vertices_->SetVertexAttributes(geometry.get()));
    return buffer_->put_Value(shapeField_, Variant(geometry.get()));
  });
}

// A piece of 25 from a feature of 100 gives 25 percent. The null for whole = 0 also avoids a
// division by zero.
HRESULT OverlayOutput::putMeasures(const Piece& piece) {
  const double measure = measureOf(piece.shape);
  RETURN_IF_FAILED(buffer_->put_Value(sizeField_, Variant(measure)));
  return buffer_->put_Value(percentageField_,
                            piece.whole > 0 ? Variant(100 * measure / piece.whole) : Variant::null());
}

}  // namespace sample
