// Streams of bytes and the objects that keep themselves in them.
//
// Numbers in streams are little-endian, texts UTF-16LE: write and read them with the functions
// of platform/text/objectstream.h, not with Read and Write.
#pragma once

#include "platform/com/comptr.h"

namespace qiro {

using LARGE_INTEGER = std::int64_t;
using ULARGE_INTEGER = std::uint64_t;

enum : DWORD { STREAM_SEEK_SET = 0, STREAM_SEEK_CUR = 1, STREAM_SEEK_END = 2 };

struct STATSTG {
  ULARGE_INTEGER cbSize = 0;
};

struct ISequentialStream : IUnknown {
  static constexpr GUID iid = "{0C733A30-2A1C-11CE-ADE5-00AA0044773D}"_guid;
  // S_FALSE when fewer bytes were left than asked for; `done` may be null.
  virtual HRESULT Read(void* buffer, ULONG bytes, ULONG* done) = 0;
  virtual HRESULT Write(const void* buffer, ULONG bytes, ULONG* done) = 0;
};

struct IStream : ISequentialStream {
  using Base = ISequentialStream;
  static constexpr GUID iid = "{0000000C-0000-0000-C000-000000000046}"_guid;
  virtual HRESULT Seek(LARGE_INTEGER move, DWORD origin, ULARGE_INTEGER* position) = 0;
  virtual HRESULT SetSize(ULARGE_INTEGER size) = 0;
  virtual HRESULT Commit(DWORD flags) = 0;
  virtual HRESULT Revert() = 0;
  virtual HRESULT Stat(STATSTG* status, DWORD flags) = 0;
  virtual HRESULT Clone(IStream** clone) = 0;
};

struct IPersist : IUnknown {
  static constexpr GUID iid = "{0000010C-0000-0000-C000-000000000046}"_guid;
  virtual HRESULT GetClassID(CLSID* classId) = 0;
};

struct IPersistStream : IPersist {
  using Base = IPersist;
  static constexpr GUID iid = "{00000109-0000-0000-C000-000000000046}"_guid;
  virtual HRESULT IsDirty() = 0;  // S_OK dirty, S_FALSE clean
  virtual HRESULT Load(IStream* stream) = 0;
  virtual HRESULT Save(IStream* stream, BOOL clearDirty) = 0;
  virtual HRESULT GetSizeMax(ULARGE_INTEGER* size) = 0;
};

struct IPersistStreamInit : IPersist {
  using Base = IPersist;
  static constexpr GUID iid = "{7FD52380-4E07-101B-AE2D-08002B2EC713}"_guid;
  virtual HRESULT IsDirty() = 0;
  virtual HRESULT Load(IStream* stream) = 0;
  virtual HRESULT Save(IStream* stream, BOOL clearDirty) = 0;
  virtual HRESULT GetSizeMax(ULARGE_INTEGER* size) = 0;
  virtual HRESULT InitNew() = 0;
};

// A memory stream's bytes as a block.
struct IMemoryBlob : IUnknown {
  static constexpr GUID iid = "{BC92995F-E736-11D0-9A93-080009EC734B}"_guid;
  // Fills the stream. With `own`, a buffer from malloc belongs to the stream on success.
  virtual HRESULT ImportFromMemory(void* buffer, ULONG size, BOOL own) = 0;
  // The bytes stay the stream's and are good until it changes.
  virtual HRESULT ExportToMemory(void** data, ULONG* size) = 0;
};

struct IMemoryBlobFile : IUnknown {
  static constexpr GUID iid = "{BC92995E-E736-11D0-9A93-080009EC734B}"_guid;
  virtual HRESULT SaveToFile(const wchar_t* path) = 0;
  virtual HRESULT LoadFromFile(const wchar_t* path) = 0;
};

// The same of the stream that holds an XML document.
struct IXmlStream : IUnknown {
  static constexpr GUID iid = "{498A5F91-65D1-4A25-AD2B-462E7DF8B358}"_guid;
  virtual HRESULT SaveToFile(const wchar_t* path) = 0;
  virtual HRESULT LoadFromFile(const wchar_t* path) = 0;
};

// IStream, IMemoryBlob, IMemoryBlobFile, IXmlStream; both ids name one class.
inline constexpr CLSID CLSID_MemoryStream = "{BC929960-E736-11D0-9A93-080009EC734B}"_guid;
inline constexpr CLSID CLSID_XmlStream = "{DB2CDE6F-A264-4129-A4CE-99F9A47F1830}"_guid;

HRESULT CreateMemoryStream(IStream** stream);

}  // namespace qiro
