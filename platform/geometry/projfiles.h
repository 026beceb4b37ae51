// The text of a coordinate system may name files, such as the grid of its datum, and may come from a stranger. PROJ
// gets plain files of its own folders alone: no pipe keeps it waiting, and no other file is read.
#pragma once

struct pj_ctx;

namespace qiro {

void keepToFilesOfProj(pj_ctx* context);

}  // namespace qiro
