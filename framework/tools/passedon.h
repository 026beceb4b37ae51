// Data that a step of a model has made for a later one, and that nobody has named: it goes with the outermost run, where nobody
// can miss it. So it is where all steps that have run did nothing but make new data, or select rows; else all stays.
//
//   PassedOn data;                 // of the outermost run, for all within
//   data.add(place);               // right behind the step that has made it there
//   data.mark(place, isRead);      // a step has made it or handed it on: for a later one?
//   data.leave(place);             // somebody's layer shows it from now on
//   data.remove();                 // at the end
//   data.left();                   // paths of what is still there
#pragma once

#include <set>
#include <vector>

#include "framework/tools/leftdata.h"
#include "platform/com/array.h"
#include "platform/gp/result.h"

namespace qiro {

// Of parameters: none that might lead to other data, as a layer, a text or a folder does.
bool haveOnlyPlainOutputs(IArray* parameters);
// Nobody knows what scripts and services do, also when they fail.
bool mayDoAnything(const ComPtr<IMdProcess>& step);
// Of another one that has succeeded: without outputs it has done something else, and data that it hands on was there before. A
// layer is none. Inner models have steps of their own to ask. What a tool has changed that fails, the run knows (ChangedTables).
bool makesOnlyNewData(const ComPtr<IMdProcess>& step);

class PassedOn {
 public:
  void add(const Place& place);
  template <class Test>
  void mark(const Place& place, const Test& isRead) {
    for (Made& made : made_)
      if (made.data.place() == place) made.isRead = isRead();
  }
  void leave(const Place& place);
  // Others who write elsewhere in the geodatabase are mostly done in a moment. What is in use for longer stays.
  void remove() const;
  std::set<std::wstring> left() const;

 private:
  struct Made {
    LeftData data;
    bool isRead = false;
  };
  std::vector<Made> made_;
};

}  // namespace qiro
