// Datasets by name, in lists, in the mappings of a transfer and in the target workspace.
#pragma once

#include "platform/com/array.h"
#include "platform/geodatabase/transfer.h"
#include "platform/text/filesystempath.h"

namespace qiro {

// What makes a dataset the same as another one: letter case does not count in its name.
struct DatasetIdentity {
  explicit DatasetIdentity(IDatasetName* dataset);
  bool operator==(const DatasetIdentity& other) const;

  qiroDatasetType type = qiroDTAny;
  String name;
  std::wstring workspace;  // canonical
};

bool IsDatasetNameInList(IArray* names, IDatasetName* name);
bool IsInNameMapping(IEnumNameMapping* mappings, IDatasetName* name);

// The datasets of a name in a feature dataset of the target, or, before those, at its root. Null for none.
void LookUpTargetNames(IWorkspaceNames* target, IEnumName** names, const wchar_t* container,
                       const wchar_t* name);

// Appends source and copy to two lists, unless the source is there already.
void RecordCopiedPair(IName* source, IUnknown* copy, IArray* sources, IArray* copies);

// Whether a list holds a network dataset or one of the classes that it is made of.
bool IsNetworkDatasetListed(IName* network, IArray* names);

// The source of a mapping, and its name as a text.
ComPtr<IDatasetName> sourceOfMapping(INameMapping& mapping);
String nameOfDataset(IDatasetName* dataset);
qiroDatasetType typeOfDataset(IDatasetName* dataset);
ComPtr<IDatasetName> nameOfOpen(IUnknown* dataset);
ComPtr<IUnknown> openName(IUnknown* name);  // null when that fails

// "towns.shp" is called "towns", and "roads.2023" as it is.
String withoutDataEnding(const FileSystemPath& file);

// The mappings of a list as they are now, so that it can be edited on the way.
std::vector<ComPtr<INameMapping>> mappingsIn(IEnumNameMapping* mappings);
ComPtr<IEnumNameMapping> childrenOf(INameMapping& mapping);  // null for none

}  // namespace qiro
