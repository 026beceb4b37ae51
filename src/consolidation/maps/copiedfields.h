// What the fields of a layer are called once its data lies in the package, as those who copied it tell: names
// that the new geodatabase does not take were corrected, and joined tables have other names.
//
//   const CopiedFields fields(run, shownBefore, shownNow);
//   if (const auto name = fields.find(L"lots.OWNER NAME")) …    // {L"lots", L"OWNER_NAME"}
//
// A field that somebody finds counts as used, in the dataset that it belongs to.
#pragma once

#include <functional>
#include <optional>

#include "platform/geodatabase/renamedclause.h"
#include "platform/geodatabase/table.h"
#include "src/consolidation/packagerun.h"

namespace qiro::consolidation {

struct FieldName {
  String table, field;  // the table only where others are joined
  String whole() const { return table.IsEmpty() ? field : table + L"." + field; }
};
struct FieldFinder {
  // Answers the new name of a field; none: it keeps its own.
  std::function<std::optional<FieldName>(const String& name)> field;
  // The tables that queries in conditions read (renamedclause.h); null: they keep their names.
  std::function<RenamedTable(const String& name)> table = nullptr;

  std::optional<FieldName> operator()(const String& name) const { return field(name); }
};

class CopiedFields {
 public:
  // Both are tables as a layer shows them, with the same tables joined in the same order. Either may be null:
  // then no field has a new name.
  CopiedFields(PackageRun& run, ITable* before, ITable* now);

  // The new name of a field, which may be written with or without the name of its table (meantfield.h);
  // nothing for a field that the copy has not.
  std::optional<FieldName> find(const String& name) const;
  // What a server's field is there and a file knows nothing of: "the type 'citext'". Empty for nothing, and where
  // the data stays on its server.
  String lossOf(const String& name) const;
  // For texts: the new name, or the old one where there is none.
  String inText(const String& name) const;
  // A table of the same workspace that a condition reads: it is packed, if it was not. Without a name the one
  // that the condition is about.
  RenamedTable table(const String& name) const;
  FieldFinder finder() const {
    return {[this](const String& name) { return find(name); },
            [this](const String& name) { return table(name); }};
  }
  const ComPtr<IFields>& fieldsNow() const { return fieldsNow_; }  // may be null

 private:
  struct Field {
    FieldName now;  // empty for one that the copy has not
    ComPtr<ITable> owner;
    ComPtr<ITable> source = nullptr;  // and what that calls it
    String sourceName = {};
  };

  PackageRun& run_;
  ComPtr<ITable> firstBefore_, firstNow_;  // of the tables that are joined
  ComPtr<IFields> fieldsBefore_, fieldsNow_;
  std::vector<Field> fields_;  // by the places of those before
};

// Another table of its workspace, as a condition names it; null for none.
ComPtr<ITable> tableBeside(const ComPtr<ITable>& table, const String& name);

}  // namespace qiro::consolidation
