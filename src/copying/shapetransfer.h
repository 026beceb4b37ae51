// The shapes of a copy into a feature class: with the z and m that the output has, in its coordinate
// system, simplified where it refuses them. A shape that fits goes over without being decoded.
#pragma once

#include "platform/com/comptr.h"
#include "platform/geodatabase/annotation.h"
#include "platform/geometry/spatialreference.h"
#include "qiro/copying/vertexattributes.h"

namespace qiro {

class ShapeTransfer {
 public:
  ShapeTransfer(IFeatureClass* input, IFeatureClass* output, ComPtr<IRowBuffer> buffer,
                IGPEnvironmentManager* environments, bool editing);

  // Puts the row's shape into the buffer; a failure when it cannot be stored.
  HRESULT put(IRow* row);
  // Lets a class of annotation fit what it was given.
  void applyAnnotation();
  // Simplifies the shape in the buffer, for another attempt to insert it.
  HRESULT repair();

 private:
  HRESULT putDecoded(IFeature& feature);

  ComPtr<IRowBuffer> buffer_;
  ComPtr<IRowValueTransfer> copier_;
  ComPtr<IAnnotationClassExtension> annotation_;
  ComPtr<ISpatialReference> reference_;
  VertexAttributes attributes_;
  FieldPair field_{-1, -1};
  bool editing_;
  bool wantsZ_, wantsM_;
  bool first_ = true;
  bool fits_ = false;  // the output takes shapes as they are stored
  bool asItIs_ = false;
};

// Whether a failure says that the shape lies outside of what the class can hold.
bool isOutside(HRESULT code);

}  // namespace qiro
