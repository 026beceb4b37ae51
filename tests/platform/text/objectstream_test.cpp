#include "platform/text/objectstream.h"

#include <gtest/gtest.h>

#include <vector>

#include "platform/com/array.h"
#include "platform/com/classid.h"
#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/com/propertyset.h"

namespace qiro {
namespace {

std::vector<std::uint8_t> bytesOf(const ComPtr<IStream>& stream) {
  void* data = nullptr;
  ULONG size = 0;
  query<IMemoryBlob>(stream)->ExportToMemory(&data, &size);
  const auto* const first = static_cast<const std::uint8_t*>(data);
  return {first, first + size};
}

ComPtr<IStream> streamOf(std::vector<std::uint8_t> bytes, std::size_t size) {
  ComPtr<IStream> stream;
  CreateMemoryStream(stream.out());
  query<IMemoryBlob>(stream)->ImportFromMemory(bytes.data(), static_cast<ULONG>(size), false);
  return stream;
}

// A property set that holds an array, texts beyond 16 bits, and another set.
ComPtr<IPropertySet> sampleGraph() {
  const auto outer = create<IPropertySet>(CLSID_PropertySet);
  const auto inner = create<IPropertySet>(CLSID_PropertySet);
  const auto list = create<IArray>(CLSID_Array);
  list->Add(makeUid(CLSID_UID).get());
  list->Add(nullptr);
  inner->SetProperty(L"Größe", Variant(12.5));
  const std::int32_t ids[] = {3, 1, 2};
  inner->SetProperty(L"ids", Variant::array(ids, 3));
  outer->SetProperty(L"text", Variant(L"a\U0001F30Db"));
  outer->SetProperty(L"list", Variant(list.get()));
  outer->SetProperty(L"inner", Variant(inner.get()));
  return outer;
}

ComPtr<IStream> savedGraph() {
  ComPtr<IStream> stream;
  CreateMemoryStream(stream.out());
  EXPECT_EQ(SaveObject(sampleGraph().get(), stream.get(), true), S_OK);
  return stream;
}

TEST(ObjectStream, AGraphComesBackEqual) {
  const auto stream = savedGraph();
  stream->Seek(0, STREAM_SEEK_SET, nullptr);
  ComPtr<IPropertySet> loaded;
  ASSERT_EQ(LoadObject(loaded, stream.get()), S_OK);
  Variant text, inner;
  loaded->GetProperty(L"TEXT", text.out());
  EXPECT_EQ(text.text(), L"a\U0001F30Db");
  loaded->GetProperty(L"inner", inner.out());
  Variant size;
  query<IPropertySet>(inner.object())->GetProperty(L"größe", size.out());
  EXPECT_EQ(size.number(), 12.5);
  Variant ids;
  query<IPropertySet>(inner.object())->GetProperty(L"ids", ids.out());
  const std::int32_t expected[] = {3, 1, 2};
  EXPECT_EQ(ids, Variant::array(expected, 3));
}

TEST(ObjectStream, EveryCutIsAnError) {
  const auto bytes = bytesOf(savedGraph());
  for (std::size_t size = 0; size < bytes.size(); ++size) {
    ComPtr<IUnknown> loaded;
    EXPECT_TRUE(FAILED(LoadObject(loaded, streamOf(bytes, size).get()))) << "cut at " << size;
  }
}

TEST(ObjectStream, AlteredBytesNeverCrash) {
  const auto bytes = bytesOf(savedGraph());
  for (std::size_t at = 0; at < bytes.size(); ++at) {
    for (const std::uint8_t value : {0x00, 0xFF, 0x7F}) {
      auto altered = bytes;
      altered[at] = value;
      ComPtr<IUnknown> loaded;
      LoadObject(loaded, streamOf(altered, altered.size()).get());
    }
  }
}

// One value of each kind that a VARIANT can hold, in an array of values.
Variant sampleValues() {
  const std::int32_t numbers[] = {7, 8};
  const Variant inner[] = {Variant::array(numbers, 2), Variant(L"\U0001F30D"), Variant::null()};
  SAFEARRAY* const nested = SafeArrayCreateVector(VT_VARIANT, 1, 3);
  for (std::int32_t i = 0; i < 3; ++i) {
    const std::int32_t index = i + 1;
    SafeArrayPutElement(nested, &index, &inner[i]);
  }
  Variant list;
  list.vt = VT_ARRAY | VT_VARIANT, list.parray = nested;
  const Variant all[] = {list, Variant(12.5), Variant(true), Variant::date(41338.5), Variant(L""), Variant()};
  SAFEARRAY* const outer = SafeArrayCreateVector(VT_VARIANT, 0, std::size(all));
  for (std::int32_t i = 0; i < static_cast<std::int32_t>(std::size(all)); ++i) {
    SafeArrayPutElement(outer, &i, &all[i]);
  }
  Variant result;
  result.vt = VT_ARRAY | VT_VARIANT, result.parray = outer;
  return result;
}

TEST(ObjectStream, ValuesComeBackAndCutOnesDoNot) {
  ComPtr<IStream> stream;
  CreateMemoryStream(stream.out());
  ASSERT_EQ(Write(stream.get(), sampleValues()), S_OK);
  const auto bytes = bytesOf(stream);
  Variant read;
  EXPECT_EQ(Read(streamOf(bytes, bytes.size()).get(), read.out()), S_OK);
  EXPECT_EQ(read, sampleValues());
  for (std::size_t size = 0; size < bytes.size(); ++size) {
    EXPECT_TRUE(FAILED(Read(streamOf(bytes, size).get(), read.out()))) << "cut at " << size;
  }
}

TEST(ObjectStream, RefusesValuesThatNobodyCouldReadBack) {
  ComPtr<IStream> stream;
  CreateMemoryStream(stream.out());
  Variant odd(1);
  odd.vt = VT_USERDEFINED;
  EXPECT_TRUE(FAILED(Write(stream.get(), odd)));
  EXPECT_TRUE(bytesOf(stream).empty());
}

TEST(ObjectStream, EndlessNestingIsAnError) {
  // Arrays of one value, each holding the next: type, lower bound, count.
  std::vector<std::uint8_t> bytes;
  for (int i = 0; i < 100000; ++i) bytes.insert(bytes.end(), {VT_VARIANT, 0x20, 0, 0, 0, 0, 1, 0, 0, 0});
  Variant read;
  EXPECT_TRUE(FAILED(Read(streamOf(bytes, bytes.size()).get(), read.out())));
}

// An object that releases before 9.3 do not know, with or without a replacement for them.
class NewerThing final : public Object<IPersistStream, IDocumentVersionSupport> {
 public:
  explicit NewerThing(ComPtr<IUnknown> replacement) : replacement_(std::move(replacement)) {}
  HRESULT GetClassID(CLSID* id) override { return *id = CLSID_UID, S_OK; }
  HRESULT IsDirty() override { return S_FALSE; }
  HRESULT Load(IStream*) override { return E_FAIL; }
  HRESULT Save(IStream*, BOOL) override { return E_FAIL; }
  HRESULT GetSizeMax(ULARGE_INTEGER*) override { return E_NOTIMPL; }
  HRESULT IsSupportedAtVersion(qiroTellixVersion version, VARIANT_BOOL* supported) override {
    return *supported = version >= qiroTellixVersion93 ? VARIANT_TRUE : VARIANT_FALSE, S_OK;
  }
  HRESULT ConvertToSupportedObject(qiroTellixVersion, IUnknown** object) override {
    return replacement_.copyTo(object);
  }

 private:
  ComPtr<IUnknown> replacement_;
};

TEST(ObjectStream, AnOlderReleaseGetsTheReplacementOrNothing) {
  ComPtr<IStream> stream;
  CreateMemoryStream(stream.out());
  const auto document = create<IObjectStream>(CLSID_ObjectStream);
  document->putref_Stream(stream.get());
  query<IDocumentVersion>(document)->put_DocumentVersion(qiroTellixVersion90);
  const auto replacement = makeUid(CLSID_Array);
  EXPECT_EQ(document->SaveObject(make<NewerThing>(replacement)->unknown()), S_OK);
  EXPECT_EQ(document->SaveObject(make<NewerThing>(nullptr)->unknown()), S_OK);
  EXPECT_EQ(document->SaveObject(replacement.get()), S_OK);
  stream->Seek(0, STREAM_SEEK_SET, nullptr);
  ComPtr<IUID> first, second, third;
  EXPECT_EQ(document->LoadObject(IUID::iid, first.outVoid()), S_OK);
  EXPECT_EQ(guidOf(first.get()), CLSID_Array);
  EXPECT_EQ(document->LoadObject(IUID::iid, second.outVoid()), S_OK);
  EXPECT_FALSE(second);
  EXPECT_EQ(document->LoadObject(IUID::iid, third.outVoid()), S_OK);
  EXPECT_TRUE(third);
}

}  // namespace
}  // namespace qiro
