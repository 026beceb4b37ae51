// What a script says when its places have changed.
#include <algorithm>

#include "platform/text/filesystempath.h"
#include "src/consolidation/mentions.h"
#include "src/consolidation/scripts/movedscript.h"
#include "src/consolidation/scripts/program.h"
#include "src/consolidation/warnings.h"

namespace qiro::consolidation {
namespace {

// The line number has to be one of the original script, as that is the file its owner can look
// into.
void warnOfOldPlace(const String& script, const String& path, std::int32_t line) {
  warn(String::formatted(L"The packed copy of '%s' still names '%s' in line %d. Elsewhere that is not there.",
                         script, path, line));
}

}  // namespace

// Collects in `places` what each old text is to become, lets movedScript change the text, and then
// warns of paths of this machine that are still in it. The text comes back unchanged if the script
// is among those that could not be read.
String Program::repointed(const String& script, const String& text) {
  std::map<std::wstring, String> places;
  std::set<std::wstring> told;
  bool namesHome = false;  // by a path that stays
  if (std::ranges::count(needs_->unread, script, &ScriptNeeds::Unread::script) > 0) return text;
  const auto tellOf = [&](const String& path, std::int32_t line) {
    // A path is put into `told` before isOfThisMachine is asked, so it is warned of at most once
    // in a call, however many lines name it.
    if (told.insert(path.str()).second && isOfThisMachine(run_, path))
      warnOfOldPlace(nameOf(script), path, line);
  };
  for (const auto& said : needs_->paths) {
    const String& path = said.path;
    if (script != said.script) continue;
    if (stays(path))
      namesHome |= path == home_;
    else if (const String place = asSeenInPackage(run_, places_[path.str()]); !place.IsEmpty())
      places[path.str()] = place;
    else if (!run_.folders.hold(path))
      tellOf(path, said.line);
  }
  // If a path that stays is the home folder itself, the script goes on to mean that folder, and an
  // entry for it would move it after all.
  if (!namesHome) places[home_.str()] = asSeenInPackage(run_, run_.folders.placeOf(home_));
  const String own = script.EndsWithNoCase(L".pyt") ? run_.folders.placeOf(script) : String();
  // A Python toolbox directly in the release folder needs no entry for "__file__"; one further
  // down does.
  if (!own.IsEmpty() && FileSystemPath(own).GetPath() != run_.folders.release()) {
    places[L"__file__"] = asSeenInPackage(run_, own);
    needFolder(FileSystemPath(own).GetPath());  // no way leads through a folder that is not there
  }
  for (const std::wstring& toolbox : apart_) places[toolbox] = asSeenInPackage(run_, places_[toolbox]);
  if (!apart_.empty()) places[L"__script__"] = script;
  // These come last and replace an entry that has the same key.
  for (const auto& [said, now] : tables_) places[said] = now;
  const MovedScript moved = movedScript(*carrier_, text, places, home_);
  for (const auto& [path, line] : moved.stays) tellOf(path, line);
  // The search through the finished text is left out when something has been told already.
  const Mention mention = told.empty() ? mentionIn(run_, moved.text) : Mention();
  if (!mention.name.IsEmpty())
    tellOf(mention.name,
           mention.line < moved.addedAt + moved.added ? mention.line : mention.line - moved.added);
  return moved.text;
}

}  // namespace qiro::consolidation
