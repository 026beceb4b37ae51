#include "src/scripting/rows/gpcursorrow.h"

#include "platform/com/errorinfo.h"
#include "platform/geodatabase/fieldvalue.h"
#include "platform/gp/messages.h"
#include "platform/objects/typelibrary.h"
#include "qiro/outputs/tablefacts.h"
#include "qiro/scripting/scriptgeometry.h"

namespace qiro {
namespace {

constexpr TypeMember kMembers[] = {
    methodOf<&IGpCursorRow::SetValue>(L"SetValue", 4),
    methodOf<&IGpCursorRow::GetValue>(L"GetValue", 5),
    methodOf<&IGpCursorRow::SetNull>(L"SetNull", 6),
    methodOf<&IGpCursorRow::get_IsNull>(L"IsNull", 7),
};
const TypeRegistration registration = describeInterface<IGpCursorRow2>(scriptingLibrary, kMembers);

constexpr DISPID kFirstField = 1000;
constexpr std::int32_t kInsertsPerFlush = 1000;

std::wstring asItIs(const String& name) { return name.str(); }
std::wstring inSmallLetters(const String& name) {
  String small(name);
  small.MakeLower();
  return small.str();
}

}  // namespace

DispatchClass GpCursorRow::s_class{L"GpCursorRow", scriptingLibrary.id, IGpCursorRow2::iid};

void CursorTraits::findColumns() {
  std::int32_t count = 0;
  columns.clear();
  geometryColumn = -1;
  fields->get_FieldCount(&count);
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<IField> field;
    BString name;
    Column& added = columns.emplace_back();
    if (FAILED(fields->get_Field(i, field.out()))) continue;
    VARIANT_BOOL nullable = VARIANT_FALSE;
    field->get_Name(name.out()), field->get_Type(&added.type), field->get_IsNullable(&nullable);
    added.name = name.c_str();
    added.nullable = nullable != VARIANT_FALSE;
    if (added.type == qiroFieldTypeGeometry && geometryColumn < 0) geometryColumn = i;
  }
  places.clear();
  // Servers may have two that differ in the case of their letters alone.
  for (const auto key : {&asItIs, &inSmallLetters}) {
    for (std::size_t i = 0; i < columns.size(); ++i)
      places.try_emplace(key(columns[i].name), static_cast<std::int32_t>(i));
  }
}

std::int32_t CursorTraits::find(std::wstring_view field) const {
  auto found = places.find(std::wstring(field));
  if (found == places.end()) found = places.find(inSmallLetters(String(field)));
  return found == places.end() ? -1 : found->second;
}

bool GpCursorRow::isHeldByOthers() {
  AddRef();
  return Release() > 1;
}

HRESULT GpCursorRow::SetRow(IRowBuffer* buffer, IPropertySet* pipedValues) {
  buffer_ = buffer;
  pipedValues_ = pipedValues;
  if (pipedValues) set_.assign(traits_->columns.size(), false);
  return S_OK;
}

// --- Fields as properties ---------------------------------------------------------------------------

HRESULT GpCursorRow::GetIDsOfNames(REFIID id, LPOLESTR* names, UINT count, LCID locale, DISPID* ids) {
  const HRESULT own = DispatchObject::GetIDsOfNames(id, names, count, locale, ids);
  std::int32_t index = -1;
  if (SUCCEEDED(own) || !names || !ids || count == 0 || !column(names[0], index)) return own;
  return ids[0] = kFirstField + index, S_OK;
}

HRESULT GpCursorRow::Invoke(DISPID id, REFIID riid, LCID locale, WORD flags, DISPPARAMS* params,
                            VARIANT* result, EXCEPINFO* exception, UINT* argumentError) {
  if (id < kFirstField)
    return DispatchObject::Invoke(id, riid, locale, flags, params, result, exception, argumentError);
  if ((flags & DISPATCH_PROPERTYGET) && result) return InternalGetValue(id - kFirstField, result);
  if ((flags & (DISPATCH_PROPERTYPUT | DISPATCH_PROPERTYPUTREF)) && canWrite() && params && params->cArgs > 0)
    return InternalSetValue(id - kFirstField, params->rgvarg[0]);
  return DISP_E_MEMBERNOTFOUND;
}

// Hidden fields have no name.
const CursorTraits::Column* GpCursorRow::column(const wchar_t* name, std::int32_t& index) const {
  index = name && *name ? traits_->find(name) : -1;
  return index < 0 ? nullptr : &traits_->columns[static_cast<std::size_t>(index)];
}

// --- Values -------------------------------------------------------------------------------------------

HRESULT GpCursorRow::read(std::int32_t index, VARIANT* value) const {
  if (pipedValues_) {
    Variant found;
    BString words;
    RETURN_IF_FAILED(
        pipedValues_->GetProperty(traits_->columns[static_cast<std::size_t>(index)].name, found.out()));
    const auto refusal = query<IGPMessage>(found.object());  // of a value that the host could not read
    if (!refusal) return found.copyTo(value);
    refusal->get_Description(words.out());
    return reportError(E_FAIL, words.view());
  }
  return buffer_ ? buffer_->get_Value(index, value) : E_FAIL;
}

HRESULT GpCursorRow::write(std::int32_t index, const VARIANT& value) {
  if (!pipedValues_) return buffer_ ? buffer_->put_Value(index, value) : E_FAIL;
  const auto at = static_cast<std::size_t>(index);
  Variant kept(value);
  // What the field does not take is refused here, not when the host writes the row.
  if (traits_->columns[at].type != qiroFieldTypeGeometry) {
    ComPtr<IField> field;
    RETURN_IF_FAILED(traits_->fields->get_Field(index, field.out()));
    RETURN_IF_FAILED(valueForField(field.get(), value, kept.out()));
  }
  set_[at] = true;
  return pipedValues_->SetProperty(traits_->columns[at].name, kept);
}

HRESULT GpCursorRow::SetValue(const wchar_t* field, const VARIANT& value) {
  std::int32_t index = -1;
  return column(field, index) ? InternalSetValue(index, value) : E_FAIL;
}

HRESULT GpCursorRow::GetValue(const wchar_t* field, VARIANT* value) {
  std::int32_t index = -1;
  return column(field, index) ? InternalGetValue(index, value) : E_FAIL;
}

HRESULT GpCursorRow::SetNull(const wchar_t* field) {
  std::int32_t index = -1;
  const CursorTraits::Column* const found = column(field, index);
  if (!found || !canWrite()) return E_FAIL;
  if (found->type == qiroFieldTypeGeometry)
    return reportError(E_FAIL, L"The shape of a row can be changed, not taken away.");
  if (!found->nullable)
    return reportError(E_INVALIDARG, L"The field '" + found->name.str() + L"' needs a value.");
  return write(index, Variant::null());
}

HRESULT GpCursorRow::get_IsNull(const wchar_t* field, VARIANT_BOOL* null) {
  if (!null) return E_POINTER;
  *null = VARIANT_FALSE;
  std::int32_t index = -1;
  Variant value;
  if (!column(field, index) || traits_->insert) return E_FAIL;
  const HRESULT hr = read(index, value.out());
  if (SUCCEEDED(hr) && value.vt == VT_NULL) *null = VARIANT_TRUE;
  return hr;
}

HRESULT GpCursorRow::InternalSetValue(std::int32_t index, const VARIANT& value) {
  if (index < 0 || static_cast<std::size_t>(index) >= traits_->columns.size() || !canWrite()) return E_FAIL;
  const CursorTraits::Column& field = traits_->columns[static_cast<std::size_t>(index)];
  if (field.type == qiroFieldTypeOID)
    return reportError(E_INVALIDARG, L"'" + field.name.str() + L"' is given by the table, and stays.");
  if (value.vt == VT_ERROR) return SetNull(field.name);  // nothing was given
  if (field.type != qiroFieldTypeGeometry) return write(index, value);
  if (value.vt == VT_DISPATCH) return CreateSetGeometry(value.pdispVal);
  return reportError(
      E_FAIL, L"'" + field.name.str() + L"' takes a point, an array of points, or the shape of another row.");
}

HRESULT GpCursorRow::InternalGetValue(std::int32_t index, VARIANT* value) {
  if (!value) return E_POINTER;
  if (index < 0 || static_cast<std::size_t>(index) >= traits_->columns.size()) return E_FAIL;
  if (traits_->insert) return reportError(E_FAIL, L"The fields of a new row can be set, not read.");
  VariantClear(value);
  const HRESULT hr = read(index, value);
  // A shape that cannot be read is no missing one.
  if (FAILED(hr) || traits_->columns[static_cast<std::size_t>(index)].type != qiroFieldTypeGeometry)
    return hr;
  return showGeometry(value);
}

// All geometries of a cursor come in one object, which shows the newest.
HRESULT GpCursorRow::showGeometry(VARIANT* value) {
  const auto geometry = value->vt == VT_UNKNOWN ? query<IGeometry>(value->punkVal) : nullptr;
  if (!geometry) {
    VariantClear(value);
    value->vt = VT_NULL;
    return S_FALSE;
  }
  if (traits_->access == RowAccess::byItself && traits_->reference)
    RETURN_IF_FAILED(geometry->Project(traits_->reference.get()));
  if (shown_) {
    shown_->setGeometry(geometry.get(), false);
  } else {
    shown_ = make<GpDescribeGeometry>(geometry.get(), false);
  }
  return answerDispatch(query<IUnknown>(shown_).get(), value);
}

// Whichever geometry field the script named, the shape is the first one.
HRESULT GpCursorRow::CreateSetGeometry(IDispatch* source) {
  if (traits_->geometryType == qiroGeometryNull || traits_->geometryColumn < 0) return E_FAIL;
  ComPtr<IGeometry> geometry;
  RETURN_IF_FAILED(GeoprocessingUtil::CreateGeometryFromDispatch(traits_->geometryType, traits_->hasM,
                                                                 traits_->hasZ, traits_->reference.get(),
                                                                 traits_->defaultZ, source, geometry.out()));
  if (pipedValues_) return write(traits_->geometryColumn, Variant(query<IUnknown>(geometry).get()));
  if (const auto feature = query<IFeature>(buffer_)) return feature->putref_Shape(geometry.get());
  const auto buffer = query<IFeatureBuffer>(buffer_);
  return buffer ? buffer->putref_Shape(geometry.get()) : E_FAIL;
}

// --- Writing ------------------------------------------------------------------------------------------

HRESULT GpCursorRow::UpdateRow(ICursor* cursor, std::int32_t pipedCursor) {
  if (!cursor && pipedCursor == 0) return E_POINTER;
  if (!traits_->update) return E_FAIL;
  if (pipedCursor != 0) return ReturnPipedRow(pipedCursor, false);
  const auto row = query<IRow>(buffer_);
  if (!row) return E_FAIL;
  return traits_->access == RowAccess::throughCursor ? cursor->UpdateRow(row.get()) : row->Store();
}

HRESULT GpCursorRow::DeleteRow(ICursor* cursor, std::int32_t pipedCursor) {
  if (!cursor && pipedCursor == 0) return E_POINTER;
  if (!traits_->update) return E_FAIL;
  if (pipedCursor != 0) {
    PipeChannel* const channel = traits_->script->GetOperationsChannel();
    channel->writeWord(static_cast<std::uint32_t>(PipeOperation::deleteRow));
    channel->writeWord(static_cast<std::uint32_t>(pipedCursor));
    return channel->readResult();
  }
  const auto row = query<IRow>(buffer_);
  if (!row) return E_FAIL;
  return traits_->access == RowAccess::throughCursor ? cursor->DeleteRow() : row->Delete();
}

HRESULT GpCursorRow::InsertRow(ICursor* cursor, std::int32_t pipedCursor) {
  if (!cursor && pipedCursor == 0) return E_POINTER;
  if (!traits_->insert) return E_FAIL;
  if (pipedCursor != 0) return ReturnPipedRow(pipedCursor, true);
  InfoTableNoNullValues(traits_->table.get(), buffer_.get());
  if (++inserted_ % kInsertsPerFlush == 0) RETURN_IF_FAILED(cursor->Flush());
  Variant id;
  return cursor->InsertRow(buffer_.get(), &id);
}

// One value a field; an empty one for what the script did not set.
HRESULT GpCursorRow::ReturnPipedRow(std::int32_t cursor, bool insert) {
  PipeChannel* const channel = traits_->script->GetOperationsChannel();
  channel->clear();
  for (std::size_t i = 0; i < traits_->columns.size(); ++i) {
    Variant value;
    if (set_[i]) pipedValues_->GetProperty(traits_->columns[i].name, value.out());
    RETURN_IF_FAILED(channel->add(value));
  }
  channel->writeWord(
      static_cast<std::uint32_t>(insert ? PipeOperation::insertRow : PipeOperation::updateRow));
  channel->writeWord(static_cast<std::uint32_t>(cursor));
  channel->writeBlob();
  return channel->readResult();
}

HRESULT GpCursorRow::get_IsInsertCursor(VARIANT_BOOL* insert) {
  return insert ? (*insert = traits_->insert ? VARIANT_TRUE : VARIANT_FALSE, S_OK) : E_POINTER;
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
