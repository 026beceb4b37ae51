// The rows that a run selects in layers. Whoever else selects there meanwhile, as in an open map, does so for himself.
//
//   const SelectedRows selected({{layer}});    // from here on: by this thread, and by all that work for it
//   … run the tool …
//   selected.now();                            // the layers, with the rows that were selected last
#pragma once

#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "platform/com/caller.h"
#include "platform/com/comptr.h"
#include "platform/geodatabase/selection.h"

namespace qiro {

class SelectedRows {
 public:
  struct InLayer {
    ComPtr<IUnknown> layer;
    std::optional<ComPtr<IFIDSet>> rows = {};  // null for all, when the selection was ended
    bool isTaken = false;                      // by the run, which has asked for more than its rows
  };
  explicit SelectedRows(std::vector<InLayer> layers);

  std::vector<InLayer> now() const;
  // A program may let its user select on the thread that runs a tool: that counts for no tool that only reads there.
  static void take(IUnknown* layer);
  static void note(IUnknown* layer);  // by the layer, which has others selected
  static void note(const InLayer& selected);

  struct Record {
    std::mutex mutex;
    std::vector<InLayer> layers;
  };

 private:
  const std::shared_ptr<Record> record_;
  const OfCaller<Record>::Scope scope_;
};

}  // namespace qiro
