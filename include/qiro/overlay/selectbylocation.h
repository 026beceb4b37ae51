// SelectByLocation: selects the features of a layer by where they are: in, near, across … the features of
// another one.
//
//   GP_SBL::SelectByLocation selection;
//   ComPtr<ISelectionSet> found;
//   selection.SelectFeaturesFromLayer(houses, rivers, false, 100, qiroSelectionResultNew,
//                                     SelectByLocation::SelectionMethod(L"Within_A_Distance"), reference,
//                                     found.out(), cancel, nullptr);
//
// The layers keep the selections they have; a call that fails or is cancelled gives none.
#pragma once

#include "platform/carto/layer.h"
#include "platform/geodatabase/selection.h"
#include "platform/geometry/geometry.h"
#include "platform/gp/messages.h"
#include "qiro/overlay/blockarray.h"

namespace qiro {

struct IDataset;

// The ids of an input feature and of a selecting one.
struct qiroRelationPair {
  std::int32_t left;
  std::int32_t right;
  friend auto operator<=>(const qiroRelationPair&, const qiroRelationPair&) = default;
};

namespace GP_SBL {

class SelectByLocation {
 public:
  using Pairs = BlockArray<qiroRelationPair>;
  using Distances = BlockArray<double>;

  // The number of a relationship, by its name in any letter case ("Within_A_Distance"); -1 for none.
  static std::int32_t SelectionMethod(const wchar_t* name);
  // 0: takes no search distance; 1: may have one; 2: is about one.
  static int EnableSearchDistance(std::int32_t method);
  // E_FAIL, with the words, for types that a relationship does not hold between.
  static HRESULT OperationSupported(std::int32_t method, qiroGeometryType selectingType,
                                    qiroGeometryType inputType, double searchDistance);
  static int CompareRelationResultsLeft(const qiroRelationPair* a, const qiroRelationPair* b);
  static int CompareRelationResultsRight(const qiroRelationPair* a, const qiroRelationPair* b);

  // `selectedOnly`: of the selecting features only the selected ones count. `reference`: shapes are compared
  // in it, distances are in its unit. With `pairs` the answer is every pair of related features, in order,
  // and no selection; the caller deletes the list. `distances`, one a pair, come from the nearest
  // relationships. `extent`: only features that meet it take part: all for null, none for an empty one.
  HRESULT SelectFeaturesFromLayer(ILayer* input, ILayer* selecting, bool selectedOnly, double searchDistance,
                                  qiroSelectionResultEnum resultKind, std::int32_t method,
                                  ISpatialReference* reference, ISelectionSet** selection,
                                  ITrackCancel* trackCancel, Pairs** pairs);
  HRESULT SelectFeaturesFromLayer(ILayer* input, ILayer* selecting, bool selectedOnly, double searchDistance,
                                  qiroSelectionResultEnum resultKind, std::int32_t method,
                                  ISpatialReference* reference, ISelectionSet** selection,
                                  ITrackCancel* trackCancel, Pairs** pairs, Distances** distances,
                                  IEnvelope* extent);
  // With selections of the caller's; each counts while its flag is set.
  HRESULT SelectFeaturesFromLayer(IDataset* input, ISelectionSet* inputSelection,
                                  VARIANT_BOOL useInputSelection, IDataset* selecting,
                                  ISelectionSet* selectingSelection, VARIANT_BOOL useSelectingSelection,
                                  bool selectedOnly, double searchDistance,
                                  qiroSelectionResultEnum resultKind, std::int32_t method,
                                  ISpatialReference* reference, ISelectionSet** selection,
                                  ITrackCancel* trackCancel, Pairs** pairs);
  HRESULT SelectFeaturesFromLayer(IDataset* input, ISelectionSet* inputSelection,
                                  VARIANT_BOOL useInputSelection, IDataset* selecting,
                                  ISelectionSet* selectingSelection, VARIANT_BOOL useSelectingSelection,
                                  bool selectedOnly, double searchDistance,
                                  qiroSelectionResultEnum resultKind, std::int32_t method,
                                  ISpatialReference* reference, ISelectionSet** selection,
                                  ITrackCancel* trackCancel, Pairs** pairs, Distances** distances,
                                  IEnvelope* extent);
};

}  // namespace GP_SBL
}  // namespace qiro
