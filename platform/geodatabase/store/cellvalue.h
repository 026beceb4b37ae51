// Between the values that callers see and the cells that stores keep.
#pragma once

#include <optional>
#include <string>

#include "platform/geodatabase/store/shapes.h"

namespace qiro::store {

// Decodes a cell of a field. Shapes come in `reference`, which may be null.
void decodeCell(const Cell& cell, qiroFieldType type, ISpatialReference* reference, VARIANT* value);

// Converts a value for a field. The bytes of texts, blobs and shapes go into `bytes`, to which the
// cell points. Throws when the field refuses the value.
Cell encodeCell(const VARIANT& value, const FieldInfo& field, const ShapeColumn& shape,
                std::int32_t referenceId, std::string& bytes);

// Whether a field takes the cell of another one of its type as it is.
bool isWithinLimits(const FieldInfo& field, const Cell& cell);

// From here on a double stands for several whole numbers.
constexpr std::int64_t kRounded = std::int64_t{1} << 53;
// A whole number of that size with all its digits, also where the text has zeros behind a point; none for any other text.
std::optional<std::int64_t> longWholeIn(std::string_view text);

// Whether a column of 32 bits keeps all digits of a number. It does of 0.1, though its nearest float is another number.
bool fitsSingle(double number);

// Throws for a null in a field that must have a value. Rows without an id get one later.
void requireValue(const FieldInfo& field, const Cell& cell);

// A default or a code as a cell that owns its bytes.
class StoredValue {
 public:
  StoredValue(const VARIANT& value, qiroFieldType type);
  StoredValue(const StoredValue&) = delete;
  StoredValue& operator=(const StoredValue&) = delete;
  const Cell& cell() const { return cell_; }

 private:
  std::string bytes_;
  Cell cell_;
};
Variant valueFromCell(const Cell& cell, qiroFieldType type);

// Class ids as texts; empty for none.
std::wstring guidText(const GUID& guid);
GUID guidFromText(const std::wstring& text);

}  // namespace qiro::store
