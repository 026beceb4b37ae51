// The topology engine: lays several inputs of shapes over each other. It knows shapes and numbers; what
// classes and cursors hold comes and goes through its client.
//
//   TE_Engine_Start();
//   TE_Context_Open(&context);
//   TE_Graph_Open(context, name, &graph);
//   status = TE_Overlay(graph, params, 2, 1, te_pieces, client);     // code 0: it went well
//   TE_Graph_Close(graph);
//   TE_Context_Close(context);
//   TE_Engine_Stop();
#pragma once

#include <cstddef>
#include <memory>

#include "platform/base/hresult.h"
#include "platform/geometry/shape.h"

namespace qiro {

struct TE_Status {
  std::int32_t kind;
  std::int32_t code;  // 0 for success
  friend bool operator==(const TE_Status&, const TE_Status&) = default;
};
// Thrown by those who prepare an overlay.
struct TED_Status {
  std::int32_t kind;
  std::int32_t code;
};

struct TE_Mbr {
  double xMin, yMin, xMax, yMax;
};

enum TE_FTYPE : std::int32_t {
  te_noFeatures = 0,  // not taken
  te_polygons = 1,
  te_coveragePolygons = 2,
  te_lines = 3,
  te_coverageLines = 4,
  te_points = 5,
  te_nodes = 6,
};

struct TE_GraphName {
  char data[129];   // "DN7"
  char graph[129];  // "GN7"
};

struct TE_GraphParams {
  TE_GraphName name;
  TE_Mbr extent;     // where the client finds features; tiles divide it
  double tolerance;  // corners and edges that lie within it of each other meet
  double unused1;
  double weight;       // -1: none
  std::int32_t rules;  // 0: none
  std::int32_t unused2;
  std::int16_t ranks;  // 32
  char unused3[134];
  double mOrigin, mUnits;
  double xOrigin, yOrigin, zOrigin;
  double xyUnits, zUnits;
};
static_assert(offsetof(TE_GraphParams, extent) == 264 && offsetof(TE_GraphParams, weight) == 312 &&
              offsetof(TE_GraphParams, rules) == 320 && offsetof(TE_GraphParams, ranks) == 328 &&
              offsetof(TE_GraphParams, mOrigin) == 464 && offsetof(TE_GraphParams, zUnits) == 512);

struct TE_Feature {
  static constexpr std::int32_t noId = -1;

  std::int32_t input = 0;
  std::int32_t id = 0;  // or `noId`
  Shape shape;
  std::shared_ptr<void> row;  // the client's own: it finds it again when it writes
};

enum TE_Keep {     // what an overlay writes
  te_pieces = 1,   // what features of all inputs share: one piece for every combination
  te_rest = 2,     // what a feature of input 0 has outside of all features of input 1
  te_covered = 4,  // what it has inside of them
};
enum TE_Stage { te_reading, te_cracking, te_assembling };

// Called on the thread of TE_Overlay. A failure ends the run; its status is {4, the failure}.
struct TE_Client {
  // Starts over with the features of an input whose boxes meet the box.
  virtual HRESULT Find(std::int32_t input, const TE_Mbr& box) = 0;
  // Id and box of the next one; S_FALSE at the end.
  virtual HRESULT Next(std::int32_t input, std::int32_t* id, TE_Mbr* box) = 0;
  // Shape and row of the one found last. Asked for those alone that take part.
  virtual HRESULT Load(std::int32_t input, TE_Feature& feature) = 0;
  // `from`: one feature of every input for pieces, else that of input 0. A shape has the type of the first of
  // them with its dimension.
  virtual HRESULT Write(TE_Keep kind, Shape&& shape, const TE_Feature* const* from, std::int32_t count) = 0;
  // Cracking has 15 steps for every tile; the last one ends it.
  virtual HRESULT Stage(TE_Stage stage, std::int32_t done, std::int32_t of) = 0;
  // A feature was repaired or left out, or ended the run.
  virtual void Complain(std::int32_t input, std::int32_t id, const wchar_t* why) = 0;

 protected:
  ~TE_Client() = default;
};

struct TE_ContextRecord;
using TE_Context = TE_ContextRecord*;
struct TE_Graph;

// Counted: the engine runs until everyone who started it has stopped it.
TE_Status TE_Engine_Start();
TE_Status TE_Engine_Stop();
TE_Status TE_Context_Open(TE_Context* context);
TE_Status TE_Context_Close(TE_Context context);
// In megabytes, for the features that are held at once; the smaller limit counts.
TE_Status TE_Context_Set_OverlayAllocSize(TE_Context context, std::int32_t size);
TE_Status TE_Context_Set_OverlayPhysicalAllocSize(TE_Context context, std::int32_t size);
TE_Status TE_Graph_Open(TE_Context context, const TE_GraphName& name, TE_Graph** graph);
TE_Status TE_Graph_Close(TE_Graph* graph);

// Works in 4^(level - 1) tiles, one after another. `keep`: TE_Keep values, added; all but te_pieces take two
// inputs. Results do not depend on the tiles.
TE_Status TE_Overlay(TE_Graph* graph, const TE_GraphParams& params, std::int32_t inputs, std::int32_t level,
                     int keep, TE_Client& client);

}  // namespace qiro
