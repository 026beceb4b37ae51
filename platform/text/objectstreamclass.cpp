// The stream that carries a document's release over another stream.
#include "platform/com/createinstance.h"
#include "platform/text/objectstream.h"

namespace qiro {
namespace {

// Keeps no bytes and no position of its own: reading, writing and seeking move the stream
// underneath. Until putref_Stream has set one, forwarded calls answer E_UNEXPECTED.
class ObjectStream final : public Object<IObjectStream, IStream, IDocumentVersion> {
 public:
  // Null is accepted and detaches the stream underneath.
  HRESULT putref_Stream(IStream* stream) override { return stream_ = stream, S_OK; }
  HRESULT get_Stream(IStream** stream) override { return stream_.copyTo(stream); }
  // Passes itself and not the inner stream: KelStreamGetDocumentVersion asks the stream it is
  // given for IDocumentVersion, and objects nested inside are handed this one as well. With the
  // inner stream the release set here would be bypassed.
  HRESULT SaveObject(IUnknown* object) override { return qiro::SaveObject(object, this, true); }
  HRESULT LoadObject(REFIID id, void** object) override { return qiro::LoadObject(object, id, this); }

  HRESULT Read(void* buffer, ULONG bytes, ULONG* done) override {
    return stream_ ? stream_->Read(buffer, bytes, done) : E_UNEXPECTED;
  }
  HRESULT Write(const void* buffer, ULONG bytes, ULONG* done) override {
    return stream_ ? stream_->Write(buffer, bytes, done) : E_UNEXPECTED;
  }
  HRESULT Seek(LARGE_INTEGER move, DWORD origin, ULARGE_INTEGER* position) override {
    return stream_ ? stream_->Seek(move, origin, position) : E_UNEXPECTED;
  }
  HRESULT SetSize(ULARGE_INTEGER size) override { return stream_ ? stream_->SetSize(size) : E_UNEXPECTED; }
  HRESULT Commit(DWORD flags) override { return stream_ ? stream_->Commit(flags) : E_UNEXPECTED; }
  HRESULT Revert() override { return stream_ ? stream_->Revert() : E_UNEXPECTED; }
  HRESULT Stat(STATSTG* status, DWORD flags) override {
    return stream_ ? stream_->Stat(status, flags) : E_UNEXPECTED;
  }
  // Refused even when the stream underneath could be cloned.
  HRESULT Clone(IStream**) override { return E_NOTIMPL; }

  HRESULT get_DocumentVersion(qiroTellixVersion* version) override {
    if (!version) return E_POINTER;
    *version = version_;
    return S_OK;
  }
  // Counts for objects saved from now on; the release itself is not written into the stream.
  HRESULT put_DocumentVersion(qiroTellixVersion version) override { return version_ = version, S_OK; }

 private:
  ComPtr<IStream> stream_;
  qiroTellixVersion version_ = qiroTellixVersionCurrent;
};

const ClassRegistration registration = registerClass<ObjectStream>(CLSID_ObjectStream, L"qiro.ObjectStream");

}  // namespace
}  // namespace qiro
