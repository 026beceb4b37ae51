// What the vertices of an output have: whether there are z and m values, and the z of those without one.
//
//   const VertexAttributes attributes(outputClass, environments);
//   attributes.SetVertexAttributes(shape);            // for every shape that is written
#pragma once

#include "platform/com/unknown.h"

namespace qiro {

struct IFeatureClass;
struct IGeometry;
struct IGPEnvironmentManager;

class VertexAttributes {
 public:
  // Throws E_POINTER for a null class. Without environments missing z values become 0.
  VertexAttributes(IFeatureClass* featureClass, IGPEnvironmentManager* environments);

  HRESULT SetVertexAttributes(IGeometry* geometry) const;
  bool hasZ() const { return hasZ_ != VARIANT_FALSE; }
  bool mayLackZ() const { return mayLackZ_; }  // shapes without heights stay without
  bool hasM() const { return hasM_ != VARIANT_FALSE; }

 private:
  VARIANT_BOOL hasM_ = VARIANT_FALSE;
  VARIANT_BOOL hasZ_ = VARIANT_FALSE;
  bool mayLackZ_ = false;
  bool isZGiven_ = false;  // who names a height for them need not be told that they got it
  double zValue_ = 0;
};

}  // namespace qiro
