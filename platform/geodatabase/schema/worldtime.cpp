/*
 * Makes a new field from a date field's description with the column kind worldTime; the given
 * field stays unchanged.
 */
#include "platform/geodatabase/worldtime.h"

#include "platform/geodatabase/geometrydef.h"
#include "platform/geodatabase/schema/fieldobject.h"

namespace qiro {

ComPtr<IField> inWorldTime(IField& date) {
  store::FieldInfo info = infoOf(&date);
  info.column = store::ColumnKind::worldTime;
  return query<IField>(make<Field>(std::move(info)));
}

}  // namespace qiro
