// The kinds of workspaces that files and folders can be: factories in one category.
//
//   CategoryMgr factories(CATID_FileWorkspaceFactories);
//   for (ComPtr<IWorkspaceFactory> factory; factories.CreateNext(IWorkspaceFactory::iid, factory.outVoid());)
//   …
#pragma once

#include "platform/com/createinstance.h"

namespace qiro {

inline constexpr CATID CATID_FileWorkspaceFactories = "{07BC056E-DB8A-11D1-AA81-00C04FA33A15}"_guid;

}  // namespace qiro
