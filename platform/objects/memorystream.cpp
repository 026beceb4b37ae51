/*
 * Keeps a stream's content in one growable byte vector that clones share through a shared_ptr,
 * while each stream object has its own position for Read, Write and Seek. An import replaces the
 * shared bytes, so the clones see the new content too. Another clone may shrink the vector between
 * two calls, so a position can lie beyond its end.
 */
#include <cstdlib>
#include <cstring>
#include <limits>
#include <memory>
#include <vector>

#include "platform/com/createinstance.h"
#include "platform/com/stream.h"
#include "platform/os/files.h"

namespace qiro {
namespace {

using Bytes = std::vector<std::uint8_t>;

// Clones share the bytes and have a position of their own.
class MemoryStream final : public Object<IStream, IMemoryBlob, IMemoryBlobFile, IXmlStream> {
 public:
  MemoryStream() : bytes_(std::make_shared<Bytes>()) {}
  explicit MemoryStream(std::shared_ptr<Bytes> bytes) : bytes_(std::move(bytes)) {}

  HRESULT Read(void* buffer, ULONG count, ULONG* done) override {
    if (!buffer && count) return E_POINTER;
    // With the position past the end the unsigned difference would wrap, so nothing is left
    // instead. With 10 bytes, position 7 and count 5, 3 bytes are copied and the answer is
    // S_FALSE.
    const std::size_t left = position_ < bytes_->size() ? bytes_->size() - position_ : 0;
    const std::size_t taken = std::min<std::size_t>(count, left);
    if (taken) std::memcpy(buffer, bytes_->data() + position_, taken);
    position_ += taken;
    if (done) *done = static_cast<ULONG>(taken);
    return taken == count ? S_OK : S_FALSE;
  }

  HRESULT Write(const void* buffer, ULONG count, ULONG* done) override {
    if (done) *done = 0;
    if (!buffer && count) return E_POINTER;
    // Growing comes before copying, so a failed SetSize leaves content and position as they were.
    // At position 12 of 10 bytes, writing 4 grows them to 16, and the 2 bytes skipped are zero.
    if (position_ + count > bytes_->size()) RETURN_IF_FAILED(SetSize(position_ + count));
    if (count) std::memcpy(bytes_->data() + position_, buffer, count);
    position_ += count;
    if (done) *done = count;
    return S_OK;
  }

  HRESULT Seek(LARGE_INTEGER move, DWORD origin, ULARGE_INTEGER* position) override {
    // At position 4, a move of -5 from there is refused, while 20 gives 24 even if the stream has
    // 10 bytes; only a Write there makes it longer.
    const std::int64_t from = origin == STREAM_SEEK_SET   ? 0
                              : origin == STREAM_SEEK_CUR ? static_cast<std::int64_t>(position_)
                                                          : static_cast<std::int64_t>(bytes_->size());
    // Nowhere before the beginning, and nowhere beyond what a stream can hold.
    if (origin > STREAM_SEEK_END || move < -from || move > kLargest - from) return E_INVALIDARG;
    position_ = static_cast<std::size_t>(from + move);
    if (position) *position = position_;
    return S_OK;
  }

  HRESULT SetSize(ULARGE_INTEGER size) override {
    if (size > kLargest) return STG_E_MEDIUMFULL;
    try {
      bytes_->resize(size);
      return S_OK;
    } catch (const std::bad_alloc&) {
      return E_OUTOFMEMORY;
    }
  }
  HRESULT Commit(DWORD) override { return S_OK; }
  HRESULT Revert() override { return S_OK; }
  HRESULT Stat(STATSTG* status, DWORD) override {
    if (!status) return E_POINTER;
    status->cbSize = bytes_->size();
    return S_OK;
  }
  HRESULT Clone(IStream** clone) override {
    const ComPtr<MemoryStream> copy = make<MemoryStream>(bytes_);
    copy->position_ = position_;
    return ComPtr<IStream>(copy).copyTo(clone);
  }

  HRESULT ImportFromMemory(void* buffer, ULONG size, BOOL own) override {
    if (!buffer && size) return E_POINTER;
    try {
      const auto* const first = static_cast<const std::uint8_t*>(buffer);
      *bytes_ = Bytes(first, first + size);  // the buffer may be this stream's own
    } catch (const std::bad_alloc&) {
      return E_OUTOFMEMORY;
    }
    position_ = 0;
    // An owned buffer must come from malloc. It is freed only on success; after an error it still
    // belongs to the caller.
    if (own) std::free(buffer);
    return S_OK;
  }
  // Lends the stream's own memory: the caller must not free it, and the pointer can go stale once
  // a stream sharing the bytes resizes or replaces them.
  HRESULT ExportToMemory(void** data, ULONG* size) override {
    if (!data || !size) return E_POINTER;
    *data = bytes_->data();
    *size = static_cast<ULONG>(bytes_->size());
    return S_OK;
  }

  HRESULT SaveToFile(const wchar_t* path) override {
    if (!path) return E_POINTER;
    const std::string_view all(reinterpret_cast<const char*>(bytes_->data()), bytes_->size());
    return writeFileWhole(path, all) ? S_OK : STG_E_WRITEFAULT;
  }
  HRESULT LoadFromFile(const wchar_t* path) override {
    if (!path) return E_POINTER;
    if (!FileExists(path) || isFolder(path)) return STG_E_FILENOTFOUND;
    std::string all;
    if (!readFile(path, all)) return STG_E_READFAULT;
    return ImportFromMemory(all.data(), static_cast<ULONG>(all.size()), 0);
  }

 private:
  // ULONG is the width in which ExportToMemory reports the size.
  static constexpr std::int64_t kLargest = std::numeric_limits<std::uint32_t>::max();

  std::shared_ptr<Bytes> bytes_;
  std::size_t position_ = 0;
};

const ClassRegistration registration = registerClass<MemoryStream>(CLSID_MemoryStream, L"qiro.MemoryStream");
const ClassRegistration xmlRegistration = registerClass<MemoryStream>(CLSID_XmlStream, L"qiro.XmlStream");

}  // namespace

HRESULT CreateMemoryStream(IStream** stream) {
  try {
    return ComPtr<IStream>(make<MemoryStream>()).copyTo(stream);
  } catch (const std::bad_alloc&) {
    return E_OUTOFMEMORY;
  }
}

}  // namespace qiro
