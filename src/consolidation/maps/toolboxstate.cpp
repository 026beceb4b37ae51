/*
 * Reads, repacks and writes the stream in which a map document keeps its toolboxes and tool
 * results. packToolboxState reads the state from the source document, exchanges results and
 * toolboxes for their packaged counterparts, and writes the outcome into the copy; the block in
 * between passes through unchanged. read and write have to agree on the order of the fields, since
 * nothing in the stream names them. Data that cannot be packed costs a warning and its entry,
 * whereas a cancelled run ends the whole work.
 */
#include "src/consolidation/maps/toolboxstate.h"

#include <algorithm>
#include <filesystem>

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/com/elements.h"
#include "platform/gp/result.h"
#include "platform/gp/storagefolder.h"
#include "platform/objects/storagefile.h"
#include "platform/os/files.h"
#include "platform/text/documentplace.h"
#include "platform/text/filesystempath.h"
#include "platform/text/told.h"
#include "qiro/utilities/toolboxfolders.h"
#include "src/consolidation/toolboxes/maplayers.h"
#include "src/consolidation/toolboxes/processes.h"
#include "src/consolidation/toolboxes/tools.h"
#include "src/consolidation/warnings.h"

namespace qiro::consolidation {
namespace {

constexpr const wchar_t *kKind = L"map document", *kStream = L"QIRO Vorlex";
constexpr short kFormat = 2, kBodyFormat = 4;

// Reads a size of four bytes and then that many bytes.
std::string bytesIn(const StorageFile& file, IStream* stream) {
  std::uint32_t size = 0;
  ULARGE_INTEGER left = 0;
  file.check(KelStreamRead(stream, &size));
  file.check(bytesLeft(stream, &left));
  // Tested before the string is made: a damaged size could otherwise ask for up to 4 GB. With 10
  // bytes left, a size of 1000 is refused.
  if (size > left) file.refuse();
  std::string bytes(size, '\0');
  if (size > 0) file.check(KelStreamRead(stream, bytes.data(), size));
  return bytes;
}

// Reads the texts only to get past them; a count of zero or less reads none.
void skipTexts(const StorageFile& file, IStream* stream) {
  std::int32_t count = 0;
  file.check(KelStreamRead(stream, &count));
  for (String text; count > 0; --count) file.check(ReadString(stream, text));
}

bool read(const StorageFile& file, ToolboxState& state) {
  const auto stream = file.read(kStream);
  short format = 0;
  std::uint32_t size = 0;
  std::int32_t mark = 0;
  ULARGE_INTEGER left = 0;
  // Made before the first return, so that the caller has empty lists, not null ones, even where
  // there is no stream.
  state.toolboxes = create<IArray>(CLSID_Array), state.results = create<IArray>(CLSID_Array);
  if (!stream) return false;
  file.check(KelStreamRead(stream.get(), &format));
  file.check(KelStreamRead(stream.get(), &size));
  file.check(bytesLeft(stream.get(), &left));
  if (size > left) file.refuse();
  // A stream without a body counts as a state with nothing in it, unlike a missing stream.
  if (size == 0) return true;
  file.check(KelStreamRead(stream.get(), &format));
  skipTexts(file, stream.get());
  state.toolboxes = readObjects(file, stream.get(), IName::iid);
  file.check(KelStreamRead(stream.get(), &format));
  state.block = bytesIn(file, stream.get());
  // Read to reach the results behind it; its value is not kept, and write puts a 1 there.
  file.check(KelStreamRead(stream.get(), &mark));
  state.results = readObjects(file, stream.get(), IUnknown::iid);
  return true;
}

// The copy of a result that names the packaged data; null, after a warning, for one that cannot.
ComPtr<IMdProcess> packResult(PackageRun& run, const ComPtr<IMdProcess>& process) {
  const KeptError quiet;
  ComPtr<IMdProcess> packed;
  const HRESULT hr = answer([&] { packed = packProcess(run, process, ProcessUse::Shows).process; });
  // Cancelling is no loss of a single result: it is thrown on, where other failures become a
  // warning.
  if (hr == E_ABORT) throw hr;
  if (SUCCEEDED(hr) && packed) return packed;
  warn(L"The result of '" + told(process, &IMdProcessElement::get_Name) +
       L"' is not in the package: its data cannot be packaged.");
  return nullptr;
}

// The name of the toolbox's copy, which has all its tools.
ComPtr<IName> packToolbox(PackageRun& run, const ComPtr<IGPToolbox>& toolbox) {
  ComPtr<IEnumGPTool> tools;
  ComPtr<IName> name;
  const auto copy = packagedToolbox(run, toolbox);  // also of one without tools
  // The tools come from the user's toolbox, and packing each one puts it into the copy that was
  // made before.
  check(toolbox->get_Tools(tools.out()));
  for (const ComPtr<IGPTool>& tool : elementsOf(tools)) packTool(run, tool);
  check(query<IDataset>(copy)->get_FullName(name.out()));
  return name;
}

// The toolboxes of the installation stay, those of the user come along. A file that is gone is named.
ComPtr<IArray> packToolboxes(PackageRun& run, const ComPtr<IArray>& names, const String& document) {
  const auto packed = create<IArray>(CLSID_Array);
  for (const auto& name : elementsOf<IName>(names)) {
    ComPtr<IUnknown> opened;
    // S_FALSE stands for an installed toolbox, which is not opened at all.
    const HRESULT hr = told(name, &IGPInstalledToolbox::get_IsInstalled) ? S_FALSE : name->Open(opened.out());
    const auto toolbox = query<IGPToolbox>(opened);
    // Three outcomes: an installed toolbox keeps its name, an opened one gives the name of its
    // copy, and anything else gives null and leads to the warning below.
    const ComPtr<IName> copy = hr == S_FALSE ? name : toolbox ? packToolbox(run, toolbox) : nullptr;
    if (copy) check(packed->Add(copy.get()));
    if (toolbox || copy) continue;
    BString text;
    check(name->get_NameString(text.out()));
    // What opened but is no toolbox has no failure code of its own, and is reported with E_FAIL.
    warnOfLoss(L"The toolbox '" + FileSystemPath(text.c_str()).GetFile() + L"' of '" +
                   FileSystemPath(document).GetFile() + L"' is not in the package",
               FAILED(hr) ? hr : E_FAIL);
  }
  return packed;
}

// The body goes into memory first, because its size stands in front of it in the stream. The
// document's stream is thus not opened for writing before the whole body has been put together.
void write(StorageFile& file, const ToolboxState& state) {
  ComPtr<IStream> body;
  void* bytes = nullptr;
  ULONG size = 0;
  check(CreateMemoryStream(body.out()));
  file.check(KelStreamWrite(body.get(), kBodyFormat));
  // The texts that read skips are not kept in the state, so the new list of them is empty.
  file.check(KelStreamWrite(body.get(), std::int32_t{0}));  // texts
  writeObjects(file, body.get(), state.toolboxes.get());
  file.check(KelStreamWrite(body.get(), kBodyFormat));
  file.check(KelStreamWrite(body.get(), static_cast<std::uint32_t>(state.block.size())));
  file.check(KelStreamWrite(body.get(), state.block.data(), static_cast<ULONG>(state.block.size())));
  file.check(KelStreamWrite(body.get(), std::int32_t{1}));
  writeObjects(file, body.get(), state.results.get());
  check(query<IMemoryBlob>(body)->ExportToMemory(&bytes, &size));
  const auto stream = file.write(kStream);
  file.check(KelStreamWrite(stream.get(), kFormat));
  file.check(KelStreamWrite(stream.get(), static_cast<std::uint32_t>(size)));
  file.check(KelStreamWrite(stream.get(), bytes, size));
}

}  // namespace

bool readToolboxState(const String& document, ToolboxState& state) {
  // Declared ahead of the file and therefore destroyed after it: it holds for the whole reading.
  const StorageFolder here(FileSystemPath(document).GetPath());
  return read(StorageFile(document, kKind, StorageFile::Use::Read), state);
}

void writeToolboxState(const String& document, const ToolboxState& state) {
  const StorageFolder here(FileSystemPath(document).GetPath());
  StorageFile file(document, kKind, StorageFile::Use::Change);
  write(file, state);
  // Reached only when everything was written; a throw from write skips it.
  file.commit();
}

// Goes through the system's toolbox folders one after the other and collects the names of the
// toolboxes that open.
ComPtr<IArray> installedToolboxes(PackageRun& run) {
  const auto names = create<IArray>(CLSID_Array);
  StringArray folders;
  GeoprocessingUtil::GetSystemToolboxesPaths(folders);
  for (const String& folder : folders) {
    std::vector<std::filesystem::path> files;
    std::error_code missing;
    // With the error code, a folder that cannot be opened gives an iterator already at its end, so
    // it adds nothing and does not throw.
    for (const auto& entry : std::filesystem::directory_iterator(toSystemPath(folder.view()), missing))
      if (entry.path().extension() == ".tbx") files.push_back(entry.path());
    // A directory is listed in no particular order. Sorting makes the order within each folder the
    // same from run to run, while the folders keep theirs.
    std::ranges::sort(files);
    for (const auto& file : files) {
      ComPtr<IUnknown> toolbox;
      ComPtr<IName> name;
      const String path(fromUtf8(file.string()));
      const auto tools = query<IGPUtilitiesData>(run.utilities);
      // A file that does not count as installed, or does not open, is passed over without a
      // warning.
      if (!GeoprocessingUtil::InstalledToolbox(path) || FAILED(tools->OpenToolbox(path, toolbox.out())))
        continue;
      check(query<IDataset>(toolbox)->get_FullName(name.out()));
      check(names->Add(name.get()));
    }
  }
  return names;
}

void packToolboxState(PackageRun& run, const String& source, const String& copy, const WithTools& tools) {
  ToolboxState state;
  // A source without the stream leaves the copy as it is.
  if (!readToolboxState(source, state)) return;
  const LayersOfDocument here(run, *openedMapDocument(source));
  const auto results = create<IArray>(CLSID_Array);
  for (const auto& result : elementsOf<IUnknown>(state.results)) {
    // Without `tools.results` the new list stays empty, and the copy loses the results of the
    // source.
    if (!tools.results) break;
    const auto process = query<IMdProcess>(result);
    // Results of other kinds than IMdProcess go along unchanged. Only a null from packResult drops
    // one.
    const auto packed = process ? query<IUnknown>(packResult(run, process)) : result;
    if (packed) check(results->Add(packed.get()));
  }
  state.toolboxes = tools.toolboxes ? packToolboxes(run, state.toolboxes, copy) : installedToolboxes(run);
  state.results = results;
  // Begins after all packing is done and lasts until the copy is written.
  const TravellingFolder package(run.folders.package());
  writeToolboxState(copy, state);
}

}  // namespace qiro::consolidation
