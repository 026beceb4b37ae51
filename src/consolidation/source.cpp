/*
 * Gathers the facts about a dataset when the object is built, and finds a name for its copy from
 * them. The constructor throws for missing data, for a band without its raster and for data
 * without a workspace, so nameForCopy can rely on these. The order of its steps counts: the
 * workspace must be known before names are shortened by its rules, and its type before a file's
 * ending is cut off.
 */
#include "src/consolidation/source.h"

#include "platform/com/answer.h"
#include "platform/com/classid.h"
#include "platform/geodatabase/sqlsyntax.h"
#include "platform/raster/raster.h"
#include "platform/raster/rasterdataset.h"
#include "platform/text/bstring.h"
#include "platform/text/filesystempath.h"
#include "qiro/utilities/datasetnames.h"
#include "src/consolidation/targets.h"

namespace qiro::consolidation {
namespace {

ComPtr<IDataset> holderOfBand(const ComPtr<IDataset>& dataset) {
  ComPtr<IRasterDataset> raster;
  const auto band = query<IRasterBand>(dataset);
  if (band) check(band->get_RasterDataset(raster.out()));
  return band ? query<IDataset>(raster) : dataset;
}

// "countries" of "countries.shp". One ending stays to be seen, since it tells what the rows mean.
String withoutEnding(const String& file) {
  const FileSystemPath path(file);
  return path.GetBaseName() + (path.GetExtension().CompareNoCase(L".yrv") == 0 ? L"_yrv" : L"");
}

}  // namespace

// The full name is kept when the workspace has no syntax of its own or finds no table in the name.
String ownName(IWorkspace& workspace, const String& full) {
  BString database, owner, table;
  const auto syntax = query<ISQLSyntax>(&workspace);
  if (syntax && SUCCEEDED(syntax->ParseTableName(full, database.out(), owner.out(), table.out())) &&
      !table.IsEmpty())
    return table.c_str();
  return full;
}

Source::Source(const ComPtr<IDataset>& data) : dataset(data) {
  if (!data) throw Failure{E_POINTER, L"There is no dataset to package."};
  const auto holder = holderOfBand(data);
  if (!holder) throw Failure{E_FAIL, L"A raster's band has lost its raster."};
  BString text;
  check(holder->get_FullName(name.out()));
  place = Place::of(name.get());
  path = catalogPathOf(name.get());

  // The data may itself be a workspace, and is then its own.
  workspace = query<IWorkspace>(data);
  if (!workspace) check(holder->get_Workspace(workspace.out()));
  // Read before the workspace is checked, because the message needs the name.
  check(holder->get_Name(text.out()));
  if (!workspace) throw Failure{E_FAIL, L"'" + std::wstring(text.view()) + L"' lies in no workspace."};
  datasetName = ownName(*workspace, text.c_str());

  ComPtr<IWorkspaceFactory> made;
  ComPtr<IUID> id;
  check(workspace->get_PathName(text.out()));
  workspacePath = text.c_str();
  check(workspace->get_Type(&workspaceType));
  // A workspace that does not tell its factory is accepted; the class id then stays zero.
  if (SUCCEEDED(workspace->get_WorkspaceFactory(made.out())) && made &&
      SUCCEEDED(made->get_ClassID(id.out())))
    factory = guidOf(id.get());

  if (isInFolder()) datasetName = withoutEnding(datasetName);

  ComPtr<IDatasetName> container;
  GeoprocessingUtil::GetFeatureDatasetName(name.get(), container.out());
  if (container && SUCCEEDED(container->get_Name(text.out())))
    featureDataset = ownName(*workspace, text.c_str());
}

String Source::nameForCopy(IWorkspace& there) const {
  String accepted = datasetName;
  updateTableName(query<ISQLSyntax>(&there).get(), accepted);
  // In a local database the short name leads to this very table, so the lookup is spared. In a
  // remote one it may lead to the table of another owner, which the comparison of places finds
  // out.
  const auto isOthers = [&](const String& called) {
    const bool mayBe = place && !isInFolder() && (isRemote() || called != datasetName);
    const auto found = mayBe ? place.called(called).existing() : nullptr;
    return found && !(Place::of(found.get()) == place);
  };
  String free = accepted;
  // If "roads" leads to another table here, the copy is called "roads_1", or "roads_2" if
  // "roads_1" is another's as well. The number goes after `accepted`, so numbers do not pile up.
  // The original short name is asked about in the first round alone: its answer does not change,
  // and the loop would not end.
  for (int i = 1; isOthers(free) || (i == 1 && isOthers(datasetName)); ++i)
    free = String::formatted(L"%s_%d", accepted, i);
  return free;
}

}  // namespace qiro::consolidation
