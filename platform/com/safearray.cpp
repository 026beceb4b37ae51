/*
 * Keeps arrays of one element type in a single zeroed block, with bounds for each dimension.
 * Single elements go in and out as copies: texts are duplicated, objects get a reference, variants
 * go through VariantCopy, and clearElement gives back what is replaced or destroyed. Zero bytes
 * stand for an empty element, so a new or half-filled array can be destroyed like a full one.
 * SafeArrayAccessData hands out the block itself under a lock, and SafeArrayDestroy refuses while
 * locks are left.
 */
#include <cstdlib>
#include <cstring>
#include <limits>
#include <vector>

#include "platform/com/dispatch.h"
#include "platform/com/variant.h"

namespace qiro {

struct SAFEARRAY {
  VARTYPE type = VT_EMPTY;
  std::uint32_t elementSize = 0;
  // Holds off SafeArrayDestroy only; elements can be read and put all the same.
  std::uint32_t locks = 0;
  std::vector<SAFEARRAYBOUND> bounds;
  std::size_t count = 0;
  void* data = nullptr;
};

namespace {

// 0 marks a type that an array cannot hold, and SafeArrayCreate refuses it.
std::uint32_t sizeOfElement(VARTYPE type) {
  switch (type) {
    case VT_I1:
    case VT_UI1:
      return 1;
    case VT_I2:
    case VT_UI2:
    case VT_BOOL:
      return 2;
    case VT_I4:
    case VT_UI4:
    case VT_INT:
    case VT_UINT:
    case VT_R4:
    case VT_ERROR:
      return 4;
    case VT_I8:
    case VT_UI8:
    case VT_R8:
    case VT_CY:
    case VT_DATE:
    case VT_BSTR:
    case VT_UNKNOWN:
    case VT_DISPATCH:
      return 8;
    case VT_VARIANT:
      return sizeof(VARIANT);
    default:
      return 0;
  }
}

bool holdsObjects(VARTYPE type) { return type == VT_UNKNOWN || type == VT_DISPATCH; }

void clearElement(VARTYPE type, void* element) {
  if (type == VT_BSTR) {
    SysFreeString(*static_cast<BSTR*>(element));
  } else if (holdsObjects(type)) {
    if (IUnknown* object = *static_cast<IUnknown**>(element)) object->Release();
  } else if (type == VT_VARIANT) {
    VariantClear(static_cast<VARIANT*>(element));
  }
}

// Copies into an element that holds nothing yet.
HRESULT copyElement(const SAFEARRAY& array, void* target, const void* source) {
  if (array.type == VT_BSTR) {
    const BSTR text = *static_cast<BSTR const*>(source);
    // Copied by length, so zeros within the text survive; null stays null.
    BSTR copy = text ? SysAllocStringLen(text, SysStringLen(text)) : nullptr;
    if (text && !copy) return E_OUTOFMEMORY;
    *static_cast<BSTR*>(target) = copy;
    return S_OK;
  }
  if (array.type == VT_VARIANT) {
    *static_cast<VARIANT*>(target) = VARIANT{};
    return VariantCopy(static_cast<VARIANT*>(target), static_cast<const VARIANT*>(source));
  }
  std::memcpy(target, source, array.elementSize);
  // The pointer is copied already; the reference makes the copy an owner of its own.
  if (holdsObjects(array.type)) {
    if (IUnknown* object = *static_cast<IUnknown**>(target)) object->AddRef();
  }
  return S_OK;
}

void* elementOf(const SAFEARRAY& array, std::size_t position) {
  return static_cast<char*>(array.data) + position * array.elementSize;
}

// The element at the indices, the first dimension moving fastest; null outside the bounds.
void* find(const SAFEARRAY& array, const std::int32_t* indices) {
  std::size_t position = 0;
  std::size_t step = 1;
  for (std::size_t i = 0; i < array.bounds.size(); ++i) {
    // In 64 bits, since the difference of two 32-bit numbers may not fit in 32. With 3 elements
    // from 1 and 4 from 0, the indices {3, 1} give offsets 2 and 1, so position 2 + 1 * 3 = 5.
    const std::int64_t offset = std::int64_t{indices[i]} - array.bounds[i].lLbound;
    if (offset < 0 || offset >= array.bounds[i].cElements) return nullptr;
    position += static_cast<std::size_t>(offset) * step;
    step *= array.bounds[i].cElements;
  }
  return elementOf(array, position);
}

// Dimensions count from 1: dimension 1 is bounds[0].
bool isDimension(const SAFEARRAY* array, std::uint32_t dimension) {
  return dimension >= 1 && dimension <= array->bounds.size();
}

}  // namespace

SAFEARRAY* SafeArrayCreate(VARTYPE type, std::uint32_t dimensions, const SAFEARRAYBOUND* bounds) {
  const std::uint32_t size = sizeOfElement(type);
  if (size == 0 || dimensions == 0 || !bounds) return nullptr;
  std::size_t count = 1;
  for (std::uint32_t i = 0; i < dimensions; ++i) {
    // Divides so that the product cannot overflow: for 65536 by 65536 elements the second round
    // finds 65536 > 32767 and refuses. An empty dimension skips this, as it would divide by 0.
    if (bounds[i].cElements && count > std::numeric_limits<std::int32_t>::max() / bounds[i].cElements) {
      return nullptr;
    }
    // The last index must fit in 32 bits, too. For an empty dimension it is one below the lower
    // bound.
    const std::int64_t last = std::int64_t{bounds[i].lLbound} + bounds[i].cElements - 1;
    if (last > std::numeric_limits<std::int32_t>::max() || last < std::numeric_limits<std::int32_t>::min()) {
      return nullptr;
    }
    count *= bounds[i].cElements;
  }
  // Asks for at least one element, because calloc may answer null for 0 bytes, which would pass
  // for a lack of memory.
  void* const data = std::calloc(count ? count : 1, size);
  if (!data) return nullptr;
  return new SAFEARRAY{type, size, 0, {bounds, bounds + dimensions}, count, data};
}

SAFEARRAY* SafeArrayCreateVector(VARTYPE type, std::int32_t lowerBound, std::uint32_t count) {
  const SAFEARRAYBOUND bound{count, lowerBound};
  return SafeArrayCreate(type, 1, &bound);
}

HRESULT SafeArrayDestroy(SAFEARRAY* array) {
  if (!array) return S_OK;
  if (array->locks) return DISP_E_ARRAYISLOCKED;
  for (std::size_t i = 0; i < array->count; ++i) clearElement(array->type, elementOf(*array, i));
  std::free(array->data);
  delete array;
  return S_OK;
}

HRESULT SafeArrayCopy(SAFEARRAY* source, SAFEARRAY** copy) {
  if (!copy) return E_POINTER;
  *copy = nullptr;
  if (!source) return S_OK;
  SAFEARRAY* const result =
      SafeArrayCreate(source->type, static_cast<std::uint32_t>(source->bounds.size()), source->bounds.data());
  if (!result) return E_OUTOFMEMORY;
  for (std::size_t i = 0; i < source->count; ++i) {
    if (const HRESULT hr = copyElement(*source, elementOf(*result, i), elementOf(*source, i)); FAILED(hr)) {
      // Elements not reached yet are still zero, so clearing them does nothing.
      SafeArrayDestroy(result);
      return hr;
    }
  }
  *copy = result;
  return S_OK;
}

HRESULT SafeArrayLock(SAFEARRAY* array) {
  if (!array) return E_INVALIDARG;
  ++array->locks;
  return S_OK;
}

HRESULT SafeArrayUnlock(SAFEARRAY* array) {
  if (!array) return E_INVALIDARG;
  if (array->locks == 0) return E_UNEXPECTED;
  --array->locks;
  return S_OK;
}

HRESULT SafeArrayAccessData(SAFEARRAY* array, void** data) {
  if (!data) return E_POINTER;
  RETURN_IF_FAILED(SafeArrayLock(array));
  *data = array->data;
  return S_OK;
}

HRESULT SafeArrayUnaccessData(SAFEARRAY* array) { return SafeArrayUnlock(array); }

std::uint32_t SafeArrayGetDim(const SAFEARRAY* array) {
  return array ? static_cast<std::uint32_t>(array->bounds.size()) : 0;
}

std::uint32_t SafeArrayGetElemsize(const SAFEARRAY* array) { return array ? array->elementSize : 0; }

HRESULT SafeArrayGetVartype(const SAFEARRAY* array, VARTYPE* type) {
  if (!array || !type) return E_INVALIDARG;
  *type = array->type;
  return S_OK;
}

HRESULT SafeArrayGetLBound(const SAFEARRAY* array, std::uint32_t dimension, std::int32_t* bound) {
  if (!array || !bound) return E_INVALIDARG;
  if (!isDimension(array, dimension)) return DISP_E_BADINDEX;
  *bound = array->bounds[dimension - 1].lLbound;
  return S_OK;
}

HRESULT SafeArrayGetUBound(const SAFEARRAY* array, std::uint32_t dimension, std::int32_t* bound) {
  if (!array || !bound) return E_INVALIDARG;
  if (!isDimension(array, dimension)) return DISP_E_BADINDEX;
  const SAFEARRAYBOUND& of = array->bounds[dimension - 1];
  *bound = of.lLbound + static_cast<std::int32_t>(of.cElements) - 1;
  return S_OK;
}

HRESULT SafeArrayGetElement(SAFEARRAY* array, const std::int32_t* indices, void* element) {
  if (!array || !indices || !element) return E_INVALIDARG;
  const void* const found = find(*array, indices);
  // Overwrites what `element` points to without releasing it; the copy is the caller's to release.
  return found ? copyElement(*array, element, found) : DISP_E_BADINDEX;
}

HRESULT SafeArrayPutElement(SAFEARRAY* array, const std::int32_t* indices, const void* element) {
  if (!array || !indices) return E_INVALIDARG;
  void* const found = find(*array, indices);
  if (!found) return DISP_E_BADINDEX;
  // Texts and objects are passed as the pointer itself, other types by address. For the former,
  // &element is the address that copyElement expects.
  const bool passedAsItself = array->type == VT_BSTR || holdsObjects(array->type);
  alignas(VARIANT) char value[sizeof(VARIANT)] = {};
  RETURN_IF_FAILED(copyElement(*array, value, passedAsItself ? static_cast<const void*>(&element) : element));
  // The old value goes only after the copy has succeeded: a failure leaves it in place, and an
  // element's own text can be put back into it.
  clearElement(array->type, found);
  // Moves the copy in; `value` is not cleared, since what it holds now belongs to the array.
  std::memcpy(found, value, array->elementSize);
  return S_OK;
}

}  // namespace qiro
