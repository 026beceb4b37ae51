// The object that callers transfer datasets with: it says what the copies will be called, and makes them.
#include "platform/com/createinstance.h"
#include "platform/com/elements.h"
#include "platform/geodatabase/datasetname.h"
#include "platform/geodatabase/place.h"
#include "platform/geodatabase/relationship.h"
#include "platform/geodatabase/transfer/datasettransfer.h"
#include "platform/text/errortext.h"

namespace qiro {
namespace {

using Identities = std::set<std::wstring>;

// The map of sources is keyed by this text, so two names count as one source when their places
// give the same identity.
std::wstring identityOf(IUnknown* data) { return Place::of(data).identity(); }

// Gathers the sources of the mappings and of those below them, to any depth; the descent ends
// where get_Children gives null. The enumerator is reset before reading and again afterwards,
// since its next reader would otherwise start at the end.
void collect(IEnumNameMapping& mappings, Identities& sources) {
  check(mappings.Reset());
  for (const ComPtr<INameMapping>& mapping : elementsOf(&mappings)) {
    ComPtr<IEnumNameMapping> children;
    sources.insert(identityOf(sourceOf(*mapping).get()));
    check(mapping->get_Children(children.out()));
    if (children) collect(*children, sources);
  }
  check(mappings.Reset());
}

bool joinsCopies(IDatasetName& name, const Identities& sources) {
  ComPtr<IUnknown> object;
  ComPtr<IObjectClass> origin, destination;
  VARIANT_BOOL ofAttachments = VARIANT_FALSE;
  // The relationship has to be opened, because its two classes are asked of the object and not of
  // the name. A failure leaves as an exception, and addRelationships judges it by its code.
  check(query<IName>(&name)->Open(object.out()));
  const auto relationship = query<IRelationshipClass>(object);
  check(relationship->get_IsAttachmentRelationship(&ofAttachments));
  if (ofAttachments) return false;  // made with the attachments
  check(relationship->get_OriginClass(origin.out()));
  check(relationship->get_DestinationClass(destination.out()));
  return sources.contains(identityOf(origin.get())) && sources.contains(identityOf(destination.get()));
}

// Relationships stand beside the classes that they join, and come along when both do. Another program may have deleted
// one of these.
void addRelationships(MappingList& list, IWorkspace& source) {
  Identities sources;
  collect(list, sources);
  ComPtr<IEnumDatasetName> relationships;
  check(source.get_DatasetNames(qiroDTRelationshipClass, relationships.out()));
  for (const ComPtr<IDatasetName>& name : elementsOf(relationships)) {
    // Already in the list, as when the caller named the relationship itself; adding it again would
    // map it twice.
    if (sources.contains(identityOf(name.get()))) continue;
    bool isWanted = false;
    // isWanted keeps its false when joinsCopies throws, so a relationship with a deleted class is
    // passed over, while other failures end the listing.
    const HRESULT read = answer([&] { isWanted = joinsCopies(*name, sources); });
    if (read == STG_E_FILENOTFOUND)
      takeErrorText();
    else
      check(read);
    if (isWanted) list.add(make<NameMapping>(name));
  }
}

// May return null, when the workspace's name cannot be opened or opens something else; addSource
// then lists the dataset without seeking relationships.
ComPtr<IWorkspace> workspaceOfName(IDatasetName& name) {
  ComPtr<IWorkspaceName> workspace;
  ComPtr<IUnknown> object;
  check(name.get_WorkspaceName(workspace.out()));
  if (const auto openable = query<IName>(workspace)) check(openable->Open(object.out()));
  return query<IWorkspace>(object);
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
    // Only `conflicts` may be null. The result is set to null before any work, so that a failed
    // call does not leave the caller with an old pointer.
    if (!sources || !target || !mappings) return E_POINTER;
    *mappings = nullptr;
    return answer([&] {
      const auto list = make<MappingList>();
      std::vector<ComPtr<IWorkspace>> workspaces;
      check(sources->Reset());
      for (const ComPtr<IName>& name : elementsOf(sources)) addSource(*list, name, workspaces);
      // After all sources, for a relationship may join classes that were named separately; before
      // the names are chosen, so that the added relationships get theirs too.
      for (const ComPtr<IWorkspace>& workspace : workspaces) addRelationships(*list, *workspace);
      const bool any = chooseNames(*list, *target);
      if (conflicts) *conflicts = toVariantBool(any);
      return list.copyTo(mappings);
    });
  }

  HRESULT Transfer(IEnumNameMapping* mappings, IName* target) override {
    if (!mappings) return E_POINTER;
    return answer([&] {
      // chooseRows stays null, so all rows are copied. The options hold a bare pointer, which
      // reference_ keeps alive during the call.
      DatasetTransfer transfer(target, {.schemaOnly = schemaOnly_, .reference = reference_.get()});
      // S_FALSE is a success code: a caller that tests for failure alone will not learn that
      // datasets were left out.
      return transfer.copy(*mappings) ? S_OK : S_FALSE;
    });
  }

 private:
  // A workspace stands for everything in it.
  static void addSource(MappingList& list, const ComPtr<IName>& name,
                        std::vector<ComPtr<IWorkspace>>& workspaces) {
    if (const auto dataset = query<IDatasetName>(name)) {
      list.add(make<NameMapping>(dataset));
      const auto workspace = workspaceOfName(*dataset);
      const auto same = [&](const auto& each) { return isSameObject(each.get(), workspace.get()); };
      // Kept once, however many of its datasets are named, so that its relationships are opened
      // and searched a single time.
      if (workspace && std::ranges::none_of(workspaces, same)) workspaces.push_back(workspace);
      return;
    }
    ComPtr<IUnknown> object;
    check(name->Open(object.out()));
    const auto workspace = query<IWorkspace>(object);
    if (!workspace) throw Failure{E_INVALIDARG, L"Only datasets and workspaces can be transferred."};
    ComPtr<IEnumDatasetName> members;
    check(workspace->get_DatasetNames(qiroDTAny, members.out()));
    for (const ComPtr<IDatasetName>& member : elementsOf(members)) list.add(make<NameMapping>(member));
  }

  // Whether a wanted name was taken.
  static bool chooseNames(const MappingList& list, IName& target) {
    // Names are sought in the workspace even when the target is a feature dataset.
    TargetNames names(*openTarget(target).workspace);
    bool any = false;
    for (const ComPtr<INameMapping>& mapping : list.mappings()) {
      VARIANT_BOOL conflict = VARIANT_FALSE;
      static_cast<NameMapping&>(*mapping).chooseName(names);
      check(mapping->get_NameConflicts(&conflict));
      // The loop goes on after a first conflict, because it also gives the remaining mappings
      // their names.
      any |= conflict != VARIANT_FALSE;
    }
    return any;
  }

  bool schemaOnly_ = false;
  ComPtr<ISpatialReference> reference_;
};
const ClassRegistration registration =
    registerClass<GeoDataTransfer>(CLSID_GeoDataTransfer, L"qiro.GeoDataTransfer");

}  // namespace
}  // namespace qiro
