// Scripts on their way to another place, for who copies them. They are read and never run.
#pragma once

#include "platform/gp/scripting.h"
#include "platform/json/json.h"

namespace qiro {

// `home` is the folder of the toolbox that the script belongs to.
struct IScriptCarrier : IUnknown {
  static constexpr GUID iid = "{9B6C2F0E-4A3D-4C55-8E0B-71D8F4A2C6B5}"_guid;
  // What a script needs of the files around it. `text`: of one that its toolbox keeps, else null; `path` is
  // where it lies, or would lie. The answer has `root`, the folder that holds the toolbox and all that the script
  // tells as seen from itself, `pieces`, how many words a name may be put together from, and these arrays:
  // - scripts, files, geodatabases, toolboxes: what its texts name, with the modules that it imports
  // - whole: folders with code; folders: those that have to be there, empty or not
  // - secrets: {file, line} for passwords in scripts and their settings
  // - tools: that it calls, by the names that it says
  // - words, patterns: in small letters, for names of data in the geodatabases
  // - paths: {script, line, path, isOwn} for each whole path that a text says; `isOwn`: as seen from its toolbox
  // - opened: {script, line, path, hasHome} for what only a run names; `hasHome`: among its own files
  // - writers: scripts that write beside what they read
  // - unread: {script, line, reason} for those that Python does not understand
  // - unsure: toolboxes that it may open by what only a run knows
  // - withCode: paths that stay, though modules are found by them alone
  // - silent: modules in `whole` folders that nobody reaches, and that need nothing of the files around them
  // `anywhere`: paths count also when nothing lies there, as those of a server's clients.
  // `stays`: by paths that scripts say, whether the data there stays where it is. Nothing is looked for in it then, but
  // what a script finds from its own place. Null when none does.
  virtual HRESULT ReadProgram(const wchar_t* path, const wchar_t* text, const wchar_t* home,
                              VARIANT_BOOL anywhere, IJSONObject* stays, IJSONObject** program) = 0;
  // The script with other places. `places` has a member for each path: "%packageWorkspace%/roads.shp",
  // "%scratchGDB%/roads", or a whole path; "__file__" stands for the place where a script was that does not lie
  // there any more, "__script__" for where it lies now: then toolboxes among the places change also where the script puts
  // their paths together for AddToolbox,
  // and "public.trees" or "my lands" for a table that has another name now. The answer: `text`; `stays`, {line, path} for what cannot change;
  // and `addedAt` and `added`, the first of the lines that are new, and their number.
  virtual HRESULT Move(const wchar_t* text, IJSONObject* places, const wchar_t* home,
                       IJSONObject** moved) = 0;
  // Where a script leads by itself. The answer has `said`, {line, path} for each whole path that a text says, and
  // `found`: paths that it puts together from its own place.
  virtual HRESULT GetPlaces(const wchar_t* path, IJSONObject** places) = 0;
};
inline constexpr CLSID CLSID_ScriptCarrier = "{9B6C2F0E-4A3D-4C55-8E0B-71D8F4A2C6B6}"_guid;

}  // namespace qiro
