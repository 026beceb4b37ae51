// Stored results (".rlt"): the processes that ran, or a toolbox whose tools are to be run, with the layers
// and tables that they use. They open wherever their folder lies.
//
//   ComPtr<IArray> processes, layers, tables;          // of IMdProcess, ILayer, IStandaloneTable
//   RETURN_IF_FAILED(UnpackGeoprocessingResult(path, processes.out(), layers.out(), tables.out()));
//   … point the layers and tables at other data …
//   RETURN_IF_FAILED(RePackLayersTablesGeoprocessingResult(path, toolbox, layers.get(), tables.get()));
//
// A failure leaves words that name the file, and hands nothing out.
#pragma once

#include "platform/com/array.h"
#include "platform/com/propertyset.h"

namespace qiro::GeoprocessingUtil {

// Where the result names "Tools.tbx" and there is a "Tools_sd.tbx" beside it, the tools are taken from that
// one.
HRESULT UnpackGeoprocessingResult(const wchar_t* path, IArray** processes, IArray** layers, IArray** tables);
// Always from the toolbox that is named. The sets of input and output layers are null where the file has
// none.
HRESULT UnpackGeoprocessingResultEx(const wchar_t* path, IArray** processes, IArray** layers, IArray** tables,
                                    IPropertySet** inputLayers, IPropertySet** outputLayers);

// Replaces the file as a whole. The toolbox must lie in its folder; only its name is kept.
HRESULT RePackLayersTablesGeoprocessingResult(const wchar_t* path, const wchar_t* toolbox, IArray* layers,
                                              IArray* tables);

}  // namespace qiro::GeoprocessingUtil
