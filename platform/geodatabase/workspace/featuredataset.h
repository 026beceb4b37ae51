// A feature dataset: feature classes that belong together and share a spatial reference.
#pragma once

#include "platform/geodatabase/workspace/workspaceobject.h"

namespace qiro {

// Keeps no more than the workspace and a name, and looks up everything else when asked. Changes
// made to the dataset's classes elsewhere therefore show at the next call, with nothing here to
// refresh.
class FeatureDatasetObject final : public Object<IFeatureDataset, IDataset, IGeoDataset, IDatasetContainer,
                                                 IFeatureClassContainer, ISchemaLock> {
 public:
  // Does not check that the dataset exists; a wrong name shows only when a method uses it.
  FeatureDatasetObject(ComPtr<WorkspaceObject> workspace, std::wstring name)
      : workspace_(std::move(workspace)), name_(std::move(name)) {}

  HRESULT CreateFeatureClass(const wchar_t* name, IFields* fields, IUID* rowClass, IUID* extensionClass,
                             qiroFeatureType type, const wchar_t* shapeField, const wchar_t* keyword,
                             IFeatureClass** featureClass) override;

  HRESULT get_Name(BSTR* name) override { return answerText(name_, name); }
  HRESULT get_BrowseName(BSTR* name) override { return get_Name(name); }
  // The browse name is the name itself, so it cannot be set apart from it; Rename changes both.
  HRESULT put_BrowseName(const wchar_t*) override { return E_NOTIMPL; }
  HRESULT get_FullName(IName** name) override;
  HRESULT get_Type(qiroDatasetType* type) override { return answerValue(qiroDTFeatureDataset, type); }
  HRESULT get_Category(BSTR* category) override { return answerText(L"Feature Dataset", category); }
  HRESULT get_Workspace(IWorkspace** workspace) override { return workspace_.copyTo(workspace); }
  // Gives the same answer as get_Members: datasets of all types, not feature classes alone.
  HRESULT get_Subsets(IEnumDataset** subsets) override { return get_Datasets(qiroDTAny, subsets); }
  // These three answer yes without asking the workspace. Whether the operation really succeeds is
  // known only from the result of Copy, Delete or Rename.
  HRESULT CanCopy(VARIANT_BOOL* can) override { return answerBool(true, can); }
  HRESULT CanDelete(VARIANT_BOOL* can) override { return answerBool(true, can); }
  HRESULT CanRename(VARIANT_BOOL* can) override { return answerBool(true, can); }
  HRESULT Copy(const wchar_t* name, IWorkspace* workspace, IDataset** copy) override;
  HRESULT Delete() override;
  HRESULT Rename(const wchar_t* name) override;

  HRESULT get_SpatialReference(ISpatialReference** reference) override;
  HRESULT get_Extent(IEnvelope** extent) override;

  HRESULT get_Members(IEnumDataset** datasets) override { return get_Datasets(qiroDTAny, datasets); }
  HRESULT get_Datasets(qiroDatasetType type, IEnumDataset** datasets) override;
  HRESULT get_DatasetNames(qiroDatasetType type, IEnumDatasetName** names) override;

  HRESULT get_Classes(IEnumFeatureClass** classes) override;
  HRESULT get_ClassCount(std::int32_t* count) override;
  HRESULT get_Class(std::int32_t index, IFeatureClass** featureClass) override;
  HRESULT get_ClassByName(const wchar_t* name, IFeatureClass** featureClass) override;

  HRESULT ChangeSchemaLock(qiroSchemaLock lock) override;
  HRESULT GetCurrentSchemaLocks(IEnumSchemaLockInfo** locks) override;

 private:
  // Serves get_Classes, which needs the opened objects; the other methods work from the listing.
  std::vector<ComPtr<IFeatureClass>> classes();

  // Holding a reference keeps the workspace alive as long as the dataset is in use.
  ComPtr<WorkspaceObject> workspace_;
  // The key for every lookup in the workspace. Rename alone changes it, once the store has
  // accepted the new name.
  std::wstring name_;
};

}  // namespace qiro
