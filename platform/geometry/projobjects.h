// For the files behind coordinatesystem.h: the objects of the library for coordinate systems.
#pragma once

#include <memory>

struct PJconsts;
struct PJ_OBJ_LIST;
struct pj_ctx;

namespace qiro {

pj_ctx* projContext();  // the thread's

struct DestroyProj {
  void operator()(PJconsts* object) const;
  void operator()(PJ_OBJ_LIST* list) const;
};
using ProjObject = std::unique_ptr<PJconsts, DestroyProj>;
using ProjList = std::unique_ptr<PJ_OBJ_LIST, DestroyProj>;

// The way on which the chosen transformations lie; null when none of them does.
ProjObject chosenWay(const PJconsts* from, const PJconsts* to);

}  // namespace qiro
