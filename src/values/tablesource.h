// What feature layer values and table view values share: a where clause, a set of ids, the fields that
// are seen, and the element as it came, before fields were hidden or renamed.
#pragma once

#include <functional>

#include "platform/gp/layervalues.h"
#include "platform/gp/utilities.h"
#include "platform/text/objectstream.h"
#include "platform/xml/xmlserialize.h"

namespace qiro {

class TableSource {
 public:
  String whereClause;
  ComPtr<IFIDSet> ids;
  ComPtr<IGPFieldInfo> fieldInfo;
  ComPtr<IDataElement> original;

  // The element as the field info shows it: a copy without its hidden fields, the others under their
  // new names; the original itself when nothing changes.
  ComPtr<IDataElement> shown() const;
  HRESULT addId(std::int32_t id);
  void empty();

  // "WhereClause", "FIDSet", "FieldInfo"; S_FALSE for other names. What the value does not say itself
  // is taken from the map's own layer or table of that name.
  HRESULT describe(const wchar_t* name, const std::function<ComPtr<IUnknown>()>& mapTable,
                   IDataElement* element, VARIANT* value) const;

  void assign(const String& clause, IFIDSet* set, IGPFieldInfo* info, IUnknown* element);
  bool equals(const String& clause, IFIDSet* set, IGPFieldInfo* info, IUnknown* element) const;

  HRESULT serialize(IXMLSerializeData* data) const;
  HRESULT deserialize(IXMLSerializeData* data);
};

}  // namespace qiro
