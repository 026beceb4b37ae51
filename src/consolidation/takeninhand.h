// Takes something in hand while it is packed. At the end of the scope all is as it was before.
//
//   const WithinDocument map(run, L"/maps/town.mxd");
//   const WithinToolbox tools(run, L"/tools/Town.tbx");
//   const WithSettings process(run, settings);   // toolboxes/toolsettings.h
#pragma once

#include <utility>

#include "platform/text/filesystempath.h"
#include "src/consolidation/datadecisions.h"
#include "src/consolidation/packagerun.h"

namespace qiro::consolidation {

class TakenInHand {
 public:
  TakenInHand(const TakenInHand&) = delete;
  TakenInHand& operator=(const TakenInHand&) = delete;

 protected:
  explicit TakenInHand(PackageRun& run) : run_(run), before_(run.inHand) {}
  ~TakenInHand() { run_.inHand = std::move(before_); }

  PackageRun& run_;
  InHand before_;
};

// A map or layer file: what it names may be a stranger's choice (privateplaces.h).
class WithinDocument : TakenInHand {
 public:
  WithinDocument(PackageRun& run, const String& document) : TakenInHand(run) {
    run.inHand.documentFolder = FileSystemPath(document).GetPath();
  }

 private:
  const FoundByScript itself_{false};  // whoever has found it: what it names stays with the server
};

// A document that goes along as one of many files, or is the definition of a service.
class KeepingLostLayers : TakenInHand {
 public:
  explicit KeepingLostLayers(PackageRun& run, bool keeps = true) : TakenInHand(run) {
    run.inHand.keepsLostLayers |= keeps;
  }
};

// Something of a toolbox: its texts are read as seen from the toolbox's folder, and what it names may be a
// stranger's choice. What other tools make is not there.
class WithinToolbox : TakenInHand {
 public:
  WithinToolbox(PackageRun& run, const String& toolbox) : TakenInHand(run) {
    run.inHand = {.documentFolder = before_.documentFolder,
                  .keepsLostLayers = before_.keepsLostLayers,
                  .toolboxFolder = FileSystemPath(toolbox).GetPath(),
                  .settings = before_.settings};
  }

 private:
  const FoundByScript itself_{false};
};

}  // namespace qiro::consolidation
