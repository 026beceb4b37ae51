// Copies of datasets by name, with what belongs to them.
#include <map>

#include "platform/com/createinstance.h"
#include "platform/geodatabase/datasetcopy.h"
#include "platform/geodatabase/datasetname.h"
#include "platform/geodatabase/relationship.h"
#include "platform/geodatabase/transfer/namemapping.h"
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
      const auto present = query<IWorkspaceNames>(place.workspace);
      bool any = false;
      for (const ComPtr<INameMapping>& mapping : list->mappings()) {
        VARIANT_BOOL conflict = VARIANT_FALSE;
        if (present) static_cast<NameMapping&>(*mapping).avoidNames(*present);
        check(mapping->get_NameConflicts(&conflict));
        any |= conflict != VARIANT_FALSE;
      }
      if (conflicts) *conflicts = toVariantBool(any);
      return list.copyTo(mappings);
    });
  }

  HRESULT Transfer(IEnumNameMapping* mappings, IName* target) override {
    if (!mappings) return E_POINTER;
    return answer([&] {
      copied_.clear();
      std::vector<ComPtr<INameMapping>> relationships;
      copyAll(*mappings, targetOf(target), relationships);
      for (const ComPtr<INameMapping>& each : relationships) copyRelationship(*each, targetOf(target));
    });
  }

 private:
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

  void copyAll(IEnumNameMapping& mappings, const Target& target,
               std::vector<ComPtr<INameMapping>>& relationships) {
    ComPtr<INameMapping> mapping;
    check(mappings.Reset());
    while (mappings.Next(mapping.out()) == S_OK) {
      const auto source = sourceOf(*mapping);
      BString name;
      check(mapping->get_TargetName(name.out()));
      const std::wstring targetName = name.IsEmpty() ? nameOf(source.get()) : std::wstring(name.view());
      switch (typeOf(source.get())) {
        case qiroDTRelationshipClass:
          relationships.push_back(mapping);
          break;
        case qiroDTFeatureDataset:
          copyDataset(*mapping, *source, targetName, target, relationships);
          break;
        default:
          copyOne(*source, targetName, target);
      }
    }
  }

  void copyOne(IDatasetName& source, const std::wstring& name, const Target& target) {
    const auto table = query<ITable>(opened(&source));
    if (!table)
      throw Failure{E_NOTIMPL, L"'" + nameOf(&source) + L"' is no table and cannot be transferred."};
    const bool withShapes = query<IFeatureClass>(table) != nullptr;
    copyTable(*table, name, *target.workspace,
              {.dataset = withShapes ? target.dataset.get() : nullptr,
               .schemaOnly = schemaOnly_,
               .reference = withShapes ? reference_.get() : nullptr});
    copied_[String(nameOf(&source))] = name;
  }

  void copyDataset(INameMapping& mapping, IDatasetName& source, const std::wstring& name,
                   const Target& target, std::vector<ComPtr<INameMapping>>& relationships) {
    const auto workspace = query<IFeatureWorkspace>(target.workspace);
    if (!workspace) throw Failure{E_INVALIDARG, L"The target cannot hold feature datasets."};
    ComPtr<ISpatialReference> reference = reference_;
    if (!reference) check(query<IGeoDataset>(opened(&source))->get_SpatialReference(reference.out()));
    Target inside{target.workspace, nullptr};
    check(workspace->CreateFeatureDataset(name.c_str(), reference.get(), inside.dataset.out()));
    ComPtr<IEnumNameMapping> children;
    check(mapping.get_Children(children.out()));
    if (children) copyAll(*children, inside, relationships);
  }

  // Between the copies of its two classes; one that has not both is left out.
  void copyRelationship(INameMapping& mapping, const Target& target) {
    const auto relationship = query<IRelationshipClass>(opened(sourceOf(mapping).get()));
    if (!relationship) return;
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
    ComPtr<ITable> newOrigin, newDestination;
    ComPtr<IRelationshipClass> copy;
    check(workspace->OpenTable(from->second.c_str(), newOrigin.out()));
    check(workspace->OpenTable(to->second.c_str(), newDestination.out()));
    check(workspace->CreateRelationshipClass(name, query<IObjectClass>(newOrigin).get(),
                                             query<IObjectClass>(newDestination).get(), forward, backward,
                                             cardinality, primary, foreign, copy.out()));
  }

  bool schemaOnly_ = false;
  ComPtr<ISpatialReference> reference_;
  std::map<String, std::wstring, LessNoCase> copied_;  // source names and what they are called now
};
const ClassRegistration registration =
    registerClass<GeoDataTransfer>(CLSID_GeoDataTransfer, L"qiro.GeoDataTransfer");

}  // namespace
}  // namespace qiro
