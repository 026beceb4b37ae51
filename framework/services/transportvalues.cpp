// Files on their way between a service and its clients: the bytes themselves or an address; rasters and other
// files as values of tools.
#include <memory>
#include <vector>

#include "framework/values/membervalue.h"
#include "framework/values/valueregistration.h"
#include "platform/carto/renderer.h"
#include "platform/gp/servicevalues.h"
#include "platform/objects/persistent.h"
#include "platform/os/utf8.h"
#include "platform/text/base64.h"

namespace qiro {
namespace {

// Copies share the bytes, which nobody changes: a large file stands in memory once.
class GDSData final : public Object<IGDSData, PersistentValue<GDSData, CLSID_GDSData>, IXMLSerialize> {
 public:
  HRESULT get_TransportType(qiroGDSTransportType* type) override { return answerValue(type_, type); }
  // Only a label: changing it neither drops the bytes nor clears the address.
  HRESULT put_TransportType(qiroGDSTransportType type) override { return type_ = type, S_OK; }
  HRESULT get_URL(BSTR* url) override { return answerText(url_.view(), url); }
  HRESULT put_URL(const wchar_t* url) override { return url_ = url, S_OK; }
  HRESULT get_Connection(IUnknown** connection) override { return connection_.copyTo(connection); }
  HRESULT putref_Connection(IUnknown* connection) override { return connection_ = connection, S_OK; }

  HRESULT get_EmbeddedData(SAFEARRAY** out) override {
    if (!out) return E_POINTER;
    *out = nullptr;
    // No bytes at all gives a null array with S_OK, while a file of length zero gives an array
    // without elements.
    if (!bytes_) return S_OK;
    // The caller gets an array of his own, so what he does to it cannot reach the bytes that
    // copies share.
    SAFEARRAY* const array = SafeArrayCreateVector(VT_UI1, 0, static_cast<std::uint32_t>(bytes_->size()));
    void* data = nullptr;
    if (!array) return E_OUTOFMEMORY;
    RETURN_IF_FAILED(SafeArrayAccessData(array, &data));
    std::copy(bytes_->begin(), bytes_->end(), static_cast<std::uint8_t*>(data));
    // Must come before the array is handed out: SafeArrayDestroy refuses an array that is still
    // locked.
    SafeArrayUnaccessData(array);
    return *out = array, S_OK;
  }
  HRESULT put_EmbeddedData(SAFEARRAY* array) override {
    // Lets go of this object's hold only; copies that share the bytes keep them.
    if (!array) return bytes_.reset(), S_OK;
    // Allocating the bytes may throw, and answer turns that into a result code, as no exception
    // may leave a COM method.
    return answer([&]() -> HRESULT {
      VARTYPE type = VT_EMPTY;
      std::int32_t low = 0, high = -1;
      void* data = nullptr;
      RETURN_IF_FAILED(SafeArrayGetVartype(array, &type));
      // Other element types or more dimensions are refused, because the count below takes one
      // element for one byte.
      if (type != VT_UI1 || SafeArrayGetDim(array) != 1) return E_INVALIDARG;
      SafeArrayGetLBound(array, 1, &low), SafeArrayGetUBound(array, 1, &high);
      RETURN_IF_FAILED(SafeArrayAccessData(array, &data));
      const auto* const first = static_cast<const std::uint8_t*>(data);
      // Bounds are inclusive and need not start at 0: 1 to 4 gives 4 bytes, 0 to -1 gives none. A
      // new vector is made and the old one left untouched, since copies may still use it.
      bytes_ = std::make_shared<const Bytes>(first, first + (high - low + 1));
      return SafeArrayUnaccessData(array);
    });
  }

  // The order is type, address, a flag byte, then count and bytes; loadState must read the same.
  // Three embedded bytes take 1 + 4 + 3 = 8 bytes after the address. The connection is left out.
  HRESULT saveState(IStream* stream) {
    RETURN_IF_FAILED(KelStreamWrite(stream, type_));
    RETURN_IF_FAILED(WriteString(stream, url_));
    // The flag tells "no bytes" from a file of length zero, which is written as 1 followed by a
    // count of 0.
    RETURN_IF_FAILED(KelStreamWrite(stream, static_cast<std::uint8_t>(bytes_ ? 1 : 0)));
    if (!bytes_) return S_OK;
    const auto count = static_cast<std::uint32_t>(bytes_->size());
    RETURN_IF_FAILED(KelStreamWrite(stream, count));
    return KelStreamWrite(stream, bytes_->data(), count);
  }
  HRESULT loadState(IStream* stream) {
    std::uint8_t filled = 0;
    std::uint32_t count = 0;
    ULARGE_INTEGER left = 0;
    RETURN_IF_FAILED(KelStreamRead(stream, &type_));
    RETURN_IF_FAILED(ReadString(stream, url_));
    RETURN_IF_FAILED(KelStreamRead(stream, &filled));
    if (!filled) return S_OK;
    RETURN_IF_FAILED(KelStreamRead(stream, &count));
    RETURN_IF_FAILED(bytesLeft(stream, &left));
    // Checked before memory is taken: a damaged count of 4,000,000,000 with 100 bytes left ends
    // here and not in a huge allocation.
    if (count > left) return STG_E_READFAULT;
    // Read into a local vector, so bytes_ never holds a half-read file; moving it then avoids a
    // second copy.
    Bytes bytes(count);
    RETURN_IF_FAILED(KelStreamRead(stream, bytes.data(), count));
    return bytes_ = std::make_shared<const Bytes>(std::move(bytes)), S_OK;
  }
  // Compares contents, not pointers, so separately loaded files can be equal. Having no bytes
  // differs from having zero bytes, and the connection does not count.
  bool hasSameState(const GDSData& other) const {
    return type_ == other.type_ && url_ == other.url_ && !bytes_ == !other.bytes_ &&
           (!bytes_ || *bytes_ == *other.bytes_);
  }

  HRESULT Serialize(IXMLSerializeData* data) override {
    if (!data) return E_POINTER;
    return answer([&]() -> HRESULT {
      RETURN_IF_FAILED(data->SetTypeName(L"GDSData"));
      RETURN_IF_FAILED(data->SetTypeNamespace(c_xml_ns_qiro));
      RETURN_IF_FAILED(data->AddInteger(L"TransportType", type_));
      if (!url_.IsEmpty()) RETURN_IF_FAILED(data->AddText(L"URL", url_));
      if (!bytes_) return S_OK;
      // Three bytes become four letters. A file of length zero still writes the element, by which
      // Deserialize tells it from no file.
      return data->AddText(L"EmbeddedData", fromUtf8(toBase64(bytes_->data(), bytes_->size())).c_str());
    });
  }
  // Finds elements by name, so their order does not matter and each may be absent: without URL the
  // address becomes empty, without EmbeddedData the bytes go.
  HRESULT Deserialize(IXMLSerializeData* data) override {
    if (!data) return E_POINTER;
    return answer([&]() -> HRESULT {
      std::int32_t index = -1, type = 0;
      BString url, letters;
      Bytes bytes;
      // Only S_OK counts as found; another success code such as S_FALSE means there is nothing to
      // read.
      if (data->Find(L"TransportType", &index) == S_OK) RETURN_IF_FAILED(data->GetInteger(index, &type));
      if (data->Find(L"URL", &index) == S_OK) RETURN_IF_FAILED(data->GetText(index, url.out()));
      const bool filled = data->Find(L"EmbeddedData", &index) == S_OK;
      if (filled) RETURN_IF_FAILED(data->GetText(index, letters.out()));
      // Decoded into a local before the fields are touched, so letters that are not base64 leave
      // the object as it was.
      if (filled && !fromBase64(toUtf8(letters.view()), bytes)) return E_FAIL;
      type_ = static_cast<qiroGDSTransportType>(type);
      url_ = url.c_str();
      bytes_ = filled ? std::make_shared<const Bytes>(std::move(bytes)) : nullptr;
      return S_OK;
    });
  }

 private:
  using Bytes = std::vector<std::uint8_t>;

  qiroGDSTransportType type_ = qiroGDSTransportTypeEmbedded;
  String url_;
  std::shared_ptr<const Bytes> bytes_;
  ComPtr<IUnknown> connection_;  // a login: it is neither stored nor written
};
const ClassRegistration dataClass = registerClass<GDSData>(CLSID_GDSData, L"qiro.GDSData");
// The name must match the one that Serialize gives to SetTypeName.
const XmlTypeRegistration dataXml(L"GDSData", CLSID_GDSData);

// What values of files have in common. As text they are the file's address.
class FileValue : public MemberValue {
 public:
  using Interfaces = MemberValue::Interfaces;
  using MemberValue::MemberValue;

  // Asks only whether there is a data object; one with neither address nor bytes still counts as
  // filled.
  HRESULT IsEmpty(VARIANT_BOOL* empty) override { return answerBool(!data_, empty); }
  HRESULT GetAsText(BSTR* text) override { return data_ ? data_->get_URL(text) : answerText({}, text); }
  HRESULT SetAsText(const wchar_t* text, IGPMessage** message) override {
    if (message) *message = nullptr;
    Empty();
    if (!text || !*text) return S_OK;
    // The text becomes a new data object marked as an address. Nothing is opened or fetched, so a
    // wrong address goes unnoticed here.
    const auto data = create<IGDSData>(CLSID_GDSData);
    if (!data) return E_FAIL;
    RETURN_IF_FAILED(data->put_TransportType(qiroGDSTransportTypeUrl));
    RETURN_IF_FAILED(data->put_URL(text));
    return put(data_, data);
  }

 protected:
  // Not listed by this class: each class built on it must name data_ in its own list(), as both
  // below do.
  ComPtr<IGDSData> data_;
};

class GPRasterData final : public Object<FileValue, IGPRasterData, IGPRasterDataLayer, IGPLayerDescription> {
 public:
  GPRasterData() : Object(CLSID_GPRasterData, L"GPRasterData") {}

  HRESULT get_Data(IGDSData** data) override { return data_.copyTo(data); }
  HRESULT putref_Data(IGDSData* data) override { return put(data_, data); }
  HRESULT get_Format(BSTR* extension) override { return answerText(format_.view(), extension); }
  // Kept as given and not compared with the data, so who replaces the data must set the format
  // too.
  HRESULT put_Format(const wchar_t* extension) override { return put(format_, extension); }
  HRESULT get_DrawingDescription(ILayerDrawingDescription** out) override { return drawing_.copyTo(out); }
  HRESULT putref_DrawingDescription(ILayerDrawingDescription* drawing) override {
    return put(drawing_, drawing);
  }
  HRESULT get_Renderer(IUnknown** renderer) override {
    // The value's own renderer comes first, then the drawing description's; with neither, the
    // answer is null.
    return drawing_ && !renderer_ ? drawing_->get_Renderer(renderer) : renderer_.copyTo(renderer);
  }
  HRESULT putref_Renderer(IUnknown* renderer) override { return put(renderer_, renderer); }

 protected:
  void list(Members& members) override {
    members.emplace_back(L"Data", data_);
    members.emplace_back(L"Format", format_);
    members.emplace_back(L"DrawingDescription", drawing_);
    members.emplace_back(L"Renderer", renderer_);
  }

 private:
  String format_;
  ComPtr<ILayerDrawingDescription> drawing_;
  ComPtr<IUnknown> renderer_;  // null: the description's
};

// The names are fields of their own: neither is derived from the address in data_, and changing
// the data leaves them as they are.
class GPDataFile final : public Object<FileValue, IGPDataFile> {
 public:
  GPDataFile() : Object(CLSID_GPDataFile, L"GPDataFile") {}

  HRESULT get_Data(IGDSData** data) override { return data_.copyTo(data); }
  HRESULT putref_Data(IGDSData* data) override { return put(data_, data); }
  HRESULT get_Name(BSTR* name) override { return answerText(name_.view(), name); }
  HRESULT put_Name(const wchar_t* name) override { return put(name_, name); }
  HRESULT get_FileName(BSTR* name) override { return answerText(fileName_.view(), name); }
  HRESULT put_FileName(const wchar_t* name) override { return put(fileName_, name); }
  HRESULT get_DataTypeName(BSTR* name) override { return answerText(type_.view(), name); }
  HRESULT put_DataTypeName(const wchar_t* name) override { return put(type_, name); }

 protected:
  void list(Members& members) override {
    members.emplace_back(L"Data", data_);
    members.emplace_back(L"Name", name_);
    members.emplace_back(L"FileName", fileName_);
    members.emplace_back(L"DataTypeName", type_);
  }

 private:
  // A new value calls itself a DEFile until put_DataTypeName says otherwise.
  String name_, fileName_, type_ = L"DEFile";
};

const ValueRegistration<GPRasterData> rasterClass(CLSID_GPRasterData, L"GPRasterData");
const ValueRegistration<GPDataFile> fileClass(CLSID_GPDataFile, L"GPDataFile");

}  // namespace
}  // namespace qiro
