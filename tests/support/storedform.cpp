#include "tests/support/storedform.h"

#include <gtest/gtest.h>

#include "platform/com/createinstance.h"
#include "platform/os/files.h"
#include "platform/xml/serializer.h"

namespace qiro::test {

Bytes storedForm(IUnknown* object, qiroTellixVersion release) {
  ComPtr<IStream> memory;
  CreateMemoryStream(memory.out());
  const auto document = create<IObjectStream>(CLSID_ObjectStream);
  document->putref_Stream(memory.get());
  query<IDocumentVersion>(document)->put_DocumentVersion(release);
  if (FAILED(SaveObject(object, query<IStream>(document).get(), false))) return {};
  void* data = nullptr;
  ULONG size = 0;
  query<IMemoryBlob>(memory)->ExportToMemory(&data, &size);
  const auto* const first = static_cast<const std::uint8_t*>(data);
  return {first, first + size};
}

ComPtr<IStream> streamOf(const Bytes& bytes) {
  ComPtr<IStream> stream;
  CreateMemoryStream(stream.out());
  Bytes copy = bytes;
  query<IMemoryBlob>(stream)->ImportFromMemory(copy.data(), static_cast<ULONG>(copy.size()), false);
  return stream;
}

ComPtr<IUnknown> fromStoredForm(const Bytes& bytes, HRESULT* result) {
  ComPtr<IUnknown> object;
  const HRESULT hr = LoadObject(object, streamOf(bytes).get());
  if (result) *result = hr;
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
  for (std::size_t size = 0; size < bytes.size(); ++size) {
    HRESULT hr = S_OK;
    fromStoredForm({bytes.begin(), bytes.begin() + static_cast<std::ptrdiff_t>(size)}, &hr);
    EXPECT_TRUE(FAILED(hr)) << "cut at " << size << " of " << bytes.size();
  }
  for (std::size_t at = 0; at < bytes.size(); ++at) {
    for (const std::uint8_t value : {0x00, 0x7F, 0xFF}) {
      Bytes altered = bytes;
      altered[at] = value;
      fromStoredForm(altered);
    }
  }
}

}  // namespace qiro::test
