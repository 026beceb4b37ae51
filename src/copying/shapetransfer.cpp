/*
 * Carries the shapes of an input feature class, one row after another, into a row buffer of the
 * output. The first row decides for the whole copy whether values may go over as they are stored.
 * Otherwise a shape is decoded, given the z and m of the output, projected and stored, with a
 * simplified second attempt when that fails. What put leaves in the buffer is what repair and
 * applyAnnotation work on, so both come after it.
 */
#include "src/copying/shapetransfer.h"

#include "platform/com/errorinfo.h"
#include "platform/com/losses.h"
#include "platform/geodatabase/geometrydef.h"
#include "platform/geodatabase/shapeforcopy.h"
#include "platform/geometry/geometry.h"
#include "platform/geometry/spatialreference.h"
#include "platform/text/told.h"
#include "platform/text/variantvalue.h"
#include "qiro/support/gpenvconstants.h"
#include "qiro/toolbase/gpfunctionbase.h"

namespace qiro {
namespace {

// The index stays -1 when there is no class or the name of its shape field cannot be had.
std::int32_t shapeFieldOf(IFeatureClass* features) {
  BString name;
  std::int32_t index = -1;
  if (features && SUCCEEDED(features->get_ShapeFieldName(name.out()))) features->FindField(name, &index);
  return index;
}

bool isReadable(IFeature& feature) {
  const KeptError quiet;
  const Losses::Unheard asItIs;
  ComPtr<IGeometry> shape;
  return SUCCEEDED(feature.get_Shape(shape.out()));
}

// By the operation of the geometry's own kind, else the general one. S_OK for one that has none.
HRESULT simplify(IGeometry* shape) {
  // The mark is cleared first, so that Simplify works through the shape instead of relying on what
  // was once found out about it.
  const auto known = query<IKnownSimple>(shape);
  if (!known) return S_OK;
  known->put_IsKnownSimple(VARIANT_FALSE);
  if (const auto polygon = query<IPolygon>(shape)) return polygon->Simplify();
  if (const auto line = query<IPolyline>(shape)) return line->Simplify();
  if (const auto other = query<ITopologicalOperator>(shape)) return other->Simplify();
  return S_OK;
}

// Coordinates of an unknown system cannot be brought into another: wherever they come to lie, it is told.
void tellUnknownSystem(IFeatureClass* input, ISpatialReference* output) {
  const auto own = told(input, &IGeoDataset::get_SpatialReference);
  const bool isKnown = coordinateSystemOf(own.get()) != nullptr;
  // Nothing is told when both systems are known or both are unknown: the coordinates then mean as
  // much as before.
  if (!input || isKnown == (coordinateSystemOf(output) != nullptr)) return;
  Losses::tell(isKnown
                   ? L"the output has no coordinate system, and got the coordinates as they are"
                   : L"it has no coordinate system, and its coordinates were taken for those of the output");
}

// Whoever has turned z or m values off misses none.
bool isWanted(IGPEnvironmentManager* environments, const wchar_t* flag) {
  return GPFunctionBase::GetStringEnv(environments, flag).CompareNoCase(L"Disabled") != 0;
}

}  // namespace

bool isOutside(HRESULT code) {
  // Only the low 16 bits are compared, so the same error number counts under another facility too.
  // FAILED keeps out successes that happen to share those bits.
  return FAILED(code) && (code & 0xFFFF) == (GDB_E_COORDS_OUT_OF_BOUNDS & 0xFFFF);
}

// Members are initialized in the order of the header: copier_ must stay behind buffer_, as it is
// queried from the member and not from the parameter that was moved away. The output must not be
// null.
ShapeTransfer::ShapeTransfer(IFeatureClass* input, IFeatureClass* output, ComPtr<IRowBuffer> buffer,
                             IGPEnvironmentManager* environments, bool editing)
    : buffer_(std::move(buffer)),
      copier_(query<IRowValueTransfer>(buffer_)),
      attributes_(output, environments),
      field_{shapeFieldOf(input), shapeFieldOf(output)},
      editing_(editing),
      wantsZ_(isWanted(environments, GPEnvConstants::c_outputZFlag)),
      wantsM_(isWanted(environments, GPEnvConstants::c_outputMFlag)) {
  ComPtr<IUnknown> extension;
  output->get_Extension(extension.out());
  annotation_ = query<IAnnotationClassExtension>(extension);
  if (const auto dataset = query<IGeoDataset>(output)) dataset->get_SpatialReference(reference_.out());
  tellUnknownSystem(input, reference_.get());
}

HRESULT ShapeTransfer::put(IRow* row) {
  // Decided once, with the first row, and kept for all later ones: an object therefore serves rows
  // of one input only.
  if (std::exchange(first_, false)) {
    // Heights may be missing among those that are there, so shapes with z are looked at.
    fits_ = copier_ && copier_->CanTakeValue(row, field_) == S_OK;
    asItIs_ = fits_ && !attributes_.hasZ();
  }
  if (asItIs_) return copier_->TakeValues(row, 1, &field_);
  const auto feature = query<IFeature>(row);
  // A row that is no feature has no shape to give, and the buffer stays as it was.
  if (!feature) return S_OK;
  // Curves and collections cannot be looked at, but copied.
  if (fits_ && !isReadable(*feature)) return copier_->TakeValues(row, 1, &field_);
  return putDecoded(*feature);
}

// What follows changes the shape in place, so a copy is taken while editing.
HRESULT ShapeTransfer::putDecoded(IFeature& feature) {
  ComPtr<IGeometry> shape;
  RETURN_IF_FAILED(editing_ ? feature.get_ShapeCopy(shape.out()) : feature.get_Shape(shape.out()));
  // A feature without a shape gets a null, which also clears what the previous row left in the
  // buffer.
  if (!shape) return buffer_->put_Value(field_.target, Variant::null());
  if (const Shape* const whole = shapeOf(shape.get()))
    store::countLostValues(*whole, attributes_.hasZ() || !wantsZ_, attributes_.hasM() || !wantsM_);
  attributes_.SetVertexAttributes(shape.get());
  ComPtr<ISpatialReference> own;
  shape->get_SpatialReference(own.out());
  // An error for coordinates out of bounds goes straight back to the caller, who can recognize it
  // with isOutside. Any other failure gets the second attempt below.
  HRESULT stored = isSameSystem(own.get(), reference_.get()) ? S_OK : shape->Project(reference_.get());
  if (SUCCEEDED(stored)) stored = buffer_->put_Value(field_.target, Variant(shape.get()));
  if (SUCCEEDED(stored) || isOutside(stored)) return stored;

  // Projecting is repeated because the failure may have come from there as well as from storing.
  RETURN_IF_FAILED(shape->Project(reference_.get()));
  RETURN_IF_FAILED(simplify(shape.get()));
  return buffer_->put_Value(field_.target, Variant(shape.get()));
}

// S_FALSE says that the buffer holds no geometry to simplify. A failing simplify is passed over:
// the shape is put back in any case, and the result is that of storing it.
HRESULT ShapeTransfer::repair() {
  Variant value;
  RETURN_IF_FAILED(buffer_->get_Value(field_.target, value.out()));
  const auto shape = query<IGeometry>(value.object());
  if (!shape) return S_FALSE;
  simplify(shape.get());
  return buffer_->put_Value(field_.target, value);
}

void ShapeTransfer::applyAnnotation() {
  const auto feature = annotation_ ? query<IAnnotationFeature>(buffer_) : nullptr;
  ComPtr<IUnknown> element;
  if (feature && SUCCEEDED(feature->get_Annotation(element.out())))
    annotation_->ApplyElement(element.get(), buffer_.get());
}

}  // namespace qiro
