/*
 * Reads a row's value by the name that a layer uses for the field.
 */
#include "platform/carto/rowvalue.h"

#include "platform/com/answer.h"
#include "platform/geodatabase/meantfield.h"

namespace qiro {

Variant valueByName(IRowBuffer* row, const String& field) {
  ComPtr<IFields> fields;
  Variant value;
  if (!row) throw E_POINTER;
  check(row->get_Fields(fields.out()));
  // meantField finds the index in this row's own fields, where a negative one means that none
  // matches.
  const std::int32_t index = meantField(*fields, field);
  if (index < 0)
    throw Failure{E_INVALIDARG,
                  L"The layer names the field '" + field.str() + L"', which its data does not have."};
  check(row->get_Value(index, value.out()));
  return value;
}

}  // namespace qiro
