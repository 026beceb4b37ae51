// A dataset that steps aside for a new one of its name, until the new one counts:
//
//   Replacement roads;
//   RETURN_IF_FAILED(roads.begin(old));       // nobody finds it now
//   … make the new one …
//   roads.keepNew();                          // or roads.bringBack()
//
// When the process dies before the end, whoever opens the workspace next, or makes a table in it, gives the
// old data its name back. In geodatabases a row tells of it and all happens in transactions; files of folders
// wait in a hidden folder (platform/os/asidefiles.h). As long as the process works on it, the place is its
// own: others who want to replace the same data wait for a while and are refused then.
#pragma once

#include <functional>
#include <memory>
#include <string_view>
#include <vector>

#include "platform/com/comptr.h"
#include "platform/os/tidying.h"
#include "platform/text/string.h"

namespace qiro {

struct IDataset;
struct IWorkspace;
class Place;

class Replacement {
 public:
  Replacement();
  Replacement(Replacement&&) noexcept;
  Replacement& operator=(Replacement&&) noexcept;
  ~Replacement();  // without an end whoever comes next brings the old data back

  // A table, feature class or raster. On a server a finished table (`draft`) can take its name in the same
  // step.
  HRESULT begin(IDataset* old, const String& draft = {});
  // Before new files come to the folder in place of old ones, the main one first: they may have other letters.
  void awaitFiles(const std::vector<std::string>& files);
  // What lies in that place of a folder: it is found by its files, not by opening them, so damaged data steps aside like
  // any other.
  void beginAt(const Place& place);
  void beginEmpty(const Place& place);  // nothing lay there: what does goes instead of coming back
  // Nothing lies there yet, and nobody else may replace what comes. Only a table that this thread makes there
  // goes: other programs may be quicker.
  void beginAwaited(const Place& place);
  // For a table on a server, over what lies there or nothing: until the end the name means a draft to this process
  // and those that help it, and others go on with the old table.
  void beginDraft(const Place& place, bool mayReplace);
  static bool isDraftOverOld(const Place& place);  // also when it is still to be made
  // The same for a whole geodatabase: what is written to it from now on, by this thread, is kept or undone.
  // Others wait for that with their changes, so it is for work that needs nobody else.
  HRESULT beginAll(IWorkspace* workspace, const String& name);
  // The same, as soon as nobody else works on what lies in the place.
  HRESULT beginAllAt(const Place& place);
  // After beginAll: others who want to put something in the place of the name wait until its end.
  HRESULT claimName();

  // The new data counts, and the old goes. After a failure nothing has changed.
  HRESULT keepNew();
  // The same for all of a run, the latest last. In one geodatabase or folder all of them count, or none does.
  // What could not be kept stays in the list; `stays` hears the names of old data that could not be deleted.
  static HRESULT keepAll(std::vector<Replacement>& all, const std::function<void(const String&)>& stays);
  HRESULT bringBack();  // in place of what was made meanwhile; others' data stays, see `name`
  HRESULT giveUp();     // nothing was made: all is as before
  bool isNewAt(const Place& place) const;  // where nothing lay

  const String& name() const { return name_; }  // another one when others had it as the old data came back

  // Whether this thread replaces what lay in that place of a folder, and what else lies there is called so in
  // other letters alone: it stays.
  static bool isNamesake(const Place& place);
  // Ends what dead processes have begun.
  static void endAbandoned(IWorkspace* workspace, Tidying tidying);
  // What this process writes to the table there belongs to the run of another one, which it helps, as long as
  // somebody has the answer.
  static std::shared_ptr<void> helpWith(const Place& place);
  // What a dead process has begun there, its helpers have finished: it counts. For them, with the table open.
  static void keepAbandoned(const Place& place);
  // A table or raster was made: if it takes the place of what stepped aside, it goes when that comes back.
  static void tableMade(IWorkspace* workspace, std::wstring_view name);
  static void tableRenamed(IWorkspace* workspace, std::wstring_view before, std::wstring_view name);
  static void tableGone(IWorkspace* workspace, std::wstring_view name);
  static void tableArrived(IUnknown* table);                 // the same for who has it in hand
  static std::wstring newName(std::wstring_view beginning);  // that nobody else has
  // Names of datasets that wait aside: no list shows them.
  static bool isAside(std::wstring_view name);

 private:
  class Old;
  class InDatabase;
  class InFolder;
  class InTransaction;
  class Nothing;
  class Draft;
  static void decide(const std::vector<Old*>& together);

  String name_;
  std::unique_ptr<Old> old_;
};

// The run of a tool on this thread, which decides at its end about all that it has replaced. Whoever makes a
// dataset of a name that is taken hands it the old one.
class ReplacingRun {
 public:
  static ReplacingRun* current();  // null outside of a run
  HRESULT setAside(IDataset* old);
  virtual void add(Replacement replacement) = 0;
  // The run cannot succeed any more, whatever it says at its end.
  virtual void refuse(const std::wstring& why) = 0;
  // What lies there by now may have been made since somebody looked.
  virtual bool mayReplace(const Place& place) const = 0;

 protected:
  ~ReplacingRun() = default;
  static void setCurrent(ReplacingRun* run);
};

}  // namespace qiro
