// Outputs that become items of a raster catalog, which are rows with a name.
#include "platform/datafiles/catalogpath.h"
#include "platform/geodatabase/table.h"
#include "platform/raster/analysisutil.h"
#include "platform/raster/rastercatalog.h"
#include "qiro/raster/gprasterfuncbase.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "src/raster/values.h"

namespace qiro {

using namespace rastertools;

namespace {

// A proposed name is a condition (defaultnames.cpp): what the item is called stands in its quotes.
String itemNameOf(const GPCatalogPath& path) {
  // For example, a file part of rasters.OBJECTID=-1 AND NAME='it''s' yields it's. A name without
  // the condition is returned unchanged.
  constexpr std::wstring_view condition = L".OBJECTID=-1 AND NAME='";
  String name = path.GetFile();
  const int at = name.Find(condition);
  if (at < 0) return name;
  name = name.Mid(at + static_cast<int>(condition.size()));
  // The closing quote goes before the doubled quotes are undone. In the other order, a name that
  // ends in a quote would have its own quote merged with the closing one.
  name = name.Left(name.GetLength() - 1);
  name.Replace(L"''", L"'");
  return name;
}

}  // namespace

bool GPRasterFuncBase::isItemOfCatalog(const String& path) {
  ComPtr<IUnknown> container;
  m_utilities->GetObjectForPath(path, container.out());
  const auto catalog = query<IRasterCatalog>(container);
  String name = itemNameOf(GPCatalogPath(path)), second, itemName;
  std::int32_t rowId = -1;
  ComPtr<IRow> row;
  // The order of the tests matters: the names are parsed only once the container has proved to be
  // a raster catalog. A parse that succeeds but finds no row still answers false.
  return catalog && ParsingRcRdsNames(catalog.get(), name, second, &rowId, itemName, row.out()) == 0 && row;
}

HRESULT GPRasterFuncBase::saveAsItem(IRaster* raster, IDataElement* output) {
  const GPCatalogPath given(pathOf(output));
  GPCatalogPath path(given.GetPath());
  // The output gets the plain item name in place of the condition before the save, because the
  // save takes its path from the element. The new path stays on the element even if the save then
  // fails.
  path.AppendFile(itemNameOf(given));
  RETURN_IF_FAILED(output->put_CatalogPath(path));
  return GPFunctionBase::SaveRasterAsRasterDataset(m_utilities.get(), m_envManager.get(), output, raster,
                                                   nullptr, nullptr, nullptr, nullptr, -1, m_messages,
                                                   m_trackCancel.get());
}

}  // namespace qiro
