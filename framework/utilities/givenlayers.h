// What the script of a tool is given and no text names: one of two layers with the same name, a layer that no map
// has, or rows that came as a value. Each gets a text of its own, which means it while the script runs, also for the
// scripts of the tools that this one runs.
//
//   GivenLayers given;                        // of the run, within the one whose script started it
//   const GivenLayers::Part part(&given);     // on each thread that works for the script
//   String text = given.textFor(value);
//
// Values that the script holds as objects need no text: they mean their layer by a number. The layers are held as
// long as the script has such a value, or the run lasts.
//
// A process that the script has forked begins with copies of all layers that its parent knows then, whatever names them.
// From then on neither finds what the other selects, makes or ends.
//
// It is also the run within which layers are known that a script or a model makes for itself (knownlayers.h).
#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "platform/com/array.h"
#include "platform/geodatabase/recordset.h"
#include "platform/geodatabase/workspace.h"
#include "platform/gp/travellinglayers.h"
#include "platform/gp/value.h"
#include "platform/text/string.h"

namespace qiro {

class GivenLayers final : public TravellingLayers {
 public:
  enum class Kind { run, application };  // what an application's own script makes known stays

  explicit GivenLayers(Kind kind = Kind::run);
  // Of a process that is forked from the one with these.
  explicit GivenLayers(GivenLayers& parent);
  ~GivenLayers() override;
  GivenLayers(const GivenLayers&) = delete;
  GivenLayers& operator=(const GivenLayers&) = delete;

  // For texts that this process itself writes for what it has, as in the lists of its own script.
  static GivenLayers& ofProcess();

  // A parameter's text means its layer until the run ends. That in a list, which the script never sees, gives way to
  // data that gets the name later.
  enum class Use { asParameter, inList };

  // At the beginning of the run: rows that its caller says by a name are his, wherever the script works when it asks.
  void hear(IArray* parameters);
  // Whether the script means by this name the layer that it was given. Data that has the name where it works goes first when
  // the run has written it or selected in it since. That of the layer itself does so when the script was given all of it, or
  // has deleted the selected rows.
  bool isGiven(const String& name, IGPValue* layer);
  static void noteWritten(const String& path);  // a new table, by the run of this thread
  // What the name of rows means here, for those who work elsewhere.
  static String placeOfRows(const String& name);

  // The value's own text, where that finds the same rows.
  String textFor(const ComPtr<IGPValue>& value, Use use = Use::asParameter);

  // Of the run for which this thread works; 0 for none.
  static std::int32_t numberOfRun();
  static std::int32_t numberOfCaller();
  static bool isWithin(std::int32_t run);  // that one, or one that it has started
  // A layer of the application's map, as this thread has it: itself, or the copy of its forked process.
  static ComPtr<IUnknown> asKnownHere(const ComPtr<IUnknown>& layer);

  // At the end of the run: what its outputs mean is known to whoever started it.
  void handOn(IArray* parameters);

  // The layer or table that the text means for the script of this thread; null for other texts.
  static ComPtr<IUnknown> find(const String& text);

  std::int32_t numberOf(IUnknown* layer) override;
  ComPtr<IUnknown> layerOf(std::int32_t number) override;
  bool takesWords() const override { return true; }
  // The script has no value with the number any more.
  void letGo(std::int32_t number);
  // From now on another process may have some, too.
  void keepAll();

  class Part {
   public:
    explicit Part(GivenLayers* given);
    ~Part();
    Part(const Part&) = delete;
    Part& operator=(const Part&) = delete;

   private:
    GivenLayers* const before_;
  };

 private:
  GivenLayers(GivenLayers* outer, std::int32_t number);
  struct Named {
    String text;
    ComPtr<IUnknown> object;
    Use use;
    ComPtr<IUnknown> known;  // the layer of the value, where the object is a copy with other rows
  };
  template <class Condition>
  std::vector<Named> named(Condition condition);
  ComPtr<IUnknown> ownOf(const ComPtr<IUnknown>& layerOfParent);
  void copyAllOf(GivenLayers& given);
  static bool isTaken(const Named& layer);
  String add(const ComPtr<IUnknown>& object, const String& name, Use use, const ComPtr<IUnknown>& known);
  String textOfOne(const ComPtr<IGPValue>& value, const String& text, Use use);  // that is no list
  void letGoOfListed();
  String keep(const ComPtr<IRecordSet>& rows);
  ComPtr<IGPValue> withKeptRows(IGPValue* output);

  const bool isOfFork_ = false;
  GivenLayers* const outer_;  // null for a forked process: it has copies of all
  const std::int32_t number_;
  std::mutex mutex_;
  std::vector<Named> objects_;
  std::map<std::wstring, String> said_;            // by the caller: names of rows, and their places
  std::map<std::wstring, ComPtr<IGPValue>> told_;  // to the script: layers and rows, by their own names
  struct Written {
    std::shared_ptr<Written> outer;  // of the run that has started this one
    std::mutex mutex;
    std::set<std::wstring> places;
  };
  const std::shared_ptr<Written> written_;  // a forked process writes for the run of its parent
  std::vector<std::pair<std::int32_t, ComPtr<IUnknown>>> sent_;
  bool keepsAll_ = false;
  struct Copied {
    ComPtr<IUnknown> ofParent, own;
  };
  std::vector<Copied> copies_;  // of a forked process
  struct Kept {
    ComPtr<IRecordSet> rows;
    ComPtr<IDataset> table;  // in memory, until the run has ended
    String path;
  };
  std::vector<Kept> kept_;
};

}  // namespace qiro
