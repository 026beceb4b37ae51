// Named streams in one file, written as a whole: what is not committed never reaches the file.
#pragma once

#include "platform/com/stream.h"

namespace qiro {

enum : DWORD {
  STGM_READ = 0,
  STGM_WRITE = 1,
  STGM_READWRITE = 2,
  STGM_SHARE_EXCLUSIVE = 0x10,
  STGM_CREATE = 0x1000,
  STGM_TRANSACTED = 0x10000,
  STGC_DEFAULT = 0,
};

// Names match without regard to case. Streams are read and written in memory; Commit replaces the
// file as a whole, so that a reader finds the old content or the new one, never a part.
struct IStorage : IUnknown {
  static constexpr GUID iid = "{0000000B-0000-0000-C000-000000000046}"_guid;
  // With STGM_CREATE an existing stream is replaced, else STG_E_FILEALREADYEXISTS.
  virtual HRESULT CreateStream(const wchar_t* name, DWORD mode, DWORD reserved1, DWORD reserved2,
                               IStream** stream) = 0;
  // STG_E_FILENOTFOUND when there is no such stream.
  virtual HRESULT OpenStream(const wchar_t* name, void* reserved1, DWORD mode, DWORD reserved2,
                             IStream** stream) = 0;
  // STG_E_ACCESSDENIED for a storage opened for reading; a failure leaves the file as it was.
  virtual HRESULT Commit(DWORD flags) = 0;
  // Back to the state of the last Commit. Streams handed out before no longer belong to it.
  virtual HRESULT Revert() = 0;
  virtual HRESULT DestroyElement(const wchar_t* name) = 0;
};

// The next Commit writes another file, and replaces what is there.
struct IRootStorage : IUnknown {
  static constexpr GUID iid = "{00000012-0000-0000-C000-000000000046}"_guid;
  virtual HRESULT SwitchToFile(const wchar_t* path) = 0;
};

// A new storage. With STGM_CREATE its first Commit replaces an existing file, else
// STG_E_FILEALREADYEXISTS.
HRESULT StgCreateDocfile(const wchar_t* path, DWORD mode, DWORD reserved, IStorage** storage);
// STG_E_INVALIDHEADER for a file that is no storage, STG_E_DOCFILECORRUPT for a damaged one.
HRESULT StgOpenStorage(const wchar_t* path, IStorage* priority, DWORD mode, void* exclude, DWORD reserved,
                       IStorage** storage);

}  // namespace qiro
