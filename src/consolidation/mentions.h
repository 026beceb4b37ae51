// What texts on their way into a package say of this machine: files and folders that are here alone, its
// name, who uses it. Conditions, help and comments go along as they are, and a warning names what stands in
// them.
#pragma once

#include "src/consolidation/packagerun.h"

namespace qiro::consolidation {

// Whether a path leads to something that is here, or could be made here, and not on every machine.
bool isOfThisMachine(PackageRun& run, const String& path);

// The first such path in a text; empty for none.
String pathOfThisMachineIn(PackageRun& run, const std::wstring& text);

struct Mention {
  String name;            // empty for none
  std::int32_t line = 0;  // where it stands in the text
};
// The names of the machine and its user are told once in a run.
Mention mentionIn(PackageRun& run, const std::wstring& text);

// `what` says which text it is: "The help 'roads.html'".
void warnOfMention(PackageRun& run, const String& what, const std::wstring& text);
// Of a file that was copied: help, settings, lists of data.
void warnOfMentionsIn(PackageRun& run, const String& file);

}  // namespace qiro::consolidation
