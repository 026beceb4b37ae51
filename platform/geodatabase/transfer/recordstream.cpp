// The fields, then for each row a 1 and its values, then a 0. Shapes are well-known binary: their coordinate
// system stands once, with the field. Dates that know their zone are the texts of their cells.
#include "platform/geodatabase/transfer/recordstream.h"

#include "platform/com/createinstance.h"
#include "platform/com/elements.h"
#include "platform/geodatabase/cursor.h"
#include "platform/geodatabase/fields.h"
#include "platform/geodatabase/geometrydef.h"
#include "platform/geodatabase/keptids.h"
#include "platform/geodatabase/store/celldate.h"
#include "platform/geodatabase/store/shapeblob.h"
#include "platform/geodatabase/table/rowobject.h"
#include "platform/geometry/geometry.h"
#include "platform/geometry/wkb.h"
#include "platform/os/utf8.h"
#include "platform/text/bstring.h"
#include "platform/text/errortext.h"
#include "platform/text/objectstream.h"

namespace qiro {
namespace {

// Stands where the byte count would be when a row has no shape; no bytes follow it, and loadShape
// turns it back into a null.
constexpr std::uint32_t noShape = 0xFFFFFFFF;

struct Column {
  qiroFieldType type = qiroFieldTypeString;
  ComPtr<ISpatialReference> reference;  // of shapes
};

// Entry i belongs to field i, and callers use that index as the field's place in a row. Saving and
// loading both build this list, loading from the fields in the stream, so both choose the same
// form for each value.
std::vector<Column> columnsOf(IFields& fields) {
  std::vector<Column> columns;
  for (const ComPtr<IField>& field : elementsOf(&fields)) {
    Column& column = columns.emplace_back();
    ComPtr<IGeometryDef> shapes;
    check(field->get_Type(&column.type));
    check(field->get_GeometryDef(shapes.out()));
    if (shapes) check(shapes->get_SpatialReference(column.reference.out()));
  }
  return columns;
}

// Curves and places that are no numbers can only be copied: they go as they are stored.
std::string storedShape(IRow& row, std::int32_t field) {
  // Only a RowObject whose layout has no output gives access to its stored cells; for other rows
  // the result is empty.
  const auto own = query<RowObject>(&row);
  if (!own || own->layout().output) return {};
  return std::string(store::readShapeBlob(own->cell(field).data).wkb);
}

// Writes a byte count and then that many bytes of WKB. A plain 2D point gives 21: one for the byte
// order, four for the type, sixteen for the coordinates.
void saveShape(IStream& stream, IRow& row, std::int32_t field) {
  Variant value;
  std::string bytes;
  if (const HRESULT hr = row.get_Value(field, value.out()); FAILED(hr)) {
    bytes = storedShape(row, field);
    // Bytes that are not one whole WKB would be unreadable on loading, so the first failure of
    // get_Value goes on to the caller instead.
    if (!store::isWholeWkb(bytes)) throw hr;
    takeErrorText();
  } else {
    const Shape* const shape = value.isObject() ? shapeOf(query<IGeometry>(value.object()).get()) : nullptr;
    if (!shape) return check(KelStreamWrite(&stream, noShape));
    appendWkb(*shape, bytes);
  }
  check(KelStreamWrite(&stream, static_cast<std::uint32_t>(bytes.size())));
  check(KelStreamWrite(&stream, bytes.data(), static_cast<ULONG>(bytes.size())));
}

void loadShape(IStream& stream, RowObject& row, std::int32_t field, ISpatialReference* reference) {
  std::uint32_t size = 0;
  ULARGE_INTEGER left = 0;
  check(KelStreamRead(&stream, &size));
  if (size == noShape) return check(row.put_RawValue(field, Variant::null()));
  check(bytesLeft(&stream, &left));
  // The count comes from the stream and may be damaged: it is compared with what is left before
  // memory of that size is asked for.
  if (size > left) throw STG_E_READFAULT;
  std::string bytes(size, '\0');
  Shape shape;
  check(KelStreamRead(&stream, bytes.data(), size));
  if (readWkb(bytes, shape))
    return check(row.put_RawValue(field, Variant(makeGeometry(std::move(shape), reference).get())));
  // What readWkb cannot turn into a shape may still be one that saveShape copied from its cell. It
  // goes back into a cell the same way, behind a new header, with the reference of the row's own
  // layout.
  if (!store::isWholeWkb(bytes)) throw STG_E_READFAULT;
  std::string blob;
  const store::Box box = store::boxOfWkb(bytes);
  store::appendShapeHeader(blob, row.layout().info->shapeReference, box, !box.IsEmpty());
  row.setCell(field, store::Cell::bytes(blob += bytes));
}

// A cell with a zone goes out as its text, because the date value would lose the zone. The type of
// the variant, text or date, later tells putDate which it was.
void saveDate(IStream& stream, IRow& row, std::int32_t field, const Variant& date) {
  const auto own = query<RowObject>(&row);
  const std::string_view cell = own ? own->cell(field).data : std::string_view();
  check(Write(&stream, zoneIn(cell).empty() ? date : Variant(fromUtf8(cell).c_str())));
}

void putDate(RowObject& row, std::int32_t field, const Variant& date) {
  const std::string cell = date.vt == VT_BSTR ? toUtf8(date.text().view()) : "";
  // The text goes into the cell unchanged, zone included; put_RawValue takes everything that does
  // not parse as a moment.
  if (store::parseMoment(cell))
    row.setCell(field, store::Cell::text(cell));
  else
    check(row.put_RawValue(field, date));
}

}  // namespace

// Values are fetched by place, so the rows need their fields in the same order as `fields`.
void saveRecords(IStream& stream, IFields& fields, ICursor& rows) {
  const std::vector<Column> columns = columnsOf(fields);
  check(SaveObject(&fields, &stream, false));
  HRESULT more = S_OK;
  for (ComPtr<IRow> row; (more = rows.NextRow(row.out())) == S_OK && row;) {
    check(KelStreamWrite(&stream, std::uint8_t{1}));
    for (std::size_t i = 0; i < columns.size(); ++i) {
      Variant value;
      if (columns[i].type == qiroFieldTypeGeometry) {
        saveShape(stream, *row, static_cast<std::int32_t>(i));
        continue;
      }
      check(row->get_Value(static_cast<std::int32_t>(i), value.out()));
      if (columns[i].type == qiroFieldTypeDate)
        saveDate(stream, *row, static_cast<std::int32_t>(i), value);
      else
        check(Write(&stream, value));
    }
  }
  // A failed NextRow ends the loop just as the last row does. Checked before the 0 is written, it
  // cannot pass for a complete stream.
  check(more);
  check(KelStreamWrite(&stream, std::uint8_t{0}));
}

void loadRecords(IStream& stream, RecordTarget& target) {
  ComPtr<IFields> fields;
  check(LoadObject(fields, &stream));
  if (!fields) throw STG_E_READFAULT;
  const std::vector<Column> columns = columnsOf(*fields);
  // Values are put by their place in the stream's fields, so the table made here has to keep that
  // order.
  const ComPtr<ITable> table = target.makeTable(*fields);
  const KeptIds ids(*table);
  ComPtr<ICursor> inserts;
  ComPtr<IRowBuffer> buffer;
  check(table->Insert(VARIANT_TRUE, inserts.out()));
  check(table->CreateRowBuffer(buffer.out()));
  const auto direct = query<RowObject>(buffer);
  for (std::uint8_t more = 0;;) {
    check(KelStreamRead(&stream, &more));
    if (more == 0) break;
    // Any other byte means that reading has lost its place between rows, and the values after it
    // would be nonsense.
    if (more != 1) throw STG_E_READFAULT;
    for (std::size_t i = 0; i < columns.size(); ++i) {
      const auto at = static_cast<std::int32_t>(i);
      Variant value;
      if (columns[i].type == qiroFieldTypeGeometry) {
        loadShape(stream, *direct, at, columns[i].reference.get());
        continue;
      }
      // Read for each column that is no shape, whatever becomes of the value: the next one starts
      // where this one ends.
      check(Read(&stream, value.out()));
      if (columns[i].type == qiroFieldTypeOID)
        check(direct->put_ObjectID(value.integer()));
      else if (columns[i].type == qiroFieldTypeDate)
        putDate(*direct, at, value);
      else
        check(direct->put_RawValue(at, value));
    }
    // One buffer serves all rows. Each pass sets every column, nulls too, so nothing of the row
    // before stays in it.
    check(inserts->InsertRow(buffer.get(), nullptr));
  }
  check(inserts->Flush());
}

}  // namespace qiro
