// What the script of a tool is given and no text names: one of two layers with the same name, a layer that no map
// has, or rows that came as a value. Each gets a text of its own, which means it while the script runs.
//
//   GivenLayers given;                        // of the run
//   const GivenLayers::Part part(&given);     // on each thread that works for the script
//   String text = given.textFor(value);
#pragma once

#include <mutex>
#include <utility>
#include <vector>

#include "platform/geodatabase/recordset.h"
#include "platform/geodatabase/workspace.h"
#include "platform/gp/value.h"
#include "platform/text/string.h"

namespace qiro {

class GivenLayers {
 public:
  ~GivenLayers();

  // The value's own text, where that finds the same rows.
  String textFor(const ComPtr<IGPValue>& value);

  // The layer or table that the text means for the script of this thread; null for other texts.
  static ComPtr<IUnknown> find(const String& text);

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
  String add(const ComPtr<IUnknown>& object, const String& name);
  String keep(const ComPtr<IRecordSet>& rows);

  std::mutex mutex_;
  std::vector<std::pair<String, ComPtr<IUnknown>>> objects_;
  struct Kept {
    ComPtr<IRecordSet> rows;
    ComPtr<IDataset> table;  // in memory, until the run has ended
    String path;
  };
  std::vector<Kept> kept_;
};

}  // namespace qiro
