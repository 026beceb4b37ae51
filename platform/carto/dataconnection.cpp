/*
 * Turns the name of a dataset into a few texts and finds the dataset again from them. On the way
 * out the texts are read from the name and its workspace name. On the way back the kind picks a
 * factory, the factory opens the workspace, and the dataset is looked for there, first by opening
 * it directly and then in the list of names. One table of kinds serves both directions. The
 * helpers throw on failure, and the public function for the way back turns that into an HRESULT.
 */
#include "platform/carto/dataconnection.h"

#include <algorithm>
#include <iterator>

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/com/elements.h"
#include "platform/datafiles/catalogpath.h"
#include "platform/geodatabase/connection.h"
#include "platform/geodatabase/workspace.h"
#include "platform/raster/rasterworkspace.h"
#include "platform/text/bstring.h"
#include "platform/text/told.h"

namespace qiro {
namespace {

// Read by factory in kindOf and by text, without regard to case, in nameOfConnection. A changed
// text is no longer found for descriptions that hold the old one.
constexpr struct Kind {
  const wchar_t* text;
  CLSID factory;
} kKinds[] = {
    {L"PLD", CLSID_PldWorkspaceFactory},
    {L"File Geodatabase", CLSID_FileGeodatabaseWorkspaceFactory},
    {L"Raster", CLSID_RasterWorkspaceFactory},
    {L"Shape File", CLSID_ShapefileWorkspaceFactory},
    {L"OLE Database", CLSID_OleDatabaseWorkspaceFactory},
    {L"Access", CLSID_AccessWorkspaceFactory},
    {L"De-limited Text File", CLSID_TextFileWorkspaceFactory},
    {L"Sql", CLSID_SqlWorkspaceFactory},
    {L"SqlLite", CLSID_SqliteWorkspaceFactory},
    {L"Tin", CLSID_TinWorkspaceFactory},
    {L"NetCDF", CLSID_NetCDFWorkspaceFactory},
};

// Empty when the factory cannot be told or is not in the table; nameOfConnection then answers
// S_FALSE, as no entry has an empty text.
String kindOf(IWorkspaceName& workspace) {
  BString progId;
  CLSID factory;
  if (FAILED(workspace.get_WorkspaceFactoryProgID(progId.out())) || FAILED(CLSIDFromProgID(progId, &factory)))
    return {};
  const auto kind = std::ranges::find(kKinds, factory, &Kind::factory);
  return kind == std::end(kKinds) ? L"" : kind->text;
}

ComPtr<IWorkspace> openWorkspace(const Kind& kind, IWorkspaceFactory& factory, const String& text) {
  constexpr std::wstring_view beforePath = L"DATABASE=";
  // "DATABASE=/data/town.gdb" opens as "/data/town.gdb"; for a PLD workspace the text goes to the
  // factory whole, prefix included.
  const bool isPath = kind.factory != CLSID_PldWorkspaceFactory && text.StartsWithNoCase(beforePath);
  const String place = isPath ? text.Mid(static_cast<int>(beforePath.size())) : text;
  ComPtr<IWorkspace> workspace;
  ComPtr<IPropertySet> properties;
  HRESULT hr = factory.OpenFromFile(place, 0, workspace.out());
  // A text that does not open as a file may be a connection string. If it cannot be read as one
  // either, `hr` still holds the failure of OpenFromFile, and that is what gets reported.
  const auto texts = FAILED(hr) ? query<IWorkspaceFactoryConnectionText>(&factory) : nullptr;
  if (texts && SUCCEEDED(texts->FromString(place, properties.out())) && properties)
    hr = factory.Open(properties.get(), 0, workspace.out());
  check(hr);
  if (!workspace) throw Failure{E_FAIL, L"'" + place.str() + L"' does not open."};
  return workspace;
}

// By the name alone, wherever in the workspace it lies.
ComPtr<IName> nameOfOpened(IWorkspace& workspace, const String& dataset) {
  ComPtr<IRasterDataset> raster;
  ComPtr<ITable> table;
  // Failures to open are passed over: what is no raster leaves the pointer null, and the tables
  // are tried next.
  if (const auto files = query<IRasterFileWorkspace>(&workspace))
    files->OpenRasterDataset(dataset, raster.out());
  else if (const auto rasters = query<IRasterWorkspaceEx>(&workspace))
    rasters->OpenRasterDataset(dataset, raster.out());
  if (const auto name = told(raster, &IDataset::get_FullName)) return name;
  if (const auto tables = query<IFeatureWorkspace>(&workspace)) tables->OpenTable(dataset, table.out());
  return told(table, &IDataset::get_FullName);
}

// Only the file part of the listed name is compared, without regard to case. A name that cannot be
// read is no match.
bool isCalled(IDatasetName& dataset, const String& wanted) {
  BString name;
  return SUCCEEDED(dataset.get_Name(name.out())) &&
         GPCatalogPath(name.c_str()).GetFile().CompareNoCase(wanted) == 0;
}

// Looks at the top level and inside the one feature dataset that is named. A dataset at the top
// level matches even when a feature dataset is given, so the first match in the list wins.
ComPtr<IName> nameIn(IEnumDatasetName* names, const String& dataset, const String& featureDataset) {
  for (const ComPtr<IDatasetName>& name : elementsOf(names)) {
    auto type = qiroDTAny;
    ComPtr<IEnumDatasetName> members;
    check(name->get_Type(&type));
    // A feature dataset is never the answer itself, even if it bears the wanted name.
    if (type != qiroDTFeatureDataset) {
      if (isCalled(*name, dataset)) return query<IName>(name);
      continue;
    }
    if (featureDataset.IsEmpty() || !isCalled(*name, featureDataset)) continue;
    check(name->get_SubsetNames(members.out()));
    // With an empty feature dataset the inner call goes no deeper. When nothing matches, the
    // search goes on with the rest of the list.
    if (const auto member = nameIn(members.get(), dataset, L"")) return member;
  }
  return nullptr;
}

}  // namespace

DataConnection connectionTo(IName* name) {
  const auto dataset = query<IDatasetName>(name);
  ComPtr<IWorkspaceName> workspace;
  // Joins and points of a table are made of other data.
  if (!dataset || query<IJoinedName>(name) || query<IXYEventSourceName>(name) ||
      FAILED(dataset->get_WorkspaceName(workspace.out())) || !workspace)
    return {};
  BString place, own, holder;
  ComPtr<IDatasetName> container;
  check(dataset->get_Name(own.out()));
  if (const auto text = query<IWorkspaceName2>(workspace)) check(text->get_ConnectionString(place.out()));
  // The result is not checked: without a container the last text simply stays empty.
  if (const auto member = query<IFeatureClassName>(name)) member->get_FeatureDatasetName(container.out());
  if (container) check(container->get_Name(holder.out()));
  return {place.c_str(), own.c_str(), kindOf(*workspace), holder.c_str()};
}

HRESULT nameOfConnection(const DataConnection& connection, IName** name) {
  if (!name) return E_POINTER;
  const auto kind = std::ranges::find_if(
      kKinds, [&](const Kind& one) { return connection.kind.CompareNoCase(one.text) == 0; });
  const auto factory = kind == std::end(kKinds) ? nullptr : create<IWorkspaceFactory>(kind->factory);
  if (!factory) return S_FALSE;
  return answer([&] {
    const auto workspace = openWorkspace(*kind, *factory, connection.workspace);
    ComPtr<IEnumDatasetName> names;
    ComPtr<IName> found;
    // Opening goes by the name alone, so it is skipped when a feature dataset is given: the list
    // can take that into account.
    if (connection.featureDataset.IsEmpty()) {
      const KeptError quiet;  // the list is asked next
      found = nameOfOpened(*workspace, connection.dataset);
    }
    if (!found) {
      check(workspace->get_DatasetNames(qiroDTAny, names.out()));
      found = nameIn(names.get(), connection.dataset, connection.featureDataset);
    }
    if (!found)
      throw Failure{E_FAIL, L"There is no '" + connection.dataset.str() + L"' in '" +
                                connection.workspace.str() + L"'."};
    return found.copyTo(name);
  });
}

}  // namespace qiro
