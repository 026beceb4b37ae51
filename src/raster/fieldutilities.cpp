// Short questions about the fields and shapes behind parameter values.
#include "platform/com/createinstance.h"
#include "platform/geodatabase/fields.h"
#include "qiro/raster/gprasterfuncbase.h"
#include "src/raster/values.h"

namespace qiro {

using namespace rastertools;

// Fails with E_FAIL for anything that does not decode to a feature class, and then leaves hasZ
// unset. Callers have to look at the result before they read the flag.
HRESULT GPRasterFuncBase::HasZs(IGPValue* value, VARIANT_BOOL* hasZ) {
  if (!hasZ) return E_POINTER;
  ComPtr<IGPValue> inner;
  ComPtr<IDETable> table;
  // A wrapped value is opened first, and the table is decoded from what it holds; other values are
  // decoded directly.
  if (const auto wrapper = query<IGPWrappedValue>(value)) wrapper->get_Value(inner.out());
  // An element or layer may only name its data.
  if (value) m_utilities->DecodeDETable(inner ? inner.get() : value, table.out());
  const auto features = query<IDEFeatureClass>(table);
  if (!features) return E_FAIL;
  features->get_HasZ(hasZ);
  return S_OK;
}

// Answers a name and type in each case where both pointers are given: those of the field in the
// parameter, or VALUE and integer when there is none.
void GPRasterFuncBase::GetZoneField(IArray* parameters, std::int32_t index, BSTR* name, qiroFieldType* type) {
  if (!name || !type) return;
  ComPtr<IGPValue> value;
  BString given;
  *type = qiroFieldTypeInteger;
  UnpackGPValue(parameters, index, nullptr, value.out());
  if (const auto field = query<IField>(value)) field->get_Name(given.out()), field->get_Type(type);
  // The type is set again because a field without a name may already have changed it, and VALUE
  // must go with integer.
  if (given.IsEmpty()) given = L"VALUE", *type = qiroFieldTypeInteger;
  answerText(given.view(), name);
}

namespace {

// The field domain of a parameter, also inside of a divided one; null for none.
ComPtr<IGPFieldDomain> fieldDomainOf(IGPDomain* domain) {
  if (const auto own = query<IGPFieldDomain>(domain)) return own;
  const auto parts = query<IGPCompositeDomain>(domain);
  std::int32_t count = 0;
  if (parts) parts->get_Count(&count);
  for (std::int32_t i = 0; i < count; ++i) {
    // The first field domain among the parts wins. Only direct parts are looked at, not parts of
    // parts.
    if (const auto part = query<IGPFieldDomain>(partOf(domain, i))) return part;
  }
  return nullptr;
}

// A representation keeps its rule ids and its overrides in two ordinary fields of the feature
// class. Their names are compared without regard to case.
bool belongsToRepresentation(IUnknown* child, const BString& field) {
  const auto representation = query<IDERepresentationClass>(child);
  BString rule, changes;
  if (!representation) return false;
  representation->get_RuleIDFieldName(rule.out()), representation->get_OverrideFieldName(changes.out());
  return field.CompareNoCase(rule) == 0 || field.CompareNoCase(changes) == 0;
}

}  // namespace

// Blocks the fields that representations use for themselves, so that they are not offered as data.
// The names go into the domain the parameter holds now, which is why UpdateField calls this after
// narrowFields.
HRESULT GPRasterFuncBase::BlockRepresentationFieldsInDomain(IArray* parameters, std::int32_t inputIndex,
                                                            std::int32_t fieldIndex) {
  if (!parameters) return E_POINTER;
  const auto parameter = elementAt<IGPParameter>(parameters, fieldIndex);
  const auto edit = query<IGPParameterEdit>(parameter);
  ComPtr<IGPValue> input;
  ComPtr<IGPDomain> domain;
  UnpackGPValue(parameters, inputIndex, nullptr, input.out());
  if (!parameter || !edit || !m_utilities) return E_FAIL;
  parameter->get_Domain(domain.out());
  auto fieldDomain = fieldDomainOf(domain.get());
  // A parameter without a field domain gets a new one, as there would be nowhere to note the
  // blocked names. A composite domain is not replaced, since that would lose its other parts; if
  // it has no field part, nothing is blocked.
  if (!fieldDomain && !query<IGPCompositeDomain>(domain)) {
    fieldDomain = create<IGPFieldDomain>(CLSID_GPFieldDomain);
    edit->putref_Domain(query<IGPDomain>(fieldDomain).get());
  }

  ComPtr<IDataElement> element;
  ComPtr<IArray> children;
  ComPtr<IFields> fields;
  std::int32_t count = 0;
  if (input) m_utilities->DecodeDataElement(input.get(), element.out());
  // Representations are children of the feature class, so without children there is nothing to
  // block.
  if (!element || !fieldDomain || FAILED(element->get_Children(children.out())) ||
      countOf(children.get()) == 0)
    return S_OK;
  if (const auto table = query<IDETable>(element)) table->get_Fields(fields.out());
  if (fields) fields->get_FieldCount(&count);
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<IField> field;
    BString name;
    qiroFieldType type = qiroFieldTypeUnknown;
    // Object ids and geometry are skipped before the search through the children. So is a field
    // that cannot be read, which does not stop the others.
    if (FAILED(fields->get_Field(i, field.out())) || FAILED(field->get_Name(name.out())) ||
        FAILED(field->get_Type(&type)) || type == qiroFieldTypeOID || type == qiroFieldTypeGeometry)
      continue;
    for (const auto& child : elementsOf<IUnknown>(children)) {
      if (!belongsToRepresentation(child.get(), name)) continue;
      fieldDomain->AddBlockedName(name);
      // One match is enough; going on could add the same name again for another representation.
      break;
    }
  }
  return S_OK;
}

}  // namespace qiro
