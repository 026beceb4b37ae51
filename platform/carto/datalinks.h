// The tables that are joined to a layer's data, or related to it, by their names. Nothing is opened.
#pragma once

#include "platform/com/array.h"

namespace qiro {

struct IName;

enum qiroDataLink : std::int32_t { qiroDataLinkJoin, qiroDataLinkRelate };

struct IDataLinks : IUnknown {
  static constexpr GUID iid = "{7A4F0C52-1E6B-4D0B-9C3E-5B8D2F6A7C04}"_guid;
  virtual HRESULT get_LinkedNames(qiroDataLink link, IArray** names) = 0;
  // Another table of the same fields in the place of one.
  virtual HRESULT ReplaceLinkedName(qiroDataLink link, std::int32_t index, IName* name) = 0;
};

}  // namespace qiro
