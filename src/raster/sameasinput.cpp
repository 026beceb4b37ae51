// Outputs that would be written over an input of their tool, however the two paths are written.
#include "platform/com/createinstance.h"
#include "platform/datafiles/catalogpath.h"
#include "platform/gp/gpvalue.h"
#include "platform/raster/analysisutil.h"
#include "qiro/raster/gprasterfuncbase.h"
#include "qiro/support/gpenvconstants.h"
#include "src/raster/values.h"
#include "src/toolbase/placeofvalue.h"
#include "src/toolbase/settings.h"

namespace qiro {

using namespace rastertools;

HRESULT GPRasterFuncBase::CheckOutputIsSameAsInput(std::int32_t index, IGPValue* output,
                                                   IGPMessages* messages) {
  if (!output || !messages) return E_POINTER;
  const String text = textOf(output);
  if (!isFilled(output) || text.IsEmpty()) return S_OK;
  const Place place = placeOfValue(*m_utilities, output);

  for (const auto& input : elementsOf<IGPValue>(m_inputTypeData)) {
    ComPtr<IDataElement> element;
    if (input) m_utilities->DecodeDataElement(input.get(), element.out());
    const String itsText = element ? pathOf(element.get()) : textOf(input.get());
    if (itsText.IsEmpty()) continue;
    // Nor may it be called like what holds the input.
    const Place source = placeOfInput(*m_utilities, input.get());
    const bool isSame = source == place || source.isIn(place);
    if (isSame || isInputGrid(query<IDataElement>(output).get(), element.get()))
      return ReportOutputIsSameAsInput(recordAt(index), BString(itsText), BString(text), messages);
  }
  // The tool reads these settings by itself.
  for (const wchar_t* const name :
       {GPEnvConstants::c_mask, GPEnvConstants::c_snapRaster, GPEnvConstants::c_cellSize}) {
    const auto setting = filledSetting(m_envManager.get(), name);
    if (setting && placeOfInput(*m_utilities, setting.get()) == place && place.existing())
      return ReportOutputIsSameAsInput(recordAt(index), BString(textOf(setting.get())), BString(text),
                                       messages);
  }
  // An extent has the words of the data that it is of.
  const auto extent = filledSetting(m_envManager.get(), GPEnvConstants::c_extent);
  const String source = wordsOf(extent.get());
  if (!source.IsEmpty() && Place::at(source, L"") == place && place.existing())
    return ReportOutputIsSameAsInput(recordAt(index), BString(source), BString(text), messages);
  return S_OK;
}

// Grids are known by their names in a workspace, and a stack holds the grids that are its bands.
bool GPRasterFuncBase::isInputGrid(IDataElement* output, IDataElement* input) {
  struct Grid {
    BString name, format;
    ComPtr<IWorkspace> workspace;
  } ours, theirs;
  const auto read = [&](IDataElement* element, Grid& grid) {
    const auto data = query<IDEGeoDataset>(element);
    return data && SUCCEEDED(GetRasterFileInfo(data.get(), grid.name, grid.format, grid.workspace.out())) &&
           grid.format.CompareNoCase(L"GRID") == 0;
  };
  if (!read(output, ours) || !read(input, theirs) ||
      !GEOUTIL_IsSameWorkspace(ours.workspace.get(), theirs.workspace.get()))
    return false;
  if (ours.name.CompareNoCase(theirs.name) == 0) return true;
  VARIANT_BOOL isBand = VARIANT_FALSE;
  GPCatalogPath band(pathOf(output));
  band.AppendFile(theirs.name);
  const auto kind = create<IDataElement>(CLSID_DERasterBand);
  return SUCCEEDED(m_dataHelper->Exists(band, kind.get(), &isBand)) && isBand;
}

}  // namespace qiro
