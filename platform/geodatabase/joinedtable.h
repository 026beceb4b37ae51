// Tables that have the rows of another one beside their own.
//
//   ComPtr<ITable> joined;
//   RETURN_IF_FAILED(joinTables(lots, lotsAndOwners, qiroLeftOuterJoin, joined.out()));
//   lots → ID, OWNER          joined → lots.ID, lots.OWNER, owners.ID, owners.NAME
//
// The relationship says by which fields; its other side is the table joined in. Each row of the first table
// comes once, with its first partner, and keeps its object id. A joined table is read like any other and
// never written. It answers IRelQueryTable and IRelQueryTableInfo; its name (IJoinedName) can be stored.
#pragma once

#include <vector>

#include "platform/geodatabase/relationship.h"
#include "platform/text/string.h"

namespace qiro {

struct IName;

HRESULT joinTables(ITable* source, IRelationshipClass* relationship, qiroJoinType type, ITable** joined);

// Where the fields of a joined table come from; of any other table they are its own.
struct FieldOrigin {
  ComPtr<ITable> table;
  String field;
  std::size_t place = 0;  // of the table, from left to right: a join may have one twice
};
std::vector<FieldOrigin> originsOfFields(ITable* table);  // by their places
// What its own table calls a field of a join, which has that table's name in front: "Haus.Nr" for "lots.Haus.Nr". Empty
// for all others.
String nameInOwnTable(IField* field);
// A field as a join will have it.
ComPtr<IField> fieldInJoin(IField* field, const String& table);
// The table that rows are written to and named after: where all joins begin; a plain table itself. Null for what is
// no table.
ComPtr<ITable> firstTableOf(IUnknown* shown);
// The tables that a join is made of, from left to right; a plain table is its own.
std::vector<ComPtr<ITable>> tablesIn(const ComPtr<ITable>& shown);

// A relationship as it is stored: by the names of its tables and fields. One side may be left open: it is the
// table that whoever keeps the relationship has at hand.
struct KeptRelationship {
  String name, originKey, destinationKey, forwardLabel, backwardLabel;
  qiroRelCardinality cardinality = qiroRelCardinalityOneToMany;
  ComPtr<IName> origin, destination;  // null for the open side

  KeptRelationship() = default;
  explicit KeptRelationship(IRelationshipClass& relationship);
  KeptRelationship(const KeptRelationship& other);  // whoever moves a copy changes its names in place
  KeptRelationship(KeptRelationship&&) = default;
  KeptRelationship& operator=(KeptRelationship other) noexcept;

  bool leavesOpen(IObjectClass* side);                 // whether one of its sides is this table
  ComPtr<IRelationshipClass> open(ITable* own) const;  // throws where a table or field is missing
  HRESULT save(IStream* stream) const;
  HRESULT load(IStream* stream);
  friend bool operator==(const KeptRelationship& a, const KeptRelationship& b);
};

// IJoinedName, IDatasetName, IName, IClone, IPersistStream
inline constexpr CLSID CLSID_JoinedTableName = "{3B1E0B52-6B0F-4A73-9C55-1D2A60C2B601}"_guid;

}  // namespace qiro
