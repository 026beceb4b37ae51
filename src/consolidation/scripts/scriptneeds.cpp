/*
 * Has a script read and turns the reader's JSON answer into a ScriptNeeds, one shared result for a
 * script within a package. needsOf looks into the package's store and, on a miss, lets
 * readUntilKnown alternate between reading the script and asking which of the paths it names stay
 * with the server. Those answers go back to the reader as a JSON object of booleans, since they
 * can change what the next reading finds. needsIn does the plain translation from JSON and leaves
 * `stays` empty; readUntilKnown fills that in at its end.
 */
#include "src/consolidation/scripts/scriptneeds.h"

#include <algorithm>

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/gp/carriedscripts.h"
#include "platform/json/textlist.h"
#include "platform/text/filesystempath.h"
#include "src/consolidation/datadecisions.h"
#include "src/consolidation/packagerun.h"

namespace qiro::consolidation {
namespace {

using Line = ScriptNeeds::Line;
using Staying = std::map<std::wstring, bool>;

template <class Item, class Read>
std::vector<Item> listIn(IJSONObject& program, const wchar_t* name, Read&& read) {
  std::vector<Item> items;
  for (const auto& object : objectsIn(arrayIn(&program, name).get())) items.push_back(read(*object));
  return items;
}

Line lineIn(IJSONObject& object, const wchar_t* script = L"script") {
  return {textIn(&object, script), numberIn(&object, L"line")};
}
ScriptNeeds::Named namedIn(IJSONObject& object) { return {lineIn(object), textIn(&object, L"path")}; }

template <class Texts>
Texts wideTextsIn(IJSONObject& program, const wchar_t* name) {
  Texts texts;
  // Inserting at the end suits both containers: a set takes the position as a hint and drops
  // repeats, a vector keeps order and repeats.
  for (const String& text : textsIn(&program, name)) texts.insert(texts.end(), text.str());
  return texts;
}

// With the folders around it, as far as these stay: scripts go up from what they name.
void learnWhetherItStays(PackageRun& run, const String& path, Staying& stays) {
  // Climbs from the path to its parents until a place is already answered or does not stay. If
  // "/data/a/b.shp" stays and "/data/a" does not, the file gets true, the folder gets false, and
  // "/data" is not asked about. A top folder that is its own parent ends the loop too, being in
  // the map by then.
  for (String place = path; !stays.contains(place.str()); place = FileSystemPath(place).GetPath())
    if (!(stays[place.str()] = staysWithServer(run, place))) return;
}

// Answers whether there was more to learn.
bool learnWhatStays(PackageRun& run, const ScriptNeeds& needs, Staying& stays) {
  // The whole maps are compared, not their sizes, because an entry can also turn from true to
  // false.
  const Staying before = stays;
  // False wins whatever the order: an own path overwrites an earlier answer, and
  // learnWhetherItStays leaves an existing entry alone. No answer goes back to true, so
  // readUntilKnown cannot swing between two states.
  for (const auto& said : needs.paths)
    if (said.isOwn)
      stays[said.path.str()] = false;
    else
      learnWhetherItStays(run, said.path, stays);
  // Comes after the paths, so that these folders count as not staying even if the climb has just
  // marked one of them true.
  for (const String& folder : needs.withCode) stays[folder.str()] = false;
  return stays != before;
}

ComPtr<IJSONObject> asObject(const Staying& stays) {
  const auto object = create<IJSONObject>(CLSID_JSONObject);
  for (const auto& [path, isKept] : stays) check(object->AddBoolean(path.c_str(), toVariantBool(isKept)));
  return object;
}

// Only who has read a script knows what it names, and where that stays nothing is looked for: so it is read again, until
// neither it nor its modules say anything new.
ScriptNeeds readUntilKnown(PackageRun& run, const String& home, const String& path, const wchar_t* text) {
  const auto carrier = create<IScriptCarrier>(CLSID_ScriptCarrier);
  const auto read = [&](IJSONObject* staying) {
    ComPtr<IJSONObject> program;
    check(carrier->ReadProgram(path, text, home, VARIANT_FALSE, staying, program.out()));
    return needsIn(*program);
  };
  ScriptNeeds needs = read(nullptr);
  Staying stays, told;
  while (learnWhatStays(run, needs, stays)) {
    // As long as nothing stays, a second reading would be told nothing but "false", so the first
    // one is kept. Once a reading has been given answers this shortcut is closed, since its result
    // rests on them and must be renewed when they change.
    if (told.empty() && std::ranges::none_of(stays, &Staying::value_type::second)) break;
    told = stays;
    needs = read(asObject(told).get());
  }
  // The answers that the last reading worked with; after the early break this is an empty map.
  needs.stays = std::move(told);
  return needs;
}

}  // namespace

ScriptNeeds needsIn(IJSONObject& program) {
  const auto texts = [&](const wchar_t* name) { return textsIn(&program, name); };
  ScriptNeeds needs;
  needs.root = textIn(&program, L"root");
  needs.scripts = texts(L"scripts");
  needs.files = texts(L"files");
  needs.geodatabases = texts(L"geodatabases");
  needs.toolboxes = texts(L"toolboxes");
  needs.unsure = texts(L"unsure");
  needs.tools = texts(L"tools");
  needs.whole = texts(L"whole");
  needs.folders = texts(L"folders");
  needs.writers = texts(L"writers");
  needs.withCode = texts(L"withCode");
  needs.silent = wideTextsIn<std::set<std::wstring>>(program, L"silent");
  needs.words = wideTextsIn<std::set<std::wstring>>(program, L"words");
  needs.patterns = wideTextsIn<std::vector<std::wstring>>(program, L"patterns");
  needs.pieces = numberIn(&program, L"pieces");
  needs.paths = listIn<ScriptNeeds::Said>(program, L"paths", [](IJSONObject& said) {
    return ScriptNeeds::Said{namedIn(said), isTrueIn(&said, L"isOwn")};
  });
  needs.opened = listIn<ScriptNeeds::Opened>(program, L"opened", [](IJSONObject& opened) {
    return ScriptNeeds::Opened{namedIn(opened), isTrueIn(&opened, L"hasHome")};
  });
  needs.unread = listIn<ScriptNeeds::Unread>(program, L"unread", [](IJSONObject& unread) {
    return ScriptNeeds::Unread{lineIn(unread), textIn(&unread, L"reason")};
  });
  // These entries name their place under "file" instead of "script".
  needs.secrets =
      listIn<Line>(program, L"secrets", [](IJSONObject& secret) { return lineIn(secret, L"file"); });
  needs.lost = listIn<ScriptNeeds::Named>(program, L"lost", namedIn);
  needs.inHomes = listIn<ScriptNeeds::Named>(program, L"inHomes", namedIn);
  return needs;
}

std::shared_ptr<const ScriptNeeds> needsOf(PackageRun& run, const String& home, const String& path,
                                           const wchar_t* text) {
  auto& known = run.tools.programs[{home.str(), path.str(), text ? text : L""}];
  // If the reading throws, the entry stays null and the next call tries again. The result is const
  // because its callers share it.
  if (!known) known = std::make_shared<const ScriptNeeds>(readUntilKnown(run, home, path, text));
  return known;
}

}  // namespace qiro::consolidation
