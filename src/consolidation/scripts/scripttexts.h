// What the texts of a script mean. A script sets a workspace and then names data without a folder, so the
// same text means different data in different scripts.
//
//   ScriptPlaces places{.folder = L"/tools"};
//   for (const String& path : pathsIn(run, places, {.text = L"roads.shp"})) …   // "/tools/roads.shp"
#pragma once

#include "platform/gp/datatype.h"
#include "platform/text/stringarray.h"
#include "src/consolidation/packagerun.h"

namespace qiro::consolidation {

// Where names without a folder are looked for, in this order.
struct ScriptPlaces {
  String workspace, scratch;  // as the script has set them so far
  String folder;              // of the script
};

struct ScriptText {
  String text;
  bool isOutput = false;               // of the tool that it is given to
  ComPtr<IGPDataType> type = nullptr;  // of the tool's parameter; null when nobody knows
};

// Each path that a text names: the cells of tables one by one. Outputs lead into the scratch places, where
// the package's tools write. A text that names no data is handed out as it is.
StringArray pathsIn(const PackageRun& run, const ScriptPlaces& places, const ScriptText& text);

// The data that a text names, by its whole path; empty for none.
String dataPath(const PackageRun& run, const ScriptPlaces& places, const String& text);

// Scripts of packages name data by an expression, as seen from their toolbox's folder: the path that it
// stands for. Other texts mean themselves.
String textMeant(const String& text, const String& toolboxFolder);

}  // namespace qiro::consolidation
