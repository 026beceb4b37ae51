// How a layer shows its fields, as a list of settings and as settings by name: two views of one store.
#pragma once

#include "platform/carto/layer.h"
#include "platform/gp/fieldvalues.h"

namespace qiro {

ComPtr<IFieldInfoSet> fieldInfoSetOf(IGPFieldInfo* info);  // empty for null
ComPtr<IGPFieldInfo> fieldInfoOf(IFieldInfoSet* set);      // null where nothing is said of any field

}  // namespace qiro
