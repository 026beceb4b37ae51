/*
 * Makes one object of each class id and hands them out in an array; when a class cannot be
 * created, the result is null with S_OK, not a part of the list.
 */
#include "platform/gp/browsefilters.h"

#include "platform/com/createinstance.h"

namespace qiro {

HRESULT makeBrowseFilters(std::initializer_list<CLSID> classes, IArray** filters) {
  if (!filters) return E_POINTER;
  *filters = nullptr;
  const auto list = create<IArray>(CLSID_Array);
  if (!list) return E_FAIL;
  for (const CLSID& classId : classes) {
    const auto filter = create<IUnknown>(classId);
    if (!filter) return S_OK;
    RETURN_IF_FAILED(list->Add(filter.get()));
  }
  return list.copyTo(filters);
}

}  // namespace qiro
