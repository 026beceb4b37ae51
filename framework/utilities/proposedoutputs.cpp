// The path of an output that its caller has left open: it tells the input and the tool, and is free.
#include <algorithm>

#include "framework/utilities/catalog.h"
#include "framework/utilities/faults.h"
#include "framework/utilities/gputilities.h"
#include "platform/base/characters.h"
#include "platform/com/answer.h"
#include "platform/datafiles/catalogpath.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/gp/gpdatatype.h"
#include "platform/os/files.h"
#include "platform/os/utf8.h"
#include "qiro/support/gpenvconstants.h"
#include "qiro/toolbase/outputnames.h"

namespace qiro {
namespace {

String safeName(const String& text) {
  String name;
  for (const wchar_t c : text.view()) name += isLetterOrDigit(c) ? c : L'_';
  return name;
}

// Short enough for every kind of workspace, also with a number behind it.
String nameAfter(const String& input, const String& tool) {
  constexpr std::size_t longest = 55, shortest = 10;  // bytes
  const String ending = tool.IsEmpty() ? String() : L"_" + safeName(tool);
  const std::size_t used = toUtf8(ending.view()).size();
  const String name = input.IsEmpty() ? String(L"output") : safeName(input);
  return String(beginningOf(name.view(), used + shortest < longest ? longest - used : shortest)) + ending;
}

bool liesInFolders(IGPDataType& type) {
  ComPtr<IGPValue> value;
  type.CreateValue(nullptr, value.out());
  return qiro::liesInFolders(value.get());
}

// The usual ending of a new file with data of a kind; empty where it may have any.
String endingFor(IGPDataType* type) {
  struct Ending {
    const wchar_t *type, *ending;
  };
  constexpr Ending kEndings[] = {
      {L"DETable", L"dbf"}, {L"DERasterDataset", L"tif"}, {L"DELayer", L"lyr"}, {L"DEMapDocument", L"mxd"}};
  const String name = dataTypeName(type);
  const auto known =
      std::ranges::find_if(kEndings, [&](const Ending& each) { return name.CompareNoCase(each.type) == 0; });
  if (known != std::end(kEndings)) return known->ending;
  return liesInFolders(*type) ? L"" : L"shp";
}

String folderOf(const String& workspace) {
  const GPCatalogPath database(GPCatalogPath(workspace).GetDatabase());
  if (database.IsEmpty()) return workspace;
  const String folder = database.GetPath();
  return folder.IsEmpty() ? String(currentDirectory()) : folder;
}

// Where an output goes: a workspace, or a folder, in which files have an ending.
class OutputPlace {
 public:
  OutputPlace(const String& workspace, IGPDataType& type, const wchar_t* extension) : workspace_(workspace) {
    const bool isDatabase = !GPCatalogPath(workspace).GetDatabase().IsEmpty();
    ending_ = extension ? String(extension) : isDatabase ? String() : endingFor(&type);
  }
  GPCatalogPath pathOf(const String& name) const {
    GPCatalogPath path(workspace_);
    path.AppendFile(name);
    if (!ending_.IsEmpty()) path.SetExtension(ending_);
    return path;
  }

 private:
  String workspace_, ending_;
};

bool isRefused(GPUtilities& utilities, IGPDataType& type, const GPCatalogPath& path) {
  ComPtr<IGPValue> output;
  if (FAILED(type.CreateValue(path, output.out())) || !output) return false;
  const DataKind kind = kindOfElement(output.get());
  const bool isNamedLikeTable = query<IDETable>(output) || !path.GetDatabase().IsEmpty();
  if (isNamedLikeTable && !flawOfName(utilities, path, kind == DataKind::features).IsEmpty()) return true;
  const auto fault = Place::at(path, L"", kind).refusal(kind, true);
  return fault && fault->reason == Fault::badName;
}

}  // namespace

HRESULT GPUtilities::GenerateDefaultOutputValue(IGPEnvironmentManager* environments, const wchar_t* tool,
                                                IGPParameter* parameter, IGPValue* input,
                                                const wchar_t* extension, std::int32_t, IGPValue** value) {
  if (!value) return E_POINTER;
  *value = nullptr;
  ComPtr<IGPDataType> type;
  VARIANT_BOOL namesData = VARIANT_TRUE;
  if (parameter) RETURN_IF_FAILED(parameter->get_DataType(type.out()));
  if (!type) type = dataTypeByName(L"DEFeatureClass");
  RETURN_IF_FAILED(IsDatasetType(type.get(), &namesData));
  if (!namesData) return S_FALSE;

  ComPtr<IGPValue> place;
  for (const wchar_t* setting : {GPEnvConstants::c_scratchWorkspace, GPEnvConstants::c_workspace}) {
    if (!isFilled(place.get())) GetEnvironmentValue(environments, setting, place.out());
  }
  const GPCatalogPath source(fullPath(textOf(input)));
  FileSystemPath workspace = isFilled(place.get()) ? textOf(place.get()) : source.GetPath();
  if (workspace.IsEmpty()) workspace = String(currentDirectory().c_str());

  OutputPlace there(liesInFolders(*type) ? folderOf(workspace) : String(workspace), *type, extension);
  String base = nameAfter(source.GetBaseName(), tool);
  // Some names of files begin as no table's may. Where no name will do, as for rasters in a GeoPackage, the folder takes it.
  if (isRefused(*this, *type, there.pathOf(base))) {
    if (isRefused(*this, *type, there.pathOf(L"out_" + base)))
      there = OutputPlace(folderOf(workspace), *type, extension);
    else
      base = L"out_" + base;
  }

  // The path that was proposed before stays the parameter's own.
  ComPtr<IGPValue> proposed;
  if (parameter) parameter->get_Value(proposed.out());
  const auto claimed = query<IGPClaimedOutputs>(environments);
  FreeNames names(this);
  return answer([&]() -> HRESULT {
    for (int number = 1; number < 10000; ++number) {
      const GPCatalogPath path = there.pathOf(number == 1 ? base : base + std::to_wstring(number).c_str());
      const bool isOwn = path.CompareNoCase(textOf(proposed.get())) == 0;
      if ((!isOwn && claimed && claimed->IsClaimed(path) == S_OK) || !names.takeIfFree(path)) continue;
      return type->CreateValue(path, value);
    }
    return S_FALSE;
  });
}

}  // namespace qiro
