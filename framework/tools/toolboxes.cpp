/*
 * Loads the libraries that hold toolboxes and finds tools in the function factories they bring.
 * The first need for factories loads the installed toolboxes and those named in QIRO_TOOLBOXES,
 * once per process; loadToolboxLibrary() adds single ones later and passes them on to programs
 * started from here. What fails in the first load is gathered as sentences in Problems and does
 * not stop the rest, whereas loadToolboxLibrary() answers with the error itself.
 */
#include "framework/tools/toolboxes.h"

#include <cstdlib>
#include <filesystem>
#include <mutex>
#include <unordered_map>

#include "framework/tools/functiontool.h"
#include "platform/com/createinstance.h"
#include "platform/com/errorinfo.h"
#include "platform/com/moreclasses.h"
#include "platform/os/canonicalpath.h"
#include "platform/os/files.h"
#include "platform/os/module.h"
#include "platform/os/process.h"
#include "platform/text/stringarray.h"
#include "platform/text/told.h"

namespace qiro {
namespace {

// What is wrong with the toolboxes, told where a tool is missed.
class Problems {
 public:
  // Each sentence starts with a space, so the text can be put behind another sentence as it is.
  // Nothing is ever taken out again.
  static void add(const std::wstring& sentence) {
    const std::lock_guard lock(mutex_);
    text_ += L" " + sentence;
  }
  static String all() {
    const std::lock_guard lock(mutex_);
    return text_;
  }

 private:
  static inline std::mutex mutex_;
  static inline String text_;
};

// An object begins with the address of its class's functions, which lie in the library.
std::wstring libraryOf(IGPFunctionFactory* factory) {
  return canonicalPath(modulePath(moduleOf(*reinterpret_cast<const void* const*>(factory))));
}

// Takes what is registered now and loads nothing, as lookForTwins() needs it in the middle of
// loading. Callers that want all toolboxes use functionFactories().
FunctionFactories loadedFactories() {
  FunctionFactories factories;
  CategoryMgr category(CATID_GPFunctionFactories);
  for (ComPtr<IGPFunctionFactory> factory; category.CreateNext(IGPFunctionFactory::iid, factory.outVoid());)
    factories.push_back(factory);
  return factories;
}

// Of two toolboxes with one class id the later one alone is there.
void lookForTwins() {
  static std::mutex mutex;
  static std::unordered_map<CLSID, std::wstring> libraries;
  // Made before the lock is taken, so that it is not held while the factories are created.
  const FunctionFactories factories = loadedFactories();
  const std::lock_guard lock(mutex);
  for (const auto& factory : factories) {
    const std::wstring library = libraryOf(factory.get());
    std::wstring& known = libraries[told(factory, &IGPFunctionFactory::get_CLSID)];
    if (!known.empty() && known != library)
      Problems::add(L"The toolboxes '" + known + L"' and '" + library +
                    L"' have one class id, and only the tools of the second are there: give each its own.");
    // Remembers the latest library for the class id. If a.so and then b.so have the same one, the
    // pair is told once: at the next look the known library is b.so already.
    known = library;
  }
}

std::wstring refusalOf(const std::wstring& path, const std::wstring& reason) {
  return L"The toolbox '" + path + L"' cannot be loaded: " + reason;
}

void loadLibrary(const std::filesystem::path& file) {
  std::wstring reason;
  const std::wstring path = fromUtf8(file.string());
  // Files of other kinds in a folder are passed over without a word.
  if (file.extension() == ".so" && !loadModule(path, &reason)) Problems::add(refusalOf(path, reason));
  // After each library and not once at the end: the later twin hides the earlier one, so the
  // earlier must have been noted before.
  lookForTwins();
}

void loadFolder(const std::filesystem::path& folder) {
  std::error_code ignored;
  // A folder that is missing or cannot be read gives no entries and no problem. The order of the
  // entries is not specified.
  for (const auto& entry : std::filesystem::directory_iterator(folder, ignored)) loadLibrary(entry.path());
}

std::filesystem::path installedToolboxes() {
  // The address of a function in this library leads to the library's own file, so the folder is
  // looked for beside it and not beside the running program.
  const auto here = toSystemPath(modulePath(moduleOf(reinterpret_cast<const void*>(&loadToolboxLibrary))));
  return here.parent_path() / "toolboxes";
}

constexpr const char* kToolboxes = "QIRO_TOOLBOXES";

std::wstring namedToolboxes() {
  const char* const places = std::getenv(kToolboxes);
  return fromUtf8(places ? places : "");
}

void loadInstalledToolboxes() {
  // These come first, so a named toolbox with the same class id takes the place of an installed
  // one.
  loadFolder(installedToolboxes());
  // An example is "/my/tools:/other/count.so": every library of the folder, then the single file.
  for (const String& each : DelimitedList(namedToolboxes(), L':')) {
    using std::filesystem::file_type;
    std::error_code ignored;
    const auto place = toSystemPath(each.view());
    const file_type type = std::filesystem::status(place, ignored).type();
    if (type == file_type::not_found)
      Problems::add(L"QIRO_TOOLBOXES names '" + fromUtf8(std::filesystem::absolute(place).string()) +
                    L"', which does not exist.");
    else
      type == file_type::directory ? loadFolder(place) : loadLibrary(place);
  }
}

// Scripts and workers are programs of their own: they find the libraries that this process was told of.
void tellPrograms(const std::wstring& library) {
  static std::mutex mutex;
  // Read from the environment once, at the first call; from then on this copy is what counts.
  static std::wstring all = namedToolboxes();
  const std::lock_guard lock(mutex);
  // The colons on both sides make it a search for whole entries: "/x/a.so" is not found in
  // "/y/x/a.so".
  if ((L":" + all + L":").find(L":" + library + L":") != std::wstring::npos) return;
  all += (all.empty() ? L"" : L":") + library;
  setForPrograms(kToolboxes, all);
}

// While a library is loaded its own objects may look for classes: what is not there yet is not there for them.
void loadToolboxes() {
  static std::once_flag loaded;
  // A second std::call_once on the same flag from within the first would never return. The mark is
  // kept per thread, so the loading thread goes on with what is there, while others wait until
  // loading is done.
  thread_local bool isLoading = false;
  if (isLoading) return;
  isLoading = true;
  std::call_once(loaded, loadInstalledToolboxes);
  isLoading = false;
}
const ClassSource source(&loadToolboxes);

struct ToolName {
  String tool;
  String toolbox;  // empty: any
};
// Both "sample.CountFeatures" and "CountFeatures_sample" give the tool CountFeatures of the
// toolbox sample. A dot goes before an underscore; the first dot counts but the last underscore,
// so "Count_All_sample" gives Count_All. A name that starts with its only separator is not split.
ToolName splitName(const String& name) {
  if (const int dot = name.Find(L'.'); dot > 0) return {name.Mid(dot + 1), name.Left(dot)};
  const int line = name.ReverseFind(L'_');
  return line > 0 ? ToolName{name.Left(line), name.Mid(line + 1)} : ToolName{name, {}};
}

ComPtr<IGPTool> toolIn(IGPFunctionFactory* factory, const String& name) {
  ComPtr<IGPFunction> function;
  // Only S_OK together with a function counts as found; anything else lets the search go on.
  if (factory->GetFunction(name, function.out()) != S_OK || !function) return nullptr;
  return make<FunctionTool>(function, ComPtr<IGPFunctionFactory>(factory));
}

}  // namespace

FunctionFactories functionFactories() {
  loadToolboxes();
  return loadedFactories();
}

HRESULT loadToolboxLibrary(const String& path) {
  std::wstring reason;
  if (!loadModule(path.str(), &reason)) return reportError(E_FAIL, refusalOf(path.str(), reason));
  lookForTwins();
  // Only a library that did load is passed on. Its path is made canonical first, so that two
  // spellings of it add one entry.
  return tellPrograms(canonicalPath(path.view())), S_OK;
}

bool isOfLibrary(IGPFunctionFactory* factory, const String& path) {
  return libraryOf(factory) == canonicalPath(path.view());
}

String userLibraryOf(IGPFunctionFactory* factory) {
  const std::wstring library = libraryOf(factory);
  const auto installed = canonicalPath(fromUtf8(installedToolboxes().string()));
  // Empty for a library that lies directly in the installed folder. Both sides are canonical, so a
  // link on the way there makes no difference.
  return toSystemPath(library).parent_path() == toSystemPath(installed) ? String() : String(library);
}

String toolboxProblems() {
  // Called for the loading alone: before it there would be no problems to tell.
  functionFactories();
  return Problems::all();
}

ComPtr<IGPTool> findTool(const String& name, const FunctionFactories& factories) {
  const ToolName split = splitName(name);
  for (const auto& factory : factories) {
    if (told(factory, &IGPFunctionFactory::get_Alias).CompareNoCase(split.toolbox) != 0) continue;
    if (auto tool = toolIn(factory.get(), split.tool)) return tool;
  }
  // The underscore may belong to the tool's name: "Copy_Rows" is first taken for Copy in a toolbox
  // Rows, and only here looked for as a whole. Names without a toolbox are mostly found here too,
  // in the first factory that has them.
  for (const auto& factory : factories) {
    if (auto tool = toolIn(factory.get(), name)) return tool;
  }
  return nullptr;
}

ComPtr<IGPTool> findTool(const String& name, IGPToolbox* toolbox) {
  ComPtr<IGPTool> tool;
  BString alias;
  const ToolName split = splitName(name);
  // Here the whole name goes first, as the toolbox is given already. The split name is tried only
  // if its toolbox part is this one's alias.
  if (toolbox->OpenTool(name, tool.out()) == S_OK && tool) return tool;
  if (split.toolbox.IsEmpty() || FAILED(toolbox->get_Alias(alias.out())) ||
      split.toolbox.CompareNoCase(alias) != 0)
    return nullptr;
  return toolbox->OpenTool(split.tool, tool.out()) == S_OK ? tool : nullptr;
}

}  // namespace qiro
