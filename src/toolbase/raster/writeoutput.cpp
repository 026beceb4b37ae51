/*
 * Stores a raster in a file, a geodatabase or a row of a raster catalog. fitToPlace prepares the
 * storage definition or tests its compression, and may change the pixel type of the raster;
 * writeOutput hands that same raster and definition to the copy, so fitToPlace has to run first.
 * buildPyramids then works on the dataset that writeOutput gave back. The OutputRaster is what the
 * steps share, and the first two change the objects it points to.
 */
#include "src/toolbase/raster/writeoutput.h"

#include <algorithm>

#include "platform/com/answer.h"
#include "qiro/support/gpenvconstants.h"
#include "qiro/support/library.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "src/toolbase/raster/rastersettings.h"
#include "src/toolbase/raster/rastershape.h"
#include "src/toolbase/settings.h"

namespace qiro::raster {
namespace {

enum : std::int32_t { kNoMemory = 426, kUnsuitedPixelType = 446, kPyramidsText = 400 };
constexpr std::int32_t kLargeRaster = 2048;  // columns and rows

// How many parts of the machine write; -1 after a message for a setting that is no number.
std::int32_t instancesFor(const OutputRaster& output) {
  RasterShape shape;
  ComPtr<IName> server;
  if (FAILED(readShape(output.raster, shape))) return -1;
  GPFunctionBase::GetImageProcessingServerObject(output.environments, output.messages, server.out());
  // The warning needs both: a server that is named in the settings and none that was found. Where
  // the setting is empty, writing on this machine is the normal case and nothing is said.
  if (!server && output.messages && filledSetting(output.environments, GPEnvConstants::c_processingServer))
    output.messages->AddWarning(
        L"The raster is written on this machine: the server of the setting 'processingServer' cannot be "
        L"used.");
  const std::int32_t asked =
      GPFunctionBase::GetNumberOfInstances(output.environments, L"0", output.messages, server.get());
  const bool known = std::ranges::any_of(
      output.inParts, [&](const wchar_t* format) { return output.format.CompareNoCase(format) == 0; });
  // Both sides have to reach the limit: 2048 by 2048 is large, 5000 by 2047 is not.
  const bool large = shape.columns >= kLargeRaster && shape.rows >= kLargeRaster;
  // A negative number goes through whatever the format and size, because writeOutput takes it as
  // the sign to stop. Otherwise the wish counts only for a large raster in a listed format; the
  // rest get 0.
  return asked < 0 || (known && large) ? asked : 0;
}

// A row of a catalog that keeps the cells itself.
HRESULT writeRow(const OutputRaster& output, ComPtr<IRasterDataset>& saved) {
  IRasterCatalog* const catalog = output.target.catalog.get();
  String name = output.target.name, second, itemName;
  std::int32_t rowId = -1;
  VARIANT_BOOL managed = VARIANT_FALSE;
  ComPtr<IRow> row;
  ComPtr<IRasterDef> definition;
  if (GPFunctionBase::ParsingRCRDSName(catalog, name, second, &rowId, itemName, row.out()) != 0)
    return E_FAIL;
  if (FAILED(catalog->get_RasterDef(definition.out())) || FAILED(definition->get_IsManaged(&managed)) ||
      !managed)
    return reportError(E_FAIL,
                       L"The raster catalog only refers to rasters: it cannot take one as an output.");
  // The id from the parsing counts only when a row came with it; else -1 goes on, whatever rowId
  // holds.
  return putCatalogItem({catalog, row ? rowId : -1, itemName, output.raster, output.storage, output.cancel},
                        saved.out());
}

}  // namespace

HRESULT fitToPlace(const OutputRaster& output) {
  RasterShape shape;
  RETURN_IF_FAILED(readShape(output.raster, shape));
  // In a geodatabase the cells keep their type, so only the compression is tested against it.
  if (output.target.inDatabase) return GPFunctionBase::TestRasterGDBCompression(output.storage, shape.type);
  GPFunctionBase::InitializeStorageDefinition(output.storage, nullptr, output.format, shape.type, shape.bands,
                                              shape.columns, shape.rows);
  rstPixelType stored = PixelUnknown;
  GPFunctionBase::CanCreateCopyAs(output.path, output.format, shape.type, shape.bands, shape.hasColors,
                                  stored);
  // The type was preset to unknown, so this also catches a test that failed without giving an
  // answer.
  if (stored == PixelUnknown) return reportCode(kUnsuitedPixelType);
  // The new type is set on the caller's raster itself, and the later copy reads from that one.
  return stored == shape.type ? S_OK : query<IRasterProps>(output.raster)->put_PixelType(stored);
}

HRESULT writeOutput(const OutputRaster& output, ComPtr<IRasterDataset>& saved) {
  const std::int32_t instances = instancesFor(output);
  // The shape could not be read or the setting was no number.
  if (instances < 0) return E_FAIL;
  if (!query<IRasterStorageDefWorkspace>(output.target.workspace))
    return reportError(E_FAIL, L"'" + String(output.path).str() + L"' lies where no rasters are kept.");
  // Rows of a catalog leave here, so neither the configuration keyword nor the number of instances
  // reaches them.
  if (output.target.catalog) return writeRow(output, saved);
  if (output.target.inDatabase && !output.configuration.IsEmpty())
    output.storage->put_CreationOptions((L"CONFIG_KEYWORD=" + output.configuration.str()).c_str());
  GPFunctionBase::ReportParallelProcessingInstances(output.messages, instances);
  // In a geodatabase the format of the caller is passed over.
  const String format = output.target.inDatabase ? String(L"FGDBR") : output.format;
  const HRESULT hr = copyRaster({output.raster, output.target.name, output.target.workspace.get(), format,
                                 output.storage, instances, output.cancel},
                                saved.out());
  if (hr == E_OUTOFMEMORY) return reportCode(kNoMemory);
  RETURN_IF_FAILED(hr);
  // A copy that succeeded is not the last word: the cancel check decides the result, while saved
  // is already filled.
  return GPFunctionBase::CheckTrackCancel(output.cancel, output.messages);
}

void buildPyramids(const OutputRaster& output, IRasterDataset* saved) {
  if (!GPFunctionBase::CanBuildRasterPyramid(output.environments)) return;
  if (output.messages) output.messages->AddMessage(String(kPyramidsText, resourceModule()));
  GPFunctionBase::BuildRasterPyramid(saved, output.environments, output.cancel);
}

}  // namespace qiro::raster
