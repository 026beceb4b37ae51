#include "qiro/utilities/metadatafiles.h"

#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/datafiles/catalogpath.h"
#include "platform/os/files.h"
#include "platform/os/folders.h"
#include "platform/os/process.h"
#include "platform/text/objectstream.h"
#include "qiro/support/library.h"
#include "qiro/utilities/installation.h"

namespace qiro::GeoprocessingUtil {
namespace {

constexpr int kNoTemporaryFile = 203, kErrorTitle = 204;  // in the string table

// The place of a metadata file; one without a folder is looked for in the help.
String pathOf(const wchar_t* name) {
  if (!GPCatalogPath(name).GetPath(false).IsEmpty()) return name;
  FileSystemPath found(name);
  TestExistGPHelpFilepath(L"", name, found);
  return found;
}

bool isEmpty(const wchar_t* text) { return !text || !*text; }

}  // namespace

HRESULT LoadMetadata(IStream* stream, IPropertySet** metadata) {
  if (!stream || !metadata) return E_POINTER;
  *metadata = nullptr;
  std::uint32_t count = 0;
  ULARGE_INTEGER left = 0;
  RETURN_IF_FAILED(KelStreamRead(stream, &count));
  RETURN_IF_FAILED(bytesLeft(stream, &left));
  if (count > left) return E_FAIL;
  return answer([&] {
    std::string bytes(count, '\0');
    check(KelStreamRead(stream, bytes.data(), count));
    const auto memory = create<IStream>(CLSID_MemoryStream);
    const auto set = create<IPersistStreamInit>(CLSID_XmlPropertySet);
    check(query<IMemoryBlob>(memory)->ImportFromMemory(bytes.data(), count, 0));
    check(set->Load(memory.get()));
    return query<IPropertySet>(set).copyTo(metadata);
  });
}

HRESULT SaveMetadata(IStream* stream, int clearDirtyFlag, IPropertySet* metadata) {
  if (!stream || !metadata) return E_POINTER;
  const auto memory = create<IStream>(CLSID_MemoryStream);
  const auto set = query<IPersistStreamInit>(metadata);
  if (!memory || !set) return E_FAIL;
  void* bytes = nullptr;
  ULONG count = 0;
  RETURN_IF_FAILED(set->Save(memory.get(), clearDirtyFlag));
  RETURN_IF_FAILED(query<IMemoryBlob>(memory)->ExportToMemory(&bytes, &count));
  RETURN_IF_FAILED(KelStreamWrite(stream, std::uint32_t{count}));
  return KelStreamWrite(stream, bytes, count);
}

HRESULT LoadMetadataTemplate(IPropertySet** metadata) {
  if (!metadata) return E_POINTER;
  *metadata = nullptr;
  const auto set = create<IPersistStreamInit>(CLSID_XmlPropertySet);
  if (!set) return E_FAIL;
  query<IPropertySet>(set).copyTo(metadata);
  return set->InitNew();
}

HRESULT LoadMetadataFile(const wchar_t* name, IPropertySet** metadata) {
  RETURN_IF_FAILED(LoadMetadataTemplate(metadata));
  ComPtr<IPropertySet> fresh = ComPtr<IPropertySet>::attach(std::exchange(*metadata, nullptr));
  if (isEmpty(name)) return S_OK;
  const String path = pathOf(name);
  if (!FileExists(path.view())) return fresh.copyTo(metadata), S_FALSE;

  const auto file = create<IMemoryBlobFile>(CLSID_MemoryStream);
  const auto set = create<IPersistStreamInit>(CLSID_XmlPropertySet);
  if (!file || !set || FAILED(file->LoadFromFile(path))) return E_FAIL;
  const HRESULT hr = set->Load(query<IStream>(file).get());
  (SUCCEEDED(hr) ? query<IPropertySet>(set) : fresh).copyTo(metadata);
  return hr;
}

HRESULT SaveMetadataFile(const wchar_t* name, IPropertySet* metadata) {
  if (!metadata) return E_POINTER;
  const auto document = query<IXmlPropertySet>(metadata);
  return document && !isEmpty(name) ? document->SaveAsFile(L"", L"", L"", pathOf(name)) : S_OK;
}

HRESULT SetProcessingInstructions(IPropertySet* metadata) {
  if (const auto tree = query<IXmlPropertySetTree>(metadata))
    tree->SetProcessingInstruction(L"xml", L"version = \"1.0\"");
  return S_OK;
}

HRESULT SetVorlexHelpPath(IPropertySet* metadata, const wchar_t* property) {
  FileSystemPath help;
  GetGPHelpPath(help);
  if (metadata) metadata->SetProperty(property, Variant(help));
  return S_OK;
}

HRESULT RemoveVorlexHelpPath(IPropertySet* metadata, const wchar_t* property) {
  if (metadata) metadata->RemoveProperty(property);
  return S_OK;
}

// What is shown is a copy, made ready for its page.
HRESULT ViewMetadata(IMetadata* item) {
  if (!item) return S_FALSE;
  ComPtr<IPropertySet> metadata;
  item->Update(0, 0);
  RETURN_IF_FAILED(item->get_Metadata(metadata.out()));
  const auto copy = cloneOf(metadata);
  const auto prepare = query<IMetadataViewPrepare>(copy);
  const auto document = query<IXmlPropertySet>(copy);
  if (!prepare || !document) return S_FALSE;
  Variant files;
  prepare->PrepareView(QiroOSDir::GetTempPathW().c_str(), files.out());
  return ViewXMLPropertySet(document.get());
}

// The page stays, for the browser, and so does the file that keeps its name taken.
HRESULT ViewXMLPropertySet(IXmlPropertySet* metadata) {
  if (!metadata) return E_POINTER;
  String file;
  if (!GenerateTempFileName(file)) {
    ReportError(String(kNoTemporaryFile, resourceModule()).view(),
                String(kErrorTitle, resourceModule()).view());
    return S_FALSE;
  }
  FileSystemPath page(file), styleSheet;
  page.SetExtension(L"htm");
  GetGeoprocessingHelpStylesheet(styleSheet);
  RETURN_IF_FAILED(metadata->SaveAsFile(styleSheet, L"", L"", page));
  return openDocument(page.view()) ? S_OK : E_FAIL;
}

}  // namespace qiro::GeoprocessingUtil
