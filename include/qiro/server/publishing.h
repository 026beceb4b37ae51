// What publishers of tools and maps need: tools by name, the files of a package, what servers run, and a map
// server in this process.
#pragma once

#include "platform/carto/map.h"
#include "platform/carto/mapserver.h"
#include "platform/gp/geoprocessor.h"

namespace qiro::GeoprocessingUtil {

// By the geoprocessor, else in the toolboxes, in their order: "Buffer", or "Buffer_mine" by a toolbox's
// alias. E_FAIL when nobody has it.
HRESULT OpenTool(IGeoProcessorImpl* geoprocessor, IArray* toolboxes, const wchar_t* name, IGPTool** tool);

// Unpacks into a new folder, which the caller owns, and lists the layer files, map documents or toolboxes in
// it.
HRESULT UnpackPackage(const wchar_t* package, IStringArray** files);

// False for what needs a desktop, and for tools that do not say what they are.
bool CanPublishToServer(IGPTool* tool);

// `definition`: the file that the server reads, in a new folder of its own. The caller frees the text, also
// after a failure, and removes the folder.
HRESULT InitializeLocalMapServer(IMapDocument* document, IMap* map, IMapServer** server, BSTR* definition);

}  // namespace qiro::GeoprocessingUtil
