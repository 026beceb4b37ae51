/*
 * Offers the XML functions of serializer.h as COM classes that work on streams. The writer and the
 * reader only hold a stream, which has to be set with WriteTo or ReadFrom before the serializer is
 * called. The serializer fetches that stream and moves the whole document through one byte string
 * in memory.
 */
#include "platform/com/createinstance.h"
#include "platform/text/objectstream.h"
#include "platform/xml/document.h"
#include "platform/xml/serializer.h"

namespace qiro {
namespace {

class XmlWriter final : public Object<IXmlWriter> {
 public:
  HRESULT WriteTo(IStream* stream) override { return stream_ = stream, S_OK; }
  HRESULT get_Stream(IStream** stream) override { return stream_.copyTo(stream); }

 private:
  ComPtr<IStream> stream_;
};

class XmlReader final : public Object<IXmlReader> {
 public:
  HRESULT ReadFrom(IStream* stream) override { return stream_ = stream, S_OK; }
  HRESULT get_Stream(IStream** stream) override { return stream_.copyTo(stream); }

 private:
  ComPtr<IStream> stream_;
};

// A null writer or reader gives a null stream, which both callers answer with E_POINTER.
template <class T>
ComPtr<IStream> streamOf(T* end) {
  ComPtr<IStream> stream;
  if (end) end->get_Stream(stream.out());
  return stream;
}

class XmlSerializer final : public Object<IXmlSerializer> {
 public:
  HRESULT WriteObject(IXmlWriter* writer, IPropertySet*, std::int32_t, const wchar_t* elementName,
                      const wchar_t*, IUnknown* object) override {
    const auto stream = streamOf(writer);
    if (!stream || !object) return E_POINTER;
    std::string bytes;
    // The whole document is made before the first byte is written, so an object that fails to
    // serialize leaves the stream untouched.
    RETURN_IF_FAILED(objectToXmlBytes(object, elementName && *elementName ? elementName : nullptr, bytes));
    return KelStreamWrite(stream.get(), bytes.data(), static_cast<ULONG>(bytes.size()));
  }

  HRESULT ReadObject(IXmlReader* reader, IPropertySet*, std::int32_t, IUnknown** object) override {
    if (!object) return E_POINTER;
    *object = nullptr;
    const auto stream = streamOf(reader);
    if (!stream) return E_POINTER;
    std::string bytes;
    // Takes everything up to the end, so nothing else can follow the document in the stream.
    RETURN_IF_FAILED(readRest(stream.get(), bytes));
    return objectFromXmlBytes(bytes, object);
  }
};

const ClassRegistration writer = registerClass<XmlWriter>(CLSID_XmlWriter, L"qiro.XmlWriter");
const ClassRegistration reader = registerClass<XmlReader>(CLSID_XmlReader, L"qiro.XmlReader");
const ClassRegistration serializer = registerClass<XmlSerializer>(CLSID_XmlSerializer, L"qiro.XmlSerializer");

}  // namespace
}  // namespace qiro
