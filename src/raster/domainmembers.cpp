// Whether a value belongs to what its parameter takes, and fields as a list of choices.
#include "platform/com/createinstance.h"
#include "platform/com/elements.h"
#include "platform/geodatabase/fields.h"
#include "platform/gp/fieldvalues.h"
#include "platform/text/told.h"
#include "qiro/raster/gprasterfuncbase.h"
#include "src/raster/values.h"

namespace qiro {

using namespace rastertools;

namespace {

// The number of the message for geographic data of a kind that the parameter does not take.
enum : std::int32_t { kWrongKindOfData = 863 };

// The value must itself be a field, and its name must equal Shape, whatever the case of the
// letters. A field that cannot tell its name counts as another one.
bool isShapeField(IGPValue* value) {
  BString name;
  const auto field = query<IField>(value);
  return field && SUCCEEDED(field->get_Name(name.out())) && name.CompareNoCase(L"Shape") == 0;
}

// Domains of several columns may accept a record and complain of it all the same.
HRESULT testMember(IGPDomain& domain, IGPValue* value, ComPtr<IGPMessage>& reason) {
  VARIANT_BOOL isError = VARIANT_FALSE;
  const HRESULT hr = domain.MemberOf(value, reason.out());
  // A composite domain that accepted a record but left an error is overruled: S_OK becomes
  // S_FALSE. A warning leaves S_OK standing, and other domains are taken at their word.
  if (hr == S_OK && reason && query<IGPCompositeDomain>(&domain)) reason->IsError(&isError);
  return isError ? S_FALSE : hr;
}

// What the members of a list are to be, where its parameter has no domain.
ComPtr<IGPDataType> memberTypeOf(IGPParameter* parameter) {
  return told(told(parameter, &IGPParameter::get_DataType), &IGPMultiValueType::get_MemberDataType);
}

// The counterpart for a parameter without a domain. An error message from ValidateValue gives
// S_FALSE whatever the call itself answered; without one its own result goes back.
HRESULT testMember(IGPDataType& type, IGPValue* value, ComPtr<IGPMessage>& reason) {
  const HRESULT hr = type.ValidateValue(value, nullptr, reason.out());
  return told(reason, &IGPMessage::IsError) ? S_FALSE : hr;
}

}  // namespace

HRESULT GPRasterFuncBase::ValidateDomain(std::int32_t index, IGPValue* value, IArray* parameters,
                                         IGPMessages* messages, BOOL isGeoData) {
  const auto parameter = elementAt<IGPParameter>(parameters, index);
  const ParamRecord* const record = recordAt(index);
  ComPtr<IGPDomain> domain;
  ComPtr<IGPMessage> reason;
  if (parameter) parameter->get_Domain(domain.out());
  const auto list = query<IGPMultiValue>(value);
  // A member type is looked up only for a list without a domain, and a single value without a
  // domain leaves at the next test. So past that test a value that is no list has a domain, and
  // the single-value branch may dereference it.
  const auto type = !domain && list ? memberTypeOf(parameter.get()) : nullptr;
  if (!domain && !type) return S_OK;
  if (!record) return E_FAIL;

  // Here the value is judged as a whole, even if it is a list. The domain is not asked for its
  // reason, because message 863 is given instead.
  if (domain && isGeoData && record->dataTypeIID && *record->dataTypeIID == IGPGSXGeoDataType::iid) {
    if (domain->MemberOf(value, nullptr) == S_OK) return S_OK;
    m_rasterHelper->MakeMessage(qiroGPMessageTypeError, kWrongKindOfData, reason.out());
    return ReportBadDomainMember(record, reason.get(), messages);
  }
  if (!list) {
    return isShapeField(value) || testMember(*domain, value, reason) == S_OK
               ? S_OK
               : ReportBadDomainMember(record, reason.get(), messages);
  }
  std::int32_t count = 0;
  RETURN_IF_FAILED(list->get_Count(&count));
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<IGPValue> held, member;
    VARIANT_BOOL derived = VARIANT_FALSE;
    RETURN_IF_FAILED(list->get_Value(i, held.out()));
    if (!held) continue;
    GetGPValue(held.get(), &derived, member.out());
    // A derived member is not held against the domain when isGeoData is set; the loop goes on with
    // the next one.
    if (isGeoData && derived) continue;
    const HRESULT fits =
        domain ? domain->MemberOf(member.get(), reason.out()) : testMember(*type, member.get(), reason);
    // The first member that does not fit ends the test, so a list brings one complaint at most.
    // S_FALSE counts as not fitting, and an empty list passes.
    if (fits != S_OK) return ReportBadDomainMember(record, reason.get(), messages);
  }
  return S_OK;
}

// The fields that the field domain gives for the value become codes, each shown under its own
// name.
HRESULT GPRasterFuncBase::MakeFieldCodedValueDomain(IGPValue* value, IGPFieldDomain* fieldDomain,
                                                    IGPCodedValueDomain** domain) {
  if (!value || !fieldDomain) return E_FAIL;
  if (!domain) return E_POINTER;
  *domain = nullptr;
  const auto choices = create<IGPCodedValueDomain>(CLSID_GPCodedValueDomain);
  ComPtr<IFields> fields;
  if (!choices) return E_FAIL;
  fieldDomain->get_Fields(value, fields.out());
  return answer([&] {
    for (const ComPtr<IField>& field : elementsOf(fields)) {
      BString name;
      const auto code = create<IGPField>(CLSID_GPField);
      if (!code) return E_FAIL;
      check(field->get_Name(name.out()));
      check(code->putref_Field(field.get()));
      check(choices->AddCode(query<IGPValue>(code).get(), name));
    }
    // The caller gets the list only when it is complete. If a code cannot be created on the way,
    // the pointer stays null as it was set above.
    return choices.copyTo(domain);
  });
}

}  // namespace qiro
