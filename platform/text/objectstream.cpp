/*
 * Writes and reads tagged values, texts and objects, each reader mirroring the layout of its
 * writer. Write and Read handle a VARIANT as a type code followed by its content, and pass arrays,
 * texts and objects on to their own routines. SaveObject and LoadObject put a class id and a
 * version before the data that the object stores itself. These four call each other, also through
 * the objects' own Save and Load, and share one depth counter for each thread. Before an object is
 * written, the stream is asked for its document release, which may lead to a replacement or to
 * none.
 */
#include "platform/text/objectstream.h"

#include <algorithm>
#include <vector>

#include "platform/com/createinstance.h"
#include "platform/com/errorinfo.h"
#include "platform/com/persistalternative.h"
#include "platform/text/documentplace.h"
#include "platform/text/encodedtext.h"

namespace qiro {
namespace {

// Objects hold objects; a damaged stream must not take us down endlessly.
constexpr int kDeepest = 200;
// Kept for each thread, because nested calls come back through the objects' own Save and Load,
// where no parameter could carry the count.
thread_local int depth = 0;

// Declared first in each recursive entry point, so that every way out, a refusal included, takes
// its level back. An object inside a VARIANT costs two levels, one in Write and one in SaveObject;
// level 200 still passes, 201 is refused.
class DepthGuard {
 public:
  DepthGuard() { ++depth; }
  ~DepthGuard() { --depth; }
  bool tooDeep() const { return depth > kDeepest; }
};

// What would not open again is not written.
HRESULT refuseDepth() {
  return reportError(E_INVALIDARG, L"Objects are nested too deeply to be stored: the limit is " +
                                       std::to_wstring(kDeepest) + L" levels.");
}

HRESULT refuseClass(REFCLSID classId) {
  wchar_t id[39];
  StringFromGUID2(classId, id, 39);
  return reportError(REGDB_E_CLASSNOTREG,
                     L"A stored object is of a type that is not installed: " + std::wstring(id) + L".");
}

// The object to write for the stream's release: itself, its replacement, or none.
HRESULT supportedForm(IUnknown* object, qiroTellixVersion version, ComPtr<IUnknown>& result) {
  // An object with neither version interface counts as known to every release and is written as it
  // is.
  result = object;
  // Starts as true, so an object that answers success without setting the flag is kept.
  VARIANT_BOOL supported = VARIANT_TRUE;
  if (const auto support = query<IDocumentVersionSupport>(object)) {
    RETURN_IF_FAILED(support->IsSupportedAtVersion(version, &supported));
    if (!supported) RETURN_IF_FAILED(support->ConvertToSupportedObject(version, result.out()));
  } else if (const auto generic = query<IGenericDocumentVersion>(object)) {
    RETURN_IF_FAILED(generic->IsSupportedAtVersion(version, &supported));
    if (!supported) {
      Variant converted;
      RETURN_IF_FAILED(generic->ConvertToSupportedObject(version, converted.out()));
      result = converted.object();
    }
  }
  return S_OK;
}

// Whether a value lies in the VARIANT itself: numbers, dates, booleans, codes.
bool isScalar(VARTYPE type) {
  // VT_DECIMAL is left out: its 16 bytes cover the whole VARIANT, type field included, and would
  // not fit the 8 bytes that a scalar gets in the stream.
  return (type >= VT_I2 && type <= VT_DATE) || type == VT_ERROR || type == VT_BOOL ||
         (type >= VT_I1 && type <= VT_UINT);
}

HRESULT writeArray(IStream* stream, SAFEARRAY* array) {
  VARTYPE type = VT_EMPTY;
  // These bounds give a null array the count -1 - 0 + 1 = 0. It is stored as an empty array and
  // also comes back as one, not as null.
  std::int32_t low = 0, high = -1;
  if (array) {
    // The layout has room for one lower bound and one count, so only arrays of one dimension can
    // be stored.
    if (SafeArrayGetDim(array) != 1) return DISP_E_BADVARTYPE;
    SafeArrayGetVartype(array, &type);
    SafeArrayGetLBound(array, 1, &low);
    SafeArrayGetUBound(array, 1, &high);
  }
  const auto count = static_cast<std::uint32_t>(high - low + 1);
  RETURN_IF_FAILED(KelStreamWrite(stream, low));
  RETURN_IF_FAILED(KelStreamWrite(stream, count));
  if (count == 0) return S_OK;
  void* data = nullptr;
  RETURN_IF_FAILED(SafeArrayAccessData(array, &data));
  HRESULT hr = S_OK;
  // Plain elements go out as one block of memory. The others hold pointers, which mean nothing in
  // a stream, so what they point to is written one by one.
  const bool plain = type != VT_BSTR && type != VT_VARIANT && type != VT_UNKNOWN && type != VT_DISPATCH;
  if (plain) {
    hr = KelStreamWrite(stream, data, count * SafeArrayGetElemsize(array));
  } else {
    for (std::uint32_t i = 0; SUCCEEDED(hr) && i < count; ++i) {
      if (type == VT_VARIANT) {
        hr = Write(stream, static_cast<const VARIANT*>(data)[i]);
      } else if (type == VT_BSTR) {
        hr = WriteString(stream, static_cast<const BSTR*>(data)[i]);
      } else {
        hr = SaveObject(static_cast<IUnknown* const*>(data)[i], stream, false);
      }
    }
  }
  // Reached after a failed element too; without it the array would stay locked and could not be
  // destroyed.
  SafeArrayUnaccessData(array);
  return hr;
}

// Values may be arrays of values themselves, so their room is taken as they come: what a damaged
// stream promises at every level would add up.
HRESULT readValues(IStream* stream, std::int32_t low, std::uint32_t count, VARIANT& value) {
  std::vector<Variant> values;
  for (std::uint32_t i = 0; i < count; ++i) {
    Variant read;
    RETURN_IF_FAILED(Read(stream, read.out()));
    values.push_back(std::move(read));
  }
  // The array is made only after every element was read, so a failure above leaves the value
  // untouched.
  value.parray = SafeArrayCreateVector(VT_VARIANT, low, count);
  if (!value.parray) return STG_E_READFAULT;
  value.vt = VT_ARRAY | VT_VARIANT;
  void* data = nullptr;
  RETURN_IF_FAILED(SafeArrayAccessData(value.parray, &data));
  // Ownership moves from the vector into the array. The new elements are still empty, so
  // overwriting them loses nothing.
  for (std::uint32_t i = 0; i < count; ++i) static_cast<VARIANT*>(data)[i] = values[i].detach();
  return SafeArrayUnaccessData(value.parray);
}

// Room is taken only for what the stream still holds: every element is one byte at the least.
HRESULT readArray(IStream* stream, VARTYPE type, VARIANT& value) {
  std::int32_t low = 0;
  std::uint32_t count = 0;
  RETURN_IF_FAILED(KelStreamRead(stream, &low));
  RETURN_IF_FAILED(KelStreamRead(stream, &count));
  ULARGE_INTEGER left = 0;
  RETURN_IF_FAILED(bytesLeft(stream, &left));
  // A first, rough limit that holds for every type; plain elements are measured exactly below,
  // once their size is known.
  if (count > left) return STG_E_READFAULT;
  if (type == VT_VARIANT) return readValues(stream, low, count, value);
  SAFEARRAY* const array = SafeArrayCreateVector(type, low, count);
  if (!array) return DISP_E_BADVARTYPE;
  // The value takes the array before its elements are read, so that after a failure the caller's
  // value still owns the partly filled array.
  value.parray = array;
  value.vt = VT_ARRAY | type;
  void* data = nullptr;
  RETURN_IF_FAILED(SafeArrayAccessData(array, &data));
  HRESULT hr = S_OK;
  const std::uint32_t size = SafeArrayGetElemsize(array);
  const bool plain = type != VT_BSTR && type != VT_UNKNOWN && type != VT_DISPATCH;
  if (plain) {
    // Multiplied in 64 bits: 0x40000000 elements of 4 bytes would wrap to 0 in 32 bits and pass
    // the check.
    hr = std::uint64_t{count} * size > left ? STG_E_READFAULT : KelStreamRead(stream, data, count * size);
  } else {
    for (std::uint32_t i = 0; SUCCEEDED(hr) && i < count; ++i) {
      if (type == VT_BSTR) {
        hr = ReadString(stream, static_cast<BSTR*>(data) + i);
      } else {
        hr = LoadObject(static_cast<void**>(data) + i, type == VT_UNKNOWN ? IUnknown::iid : IDispatch::iid,
                        stream);
      }
    }
  }
  SafeArrayUnaccessData(array);
  return hr;
}

// Expects an empty value. For anything but an array the type is set last, so a failure midway
// leaves it empty, and no half-read content is taken for a text or an object.
HRESULT readValue(IStream* stream, VARIANT& value) {
  VARTYPE type = VT_EMPTY;
  RETURN_IF_FAILED(KelStreamRead(stream, &type));
  // The type code is the array flag plus the element type: 0x2003 is an array of VT_I4.
  if (type & VT_ARRAY) return readArray(stream, type & VT_TYPEMASK, value);
  switch (type) {
    case VT_EMPTY:
    case VT_NULL:
      break;
    case VT_BSTR:
      RETURN_IF_FAILED(ReadString(stream, &value.bstrVal));
      break;
    case VT_UNKNOWN:
    case VT_DISPATCH: {
      void* object = nullptr;
      RETURN_IF_FAILED(LoadObject(&object, type == VT_UNKNOWN ? IUnknown::iid : IDispatch::iid, stream));
      value.punkVal = static_cast<IUnknown*>(object);
      break;
    }
    default:
      if (!isScalar(type)) return DISP_E_BADVARTYPE;
      // Every scalar takes the full 8 bytes of the union, whatever its type: a VT_BOOL is 2 bytes
      // of type and 8 of content. Write does the same, and both must change together.
      RETURN_IF_FAILED(KelStreamRead(stream, &value.llVal));
  }
  value.vt = type;
  return S_OK;
}

}  // namespace

// A stream may deliver its bytes in pieces, so reading goes on until the buffer is full. Only a
// piece of no bytes ends it as a failure.
HRESULT KelStreamRead(IStream* stream, void* buffer, ULONG bytes) {
  if (!stream) return E_POINTER;
  auto* to = static_cast<char*>(buffer);
  while (bytes > 0) {
    ULONG done = 0;
    RETURN_IF_FAILED(stream->Read(to, bytes, &done));
    // A count larger than asked for would wrap the unsigned remainder and send the loop past the
    // end of the buffer.
    if (done == 0 || done > bytes) return STG_E_READFAULT;
    to += done;
    bytes -= done;
  }
  return S_OK;
}

HRESULT KelStreamWrite(IStream* stream, const void* buffer, ULONG bytes) {
  if (!stream) return E_POINTER;
  ULONG done = 0;
  RETURN_IF_FAILED(stream->Write(buffer, bytes, &done));
  return done == bytes ? S_OK : STG_E_WRITEFAULT;
}

// Leaves the position where it was. A position beyond the end answers 0, since the unsigned
// difference would wrap to a huge number.
HRESULT bytesLeft(IStream* stream, ULARGE_INTEGER* bytes) {
  if (!stream || !bytes) return E_POINTER;
  ULARGE_INTEGER position = 0;
  STATSTG status;
  RETURN_IF_FAILED(stream->Seek(0, STREAM_SEEK_CUR, &position));
  RETURN_IF_FAILED(stream->Stat(&status, 0));
  *bytes = status.cbSize > position ? status.cbSize - position : 0;
  return S_OK;
}

// Null is written as an empty text, so the two cannot be told apart after reading.
HRESULT WriteString(IStream* stream, const wchar_t* text) {
  const std::wstring_view whole = text ? text : L"";
  // While TravellingFolder::isSaved() holds, a text with ':', '=' or '%' is written as cleaned()
  // returns it; other texts go out unchanged.
  if (!TravellingFolder::isSaved() || whole.find_first_of(L":=%") == whole.npos)
    return EncodedText(whole).write(stream);
  return EncodedText(TravellingFolder::cleaned(String(whole)).view()).write(stream);
}

// On failure the caller's text keeps its old content.
HRESULT ReadString(IStream* stream, String& text) {
  EncodedText read;
  RETURN_IF_FAILED(read.read(stream));
  text = read.decoded();
  return S_OK;
}

HRESULT ReadString(IStream* stream, BSTR* text) {
  if (!text) return E_POINTER;
  *text = nullptr;
  String read;
  RETURN_IF_FAILED(ReadString(stream, read));
  return answerText(read.view(), text);
}

HRESULT ReadString(IStream* stream, BString& text) { return ReadString(stream, text.out()); }

HRESULT Write(IStream* stream, const VARIANT& value) {
  const DepthGuard guard;
  if (guard.tooDeep()) return refuseDepth();
  Variant plain;
  // Follows references, so that the value itself is stored and VT_BYREF, which would be an
  // address, does not reach the stream.
  RETURN_IF_FAILED(VariantCopyInd(plain.out(), &value));
  // What could not be read back is refused before anything is written.
  const bool known = plain.vt & VT_ARRAY || plain.isEmpty() || plain.vt == VT_BSTR ||
                     plain.vt == VT_UNKNOWN || plain.vt == VT_DISPATCH || isScalar(plain.vt);
  if (!known) return DISP_E_BADVARTYPE;
  RETURN_IF_FAILED(KelStreamWrite(stream, plain.vt));
  if (plain.vt & VT_ARRAY) return writeArray(stream, plain.parray);
  switch (plain.vt) {
    case VT_EMPTY:
    case VT_NULL:
      return S_OK;
    case VT_BSTR:
      return WriteString(stream, plain.bstrVal);
    case VT_UNKNOWN:
    case VT_DISPATCH:
      return SaveObject(plain.punkVal, stream, false);
    default:
      return KelStreamWrite(stream, plain.llVal);
  }
}

// What the value held before is overwritten, not released. It receives the result only after the
// whole read succeeded; until then it is VT_EMPTY.
HRESULT Read(IStream* stream, VARIANT* value) {
  if (!value) return E_POINTER;
  VariantInit(value);
  const DepthGuard guard;
  if (guard.tooDeep()) return STG_E_READFAULT;
  Variant read;
  RETURN_IF_FAILED(readValue(stream, read));
  *value = read.detach();
  return S_OK;
}

qiroTellixVersion KelStreamGetDocumentVersion(IStream* stream) {
  qiroTellixVersion version = qiroTellixVersionCurrent;
  if (const auto document = query<IDocumentVersion>(stream)) document->get_DocumentVersion(&version);
  return version;
}

// Needs at least one entry. With 3 entries, release 5 takes index 2.
short KelStreamGetSaveVersion(qiroTellixVersion version, const short* table, int entries) {
  return table[std::clamp<int>(version, 0, entries - 1)];
}

HRESULT SaveObject(IUnknown* object, IStream* stream, BOOL clearDirty) {
  const DepthGuard guard;
  if (guard.tooDeep()) return refuseDepth();
  ComPtr<IUnknown> supported;
  if (object) RETURN_IF_FAILED(supportedForm(object, KelStreamGetDocumentVersion(stream), supported));
  // A null object is the 16 bytes of the null class id alone; no version follows, and LoadObject
  // stops there likewise.
  if (!supported) return KelStreamWrite(stream, CLSID_NULL);
  // The replacement is asked, not the object passed in, so the class id and the data belong to the
  // same object. LoadObject tries the interfaces in this order too; a different order could read
  // data with another interface than wrote it.
  const auto whole = query<IPersistStream>(supported);
  const auto init = query<IPersistStreamInit>(supported);
  const auto alternative = query<IPersistAlternative>(supported);
  IPersist* const persist = whole  ? static_cast<IPersist*>(whole.get())
                            : init ? static_cast<IPersist*>(init.get())
                                   : alternative.get();
  if (!persist)
    return reportError(E_INVALIDARG, L"An object that cannot be stored was to be written into a stream.");
  CLSID classId;
  // Asked before the first byte is written, so an object that cannot name its class leaves the
  // stream as it was.
  RETURN_IF_FAILED(persist->GetClassID(&classId));
  RETURN_IF_FAILED(KelStreamWrite(stream, classId));
  RETURN_IF_FAILED(KelStreamWrite(stream, std::int32_t{0}));
  return whole  ? whole->Save(stream, clearDirty)
         : init ? init->Save(stream, clearDirty)
                : alternative->Save(stream);
}

HRESULT LoadObject(void** object, REFIID id, IStream* stream, IUnknown*) {
  if (!object) return E_POINTER;
  *object = nullptr;
  const DepthGuard guard;
  if (guard.tooDeep()) return STG_E_READFAULT;
  CLSID classId;
  RETURN_IF_FAILED(KelStreamRead(stream, &classId));
  if (classId == CLSID_NULL) return S_OK;
  std::int32_t version = 0;
  RETURN_IF_FAILED(KelStreamRead(stream, &version));
  // The layout of any other version is unknown here, so nothing after it can be read.
  if (version != 0) return E_FAIL;
  ComPtr<IUnknown> loaded;
  const HRESULT made = KelCreateInstance(classId, nullptr, CLSCTX_SERVER, IUnknown::iid, loaded.outVoid());
  if (made == REGDB_E_CLASSNOTREG) return refuseClass(classId);
  RETURN_IF_FAILED(made);
  if (const auto persist = query<IPersistStream>(loaded)) {
    RETURN_IF_FAILED(persist->Load(stream));
  } else if (const auto init = query<IPersistStreamInit>(loaded)) {
    RETURN_IF_FAILED(init->Load(stream));
  } else if (const auto alternative = query<IPersistAlternative>(loaded)) {
    RETURN_IF_FAILED(alternative->Load(stream));
  } else {
    return E_NOINTERFACE;
  }
  // The caller gets a reference of its own, while the local one ends here. The object's data is
  // already consumed, even if the interface asked for is missing.
  return loaded->QueryInterface(id, object);
}

}  // namespace qiro
