/*
 * Answers for a feature dataset by asking its workspace, with the dataset's name as the key:
 * listings are filtered by that name, and new classes are created under it. Lists of members are
 * read anew at each call, and members are opened only where the answer needs the objects or their
 * extents. Most methods clear their output first and then work inside answer(), where helpers may
 * throw and the caller gets an HRESULT. Copying goes through the general transfer of datasets, and
 * renaming changes the store before the name kept here.
 */
#include "platform/geodatabase/workspace/featuredataset.h"

#include "platform/com/createinstance.h"
#include "platform/geodatabase/datasetname.h"
#include "platform/geodatabase/store/schemalock.h"
#include "platform/geodatabase/store/shapes.h"
#include "platform/geodatabase/table/tableobject.h"
#include "platform/geodatabase/transfer.h"
#include "platform/geodatabase/workspace/fullname.h"

namespace qiro {

// Opens every feature class of the dataset, so one that throws on opening fails the whole list.
// Use the workspace's listing where names or a count will do.
std::vector<ComPtr<IFeatureClass>> FeatureDatasetObject::classes() {
  std::vector<ComPtr<IFeatureClass>> result;
  for (const store::DatasetInfo& dataset : workspace_->datasets(qiroDTFeatureClass, name_)) {
    result.push_back(query<IFeatureClass>(workspace_->openTable(dataset.name)));
  }
  return result;
}

// The last argument to createTable places the new class in this dataset. A missing shape field is
// passed on as empty text, and the configuration text before the output is ignored.
HRESULT FeatureDatasetObject::CreateFeatureClass(const wchar_t* name, IFields* fields, IUID* rowClass,
                                                 IUID* extensionClass, qiroFeatureType type,
                                                 const wchar_t* shapeField, const wchar_t*,
                                                 IFeatureClass** featureClass) {
  if (!featureClass) return E_POINTER;
  *featureClass = nullptr;
  return answer([&] {
    const auto table = workspace_->createTable(name, fields, rowClass, extensionClass, type,
                                               shapeField ? shapeField : L"", name_);
    return query<IFeatureClass>(table).copyTo(featureClass);
  });
}

HRESULT FeatureDatasetObject::get_FullName(IName** name) {
  if (!name) return E_POINTER;
  *name = nullptr;
  return answer([&] {
    return query<IName>(workspace_->nameOf({name_, qiroDTFeatureDataset, L""})).copyTo(name);
  });
}

HRESULT FeatureDatasetObject::Copy(const wchar_t* name, IWorkspace* workspace, IDataset** copy) {
  if (!workspace || !copy) return E_POINTER;
  *copy = nullptr;
  const auto target = query<IFeatureWorkspace>(workspace);
  if (!target) return E_INVALIDARG;
  return answer([&] {
    // A null or empty name means that the copy keeps the name of the original.
    const std::wstring wanted = name && *name ? name : name_;
    ComPtr<IName> own, place;
    ComPtr<IEnumNameMapping> mappings;
    ComPtr<INameMapping> mapping;
    ComPtr<IFeatureDataset> dataset;
    check(get_FullName(own.out()));
    check(query<IDataset>(workspace)->get_FullName(place.out()));
    const auto transfer = create<IGeoDataTransfer>(CLSID_GeoDataTransfer);
    // One name goes in, so the one mapping taken out below is that of this dataset. Its target
    // name has to be set before Transfer reads the mappings.
    check(transfer->GenerateNameMapping(enumerate<IEnumName>(std::vector<ComPtr<IName>>{own}).get(),
                                        place.get(), mappings.out(), nullptr));
    check(mappings->Next(mapping.out()));
    check(mapping->put_TargetName(wanted.c_str()));
    check(transfer->Transfer(mappings.get(), place.get()));
    // Transfer hands back no object, so the copy is opened by its new name in the target
    // workspace.
    check(target->OpenFeatureDataset(wanted.c_str(), dataset.out()));
    return query<IDataset>(dataset).copyTo(copy);
  });
}

HRESULT FeatureDatasetObject::Delete() {
  return answer([&] { workspace_->removeTables(name_, qiroDTFeatureDataset); });
}
HRESULT FeatureDatasetObject::Rename(const wchar_t* name) {
  if (!name || !*name) return E_INVALIDARG;
  return answer([&] {
    // The store comes first: if it throws, name_ still holds the old name, under which this object
    // goes on finding its dataset.
    workspace_->store().rename(name_, qiroDTFeatureDataset, name);
    name_ = name;
  });
}

HRESULT FeatureDatasetObject::get_SpatialReference(ISpatialReference** reference) {
  if (!reference) return E_POINTER;
  *reference = nullptr;
  return answer([&] { return workspace_->store().featureDatasetReference(name_).copyTo(reference); });
}

HRESULT FeatureDatasetObject::get_Extent(IEnvelope** extent) {
  if (!extent) return E_POINTER;
  *extent = nullptr;
  return answer([&] {
    // The box grows to take in each class: extents running from 0 to 10 and from 5 to 20 in x give
    // 0 to 20. Every class is opened for this, so it costs more than listing them. Without classes
    // the box stays as constructed.
    store::Box box;
    for (const store::DatasetInfo& member : workspace_->datasets(qiroDTFeatureClass, name_)) {
      box.Union(workspace_->openTable(member.name)->store().extent());
    }
    return makeEnvelope(box, workspace_->store().featureDatasetReference(name_).get()).copyTo(extent);
  });
}

// Opens each member of the wanted type; get_DatasetNames gives the same selection without opening
// any.
HRESULT FeatureDatasetObject::get_Datasets(qiroDatasetType type, IEnumDataset** datasets) {
  if (!datasets) return E_POINTER;
  *datasets = nullptr;
  return answer([&] {
    std::vector<ComPtr<IDataset>> members;
    for (const store::DatasetInfo& member : workspace_->datasets(type, name_)) {
      members.push_back(workspace_->openDataset(member));
    }
    return enumerate<IEnumDataset>(std::move(members)).copyTo(datasets);
  });
}

HRESULT FeatureDatasetObject::get_DatasetNames(qiroDatasetType type, IEnumDatasetName** names) {
  if (!names) return E_POINTER;
  *names = nullptr;
  return answer([&] {
    std::vector<ComPtr<IDatasetName>> members;
    for (const store::DatasetInfo& member : workspace_->datasets(type, name_)) {
      members.push_back(workspace_->nameOf(member));
    }
    return enumerate<IEnumDatasetName>(std::move(members)).copyTo(names);
  });
}

HRESULT FeatureDatasetObject::get_Classes(IEnumFeatureClass** list) {
  if (!list) return E_POINTER;
  *list = nullptr;
  return answer([&] { return enumerate<IEnumFeatureClass>(classes()).copyTo(list); });
}
// Counts the entries of the listing and opens none of the classes.
HRESULT FeatureDatasetObject::get_ClassCount(std::int32_t* count) {
  return answer([&] { return answerValue(workspace_->datasets(qiroDTFeatureClass, name_).size(), count); });
}
HRESULT FeatureDatasetObject::get_Class(std::int32_t index, IFeatureClass** featureClass) {
  if (!featureClass) return E_POINTER;
  *featureClass = nullptr;
  return answer([&] {
    const auto members = workspace_->datasets(qiroDTFeatureClass, name_);
    // Positions count from 0 in the listing just read: with three classes, 2 is the last one
    // accepted. As the listing is read at each call, an index holds only while the classes stay
    // the same.
    if (index < 0 || static_cast<std::size_t>(index) >= members.size()) throw E_INVALIDARG;
    return workspace_->OpenFeatureClass(members[static_cast<std::size_t>(index)].name.c_str(), featureClass);
  });
}
HRESULT FeatureDatasetObject::get_ClassByName(const wchar_t* name, IFeatureClass** featureClass) {
  if (!name || !featureClass) return E_POINTER;
  *featureClass = nullptr;
  return answer([&]() -> HRESULT {
    for (const store::DatasetInfo& member : workspace_->datasets(qiroDTFeatureClass, name_)) {
      // The name asked for is completed to a full name before it is compared, as members are
      // listed by theirs. Opening goes through the workspace as a whole, so this test is what
      // confines the answer to classes of this dataset.
      if (equalNoCase(member.name, fullNameOf(workspace_->store(), name)))
        return workspace_->OpenFeatureClass(name, featureClass);
    }
    throw Failure{STG_E_FILENOTFOUND, L"'" + name_ + L"' has no feature class '" + name + L"'."};
  });
}

// The lock is asked for under the dataset's own name; its classes are not gone through here.
HRESULT FeatureDatasetObject::ChangeSchemaLock(qiroSchemaLock lock) {
  return changeSchemaLock(workspace_->store(), name_, lock);
}
HRESULT FeatureDatasetObject::GetCurrentSchemaLocks(IEnumSchemaLockInfo** locks) {
  return currentSchemaLocks(workspace_->store(), name_, locks);
}

}  // namespace qiro
