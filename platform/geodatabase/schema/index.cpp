/*
 * Implements table indexes as objects and carries them to and from the store's descriptions.
 * Indexes builds one Index for each store::IndexInfo, looking its field names up in the table, and
 * infoOf goes the other way by reading any IIndex through its interface. An Index also saves
 * itself to a stream and loads from it in the same order.
 */
#include "platform/com/createinstance.h"
#include "platform/geodatabase/geometrydef.h"
#include "platform/geodatabase/schema/indexobject.h"
#include "platform/text/objectstream.h"
#include "platform/text/streamversion.h"

namespace qiro {
namespace {
const ClassRegistration registration = registerClass<Index>(CLSID_Index, L"qiro.Index");
}  // namespace

// The field lists are compared through IClone. If there is no such interface, equal stays false
// and the indexes count as different. Names are compared without regard to case.
bool Index::equals(const Index& other) const {
  VARIANT_BOOL equal = VARIANT_FALSE;
  const auto fields = query<IClone>(fields_);
  if (fields) fields->IsEqual(query<IClone>(other.fields_).get(), &equal);
  return equal && equalNoCase(name_, other.name_) && unique_ == other.unique_ &&
         ascending_ == other.ascending_;
}

HRESULT Index::put_Name(const wchar_t* name) {
  return answer([&] { name_ = name ? name : L""; });
}
HRESULT Index::put_IsUnique(VARIANT_BOOL unique) {
  unique_ = unique;
  return S_OK;
}
HRESULT Index::put_IsAscending(VARIANT_BOOL ascending) {
  ascending_ = ascending;
  return S_OK;
}
HRESULT Index::putref_Fields(IFields* fields) {
  // Null is refused here and in Load, so that neither can leave the index without a field list.
  if (!fields) return E_POINTER;
  fields_ = fields;
  return S_OK;
}

HRESULT Index::Save(IStream* stream, BOOL clearDirty) {
  RETURN_IF_FAILED(WriteVersion(stream));
  RETURN_IF_FAILED(WriteString(stream, name_.c_str()));
  RETURN_IF_FAILED(KelStreamWrite(stream, unique_));
  RETURN_IF_FAILED(KelStreamWrite(stream, ascending_));
  return SaveObject(fields_.get(), stream, clearDirty);
}

HRESULT Index::Load(IStream* stream) {
  // Everything is read into locals first, so a stream that breaks off leaves the index unchanged.
  BString name;
  bool unique = false, ascending = false;
  ComPtr<IFields> fields;
  RETURN_IF_FAILED(ReadVersion(stream));
  RETURN_IF_FAILED(ReadString(stream, name));
  RETURN_IF_FAILED(KelStreamRead(stream, &unique));
  RETURN_IF_FAILED(KelStreamRead(stream, &ascending));
  RETURN_IF_FAILED(LoadObject(fields, stream));
  if (!fields) return E_FAIL;
  return answer([&] {
    name_ = name.view();
    unique_ = unique, ascending_ = ascending, fields_ = fields;
  });
}

Indexes::Indexes(const std::vector<store::IndexInfo>& indexes, const store::TableInfo& table) {
  for (const store::IndexInfo& index : indexes) {
    std::vector<store::FieldInfo> fields;
    for (const std::wstring& name : index.fields) {
      const std::int32_t at = table.find(name);
      // A name that the table does not have is skipped: an index on A and B over a table with only
      // A gets one field.
      if (at >= 0) fields.push_back(table.fields[static_cast<std::size_t>(at)]);
    }
    indexes_.emplace_back(make<Index>(index.name, index.unique, index.ascending, make<Fields>(fields)));
  }
}

HRESULT Indexes::get_Index(std::int32_t position, IIndex** index) {
  if (!index) return E_POINTER;
  *index = nullptr;
  if (position < 0 || static_cast<std::size_t>(position) >= indexes_.size()) return E_INVALIDARG;
  return indexes_[static_cast<std::size_t>(position)].copyTo(index);
}

// A name that is not found is no error: the answer is S_OK with position -1. Null is looked up as
// the empty name.
HRESULT Indexes::FindIndex(const wchar_t* name, std::int32_t* position) {
  if (!position) return E_POINTER;
  *position = -1;
  for (std::size_t i = 0; i < indexes_.size(); ++i) {
    BString own;
    indexes_[i]->get_Name(own.out());
    if (equalNoCase(own.view(), name ? name : L"")) {
      *position = static_cast<std::int32_t>(i);
      break;
    }
  }
  return S_OK;
}

store::IndexInfo infoOf(IIndex* index) {
  // Failures leave by exception here, so callers across an interface need to wrap the call in
  // answer.
  if (!index) throw E_POINTER;
  store::IndexInfo info;
  BString name;
  VARIANT_BOOL unique = VARIANT_FALSE, ascending = VARIANT_TRUE;
  ComPtr<IFields> fields;
  check(index->get_Name(name.out()));
  check(index->get_IsUnique(&unique));
  check(index->get_IsAscending(&ascending));
  check(index->get_Fields(fields.out()));
  info.name = name.view();
  info.unique = unique;
  info.ascending = ascending;
  // Only the names are kept, in the order of the index's fields. The Indexes constructor finds the
  // fields again by them.
  for (const store::FieldInfo& field : infosOf(fields.get())) info.fields.push_back(field.name);
  return info;
}

}  // namespace qiro
