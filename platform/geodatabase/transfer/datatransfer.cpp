// Copies of datasets by name, with what belongs to them.
#include <map>
#include <set>

#include "platform/com/createinstance.h"
#include "platform/geodatabase/datasetcopy.h"
#include "platform/geodatabase/datasetname.h"
#include "platform/geodatabase/relationship.h"
#include "platform/geodatabase/transfer/belongings.h"
#include "platform/geodatabase/transfer/namemapping.h"
#include "platform/geodatabase/transfer/rowtransfer.h"
#include "platform/geodatabase/transfer/stagedfolder.h"
#include "platform/geometry/spatialreference.h"
#include "platform/text/string.h"

namespace qiro {
namespace {

ComPtr<IUnknown> opened(IDatasetName* dataset) {
  const auto name = query<IName>(dataset);
  ComPtr<IUnknown> object;
  if (name) check(name->Open(object.out()));
  if (!object) throw Failure{STG_E_FILENOTFOUND, L"'" + nameOf(dataset) + L"' cannot be opened."};
  return object;
}

struct Target {
  ComPtr<IWorkspace> workspace;
  ComPtr<IFeatureDataset> dataset;  // null for the workspace itself
};
Target targetOf(IName* name) {
  if (!name) throw E_POINTER;
  ComPtr<IUnknown> object;
  check(name->Open(object.out()));
  Target target{query<IWorkspace>(object), query<IFeatureDataset>(object)};
  if (!target.workspace && target.dataset)
    check(query<IDataset>(object)->get_Workspace(target.workspace.out()));
  if (!target.workspace) throw Failure{E_INVALIDARG, L"The target is no workspace."};
  return target;
}

class GeoDataTransfer final : public Object<IGeoDataTransfer, IGeoDataTransferOptions> {
 public:
  HRESULT put_SchemaOnly(VARIANT_BOOL schemaOnly) override {
    schemaOnly_ = schemaOnly;
    return S_OK;
  }
  HRESULT putref_OutputSpatialReference(ISpatialReference* reference) override {
    reference_ = reference;
    return S_OK;
  }

  HRESULT GenerateNameMapping(IEnumName* sources, IName* target, IEnumNameMapping** mappings,
                              VARIANT_BOOL* conflicts) override {
    if (!sources || !mappings) return E_POINTER;
    *mappings = nullptr;
    return answer([&] {
      const Target place = targetOf(target);
      const auto list = make<MappingList>();
      ComPtr<IName> name;
      check(sources->Reset());
      while (sources->Next(name.out()) == S_OK) addSource(*list, name);
      TargetNames names(*place.workspace);
      bool any = false;
      for (const ComPtr<INameMapping>& mapping : list->mappings()) {
        VARIANT_BOOL conflict = VARIANT_FALSE;
        static_cast<NameMapping&>(*mapping).chooseName(names);
        check(mapping->get_NameConflicts(&conflict));
        any |= conflict != VARIANT_FALSE;
      }
      if (conflicts) *conflicts = toVariantBool(any);
      return list.copyTo(mappings);
    });
  }

  // All datasets arrive, or none.
  HRESULT Transfer(IEnumNameMapping* mappings, IName* target) override {
    if (!mappings) return E_POINTER;
    return answer([&] {
      Target place = targetOf(target);
      TargetNames names(*place.workspace);
      withAttachments_.clear();
      prepare(*mappings, names);
      VARIANT_BOOL ofFiles = VARIANT_FALSE;
      check(place.workspace->IsDirectory(&ofFiles));
      if (ofFiles)
        copyIntoFolder(*mappings, *place.workspace);
      else
        inTransaction(place.workspace.get(), [&] { copyEverything(*mappings, place); });
      copied_.clear();
    });
  }

  // A workspace stands for everything in it.
  static void addSource(MappingList& list, const ComPtr<IName>& name) {
    if (const auto dataset = query<IDatasetName>(name)) {
      list.add(make<NameMapping>(dataset));
      return;
    }
    ComPtr<IUnknown> object;
    check(name->Open(object.out()));
    const auto workspace = query<IWorkspace>(object);
    if (!workspace) throw Failure{E_INVALIDARG, L"Only datasets and workspaces can be transferred."};
    ComPtr<IEnumDatasetName> members;
    ComPtr<IDatasetName> member;
    check(workspace->get_DatasetNames(qiroDTAny, members.out()));
    while (members->Next(member.out()) == S_OK) list.add(make<NameMapping>(member));
  }

  // Nothing is written when a name is taken. Attachments go with the tables that they belong to.
  void prepare(IEnumNameMapping& mappings, TargetNames& names) {
    ComPtr<INameMapping> mapping;
    check(mappings.Reset());
    while (mappings.Next(mapping.out()) == S_OK) {
      const auto source = sourceOf(*mapping);
      const std::wstring name = targetName(*mapping);
      if (names.isTaken(name)) throw Failure{HRESULT_FROM_WIN32(80), L"'" + name + L"' exists already."};
      names.take(name);
      ComPtr<IEnumNameMapping> children;
      check(mapping->get_Children(children.out()));
      if (children) prepare(*children, names);
      const qiroDatasetType type = typeOf(source.get());
      if (type != qiroDTTable && type != qiroDTFeatureClass) continue;
      if (const auto table = query<ITable>(opened(source.get()))) {
        if (const auto attachments = attachmentsOf(*table))
          withAttachments_.insert(String(datasetNameOf(attachments.get())));
      }
    }
  }

  static std::wstring targetName(INameMapping& mapping) {
    BString name;
    check(mapping.get_TargetName(name.out()));
    return name.IsEmpty() ? nameOf(sourceOf(mapping).get()) : std::wstring(name.view());
  }

  void copyEverything(IEnumNameMapping& mappings, const Target& target) {
    copied_.clear();
    std::vector<ComPtr<INameMapping>> relationships;
    copyAll(mappings, target, relationships);
    for (const ComPtr<INameMapping>& each : relationships) copyRelationship(*each, target);
  }

  void copyIntoFolder(IEnumNameMapping& mappings, IWorkspace& folder) {
    BString path;
    ComPtr<IWorkspaceFactory> factory;
    check(folder.get_PathName(path.out()));
    check(folder.get_WorkspaceFactory(factory.out()));
    StagedFolder staged(std::wstring(path.view()));
    {
      Target hidden;
      check(factory->OpenFromFile(staged.path().c_str(), 0, hidden.workspace.out()));
      copyEverything(mappings, hidden);
      copied_.clear();  // closes the files
    }
    staged.moveOut();
  }

  void copyAll(IEnumNameMapping& mappings, const Target& target,
               std::vector<ComPtr<INameMapping>>& relationships) {
    ComPtr<INameMapping> mapping;
    check(mappings.Reset());
    while (mappings.Next(mapping.out()) == S_OK) {
      const auto source = sourceOf(*mapping);
      switch (typeOf(source.get())) {
        case qiroDTRelationshipClass:
          relationships.push_back(mapping);
          break;
        case qiroDTFeatureDataset:
          copyDataset(*mapping, *source, target, relationships);
          break;
        default:
          if (!withAttachments_.contains(String(nameOf(source.get()))))
            copyOne(*source, targetName(*mapping), target);
      }
    }
  }

  void copyOne(IDatasetName& source, const std::wstring& name, const Target& target) {
    const auto table = query<ITable>(opened(&source));
    if (!table)
      throw Failure{E_NOTIMPL, L"'" + nameOf(&source) + L"' is no table and cannot be transferred."};
    const bool withShapes = query<IFeatureClass>(table) != nullptr;
    copied_[String(nameOf(&source))] = copyTable(*table, name, *target.workspace,
                                                 {.dataset = withShapes ? target.dataset.get() : nullptr,
                                                  .schemaOnly = schemaOnly_,
                                                  .reference = withShapes ? reference_.get() : nullptr});
  }

  // A folder has no feature datasets: the classes stand beside the others there.
  void copyDataset(INameMapping& mapping, IDatasetName& source, const Target& target,
                   std::vector<ComPtr<INameMapping>>& relationships) {
    Target inside{target.workspace, nullptr};
    VARIANT_BOOL ofFiles = VARIANT_FALSE;
    check(target.workspace->IsDirectory(&ofFiles));
    if (!ofFiles) {
      const auto workspace = query<IFeatureWorkspace>(target.workspace);
      if (!workspace) throw Failure{E_INVALIDARG, L"The target cannot hold feature datasets."};
      ComPtr<ISpatialReference> reference = reference_;
      if (!reference) check(query<IGeoDataset>(opened(&source))->get_SpatialReference(reference.out()));
      check(workspace->CreateFeatureDataset(targetName(mapping).c_str(), reference.get(),
                                            inside.dataset.out()));
    }
    ComPtr<IEnumNameMapping> children;
    check(mapping.get_Children(children.out()));
    if (children) copyAll(*children, inside, relationships);
  }

  // Between the copies of its two classes; one that has not both is left out, and so are all in folders.
  void copyRelationship(INameMapping& mapping, const Target& target) {
    const auto relationship = query<IRelationshipClass>(opened(sourceOf(mapping).get()));
    VARIANT_BOOL ofAttachments = VARIANT_FALSE, ofFiles = VARIANT_FALSE;
    check(target.workspace->IsDirectory(&ofFiles));
    if (!relationship || ofFiles) return;
    check(relationship->get_IsAttachmentRelationship(&ofAttachments));
    if (ofAttachments) return;  // made with the attachments
    BString name, forward, backward, primary, foreign;
    ComPtr<IObjectClass> origin, destination;
    qiroRelCardinality cardinality = qiroRelCardinalityOneToMany;
    check(mapping.get_TargetName(name.out()));
    check(relationship->get_OriginClass(origin.out()));
    check(relationship->get_DestinationClass(destination.out()));
    const auto from = copied_.find(String(datasetNameOf(origin.get())));
    const auto to = copied_.find(String(datasetNameOf(destination.get())));
    if (from == copied_.end() || to == copied_.end()) return;
    check(relationship->get_ForwardPathLabel(forward.out()));
    check(relationship->get_BackwardPathLabel(backward.out()));
    check(relationship->get_OriginPrimaryKey(primary.out()));
    check(relationship->get_OriginForeignKey(foreign.out()));
    check(relationship->get_Cardinality(&cardinality));
    const auto workspace = query<IFeatureWorkspace>(target.workspace);
    ComPtr<IRelationshipClass> copy;
    check(workspace->CreateRelationshipClass(name, query<IObjectClass>(from->second).get(),
                                             query<IObjectClass>(to->second).get(), forward, backward,
                                             cardinality, primary, foreign, copy.out()));
  }

  bool schemaOnly_ = false;
  ComPtr<ISpatialReference> reference_;
  std::map<String, ComPtr<ITable>, LessNoCase> copied_;  // by the names of their sources
  std::set<String, LessNoCase> withAttachments_;         // tables that go with the rows they belong to
};
const ClassRegistration registration =
    registerClass<GeoDataTransfer>(CLSID_GeoDataTransfer, L"qiro.GeoDataTransfer");

}  // namespace
}  // namespace qiro
