// Values of JSON as the cells of a field: dates are milliseconds since 1970, blobs are base64. What belongs to
// no cell of the field throws a Failure. `bytes` keeps what the cell refers to.
#pragma once

#include "platform/geodatabase/store/rowstore.h"

namespace qiro {

store::Cell cellOfJson(const store::FieldInfo& field, std::int64_t value, std::string& bytes);
store::Cell cellOfJson(const store::FieldInfo& field, double value, std::string& bytes);
store::Cell cellOfJson(const store::FieldInfo& field, std::string& text,
                       std::string& bytes);  // moves from it

}  // namespace qiro
