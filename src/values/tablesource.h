// What feature layer values and table view values share: a where clause, a set of ids, the fields that
// are seen, and the element as it came, before fields were hidden or renamed.
#pragma once

#include <functional>
#include <optional>

#include "platform/com/clone.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/selection.h"
#include "platform/gp/fieldvalues.h"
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

  // What another layer or view says; null for a value of neither kind.
  template <class Value>
  static std::optional<TableSource> of(IClone* value) {
    const auto from = query<Value>(value);
    const auto impl = query<IGPTableViewImpl>(value);
    if (!from || !impl) return std::nullopt;
    TableSource source;
    BString clause;
    ComPtr<IDETable> element;
    from->get_WhereClause(clause.out());
    from->get_FIDSet(source.ids.out());
    from->get_FieldInfo(source.fieldInfo.out());
    impl->get_OriginalDE(element.out());
    source.whereClause = clause.c_str();
    source.original = query<IDataElement>(element);
    return source;
  }
  TableSource copy() const;  // with objects of its own
  bool isLike(const TableSource& other) const;

  HRESULT save(IStream* stream, BOOL clearDirty) const;
  // Older streams end before the original: it is then the element that the value shows.
  HRESULT load(IStream* stream, bool isOld, IUnknown* element);

  HRESULT serialize(IXMLSerializeData* data) const;
  HRESULT deserialize(IXMLSerializeData* data);
};

}  // namespace qiro
