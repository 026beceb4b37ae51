// OverlayOutput: writes the pieces of an overlay, with the attributes of the features that they come from.
//
//   OverlayOutput output(task, reference);
//   output.open(overlay);
//   output.add(std::move(shape), features, count);    // for every piece
//   output.finish();
//
// An overlay holds many features, and their rows would take far more room than their shapes. So the rows are
// read again here, for some thousand pieces at once.
#pragma once

#include <optional>
#include <unordered_map>

#include "platform/geodatabase/keptids.h"
#include "platform/topology/engine.h"
#include "qiro/copying/vertexattributes.h"
#include "qiro/overlay/overlaybase.h"
#include "recordedfields.h"

namespace sample {

struct OverlayTask;

HRESULT refuseDeleted();  // features, by others

class OverlayOutput {
 public:
  // The task and the reference have to outlive it.
  OverlayOutput(const OverlayTask& task, ISpatialReference* reference) : task_(task), reference_(reference) {}

  HRESULT open(OverlayBase& overlay);
  // A feature without an id brings its row along.
  HRESULT add(Shape&& shape, const TE_Feature* const* from, std::int32_t count);
  HRESULT finish();

 private:
  struct Piece {
    Shape shape;
    double whole = 0;  // how large the first feature is, in the piece's dimension; 0 for another one
    std::vector<std::int32_t> ids;
    std::vector<std::shared_ptr<void>> rows;
  };
  using Rows = std::unordered_map<std::int32_t, ComPtr<IRow>>;

  void leaveOutDerivedFields(OverlayBase& overlay);
  bool needsValue(std::int32_t field) const;  // of the output
  std::int32_t measureField(const wchar_t* name) const;
  HRESULT writePieces();
  HRESULT readRows(std::size_t input, Rows& rows) const;
  HRESULT putShape(Shape&& shape);
  HRESULT putMeasures(const Piece& piece);

  const OverlayTask& task_;
  ISpatialReference* reference_;
  ComPtr<IRowBuffer> buffer_;
  ComPtr<ICursor> inserts_;
  std::optional<RecordedFields> fields_;
  std::vector<const FieldMapObject*> measuredFields_;  // areas and lengths that may not be missing
  std::optional<KeptIds> ids_;                         // where each row is what is left of one feature
  std::optional<VertexAttributes> vertices_;           // of a feature class
  std::int32_t shapeField_ = -1;
  bool hasZ_ = false, hasM_ = false;
  std::int32_t sizeField_ = -1, percentageField_ = -1;  // of a table
  std::vector<Piece> pieces_;
  std::size_t corners_ = 0;  // of the pieces
};

// The field of a table that tells how large a piece is, and the one that tells its share of the first
// feature.
const wchar_t* measureFieldName(std::int32_t dimension);
inline constexpr wchar_t kPercentageField[] = L"PERCENTAGE";

}  // namespace sample
