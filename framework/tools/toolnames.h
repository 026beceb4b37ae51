// The names of tools and toolboxes, which open to them.
#pragma once

#include "platform/com/comptr.h"
#include "platform/geodatabase/name.h"

namespace qiro {

// The name of a toolbox: IName, IDatasetName, IGPInstalledToolbox, IClone, IPersistStream. Map documents keep
// it.
inline constexpr CLSID CLSID_ToolboxName = "{3F209FE2-B9D2-4943-9DD4-635E4099C5F2}"_guid;

// Of a tool (IGPToolName) or a toolbox; those of the installation say so (IGPInstalledToolbox).
ComPtr<IName> fullNameOf(IUnknown* toolOrToolbox);

}  // namespace qiro
