/*
 * Lets a script use the fields of a cursor's row as properties, and keeps what it sets until the
 * cursor writes it. CursorTraits describes the columns for the rows of a cursor and turns a name
 * into a column index, which GpCursorRow shifts by an offset to make a dispatch id. Reads then go
 * through InternalGetValue, show and read, changes through InternalSetValue and write. Those fill
 * two parallel arrays: values_ to read back, written_ for the data. UpdateRow and InsertRow hand
 * written_ to the ScriptRows, which the traits hold weakly: without the cursor they fail.
 */
#include "src/scripting/rows/gpcursorrow.h"

#include <cmath>

#include "platform/com/errorinfo.h"
#include "platform/geodatabase/fieldvalue.h"
#include "platform/geometry/chosentransformations.h"
#include "platform/gp/messages.h"
#include "platform/objects/typelibrary.h"
#include "platform/text/errortext.h"
#include "platform/text/told.h"
#include "qiro/scripting/scriptgeometry.h"

namespace qiro {
namespace {

constexpr TypeMember kMembers[] = {
    methodOf<&IGpCursorRow::SetValue>(L"SetValue", 4).says(L"Sets a field of any name.", L"name, value"),
    methodOf<&IGpCursorRow::GetValue>(L"GetValue", 5).says(L"The value of a field of any name.", L"name"),
    methodOf<&IGpCursorRow::SetNull>(L"SetNull", 6).says(L"Leaves a field without a value.", L"name"),
    methodOf<&IGpCursorRow::get_IsNull>(L"IsNull", 7).says(L"Whether a field has no value.", L"name"),
};
const TypeRegistration registration = describeInterface<IGpCursorRow2>(scriptingLibrary, kMembers, L"Row");

// Dispatch ids from here on are column indexes: column 3 has the id 1003. The members above have 4
// to 7, so Invoke can tell the two apart by this bound alone.
constexpr DISPID kFirstField = 1000;

HRESULT refuseChange(HRESULT code) {
  return reportError(
      code, L"The rows of a search cursor are only read: UpdateCursor has some that can be changed.");
}

}  // namespace

DispatchClass GpCursorRow::s_class{L"GpCursorRow", scriptingLibrary.id, IGpCursorRow2::iid};

// The parameter is called "shown" so that "fields" in the initializers is the member. It is
// declared before "named" and therefore already filled when that is built from it; the order of
// the members in the class matters.
CursorTraits::CursorTraits(std::shared_ptr<ScriptRows> cursor, ComPtr<IFields> shown)
    : rows(cursor), kind(cursor->kind()), fields(std::move(shown)), named(*fields) {
  std::int32_t count = 0;
  fields->get_FieldCount(&count);
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<IField> field;
    BString name;
    // The column is added before anything can fail, so that an index into columns stays the index
    // of the field. A field that cannot be had leaves a column without a name and of unknown type.
    Column& added = columns.emplace_back();
    if (FAILED(fields->get_Field(i, field.out()))) continue;
    VARIANT_BOOL nullable = VARIANT_FALSE;
    field->get_Name(name.out()), field->get_Type(&added.type), field->get_IsNullable(&nullable);
    added.name = name.c_str();
    added.nullable = nullable != VARIANT_FALSE;
    added.isComputed = isComputed(field.get());
    added.isLargeNumber = holdsLargeNumbers(field.get());
    if (added.type == qiroFieldTypeGeometry && geometryColumn < 0) geometryColumn = i;
  }
  if (kind.joined) joined.emplace(*kind.joined);
  // The joined names are counted without the raster columns. With the types OID, Raster and String
  // this gives {0, 2}, so place 1 among the joined names means column 2.
  for (std::int32_t i = 0; joined && i < count; ++i)
    if (columns[static_cast<std::size_t>(i)].type != qiroFieldTypeRaster) placesOfJoined.push_back(i);
  // Of two columns with the same name the first keeps it. Hidden columns get in under the empty
  // name, which is why column() turns an empty name away before it asks find().
  for (std::size_t i = 0; i < columns.size(); ++i)
    places.try_emplace(columns[i].name.str(), static_cast<std::int32_t>(i));
}

// Tries the spellings known so far, then the names of the cursor, then those of the join, and last
// the word "Shape". The lock is needed although the method is const: rows share the traits, and a
// lookup may add to places.
std::int32_t CursorTraits::find(std::wstring_view field) const {
  const std::lock_guard lock(mutex);
  if (const auto found = places.find(std::wstring(field)); found != places.end()) return found->second;
  const String name(field);
  std::int32_t meant = named.find(name);
  if (const std::int32_t place = meant < 0 && joined ? joined->find(name) : -1;
      place >= 0 && std::cmp_less(place, placesOfJoined.size()))
    meant = placesOfJoined[static_cast<std::size_t>(place)];
  // Scripts write "row.Shape" whatever its field is called.
  if (meant < 0 && name.CompareNoCase(L"Shape") == 0) meant = geometryColumn;
  // Only hits are remembered, under the spelling that the script used. Names that mean nothing are
  // looked up anew each time and do not make the map grow.
  if (meant >= 0) places.emplace(field, meant);
  return meant;
}

HRESULT CursorTraits::refuse(const wchar_t* field) const {
  std::wstring words = L"The row has no field '" + std::wstring(field ? field : L"") + L"'.";
  if (field && joined && joined->find(field) >= 0)
    words += L" Of a layer with a join only the rows of its first table can be changed.";
  return reportError(E_FAIL, words);
}

// --- Fields as properties ---------------------------------------------------------------------------

HRESULT GpCursorRow::GetIDsOfNames(REFIID id, LPOLESTR* names, UINT count, LCID locale, DISPID* ids) {
  // The interface's own members are asked first, so a field called "GetValue" does not hide the
  // method. Such a field can still be had with GetValue and SetValue, which take its name as text.
  const HRESULT own = DispatchObject::GetIDsOfNames(id, names, count, locale, ids);
  std::int32_t index = -1;
  if (SUCCEEDED(own) || !names || !ids || count == 0) return own;
  if (column(names[0], index)) return ids[0] = kFirstField + index, S_OK;
  // The refusal is called for its words alone; the code that goes back is still the one from the
  // base class.
  if (traits_->joined && traits_->joined->find(names[0]) >= 0) traits_->refuse(names[0]);
  return own;
}

HRESULT GpCursorRow::Invoke(DISPID id, REFIID riid, LCID locale, WORD flags, DISPPARAMS* params,
                            VARIANT* result, EXCEPINFO* exception, UINT* argumentError) {
  if (id < kFirstField)
    return DispatchObject::Invoke(id, riid, locale, flags, params, result, exception, argumentError);
  // Reading is looked at first, so a call flagged both as method and as property read is answered
  // with the value. The index is not checked here: InternalGetValue and InternalSetValue refuse
  // one that is out of range.
  if ((flags & DISPATCH_PROPERTYGET) && result) return InternalGetValue(id - kFirstField, result);
  // In a property put the new value is the last argument, and automation passes arguments in
  // reverse order: it is rgvarg[0].
  if ((flags & (DISPATCH_PROPERTYPUT | DISPATCH_PROPERTYPUTREF)) && params && params->cArgs > 0)
    return canWrite() ? InternalSetValue(id - kFirstField, params->rgvarg[0])
                      : refuseChange(DISP_E_MEMBERNOTFOUND);
  return DISP_E_MEMBERNOTFOUND;
}

// Hidden fields have no name.
const CursorTraits::Column* GpCursorRow::column(const wchar_t* name, std::int32_t& index) const {
  // The index is set in either case, to -1 if there is no such field. copyFrom relies on this when
  // it uses the index without looking at the result.
  index = name && *name ? traits_->find(name) : -1;
  return index < 0 ? nullptr : &traits_->columns[static_cast<std::size_t>(index)];
}

// --- Values -------------------------------------------------------------------------------------------

// S_FALSE for a value that a new row does not have.
HRESULT GpCursorRow::read(std::size_t index, VARIANT* value) const {
  // The size of values_ stands for that of written_ too: in a new row write() gives both the same
  // length, and SetRow copies one to the other.
  if (index >= values_.size() || (isNew() && written_[index].vt == VT_EMPTY)) return S_FALSE;
  if (!has(index))
    return reportError(E_INVALIDARG, L"The cursor was not asked for the field '" +
                                         traits_->columns[index].name.str() + L"'.");
  const auto refusal = query<IGPMessage>(values_[index].object());  // of a value that cannot be read
  if (!refusal) return values_[index].copyTo(value);
  BString words;
  refusal->get_Description(words.out());
  return reportError(E_FAIL, words.view());
}

// What the field does not take is refused here, not when the row is written. The data get what was given:
// they know best what they make of it.
HRESULT GpCursorRow::write(std::int32_t index, const VARIANT& value) {
  // The checks and the conversion come before the two arrays are touched, so a value that is
  // refused leaves the row as it was.
  const auto at = static_cast<std::size_t>(index);
  if (traits_->columns[at].isComputed)
    return answer([&] { refuseComputed(traits_->columns[at].name.str()); });
  Variant given;
  // Follows a reference to the script's variable and copies what it holds. The checks below then
  // see the real type, and the row does not change when the variable does.
  RETURN_IF_FAILED(VariantCopyInd(given.out(), &value));
  if (given.vt == VT_EMPTY) given = Variant::null();  // an empty one stands for nothing set
  // The comparison has to come before the test for NaN, or a NaN that was read from the row would
  // become null when it is set back. It also saves long numbers: 9007199254740993 has no double of
  // its own and comes back as 9007199254740992, and the stored value is then taken instead.
  if (given.vt == VT_R8) {
    // In tables of pandas "not a number" stands for what is missing, and then all whole numbers beside it are doubles. What
    // is the same as a double stays: a long number that has only been rounded, and a server's own NaN.
    if (!isNew() && has(at) && given == values_[at])
      given = values_[at];
    else if (std::isnan(given.dblVal))
      given = Variant::null();
  }
  // SetNull comes back to write() only for nullable fields, so the two do not call each other
  // without end.
  if (given.vt == VT_NULL && isNew() && !traits_->columns[at].nullable)
    return SetNull(traits_->columns[at].name);
  // As a number, true is -1 in automation, and that is the date 29 December 1899.
  if (given.vt == VT_BOOL && traits_->columns[at].type == qiroFieldTypeDate)
    return reportError(E_INVALIDARG,
                       L"'" + traits_->columns[at].name.str() + L"' takes dates, not true or false.");
  // Shapes are kept as they are: they come here from CreateSetGeometry alone, which has already
  // made them fit the rows. Other values are converted for the field; values_ gets the result and
  // written_ the original.
  Variant kept(given);
  if (traits_->columns[at].type != qiroFieldTypeGeometry) {
    ComPtr<IField> field;
    RETURN_IF_FAILED(traits_->fields->get_Field(index, field.out()));
    RETURN_IF_FAILED(valueForField(field.get(), given, kept.out()));
  }
  // A new row begins with empty arrays, and written_ is empty in a row just read as well. The
  // slots that this adds are VT_EMPTY, which means "not set" in both.
  values_.resize(traits_->columns.size());
  written_.resize(traits_->columns.size());
  values_[at] = std::move(kept);
  written_[at] = std::move(given);
  return S_OK;
}

HRESULT GpCursorRow::SetValue(const wchar_t* field, const VARIANT& value) {
  std::int32_t index = -1;
  return column(field, index) ? InternalSetValue(index, value) : traits_->refuse(field);
}

HRESULT GpCursorRow::GetValue(const wchar_t* field, VARIANT* value) {
  std::int32_t index = -1;
  return column(field, index) ? InternalGetValue(index, value) : traits_->refuse(field);
}

HRESULT GpCursorRow::SetNull(const wchar_t* field) {
  std::int32_t index = -1;
  const CursorTraits::Column* const found = column(field, index);
  if (!found) return traits_->refuse(field);
  if (!canWrite()) return refuseChange(E_FAIL);
  if (found->type == qiroFieldTypeGeometry)
    return reportError(E_FAIL, L"The shape of a row can be changed, not taken away.");
  if (!found->nullable && isNew()) {  // gets its default, or is refused with the row
    // Emptying both slots makes the field count as not given. has() guards the index as well,
    // since in a row where nothing was set there are no slots yet.
    if (const auto at = static_cast<std::size_t>(index); has(at)) values_[at] = written_[at] = Variant();
    return S_OK;
  }
  if (!found->nullable)
    return reportError(E_INVALIDARG, L"The field '" + found->name.str() + L"' needs a value.");
  return write(index, Variant::null());
}

HRESULT GpCursorRow::get_IsNull(const wchar_t* field, VARIANT_BOOL* null) {
  if (!null) return E_POINTER;
  *null = VARIANT_FALSE;
  std::int32_t index = -1;
  Variant value;
  if (!column(field, index)) return traits_->refuse(field);
  if (isNew()) return E_FAIL;
  // The raw value is enough to tell. show() would also make a describing object for a shape, only
  // for it to be dropped.
  const HRESULT hr = read(static_cast<std::size_t>(index), value.out());
  if (SUCCEEDED(hr) && value.vt == VT_NULL) *null = VARIANT_TRUE;
  return hr;
}

HRESULT GpCursorRow::InternalSetValue(std::int32_t index, const VARIANT& value) {
  // The index may come straight from a dispatch id that a caller made up: with 5 columns, 1005
  // ends here as index 5.
  if (index < 0 || static_cast<std::size_t>(index) >= traits_->columns.size()) return E_FAIL;
  if (!canWrite()) return refuseChange(E_FAIL);
  const CursorTraits::Column& field = traits_->columns[static_cast<std::size_t>(index)];
  if (field.type == qiroFieldTypeOID)
    return reportError(E_INVALIDARG, L"'" + field.name.str() + L"' is given by the table, and stays.");
  // Automation passes VT_ERROR for an optional argument that was left out.
  if (value.vt == VT_ERROR) return SetNull(field.name);  // nothing was given
  if (field.type != qiroFieldTypeGeometry) return write(index, value);
  if (value.vt == VT_DISPATCH) return CreateSetGeometry(value.pdispVal);
  return reportError(
      E_FAIL, L"'" + field.name.str() + L"' takes a point, an array of points, or the shape of another row.");
}

HRESULT GpCursorRow::InternalGetValue(std::int32_t index, VARIANT* value) {
  if (!value) return E_POINTER;
  if (index < 0 || static_cast<std::size_t>(index) >= traits_->columns.size()) return E_FAIL;
  if (isNew()) return reportError(E_FAIL, L"The fields of a new row can be set, not read.");
  return show(index, value);
}

// Gives a value in the form that scripts see, and copyFrom uses it too, so that a shape arrives as
// the object that InternalSetValue takes. The caller's VARIANT must be initialized, because it is
// cleared first.
HRESULT GpCursorRow::show(std::int32_t index, VARIANT* value) {
  VariantClear(value);
  const HRESULT hr = read(static_cast<std::size_t>(index), value);
  const CursorTraits::Column& field = traits_->columns[static_cast<std::size_t>(index)];
  if (hr == S_OK && field.isLargeNumber) makeWhole(*value);
  // A shape that cannot be read is no missing one.
  if (hr != S_OK || field.type != qiroFieldTypeGeometry) return hr;
  return showGeometry(value);
}

HRESULT GpCursorRow::showGeometry(VARIANT* value) {
  // Anything that is not a geometry is answered as null with S_FALSE, which copyFrom takes as
  // "nothing to copy".
  const auto geometry = value->vt == VT_UNKNOWN ? query<IGeometry>(value->punkVal) : nullptr;
  if (!geometry) {
    VariantClear(value);
    value->vt = VT_NULL;
    return S_FALSE;
  }
  // The describing object is kept for as long as the geometry is the same one, so reading the
  // shape twice gives the same object. A newly set shape is another pointer and gets a new one.
  if (!shown_ || shown_->geometry() != geometry.get())
    shown_ = make<GpDescribeGeometry>(geometry.get(), false);
  return answerDispatch(query<IUnknown>(shown_).get(), value);
}

// Whichever geometry field the script named, the shape is the first one.
HRESULT GpCursorRow::CreateSetGeometry(IDispatch* source) {
  const RowsKind& kind = traits_->kind;
  if (kind.geometryType == qiroGeometryNull || traits_->geometryColumn < 0) return E_FAIL;
  ComPtr<IGeometry> geometry;
  const ChosenTransformations transformations(kind.transformations);  // the shape may be that of another row
  RETURN_IF_FAILED(GeoprocessingUtil::CreateGeometryFromDispatch(
      kind.geometryType, kind.hasM, kind.hasZ, kind.reference.get(), kind.defaultZ, source, geometry.out()));
  return write(traits_->geometryColumn, Variant(query<IUnknown>(geometry).get()));
}

// Fills a list of its own and puts it in place at the end, so a failure midway leaves the old
// values. A buffer is read by position, piped values by name; with neither the row becomes empty.
HRESULT GpCursorRow::SetRow(IRowBuffer* buffer, IPropertySet* pipedValues) {
  RowValues values;
  for (std::size_t i = 0; (buffer || pipedValues) && i < traits_->columns.size(); ++i) {
    VARIANT* const value = values.emplace_back().out();
    RETURN_IF_FAILED(buffer ? buffer->get_Value(static_cast<std::int32_t>(i), value)
                            : pipedValues->GetProperty(traits_->columns[i].name, value));
  }
  // In a new row these values are to be inserted and count as written; in others nothing has been
  // changed yet. The copy must be made before the values are moved away below.
  written_ = isNew() ? values : RowValues();
  return values_ = std::move(values), S_OK;
}

HRESULT GpCursorRow::copyFrom(GpCursorRow& source) {
  std::int32_t other = -1;
  for (std::size_t i = 0; i < traits_->columns.size(); ++i) {
    const CursorTraits::Column& field = traits_->columns[i];
    Variant value;
    // The table gives the first two itself and setting them would be refused; a hidden field has
    // no name to match.
    if (field.type == qiroFieldTypeOID || field.isComputed || field.name.IsEmpty()) continue;
    // Fields by their names, the shape by its kind.
    if (field.type == qiroFieldTypeGeometry)
      other = source.traits_->geometryColumn;
    else
      source.column(field.name, other);
    if (other < 0 || !source.has(static_cast<std::size_t>(other))) continue;
    const HRESULT got = source.show(other, value.out());
    RETURN_IF_FAILED(got);
    // S_FALSE means that the source has no value or no shape here. The field then stays unset.
    if (got != S_OK || (value.vt == VT_NULL && !field.nullable)) continue;  // the default comes on the way in
    // The earlier error text is taken while the new message is put together, before reportError is
    // called, so the script reads both the field and the reason.
    if (const HRESULT hr = InternalSetValue(static_cast<std::int32_t>(i), value); FAILED(hr))
      return reportError(hr, L"The field '" + field.name.str() + L"' does not take the value of the row. " +
                                 takeErrorText().str());
  }
  return S_OK;
}

// --- Writing ------------------------------------------------------------------------------------------

HRESULT GpCursorRow::UpdateRow(ICursor* cursor, std::int32_t pipedCursor) {
  // A script may keep a row longer than its cursor. The lock then gives nothing and the call
  // fails; otherwise it keeps the rows alive until the call is over.
  const auto rows = traits_->rows.lock();
  if (!cursor && pipedCursor == 0) return E_POINTER;
  // Only what was set goes along. If the script set nothing, the list is empty.
  return rows ? rows->update(written_) : E_FAIL;
}
HRESULT GpCursorRow::DeleteRow(ICursor* cursor, std::int32_t pipedCursor) {
  const auto rows = traits_->rows.lock();
  if (!cursor && pipedCursor == 0) return E_POINTER;
  return rows ? rows->remove() : E_FAIL;
}
HRESULT GpCursorRow::InsertRow(ICursor* cursor, std::int32_t pipedCursor) {
  const auto rows = traits_->rows.lock();
  if (!cursor && pipedCursor == 0) return E_POINTER;
  return rows ? rows->insert(written_) : E_FAIL;
}

HRESULT GpCursorRow::get_IsInsertCursor(VARIANT_BOOL* insert) {
  return insert ? (*insert = isNew() ? VARIANT_TRUE : VARIANT_FALSE, S_OK) : E_POINTER;
}

HRESULT GpCursorRow::GetOIDandGeomFieldNames(BSTR* oidField, BSTR* geometryField) {
  String id, geometry;
  for (const CursorTraits::Column& each : traits_->columns) {
    if (each.type == qiroFieldTypeOID) id = each.name;
    if (each.type == qiroFieldTypeGeometry) geometry = each.name;
  }
  RETURN_IF_FAILED(answerText(id.view(), oidField));
  return answerText(geometry.view(), geometryField);
}

}  // namespace qiro
