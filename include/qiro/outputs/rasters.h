// Raster outputs: their cells, their extent, and what is told of them before a tool runs. The operations that
// make and save them are members of GPFunctionBase.
#pragma once

#include "platform/com/variant.h"
#include "platform/geometry/wks.h"
#include "platform/raster/pixeltype.h"
#include "platform/text/bstring.h"

namespace qiro {

struct IArray;
struct IDEGeoDataset;
struct IDERasterDataset;
struct IEnvelope;
struct IGPEnvironmentManager;
struct IGPUtilities;
struct IWorkspace;
enum qiroFieldType : std::int32_t;

// Fills a tool's cell size, unless the user gave one: with that of the settings, or else with one that gives
// the shorter side of the output's extent 250 cells and the longer one no more than 1000.
void GetDefaultCellSize(IArray* parameters, std::int32_t extentIndex, std::int32_t cellSizeIndex,
                        IGPEnvironmentManager* environments);

// The cell size of an output and its extent, on the grid of the snap raster when there is one. Without one,
// `mode` 1 moves the lower left corner out by half a cell, 2 the upper right one, 3 both.
HRESULT GetCellsizeAndExtentBase(double cellSize, IEnvelope* extent, int mode,
                                 IGPEnvironmentManager* environments, double* outCellSize,
                                 IEnvelope** outExtent);

// Makes an extent, in place, a whole number of cells wide and high.
HRESULT SnapExtentToCell(IEnvelope* extent, WKSPoint cell, bool shiftHalf);

// Describes the raster that a tool will write: one band over the extent, and for whole numbers its attribute
// table. The second form names the field that comes from the tool's input.
HRESULT SetRasterOutputProperties(IDERasterDataset* element, IEnvelope* extent, double cellSize,
                                  VARIANT_BOOL isInteger);
HRESULT SetRasterOutputProperties(IDERasterDataset* element, IEnvelope* extent, double cellSize,
                                  qiroFieldType valueFieldType, const wchar_t* valueFieldName);

// A NoData value for cells whose values lie in a range; false when every value is taken.
bool NoDataValue(rstPixelType type, double smallest, double largest, VARIANT* value);
// The smallest pixel type for a range, with a NoData value outside it.
rstPixelType PixelTypeAndNoDataValue(bool isInteger, double smallest, double largest, VARIANT* value);

// Name, format and opened workspace of a raster that exists.
HRESULT GetRasterFileInfo(IDEGeoDataset* element, IGPUtilities* utilities, BString& name, BString& format,
                          IWorkspace** workspace);

}  // namespace qiro
