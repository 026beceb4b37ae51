// The file: "QIROSTG" and a zero, a version (4 bytes) and the number of streams (4 bytes); for each
// stream its name as a text, its size (4 bytes) and its bytes. Nothing follows.
#include "platform/com/storage.h"

#include <map>
#include <string>

#include "platform/com/createinstance.h"
#include "platform/com/object.h"
#include "platform/os/files.h"
#include "platform/text/objectstream.h"

namespace qiro {
namespace {

constexpr char kMark[8] = {'Q', 'I', 'R', 'O', 'S', 'T', 'G', '\0'};
constexpr std::uint32_t kVersion = 1;

using Streams = std::map<String, ComPtr<IStream>, LessNoCase>;

// Lends the whole content, whatever the position is. The memory belongs to the stream, so the view
// must not outlive it or a change of its bytes.
std::string_view bytesOf(IStream* stream) {
  void* data = nullptr;
  ULONG size = 0;
  query<IMemoryBlob>(stream)->ExportToMemory(&data, &size);
  return {static_cast<const char*>(data), size};
}

// With 0 as its last argument ImportFromMemory only copies from the buffer, which is what allows
// the const_cast. The new stream stands at 0.
HRESULT streamOf(std::string_view bytes, ComPtr<IStream>& stream) {
  RETURN_IF_FAILED(CreateMemoryStream(stream.out()));
  return query<IMemoryBlob>(stream)->ImportFromMemory(const_cast<char*>(bytes.data()),
                                                      static_cast<ULONG>(bytes.size()), 0);
}

// Streams follow in the order of their names, letter case aside. An empty storage gives just the
// header of 8 + 4 + 4 = 16 bytes.
HRESULT writeStreams(const Streams& streams, IStream* file) {
  RETURN_IF_FAILED(KelStreamWrite(file, kMark, sizeof(kMark)));
  RETURN_IF_FAILED(KelStreamWrite(file, kVersion));
  RETURN_IF_FAILED(KelStreamWrite(file, static_cast<std::uint32_t>(streams.size())));
  for (const auto& [name, stream] : streams) {
    const std::string_view bytes = bytesOf(stream.get());
    RETURN_IF_FAILED(WriteString(file, name));
    RETURN_IF_FAILED(KelStreamWrite(file, static_cast<std::uint32_t>(bytes.size())));
    RETURN_IF_FAILED(KelStreamWrite(file, bytes.data(), static_cast<ULONG>(bytes.size())));
  }
  return S_OK;
}

HRESULT readStream(IStream* file, Streams& streams) {
  String name;
  std::uint32_t size = 0;
  ULARGE_INTEGER position = 0, left = 0;
  RETURN_IF_FAILED(ReadString(file, name));
  RETURN_IF_FAILED(KelStreamRead(file, &size));
  RETURN_IF_FAILED(bytesLeft(file, &left));
  // Checked before the bytes are taken, because substr would quietly cut a size of 100 down to the
  // 60 that are left.
  if (size > left) return STG_E_DOCFILECORRUPT;
  RETURN_IF_FAILED(file->Seek(0, STREAM_SEEK_CUR, &position));
  ComPtr<IStream> stream;
  RETURN_IF_FAILED(streamOf(bytesOf(file).substr(position, size), stream));
  // substr works on the memory and does not move the stream, so it is moved past the bytes to the
  // next name.
  RETURN_IF_FAILED(file->Seek(size, STREAM_SEEK_CUR, nullptr));
  // Names that differ only in letter case are duplicates for this map.
  return streams.emplace(name, stream).second ? S_OK : STG_E_DOCFILECORRUPT;
}

// Reads a whole file; `streams` changes only when all of it is sound.
HRESULT readStreams(const std::wstring& path, Streams& streams) {
  std::string bytes;
  if (!readFile(path, bytes)) return STG_E_ACCESSDENIED;
  if (!bytes.starts_with(std::string_view(kMark, sizeof(kMark)))) return STG_E_INVALIDHEADER;
  ComPtr<IStream> file;
  RETURN_IF_FAILED(streamOf(bytes, file));
  RETURN_IF_FAILED(file->Seek(sizeof(kMark), STREAM_SEEK_SET, nullptr));

  std::uint32_t version = 0, count = 0;
  if (FAILED(KelStreamRead(file.get(), &version))) return STG_E_DOCFILECORRUPT;
  if (version != kVersion) return STG_E_INVALIDHEADER;
  if (FAILED(KelStreamRead(file.get(), &count))) return STG_E_DOCFILECORRUPT;
  Streams read;
  for (std::uint32_t i = 0; i < count; ++i) {
    const HRESULT hr = readStream(file.get(), read);
    // Running out of memory says nothing about the file, so it keeps its own code.
    if (FAILED(hr)) return hr == E_OUTOFMEMORY ? hr : STG_E_DOCFILECORRUPT;
  }
  ULARGE_INTEGER left = 0;
  RETURN_IF_FAILED(bytesLeft(file.get(), &left));
  if (left != 0) return STG_E_DOCFILECORRUPT;
  streams = std::move(read);
  return S_OK;
}

// Holds the streams in memory; the file is read by load and Revert and written by Commit. Callers
// get clones that share the bytes, so what they write is in the next Commit without being handed
// back.
class Storage final : public Object<IStorage, IRootStorage> {
 public:
  Storage(std::wstring path, bool writable) : path_(std::move(path)), writable_(writable) {}

  // Takes over what the file holds.
  HRESULT load() {
    RETURN_IF_FAILED(readStreams(path_, streams_));
    onFile_ = true;
    return S_OK;
  }

  HRESULT CreateStream(const wchar_t* name, DWORD mode, DWORD, DWORD, IStream** stream) override {
    if (!stream) return E_POINTER;
    *stream = nullptr;
    if (!name || !*name) return E_INVALIDARG;
    if (!writable_) return STG_E_ACCESSDENIED;
    if (!(mode & STGM_CREATE) && streams_.contains(name)) return STG_E_FILEALREADYEXISTS;
    ComPtr<IStream> created;
    RETURN_IF_FAILED(CreateMemoryStream(created.out()));
    // Under STGM_CREATE a stream of that name is replaced: clones handed out before keep the old
    // bytes, which no longer reach the file. The caller gets a clone so that the stored stream's
    // position stays at 0 for OpenStream.
    streams_.insert_or_assign(name, created);
    return created->Clone(stream);
  }

  HRESULT OpenStream(const wchar_t* name, void*, DWORD, DWORD, IStream** stream) override {
    if (!stream) return E_POINTER;
    *stream = nullptr;
    const auto found = streams_.find(String(name));
    // A clone shares the bytes and stands at their beginning.
    return found == streams_.end() ? STG_E_FILENOTFOUND : found->second->Clone(stream);
  }

  HRESULT DestroyElement(const wchar_t* name) override {
    if (!writable_) return STG_E_ACCESSDENIED;
    return streams_.erase(String(name)) ? S_OK : STG_E_FILENOTFOUND;
  }

  HRESULT Commit(DWORD) override {
    if (!writable_) return STG_E_ACCESSDENIED;
    // The whole file is put together in memory first, so a stream that cannot be written leaves
    // the old file alone.
    ComPtr<IStream> file;
    RETURN_IF_FAILED(CreateMemoryStream(file.out()));
    RETURN_IF_FAILED(writeStreams(streams_, file.get()));
    if (!writeFileWhole(path_, bytesOf(file.get()))) return STG_E_WRITEFAULT;
    onFile_ = true;
    return S_OK;
  }

  HRESULT SwitchToFile(const wchar_t* path) override {
    if (!path || !*path) return E_INVALIDARG;
    return answer([&] { path_ = path; });
  }

  HRESULT Revert() override {
    // Streams already handed out stay on their old bytes, for the map gets new ones. Without a
    // file there is nothing to go back to but the empty storage.
    if (onFile_) return readStreams(path_, streams_);
    streams_.clear();
    return S_OK;
  }

 private:
  std::wstring path_;
  const bool writable_;
  bool onFile_ = false;
  Streams streams_;
};

std::wstring folderOf(const std::wstring& path) {
  // The separator stays, so that /a gives / and not an empty path; a bare name gives the current
  // folder.
  const std::size_t separator = path.find_last_of(L"/\\");
  return separator == std::wstring::npos ? L"." : path.substr(0, separator + 1);
}

}  // namespace

// The file itself is first written by Commit; until then an existing one named under STGM_CREATE
// keeps its content.
HRESULT StgCreateDocfile(const wchar_t* path, DWORD mode, DWORD, IStorage** storage) {
  if (!storage) return E_POINTER;
  *storage = nullptr;
  if (!path || !*path) return E_INVALIDARG;
  // Found out here, not at the Commit that may follow much later.
  if (isFolder(path)) return STG_E_ACCESSDENIED;
  if (!(mode & STGM_CREATE) && FileExists(path)) return STG_E_FILEALREADYEXISTS;
  if (!isFolder(folderOf(path))) return STG_E_PATHNOTFOUND;
  if (!isWritableFolder(folderOf(path))) return STG_E_ACCESSDENIED;
  return ComPtr<IStorage>(make<Storage>(path, true)).copyTo(storage);
}

HRESULT StgOpenStorage(const wchar_t* path, IStorage*, DWORD mode, void*, DWORD, IStorage** storage) {
  if (!storage) return E_POINTER;
  *storage = nullptr;
  if (!path || !*path) return E_INVALIDARG;
  if (!FileExists(path) || isFolder(path)) return STG_E_FILENOTFOUND;
  return answer([&] {
    // STGM_READ is 0, so read-only is the absence of both write bits.
    const ComPtr<Storage> opened = make<Storage>(path, (mode & (STGM_WRITE | STGM_READWRITE)) != 0);
    RETURN_IF_FAILED(opened->load());
    return ComPtr<IStorage>(opened).copyTo(storage);
  });
}

}  // namespace qiro
