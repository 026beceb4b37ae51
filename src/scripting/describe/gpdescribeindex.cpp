#include "platform/objects/typelibrary.h"
#include "src/scripting/describe/gpdescribedata.h"
#include "src/scripting/rows/gpenumobject.h"

namespace qiro {
namespace {

constexpr TypeMember kMembers[] = {
    getterOf<&IGpDescribeIndex::get_Name>(L"Name", 1).says(L"The name."),
    getterOf<&IGpDescribeIndex::get_IsAscending>(L"IsAscending", 2).says(L"Whether it is sorted upwards."),
    getterOf<&IGpDescribeIndex::get_IsUnique>(L"IsUnique", 3).says(L"Whether each value stands once."),
    getterOf<&IGpDescribeIndex::get_Fields>(L"Fields", 4).says(L"The fields, in their order."),
};
const TypeRegistration registration =
    describeInterface<IGpDescribeIndex>(scriptingLibrary, kMembers, L"Index, of `ListIndexes`");

}  // namespace

DispatchClass GpDescribeIndex::s_class{L"GpDescribeIndex", scriptingLibrary.id, IGpDescribeIndex::iid};

GpDescribeIndex::GpDescribeIndex(IIndex* index) {
  BString name;
  index->get_Name(name.out());
  index->get_IsAscending(&ascending_);
  index->get_IsUnique(&unique_);
  index->get_Fields(fields_.out());
  name_ = name.c_str();
}

HRESULT GpDescribeIndex::get_Fields(IDispatch** fields) {
  const auto list = make<GpEnumObject>();
  RETURN_IF_FAILED(list->SetFields(fields_.get(), L"", L""));
  return query<IDispatch>(list).copyTo(fields);
}

}  // namespace qiro
