/*
 * Turns objects into bytes or XML and back, and checks how they behave when that goes wrong.
 * Saving runs through an object stream over a memory stream, and loading takes the same bytes from
 * a new memory stream. Two helpers play the failing partner: a stream with limited room and an XML
 * writer that refuses one call. The checks move the point of failure forward step by step until
 * nothing fails any more, so each write of an object gets its turn.
 */
#include "tests/support/storedform.h"

#include <gtest/gtest.h>

#include "platform/com/createinstance.h"
#include "platform/com/object.h"
#include "platform/os/files.h"
#include "platform/xml/serializer.h"

namespace qiro::test {
namespace {

// Takes so many bytes and no more.
class FullStream final : public Object<IStream> {
 public:
  explicit FullStream(std::size_t room) : room_(room) {}
  HRESULT Write(const void*, ULONG bytes, ULONG* done) override {
    if (done) *done = 0;
    // A write that does not fit is refused whole and uses up no room: with room for 10, a write of
    // 16 fails and one of 8 after it still succeeds.
    if (bytes > room_) return STG_E_MEDIUMFULL;
    room_ -= bytes;
    if (done) *done = bytes;
    return S_OK;
  }
  HRESULT Read(void*, ULONG, ULONG*) override { return E_NOTIMPL; }
  HRESULT Seek(LARGE_INTEGER, DWORD, ULARGE_INTEGER*) override { return E_NOTIMPL; }
  HRESULT SetSize(ULARGE_INTEGER) override { return E_NOTIMPL; }
  HRESULT Commit(DWORD) override { return S_OK; }
  HRESULT Revert() override { return E_NOTIMPL; }
  HRESULT Stat(STATSTG*, DWORD) override { return E_NOTIMPL; }
  HRESULT Clone(IStream**) override { return E_NOTIMPL; }

 private:
  std::size_t room_;
};

// Takes so many calls and refuses the one after them; what follows is taken again.
class RefusingXml final : public Object<IXMLSerializeData> {
 public:
  explicit RefusingXml(int calls) : left_(calls) {}
  // Stays true once a call was refused, since left_ goes on falling below zero.
  bool hasRefused() const { return left_ < 0; }

  HRESULT SetTypeName(const wchar_t*) override { return take(); }
  HRESULT SetTypeNamespace(const wchar_t*) override { return take(); }
  HRESULT AddText(const wchar_t*, const wchar_t*) override { return take(); }
  HRESULT AddInteger(const wchar_t*, std::int32_t) override { return take(); }
  HRESULT AddDouble(const wchar_t*, double) override { return take(); }
  HRESULT AddBoolean(const wchar_t*, VARIANT_BOOL) override { return take(); }
  HRESULT AddObject(const wchar_t*, IUnknown*) override { return take(); }
  HRESULT AddVariant(const wchar_t*, const VARIANT&) override { return take(); }
  HRESULT Find(const wchar_t*, std::int32_t*) override { return E_NOTIMPL; }
  HRESULT get_Count(std::int32_t*) override { return E_NOTIMPL; }
  HRESULT GetName(std::int32_t, BSTR*) override { return E_NOTIMPL; }
  HRESULT GetText(std::int32_t, BSTR*) override { return E_NOTIMPL; }
  HRESULT GetInteger(std::int32_t, std::int32_t*) override { return E_NOTIMPL; }
  HRESULT GetDouble(std::int32_t, double*) override { return E_NOTIMPL; }
  HRESULT GetBoolean(std::int32_t, VARIANT_BOOL*) override { return E_NOTIMPL; }
  HRESULT GetObject(std::int32_t, const wchar_t*, const wchar_t*, IUnknown**) override { return E_NOTIMPL; }
  HRESULT GetVariant(std::int32_t, VARIANT*) override { return E_NOTIMPL; }

 private:
  // With 2 calls to take, left_ runs 2, 1, 0: two calls succeed, the third gets E_ABORT and leaves
  // -1, and later ones succeed again. An object that overlooks the refusal therefore reaches its
  // end and gives itself away by answering success.
  HRESULT take() { return left_-- == 0 ? E_ABORT : S_OK; }
  int left_;
};

}  // namespace

Bytes storedForm(IUnknown* object, qiroTellixVersion release) {
  ComPtr<IStream> memory;
  CreateMemoryStream(memory.out());
  const auto document = create<IObjectStream>(CLSID_ObjectStream);
  document->putref_Stream(memory.get());
  // The release must be set before SaveObject, which writes through this document.
  query<IDocumentVersion>(document)->put_DocumentVersion(release);
  if (FAILED(SaveObject(object, query<IStream>(document).get(), false))) return {};
  void* data = nullptr;
  ULONG size = 0;
  query<IMemoryBlob>(memory)->ExportToMemory(&data, &size);
  const auto* const first = static_cast<const std::uint8_t*>(data);
  // Pointers do not convert to bytes, so the braces choose the constructor that copies a range.
  return {first, first + size};
}

ComPtr<IStream> streamOf(const Bytes& bytes) {
  ComPtr<IStream> stream;
  CreateMemoryStream(stream.out());
  // `bytes` is const and would give a const pointer; the copy gives one that can be written
  // through.
  Bytes copy = bytes;
  query<IMemoryBlob>(stream)->ImportFromMemory(copy.data(), static_cast<ULONG>(copy.size()), false);
  return stream;
}

ComPtr<IUnknown> fromStoredForm(const Bytes& bytes, HRESULT* result) {
  ComPtr<IUnknown> object;
  const HRESULT hr = LoadObject(object, streamOf(bytes).get());
  if (result) *result = hr;
  // A failed load gives null even if an object had been begun.
  return FAILED(hr) ? nullptr : object;
}

ComPtr<IUnknown> throughXml(IUnknown* object) {
  String xml;
  ComPtr<IUnknown> copy;
  EXPECT_EQ(objectToXml(object, L"Object", xml), S_OK);
  EXPECT_EQ(objectFromXml(xml, copy.out()), S_OK) << toUtf8(xml.view());
  return copy;
}

void expectDamageIsHarmless(const Bytes& bytes) {
  // Stops one short of the full length, which is the one beginning that may be read.
  for (std::size_t size = 0; size < bytes.size(); ++size) {
    HRESULT hr = S_OK;
    fromStoredForm({bytes.begin(), bytes.begin() + static_cast<std::ptrdiff_t>(size)}, &hr);
    EXPECT_TRUE(FAILED(hr)) << "cut at " << size << " of " << bytes.size();
  }
  for (std::size_t at = 0; at < bytes.size(); ++at) {
    // No result is expected here, since an altered byte may still make a readable object or be the
    // value it was. The load just has to come back. A form of 20 bytes is loaded 20 times cut and
    // 60 times altered.
    for (const std::uint8_t value : {0x00, 0x7F, 0xFF}) {
      Bytes altered = bytes;
      altered[at] = value;
      fromStoredForm(altered);
    }
  }
}

void expectFailedWritesAreTold(IUnknown* object) {
  const auto persist = query<IPersistStream>(object);
  const HRESULT dirty = persist->IsDirty();
  std::size_t room = 0;
  // Save is told to clear the dirty flag, which it must not do when it fails. The loop ends at the
  // least room that suffices: an object of 30 bytes fails with 0 to 29 and ends at 30, and its
  // stored form has 30 + 16 + 4 = 50. An object that hides a failed write ends the loop too early,
  // and the sizes below differ.
  for (; FAILED(persist->Save(make<FullStream>(room).get(), true)); ++room)
    ASSERT_EQ(persist->IsDirty(), dirty) << "with room for " << room;
  // Before the object's own stream stand its class id and a version.
  EXPECT_EQ(room + sizeof(CLSID) + sizeof(std::int32_t), storedForm(object).size());

  const auto xml = query<IXMLSerialize>(object);
  // Objects without XML skip this. One that makes 3 calls is refused at calls 0, 1 and 2; with 3
  // nothing is refused, and the loop ends.
  for (int calls = 0; xml; ++calls) {
    const auto writer = make<RefusingXml>(calls);
    const HRESULT hr = xml->Serialize(writer.get());
    if (!writer->hasRefused()) break;
    EXPECT_TRUE(FAILED(hr)) << "call " << calls;
  }
}

}  // namespace qiro::test
