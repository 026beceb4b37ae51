// Index and Indexes, the objects behind IIndex and IIndexes.
#pragma once

#include "platform/geodatabase/schema/fieldobject.h"

namespace qiro {

// A plain holder of a name, two flags and a field list. Changing it touches no table: the setters
// only replace what is held here, and infoOf turns the result into a description for the store.
class Index final : public ValueObject<Index, IIndex, IIndexEdit, IPersistStream> {
 public:
  Index() = default;
  Index(std::wstring name, bool unique, bool ascending, ComPtr<IFields> fields)
      : name_(std::move(name)), unique_(unique), ascending_(ascending), fields_(std::move(fields)) {}

  bool equals(const Index& other) const;

  HRESULT get_Name(BSTR* name) override { return answerText(name_, name); }
  HRESULT get_IsUnique(VARIANT_BOOL* unique) override { return answerBool(unique_, unique); }
  HRESULT get_IsAscending(VARIANT_BOOL* ascending) override { return answerBool(ascending_, ascending); }
  HRESULT get_Fields(IFields** fields) override { return fields_.copyTo(fields); }
  HRESULT put_Name(const wchar_t* name) override;
  HRESULT put_IsUnique(VARIANT_BOOL unique) override;
  HRESULT put_IsAscending(VARIANT_BOOL ascending) override;
  HRESULT putref_Fields(IFields* fields) override;

  HRESULT GetClassID(CLSID* classId) override { return answerValue(CLSID_Index, classId); }
  // Always says unchanged, even after a setter was called.
  HRESULT IsDirty() override { return S_FALSE; }
  HRESULT Load(IStream* stream) override;
  HRESULT Save(IStream* stream, BOOL clearDirty) override;
  HRESULT GetSizeMax(ULARGE_INTEGER*) override { return E_NOTIMPL; }

 private:
  std::wstring name_;
  bool unique_ = false;
  bool ascending_ = true;
  // Starts as an empty list and not as null, so a new index can be compared and asked for its
  // fields before any are set.
  ComPtr<IFields> fields_ = make<Fields>();
};

// A list fixed when it is made: it offers no way to add or remove, and later changes to the
// table's indexes do not show in it.
class Indexes final : public Object<IIndexes> {
 public:
  // The fields of each index are looked up in `table`.
  Indexes(const std::vector<store::IndexInfo>& indexes, const store::TableInfo& table);

  HRESULT get_IndexCount(std::int32_t* count) override { return answerValue(indexes_.size(), count); }
  HRESULT get_Index(std::int32_t position, IIndex** index) override;
  HRESULT FindIndex(const wchar_t* name, std::int32_t* position) override;

 private:
  // Positions given out by FindIndex are places in this vector.
  std::vector<ComPtr<IIndex>> indexes_;
};

store::IndexInfo infoOf(IIndex* index);

}  // namespace qiro
