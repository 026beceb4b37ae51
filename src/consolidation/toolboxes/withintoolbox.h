// While something of a toolbox is packed: its texts are read as seen from the toolbox's folder, and what it
// names is a stranger's choice (privateplaces.h).
//
//   const WithinToolbox here(run, L"/tools/Town.tbx");
#pragma once

#include <utility>

#include "platform/text/filesystempath.h"
#include "src/consolidation/packagerun.h"

namespace qiro::consolidation {

// Scripts that are packed meanwhile belong to tools of that toolbox, and what other models make is not there.
class WithinToolbox {
 public:
  WithinToolbox(PackageRun& run, const String& toolbox)
      : tools_(run.tools),
        folder_(std::exchange(tools_.toolboxFolder, FileSystemPath(toolbox).GetPath())),
        made_(std::exchange(tools_.madeHere, {})),
        openVariables_(std::exchange(tools_.openVariables, {})),
        outputPlaces_(std::exchange(tools_.outputPlaces, {})) {}
  ~WithinToolbox() {
    tools_.toolboxFolder = folder_;
    tools_.madeHere = std::move(made_);
    tools_.openVariables = std::move(openVariables_);
    tools_.outputPlaces = std::move(outputPlaces_);
  }
  WithinToolbox(const WithinToolbox&) = delete;
  WithinToolbox& operator=(const WithinToolbox&) = delete;

 private:
  ToolState& tools_;
  const String folder_;
  std::set<std::wstring> made_;
  std::set<String, LessNoCase> openVariables_, outputPlaces_;
};

}  // namespace qiro::consolidation
