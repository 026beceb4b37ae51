// OverlayRun: one run of an overlay tool. It drives the topology engine through its base, and is the engine's
// client: features of the inputs come through cursors, pieces go to the output.
//
//   const auto run = make<OverlayRun>(task);     // throws a TED_Status
//   const HRESULT hr = run->execute(te_pieces);
#pragma once

#include <set>

#include "overlayoutput.h"
#include "platform/geodatabase/filter.h"

namespace sample {

struct OverlayLayer : InputObject {
  HRESULT open(IGPValue* value, IGPUtilities* utilities);
  std::wstring name() const;  // of its data

  ComPtr<IFeatureClass> shapes;    // the same features where they are taken to lie
  ComPtr<IQueryFilter> filter;     // what the layer shows; may be null
  ComPtr<IGPFieldInfo> fieldInfo;  // which fields, and under which names; may be null
  qiroGeometryType type = qiroGeometryNull;
  bool hasIds = true;  // by which its rows are found again
  bool haveIdsRoom = true;
  // Where the engine is reading; null where nothing can be found.
  ComPtr<IFeatureCursor> rows;
  ComPtr<IFeature> row;

 private:
  HRESULT findType();
};

struct OverlayTask {
  const wchar_t* operation;
  std::vector<OverlayLayer>& layers;
  ITable* output;  // a feature class, or a table that takes a measure of each piece instead of its shape
  const BaseArray<FieldMapObject*>& records;
  IGPEnvironmentManager* environments;
  ITrackCancel* cancel;
  IGPMessages* messages;
  ISelectionSet* covered;         // of the first layer, where its features are not cut; else null
  bool leavesOneRowEach = false;  // of the first layer's features at most
};

class OverlayRun final : public OverlayBase, private TE_Client {
 public:
  explicit OverlayRun(const OverlayTask& task);

  // `keep`: TE_Keep values. GP_E_EMPTY_OUTPUT when the inputs do not meet.
  HRESULT execute(int keep);

 private:
  HRESULT Find(std::int32_t input, const TE_Mbr& box) override;
  HRESULT Next(std::int32_t input, std::int32_t* id, TE_Mbr* box) override;
  HRESULT Load(std::int32_t input, TE_Feature& feature) override;
  HRESULT Write(TE_Keep kind, Shape&& shape, const TE_Feature* const* from, std::int32_t count) override;
  HRESULT Stage(TE_Stage stage, std::int32_t done, std::int32_t of) override;
  void Complain(std::int32_t input, std::int32_t id, const wchar_t* why) override;

  HRESULT placeInputs();
  HRESULT findArea();
  const WKSEnvelope& areaOf(std::int32_t input) const { return input == 0 ? area_ : meeting_; }
  HRESULT checkInputs();
  HRESULT nameUnplaced(std::int32_t input);
  HRESULT runEngine(int keep);
  HRESULT writeCovered();
  HRESULT search(OverlayLayer& layer, IEnvelope* area);   // null: everywhere
  HRESULT leaveOut(std::int32_t input, std::int32_t id);  // with the words of the call that failed

  OverlayTask task_;
  ComPtr<ISpatialReference> reference_;
  WKSEnvelope area_;                                         // where the features lie that are worked on
  WKSEnvelope meeting_;                                      // and those that may meet them
  std::set<std::pair<std::int32_t, std::int32_t>> leftOut_;  // by their inputs and ids: each is named once
  OverlayOutput output_;
};

}  // namespace sample
