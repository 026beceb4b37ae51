#include "qiro/server/transport.h"

#include <fstream>

#include "platform/com/createinstance.h"
#include "platform/os/files.h"
#include "platform/text/filesystempath.h"
#include "platform/text/property.h"
#include "src/server/publishedfolder.h"
#include "src/server/sender.h"

namespace qiro::GPServerUtil {
namespace {

constexpr const wchar_t* kEmbedded = L"qiroGDSTransportTypeEmbedded";
constexpr const wchar_t* kUrl = L"qiroGDSTransportTypeUrl";

struct ArrayDeleter {
  void operator()(SAFEARRAY* array) const { SafeArrayDestroy(array); }
};
using Bytes = std::unique_ptr<SAFEARRAY, ArrayDeleter>;

// Read into its place: a large file stands there once, and once more in the value.
Bytes bytesOf(const String& file) {
  const std::int64_t size = fileSize(file.view());
  std::ifstream source(toSystemPath(file.view()), std::ios::binary);
  if (size < 0 || !source)
    throw Failure{STG_E_FILENOTFOUND, L"The file '" + file.str() + L"' cannot be read."};
  if (size > 0xFFFFFFFFLL)
    throw Failure{E_INVALIDARG, L"The file '" + file.str() + L"' is too large to travel inside a value."};
  Bytes bytes(SafeArrayCreateVector(VT_UI1, 0, static_cast<std::uint32_t>(size)));
  void* data = nullptr;
  if (!bytes) throw E_OUTOFMEMORY;
  check(SafeArrayAccessData(bytes.get(), &data));
  source.read(static_cast<char*>(data), size);
  SafeArrayUnaccessData(bytes.get());
  if (source.gcount() != size) throw Failure{STG_E_READFAULT, L"The file '" + file.str() + L"' has changed."};
  return bytes;
}

String urlOf(IGDSData* data) {
  BString url;
  check(data->get_URL(url.out()));
  return url.c_str();
}

// "…/j12ab…/scratch/plan.pdf" of that job becomes "scratch/plan.pdf".
String placeInJob(const String& path, const String& jobId) {
  const String folder = L"/" + jobId + L"/scratch/";
  const int at = jobId.IsEmpty() ? -1 : path.Find(folder.view());
  return at < 0 ? String() : path.Left(at + 1 + static_cast<int>(jobId.view().size()));
}

}  // namespace

qiroGDSTransportType XmlStringToGDSTransportType(const BString& text) {
  return text == kEmbedded ? qiroGDSTransportTypeEmbedded : qiroGDSTransportTypeUrl;
}
BString GDSTransportTypeToXmlString(qiroGDSTransportType type) {
  return BString(type == qiroGDSTransportTypeEmbedded ? kEmbedded
                 : type == qiroGDSTransportTypeUrl    ? kUrl
                                                      : L"UNRECOGNIZED_TRANSPORT_TYPE");
}

HRESULT CheckResponseResult(IMessage* response) {
  if (!response) return E_INVALIDARG;
  HRESULT code = S_OK;
  RETURN_IF_FAILED(response->get_ResultCode(&code));
  if (SUCCEEDED(code)) return S_OK;
  ComPtr<IErrorInfo> error;
  response->get_ErrorInfo(error.out());
  if (error) SetErrorInfo(0, error.get());
  return code;
}

HRESULT GetObjectFromResponse(IMessage* response, const BString& typeName, IUnknown** object) {
  if (!response || !object) return E_POINTER;
  *object = nullptr;
  ComPtr<IXMLSerializeData> parameters;
  std::int32_t index = -1;
  RETURN_IF_FAILED(response->get_Parameters(parameters.out()));
  if (!parameters || parameters->Find(L"Result", &index) != S_OK) return E_FAIL;
  RETURN_IF_FAILED(parameters->GetObject(index, c_xml_ns_qiro, typeName, object));
  return *object ? S_OK : E_FAIL;
}

HRESULT SaveGDSData(IGDSData* data, FileSystemPath& target) {
  if (!data || target.IsEmpty()) return E_INVALIDARG;
  return answer([&] {
    SAFEARRAY* array = nullptr;
    check(data->get_EmbeddedData(&array));
    const Bytes bytes(array);
    std::int32_t high = -1;
    void* first = nullptr;
    if (!bytes) throw Failure{E_FAIL, L"There is no file in the value for '" + target.str() + L"'."};
    check(SafeArrayGetUBound(bytes.get(), 1, &high));
    check(SafeArrayAccessData(bytes.get(), &first));
    const bool written =
        writeFileWhole(target.view(), {static_cast<const char*>(first), static_cast<std::size_t>(high + 1)});
    const HRESULT reason = written ? S_OK : lastErrorCode();
    SafeArrayUnaccessData(bytes.get());
    if (!written)
      throw Failure{reason, L"The file '" + target.str() + L"' cannot be written: " + errorText(lastError())};
  });
}

HRESULT LoadGDSData(FileSystemPath& file, qiroGDSTransportType type, IGDSData** data) {
  if (!data) return E_POINTER;
  *data = nullptr;
  return answer([&]() -> HRESULT {
    const auto made = create<IGDSData>(CLSID_GDSData);
    if (!made) return E_FAIL;
    RETURN_IF_FAILED(made->put_TransportType(type));
    RETURN_IF_FAILED(type == qiroGDSTransportTypeEmbedded ? made->put_EmbeddedData(bytesOf(file).get())
                                                          : made->put_URL(file));
    return made.copyTo(data);
  });
}

String CreateScratchPath(String directory, String baseName, String extension) {
  const FileSystemPath folder(directory);
  if (!folder.IsDirectory()) return {};
  const String ending = extension.IsEmpty() ? String() : L"." + extension;
  for (int number = 0;; ++number) {
    FileSystemPath path(folder);
    path.AppendFile((number == 0 ? baseName : String::formatted(L"%s%d", baseName, number)) + ending);
    if (!path.Exists()) return path;
  }
}

HRESULT GenerateJobID(BSTR* id) {
  GUID guid;
  wchar_t text[40];
  RETURN_IF_FAILED(CoCreateGuid(&guid));
  StringFromGUID2(guid, text, 40);
  String digits(L"j");
  for (const wchar_t letter : std::wstring_view(text))
    if (std::iswxdigit(static_cast<std::wint_t>(letter))) digits += letter;
  digits.MakeLower();
  return answerText(digits.view(), id);
}

HRESULT EmbedData(IGDSData* source, String& virtualJobDir, String& jobDir, String& virtualOutputDir,
                  String& outputDir, IGDSData** embedded) {
  if (!embedded) return E_POINTER;
  *embedded = nullptr;
  if (!source) return S_OK;
  return answer([&] {
    const String url = urlOf(source);
    auto path = PublishedFolder(virtualJobDir, jobDir).pathOf(url);
    if (!path) path = PublishedFolder(virtualOutputDir, outputDir).pathOf(url);
    FileSystemPath file(path ? *path : url);
    return LoadGDSData(file, qiroGDSTransportTypeEmbedded, embedded);
  });
}

HRESULT SetUrl(const wchar_t* jobId, IGDSData* data, String& virtualJobDir, String& virtualOutputDir,
               String& outputDir, qiroExecutionType execution) {
  if (!data) return S_OK;
  return answer([&]() -> HRESULT {
    for (const String& address : {virtualJobDir, virtualOutputDir}) notePublished(address);
    const FileSystemPath path(urlOf(data));
    const PublishedFolder output(virtualOutputDir, outputDir);
    if (isAddress(path) || path.IsEmpty() || output.hasAddress(path) ||
        PublishedFolder(virtualJobDir, L"").hasAddress(path))
      return S_OK;
    if (const auto address = output.addressOf(path)) return data->put_URL(*address);
    if (const String job = execution == qiroExecutionJob ? placeInJob(path, jobId) : String();
        !job.IsEmpty()) {
      const String address = virtualJobDir.IsEmpty() ? String() : virtualJobDir + L"/" + jobId;
      if (const auto own = PublishedFolder(address, job).addressOf(path)) return data->put_URL(*own);
    }
    if (virtualOutputDir.IsEmpty()) return data->put_URL(L"");  // the service publishes nothing
    const String copy =
        placeFile(outputDir, L"_vqc_" + path.GetBaseName(), path.GetExtension(false), [&](const String& to) {
          if (!CopyFileW(path.view(), to.view(), true))
            throw Failure{lastErrorCode(),
                          L"The file '" + path.str() + L"' cannot be published: " + errorText(lastError())};
        });
    return data->put_URL(output.addressOf(copy).value_or(String()));
  });
}

HRESULT VirtualToLocalPath(IGPValue* value, IPropertySet* formatProperties, String& outputDir) {
  const auto raster = query<IGPRasterData>(value);
  ComPtr<IGDSData> data;
  if (!raster || !formatProperties || FAILED(raster->get_Data(data.out())) || !data) return S_OK;
  return answer([&] {
    const String url = urlOf(data.get());
    auto path =
        PublishedFolder(textIn(formatProperties, L"VirtualJobDir"), textIn(formatProperties, L"JobDir"))
            .pathOf(url);
    if (!path) path = PublishedFolder(textIn(formatProperties, L"VirtualOutputDir"), outputDir).pathOf(url);
    return path ? data->put_URL(*path) : S_OK;
  });
}

}  // namespace qiro::GPServerUtil
