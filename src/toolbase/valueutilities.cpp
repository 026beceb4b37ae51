// Small helpers of tools: domains, outputs that follow inputs, attributes of cut features, defaults.
#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/cursor.h"
#include "platform/geodatabase/fields.h"
#include "platform/geodatabase/table.h"
#include "platform/geometry/geometry.h"
#include "platform/gp/fieldvalues.h"
#include "qiro/toolbase/gpfunctionbase.h"

namespace qiro {
namespace {

bool isAccepted(IGPCodedValueDomain* domain, IGPValue* value) {
  const auto members = query<IGPDomain>(domain);
  ComPtr<IGPMessage> message;
  // Informative is the starting point, so a value is accepted when there is no domain or the
  // domain gives no message; a warning or an error turns it down.
  qiroGPMessageType type = qiroGPMessageTypeInformative;
  if (members) members->MemberOf(value, message.out());
  if (message) message->get_Type(&type);
  return type == qiroGPMessageTypeInformative;
}

template <class Measured>
double ratioOf(IGeometry* whole, IGeometry* part, HRESULT (Measured::*measure)(double*)) {
  const auto first = query<Measured>(whole), second = query<Measured>(part);
  double all = 0, some = 0;
  // GetRatio has asked the whole for this interface already, so only the part is tested for null.
  // A part of another kind, or a failed measurement, gives 1, which leaves values as they are.
  if (!second || FAILED((first.get()->*measure)(&all)) || FAILED((second.get()->*measure)(&some))) return 1;
  // A part of 25 in a whole of 100 gives 0.25. A whole that measures 0 gives 1 instead of a
  // division by zero.
  return all > 0 ? some / all : 1;
}

// What a field holds when nobody gives it a value.
struct FieldDefault {
  bool special = false;  // dates, shapes and the like: null by the first flag too
  Variant value;
};

FieldDefault defaultOf(qiroFieldType type) {
  switch (type) {
    case qiroFieldTypeSmallInteger: {
      Variant zero;
      // The tag is set by hand so that the zero has the width of the field, a 16-bit integer here
      // and a 32-bit float for single fields.
      zero.vt = VT_I2;
      return {false, zero};
    }
    case qiroFieldTypeInteger:
      return {false, Variant(0)};
    case qiroFieldTypeSingle: {
      Variant zero;
      zero.vt = VT_R4;
      return {false, zero};
    }
    case qiroFieldTypeDouble:
      return {false, Variant(0.0)};
    case qiroFieldTypeString:
    case qiroFieldTypeGUID:
      return {false, Variant(L"")};
    case qiroFieldTypeDate:
    case qiroFieldTypeGeometry:
    case qiroFieldTypeBlob:
    case qiroFieldTypeRaster:
    case qiroFieldTypeGlobalID:
      return {true, {}};
    // Types not named above get an empty variant and are not special, so nullForSpecialKinds does
    // not touch them.
    default:
      return {};
  }
}

}  // namespace

void GPFunctionBase::UpdateValue(IArray* values, std::int32_t index, IGPCodedValueDomain* domain) {
  ComPtr<IGPValue> value, first;
  std::int32_t count = 0;
  if (!domain || FAILED(UnpackGPValue(values, index, value.out()))) return;
  domain->get_CodeCount(&count);
  // A value outside the list becomes the first entry, by way of its text: with the codes "A" and
  // "B", a "C" turns into "A". A list without codes leaves the value alone.
  if (value && count > 0 && !isAccepted(domain, value.get()) &&
      SUCCEEDED(domain->get_Value(0, first.out()))) {
    BString text;
    ComPtr<IGPMessage> ignored;
    first->GetAsText(text.out());
    value->SetAsText(text, ignored.out());
    // A variable hands out a copy: the changed value goes back.
    PackGPValue(value.get(), values, index);
  }
  // The domain is set even when the value was accepted or could not be replaced.
  PutDomain(values, index, query<IGPDomain>(domain).get());
}

HRESULT GPFunctionBase::MakeBooleanDomain(const wchar_t* trueName, const wchar_t* falseName,
                                          IGPCodedValueDomain** domain) {
  if (!domain) return E_POINTER;
  *domain = nullptr;
  const auto made = create<IGPCodedValueDomain>(CLSID_GPCodedValueDomain);
  if (!made) return E_FAIL;
  // True goes in before false, and the order counts, since UpdateValue falls back on the entry at
  // index 0.
  for (const auto& [flag, name] : {std::pair{VARIANT_TRUE, trueName}, {VARIANT_FALSE, falseName}}) {
    const auto value = create<IGPBoolean>(CLSID_GPBoolean);
    if (!value) return E_FAIL;
    value->put_Value(flag);
    RETURN_IF_FAILED(made->AddCode(query<IGPValue>(value).get(), name));
  }
  // The caller's pointer is filled only once both codes are in, so a failure on the way leaves it
  // null.
  return made.copyTo(domain);
}

void GPFunctionBase::UpdateOutputAsInputValue(IArray* values, std::int32_t output, std::int32_t input) {
  ComPtr<IGPValue> given, current;
  if (FAILED(UnpackGPValue(values, input, given.out())) || !given) return;
  if (FAILED(UnpackGPValue(values, output, current.out()))) return;
  // An output without a value object counts as empty and is filled.
  VARIANT_BOOL empty = VARIANT_TRUE;
  if (current) current->IsEmpty(&empty);
  const auto parameter = elementAt<IGPParameter>(values, output);
  qiroGPParameterType type = qiroGPParameterTypeRequired;
  if (!parameter || FAILED(parameter->get_ParameterType(&type))) return;
  // A derived output follows the input on every call. Any other is filled only while it is empty,
  // so a value that was entered stays.
  if (type != qiroGPParameterTypeDerived && !empty) return;
  // A pathless value is handed on as it is, any other as a clone, so that the output does not
  // share its object with the input. If the clone fails, the output keeps what it had.
  const auto taken = query<IGPPathlessValue>(given) ? given : cloneOf(given);
  if (taken) PackGPValue(taken.get(), values, output);
}

double GPFunctionBase::GetRatio(IGeometry* whole, IGeometry* part) {
  // Area comes before length, so a shape that offers both is measured by its area.
  if (query<IArea>(whole)) return ratioOf(whole, part, &IArea::get_Area);
  if (query<ICurve>(whole)) return ratioOf(whole, part, &ICurve::get_Length);
  return 1;
}

void GPFunctionBase::UpdateValueByRatio(Variant& value, double ratio, bool apply) {
  // With a ratio of 0.25 a value of 80 becomes 20. The product is a double, so an integer changes
  // its type; what is no number stays as it is.
  if (apply && value.isNumber()) value = Variant(value.number() * ratio);
}

std::int32_t GPFunctionBase::FindField(ITable* table, IGPFieldInfo* fieldInfo, const wchar_t* name) {
  std::int32_t index = -1;
  if (!table) return index;
  BString source(name);
  if (fieldInfo) {
    std::int32_t entry = -1;
    // With field info, the name has to be listed there, and the entry's own field name is then
    // sought in the table. A name that is not listed gives -1 without a try in the table; S_FALSE
    // counts as not found, too.
    if (fieldInfo->FindByFieldName(name, &entry) != S_OK ||
        FAILED(fieldInfo->get_FieldName(entry, source.out()))) {
      return -1;
    }
  }
  return SUCCEEDED(table->FindField(source, &index)) ? index : -1;
}

void GPFunctionBase::SetDefaultValue(IRowBuffer* row, std::int32_t field, bool nullForSpecialKinds,
                                     bool nullWhenAllowed) {
  ComPtr<IFields> fields;
  ComPtr<IField> definition;
  if (!row || FAILED(row->get_Fields(fields.out())) || FAILED(fields->get_Field(field, definition.out())) ||
      !definition) {
    return;
  }
  qiroFieldType type = qiroFieldTypeInteger;
  VARIANT_BOOL nullable = VARIANT_FALSE;
  definition->get_Type(&type);
  definition->get_IsNullable(&nullable);
  // Object IDs get -1 before nulls and defaults are looked at, so neither flag has an effect on
  // them.
  if (type == qiroFieldTypeOID) {
    row->put_Value(field, Variant(-1));
    return;
  }
  FieldDefault otherwise = defaultOf(type);
  Variant own;
  // A default from the field's definition replaces the built-in one and clears the special mark: a
  // nullable date field with a default becomes null through nullWhenAllowed alone.
  if (SUCCEEDED(definition->get_DefaultValue(own.out())) && !own.isEmpty()) otherwise = {false, own};
  const bool null = nullable && (nullWhenAllowed || (otherwise.special && nullForSpecialKinds));
  const auto direct = query<IRowBufferDirect>(row);
  // Where neither null nor a default of the field is due, the row may leave the field to the
  // table. Any answer but S_OK goes on to the built-in value.
  if (!null && own.isEmpty() && direct && direct->LeaveToTable(field) == S_OK) return;
  if (SUCCEEDED(row->put_Value(field, null ? Variant::null() : otherwise.value))) return;
  // What a buffer still has of the row before is no default: the table may have one, or refuses the new row.
  std::int32_t id = -1;
  if (const auto asRow = query<IRow>(row)) asRow->get_OID(&id);
  // A buffer that is no row keeps the -1 set above and is cleared; a row with another ID keeps its
  // value.
  if (direct && id == -1) direct->put_RawValue(field, Variant());
}

}  // namespace qiro
