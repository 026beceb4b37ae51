/*
 * Keeps a flag on objects that says whether they are in use in the background, and helps to unwrap
 * values and to pass objects through memory. An object that implements IBackgroundUse holds the
 * flag itself; one that only has an extension collection gets a marker element in it, whose
 * presence means true. Setting the flag goes on to the inner object as well. SaveToMemoryBlob
 * writes an object into a stream that LoadFromMemoryBlob rewinds and reads.
 */
#include "qiro/utilities/objectstate.h"

#include "platform/com/backgrounduse.h"
#include "platform/com/createinstance.h"
#include "platform/gp/utilities.h"
#include "platform/text/told.h"

namespace qiro::GeoprocessingUtil {
namespace {

// Where among the things that an object carries its marks are, from the last to the first.
std::vector<std::int32_t> marksIn(IExtensionCollection* carried) {
  std::vector<std::int32_t> marks;
  std::int32_t count = 0;
  if (carried) carried->get_Count(&count);
  // Going down lets mark() remove one place after the other: with marks at 1 and 3, removing 1
  // first would move the other to 2.
  while (count-- > 0) {
    ComPtr<IUnknown> element;
    if (SUCCEEDED(carried->get_Element(count, element.out())) && query<IBackgroundUse>(element))
      marks.push_back(count);
  }
  return marks;
}

void mark(IUnknown* object, VARIANT_BOOL flag) {
  if (const auto own = query<IBackgroundUse>(object)) {
    own->put_InUseInBackground(flag);
    return;
  }
  const auto carried = query<IExtensionCollection>(object);
  if (carried && flag == VARIANT_TRUE)
    carried->Add(create<IUnknown>(CLSID_BackgroundUseMarker).get());
  else
    for (const std::int32_t place : marksIn(carried.get())) carried->Remove(place);
}

// Leaves the flag alone when the object says nothing. True for a mark.
bool readMark(IUnknown* object, VARIANT_BOOL* flag) {
  if (const auto own = query<IBackgroundUse>(object)) {
    own->get_InUseInBackground(flag);
    return false;
  }
  if (marksIn(query<IExtensionCollection>(object).get()).empty()) return false;
  *flag = VARIANT_TRUE;
  return true;
}

}  // namespace

HRESULT DecodeDatasetParam(IGPValue* value, IGPDataType* dataType, IGPValue** decoded) {
  if (!decoded) return E_POINTER;
  *decoded = nullptr;
  const auto wrapper = query<IGPVariant>(value);
  // A value that is not wrapped is its own answer.
  if (!wrapper) return ComPtr<IGPValue>(value).copyTo(decoded), S_OK;
  Variant content;
  RETURN_IF_FAILED(wrapper->get_Value(content.out()));
  if (content.isObject()) return query<IGPValue>(content.object()).copyTo(decoded), S_OK;
  // Content that is neither object nor text leaves a null result and still succeeds.
  if (!content.isText()) return S_OK;
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  return utilities ? utilities->MakeValueForType(content.text(), dataType, decoded) : E_FAIL;
}

void SetInUseInBackground(IUnknown* object, VARIANT_BOOL flag) {
  mark(object, flag);
  mark(told(object, &IInnerObject::get_InnerObject).get(), flag);
}

void GetInUseInBackground(IUnknown* object, VARIANT_BOOL* flag) {
  if (!flag) return;
  *flag = VARIANT_FALSE;
  // Only a marker ends the search. After a flag of the object's own the inner object is still
  // asked, and its answer replaces the first.
  if (!readMark(object, flag)) readMark(told(object, &IInnerObject::get_InnerObject).get(), flag);
}

void SaveToMemoryBlob(IUnknown* object, IObjectStream** stream) {
  if (!stream) return;
  *stream = nullptr;
  const auto memory = create<IStream>(CLSID_MemoryStream);
  const auto objects = create<IObjectStream>(CLSID_ObjectStream);
  if (memory && objects && SUCCEEDED(objects->putref_Stream(memory.get())) &&
      SUCCEEDED(SaveObject(object, query<IStream>(objects).get(), 1)))
    objects.copyTo(stream);
}

void LoadFromMemoryBlob(IObjectStream* stream, IUnknown** object) {
  if (!object) return;
  *object = nullptr;
  const auto bytes = query<IStream>(stream);
  // Saving leaves the position behind the last byte, so reading has to start again from the front.
  if (bytes && SUCCEEDED(bytes->Seek(0, STREAM_SEEK_SET, nullptr)))
    LoadObject(reinterpret_cast<void**>(object), IUnknown::iid, bytes.get());
}

}  // namespace qiro::GeoprocessingUtil
