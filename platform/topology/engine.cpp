/*
 * Guards the way into the overlay: it checks arguments, holds the limits and turns whatever an
 * overlay throws into a status. TE_Engine_Start must come first, since a context opens only while
 * the count of starts is above zero. A graph keeps the pointer to its context, which therefore has
 * to stay open until the graph's last overlay. The limits are read at each TE_Overlay, so a change
 * counts from the next run on.
 */
#include "platform/topology/engine.h"

#include <algorithm>
#include <atomic>
#include <new>

#include "platform/topology/overlay.h"

namespace qiro {

struct TE_ContextRecord {
  std::int32_t size = 0;  // 0: no limit set
  std::int32_t physicalSize = 0;
};

struct TE_Graph {
  TE_Context context;
  TE_GraphName name;
};

namespace {

constexpr TE_Status kSuccess{2, 0}, kOutOfMemory{2, 2}, kNoContext{2, 43}, kNoClasses{2, 44},
    kBadTolerance{2, 51}, kBadOption{2, 13}, kFailed{2, 107};
constexpr std::int32_t kUsualSize = 200;

std::atomic<std::int32_t> starts{0};

// Limits of 300 and a physical 128 give 128; with neither set it is 200.
std::int32_t sizeOf(const TE_ContextRecord& context) {
  const std::int32_t first = context.size ? context.size : kUsualSize;
  return context.physicalSize ? std::min(first, context.physicalSize) : first;
}

}  // namespace

TE_Status TE_Engine_Start() { return ++starts, kSuccess; }

TE_Status TE_Engine_Stop() {
  std::int32_t running = starts;
  // A failed exchange loads the present count into `running`, so the count does not drop below
  // zero even when several threads stop at once.
  while (running > 0 && !starts.compare_exchange_weak(running, running - 1)) {
  }
  return running > 0 ? kSuccess : kFailed;
}

TE_Status TE_Context_Open(TE_Context* context) {
  if (starts <= 0) return kFailed;
  *context = new (std::nothrow) TE_ContextRecord;
  return *context ? kSuccess : kOutOfMemory;
}

TE_Status TE_Context_Close(TE_Context context) {
  if (!context) return kNoContext;
  delete context;
  return kSuccess;
}

TE_Status TE_Context_Set_OverlayAllocSize(TE_Context context, std::int32_t size) {
  return context ? (context->size = size, kSuccess) : kNoContext;
}

TE_Status TE_Context_Set_OverlayPhysicalAllocSize(TE_Context context, std::int32_t size) {
  return context ? (context->physicalSize = size, kSuccess) : kNoContext;
}

TE_Status TE_Graph_Open(TE_Context context, const TE_GraphName& name, TE_Graph** graph) {
  if (!context) return kNoContext;
  *graph = new (std::nothrow) TE_Graph{context, name};
  return *graph ? kSuccess : kOutOfMemory;
}

TE_Status TE_Graph_Close(TE_Graph* graph) { return delete graph, kSuccess; }

TE_Status TE_Overlay(TE_Graph* graph, const TE_GraphParams& params, std::int32_t inputs, std::int32_t level,
                     int keep, TE_Client& client) {
  if (!graph) return kNoContext;
  if (inputs < 2) return kNoClasses;
  // Put this way round, the test refuses NaN as well.
  if (!(params.tolerance >= 0)) return kBadTolerance;
  // Sums from 1 to 7 pass for two inputs; with three, only 1 does.
  if (keep < te_pieces || keep > (te_pieces | te_rest | te_covered) || (keep != te_pieces && inputs > 2))
    return kBadOption;
  try {
    topology::Overlay(params, sizeOf(*graph->context), inputs, keep, client).run(level);
    return kSuccess;
  } catch (const topology::ClientFailure& failure) {
    return {4, failure.code};
  } catch (const std::bad_alloc&) {
    return kOutOfMemory;
  } catch (...) {
    return kFailed;
  }
}

}  // namespace qiro
