// Parameters that name a field of another parameter's data: which fields they offer, which one they get when
// nobody chose, and what is wrong with a choice.
#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/fields.h"
#include "platform/gp/fieldvalues.h"
#include "qiro/raster/gprasterfuncbase.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "src/outputs/fieldlists.h"
#include "src/raster/values.h"

namespace qiro {

using namespace rastertools;

namespace {

constexpr const wchar_t *kValue = L"Value", *kNone = L"NONE", *kShapeZ = L"Shape.Z", *kShapeM = L"Shape.M";

bool isCalled(const GPGSXFunc::ParamRecord& record, std::initializer_list<const wchar_t*> names) {
  return isOneOf(record.name, names);
}

bool isFeatures(IGPValue* value) {
  return query<IDEFeatureClass>(value) || query<IGPFeatureLayer>(layerOf(value));
}
bool isMosaic(IGPValue* value) {
  return query<IMosaicDatasetElement>(value) || query<IGPMosaicLayer>(layerOf(value));
}
// An unknown table counts as none, so kinds 0 and 99 both answer true. A null band or a failing
// call answers false, and judgeMissingField then makes up no cell field on the strength of this
// test.
bool lacksTable(IDERasterBand* band) {
  constexpr std::int32_t kUnknownTable = 0, kNoTable = 99;
  std::int32_t kind = kUnknownTable;
  return band && SUCCEEDED(band->get_TableKind(&kind)) && (kind == kUnknownTable || kind == kNoTable);
}

// Integer is the assumption when there is no band, so a mosaic that yields none still gets a
// whole-number field.
qiroFieldType typeOfCells(IDERasterBand* band) {
  VARIANT_BOOL integer = VARIANT_TRUE;
  if (band) band->get_IsInteger(&integer);
  return integer ? qiroFieldTypeInteger : qiroFieldTypeSingle;
}

// Throws Failure rather than answering null, which lets judgeMissingField pass the result straight
// to take.
ComPtr<IField> newField(const wchar_t* name, qiroFieldType type) {
  const auto field = create<IFieldEdit>(CLSID_Field);
  if (!field) throw Failure{E_FAIL, L""};
  field->put_Name(name), field->put_Type(type);
  return query<IField>(field);
}

// Null for none.
ComPtr<IField> fieldOf(IDETable* table, const String& name) {
  ComPtr<IFields> fields;
  ComPtr<IField> field;
  // Starts at -1 so that an index the search leaves alone reads as not found.
  std::int32_t index = -1;
  if (table) table->get_Fields(fields.out());
  if (fields && SUCCEEDED(fields->FindField(name, &index)) && index >= 0)
    fields->get_Field(index, field.out());
  return field;
}

}  // namespace

// A field parameter while it is updated.
struct GPRasterFuncBase::FieldChoice {
  std::int32_t index;
  // Borrowed, like the record below: a FieldChoice must not outlive the UpdateField call that
  // built it.
  IArray* parameters;
  const ParamRecord& record;
  bool fillsIn, isAltered;
  ComPtr<IGPValue> value = nullptr;         // the field
  ComPtr<IGPValue> source = nullptr;        // the data that has it
  bool isSourceDerived = false;             // by a model, which may still change it
  ComPtr<IGPFieldDomain> domain = nullptr;  // what the data offers
  VARIANT_BOOL hasZ = VARIANT_FALSE, hasM = VARIANT_FALSE;

  // An empty name may be replaced at any time, a filled one only while filling in and only if the
  // user has not altered it. With fillsIn true, "POP" gives way when unaltered and stays when
  // altered.
  bool mayDerive(const String& name) const { return name.IsEmpty() || (fillsIn && !isAltered); }
  HRESULT store() const { return GPFunctionBase::PackGPValue(value.get(), parameters, index); }
  // Sets the field on the value first and then packs the value back into the parameter array.
  // Without store the choice would stay in this struct.
  HRESULT take(IField* field) const {
    RETURN_IF_FAILED(query<IGPField>(value)->putref_Field(field));
    return store();
  }
  // Hands the narrowed domain to the parameter itself. Until this runs, changes to the clone are
  // known only to this struct.
  void give(const ComPtr<IGPFieldDomain>& fields) const {
    if (const auto edit = elementAt<IGPParameterEdit>(parameters, index))
      edit->putref_Domain(query<IGPDomain>(fields).get());
  }
};

// Runs in a fixed order: read the value, find the data it depends on, narrow the offered fields,
// then choose one. The choice tests fields against the narrowed domain, so narrowing has to come
// first.
HRESULT GPRasterFuncBase::UpdateField(std::int32_t index, IArray* parameters, VARIANT_BOOL fillIn,
                                      IGPMessages* messages) {
  const ParamRecord* const record = recordAt(index);
  if (!record || !parameters) return E_POINTER;
  FieldChoice field{index, parameters, *record, fillIn != VARIANT_FALSE, IsAltered(parameters, index) != 0};
  if (FAILED(UnpackGPValue(parameters, index, nullptr, field.value.out()))) return S_OK;
  // A value of another kind is left alone on an optional parameter and reported on the others.
  if (!query<IGPField>(field.value))
    return record->parameterType == qiroGPParameterTypeOptional ? S_OK
                                                                : ReportBadParameterType(record, messages);

  const std::int32_t dependency = GetSingleDependIndexByRecord(record);
  VARIANT_BOOL derived = VARIANT_FALSE;
  if (!GetDependValue(dependency, parameters, field.source.out())) {
    // Without its data a field name means nothing, so the old one is cleared. That is an error
    // only when validating for execution; before that the user may simply not have chosen the data
    // yet.
    field.value->Empty(), field.store();
    const ParamRecord* const missing = recordAt(dependency);
    return m_validatingFromExecute ? ReportInvalidDependent(record, missing ? missing : record, messages)
                                   : S_OK;
  }
  // Unpacked a second time only for the derived flag, which GetDependValue does not hand out; the
  // value itself is dropped.
  ComPtr<IGPValue> same;
  UnpackGPValue(parameters, dependency, &derived, same.out());
  field.isSourceDerived = derived != VARIANT_FALSE;
  // Both steps can throw Failure, narrowFields directly and chooseField through newField, so they
  // run inside answer.
  return answer([&] {
    narrowFields(field);
    // Works on the domain held by the parameter, not on field.domain, so it must follow any give
    // in narrowFields; a later give would put another domain in its place.
    BlockRepresentationFieldsInDomain(parameters, dependency, index);
    return chooseField(field, messages);
  });
}

// What the data has none of is not offered, and its heights and measures are, where a tool takes them.
void GPRasterFuncBase::narrowFields(FieldChoice& field) {
  // Cloned because the types and names changed below depend on the current data, while the record
  // is used again for the next update. A record without a field domain starts from a new one.
  field.domain = query<IGPFieldDomain>(cloneOf(field.record.domain));
  if (!field.domain) field.domain = create<IGPFieldDomain>(CLSID_GPFieldDomain);
  if (!field.domain) throw Failure{E_FAIL, L""};
  IGPFieldDomain& domain = *field.domain;
  domain.putref_Source(field.source.get());

  if (FieldDomainHasType(&domain, qiroFieldTypeGeometry) && isFeatures(field.source.get())) {
    GetDatasetZMFlags(field.source.get(), &field.hasZ, &field.hasM);
    // The geometry type is exchanged for names: a feature class with heights but no measures
    // offers Shape.Z and not Shape.M.
    domain.RemoveType(qiroFieldTypeGeometry);
    if (field.hasZ) domain.AddExtraName(kShapeZ);
    if (field.hasM) domain.AddExtraName(kShapeM);
    field.give(field.domain);
  }
  if (isCalled(field.record, {L"destination_field", L"zone_field", L"class_field", L"pour_point_field"})) {
    // Object ids tell features apart, but not the cells of a raster.
    VARIANT_BOOL isRaster = VARIANT_FALSE;
    std::int32_t types = 0;
    m_rasterHelper->IsRaster(field.source.get(), &isRaster);
    // Counted before the object id type is removed. A domain that listed only object ids thus
    // still counts as typed and gets them back for features, while one that listed no types stays
    // without any.
    domain.get_TypeCount(&types);
    domain.RemoveType(qiroFieldTypeOID);
    if (!isRaster && types > 0) domain.AddType(qiroFieldTypeOID);
    field.give(field.domain);
  }
}

// Settles on a name first, then looks for a field of that name in the data, then in the raster's
// table. Only a name that neither knows goes on to judgeMissingField.
HRESULT GPRasterFuncBase::chooseField(FieldChoice& field, IGPMessages* messages) {
  String name = textOf(field.value.get());
  if (isCalled(field.record, {L"population_field"}) && field.mayDerive(name)) {
    BString population;
    GetPopulationFieldName(field.source.get(), population.out());
    // May come back empty, in which case the general default below takes over.
    name = population.c_str();
    field.value->SetAsText(name, nullptr);
  } else if (isCalled(field.record, {L"priority_field"}) && field.mayDerive(name)) {
    name = kNone;
    field.value->SetAsText(name, nullptr);
  }
  if (name.IsEmpty()) {
    // An empty required field is an error only when nothing may be filled in. An optional one goes
    // on to the default in both cases.
    if (!field.fillsIn && field.record.parameterType != qiroGPParameterTypeOptional)
      return ReportEmptyParameter(&field.record, messages);
    const ParamRecord* const source = recordAt(GetSingleDependIndexByRecord(&field.record));
    BString usual;
    // The default belongs to the parameter that holds the data, not to the field parameter. If its
    // domain names none, Value is tried.
    if (const auto domain = query<IGPGSXGeoDataDomain>(source->domain)) domain->get_DefaultField(usual.out());
    name = usual.IsEmpty() ? kValue : usual.c_str();
  }

  ComPtr<IField> found;
  ComPtr<IDERasterBand> band;  // it has the table of a raster
  query<IGPUtilitiesData>(m_utilities)->FindField(field.source.get(), name, found.out());
  m_rasterHelper->GetBand(field.source.get(), band.out());
  if (!found) found = fieldOf(query<IDETable>(band).get(), name);
  if (found) return field.take(found.get());
  // These names stand for something other than a stored field, and data whose text is an address
  // is not searched further. The value keeps its text and no field is attached.
  if (isOneOf(name, {kNone, kShapeZ, kShapeM}) || isAddress(textOf(field.source.get()))) return field.store();
  return judgeMissingField(field, name, band.get(), messages);
}

// The cells of a raster without a table count as a field.
HRESULT GPRasterFuncBase::judgeMissingField(FieldChoice& field, const String& name, IDERasterBand* band,
                                            IGPMessages* messages) {
  BString format;
  const bool isLayer = layerOf<IGPRasterLayer>(field.source.get()) != nullptr;
  // A service is recognised only through a layer whose band reports no table, so the format is not
  // asked for in other cases.
  const bool isService = isLayer && lacksTable(band) &&
                         SUCCEEDED(GetInputRasterFormat(query<IDEGeoDataset>(field.source).get(), format)) &&
                         format.CompareNoCase(L"Image Service") == 0;
  const bool meansCells = name.CompareNoCase(kValue) == 0;
  if (field.isAltered) {
    // They are numbers, though the name was given as a text.
    if (meansCells && (isMosaic(field.source.get()) || lacksTable(band)))
      return field.take(newField(name, typeOfCells(band)).get());
    // The flag is true only while filling in from data that a model derives, since that data may
    // still change and gain the field.
    return ReportFieldNoExist(&field.record, name, toVariantBool(field.fillsIn && field.isSourceDerived),
                              messages);
  }
  // Must come before the lacksTable case, which would take the type from the band. A mosaic
  // accepts whatever name was settled on, a service only Value; both become integer fields.
  if (isMosaic(field.source.get()) || (meansCells && isService))
    return field.take(newField(name, qiroFieldTypeInteger).get());
  // The unaltered name is dropped here: a default of "COUNT" on a raster without a table becomes
  // Value, of type single if the band says it is not integer.
  if (lacksTable(band)) return field.take(newField(kValue, typeOfCells(band)).get());
  return field.fillsIn ? takeFirstField(field, band)
                       : ReportInvalidParameter(&field.record, field.value.get(), messages);
}

// Takes the first field that the domain accepts and that is no object id. Object ids come second,
// heights or measures third, and an empty value last. Finding nothing is not reported.
HRESULT GPRasterFuncBase::takeFirstField(FieldChoice& field, IDERasterBand* band) {
  ComPtr<IFields> fields;
  ComPtr<IField> objectId;
  std::int32_t count = 0;
  // The band's table is preferred; the fields of the source are read only when the band gives
  // none.
  if (const auto table = query<IDETable>(band)) table->get_Fields(fields.out());
  if (!fields) m_utilities->GetFields(field.source.get(), fields.out());
  if (fields) fields->get_FieldCount(&count);
  const auto domain = query<IGPDomain>(field.domain);
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<IField> one;
    const auto value = create<IGPField>(CLSID_GPField);
    if (!value || FAILED(fields->get_Field(i, one.out())) || !one) continue;
    value->putref_Field(one.get());
    // Compared with S_OK itself, because a domain may refuse a value with a code that is not a
    // failure.
    if (domain->MemberOf(query<IGPValue>(value).get(), nullptr) != S_OK) continue;
    if (outputs::typeOf(one) != qiroFieldTypeOID) return field.take(one.get());
    objectId = one;
  }
  // With a band at hand the object id is passed over, since it numbers rows of the table and not
  // cells.
  if (objectId && !band) return field.take(objectId.get());

  ComPtr<IStringArray> extra;
  BString name;
  std::int32_t extraCount = 0;
  field.domain->get_ExtraNames(extra.out());
  if (extra) extra->get_Count(&extraCount);
  // Only a still empty value gets the first extra name. narrowFields adds Shape.Z before Shape.M,
  // so heights win where the record brought no extra names of its own.
  if ((field.hasZ || field.hasM) && !isFilled(field.value.get()) && extraCount > 0)
    extra->get_Element(0, name.out());
  if (name.IsEmpty()) {
    field.value->Empty();
  } else {
    field.value->SetAsText(name, nullptr);
  }
  return field.store();
}

}  // namespace qiro
