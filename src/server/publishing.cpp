/*
 * Supports the publishing of tools and maps: it finds a tool by name, lists the useful files of a
 * package, tells whether a tool may go to a server, and starts a local server for a map. The four
 * functions work independently of each other and share no changing state. Unpacked packages and
 * written map definitions lie in temporary folders, and the callers get the paths.
 */
#include "qiro/server/publishing.h"

#include <algorithm>
#include <span>

#include "platform/carto/publish.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/dataset.h"
#include "platform/gp/packagereader.h"
#include "platform/os/directorycursor.h"
#include "platform/os/newfolder.h"
#include "platform/text/bstring.h"
#include "platform/text/filesystempath.h"

namespace qiro::GeoprocessingUtil {
namespace {

// Tries the name as it stands, since a tool's own name may hold an underscore, and then without
// the toolbox's alias. With the alias "analysis", "Clip_Analysis" is split at its last underscore,
// position 4; the end matches without regard to case, and "Clip" is opened.
ComPtr<IGPTool> toolIn(IGPToolbox& toolbox, const String& name) {
  ComPtr<IGPTool> tool;
  if (toolbox.OpenTool(name, tool.out()) == S_OK && tool) return tool;
  const int end = name.ReverseFind(L'_');
  BString alias;
  if (end < 0 || FAILED(toolbox.get_Alias(alias.out())) || name.Mid(end + 1).CompareNoCase(alias) != 0)
    return nullptr;
  return toolbox.OpenTool(name.Left(end), tool.out()) == S_OK ? tool : nullptr;
}

struct PackageFiles {
  std::int32_t kind;
  const wchar_t* pattern;
  const wchar_t* without;  // null: none
};
// What a service was published from lies beside its toolbox.
constexpr PackageFiles kPackageFiles[] = {{qiroPackageLayers, L"*.lyr", nullptr},
                                          {qiroPackageMaps, L"*.mxd", nullptr},
                                          {qiroPackageToolboxes, L"*.tbx", L"_sd.tbx"}};
// The order counts: folderToList takes the first of these that exists. Of a package with "v104"
// and "v10" only "v104" is listed.
constexpr const wchar_t* kReleases[] = {L"v105", L"v104", L"v103", L"v101", L"v10"};

String folderToList(const FileSystemPath& root) {
  for (const wchar_t* const release : kReleases) {
    FileSystemPath folder(root);
    folder.AppendFile(release);
    if (folder.IsDirectory()) return folder;
  }
  // A package without such folders has its files at the top.
  return root;
}

struct DesktopTools {
  const wchar_t* toolbox;
  std::span<const wchar_t* const> tools;  // empty: all
};
constexpr const wchar_t* kGraphs[] = {L"MakeGraph", L"SaveGraph"};
constexpr const wchar_t* kMetadata[] = {
    L"QIROTranslator",   L"ExportMetadata",   L"ExportMetadataMultiple",   L"ImportMetadata",
    L"MetadataImporter", L"MDPublisher",      L"SynchronizeMetadata",      L"UpgradeMetadata",
    L"USGSMPTranslator", L"ValidateMetadata", L"ValidateMetadataMultiple", L"XMLSchemaValidator",
    L"XSLTransform"};
constexpr DesktopTools kDesktopTools[] = {{L"Coverage Tools", {}},
                                          {L"Mobile Tools", {}},
                                          {L"Data Management Tools", kGraphs},
                                          {L"Conversion Tools", kMetadata}};

}  // namespace

// The geoprocessor's own search has precedence over the given toolboxes, and among those the first
// with a match wins. So a tool there can be hidden by another of the same name.
HRESULT OpenTool(IGeoProcessorImpl* geoprocessor, IArray* toolboxes, const wchar_t* name, IGPTool** tool) {
  if (!tool) return E_POINTER;
  *tool = nullptr;
  if (!geoprocessor || !toolboxes || !name) return E_POINTER;
  if (geoprocessor->FindTool(name, tool) == S_OK && *tool) return S_OK;
  for (const auto& toolbox : elementsOf<IGPToolbox>(toolboxes)) {
    if (const auto found = toolbox ? toolIn(*toolbox, name) : nullptr) return found.copyTo(tool);
  }
  return reportError(E_FAIL, L"There is no tool '" + std::wstring(name) + L"'.");
}

HRESULT UnpackPackage(const wchar_t* package, IStringArray** files) {
  if (!files) return E_POINTER;
  *files = nullptr;
  const auto reader = create<IPackageReader>(CLSID_PackageReader);
  if (!reader || !package) return E_FAIL;
  std::int32_t kind = 0, mode = 3, count = 0;
  RETURN_IF_FAILED(reader->GetKind(package, &kind));
  // The kind decides which files are listed. One that the table lacks fails here, before anything
  // is unpacked.
  const auto listed = std::ranges::find(kPackageFiles, kind, &PackageFiles::kind);
  if (listed == std::end(kPackageFiles)) return E_FAIL;
  BString root;
  // The null target makes the reader create a temporary folder. It has to outlive this call,
  // because the listed paths lead into it.
  RETURN_IF_FAILED(reader->Unpack(package, nullptr, nullptr, &mode, root.out(), &count));
  return answer([&] {
    const auto list = create<IStringArray>(CLSID_StrArray);
    if (!list) throw E_FAIL;
    for (DirectoryCursor file(folderToList(root.c_str()).view(), listed->pattern); file.Next();) {
      const String path(file.GetPath());
      // The text is sought in the whole path and without regard to case, so a folder's name can
      // exclude a file too.
      if (!listed->without || path.FindNoCase(listed->without) < 0) check(list->Add(path));
    }
    return list.copyTo(files);
  });
}

// Refuses a tool if its name or that of its toolbox cannot be told, and then the tools in
// kDesktopTools. Everything else may be published, so a toolbox that the table does not know
// passes as a whole.
bool CanPublishToServer(IGPTool* tool) {
  ComPtr<IGPToolbox> toolbox;
  BString name, toolboxName;
  if (!tool || FAILED(tool->get_Name(name.out())) || FAILED(tool->get_Toolbox(toolbox.out()))) return false;
  // The result is not checked: after a failure, or for a toolbox that is no dataset, the name
  // stays empty and the next test refuses the tool.
  if (const auto dataset = query<IDataset>(toolbox)) dataset->get_Name(toolboxName.out());
  if (name.IsEmpty() || toolboxName.IsEmpty()) return false;
  // The inner function keeps a reference to the text, so it must not outlive the BString it was
  // made from.
  const auto isNamed = [](const BString& text) {
    return [&text](const wchar_t* other) { return text.CompareNoCase(other) == 0; };
  };
  const auto known = std::ranges::find_if(kDesktopTools, isNamed(toolboxName), &DesktopTools::toolbox);
  if (known == std::end(kDesktopTools)) return true;
  // An empty list bars the whole toolbox: every tool of "Mobile Tools" is refused. Of "Data
  // Management Tools" only the two graph tools are, so "SaveGraph" is refused and "CopyRows"
  // passes.
  return !known->tools.empty() && std::ranges::none_of(known->tools, isNamed(name));
}

// Writes the map to a definition file and lets a new local server start from it; the file must be
// complete before Init gets its path. `server` is set last, so it stays null if any step fails.
HRESULT InitializeLocalMapServer(IMapDocument* document, IMap* map, IMapServer** server, BSTR* definition) {
  if (!document || !map) return E_INVALIDARG;
  if (!server || !definition) return E_POINTER;
  *server = nullptr, *definition = nullptr;
  return answer([&] {
    constexpr std::int32_t plainLines = 0, smoothText = 2;
    const auto writer = create<IMapServiceDefinitionWriter>(CLSID_MapServiceDefinitionWriter);
    BString name;
    if (!writer) throw E_FAIL;
    check(writer->putref_Document(document));
    check(writer->SetAntialiasingOptions(plainLines, smoothText));
    check(document->get_DocumentFilename(name.out()));
    // Another document of the same name must not replace what a running server reads.
    FileSystemPath path(newTemporaryFolder());
    // The file is called after the document: "plan.mxd" leads to "plan.msd", and a document
    // without a file name to "map.msd".
    path.AppendFile(name.IsEmpty() ? String(L"map") : FileSystemPath(name.c_str()).GetFile());
    path.SetExtension(L"msd");
    // Handed out before the file is written, so `definition` can be set although the call fails
    // later.
    check(answerText(path.view(), definition));
    check(writer->CreateMSDFile(map, path));
    const auto made = create<IMapServer>(CLSID_LocalMapServer);
    const auto start = query<ILocalMapServerInit>(made);
    if (!start) throw E_FAIL;
    check(start->Init(path));
    return made.copyTo(server);
  });
}

}  // namespace qiro::GeoprocessingUtil
