// Tests of parameters with plain values and of fields, for the validation of tools.
#include "platform/datafiles/catalogpath.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/fields.h"
#include "platform/geodatabase/table.h"
#include "platform/gp/fieldvalues.h"
#include "qiro/toolbase/gpfunctionbase.h"

namespace qiro {
namespace {

constexpr std::int32_t kNoSuchField = 671;

ComPtr<IGPValue> valueAt(IArray* parameters, std::int32_t index) {
  ComPtr<IGPValue> value;
  // The result of the unpacking is dropped, so callers have to test the pointer for null.
  GPFunctionBase::UnpackGPValue(parameters, index, value.out());
  return value;
}

bool isEmpty(IGPValue* value) {
  VARIANT_BOOL empty = VARIANT_TRUE;
  // A value that cannot tell counts as empty, so a required parameter that holds one is reported.
  return FAILED(value->IsEmpty(&empty)) || empty;
}

String labelOf(IArray* parameters, std::int32_t index, const String& otherwise) {
  const auto parameter = elementAt<IGPParameter>(parameters, index);
  BString label;
  // The fallback steps in when the parameter is missing or the call fails; a display name that was
  // read but has no text is kept.
  return parameter && SUCCEEDED(parameter->get_DisplayName(label.out())) ? String(label.c_str()) : otherwise;
}

// Whether the value is of the kind, or there is none; the message names the kind that is wanted.
template <class Kind>
bool testKind(const wchar_t* kind, IArray* parameters, std::int32_t index, const String& name, bool& failed,
              IGPMessages* messages) {
  const auto value = valueAt(parameters, index);
  // A missing value is no wrong kind and passes. The kind is told by the interface the value
  // object offers, not by its content.
  if (!value || query<Kind>(value)) return true;
  GPFunctionBase::BadParameter(labelOf(parameters, index, name), kind, index, messages);
  // The tests in this group raise the flag but do not clear it, so one flag can gather the outcome
  // of many calls; the caller has to start it at false.
  failed = true;
  return false;
}

void tellMissingField(std::int32_t index, const String& name, bool warningOnly, bool& failed,
                      IGPMessages* messages) {
  GPFunctionBase::SetMessageArgs(warningOnly ? qiroGPMessageTypeWarning : qiroGPMessageTypeError,
                                 kNoSuchField, index, messages, name);
  // A warning leaves the flag as it was, so the tool can still run with the field missing.
  if (!warningOnly) failed = true;
}

// The value as a field; a value of another kind is a fault.
ComPtr<IField> fieldIn(IGPValue* value, std::int32_t index, const String& name, bool& failed,
                       IGPMessages* messages) {
  const auto field = query<IField>(value);
  // Without a value there is nothing to report; the callers then see a null field and skip their
  // search in the table.
  if (value && !field) {
    GPFunctionBase::BadParameter(name, L"Field", index, messages);
    failed = true;
  }
  return field;
}

}  // namespace

void GPFunctionBase::TestStringParameter(IArray* parameters, std::int32_t index, const String& name,
                                         bool& failed, IGPMessages* messages, IGPCodedValueDomain* choices) {
  // A value of the wrong kind ends the test here, so it gets one message and is neither compared
  // with the choices nor tested for emptiness.
  if (!testKind<IGPString>(L"String", parameters, index, name, failed, messages)) return;
  const auto value = valueAt(parameters, index);
  const auto domain = query<IGPDomain>(choices);
  // An empty value is not held against the choices; whether it may be empty is for
  // TestRequiredParameter below to say.
  if (value && domain && !isEmpty(value.get())) {
    ComPtr<IGPMessage> answer;
    // The flag starts as true, so a domain that gives no answer accepts the value. Only a message
    // that is not informational turns it down, and the result code of MemberOf plays no part.
    VARIANT_BOOL fits = VARIANT_TRUE;
    domain->MemberOf(value.get(), answer.out());
    if (answer) answer->IsInformational(&fits);
    if (!fits) {
      BadDomainMember(labelOf(parameters, index, name), index, messages);
      failed = true;
    }
  }
  TestRequiredParameter(parameters, index, name, failed, messages);
}

void GPFunctionBase::TestLongParameter(IArray* parameters, std::int32_t index, const String& name,
                                       bool& failed, IGPMessages* messages) {
  // The outcome is not used, unlike in TestStringParameter: a required value that is both of the
  // wrong kind and empty gets two messages.
  testKind<IGPLong>(L"long", parameters, index, name, failed, messages);
  TestRequiredParameter(parameters, index, name, failed, messages);
}
void GPFunctionBase::TestDoubleParameter(IArray* parameters, std::int32_t index, const String& name,
                                         bool& failed, IGPMessages* messages) {
  testKind<IGPDouble>(L"Double", parameters, index, name, failed, messages);
  TestRequiredParameter(parameters, index, name, failed, messages);
}
void GPFunctionBase::TestBooleanParameter(IArray* parameters, std::int32_t index, const String& name,
                                          bool& failed, IGPMessages* messages) {
  testKind<IGPBoolean>(L"Boolean", parameters, index, name, failed, messages);
  TestRequiredParameter(parameters, index, name, failed, messages);
}

// The name goes unused: the message takes the parameter's display name, or an empty text where
// there is none.
void GPFunctionBase::TestRequiredParameter(IArray* parameters, std::int32_t index, const String&,
                                           bool& failed, IGPMessages* messages) {
  const auto value = valueAt(parameters, index);
  const auto parameter = elementAt<IGPParameter>(parameters, index);
  qiroGPParameterType type = qiroGPParameterTypeOptional;
  // A missing value object, a missing parameter or an unreadable type reports nothing. This
  // differs from CheckRequired, where a required parameter without a value object fails; here the
  // object has to exist and be empty.
  if (!value || !parameter || FAILED(parameter->get_ParameterType(&type))) return;
  if (type != qiroGPParameterTypeRequired || !isEmpty(value.get())) return;
  ParameterEmpty(labelOf(parameters, index, L""), index, messages);
  failed = true;
}

void GPFunctionBase::TestFieldGPValue(IGPValue* value, std::int32_t index, const String& name, bool& failed,
                                      IGPMessages* messages, IDETable* table, bool warningOnly) {
  const auto field = fieldIn(value, index, name, failed, messages);
  // Without a table only the kind of the value is tested. The search goes through the field list
  // of the table's description, where TestGPField asks the table itself.
  if (field && table && !TestFieldInTable(table, field.get()))
    tellMissingField(index, name, warningOnly, failed, messages);
}

void GPFunctionBase::TestGPField(IGPValue* value, std::int32_t index, const String& name, bool& failed,
                                 IGPMessages* messages, ITable* table, bool warningOnly) {
  const auto field = fieldIn(value, index, name, failed, messages);
  BString fieldName;
  std::int32_t found = -1;
  if (!field || !table) return;
  field->get_Name(fieldName.out());
  // A failed search and an index below zero both mean that the field is missing; since found
  // starts at -1, a call that leaves it untouched is read the same way.
  if (FAILED(table->FindField(fieldName, &found)) || found < 0)
    tellMissingField(index, name, warningOnly, failed, messages);
}

// A field is known by its own name and by "table.field". A table whose fields nobody knows may have any.
bool GPFunctionBase::TestFieldInTable(IDETable* table, IField* field) {
  ComPtr<IFields> fields;
  BString path, name;
  std::int32_t count = 0;
  // A table that gives no field list at all has no match, whereas a list with a count of 0 is
  // accepted at the end.
  if (!table || !field || FAILED(table->get_Fields(fields.out())) || !fields) return false;
  if (const auto element = query<IDataElement>(table)) element->get_CatalogPath(path.out());
  field->get_Name(name.out());
  // The wanted name is kept apart because the loop reuses name for the names of the table's own
  // fields.
  const String plain(name.c_str());
  // For a catalog path that ends in "roads" and the field "ID" this gives "roads.ID". A name that
  // has a dot already stays as it is, so both comparisons below then look for the same text.
  const String qualified =
      plain.Find(L'.') >= 0 ? plain
                            : String::formatted(L"%s.%s", GPCatalogPath(path.c_str()).GetBaseName(), plain);
  fields->get_FieldCount(&count);  // a field that cannot be read is not the one
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<IField> own;
    if (FAILED(fields->get_Field(i, own.out())) || !own || FAILED(own->get_Name(name.out()))) continue;
    if (name.CompareNoCase(plain) == 0 || name.CompareNoCase(qualified) == 0) return true;
  }
  // With fields present this line is reached after none has matched, and gives false. The count
  // also stays 0 when it could not be read, and then the field is let through.
  return count == 0;
}

// Where nothing is merged, the first value is the value. A map that cannot be read is left alone.
void GPFunctionBase::TestFieldMapping(IGPFieldMapping* mapping, std::int32_t, IGPMessages*) {
  std::int32_t maps = 0;
  // Without a mapping the count stays 0 and the loop has nothing to do.
  if (mapping) mapping->get_FieldMapCount(&maps);
  for (std::int32_t i = 0; i < maps; ++i) {
    ComPtr<IGPFieldMap> map;
    std::int32_t inputs = 0;
    if (FAILED(mapping->GetFieldMap(i, map.out())) || !map) continue;
    // One input field leaves nothing to combine. Maps with no input, or with two and more, keep
    // the rule they have.
    if (SUCCEEDED(map->get_InputFieldCount(&inputs)) && inputs == 1)
      map->put_MergeRule(qiroGPFieldMapMergeRuleFirst);
  }
}

}  // namespace qiro
