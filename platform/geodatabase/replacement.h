// A dataset that makes room for a new one of its name. It gets another name until the new one is whole:
//
//   Replacement roads;
//   RETURN_IF_FAILED(roads.begin(old));       // now called "roads_replaced"
//   … make the new one …
//   roads.keepNew();                          // or roads.bringBack()
//
// A note beside the data tells of it. When the process dies before the end, whoever opens the workspace next
// gives the old data its name back, once nobody has the new data open; what the dead one has made stays as
// "roads_unfinished", unless it is empty.
#pragma once

#include <memory>

#include "platform/com/comptr.h"
#include "platform/text/string.h"

namespace qiro {

struct IDataset;
struct IWorkspace;
class WorkNote;

class Replacement {
 public:
  Replacement();
  Replacement(Replacement&&) noexcept;
  Replacement& operator=(Replacement&&) noexcept;
  ~Replacement();  // leaves everything as it is

  HRESULT begin(IDataset* old);  // a table, feature class or raster
  HRESULT keepNew();             // deletes the old data
  // In place of what was made meanwhile. After a failure, on a full disk say, whoever opens the workspace
  // next tries again.
  HRESULT bringBack();

  const String& otherName() const { return otherName_; }

  // Ends what dead processes have begun.
  static void endAbandoned(IWorkspace* workspace);

 private:
  ComPtr<IWorkspace> workspace_;
  String name_, otherName_;
  std::unique_ptr<WorkNote> note_;  // none where the data ends with the process
};

}  // namespace qiro
