// Fields that scripts name to tools. Data that goes into a workspace of another kind can have other names for
// them there.
//
//   ScriptFields fields(session);
//   fields.add(L"/town/lots.shp", L"/package/v105/town.gdb/lots");
//   fields.inText(L"\"OWNER-ID\" > 2", *type, false);   // "OWNER_ID" > 2
#pragma once

#include <vector>

#include "platform/gp/datatype.h"
#include "src/consolidation/maps/copiedfields.h"

namespace qiro::consolidation {

class ScriptFields {
 public:
  explicit ScriptFields(Session& session) : session_(session) {}

  // Data that a script names, and its copy.
  void add(const String& path, const String& copy);

  // The text as the package needs it. `type`: of a parameter for fields, conditions or calculations.
  String inText(const String& text, IGPDataType& type, bool isCalculation) const;
  // In rows and cursors nobody knows what a text is for: a warning names the fields that `text` still has.
  void warnOfOldNames(const String& script, const String& text) const;

 private:
  struct Renamed {
    String path, before, now;
  };

  Session& session_;
  std::vector<CopiedFields> data_;
  std::vector<Renamed> renamed_;
};

}  // namespace qiro::consolidation
