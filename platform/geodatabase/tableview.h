// A table as others are to see it: some of its fields, under other aliases, and some of its rows. It reads
// the open table and copies nothing; nothing can be changed through it, and nothing else can be reached.
//
//   TableView view;
//   view.fields = {{L"name", L"Name of the place"}};
//   view.where = L"is_public = 1";               // may speak of fields that are not shown
//   const ComPtr<ITable> places = viewOf(*table, view);
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "platform/geodatabase/table.h"
#include "platform/geometry/geometry.h"

namespace qiro {

struct TableView {
  struct Field {
    std::wstring name, alias;  // no alias: the table's
  };
  std::vector<Field> fields;  // names that the table does not have are passed over; it keeps its order
  bool allFields = false;     // also those that are not named
  std::wstring where;
  std::wstring condition;  // of those who see the view: it speaks of its fields alone
  ComPtr<IGeometry> area;  // only shapes that meet it
  // Who reads it may ask what the table itself may be asked: a tool for its user, and no client.
  bool isForOwner = false;

  // What is said of the shapes; what is left out is as in the table.
  std::optional<qiroGeometryType> type;
  std::optional<bool> hasZ, hasM;
  ComPtr<ISpatialReference> reference;  // of a table that does not know its own
};

// Rows that satisfy both; either may be empty. Throws unless each is a condition by itself: "1=1) OR (1=1" would get out
// of the other one.
std::wstring bothConditions(const std::wstring& a, const std::wstring& b);

// The object ids and the shapes are always shown. Throws.
ComPtr<ITable> viewOf(ITable& table, const TableView& view);
bool isViewable(ITable& table);  // only tables of a workspace can be shown in part

// Throws for a condition from outside that asks other tables, or is too much work. What is no condition passes: none
// reads it.
void requireHarmless(const std::wstring& condition);

}  // namespace qiro
