// Typed values, texts and objects in streams, and the document release a stream belongs to.
//
// A stream is read as something that may be damaged: lengths are checked against what is left
// before memory is taken, unknown classes and newer versions are refused.
#pragma once

#include <type_traits>

#include "platform/com/stream.h"
#include "platform/text/bstring.h"
#include "platform/text/variantvalue.h"

namespace qiro {

// Releases of documents, from the oldest. A document is written for a release so that the
// program of that release can open it.
enum qiroTellixVersion : std::int32_t {
  qiroTellixVersion80 = 0,
  qiroTellixVersion83 = 1,
  qiroTellixVersion90 = 2,
  qiroTellixVersion92 = 3,
  qiroTellixVersion93 = 4,
  qiroTellixVersion101 = 5,
  qiroTellixVersion102 = 6,
  qiroTellixVersion103 = 7,
  qiroTellixVersion104 = 8,
  qiroTellixVersionCurrent = qiroTellixVersion104,
};

// A stream that belongs to a document says for which release it is written.
struct IDocumentVersion : IUnknown {
  static constexpr GUID iid = "{6F4B3C0A-7E5D-4C0B-9D7B-1A2C5E8F9B31}"_guid;
  virtual HRESULT get_DocumentVersion(qiroTellixVersion* version) = 0;
  virtual HRESULT put_DocumentVersion(qiroTellixVersion version) = 0;
};

// An object that not every release knows.
struct IDocumentVersionSupport : IUnknown {
  static constexpr GUID iid = "{B6C2E5F1-3D49-4D27-8A0E-5F7A9C1D2E43}"_guid;
  virtual HRESULT IsSupportedAtVersion(qiroTellixVersion version, VARIANT_BOOL* supported) = 0;
  // The replacement for an older release; null when there is none.
  virtual HRESULT ConvertToSupportedObject(qiroTellixVersion version, IUnknown** object) = 0;
};

// The same questions for objects without the interface above; the replacement comes in a VARIANT.
struct IGenericDocumentVersion : IUnknown {
  static constexpr GUID iid = "{BB75DA81-8DFE-4122-A9C2-86F07C539AD5}"_guid;
  virtual HRESULT IsSupportedAtVersion(qiroTellixVersion version, VARIANT_BOOL* supported) = 0;
  virtual HRESULT ConvertToSupportedObject(qiroTellixVersion version, VARIANT* object) = 0;
};

// Bytes as they are. A short read or write is a failure.
HRESULT KelStreamRead(IStream* stream, void* buffer, ULONG bytes);
HRESULT KelStreamWrite(IStream* stream, const void* buffer, ULONG bytes);

// Numbers, little-endian, and identifiers.
template <class T>
requires std::is_arithmetic_v<T> || std::is_same_v<T, GUID> || std::is_enum_v<T> HRESULT
KelStreamRead(IStream* stream, T* value) {
  if constexpr (std::is_same_v<T, bool>) {  // any other byte than 0 and 1 would be no bool at all
    unsigned char byte = 0;
    const HRESULT result = KelStreamRead(stream, &byte, 1);
    *value = byte != 0;
    return result;
  } else {
    return KelStreamRead(stream, value, sizeof(T));
  }
}
template <class T>
requires std::is_arithmetic_v<T> || std::is_same_v<T, GUID> || std::is_enum_v<T> HRESULT
KelStreamWrite(IStream* stream, const T& value) {
  return KelStreamWrite(stream, &value, sizeof(T));
}

// Bytes between the position and the end; for checks of lengths before memory is taken.
HRESULT bytesLeft(IStream* stream, ULARGE_INTEGER* bytes);

// A text: its length in UTF-16 units (4 bytes), then the units.
HRESULT WriteString(IStream* stream, const wchar_t* text);
HRESULT ReadString(IStream* stream, BSTR* text);
HRESULT ReadString(IStream* stream, BString& text);
HRESULT ReadString(IStream* stream, String& text);

// Any VARIANT, arrays and persistable objects included.
HRESULT Write(IStream* stream, const VARIANT& value);
HRESULT Read(IStream* stream, VARIANT* value);

// The release of the document that a stream belongs to; the current one for a free stream.
qiroTellixVersion KelStreamGetDocumentVersion(IStream* stream);
// The entry of a table with one entry a release; releases beyond it take the last entry.
short KelStreamGetSaveVersion(qiroTellixVersion version, const short* table, int entries);

// An object: its class id (16 bytes), a version (4 bytes, 0), then its own stream. A null object,
// and one that the stream's release does not know and has no replacement for, is a null class id.
HRESULT SaveObject(IUnknown* object, IStream* stream, BOOL clearDirty);
// S_OK and null for a null object. Replaces what `*object` held without releasing it.
HRESULT LoadObject(void** object, REFIID id, IStream* stream, IUnknown* context = nullptr);
template <class T>
HRESULT LoadObject(ComPtr<T>& object, IStream* stream) {
  return LoadObject(object.outVoid(), T::iid, stream);
}

// A stream over another one that carries a document release and objects.
struct IObjectStream : IUnknown {
  static constexpr GUID iid = "{043731D1-A7CF-11D1-8BD1-080009EE4E41}"_guid;
  virtual HRESULT putref_Stream(IStream* stream) = 0;
  virtual HRESULT get_Stream(IStream** stream) = 0;
  virtual HRESULT SaveObject(IUnknown* object) = 0;
  virtual HRESULT LoadObject(REFIID id, void** object) = 0;
};
// IObjectStream, IStream, IDocumentVersion
inline constexpr CLSID CLSID_ObjectStream = "{043731D0-A7CF-11D1-8BD1-080009EE4E41}"_guid;

}  // namespace qiro
