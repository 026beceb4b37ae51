// The tools that a script calls, and what it gives them: which of its texts are data, and which are made or
// changed.
//
//   CalledTools tools(L"/tools/count.py");
//   tools.addToolbox(L"Town.tbx");
//   if (tools.changes(L"CalculateField", 0)) …
#pragma once

#include <map>

#include "platform/com/array.h"
#include "platform/gp/geoprocessor.h"
#include "platform/gp/utilities.h"
#include "platform/json/json.h"
#include "platform/text/string.h"

namespace qiro {

// The installed ones, and those of the toolbox files that the script names. Arguments are counted from 0.
class CalledTools {
 public:
  explicit CalledTools(const String& script);

  void addToolbox(const String& path);
  // As seen from the toolbox whose tool the script is: it lies beside the script, or above its folder.
  void addToolboxOfPackage(const String& path);

  // Members of the geoprocessor are called like tools, and are none.
  static bool isTool(const String& name);
  static bool reads(const String& member);
  // Where they look for a free name, for data that the script makes.
  static bool takesScratchPlace(const String& member, std::int32_t argument);
  // Its first argument is the folder for it.
  static bool makesDatabase(const String& tool);

  // Whether a call leaves it to the tool where an output goes.
  bool makesUnnamed(const String& tool, std::int32_t arguments);
  // Tools hand on what they have changed: as an output that nobody names, and that depends on that input.
  bool changes(const String& tool, std::int32_t argument);

  // Which argument is meant; it may be given by the name of its parameter. Behind all others for a name that no
  // tool knows.
  std::int32_t argumentOf(IJSONObject& use);
  // Null when the tool is not here, or takes fewer arguments.
  ComPtr<IGPParameter> parameterOf(const String& tool, std::int32_t argument);

 private:
  bool isDerivedData(IGPParameter& parameter) const;
  void add(const String& full);

  const String folder_;
  const ComPtr<IGeoProcessorImpl> geoprocessor_;
  const ComPtr<IGPUtilities> utilities_;
  std::map<String, ComPtr<IArray>, LessNoCase> parameters_;
};

}  // namespace qiro
