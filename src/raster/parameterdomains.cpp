// What the parameters of raster tools take.
#include <algorithm>

#include "platform/com/createinstance.h"
#include "platform/geodatabase/fields.h"
#include "platform/geometry/shape.h"
#include "qiro/raster/gprasterfuncbase.h"

namespace qiro {
namespace {

using ParamRecord = GPGSXFunc::ParamRecord;

// Null comes back for a null record and for a domain of another kind. The setters below then skip
// their rules but still go on to create the default value.
ComPtr<IGPGSXGeoDataDomain> dataDomain(ParamRecord* record) {
  return record ? query<IGPGSXGeoDataDomain>(record->domain) : nullptr;
}
// Null here is no error either, since addTypes answers a null domain with S_OK.
ComPtr<IGPFieldDomain> fieldDomain(ParamRecord* record) {
  return record ? query<IGPFieldDomain>(record->domain) : nullptr;
}

// The record's default is an empty value of its type, which learns first what it takes.
template <class Type>
HRESULT makeDefault(ParamRecord* record, IGPGSXGeoDataDomain* domain) {
  // A null record or a data type of another kind ends in E_FAIL, so setters that finish here
  // report a record that doesn't fit them.
  const auto type = record ? query<Type>(record->dataType) : nullptr;
  if (!type) return E_FAIL;
  // The domain may be null at this point. It is set before CreateValue so that the new value comes
  // from a type that already knows its limits.
  RETURN_IF_FAILED(type->putref_Domain(domain));
  return record->dataType->CreateValue(nullptr, record->defaultValue.out());
}

// The common rules for raster parameters: geometry fields are refused in any case, text fields are
// let in on request. The second argument of AllowRasters is the one through which
// SetMultiRasterDomain lets numbers in; here it is off.
void describeRasters(IGPGSXGeoDataDomain& domain, VARIANT_BOOL integerOnly, VARIANT_BOOL textFields) {
  domain.AllowRasters(integerOnly, VARIANT_FALSE);
  if (integerOnly) domain.PutRasterOption(VARIANT_TRUE, VARIANT_FALSE);
  if (textFields) domain.AllowFieldType(qiroFieldTypeString);
  domain.RefuseFieldType(qiroFieldTypeGeometry);
}

// Adds to the types already in the domain, so setters can call it several times to widen the
// choice. A record without a field domain is fine and gives S_OK.
HRESULT addTypes(IGPFieldDomain* domain, std::initializer_list<qiroFieldType> types, bool acceptsCells) {
  if (!domain) return S_OK;
  for (const qiroFieldType type : types) domain->AddType(type);
  // The flag is turned on and never off, so a later call with acceptsCells false doesn't undo an
  // earlier one. Domains without the raster interface are skipped.
  if (const auto ofRasters = query<IGPFieldDomainOfRasters>(domain); ofRasters && acceptsCells)
    ofRasters->put_AcceptsCells(VARIANT_TRUE);
  return S_OK;
}

// The geometry type stands beside the numeric ones so that a shape field can be chosen as well as
// a number.
constexpr std::initializer_list<qiroFieldType> kMeasures = {qiroFieldTypeSmallInteger, qiroFieldTypeInteger,
                                                            qiroFieldTypeSingle, qiroFieldTypeDouble,
                                                            qiroFieldTypeGeometry};

}  // namespace

// The last step of most setters for data parameters. It needs a data type that offers
// IGPGSXGeoDataType and fails otherwise, even when the domain was described.
HRESULT GPRasterFuncBase::CreateDefaultGeoData(ParamRecord* record, IGPGSXGeoDataDomain* domain) {
  return makeDefault<IGPGSXGeoDataType>(record, domain);
}

// Says nothing about the kind of data; it just sets the integer option or lets text fields in.
// With both flags false the domain keeps the rules it came with.
HRESULT GPRasterFuncBase::SetGeoDataDomain(ParamRecord* record, VARIANT_BOOL integerOnly,
                                           VARIANT_BOOL textFields) {
  const auto domain = dataDomain(record);
  if (domain && integerOnly) domain->PutRasterOption(VARIANT_TRUE, VARIANT_FALSE);
  if (domain && textFields) domain->AllowFieldType(qiroFieldTypeString);
  return CreateDefaultGeoData(record, domain.get());
}

// Text fields are refused unless asked for, the reverse of describeRasters, where they have to be
// let in. Code that changes one must not copy the flag's handling from the other.
HRESULT GPRasterFuncBase::SetFeatureDomain(ParamRecord* record, VARIANT_BOOL textFields) {
  const auto domain = dataDomain(record);
  if (domain) {
    domain->AllowFeatures();
    domain->RefuseFieldType(qiroFieldTypeGeometry);
    if (!textFields) domain->RefuseFieldType(qiroFieldTypeString);
  }
  return CreateDefaultGeoData(record, domain.get());
}
// Geometry fields are let in here, while SetFeatureDomain refuses them.
HRESULT GPRasterFuncBase::SetPointFeatureDomain(ParamRecord* record) {
  const auto domain = dataDomain(record);
  if (domain) {
    domain->AllowPointFeatures();
    domain->AllowFieldType(qiroFieldTypeGeometry);
  }
  return CreateDefaultGeoData(record, domain.get());
}
// Limits the shape and leaves the field types of the domain alone, as SetAreaFeatureDomain does.
HRESULT GPRasterFuncBase::SetLineFeatureDomain(ParamRecord* record) {
  const auto domain = dataDomain(record);
  if (domain) domain->AllowLineFeatures();
  return CreateDefaultGeoData(record, domain.get());
}
HRESULT GPRasterFuncBase::SetAreaFeatureDomain(ParamRecord* record) {
  const auto domain = dataDomain(record);
  if (domain) domain->AllowPolygonFeatures();
  return CreateDefaultGeoData(record, domain.get());
}
// Multipatches are named three times, as input, as geometry type and as output, on top of the
// general permission for features.
HRESULT GPRasterFuncBase::SetMultipatchFeatureDomain(ParamRecord* record) {
  const auto domain = dataDomain(record);
  if (domain) {
    domain->AllowFeatures();
    domain->AllowMultipatchInput();
    domain->AddGeometryType(qiroGeometryMultiPatch);
    domain->AllowMultipatchOutput();
  }
  return CreateDefaultGeoData(record, domain.get());
}
// Starts from points and adds polylines as a second geometry type, so both kinds are taken.
HRESULT GPRasterFuncBase::SetPointLineFeatureDomain(ParamRecord* record) {
  const auto domain = dataDomain(record);
  if (domain) {
    domain->AllowPointFeatures();
    domain->AddGeometryType(qiroGeometryPolyline);
    domain->PutFeatureOption(VARIANT_TRUE);
  }
  return CreateDefaultGeoData(record, domain.get());
}

// Differs from SetRasterDomain2 in the last step alone: the default here comes from a geodata
// type, there from a raster data type. A record whose type offers just one of the two interfaces
// fails with the other method.
HRESULT GPRasterFuncBase::SetRasterDomain(ParamRecord* record, VARIANT_BOOL integerOnly,
                                          VARIANT_BOOL textFields) {
  const auto domain = dataDomain(record);
  if (domain) describeRasters(*domain, integerOnly, textFields);
  return CreateDefaultGeoData(record, domain.get());
}
HRESULT GPRasterFuncBase::SetRasterDomain2(ParamRecord* record, VARIANT_BOOL integerOnly,
                                           VARIANT_BOOL textFields) {
  const auto domain = dataDomain(record);
  if (domain) describeRasters(*domain, integerOnly, textFields);
  return makeDefault<IGPRasterDataType>(record, domain.get());
}
// Takes whole and floating-point rasters, and turns on the second argument of AllowRasters that
// describeRasters leaves off. Text and geometry fields are both refused.
HRESULT GPRasterFuncBase::SetRasterPlusFomulatedDomain(ParamRecord* record) {
  const auto domain = dataDomain(record);
  if (domain) {
    domain->AllowRasters(VARIANT_FALSE, VARIANT_TRUE);
    domain->RefuseFieldType(qiroFieldTypeString);
    domain->RefuseFieldType(qiroFieldTypeGeometry);
  }
  return CreateDefaultGeoData(record, domain.get());
}
// The surface type is added as a further data type beside rasters of either kind of number, so
// both are accepted.
HRESULT GPRasterFuncBase::SetSurfaceDomain(ParamRecord* record) {
  const auto domain = dataDomain(record);
  if (domain) {
    domain->AllowRasters(VARIANT_FALSE, VARIANT_FALSE);
    domain->AddDataType(create<IGPDataType>(CLSID_GPSurfaceType).get());
    domain->RefuseFieldType(qiroFieldTypeString);
  }
  return CreateDefaultGeoData(record, domain.get());
}

// The members of the list get the domain. A record that has one of its own keeps it.
HRESULT GPRasterFuncBase::SetMultiRasterDomain(ParamRecord* record, VARIANT_BOOL integerOnly,
                                               VARIANT_BOOL numbersToo) {
  // The record isn't given a domain that is created here; the member type holds it.
  auto domain = dataDomain(record);
  if (!domain) domain = create<IGPGSXGeoDataDomain>(CLSID_GPGSXGeoDataDomain);
  const auto member = create<IGPGSXGeoDataType>(CLSID_GPGSXGeoDataType);
  const auto type = record ? query<IGPMultiValueType>(record->dataType) : nullptr;
  const auto list = record ? query<IGPMultiValue>(record->defaultValue) : nullptr;
  // Everything is checked before the first change, so a record that doesn't fit stays as it was.
  // The default value must already be a list, as this method doesn't create one.
  if (!domain || !member || !type || !list) return E_FAIL;
  domain->AllowRasters(integerOnly, numbersToo);
  domain->PutRasterOption(integerOnly, VARIANT_FALSE);
  RETURN_IF_FAILED(member->putref_Domain(domain.get()));
  // The type and the default list get the same member type. If just one of them did, the list in
  // place and lists made later would follow different rules.
  RETURN_IF_FAILED(type->putref_MemberDataType(query<IGPDataType>(member).get()));
  return list->putref_MemberDataType(query<IGPDataType>(member).get());
}

// Numbers go in first, along with raster cells; text is a second call that adds to them. The flag
// is compared with VARIANT_TRUE, which is -1, so a plain 1 doesn't let text in.
HRESULT GPRasterFuncBase::SetFieldDomainImpl(IGPFieldDomain* domain, VARIANT_BOOL textFields) {
  addTypes(domain,
           {qiroFieldTypeSmallInteger, qiroFieldTypeInteger, qiroFieldTypeSingle, qiroFieldTypeDouble}, true);
  return textFields == VARIANT_TRUE ? addTypes(domain, {qiroFieldTypeString}, false) : S_OK;
}
HRESULT GPRasterFuncBase::SetFieldDomain(ParamRecord* record, VARIANT_BOOL textFields) {
  return SetFieldDomainImpl(fieldDomain(record).get(), textFields);
}
// The flag has no name because it has no effect: text is accepted here in any case, and
// floating-point types are not.
HRESULT GPRasterFuncBase::SetNoFloatFieldDomain(ParamRecord* record, VARIANT_BOOL) {
  return addTypes(fieldDomain(record).get(),
                  {qiroFieldTypeSmallInteger, qiroFieldTypeInteger, qiroFieldTypeString}, true);
}
// The first call already lets cells in, so the second passes false without taking that back. With
// integersOnly two types are added, without it four.
HRESULT GPRasterFuncBase::SetNumericFieldDomain(ParamRecord* record, VARIANT_BOOL integersOnly) {
  const auto domain = fieldDomain(record);
  addTypes(domain.get(), {qiroFieldTypeSmallInteger, qiroFieldTypeInteger}, true);
  return integersOnly ? S_OK : addTypes(domain.get(), {qiroFieldTypeSingle, qiroFieldTypeDouble}, false);
}
// Adds the object ID on top of the numeric types, and just for an exact VARIANT_TRUE.
HRESULT GPRasterFuncBase::SetNumericFieldDomain2(ParamRecord* record, VARIANT_BOOL integersOnly,
                                                 VARIANT_BOOL objectId) {
  SetNumericFieldDomain(record, integersOnly);
  return objectId == VARIANT_TRUE ? addTypes(fieldDomain(record).get(), {qiroFieldTypeOID}, false) : S_OK;
}
HRESULT GPRasterFuncBase::SetZMFieldDomain(ParamRecord* record) {
  return addTypes(fieldDomain(record).get(), kMeasures, false);
}
// Offers the same fields as SetZMFieldDomain and adds the word NONE as a choice that isn't a
// field.
HRESULT GPRasterFuncBase::SetZMnoneFieldDomain(ParamRecord* record) {
  const auto domain = fieldDomain(record);
  addTypes(domain.get(), kMeasures, false);
  return domain ? domain->AddExtraName(L"NONE") : S_OK;
}

// The limit and whether it is included are stored even when hasLimit is false. A record without a
// numeric domain is left alone and S_OK returned.
HRESULT GPRasterFuncBase::SetNumericDomain(ParamRecord* record, VARIANT_BOOL hasLimit, double limit,
                                           VARIANT_BOOL included) {
  if (const auto domain = record ? query<IGPNumericDomain>(record->domain) : nullptr) {
    domain->put_HasLimit(hasLimit);
    domain->put_Limit(limit);
    domain->put_IncludesLimit(included);
  }
  return S_OK;
}

bool GPRasterFuncBase::FieldDomainHasType(IGPFieldDomain* domain, qiroFieldType wanted) {
  std::int32_t count = 0;
  if (domain) domain->get_TypeCount(&count);
  for (std::int32_t i = 0; i < count; ++i) {
    // Set anew in each round, so a failed read can't repeat the type before it. A null domain has
    // a count of 0 and gives false.
    qiroFieldType type = qiroFieldTypeUnknown;
    if (SUCCEEDED(domain->get_Type(i, &type)) && type == wanted) return true;
  }
  return false;
}

}  // namespace qiro
