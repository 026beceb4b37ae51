// Tables joined to the table of a layer, and relates that lead to other tables.
#pragma once

#include "platform/geodatabase/relationship.h"

namespace qiro {

struct IJoinHost : IUnknown {
  static constexpr GUID iid = "{24E2ADD4-C2F7-458C-B076-1F68EB7ECD97}"_guid;
  // The rows of the relationship's other side stand beside the layer's own; null removes all joins.
  virtual HRESULT AddJoin(IRelationshipClass* relationship, qiroJoinType type) = 0;
};
struct IJoinRemoval : IUnknown {  // serves in place of IJoinHost where both are offered
  static constexpr GUID iid = "{BD18120C-2E84-4A53-AD9A-26F116106663}"_guid;
  virtual HRESULT RemoveJoins(IRelationshipClass* relationship) = 0;  // null for all
};

// The table as it is shown: the outermost join, or the plain table.
struct IDisplayTable : IUnknown {
  static constexpr GUID iid = "{39B2E7EA-0352-4DA0-8DDF-5736F6E88327}"_guid;
  virtual HRESULT get_DisplayTable(ITable** table) = 0;
};

struct IRelateCollection : IUnknown {
  static constexpr GUID iid = "{BD554194-165D-4A4E-A3BF-7BA9BDC7292A}"_guid;
  virtual HRESULT get_RelationshipClasses(IEnumRelationshipClass** relates) = 0;  // may be null
};
struct IRelateEdit : IUnknown {
  static constexpr GUID iid = "{61526E2C-9037-49DD-826F-84AB8A6F4525}"_guid;
  virtual HRESULT RemoveAll() = 0;
  virtual HRESULT AddRelationshipClass(IRelationshipClass* relationship) = 0;
};

}  // namespace qiro
