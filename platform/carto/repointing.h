// Names and layers that get their data from elsewhere. For all that lay beside a file: relativesources.h.
#pragma once

#include <functional>

#include "platform/carto/datalinks.h"
#include "platform/carto/layer.h"
#include "platform/geodatabase/name.h"

namespace qiro {

// The workspace that a name leads into, or that it is the name of; null for others.
ComPtr<IWorkspaceName> workspaceBehind(IName* name);

// Gives the name a workspace that was changed by `change`. If nothing opens there, the name stays as it was.
// Other names in the same workspace stay in any case.
HRESULT repointName(IName* name, const std::function<HRESULT(IWorkspaceName2&)>& change);

// The layer or table shows the data of another name from now on, the same rows of it and the same ones
// selected.
HRESULT repointLayer(IUnknown* layer, IName* name);

// Asks for the name of each table that a join or points are made of, else for the name itself, and changes them in
// place: S_OK when `change` has changed one (S_OK, else S_FALSE), S_FALSE for none. The first failure ends it.
HRESULT changeTables(IName* name, const std::function<HRESULT(IName* table)>& change);

// Asks for each name by which a layer or table knows data: its own, and those of what is joined to it or related.
// A join and points of a table are asked by the tables that they are made of. `change` gets copies: those that it
// changes (S_OK, else S_FALSE) take their places. Nothing is opened, so the data may be gone. A failure ends it.
// S_FALSE when all stay.
using DataNameChange = std::function<HRESULT(IName* name, qiroDataLink link)>;
HRESULT repointNames(IUnknown* layer, const DataNameChange& change);

// The dataset lies in the other workspace, and the feature dataset that it belongs to.
HRESULT putWorkspace(IDatasetName& dataset, IWorkspaceName* workspace);

}  // namespace qiro
