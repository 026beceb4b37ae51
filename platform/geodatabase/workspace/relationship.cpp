#include "platform/com/createinstance.h"
#include "platform/geodatabase/table/tableobject.h"
#include "platform/geodatabase/workspace/fullname.h"
#include "platform/geodatabase/workspace/relationshipobject.h"

namespace qiro {
namespace {

class RelationshipClass final : public Object<IRelationshipClass, IDataset, IRebuildableRelationship> {
 public:
  RelationshipClass(ComPtr<WorkspaceObject> workspace, store::RelationshipInfo info,
                    ComPtr<IObjectClass> origin, ComPtr<IObjectClass> destination)
      : workspace_(std::move(workspace)),
        info_(std::move(info)),
        origin_(std::move(origin)),
        destination_(std::move(destination)) {}

  HRESULT get_OriginClass(IObjectClass** origin) override { return classOf(origin_, info_.origin, origin); }
  HRESULT get_DestinationClass(IObjectClass** destination) override {
    return classOf(destination_, info_.destination, destination);
  }
  HRESULT get_OriginPrimaryKey(BSTR* field) override { return answerText(info_.primaryKey, field); }
  HRESULT get_OriginForeignKey(BSTR* field) override { return answerText(info_.foreignKey, field); }
  HRESULT get_Cardinality(qiroRelCardinality* cardinality) override {
    return answerValue(info_.cardinality, cardinality);
  }
  HRESULT get_ForwardPathLabel(BSTR* label) override { return answerText(info_.forwardLabel, label); }
  HRESULT get_BackwardPathLabel(BSTR* label) override { return answerText(info_.backwardLabel, label); }
  HRESULT get_IsAttachmentRelationship(VARIANT_BOOL* is) override {
    return answerBool(info_.attachments, is);
  }

  HRESULT get_Name(BSTR* name) override { return answerText(info_.name, name); }
  HRESULT get_BrowseName(BSTR* name) override { return get_Name(name); }
  HRESULT put_BrowseName(const wchar_t*) override { return E_NOTIMPL; }
  HRESULT get_FullName(IName** name) override {
    if (!name) return E_POINTER;
    *name = nullptr;
    if (!workspace_) return reportError(E_FAIL, L"The relationship is kept in no workspace.");
    return answer([&] {
      return query<IName>(workspace_->nameOf({info_.name, qiroDTRelationshipClass, L""})).copyTo(name);
    });
  }
  HRESULT get_Type(qiroDatasetType* type) override { return answerValue(qiroDTRelationshipClass, type); }
  HRESULT get_Category(BSTR* category) override { return answerText(L"Relationship Class", category); }
  HRESULT get_Workspace(IWorkspace** workspace) override { return workspace_.copyTo(workspace); }
  HRESULT get_Subsets(IEnumDataset** subsets) override {
    return enumerate<IEnumDataset, IDataset>({}).copyTo(subsets);
  }
  HRESULT CanCopy(VARIANT_BOOL* can) override { return answerBool(false, can); }
  HRESULT CanDelete(VARIANT_BOOL* can) override { return answerBool(workspace_ != nullptr, can); }
  HRESULT CanRename(VARIANT_BOOL* can) override { return answerBool(workspace_ != nullptr, can); }
  HRESULT Copy(const wchar_t*, IWorkspace*, IDataset**) override { return E_NOTIMPL; }
  HRESULT Delete() override {
    if (!workspace_) return E_NOTIMPL;
    return answer([&] { workspace_->store().remove(info_.name, qiroDTRelationshipClass); });
  }
  HRESULT Rename(const wchar_t* name) override {
    if (!workspace_ || !name) return E_NOTIMPL;
    return answer([&] {
      workspace_->store().rename(info_.name, qiroDTRelationshipClass, name);
      info_.name = name;
    });
  }

 private:
  HRESULT classOf(const ComPtr<IObjectClass>& given, const std::wstring& table, IObjectClass** result) {
    if (!result) return E_POINTER;
    *result = nullptr;
    if (given) return given.copyTo(result);
    return answer([&] { return workspace_->openTable(table)->objectClass().copyTo(result); });
  }

  ComPtr<WorkspaceObject> workspace_;  // null for one that is made for the moment
  store::RelationshipInfo info_;
  ComPtr<IObjectClass> origin_, destination_;  // given classes, null for those of the workspace
};

class RelationshipClassFactory final : public Object<IRelationshipClassFactory> {
 public:
  HRESULT OpenRelationshipClass(const wchar_t* name, IObjectClass* origin, const wchar_t* originKey,
                                IObjectClass* destination, const wchar_t* destinationKey,
                                const wchar_t* forwardLabel, const wchar_t* backwardLabel,
                                qiroRelCardinality cardinality, IRelationshipClass** result) override {
    if (!origin || !destination || !result) return E_POINTER;
    *result = nullptr;
    const auto text = [](const wchar_t* given) { return std::wstring(given ? given : L""); };
    return answer([&] {
      checkField(*origin, text(originKey));
      checkField(*destination, text(destinationKey));
      store::RelationshipInfo info;
      info.name = text(name);
      info.cardinality = cardinality;
      info.primaryKey = text(originKey);
      info.foreignKey = text(destinationKey);
      info.forwardLabel = text(forwardLabel);
      info.backwardLabel = text(backwardLabel);
      return make<RelationshipClass>(ComPtr<WorkspaceObject>(), std::move(info), ComPtr<IObjectClass>(origin),
                                     ComPtr<IObjectClass>(destination))
          .copyTo(result);
    });
  }

 private:
  static void checkField(IObjectClass& objects, const std::wstring& name) {
    std::int32_t index = -1;
    check(objects.FindField(name.c_str(), &index));
    if (index < 0) throw Failure{E_INVALIDARG, L"The key field '" + name + L"' does not exist."};
  }
};
const ClassRegistration registration =
    registerClass<RelationshipClassFactory>(CLSID_RelationshipClassFactory, L"qiro.RelationshipClassFactory");

ComPtr<IRelationshipClass> relationshipObject(WorkspaceObject& workspace,
                                              const store::RelationshipInfo& info) {
  return make<RelationshipClass>(ComPtr<WorkspaceObject>(&workspace), info, ComPtr<IObjectClass>(),
                                 ComPtr<IObjectClass>());
}

}  // namespace

ComPtr<IRelationshipClass> openRelationship(WorkspaceObject& workspace, std::wstring_view name) {
  for (const store::RelationshipInfo& info : workspace.store().relationships()) {
    if (equalNoCase(info.name, fullNameOf(workspace.store(), name)))
      return relationshipObject(workspace, info);
  }
  throw Failure{STG_E_FILENOTFOUND, L"There is no relationship class '" + std::wstring(name) + L"'."};
}

std::vector<ComPtr<IRelationshipClass>> relationshipsOf(WorkspaceObject& workspace, std::wstring_view table,
                                                        qiroRelRole role) {
  std::vector<ComPtr<IRelationshipClass>> result;
  for (const store::RelationshipInfo& info : workspace.store().relationships()) {
    const bool asOrigin = role != qiroRelRoleDestination && equalNoCase(info.origin, table);
    const bool asDestination = role != qiroRelRoleOrigin && equalNoCase(info.destination, table);
    if (asOrigin || asDestination) result.push_back(relationshipObject(workspace, info));
  }
  return result;
}

}  // namespace qiro
