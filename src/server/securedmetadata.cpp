#include "qiro/server/securedmetadata.h"

#include <filesystem>

#include "platform/com/createinstance.h"
#include "platform/com/errorinfo.h"
#include "platform/objects/xmlpropertyset.h"
#include "platform/os/files.h"
#include "platform/text/filesystempath.h"
#include "qiro/utilities/installation.h"
#include "src/server/hosted/errors.h"

namespace qiro::GPServerUtil {
namespace {

String styleSheet(bool strict) {
  String installation;
  GeoprocessingUtil::GetAppsInstallPath(nullptr, installation);
  FileSystemPath path(installation);
  for (const wchar_t* const part : {L"Metadata", L"Stylesheets", L"gpTools"}) path.AppendFile(part);
  path.AppendFile(strict ? L"remove local storage info strict.xslt" : L"remove local storage info.xslt");
  return path;
}

HRESULT load(const wchar_t* path, ComPtr<IPropertySet>& metadata) {
  if (!path || !FileExists(path) || isFolder(path))
    return reportError(E_FAIL, L"There is no metadata file '" + String(path).str() + L"'.");
  const auto document = create<IPersistStreamInit>(CLSID_XmlPropertySet);
  const auto file = create<IMemoryBlobFile>(CLSID_MemoryStream);
  if (!document || !file || FAILED(file->LoadFromFile(path))) return E_FAIL;
  metadata = query<IPropertySet>(document);
  return document->Load(query<IStream>(file).get());
}

// Callers go on without metadata when there is none. What lies at the target by then may be the original.
HRESULT orNothing(HRESULT answer, const wchar_t* target) {
  if (FAILED(answer) && target && FileExists(target) && !isFolder(target)) DeleteFileW(target);
  return answer;
}

HRESULT transform(IPropertySet* metadata, bool strict, const wchar_t* target) {
  const auto document = query<IXmlPropertySet>(metadata);
  return document && target ? document->SaveAsFile(styleSheet(strict), nullptr, nullptr, target) : E_FAIL;
}

}  // namespace

HRESULT TransformToSecuredMetadata(const wchar_t* sourcePath, bool strict, const wchar_t* targetPath) {
  ComPtr<IPropertySet> metadata;
  HRESULT done = load(sourcePath, metadata);
  if (SUCCEEDED(done)) done = transform(metadata.get(), strict, targetPath);
  // Who changes a file in its place has no other one.
  std::error_code none;
  const bool isInPlace =
      sourcePath && targetPath &&
      std::filesystem::equivalent(toSystemPath(sourcePath), toSystemPath(targetPath), none);
  return isInPlace ? done : orNothing(done, targetPath);
}

HRESULT TransformToSecuredMetadata(IPropertySet* metadata, bool strict, const wchar_t* targetPath) {
  return orNothing(transform(metadata, strict, targetPath), targetPath);
}

HRESULT SetCOMError(HRESULT code, const String& description) { return reportError(code, description.view()); }

bool GetCOMError(BString& description) { return GetComErrorText(description); }

}  // namespace qiro::GPServerUtil
