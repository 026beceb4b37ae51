// Name mappings: which datasets a transfer copies, and what they will be called.
#pragma once

#include <algorithm>
#include <vector>

#include "platform/com/elements.h"
#include "platform/com/valueobject.h"
#include "platform/geodatabase/targetnames.h"
#include "platform/geodatabase/transfer.h"
#include "platform/text/bstring.h"

namespace qiro {

// Empty for a null dataset.
std::wstring nameOf(IDatasetName* dataset);
// For a null dataset the type is qiroDTAny.
qiroDatasetType typeOf(IDatasetName* dataset);

// A list of mappings that can be edited while it is walked.
class MappingList final : public Object<IEnumNameMapping, IEnumNameMappingEdit> {
 public:
  const std::vector<ComPtr<INameMapping>>& mappings() const { return mappings_; }
  void add(ComPtr<INameMapping> mapping) { mappings_.push_back(std::move(mapping)); }

  HRESULT Next(INameMapping** mapping) override {
    if (!mapping) return E_POINTER;
    *mapping = nullptr;
    // The place in the walk is an index and no iterator, so it stays usable when add makes the
    // vector move. At the end the answer is S_FALSE and a null mapping.
    return next_ >= mappings_.size() ? S_FALSE : mappings_[next_++].copyTo(mapping);
  }
  HRESULT Reset() override {
    next_ = 0;
    return S_OK;
  }
  HRESULT FindMapping(const wchar_t* name, qiroDatasetType type, INameMapping** mapping) override;
  HRESULT Remove(INameMapping* mapping) override {
    // Looks for the very same object; another mapping of the same dataset is not found.
    const auto found =
        std::ranges::find_if(mappings_, [&](const auto& each) { return each.get() == mapping; });
    if (found == mappings_.end()) return E_INVALIDARG;
    // Keeps the walk from skipping one. With three mappings and next_ at 2, removing the first
    // makes next_ 1, which is where the third one now stands.
    if (static_cast<std::size_t>(found - mappings_.begin()) < next_) --next_;
    // Kept with its chosen names and children, for addAgain to bring back.
    removed_.push_back(*found);
    mappings_.erase(found);
    return S_OK;
  }
  // The mapping of a dataset that was removed before, with the free name that it has; else a new one.
  ComPtr<INameMapping> addAgain(const ComPtr<IDatasetName>& source);
  HRESULT Add(IName* source, VARIANT_BOOL withRelated, INameMapping** mapping) override;

 private:
  std::vector<ComPtr<INameMapping>> mappings_, removed_;
  std::size_t next_ = 0;
};

// Pairs a source dataset with the name and keyword for its copy. A dataset that is a container has
// a list of mappings for its members too, so one mapping can stand for a whole tree.
class NameMapping final : public Object<INameMapping, INameMappingContainer> {
 public:
  // The name is worked out from source_, which is initialized first because it is declared first;
  // the two must stay in that order.
  explicit NameMapping(ComPtr<IDatasetName> source) : source_(std::move(source)), target_(unqualified()) {
    const auto container = query<IDatasetContainer>(source_);
    if (!container) return;
    // An empty container still gets a list, while a dataset that is no container has none until
    // AddChild makes it.
    children_ = make<MappingList>();
    ComPtr<IEnumDatasetName> members;
    check(container->get_DatasetNames(qiroDTAny, members.out()));
    for (const ComPtr<IDatasetName>& member : elementsOf(members)) children_->add(make<NameMapping>(member));
  }

  HRESULT get_SourceObject(IUnknown** name) override { return source_.copyTo(name); }
  HRESULT get_TargetName(BSTR* name) override { return answerText(target_, name); }
  HRESULT put_TargetName(const wchar_t* name) override {
    // Taken as it is; it is chooseName that corrects it and makes it free.
    return answer([&] { target_ = name ? name : L""; });
  }
  HRESULT get_ConfigKeyword(BSTR* keyword) override { return answerText(keyword_, keyword); }
  HRESULT put_ConfigKeyword(const wchar_t* keyword) override {
    return answer([&] { keyword_ = keyword ? keyword : L""; });
  }
  HRESULT get_NameConflicts(VARIANT_BOOL* conflicts) override { return answerBool(conflicts_, conflicts); }
  HRESULT get_Children(IEnumNameMapping** children) override { return children_.copyTo(children); }
  HRESULT AddChild(IDatasetName* source, INameMapping** child) override {
    if (!source) return E_POINTER;
    return answer([&] {
      if (!children_) children_ = make<MappingList>();
      // A member that was removed comes back with the name it had.
      const auto mapping = children_->addAgain(ComPtr<IDatasetName>(source));
      if (child) mapping.copyTo(child);
    });
  }
  HRESULT put_NewContainer(VARIANT_BOOL isNew) override { return newContainer_ = isNew, S_OK; }
  HRESULT get_NewContainer(VARIANT_BOOL* isNew) override { return answerBool(newContainer_, isNew); }

  // Takes a name that the target accepts and does not have yet, and so do its members.
  void chooseName(TargetNames& names);

 private:
  std::wstring unqualified() const;

  ComPtr<IDatasetName> source_;
  std::wstring target_;
  std::wstring keyword_;
  // Once set it stays set, also when chooseName runs again; a conflict of a member counts for its
  // container.
  bool conflicts_ = false;
  bool newContainer_ = true;
  ComPtr<MappingList> children_;
};

// Null when the source object is no dataset name.
ComPtr<IDatasetName> sourceOf(INameMapping& mapping);

}  // namespace qiro
