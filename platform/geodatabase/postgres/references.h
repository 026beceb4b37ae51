// Spatial references by the numbers that the server gives them.
#pragma once

#include <map>
#include <mutex>

#include "platform/geodatabase/postgres/connection.h"
#include "platform/geodatabase/store/shapes.h"

namespace qiro::store::postgres {

class References {
 public:
  ComPtr<ISpatialReference> read(Connection& connection, std::int32_t id);  // null for an unknown one
  std::int32_t idOf(Connection& connection, ISpatialReference* reference);  // registers it when new

  void forget();  // what was registered may be undone

  // Range, resolution and tolerance where they are not those that the reference has when it is read.
  Parameter settingsBeside(Connection& connection, ISpatialReference* reference);
  // The reference with settings as the server has them in text; itself when there are none.
  static ComPtr<ISpatialReference> withSettings(std::string_view settings,
                                                const ComPtr<ISpatialReference>& reference);

 private:
  std::mutex mutex_;
  std::map<std::int32_t, ComPtr<ISpatialReference>> known_;
};

}  // namespace qiro::store::postgres
