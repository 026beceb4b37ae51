// One side of a selection by location: the features of a layer, or the selected ones among them, with their
// shapes in the coordinate system in which both sides are compared.
//
//   side.find(area);
//   while (side.next()) use(side.id(), side.box());        // side.shape() decodes
//
// A side that cannot be read throws, here and in every call.
#pragma once

#include <set>

#include "platform/com/answer.h"
#include "platform/geodatabase/filter.h"
#include "platform/geodatabase/selection.h"
#include "platform/geodatabase/table.h"
#include "platform/geometry/geometry.h"
#include "platform/text/bstring.h"
#include "qiro/spatialindex/rownumbers.h"

namespace qiro {

// Of two sides.
struct RelatedRows {
  RowNumber input, selecting;
  friend auto operator<=>(const RelatedRows&, const RelatedRows&) = default;
};

class LocationSide {
 public:
  // `selection`: only these; may be null.
  LocationSide(IDataset* layer, ISelectionSet* selection, ISpatialReference* reference);

  IFeatureClass* features() const { return features_.get(); }
  // Of a class for geometries of any kind, that of the first feature.
  qiroGeometryType type() const { return type_; }
  const ComPtr<ISpatialReference>& reference() const { return own_; }  // of the data
  bool isProjected() const { return isProjected_; }
  // For data without a coordinate system: the one that its coordinates are taken for. Before the first search.
  void takeToLieIn(ISpatialReference* system);
  std::int32_t count() const;
  bool isWholeLayer() const { return !selection_; }
  ComPtr<IQueryFilter> definition() const;  // of the rows that the layer is about
  bool hasHeights() const;
  double heightUnit() const;   // metres; not a number when its data does not name one
  WKSEnvelope extent() const;  // of the class, or more; empty when it has no features

  // Starts over with the features whose boxes meet the area, and maybe others; an empty area is everywhere.
  void find(const WKSEnvelope& area);
  void find(const std::vector<RowNumber>& numbers);
  void passOver(ISelectionSet* features);  // from now on
  bool next();                             // false at the end; features without a shape are passed over
  // False, with a warning, for a shape that is damaged or cannot be shown in the common system.
  bool hasShape();
  // Names a feature that takes no part, once.
  void leaveOut(RowNumber number, const std::wstring& reason);

  // What a search remembers the current feature by. Of a view it is the place in the order, and there is no id.
  RowNumber number() const { return number_; }
  std::int64_t idOf(RowNumber number) const { return numbers_.keyOf(number); }
  bool hasIds() const { return hasIds_; }
  const WKSEnvelope& box() const { return box_; }
  const Shape& shape();  // after hasShape()
  IGeometry* geometry();

 private:
  ComPtr<IQueryFilter> filterFor(const CLSID& kind) const;
  void search(IQueryFilter* filter);
  HRESULT readShape();              // of the current feature
  bool isAnswered(HRESULT result);  // of a question to the current feature

  ComPtr<IDataset> layer_;
  ComPtr<ISelectionSet> selection_;
  ComPtr<ISpatialReference> reference_;
  ComPtr<ISpatialReference> own_;    // of the data
  ComPtr<ISpatialReference> taken_;  // for that of the data, where shapes have to be projected from it
  ComPtr<IFeatureClass> features_;
  WKSEnvelope ownExtent_;                 // in the system of the data
  std::vector<std::int64_t> passedOver_;  // ids, ascending
  RowNumbers numbers_;
  bool hasIds_ = true;
  std::vector<RowNumber> wanted_;  // numbers in a view, ascending; empty for all
  std::set<RowNumber> leftOut_;
  BString shapeField_;
  BString fields_;  // the id and the shape
  qiroGeometryType type_ = qiroGeometryNull;
  bool isProjected_ = false;

  ComPtr<IFeatureCursor> cursor_;
  ComPtr<IFeature> feature_;
  ComPtr<IGeometry> geometry_;
  std::int32_t place_ = -1;  // in the order of a view
  RowNumber number_{};
  WKSEnvelope box_;
};

}  // namespace qiro
