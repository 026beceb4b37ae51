#include "src/utilities/copydata/datasetlists.h"

#include "platform/com/answer.h"
#include "platform/com/elements.h"
#include "platform/com/errorinfo.h"
#include "platform/datafiles/dataformats.h"
#include "platform/os/canonicalpath.h"
#include "platform/text/told.h"

namespace qiro {

DatasetIdentity::DatasetIdentity(IDatasetName* dataset)
    : type(typeOfDataset(dataset)),
      name(nameOfDataset(dataset)),
      workspace(canonicalPath(
          told(told(dataset, &IDatasetName::get_WorkspaceName), &IWorkspaceName::get_PathName).view())) {}

bool DatasetIdentity::operator==(const DatasetIdentity& other) const {
  return type == other.type && name.CompareNoCase(other.name) == 0 && workspace == other.workspace;
}

bool IsDatasetNameInList(IArray* names, IDatasetName* name) {
  if (!names || !name) return false;
  const DatasetIdentity wanted(name);
  for (const ComPtr<IDatasetName>& each : elementsOf<IDatasetName>(names)) {
    if (each && DatasetIdentity(each.get()) == wanted) return true;
  }
  return false;
}

bool IsInNameMapping(IEnumNameMapping* mappings, IDatasetName* name) {
  ComPtr<INameMapping> found;
  return mappings && name &&
         SUCCEEDED(mappings->FindMapping(nameOfDataset(name), typeOfDataset(name), found.out())) && found;
}

void LookUpTargetNames(IWorkspaceNames* target, IEnumName** names, const wchar_t* container,
                       const wchar_t* name) {
  if (!names) return;
  *names = nullptr;
  if (!target) return;
  ComPtr<IEnumName> result;
  const auto lookIn = [&](const wchar_t* place) {
    ComPtr<IEnumName> found;
    ComPtr<IName> first;
    if (SUCCEEDED(target->FindNames(place, name, found.out())) && found && found->Reset() == S_OK &&
        found->Next(first.out()) == S_OK)
      result = found;
  };
  lookIn(container);
  if (container && *container) lookIn(L"");
  result.copyTo(names);
}

void RecordCopiedPair(IName* source, IUnknown* copy, IArray* sources, IArray* copies) {
  if (!source || !copy || !sources || !copies) return;
  if (const auto dataset = openName(source)) {
    for (const ComPtr<IName>& each : elementsOf<IName>(sources)) {
      if (each && isSameObject(openName(each.get()).get(), dataset.get())) return;
    }
  }
  sources->Add(source);
  copies->Add(copy);
}

bool IsNetworkDatasetListed(IName* name, IArray* names) {
  const auto network = query<INetworkDataset>(openName(name));
  if (!network) return false;
  if (IsDatasetNameInList(names, nameOfOpen(network.get()).get())) return true;
  ComPtr<IEnumFeatureClass> classes;
  network->get_Classes(classes.out());
  for (const ComPtr<IFeatureClass>& each : elementsOf(classes)) {
    if (IsDatasetNameInList(names, nameOfOpen(each.get()).get())) return true;
  }
  return false;
}

ComPtr<IDatasetName> sourceOfMapping(INameMapping& mapping) {
  ComPtr<IUnknown> source;
  check(mapping.get_SourceObject(source.out()));
  return query<IDatasetName>(source);
}

String nameOfDataset(IDatasetName* dataset) { return told(dataset, &IDatasetName::get_Name); }

String withoutDataEnding(const FileSystemPath& file) {
  return formatOf(file.view()).ending.empty() ? file.GetFile() : file.GetBaseName();
}

qiroDatasetType typeOfDataset(IDatasetName* dataset) {
  auto type = qiroDTAny;
  if (dataset) dataset->get_Type(&type);
  return type;
}

ComPtr<IDatasetName> nameOfOpen(IUnknown* object) {
  return query<IDatasetName>(told(object, &IDataset::get_FullName));
}

ComPtr<IUnknown> openName(IUnknown* object) {
  const auto name = query<IName>(object);
  ComPtr<IUnknown> opened;
  return name && SUCCEEDED(name->Open(opened.out())) ? opened : nullptr;
}

std::vector<ComPtr<INameMapping>> mappingsIn(IEnumNameMapping* mappings) {
  std::vector<ComPtr<INameMapping>> result;
  if (!mappings) return result;
  check(mappings->Reset());
  for (const ComPtr<INameMapping>& mapping : elementsOf(mappings)) result.push_back(mapping);
  check(mappings->Reset());
  return result;
}

ComPtr<IEnumNameMapping> childrenOf(INameMapping& mapping) {
  ComPtr<IEnumNameMapping> children;
  check(mapping.get_Children(children.out()));
  return children;
}

}  // namespace qiro
