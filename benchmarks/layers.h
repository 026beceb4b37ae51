// Lists of shapes in memory, laid over each other by the topology engine; of the results only their area is
// kept.
//
//   Layers layers(first, second);
//   const double time = byEngine(layers, te_pieces);
#pragma once

#include "benchmarks/measure.h"
#include "platform/geometry/operations.h"
#include "platform/topology/engine.h"

namespace qiro {

// Hands two lists of shapes to the topology engine through its client callbacks and adds up the
// area of what the engine writes back. Find sets the box and rewinds a cursor for one input, Next
// moves that cursor to the following shape whose extent meets the box, and Load fetches the shape
// for an id that Next gave out. The lists are held by pointer, so they must outlive the object and
// keep their order, because ids are positions in them. byEngine times the overlay alone.
class Layers final : public TE_Client {
 public:
  Layers(const std::vector<Shape>& first, const std::vector<Shape>& second) : shapes_{&first, &second} {
    for (int input = 0; input < 2; ++input) {
      for (const Shape& shape : *shapes_[input]) boxes_[input].push_back(shape.extent());
    }
  }
  HRESULT Find(std::int32_t input, const TE_Mbr& box) override {
    area_[input] = {box.xMin, box.yMin, box.xMax, box.yMax};
    next_[input] = 0;
    return S_OK;
  }
  HRESULT Next(std::int32_t input, std::int32_t* id, TE_Mbr* box) override {
    while (next_[input] < boxes_[input].size()) {
      // The cursor has already moved on when the id is derived, hence the minus one: the first box
      // moves it to 1 and gets id 0.
      const WKSEnvelope& found = boxes_[input][next_[input]++];
      if (area_[input].Disjoint(found)) continue;
      *id = static_cast<std::int32_t>(next_[input]) - 1;
      *box = {found.XMin, found.YMin, found.XMax, found.YMax};
      return S_OK;
    }
    return S_FALSE;
  }
  HRESULT Load(std::int32_t input, TE_Feature& feature) override {
    feature.shape = (*shapes_[input])[static_cast<std::size_t>(feature.id)];
    return S_OK;
  }
  HRESULT Write(TE_Keep, Shape&& shape, const TE_Feature* const*, std::int32_t) override {
    // The sum is not reset between overlays, so a second run with the same object adds to the
    // first.
    area += areaOf(shape);
    return S_OK;
  }
  HRESULT Stage(TE_Stage, std::int32_t, std::int32_t) override { return S_OK; }
  void Complain(std::int32_t, std::int32_t, const wchar_t*) override { std::abort(); }

  double area = 0;

 private:
  const std::vector<Shape>* shapes_[2];
  std::vector<WKSEnvelope> boxes_[2];
  WKSEnvelope area_[2];
  std::size_t next_[2] = {};
};

inline double byEngine(TE_Client& client, int keep) {
  TE_GraphParams params{};
  params.extent = {-100, -100, 1200, 1200};
  params.tolerance = 1e-6;
  TE_Context context = nullptr;
  TE_Graph* graph = nullptr;
  need(TE_Engine_Start().code, "start");
  need(TE_Context_Open(&context).code, "context");
  need(TE_Graph_Open(context, {}, &graph).code, "graph");
  // Starting the engine and opening the context and graph stay outside the measured time.
  const double time = seconds([&] { need(TE_Overlay(graph, params, 2, 1, keep, client).code, "overlay"); });
  TE_Graph_Close(graph);
  TE_Context_Close(context);
  TE_Engine_Stop();
  return time;
}

}  // namespace qiro
