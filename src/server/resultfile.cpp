/*
 * Reads and writes stored results as named streams in one storage file. The constructor loads the
 * layers and tables at once and points their sources to where the file lies now; processes,
 * toolbox and properties are read when asked for. Writing mirrors reading: streams, their order
 * and the way each is encoded have to agree on both sides.
 */
#include "src/server/resultfile.h"

#include "platform/carto/layer.h"
#include "platform/carto/relativesources.h"
#include "platform/com/createinstance.h"
#include "platform/gp/result.h"
#include "platform/gp/storagefolder.h"
#include "platform/os/canonicalpath.h"
#include "platform/text/filesystempath.h"
#include "platform/text/objectstream.h"

namespace qiro {
namespace {

// Given to StorageFile for reading and for replacing alike, so both must go on using the same
// text.
constexpr const wchar_t* kKind = L"stored result";
constexpr const wchar_t* kLayersAndTables = L"LayersAndTables";
constexpr const wchar_t* kProcess = L"Process";
constexpr const wchar_t* kToolbox = L"Toolbox";
constexpr const wchar_t *kInputLayers = L"InputLayers", *kOutputLayers = L"OutputLayers";
constexpr qiroTellixVersion kRelease = qiroTellixVersion104;

// Objects in it are written for the readers of that release.
ComPtr<IStream> objectStream(StorageFile& file, const wchar_t* name) {
  const auto objects = create<IObjectStream>(CLSID_ObjectStream);
  if (!objects) throw E_FAIL;
  // The release is set before the stream is attached and anything is written.
  check(query<IDocumentVersion>(objects)->put_DocumentVersion(kRelease));
  check(objects->putref_Stream(file.write(name).get()));
  return query<IStream>(objects);
}

// A name that leads out of the result's folder names no companion of it.
bool isPlainName(const String& name) {
  return !name.IsEmpty() && name.FindOneOf(L"/\\") < 0 && name != String(L".") && name != String(L"..");
}

}  // namespace

ResultFile::ResultFile(const String& path)
    : path_(wholePath(path.view())), file_(path, kKind, StorageFile::Use::Read) {
  // Held while the objects are read, as their paths are relative to this folder.
  const StorageFolder here(FileSystemPath(path_).GetPath());
  const auto stream = file_.read(kLayersAndTables);
  if (!stream) file_.refuse();
  // Both lists come from one stream, one behind the other, so layers must be read before tables,
  // as writeResultFile puts them.
  layers = readObjects(file_, stream.get(), ILayer::iid);
  tables = readObjects(file_, stream.get(), IStandaloneTable::iid);
  for (const auto& list : {layers, tables})
    for (const auto& item : elementsOf<IUnknown>(list)) repointSources(item.get(), path_.str());
}

String ResultFile::toolbox() const {
  const auto stream = file_.read(kToolbox);
  String name;
  if (!stream) return {};
  file_.check(ReadString(stream.get(), name));
  // A missing stream means no toolbox and gives an empty text, but a stream with an empty name is
  // refused here, as is "..\Tools.tbx".
  if (!isPlainName(name))
    throw Failure{E_INVALIDARG, L"The stored result '" + path_.str() + L"' names the toolbox '" + name.str() +
                                    L"', which does not lie beside it."};
  // For "D:\jobs\run.rlt" and the name "Tools.tbx" this gives "D:\jobs\Tools.tbx".
  FileSystemPath toolbox(FileSystemPath(path_).GetPath(true));
  toolbox += name;
  return toolbox;
}

ComPtr<IArray> ResultFile::processes() const {
  const auto stream = file_.read(kProcess);
  if (!stream)
    throw Failure{STG_E_FILENOTFOUND,
                  L"The stored result '" + path_.str() + L"' holds neither processes nor a toolbox."};
  const StorageFolder here(FileSystemPath(path_).GetPath());
  return readObjects(file_, stream.get(), IMdProcess::iid);
}

ComPtr<IPropertySet> ResultFile::properties(const wchar_t* name) const {
  const StorageFolder here(FileSystemPath(path_).GetPath());
  ComPtr<IPropertySet> properties;
  const auto stream = file_.read(name);
  if (stream) file_.check(LoadObject(properties, stream.get()));
  return properties;
}

void writeResultFile(const String& path, const ResultContent& content) {
  // Stays in place until the function ends, so that it covers all objects written below.
  const StorageFolder place(content.isMovedWithData ? FileSystemPath(wholePath(path.view())).GetPath()
                                                    : String());
  StorageFile file(path, kKind, StorageFile::Use::Replace);
  // One object stream serves both lists; the constructor reads them back in the same way.
  const auto layers = objectStream(file, kLayersAndTables);
  writeObjects(file, layers.get(), content.layers.get());
  writeObjects(file, layers.get(), content.tables.get());
  // Processes win when both are given. Without them the toolbox must be a plain file name, since
  // toolbox() refuses others on reading. It is written as a bare string, not through an object
  // stream, and is read likewise.
  if (content.processes)
    writeObjects(file, objectStream(file, kProcess).get(), content.processes.get());
  else
    file.check(WriteString(file.write(kToolbox).get(), content.toolbox));
  // A set that is null gets no stream, which properties() later answers with null.
  for (const auto& [stream, properties] :
       {std::pair{kInputLayers, content.inputLayers}, std::pair{kOutputLayers, content.outputLayers}})
    if (properties) file.check(SaveObject(properties.get(), objectStream(file, stream).get(), false));
  // Must stay last: a failure thrown above leaves before the old file is replaced.
  file.commit();
}

String serviceToolboxOf(const String& toolbox) {
  FileSystemPath path(toolbox);
  // Only the base name changes, so folder and extension are kept.
  path.SetBaseName(path.GetBaseName() + L"_sd");
  return path;
}

}  // namespace qiro
