/*
 * Describes the layout of a value table, column by column, and checks types and values against it.
 * Column entries hold a type, a display name, a width and a control, and the type may be null.
 * From this list the code makes empty or filled tables, a storable name, and messages that mirror
 * the shape of what was checked. Something that is not a table is checked against the first
 * column's type, if there is one. Callers must therefore look at the messages, since a rejected
 * type or value is reported there and not necessarily by the result code.
 */
#include "qiro/values/gpvaluetabletypebase.h"

#include "platform/com/createinstance.h"
#include "platform/geodatabase/name.h"
#include "platform/gp/domain.h"
#include "platform/gp/messages.h"
#include "platform/gp/tables.h"
#include "qiro/values/clonecompare.h"

namespace qiro {
namespace {

// The list is handed out through its IGPMessage interface, so the caller gets one message that
// holds the others.
HRESULT handOutList(const ComPtr<IGPMessages>& list, IGPMessage** message) {
  return list->QueryInterface(IGPMessage::iid, reinterpret_cast<void**>(message));
}

}  // namespace

// Null stands for an index outside the list, which the callers turn into E_INVALIDARG. The pointer
// is good only until columns_ changes.
const GPValueTableTypeBase::Column* GPValueTableTypeBase::columnAt(std::int32_t index) const {
  return index >= 0 && static_cast<std::size_t>(index) < columns_.size()
             ? &columns_[static_cast<std::size_t>(index)]
             : nullptr;
}

HRESULT GPValueTableTypeBase::get_Count(std::int32_t* count) {
  return count ? (*count = static_cast<std::int32_t>(columns_.size()), S_OK) : E_POINTER;
}
HRESULT GPValueTableTypeBase::get_DataType(std::int32_t index, IGPDataType** type) {
  if (!type) return E_POINTER;
  *type = nullptr;
  const Column* const column = columnAt(index);
  return column ? column->type.copyTo(type) : E_INVALIDARG;
}
HRESULT GPValueTableTypeBase::get_Width(std::int32_t index, std::int32_t* width) {
  if (!width) return E_POINTER;
  const Column* const column = columnAt(index);
  return column ? (*width = column->width, S_OK) : E_INVALIDARG;
}
HRESULT GPValueTableTypeBase::get_DisplayName(std::int32_t index, BSTR* name) {
  const Column* const column = columnAt(index);
  return column ? answerText(column->displayName.view(), name) : E_INVALIDARG;
}
HRESULT GPValueTableTypeBase::get_ControlCLSID(std::int32_t index, IUID** control) {
  if (!control) return E_POINTER;
  *control = nullptr;
  const Column* const column = columnAt(index);
  return column ? column->control.copyTo(control) : E_INVALIDARG;
}

// A width of 0 asks for the default of 20; other widths are kept as given. The type is not
// checked, so a column may have none.
HRESULT GPValueTableTypeBase::AddDataType(IGPDataType* type, const wchar_t* displayName, std::int32_t width,
                                          IUID* control) {
  columns_.push_back({type, displayName, width == 0 ? 20 : width, control});
  return S_OK;
}
HRESULT GPValueTableTypeBase::RemoveDataType(std::int32_t index) {
  if (!columnAt(index)) return E_INVALIDARG;
  columns_.erase(columns_.begin() + index);
  return S_OK;
}
HRESULT GPValueTableTypeBase::Clear() { return columns_.clear(), S_OK; }

HRESULT GPValueTableTypeBase::get_FullName(IName** name) {
  if (!name) return E_POINTER;
  *name = nullptr;
  const auto made = create<IGPValueTableTypeName>(CLSID_GPValueTableTypeName);
  if (!made) return E_FAIL;
  for (const Column& column : columns_) {
    ComPtr<IName> typeName;
    // A column without a type still gets its entry in the name, so the positions there match those
    // in this list.
    if (column.type) RETURN_IF_FAILED(column.type->get_FullName(typeName.out()));
    RETURN_IF_FAILED(made->AddColumn(query<IGPDataTypeName>(typeName).get(), column.displayName, column.width,
                                     column.control.get()));
  }
  return made->QueryInterface(IName::iid, reinterpret_cast<void**>(name));
}

// Makes a table with these columns and, if there is a text, fills it. The value reaches the caller
// only when every step has succeeded; otherwise it stays null.
HRESULT GPValueTableTypeBase::CreateValue(const wchar_t* text, IGPValue** value) {
  if (!value) return E_POINTER;
  *value = nullptr;
  ComPtr<IGPValue> made;
  // The text is held back at this point, because GPValueTableBase::SetAsText ignores a text as
  // long as the table has no columns.
  GPDataType::CreateValue(nullptr, made.out());
  const auto table = query<IGPValueTable>(made);
  if (!table) return E_FAIL;
  // GPValueTableBase::AddDataType refuses a null type, so for such a table a column without a type
  // ends the call with E_POINTER.
  for (const Column& column : columns_) RETURN_IF_FAILED(table->AddDataType(column.type.get()));
  if (text && *text) {
    ComPtr<IGPMessage> message;
    RETURN_IF_FAILED(made->SetAsText(text, message.out()));
  }
  return made.copyTo(value);
}

// Answers with one message per column when the other type is a table of the same width. A
// different number of columns gives a single error message for the type as a whole.
HRESULT GPValueTableTypeBase::ValidateDataType(IGPDataType* type, IGPMessage** message) {
  if (!message) return E_POINTER;
  *message = nullptr;
  const auto table = query<IGPValueTableType>(type);
  if (!table) {
    // A plain type is judged by the first column alone, so a type that this column takes is
    // accepted in place of a table.
    if (!columns_.empty() && columns_[0].type) return columns_[0].type->ValidateDataType(type, message);
    const HRESULT hr = MakeDataTypeErrorMessage(false, type, message);
    return FAILED(hr) ? hr : S_OK;
  }
  std::int32_t count = 0;
  table->get_Count(&count);
  if (static_cast<std::size_t>(count) != columns_.size())
    return MakeDataTypeErrorMessage(false, type, message);
  const auto list = create<IGPMessages>(CLSID_GPMessages);
  if (!list) return E_FAIL;
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<IGPDataType> theirs;
    ComPtr<IGPMessage> outcome;
    table->get_DataType(i, theirs.out());
    // A column without a type takes nothing.
    const auto& mine = columns_[static_cast<std::size_t>(i)].type;
    if (mine) mine->ValidateDataType(theirs.get(), outcome.out());
    // The list needs an entry for each column to keep its positions. Where no message came back,
    // an error message fills the place.
    if (!outcome) MakeDataTypeErrorMessage(false, theirs.get(), outcome.out());
    list->Add(outcome.get());
  }
  return handOutList(list, message);
}

// The messages are nested like the table: a list with one entry per record, each a list with one
// entry per column. Three records of two columns give three lists of two messages.
HRESULT GPValueTableTypeBase::ValidateValue(IGPValue* value, IGPDomain* domain, IGPMessage** message) {
  if (!message) return E_POINTER;
  *message = nullptr;
  ComPtr<IGPValue> plain;
  // The result of the unpacking is kept and returned at the end, so it is not lost behind the
  // messages.
  const HRESULT unwrapped = UnpackValue(value, plain.out());
  const auto table = query<IGPValueTable>(plain);
  std::int32_t width = 0, height = 0;
  if (table) table->get_DataTypeCount(&width), table->get_RecordCount(&height);
  if (!table && !columns_.empty() && columns_[0].type) {
    // The first column's type gets the value as it came in, not the unpacked one, along with the
    // first part of the domain.
    return columns_[0].type->ValidateValue(value, partOf(domain, 0).get(), message);
  }
  // This also catches a value that is no table when there is no typed first column to judge it.
  if (!table || static_cast<std::size_t>(width) != columns_.size()) {
    const HRESULT hr = MakeValueErrorMessage(false, plain.get(), message);
    return FAILED(hr) ? hr : unwrapped;
  }
  const auto all = create<IGPMessages>(CLSID_GPMessages);
  if (!all) return E_FAIL;
  for (std::int32_t record = 0; record < height; ++record) {
    const auto cells = create<IGPMessages>(CLSID_GPMessages);
    if (!cells) return E_FAIL;
    for (std::int32_t column = 0; column < width; ++column) {
      const auto columnDomain = partOf(domain, column);
      // A column's domain may itself be composite, and then it has a part for each record. Record
      // 2 of column 1 is checked against part 2 of part 1; with a simple domain in part 1, all
      // records of that column share it.
      const auto cellDomain =
          query<IGPCompositeDomain>(columnDomain) ? partOf(columnDomain.get(), record) : columnDomain;
      ComPtr<IGPValue> cell;
      ComPtr<IGPMessage> outcome;
      table->GetValue(record, column, cell.out());
      const auto& type = columns_[static_cast<std::size_t>(column)].type;
      if (type) type->ValidateValue(cell.get(), cellDomain.get(), outcome.out());
      // A cell without an outcome, as in a column without a type, gets an error message, so the
      // entries stay in line with the columns.
      if (!outcome) MakeValueErrorMessage(false, cell.get(), outcome.out());
      cells->Add(outcome.get());
    }
    all->Add(query<IGPMessage>(cells).get());
  }
  RETURN_IF_FAILED(handOutList(all, message));
  return unwrapped;
}

HRESULT GPValueTableTypeBase::Assign(IClone* source) {
  if (!source) return E_POINTER;
  const auto from = query<IGPValueTableType>(source);
  if (!from) return E_INVALIDARG;
  if (isSameObject<IClone, IClone>(source, this)) return S_OK;
  std::int32_t count = 0;
  RETURN_IF_FAILED(from->get_Count(&count));
  for (std::int32_t i = 0; i < count; ++i) {
    Column column;
    BString name;
    from->get_DataType(i, column.type.out());
    from->get_DisplayName(i, name.out());
    from->get_Width(i, &column.width);
    from->get_ControlCLSID(i, column.control.out());
    column.displayName = name.c_str();
    columns_.push_back(std::move(column));
  }
  return S_OK;
}

// Only the number of columns and their types count here, with the base class deciding last;
// differing names, widths or controls are not looked at. A source whose count cannot be read is
// reported as unequal, not as an error.
HRESULT GPValueTableTypeBase::IsEqual(IClone* other, VARIANT_BOOL* equal) {
  if (!other || !equal) return E_POINTER;
  *equal = VARIANT_FALSE;
  const auto that = query<IGPValueTableType>(other);
  std::int32_t count = 0;
  if (!that || FAILED(that->get_Count(&count)) || static_cast<std::size_t>(count) != columns_.size())
    return S_OK;
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<IGPDataType> theirs;
    that->get_DataType(i, theirs.out());
    // A column without a type on the other side makes the two unequal, even if the column here has
    // none either.
    if (!theirs || AreClonesDifferent(columns_[static_cast<std::size_t>(i)].type, theirs)) return S_OK;
  }
  return GPDataType::IsEqual(other, equal);
}

}  // namespace qiro
