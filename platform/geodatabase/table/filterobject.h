// QueryFilter and SpatialFilter.
#pragma once

#include <map>

#include "platform/com/valueobject.h"
#include "platform/geodatabase/filter.h"
#include "platform/geodatabase/selection.h"
#include "platform/geometry/geometry.h"
#include "platform/geometry/spatialreference.h"
#include "platform/text/bstring.h"

namespace qiro {

// Holds an object of which a copy of the holder gets a copy of its own.
template <class T>
class CopiedPart {
 public:
  CopiedPart() = default;
  // An object that cannot be cloned is shared between the copies instead of being lost.
  CopiedPart(const CopiedPart& other) : object_(cloneOf(other.object_)) {
    if (!object_) object_ = other.object_;
  }
  // The parameter is already the copy, so a clone that throws does so before anything here has
  // changed. The swap itself cannot fail, and the old object goes with the parameter.
  CopiedPart& operator=(CopiedPart other) noexcept {
    std::swap(object_, other.object_);
    return *this;
  }
  void set(T* object) { object_ = object; }
  const ComPtr<T>& get() const { return object_; }

 private:
  ComPtr<T> object_;
};

// The part that both kinds of filter share; I is IQueryFilter or an interface that extends it.
template <class I>
class FilterBase : public I, public IFilterFIDSet, public IFilterExtended {
 public:
  using Interfaces = InterfaceList<I, IFilterFIDSet, IFilterExtended>;

  HRESULT get_SubFields(BSTR* names) override { return answerText(subFields_, names); }
  HRESULT put_SubFields(const wchar_t* names) override {
    // Null and an empty text both mean all fields, so the list is never empty after this.
    return answer([&] { subFields_ = names && *names ? names : L"*"; });
  }
  HRESULT AddField(const wchar_t* name) override {
    if (!name || !*name) return E_INVALIDARG;
    // The first name replaces the star, later ones are appended: "*" becomes "NAME", then
    // "NAME,AGE". A name added twice is in the list twice.
    return answer([&] { subFields_ = subFields_ == L"*" ? name : subFields_ + L"," + name; });
  }
  HRESULT get_WhereClause(BSTR* clause) override { return answerText(where_, clause); }
  HRESULT put_WhereClause(const wchar_t* clause) override {
    return answer([&] { where_ = clause ? clause : L""; });
  }
  HRESULT get_PostfixClause(BSTR* clause) override { return answerText(postfix_, clause); }
  HRESULT put_PostfixClause(const wchar_t* clause) override {
    return answer([&] { postfix_ = clause ? clause : L""; });
  }
  HRESULT get_OutputSpatialReference(const wchar_t* field, ISpatialReference** reference) override {
    // The field's own entry comes first, then the one under the empty name. If only the empty name
    // was set, asking for "Shape" gives that reference.
    auto found = references_.find(String(field));
    if (found == references_.end())
      found = references_.find(String());  // set for the shapes, whatever their name
    return (found == references_.end() ? ComPtr<ISpatialReference>() : found->second).copyTo(reference);
  }
  HRESULT putref_OutputSpatialReference(const wchar_t* field, ISpatialReference* reference) override {
    // A null reference is an entry too: for that field it hides the one under the empty name, so
    // get_OutputSpatialReference finds null and looks no further.
    return answer([&] { references_[String(field)] = reference; });
  }
  // Gives out the set the filter holds, not a copy, so what the caller changes in it changes the
  // filter.
  HRESULT get_FIDSet(IFIDSet** ids) override { return ids_.get().copyTo(ids); }
  HRESULT putref_FIDSet(IFIDSet* ids) override {
    ids_.set(ids);
    return S_OK;
  }
  HRESULT get_FilterTolerance(double* tolerance) override { return answerValue(tolerance_, tolerance); }
  HRESULT put_FilterTolerance(double tolerance) override {
    tolerance_ = tolerance;
    return S_OK;
  }

 protected:
  // All there is to the equality of a QueryFilter; a SpatialFilter asks this first and then
  // compares its own parts.
  bool sameBase(const FilterBase& other) const {
    return subFields_ == other.subFields_ && where_ == other.where_ && postfix_ == other.postfix_ &&
           references_ == other.references_ && tolerance_ == other.tolerance_ &&
           !ids_.get() == !other.ids_.get();
  }

 private:
  std::wstring subFields_ = L"*";
  std::wstring where_;
  std::wstring postfix_;
  // Case does not matter in the names: "SHAPE" and "Shape" are one entry.
  std::map<String, ComPtr<ISpatialReference>, LessNoCase> references_;
  // Copying a filter clones this set, while the spatial references above are shared with the copy.
  CopiedPart<IFIDSet> ids_;
  double tolerance_ = 0;
};

// Adds nothing to the shared part but the comparison.
class QueryFilter final : public ValueObject<QueryFilter, FilterBase<IQueryFilter>> {
 public:
  bool equals(const QueryFilter& other) const { return sameBase(other); }
};

// Narrows the shared part by a geometry, the field it applies to, and a relation that may be
// described by a text.
class SpatialFilter final : public ValueObject<SpatialFilter, FilterBase<ISpatialFilter>> {
 public:
  bool equals(const SpatialFilter& other) const;

  HRESULT get_Geometry(IGeometry** geometry) override { return geometry_.get().copyTo(geometry); }
  HRESULT putref_Geometry(IGeometry* geometry) override;
  HRESULT get_GeometryField(BSTR* name) override { return answerText(field_, name); }
  HRESULT put_GeometryField(const wchar_t* name) override;
  HRESULT get_SpatialRel(qiroSpatialRelEnum* relation) override { return answerValue(relation_, relation); }
  HRESULT put_SpatialRel(qiroSpatialRelEnum relation) override;
  HRESULT get_SpatialRelDescription(BSTR* matrix) override { return answerText(matrix_, matrix); }
  HRESULT put_SpatialRelDescription(const wchar_t* matrix) override;
  HRESULT get_SearchOrder(std::int32_t* order) override { return answerValue(order_, order); }
  HRESULT put_SearchOrder(std::int32_t order) override;

 private:
  // A copied filter gets its own geometry, so moving the shape of one leaves the other alone.
  CopiedPart<IGeometry> geometry_;
  std::wstring field_;
  std::wstring matrix_;
  qiroSpatialRelEnum relation_ = qiroSpatialRelUndefined;
  std::int32_t order_ = 0;
};

}  // namespace qiro
