// The data of a layer, and the tables that are joined to it or related, by their names. Nothing is opened.
#pragma once

#include "platform/com/array.h"

namespace qiro {

struct IName;

enum qiroDataLink : std::int32_t { qiroDataLinkJoin, qiroDataLinkRelate, qiroDataLinkOwn };

struct IDataLinks : IUnknown {
  static constexpr GUID iid = "{7A4F0C52-1E6B-4D0B-9C3E-5B8D2F6A7C04}"_guid;
  virtual HRESULT get_LinkedNames(qiroDataLink link, IArray** names) = 0;
  // Another table of the same fields in the place of one. In one that takes the place of the layer's own the
  // same rows are selected, by their ids.
  virtual HRESULT ReplaceLinkedName(qiroDataLink link, std::int32_t index, IName* name) = 0;
};

}  // namespace qiro
