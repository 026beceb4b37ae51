/*
 * Works out what the datasets of a transfer will be called, and finds, adds and restores their
 * mappings. Mappings form a tree, as a container has a list of its members, and both chooseName
 * and FindMapping go down through it. A name starts as the bare name of the source and is settled
 * when chooseName runs with the names of the target.
 */
#include "platform/geodatabase/transfer/namemapping.h"

#include "platform/geodatabase/place.h"

namespace qiro {

std::wstring nameOf(IDatasetName* dataset) {
  BString name;
  if (dataset) check(dataset->get_Name(name.out()));
  return std::wstring(name.view());
}
qiroDatasetType typeOf(IDatasetName* dataset) {
  qiroDatasetType type = qiroDTAny;
  if (dataset) check(dataset->get_Type(&type));
  return type;
}

ComPtr<IDatasetName> sourceOf(INameMapping& mapping) {
  ComPtr<IUnknown> source;
  check(mapping.get_SourceObject(source.out()));
  return query<IDatasetName>(source);
}

std::wstring NameMapping::unqualified() const {
  ComPtr<IWorkspaceName> workspace;
  // This type stands where the name has no workspace to ask.
  auto type = qiroLocalDatabaseWorkspace;
  check(source_->get_WorkspaceName(workspace.out()));
  if (workspace) workspace->get_Type(&type);
  return bareName(nameOf(source_.get()), type);
}

void NameMapping::chooseName(TargetNames& names) {
  const std::wstring wanted = names.corrected(target_);
  target_ = names.takeFree(wanted);
  // A name that was merely corrected is no conflict; one that was taken already, so that takeFree
  // had to answer another, is.
  if (target_ != wanted) conflicts_ = true;
  if (!children_) return;
  for (const ComPtr<INameMapping>& child : children_->mappings()) {
    VARIANT_BOOL conflicts = VARIANT_FALSE;
    // Members draw on the same names as their container, so none gets a name taken before it. The
    // cast holds because the constructor and addAgain put nothing but NameMapping objects in the
    // list.
    static_cast<NameMapping&>(*child).chooseName(names);
    check(child->get_NameConflicts(&conflicts));
    conflicts_ = conflicts_ || conflicts;
  }
}

HRESULT MappingList::FindMapping(const wchar_t* name, qiroDatasetType type, INameMapping** mapping) {
  if (!name || !mapping) return E_POINTER;
  *mapping = nullptr;
  return answer([&]() -> HRESULT {
    for (const ComPtr<INameMapping>& each : mappings_) {
      const auto source = sourceOf(*each);
      // The name is compared with that of the source, not with the target's; qiroDTAny fits every
      // type.
      if (equalNoCase(nameOf(source.get()), name) && (type == qiroDTAny || type == typeOf(source.get()))) {
        return each.copyTo(mapping);
      }
      ComPtr<IEnumNameMapping> children;
      check(each->get_Children(children.out()));
      if (children && children->FindMapping(name, type, mapping) == S_OK) return S_OK;
    }
    return S_FALSE;
  });
}

ComPtr<INameMapping> MappingList::addAgain(const ComPtr<IDatasetName>& source) {
  const auto isOfSource = [&](const ComPtr<INameMapping>& mapping) {
    const auto other = sourceOf(*mapping);
    return typeOf(other.get()) == typeOf(source.get()) && Place::of(other.get()) == Place::of(source.get());
  };
  const auto before = std::ranges::find_if(removed_, isOfSource);
  if (before == removed_.end()) {
    add(make<NameMapping>(source));
  } else {
    // Added before it is erased, as erasing ends the iterator.
    add(*before);
    removed_.erase(before);
  }
  return mappings_.back();
}

HRESULT MappingList::Add(IName* source, VARIANT_BOOL, INameMapping** mapping) {
  const auto dataset = query<IDatasetName>(source);
  if (!dataset) return E_INVALIDARG;
  return answer([&] {
    const auto added = addAgain(dataset);
    if (mapping) added.copyTo(mapping);
  });
}

}  // namespace qiro
