/*
 * Turns the rows of a search into an array of GeoJSON features. featuresJson runs the cursor and
 * adds one empty object for each row, which writeRow fills with the id, the geometry and the
 * properties. Values that JSON has no form for are changed on the way: byte arrays become base64
 * and dates with a known zone move to Greenwich's time. A shape that cannot be written for its
 * vertices is left out while its row stays. Such losses are counted over all rows and logged after
 * the last one, so a large answer does not log a line for each row.
 */
#include <cmath>
#include <optional>

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/com/losses.h"
#include "platform/geodatabase/fieldvalue.h"
#include "platform/geodatabase/geometrydef.h"
#include "platform/geodatabase/schema/fieldobject.h"
#include "platform/geodatabase/shapeforcopy.h"
#include "platform/geodatabase/store/celldate.h"
#include "platform/geodatabase/table/rowobject.h"
#include "platform/geometry/geometryobject.h"
#include "platform/server/jsonfeatures.h"
#include "platform/server/jsongeometry.h"
#include "platform/server/serverlogger.h"
#include "platform/text/base64.h"
#include "platform/text/errortext.h"

namespace qiro {
namespace {

constexpr std::int32_t kLogCode = 500000;

// Everything but an array of bytes passes unchanged. The upper bound is the last index, not the
// length: bytes 0 to 4 give 4 and so 5 bytes, and an empty array gives -1 and so 0.
Variant plainValue(const Variant& value) {
  if (value.vt != (VT_ARRAY | VT_UI1)) return value;
  std::int32_t last = -1;
  void* bytes = nullptr;
  check(SafeArrayGetUBound(value.parray, 1, &last));
  check(SafeArrayAccessData(value.parray, &bytes));
  const std::string text =
      toBase64(static_cast<const std::uint8_t*>(bytes), static_cast<std::size_t>(last + 1));
  SafeArrayUnaccessData(value.parray);
  return Variant(std::wstring(text.begin(), text.end()).c_str());
}

// Services tell dates in the world's time. A clock of no known zone is taken for Greenwich's.
void makeWorldTime(IRow& row, std::int32_t field, Variant& date) {
  // The date in the Variant does not show a zone, so the cell behind it is read. A row that is no
  // RowObject, or a null, keeps what it has.
  const auto own = query<RowObject>(&row);
  if (!own || date.vt != VT_DATE) return;
  const std::string cell(own->cell(field).data);
  if (zoneIn(cell).empty()) return;
  // A text that cannot be parsed leaves the date as it was.
  date.VARIANT::date = store::parseDate(store::inZone(cell, store::kGreenwich)).value_or(date.VARIANT::date);
}

// Answers whether the shape had to be left out. `emptied` counts what the table itself could not read.
bool writeRow(IRow& row, const std::vector<store::FieldInfo>& fields, IJSONObject& feature, Tally& emptied) {
  bool isLeftOut = false;
  const auto properties = create<IJSONObject>(CLSID_JSONObject);
  ComPtr<IJSONObject> geometry;
  check(feature.AddText(L"type", L"Feature"));
  for (std::size_t i = 0; i < fields.size(); ++i) {
    const auto at = static_cast<std::int32_t>(i);
    std::optional<Losses::Counted> asItIs;  // of all but shapes nothing is left out here
    if (fields[i].type != qiroFieldTypeGeometry) asItIs.emplace(emptied);
    Variant value;
    // JSON has no form for vertices that are no numbers.
    if (const HRESULT read = row.get_Value(at, value.out()); FAILED(read)) {
      // Only a shape without a place for its vertices is forgiven; any other failed read ends the
      // answer.
      if (fields[i].type != qiroFieldTypeGeometry || !hasNoPlace(row, at)) throw read;
      takeErrorText();
      isLeftOut = true;
    }
    if (fields[i].column == store::ColumnKind::bigInteger) makeWhole(value);
    if (fields[i].type == qiroFieldTypeDate) makeWorldTime(row, at, value);
    // The id is written twice, here as a member of the feature and below among the properties.
    if (fields[i].type == qiroFieldTypeOID && !value.isEmpty()) check(feature.AddVariant(L"id", value));
    if (fields[i].type != qiroFieldTypeGeometry) {
      const bool isRaster = fields[i].type == qiroFieldTypeRaster;  // its files stay where they are
      check(properties->AddVariant(fields[i].name.c_str(), isRaster ? Variant::null() : plainValue(value)));
    } else if (const auto shape = query<IGeometry>(value.object())) {
      geometry = create<IJSONObject>(CLSID_JSONObject);
      writeShape(*shapeOf(shape.get()), *geometry);
    }
  }
  // The pointer is still null if the row has no shape or it was left out; the member is added all
  // the same.
  check(feature.AddObject(L"geometry", geometry.get()));
  check(feature.AddObject(L"properties", properties.get()));
  return isLeftOut;
}

}  // namespace

ComPtr<IJSONArray> featuresJson(ITable& table, IQueryFilter* filter, std::int64_t most) {
  auto features = create<IJSONArray>(CLSID_JSONArray);
  ComPtr<ICursor> rows;
  ComPtr<IFields> own;
  check(table.Search(filter, VARIANT_TRUE, rows.out()));
  check(rows->get_Fields(own.out()));
  const std::vector<store::FieldInfo> fields = infosOf(own.get());
  const auto log = [](const std::wstring& sentence) {
    ServerLogger().LogMessage(ServerLogger::warning, kLogCode, sentence.c_str());
  };
  Losses changed(L"The answer", log);  // curves go as short lines: JSON has none
  Tally emptied;
  HRESULT more = S_OK;
  std::int64_t count = 0;
  int leftOut = 0;
  // The count is tested before the next row is fetched: with `most` at 2 the third row is never
  // asked for, and with 0 none is.
  for (ComPtr<IRow> row; count < most && (more = rows->NextRow(row.out())) == S_OK; ++count) {
    ComPtr<IJSONObject> feature;
    check(features->AddNewObject(feature.out()));
    if (writeRow(*row, fields, *feature, emptied)) ++leftOut;
  }
  // The loop also ends when NextRow fails. Without this check a broken search would pass for a
  // short answer.
  check(more);
  changed.done();
  for (const Tally::Told& told : emptied.take()) log(L"The answer: " + told.clause + L".");
  if (leftOut > 0)
    ServerLogger().LogMessage(ServerLogger::warning, kLogCode,
                              String::formatted(L"Shapes that are not in the answer, as they have a vertex "
                                                L"that is no number: %d.",
                                                leftOut));
  return features;
}

}  // namespace qiro
