// What the fields of a layer are called once its data lies in the package: names that the new geodatabase
// does not take were corrected, and joined tables have other names.
//
//   const CopiedFields fields(session, shownBefore, shownNow);
//   if (const auto name = fields.find(L"lots.OWNER NAME")) …    // {L"lots", L"OWNER_NAME"}
//
// A field that somebody finds counts as used, in the dataset that it belongs to.
#pragma once

#include <functional>
#include <optional>

#include "platform/geodatabase/table.h"
#include "src/consolidation/session.h"

namespace qiro::consolidation {

struct FieldName {
  String table, field;  // the table only where others are joined
  String whole() const { return table.IsEmpty() ? field : table + L"." + field; }
};
// Answers the new name of a field; none: it keeps its own.
using FieldFinder = std::function<std::optional<FieldName>(const String& name)>;

class CopiedFields {
 public:
  // Both are tables as a layer shows them, with the same tables joined in the same order. Either may be null:
  // then no field has a new name.
  CopiedFields(Session& session, ITable* before, ITable* now);

  // The new name of a field, which may be written with or without the name of its table; nothing for a field
  // that the copy has not.
  std::optional<FieldName> find(const String& name) const;
  // For texts: the new name, or the old one where there is none.
  String inText(const String& name) const;
  FieldFinder finder() const {
    return [this](const String& name) { return find(name); };
  }
  const ComPtr<IFields>& fieldsNow() const { return fieldsNow_; }  // may be null

 private:
  struct Field {
    String before;
    FieldName now;
    ComPtr<ITable> owner;
  };
  const Field* fieldCalled(const String& name) const;

  Session& session_;
  std::vector<Field> fields_;
  ComPtr<IFields> fieldsNow_;
};

// The tables that a join is made of, from left to right; a plain table is its own.
std::vector<ComPtr<ITable>> tablesIn(const ComPtr<ITable>& shown);

}  // namespace qiro::consolidation
