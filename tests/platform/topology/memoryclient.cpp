/*
 * Answers the engine's calls from vectors in memory and records what the engine writes, loads and
 * complains about. Each input has its own search, which Find starts and Next moves on, so searches
 * of different inputs can run side by side. overlay() wraps a run from starting the engine to
 * stopping it, with the client as both source and target.
 */
#include "tests/platform/topology/memoryclient.h"

namespace qiro::test {

// Drops whatever search of this input was still going on and begins again at id 0.
HRESULT MemoryClient::Find(std::int32_t input, const TE_Mbr& box) {
  at[static_cast<std::size_t>(input)] = {{box.xMin, box.yMin, box.xMax, box.yMax}, 0};
  return S_OK;
}

// Sets id and box for each shape it tries, so after S_FALSE they may belong to one that did not
// match.
HRESULT MemoryClient::Next(std::int32_t input, std::int32_t* id, TE_Mbr* box) {
  const std::vector<Shape>& shapes = inputs[static_cast<std::size_t>(input)];
  Search& search = at[static_cast<std::size_t>(input)];
  while (search.next < static_cast<std::int32_t>(shapes.size())) {
    WKSEnvelope extent = shapes[static_cast<std::size_t>(search.next)].extent();
    *id = search.next++;
    // The search below tests this altered box too, so a share under 1 can hide a shape from the
    // engine.
    if (toldSize != 1) extent.Expand(toldSize, toldSize, true);
    *box = {extent.XMin, extent.YMin, extent.XMax, extent.YMax};
    if (!search.box.Disjoint(extent)) return S_OK;
  }
  return S_FALSE;
}

HRESULT MemoryClient::Load(std::int32_t input, TE_Feature& feature) {
  ++loads;
  // Copied, so the engine may change its feature while the input stays as it was for later
  // comparison.
  feature.shape = inputs[static_cast<std::size_t>(input)][static_cast<std::size_t>(feature.id)];
  return S_OK;
}

HRESULT MemoryClient::Write(TE_Keep kind, Shape&& shape, const TE_Feature* const* from, std::int32_t count) {
  Result result{kind, {}, std::move(shape)};
  for (std::int32_t i = 0; i < count; ++i) result.from.push_back(from[i]->id);
  results.push_back(std::move(result));
  // The result is kept even if a failure is returned here.
  return writing;
}

HRESULT MemoryClient::Stage(TE_Stage stage, std::int32_t done, std::int32_t of) {
  // Counts a tile when its cracking reports the last step.
  if (stage == te_cracking && done == of) ++tiles;
  return S_OK;
}

void MemoryClient::Complain(std::int32_t input, std::int32_t id, const wchar_t* why) {
  // A later complaint about the same shape replaces the earlier one.
  complaints[{input, id}] = why;
}

TE_Status overlay(MemoryClient& client, int keep, double tolerance, std::int32_t level,
                  std::int32_t megabytes) {
  WKSEnvelope all;
  for (const auto& shapes : client.inputs) {
    for (const Shape& shape : shapes) all.Union(shape.extent());
  }
  TE_GraphParams params{};
  params.extent = {all.XMin, all.YMin, all.XMax, all.YMax};
  params.tolerance = tolerance;
  TE_Context context = nullptr;
  TE_Graph* graph = nullptr;
  TE_Engine_Start();
  TE_Context_Open(&context);
  if (megabytes) TE_Context_Set_OverlayAllocSize(context, megabytes);
  TE_Graph_Open(context, {"DN1", "GN1"}, &graph);
  // Held back so that graph, context and engine are closed, in reverse order, after a failed run
  // as well.
  const TE_Status status =
      TE_Overlay(graph, params, static_cast<std::int32_t>(client.inputs.size()), level, keep, client);
  TE_Graph_Close(graph);
  TE_Context_Close(context);
  TE_Engine_Stop();
  return status;
}

}  // namespace qiro::test
