// What tools say of fields: conditions, calculations, names and mappings. In the package data can have other
// names for its fields, and each text follows the data that its parameter depends on.
//
//   FieldTexts texts(run, process);  // while the values name the old data
//   …                                // they are packed
//   texts.takeOver();
#pragma once

#include <functional>

#include "platform/geodatabase/table.h"
#include "platform/gp/fieldvalues.h"
#include "platform/gp/result.h"
#include "src/consolidation/packagerun.h"

namespace qiro::consolidation {

// Goes through the fields of tables that the fields of a mapping are made from.
using InputWork = std::function<void(IGPFieldMap& map, std::int32_t input)>;
void forEachInput(IGPFieldMapping& mapping, const InputWork& work);

// Each input of a mapping names its own table, which is packed too.
void packMapping(PackageRun& run, IGPFieldMapping& mapping);

class FieldTexts {
 public:
  FieldTexts(PackageRun& run, IMdProcess& process);
  FieldTexts(PackageRun& run, IArray& parameters);  // of a tool, with their defaults
  void takeOver();
  // What else the parameter may be given: a task presets it, or lets its user choose. Once the data is packed.
  ComPtr<IGPValue> follow(IGPParameter& parameter, const ComPtr<IGPValue>& value) const;

 private:
  using Tables = std::vector<ComPtr<ITable>>;
  struct Text {
    String parameter;
    // Whose fields it names, once for each cell of a table of values; null for what is no table.
    std::vector<Tables> tables;
  };
  ComPtr<IArray> parameters() const;
  void add(IArray& parameters);
  void takeOver(const Text& text, IArray& parameters, IGPParameter& parameter);
  void rename(IGPValue& value, IGPDataType* type, const Tables& before, const Tables& now) const;
  bool isCalculation() const;  // these say fields otherwise than conditions do

  PackageRun& run_;
  const ComPtr<IMdProcess> process_;
  const ComPtr<IArray> ofTool_;
  std::vector<Text> texts_;
};

// Records what the values need of their data (maps/needs.h). So do the constructors above.
inline void recordNeedsOf(PackageRun& run, IArray& parameters) { FieldTexts(run, parameters); }

}  // namespace qiro::consolidation
