// What was copied, where its copy is, and what its fields are called there: whoever uses a dataset gets the
// one copy that was made for it. Where a dataset lies tells it apart, not how it is named. What is made of
// tables lies nowhere: it is told apart by the way it is made.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "platform/com/array.h"
#include "platform/geodatabase/datasetcopy.h"
#include "platform/geodatabase/place.h"

namespace qiro::consolidation {

// Points of a table and joins. They have names that a dataset, or others made of the same table, may have too.
bool isMadeOfTables(IName* source);

class CopiedDatasets {
 public:
  // The first copy of a source stays. `source`: its name as the user of the package will be told.
  void add(IName* source, IName* copy);
  ComPtr<IName> copyOf(IName* source) const;  // null for none

  // What the copying of a source has told of its fields.
  void addFields(IName* source, NamesInCopy fields);
  const NamesInCopy* fieldsOf(IName* source) const;  // null where all names stay, as those of files do

  bool isEmpty() const { return pairs_.empty(); }

  // New lists, position by position.
  ComPtr<IArray> sources() const;
  ComPtr<IArray> copies() const;
  void clear() { *this = {}; }

 private:
  struct Pair {
    ComPtr<IName> source, copy;
  };
  ComPtr<IArray> list(ComPtr<IName> Pair::*name) const;

  std::wstring keyOf(IName* source) const;  // empty for what was never seen, and for what lies nowhere
  std::wstring newKeyOf(IName* source);

  std::vector<ComPtr<IName>> made_;  // of tables
  std::vector<Pair> pairs_;
  std::map<std::wstring, std::size_t> bySource_;
  std::map<std::wstring, NamesInCopy> fields_;
};

}  // namespace qiro::consolidation
