#include "src/server/resultfile.h"

#include "platform/carto/layer.h"
#include "platform/carto/movedsources.h"
#include "platform/com/createinstance.h"
#include "platform/gp/result.h"
#include "platform/text/filesystempath.h"
#include "platform/text/objectstream.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "qiro/utilities/storedpaths.h"

namespace qiro {
namespace {

constexpr const wchar_t* kKind = L"stored result";
constexpr const wchar_t* kLayersAndTables = L"LayersAndTables";
constexpr const wchar_t* kProcess = L"Process";
constexpr const wchar_t* kToolbox = L"Toolbox";
constexpr qiroTellixVersion kRelease = qiroTellixVersion104;

// A name that leads out of the result's folder names no companion of it.
bool isPlainName(const String& name) {
  return !name.IsEmpty() && name.FindOneOf(L"/\\") < 0 && name != String(L".") && name != String(L"..");
}

void takeFullPaths(const String& folder, IMdProcess& process) {
  ComPtr<IArray> parameters;
  check(process.get_Parameters(parameters.out()));
  for (const auto& parameter : elementsOf<IGPParameter>(parameters)) {
    ComPtr<IGPValue> value;
    if (parameter && SUCCEEDED(GPFunctionBase::UnpackGPValue(parameter.get(), value.out())) && value)
      GeoprocessingUtil::ConvertToFullPath(folder, value.get());
  }
}

}  // namespace

ResultFile::ResultFile(const String& path) : path_(path), file_(path, kKind, StorageFile::Use::Read) {
  const auto stream = file_.read(kLayersAndTables);
  if (!stream) file_.refuse();
  layers = readObjects(file_, stream.get(), ILayer::iid);
  tables = readObjects(file_, stream.get(), IStandaloneTable::iid);
  for (const auto& list : {layers, tables})
    for (const auto& item : elementsOf<IUnknown>(list)) moveSources(item.get(), path_.str());
}

String ResultFile::toolbox() const {
  const auto stream = file_.read(kToolbox);
  String name;
  if (!stream) return {};
  file_.check(ReadString(stream.get(), name));
  if (!isPlainName(name))
    throw Failure{E_INVALIDARG, L"The stored result '" + path_.str() + L"' names the toolbox '" + name.str() +
                                    L"', which does not lie beside it."};
  FileSystemPath toolbox(FileSystemPath(path_).GetPath(true));
  toolbox += name;
  return toolbox;
}

ComPtr<IArray> ResultFile::processes() const {
  const auto stream = file_.read(kProcess);
  if (!stream)
    throw Failure{STG_E_FILENOTFOUND,
                  L"The stored result '" + path_.str() + L"' holds neither processes nor a toolbox."};
  const auto processes = readObjects(file_, stream.get(), IMdProcess::iid);
  for (const auto& process : elementsOf<IMdProcess>(processes))
    takeFullPaths(FileSystemPath(path_).GetPath(), *process);
  return processes;
}

ComPtr<IPropertySet> ResultFile::properties(const wchar_t* name) const {
  ComPtr<IPropertySet> properties;
  const auto stream = file_.read(name);
  if (stream) file_.check(LoadObject(properties, stream.get()));
  return properties;
}

void writeResultFile(const String& path, IArray* layers, IArray* tables, const String& toolbox) {
  StorageFile file(path, kKind, StorageFile::Use::Replace);
  const auto objects = create<IObjectStream>(CLSID_ObjectStream);
  if (!objects) throw E_FAIL;
  check(query<IDocumentVersion>(objects)->put_DocumentVersion(kRelease));
  check(objects->putref_Stream(file.write(kLayersAndTables).get()));
  const auto stream = query<IStream>(objects);
  writeObjects(file, stream.get(), layers);
  writeObjects(file, stream.get(), tables);
  file.check(WriteString(file.write(kToolbox).get(), toolbox));
  file.commit();
}

}  // namespace qiro
