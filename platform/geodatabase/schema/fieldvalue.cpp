/*
 * Turns values into what a field would keep, and answers questions about fields from their
 * store::FieldInfo. A value goes through the store's cell encoding and back, so the caller gets
 * its stored form. The questions look at the column kind as well as the type, because the type
 * alone does not tell: a large number field has type double and column kind bigInteger.
 */
#include "platform/geodatabase/fieldvalue.h"

#include <cmath>

#include "platform/com/losses.h"
#include "platform/geodatabase/schema/fieldobject.h"
#include "platform/geodatabase/store/cellvalue.h"

namespace qiro {

HRESULT valueForField(IField* field, const VARIANT& value, VARIANT* kept) {
  if (!field || !kept) return E_POINTER;
  const Losses::Unheard untilItIsWritten;
  return answer([&] {
    store::FieldInfo info = infoOf(field);
    if (info.type == qiroFieldTypeDate)
      info.column = store::ColumnKind::plain;  // not every field tells of days
    std::string bytes;
    const store::Cell cell = store::encodeCell(value, info, {}, 0, bytes);
    store::requireValue(info, cell);
    store::decodeCell(cell, info.type, nullptr, kept);
  });
}

bool holdsTruth(IField* field) { return infoOf(field).column == store::ColumnKind::boolean; }
bool holdsLargeNumbers(IField* field) {
  const store::FieldInfo info = infoOf(field);
  return info.column == store::ColumnKind::bigInteger || info.type == qiroFieldTypeOID;
}

bool isComputed(IField* field) {
  const store::FieldInfo info = infoOf(field);
  // An object id does not count as computed, even where its info says so.
  return info.computed && info.type != qiroFieldTypeOID;
}

void refuseComputed(const std::wstring& field) {
  throw Failure{E_INVALIDARG,
                L"'" + field + L"' is computed by the table from other fields, and takes no value."};
}

ComPtr<IField> largeNumberField(const wchar_t* name) {
  store::FieldInfo info;
  info.name = name;
  info.type = qiroFieldTypeDouble;
  info.column = store::ColumnKind::bigInteger;
  return make<Field>(std::move(info));
}

// Changes only whole doubles below 2^63 in size: 3.0 becomes the VT_I8 3, while 3.5, NaN, the
// infinities and 2^63 itself stay doubles, as the cast would drop the fraction or be undefined.
void makeWhole(VARIANT& value) {
  constexpr double kEnd = 0x1p63;
  if (value.vt != VT_R8 || value.dblVal != std::trunc(value.dblVal) || std::fabs(value.dblVal) >= kEnd)
    return;
  value.llVal = static_cast<std::int64_t>(value.dblVal);
  value.vt = VT_I8;
}

}  // namespace qiro
