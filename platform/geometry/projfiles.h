// The text of a coordinate system may name files, such as the grid of its datum, and may come from a stranger. PROJ
// gets plain files of its own folders alone: no pipe keeps it waiting, and no other file is read.
#pragma once

struct pj_ctx;

namespace qiro {

void keepToFilesOfProj(pj_ctx* context);
// So do the contexts that other libraries make from now on, which nobody else can reach: GDAL has one a thread.
void keepOthersToFilesOfProj();

}  // namespace qiro
