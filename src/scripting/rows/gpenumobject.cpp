#include "src/scripting/rows/gpenumobject.h"

#include "platform/com/clone.h"
#include "platform/gp/fieldvalues.h"
#include "platform/objects/typelibrary.h"
#include "platform/text/errortext.h"
#include "src/scripting/describe/gpdescribedata.h"

namespace qiro {
namespace {

constexpr TypeMember kMembers[] = {
    methodOf<&IGpEnumObject::Reset>(L"Reset", 1),
    methodOf<&IGpEnumObject::Next>(L"Next", 2),
    methodOf<&IGpEnumObject::NewRow>(L"NewRow", 3),
    methodOf<&IGpEnumObject::UpdateRow>(L"UpdateRow", 4),
    methodOf<&IGpEnumObject::InsertRow>(L"InsertRow", 5),
    methodOf<&IGpEnumObject::DeleteRow>(L"DeleteRow", 6),
};
const TypeRegistration registration = describeInterface<IGpEnumObject>(scriptingLibrary, kMembers);

constexpr struct {
  const wchar_t* name;
  qiroFieldType type;
} kFieldTypes[] = {
    {L"SmallInteger", qiroFieldTypeSmallInteger},
    {L"Integer", qiroFieldTypeInteger},
    {L"Single", qiroFieldTypeSingle},
    {L"Double", qiroFieldTypeDouble},
    {L"String", qiroFieldTypeString},
    {L"Date", qiroFieldTypeDate},
    {L"OID", qiroFieldTypeOID},
    {L"Geometry", qiroFieldTypeGeometry},
    {L"Blob", qiroFieldTypeBlob},
    {L"Guid", qiroFieldTypeGUID},
    {L"GlobalID", qiroFieldTypeGlobalID},
    {L"Raster", qiroFieldTypeRaster},
};

// Unknown for "All" and every other word: fields of all types.
qiroFieldType fieldTypeOf(const wchar_t* name) {
  for (const auto& each : kFieldTypes)
    if (String(name).CompareNoCase(each.name) == 0) return each.type;
  return qiroFieldTypeUnknown;
}

// A dataset's fields under the names that its layer gives them; hidden ones without a name.
HRESULT renamed(IFields* fields, IGPFieldInfo* info, ComPtr<IFields>& result) {
  const auto list = create<IFieldsEdit>(CLSID_Fields);
  std::int32_t count = 0;
  if (!list) return E_FAIL;
  RETURN_IF_FAILED(fields->get_FieldCount(&count));
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<IField> field;
    ComPtr<IClone> copy;
    BString name, newName;
    std::int32_t entry = -1;
    VARIANT_BOOL visible = VARIANT_FALSE;
    RETURN_IF_FAILED(fields->get_Field(i, field.out()));
    RETURN_IF_FAILED(query<IClone>(field)->Clone(copy.out()));
    field->get_Name(name.out());
    if (info->FindByFieldName(name, &entry) == S_OK && entry >= 0) {
      info->get_Visible(entry, &visible);
      info->get_NewName(entry, newName.out());
      query<IFieldEdit>(copy)->put_Name(visible ? newName.c_str() : L"");
    }
    RETURN_IF_FAILED(list->AddField(query<IField>(copy).get()));
  }
  return result = query<IFields>(list), S_OK;
}

// Nobody asks any more how the cursor has ended: the messages tell of it.
void tellLost() {
  const String words = takeErrorText();
  if (const auto script = GpScriptBase::GetGpScriptBase())
    script->AddError(words.IsEmpty() ? L"Rows that were written could not be kept." : words.c_str(), 0);
}

HRESULT emptyValues(IFields* fields, ComPtr<IPropertySet>& values) {
  values = create<IPropertySet>(CLSID_PropertySet);
  std::int32_t count = 0;
  if (!values) return E_FAIL;
  RETURN_IF_FAILED(fields->get_FieldCount(&count));
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<IField> field;
    BString name;
    if (SUCCEEDED(fields->get_Field(i, field.out())) && SUCCEEDED(field->get_Name(name.out())))
      values->SetProperty(name, Variant());
  }
  return S_OK;
}

}  // namespace

DispatchClass GpEnumObject::s_class{L"GpEnumObject", scriptingLibrary.id, IGpEnumObject::iid};

GpEnumObject::GpEnumObject() : utilities_(create<IGPUtilities>(CLSID_GPUtilities)) {}

void GpEnumObject::OnFinalRelease() {
  if (FAILED(closeCursor())) tellLost();
  DispatchObject::OnFinalRelease();
}

HRESULT endRows(IUnknown* object) {
  const auto rows = query<IGpEnumObject>(object);
  auto* const own = dynamic_cast<GpEnumObject*>(rows.get());
  return own ? own->closeCursor() : S_OK;
}
bool isListOfScript(IUnknown* object) {
  const auto items = query<IGpEnumObject>(object);
  const auto* const own = dynamic_cast<GpEnumObject*>(items.get());
  return own ? !own->hasCursor() : query<IGpEnumList>(object) != nullptr;
}

bool GpEnumObject::matches(const wchar_t* pattern, const BString& name) const {
  return !pattern || !*pattern || (utilities_ && utilities_->MatchesWildCard(pattern, name) == S_OK);
}

// --- Lists --------------------------------------------------------------------------------------------

HRESULT GpEnumObject::clear() {
  const HRESULT closed = closeCursor();
  items_.clear();
  next_ = 0;
  return closed;
}

HRESULT GpEnumObject::SetFields(IFields* fields, const wchar_t* pattern, const wchar_t* type) {
  RETURN_IF_FAILED(clear());
  std::int32_t count = 0;
  const qiroFieldType wanted = fieldTypeOf(type);
  if (fields) fields->get_FieldCount(&count);
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<IField> field;
    qiroFieldType found = qiroFieldTypeUnknown;
    BString name;
    if (FAILED(fields->get_Field(i, field.out())) || !field) continue;
    field->get_Type(&found), field->get_Name(name.out());
    if ((wanted == qiroFieldTypeUnknown || wanted == found) && matches(pattern, name))
      if (const auto object = scriptObjectOf(field.get())) items_.push_back(object);
  }
  return S_OK;
}

HRESULT GpEnumObject::SetIndexes(IIndexes* indexes, const wchar_t* pattern) {
  RETURN_IF_FAILED(clear());
  std::int32_t count = 0;
  if (indexes) indexes->get_IndexCount(&count);
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<IIndex> index;
    BString name;
    if (FAILED(indexes->get_Index(i, index.out())) || !index) continue;
    index->get_Name(name.out());
    if (matches(pattern, name)) items_.push_back(scriptObjectOf(index.get()));
  }
  return S_OK;
}

HRESULT GpEnumObject::SetArray(IArray* array) {
  RETURN_IF_FAILED(clear());
  for (const auto& element : elementsOf<IUnknown>(array))
    if (const auto object = scriptObjectOf(element.get())) items_.push_back(object);
  return S_OK;
}

// --- Cursors ------------------------------------------------------------------------------------------

HRESULT GpEnumObject::SetPipeAndTable(GpScriptBase* script, ITable* table,
                                      ITransactionsObject* transactions) {
  const HRESULT closed = closeCursor();
  traits_.script = script;
  traits_.table = table;
  transactions_ = transactions;
  return closed;
}

HRESULT GpEnumObject::SetCursor(ICursor* cursor, std::int32_t pipedCursor, IFields* fields,
                                IGPFieldInfo* fieldInfo, IRowBuffer* buffer, IPropertySet* pipedValues,
                                VARIANT_BOOL update, std::int32_t mode, qiroGeometryType geometryType,
                                ISpatialReference* reference, VARIANT_BOOL hasM, VARIANT_BOOL hasZ,
                                double defaultZ) {
  RETURN_IF_FAILED(clear());
  if ((!cursor && pipedCursor == -1) || !fields) return E_POINTER;
  traits_.access = static_cast<RowAccess>(mode);
  traits_.insert = buffer || pipedValues;
  traits_.update = update && !traits_.insert;
  traits_.geometryType = geometryType;
  traits_.reference = reference;
  traits_.hasM = hasM, traits_.hasZ = hasZ, traits_.defaultZ = defaultZ;
  traits_.fields = fields;
  if (fieldInfo) RETURN_IF_FAILED(renamed(fields, fieldInfo, traits_.fields));
  traits_.findColumns();
  cursor_ = cursor;
  pipedCursor_ = pipedCursor;
  return S_OK;
}

HRESULT GpEnumObject::closeCursor() {
  const auto cursor = std::exchange(cursor_, nullptr);
  const std::int32_t piped = std::exchange(pipedCursor_, 0);
  row_.reset();
  traitsOfRows_.reset();
  const auto purpose = traits_.insert   ? RowPurpose::insert
                       : traits_.update ? RowPurpose::update
                                        : RowPurpose::search;
  if (cursor) return endCursor(*cursor, purpose, std::exchange(transactions_, nullptr), edits_);
  if (piped == 0 || !traits_.script) return S_OK;
  PipeChannel* const channel = traits_.script->GetOperationsChannel();
  const bool told = channel->writeWord(static_cast<std::uint32_t>(PipeOperation::clearCursor)) &&
                    channel->writeWord(static_cast<std::uint32_t>(piped)) && channel->send();
  return told ? S_OK : E_FAIL;
}

// Points the row object at another row.
HRESULT GpEnumObject::show(IRowBuffer* buffer, IPropertySet* pipedValues, IDispatch** row) {
  if (!traitsOfRows_) traitsOfRows_ = std::make_shared<const CursorTraits>(traits_);
  if (!row_) row_ = make<GpCursorRow>(traitsOfRows_);
  row_->SetRow(buffer, pipedValues);
  return query<IDispatch>(row_).copyTo(row);
}

HRESULT GpEnumObject::Next(IDispatch** object) {
  if (!object) return E_POINTER;
  *object = nullptr;
  if (!hasCursor()) return next_ < items_.size() ? query<IDispatch>(items_[next_++]).copyTo(object) : S_FALSE;
  if (traits_.insert) return E_FAIL;
  ComPtr<IRow> row;
  ComPtr<IPropertySet> values;
  const bool isKept = row_ && row_->isHeldByOthers();
  if (row_ && !isKept) row_->SetRow(nullptr, nullptr);  // the cursor may use its row again
  const HRESULT hr =
      cursor_ ? nextRow(*cursor_, traits_.update, transactions_, row.out()) : pipedNextRowInArea(values);
  if (hr != S_OK) return hr;
  if (isKept) row_.reset();
  return show(row.get(), values.get(), object);
}

HRESULT GpEnumObject::NewRow(IDispatch** row) {
  if (!row) return E_POINTER;
  *row = nullptr;
  if (!traits_.insert || !hasCursor()) return E_FAIL;
  ComPtr<IRowBuffer> buffer;
  ComPtr<IPropertySet> values;
  RETURN_IF_FAILED(traits_.table ? traits_.table->CreateRowBuffer(buffer.out())
                                 : emptyValues(traits_.fields.get(), values));
  return show(buffer.get(), values.get(), row);
}

// A cursor changes the row that it stands on; given a row of another one, it would change its own.
HRESULT GpEnumObject::checkCurrent(IDispatch* row) const {
  if (!row) return E_POINTER;
  if (!traits_.update || !query<IGpCursorRow2>(row)) return E_FAIL;
  return query<IDispatch>(row_).get() == row
             ? S_OK
             : reportError(E_INVALIDARG, L"The row belongs to another cursor.");
}

HRESULT GpEnumObject::UpdateRow(IDispatch* row) {
  RETURN_IF_FAILED(checkCurrent(row));
  return row_->UpdateRow(cursor_.get(), pipedCursor_);
}

HRESULT GpEnumObject::DeleteRow(IDispatch* row) {
  RETURN_IF_FAILED(checkCurrent(row));
  return row_->DeleteRow(cursor_.get(), pipedCursor_);
}

// A row of another cursor that reads is copied; one of another insert cursor goes in as it is.
HRESULT GpEnumObject::InsertRow(IDispatch* row) {
  if (!row) return E_POINTER;
  auto inserted = query<IGpCursorRow2>(row);
  VARIANT_BOOL isNew = VARIANT_FALSE;
  if (!traits_.insert || !inserted) return E_FAIL;
  inserted->get_IsInsertCursor(&isNew);
  if (!isNew) {
    ComPtr<IDispatch> copy;
    RETURN_IF_FAILED(CopyRow(inserted.get(), copy.out()));
    inserted = query<IGpCursorRow2>(copy);
  }
  RETURN_IF_FAILED(beginWithFirstRow(transactions_.get()));
  return inserted->InsertRow(cursor_.get(), pipedCursor_);
}

// Fields by their names, the shape by its kind. What the source does not have stays empty; a value that the
// target refuses ends the copy.
HRESULT GpEnumObject::CopyRow(IGpCursorRow2* source, IDispatch** copy) {
  BString id, shape;
  std::int32_t count = 0;
  RETURN_IF_FAILED(NewRow(copy));
  RETURN_IF_FAILED(source->GetOIDandGeomFieldNames(id.out(), shape.out()));
  RETURN_IF_FAILED(traits_.fields->get_FieldCount(&count));
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<IField> field;
    BString name;
    qiroFieldType type = qiroFieldTypeUnknown;
    VARIANT_BOOL nullable = VARIANT_FALSE;
    Variant value;
    RETURN_IF_FAILED(traits_.fields->get_Field(i, field.out()));
    field->get_Name(name.out()), field->get_Type(&type), field->get_IsNullable(&nullable);
    if (type == qiroFieldTypeOID || name.IsEmpty()) continue;
    const bool isShape = type == qiroFieldTypeGeometry;
    const HRESULT got = source->GetValue(isShape ? shape : name, value.out());
    // Where the source has no such field that is no failure.
    if (FAILED(got) && (isShape ? !shape.IsEmpty() : got != E_FAIL)) return got;
    if (got != S_OK) continue;
    if (value.vt == VT_NULL && !nullable) continue;  // its default comes when the row is inserted
    if (const HRESULT hr = row_->SetValue(name, value); FAILED(hr))
      return reportError(hr, L"The field '" + std::wstring(name) + L"' does not take the value of the row. " +
                                 takeErrorText().str());
  }
  return S_OK;
}

HRESULT GpEnumObject::pipedNextRowInArea(ComPtr<IPropertySet>& values) {
  for (;;) {
    ComPtr<IGeometry> shape;
    const HRESULT hr = PipedNextRow(values, shape);
    if (hr != S_OK || !area_) return hr;
    VARIANT_BOOL outside = VARIANT_TRUE;
    if (const auto relation = query<IRelationalOperator>(shape))
      RETURN_IF_FAILED(relation->Disjoint(area_.get(), &outside));
    if (!outside) return S_OK;
  }
}

HRESULT GpEnumObject::PipedNextRow(ComPtr<IPropertySet>& values, ComPtr<IGeometry>& shape) {
  PipeChannel* const channel = traits_.script ? traits_.script->GetOperationsChannel() : nullptr;
  if (!channel) return E_FAIL;
  channel->writeWord(static_cast<std::uint32_t>(PipeOperation::nextRow));
  channel->writeWord(static_cast<std::uint32_t>(pipedCursor_));
  const HRESULT hr = channel->readResult();
  if (hr != S_OK) return hr;
  std::int32_t count = 0;
  RETURN_IF_FAILED(channel->readBlob());
  RETURN_IF_FAILED(traits_.fields->get_FieldCount(&count));
  values = create<IPropertySet>(CLSID_PropertySet);
  if (!values) return E_FAIL;
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<IField> field;
    BString name;
    Variant value;
    RETURN_IF_FAILED(traits_.fields->get_Field(i, field.out()));
    RETURN_IF_FAILED(channel->take(value.out()));
    if (!shape) shape = query<IGeometry>(value.object());
    field->get_Name(name.out());
    RETURN_IF_FAILED(values->SetProperty(name, value));
  }
  return S_OK;
}

}  // namespace qiro
