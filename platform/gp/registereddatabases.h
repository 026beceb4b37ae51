// Offered by the registry of data stores (CLSID_DataStoreRegistry).
#pragma once

#include "platform/com/comptr.h"

namespace qiro {

struct IRegisteredDatabases : IUnknown {
  static constexpr GUID iid = "{6D0F4A52-93B7-4C1E-A8D6-2F5B7E90C314}"_guid;
  virtual HRESULT get_Count(std::int32_t* databases) = 0;
};

}  // namespace qiro
