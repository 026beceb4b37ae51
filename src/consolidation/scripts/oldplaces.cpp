/*
 * Takes folders of this machine out of a script's packed text once its data has been given new
 * places, and warns of those that must stay. The findings from before tell whether there is
 * anything to look for. If so, the text is parsed afresh, folders that have become unread are
 * replaced, and the function calls itself with the rebuilt text until a round changes nothing.
 * Only that last round warns, so no warning names a folder that a later round would have removed.
 */
#include "src/consolidation/scripts/oldplaces.h"

#include <algorithm>
#include <set>
#include <vector>

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/gp/scripting.h"
#include "platform/os/files.h"
#include "platform/text/catalogpath.h"
#include "platform/text/filesystempath.h"
#include "src/consolidation/mentions.h"
#include "src/utilities/report.h"

namespace qiro::consolidation {
namespace {

// A finding with any one of these flags is not taken for a path, even if its text is absolute,
// such as the file of an imported module.
constexpr auto kNoPaths = qiroScriptFindingImport | qiroScriptFindingTool | qiroScriptFindingToolbox;

struct Said {
  explicit Said(IScriptFinding& finding) {
    BString own, value;
    std::int32_t length = 0;
    check(finding.get_Text(own.out()));
    check(finding.get_Length(&length));
    check(finding.get_Line(&line));
    check(finding.get_Flags(&flags));
    check(finding.get_NewValue(value.out()));
    text = own.c_str();
    // A whole path that takes its place is one of this machine, too.
    isReplaced = !value.IsEmpty() && FileSystemPath(value.c_str()).IsRelative();
    isPath = length != -1 && !(flags & kNoPaths) && !text.IsEmpty() && !FileSystemPath(text).IsRelative();
  }
  // With several bits in `flag`, one that is set is enough.
  bool is(std::int32_t flag) const { return flags & flag; }

  String text;
  std::int32_t line = 0, flags = 0;
  bool isPath = false;  // a whole one, that stands in the script
  bool isReplaced = false;
};

// "sys.path[0]" is where the script lies, also elsewhere.
bool isOwnPlace(const Said& said, const String& script) {
  return said.is(qiroScriptFindingJoined) && said.is(qiroScriptFindingWorkspace) &&
         FileSystemPath(script).GetPath() == said.text;
}

void warnOf(const String& script, const String& place, std::int32_t line) {
  warn(String::formatted(L"The packed copy of '%s' still names '%s' in line %d. Elsewhere that is not there.",
                         script, place, line));
}
void warnOfBeginning(const String& script, const String& place, std::int32_t line) {
  warn(
      String::formatted(L"'%s' puts together in line %d what it reads from '%s'. That does not come along, "
                        L"unless the script names it somewhere as a whole.",
                        script, line, place));
}

// In comments, and in texts that are no paths as a whole.
void warnOfMentions(Session& session, const String& path, const std::wstring& text) {
  if (const Mention mention = mentionIn(session, text); !mention.name.IsEmpty())
    warnOf(path, mention.name, mention.line);
}

}  // namespace

String withoutOldPlaces(Session& session, const String& path, IArray& before, const String& text) {
  std::set<std::wstring> unread, told, paths, replaced;
  bool isChanged = false;
  for (const auto& finding : elementsOf<IScriptFinding>(&before)) {
    const Said said(*finding);
    if (said.isPath) paths.insert(said.text.str());
    if (said.isReplaced) replaced.insert(said.text.str());
    if (said.is(qiroScriptFindingUnread)) unread.insert(said.text.str());
  }
  const bool mayHavePlaces = std::ranges::any_of(paths, [&](const std::wstring& place) {
    return !replaced.contains(place) && isOfThisMachine(session, place);
  });
  // `before` settles this without a second parse: each path in it either has a relative value in
  // its place or is not of this machine.
  if (!mayHavePlaces) return warnOfMentions(session, path, text.str()), text;

  const auto parser = create<IScriptParser>(CLSID_ScriptParser);
  ComPtr<IArray> findings;
  BString changed;
  check(parser->Parse(path, text, VARIANT_FALSE, nullptr, findings.out()));
  std::vector<Said> left;
  for (const auto& finding : elementsOf<IScriptFinding>(findings)) {
    const Said said(*finding);
    if (!said.isPath || isOwnPlace(said, path) || !isOfThisMachine(session, said.text)) continue;
    // A folder goes only if it is unread now and was not unread in `before`, as it was then read
    // for the data that has moved. One that was unread from the start is the script's own affair
    // and stays, with a warning, as does one that is still read.
    if (!said.is(qiroScriptFindingUnread) || unread.contains(said.text.str())) {
      left.push_back(said);
    } else {
      check(finding->put_NewValue(L"tovask.env.packageWorkspace"));
      isChanged = true;
    }
  }
  if (isChanged) check(parser->RebuildText(text, findings.get(), changed.out()));
  // `before` is handed on unchanged, so each round compares with the first state of the script.
  // The comparison of the texts ends the rounds: a rebuild that gave the same text would otherwise
  // lead to the same findings and the same call without end.
  if (isChanged && text != changed.c_str())  // what was read for these alone is read no longer
    return withoutOldPlaces(session, path, before, changed.c_str());
  for (const Said& said : left)
    if (told.insert(said.text.str()).second)
      (said.is(qiroScriptFindingBegins) ? warnOfBeginning : warnOf)(path, said.text, said.line);
  if (told.empty()) warnOfMentions(session, path, text.str());
  return text;
}

}  // namespace qiro::consolidation
