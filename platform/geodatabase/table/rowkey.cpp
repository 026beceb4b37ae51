/*
 * Gives the 64-bit id of a row of ours where it has one, and otherwise what get_OID tells, which
 * has 32 bits.
 */
#include "platform/geodatabase/rowkey.h"

#include "platform/com/answer.h"
#include "platform/geodatabase/table/rowobject.h"

namespace qiro {

std::int64_t keyOf(IRow& row) {
  VARIANT_BOOL has = VARIANT_FALSE;
  const auto own = query<RowObject>(&row);
  if (own && SUCCEEDED(own->get_HasOID(&has)) && has && own->id() != store::noId) return own->id();
  std::int32_t id = 0;
  check(row.get_OID(&id));
  return id;
}

}  // namespace qiro
