// What raster tools take: rasters, features and numbers of the kinds that a tool can work with, and numbers
// above a limit.
#include <iterator>
#include <optional>

#include "framework/parameters/listeddomain.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geometry/shape.h"
#include "platform/gp/layervalues.h"
#include "platform/gp/rastersupport.h"
#include "platform/gp/servicevalues.h"
#include "platform/gp/utilities.h"
#include "platform/text/variantvalue.h"

namespace qiro {
namespace {

// The numbers are what is allowed, each with what it is about; the objects are further data types, the text
// is the default field.
class GeoDataDomain final : public Object<ListedDomain, IGPGSXGeoDataDomain> {
 public:
  // The domain starts with no pairs and no further types. In that state admits takes every kind of
  // value, and the first kind that is allowed narrows it to what is listed.
  GeoDataDomain() : Object(CLSID_GPGSXGeoDataDomain, L"GPGSXGeoDataDomain") {}

  // Both flags only ever add. Passing false later does not take back numbers or the whole-number
  // demand that an earlier call put in.
  HRESULT AllowRasters(VARIANT_BOOL integerOnly, VARIANT_BOOL numbersToo) override {
    if (numbersToo) add(kNumbers);
    return PutRasterOption(integerOnly, VARIANT_FALSE), add(kRasters);
  }
  HRESULT AllowFeatures() override { return add(kFeatures); }
  HRESULT AllowPointFeatures() override {
    // Multipoints count as points here, so two pairs are stored. A domain made through
    // AddGeometryType with the point type alone refuses multipoints.
    return add(kGeometry, qiroGeometryPoint), add(kGeometry, qiroGeometryMultipoint);
  }
  HRESULT AllowLineFeatures() override { return add(kGeometry, qiroGeometryPolyline); }
  HRESULT AllowPolygonFeatures() override { return add(kGeometry, qiroGeometryPolygon); }
  HRESULT AddGeometryType(qiroGeometryType type) override { return add(kGeometry, type); }
  HRESULT AddDataType(IGPDataType* type) override {
    // Unlike add, this does not look for duplicates. A type given twice is only asked twice, which
    // changes no answer.
    return type ? (objects_.emplace_back(query<IUnknown>(type)), SetModified(), S_OK) : E_POINTER;
  }
  HRESULT AllowFieldType(qiroFieldType type) override {
    // The type leaves the opposite list first, so the last call for a field type wins. The removal
    // does not mark the domain as modified; the add after it does.
    return remove(kRefusedField, type), add(kField, type);
  }
  HRESULT RefuseFieldType(qiroFieldType type) override {
    return remove(kField, type), add(kRefusedField, type);
  }
  HRESULT PutRasterOption(VARIANT_BOOL integerOnly, VARIANT_BOOL withTable) override {
    if (integerOnly) add(kIntegerOnly);
    return withTable ? add(kWithTable) : S_OK;
  }
  HRESULT PutFeatureOption(VARIANT_BOOL mixedTypes) override { return mixedTypes ? add(kMixedTypes) : S_OK; }
  HRESULT AllowMultipatchInput() override { return add(kGeometry, qiroGeometryMultiPatch); }
  HRESULT AllowMultipatchOutput() override { return add(kMultipatchOutput); }
  HRESULT get_DefaultField(BSTR* name) override {
    return answerText(texts_.empty() ? std::wstring_view() : texts_[0].view(), name);
  }
  HRESULT put_DefaultField(const wchar_t* name) override {
    // The list is replaced rather than extended, so the getter finds the latest name at index 0.
    return texts_.assign(1, String(name)), SetModified(), S_OK;
  }

 protected:
  // Data that is only named, and not described yet, cannot be told: its tool will.
  bool admits(IGPValue* value) override {
    // Options alone do not restrict the kind. With only kIntegerOnly set, anyKind is true and
    // features pass, yet a raster must still hold whole numbers.
    const bool anyKind =
        objects_.empty() && !has(kRasters) && !has(kNumbers) && !has(kFeatures) && !has(kGeometry);
    // Numbers and constants are settled here, before the further data types are asked about the
    // value.
    if (query<IGPDouble>(value) || query<IGPLong>(value) || query<IConstantValue>(value))
      return anyKind || has(kNumbers);
    if (admitsOtherType(value)) return true;
    auto element = query<IDataElement>(value);
    const auto layer = query<IGPLayer>(value);
    if (layer && !element) layer->get_DataElement(element.out());
    ComPtr<IDETable> sent;
    // A record set carries its rows with it, so its table description is decoded from the value
    // and takes the place of any element found so far.
    if (query<IGPRecordSet>(value)) create<IGPUtilities>(CLSID_GPUtilities)->DecodeDETable(value, sent.out());
    if (sent) element = query<IDataElement>(sent);
    // Features have to be settled before the last step, which turns tables away.
    if (const auto features = query<IDEFeatureClass>(element)) return anyKind || admitsFeatures(*features);
    // Each option is a further condition on top of the kind, so a raster in a domain that takes
    // any kind can still fail for its numbers or its table.
    if (query<IDERasterDataset>(element) || query<IDERasterBand>(element) || query<IGPRasterLayer>(value))
      return (anyKind || has(kRasters)) && (!has(kIntegerOnly) || isWhole(value, element.get())) &&
             (!has(kWithTable) || mayHaveTable(element.get()));
    // What is left is refused only when it is known to be a table, folder or workspace. With
    // kFeatures alone, a path without a description passes and a described table does not.
    return anyKind ||
           !(query<IDETable>(element) || query<IDEFolder>(element) || query<IDEWorkspace>(element));
  }
  // Rules lie in numbers_ as pairs of rule and subject, so an odd count means that a pair has been
  // torn.
  bool holdsTogether() const override { return numbers_.size() % 2 == 0; }

 private:
  // These values are written into numbers_ as the first half of each pair. A name put in the
  // middle would shift the later ones, and pairs already kept would then mean another rule:
  // kGeometry is 5 now.
  enum Rule : std::int32_t {
    kRasters,
    kIntegerOnly,
    kWithTable,
    kNumbers,
    kFeatures,
    kGeometry,
    kMixedTypes,
    kMultipatchOutput,
    kField,
    kRefusedField,
  };

  HRESULT add(Rule rule, std::int32_t about = 0) {
    // A pair that is already there is neither stored again nor counted as a change. Allowing
    // polygons twice leaves one pair.
    if (!has(rule, about)) numbers_.insert(numbers_.end(), {rule, about}), SetModified();
    return S_OK;
  }
  // Stopping at the first match is enough because add stores no pair twice, and it is needed
  // because the erase shifts everything behind it.
  void remove(Rule rule, std::int32_t about) {
    for (std::size_t i = 0; i + 1 < numbers_.size(); i += 2) {
      if (numbers_[i] != rule || numbers_[i + 1] != about) continue;
      const auto at = numbers_.begin() + static_cast<std::ptrdiff_t>(i);
      numbers_.erase(at, at + 2);
      return;
    }
  }
  bool has(Rule rule, std::optional<std::int32_t> about = {}) const {
    for (std::size_t i = 0; i + 1 < numbers_.size(); i += 2) {
      // Without a subject the stored one is compared with itself, so any pair of the rule matches.
      // After AllowLineFeatures, has(kGeometry) is true, while has(kGeometry, qiroGeometryPolygon)
      // is false.
      if (numbers_[i] == rule && numbers_[i + 1] == about.value_or(numbers_[i + 1])) return true;
    }
    return false;
  }

  bool admitsOtherType(IGPValue* value) const {
    return std::any_of(objects_.begin(), objects_.end(), [&](const auto& object) {
      const auto type = query<IGPDataType>(object);
      ComPtr<IGPMessage> message;
      VARIANT_BOOL error = VARIANT_FALSE;
      // One type that agrees is enough. An object that is no data type gives S_FALSE and so never
      // agrees.
      const HRESULT hr = type ? type->ValidateValue(value, nullptr, message.out()) : S_FALSE;
      if (message) message->IsError(&error);
      // A type may return S_OK and still hand back a message that is an error, so both have to be
      // clear.
      return hr == S_OK && !error;
    });
  }
  bool admitsFeatures(IDEFeatureClass& features) const {
    qiroGeometryType type = qiroGeometryNull;
    features.get_ShapeType(&type);
    // Features of any geometry pass by kFeatures, those of one type by its own pair. Only a class
    // described as holding any geometry needs the mixed option.
    return has(kFeatures) || has(kGeometry, type) || (type == qiroGeometryAny && has(kMixedTypes));
  }
  // Of a raster that is not described it is not known.
  static bool mayHaveTable(IDataElement* element) {
    constexpr std::int32_t kNoTable = 99;
    ComPtr<IArray> bands;
    std::int32_t kind = 0;
    if (element) element->get_Children(bands.out());
    auto band = query<IDERasterBand>(element);
    // For a whole raster its first band speaks for all of them.
    if (!band) band = elementAt<IDERasterBand>(bands.get(), 0);
    return !band || FAILED(band->get_TableKind(&kind)) || kind != kNoTable;
  }
  // Bands that are not described count as whole.
  static bool isWhole(IGPValue* value, IDataElement* element) {
    VARIANT_BOOL whole = VARIANT_TRUE;
    ComPtr<IArray> bands;
    // The layer is asked only if there is no description; otherwise the bands below decide.
    if (const auto layer = query<IGPRasterLayer>(value); layer && !element) layer->get_IsInteger(&whole);
    if (const auto band = query<IDERasterBand>(element)) band->get_IsInteger(&whole);
    if (element) element->get_Children(bands.out());
    for (const auto& band : elementsOf<IDERasterBand>(bands)) {
      VARIANT_BOOL one = VARIANT_TRUE;
      // One band with fractions is enough to refuse the raster: of three bands whole, whole and
      // fractional, the answer is false. A band that fails to answer keeps the assumed true.
      if (band && SUCCEEDED(band->get_IsInteger(&one)) && !one) return false;
    }
    return whole != VARIANT_FALSE;
  }
};

// The first number tells whether there is a limit, the second whether it belongs to the domain; the object is
// it.
class NumericDomain final : public Object<ListedDomain, IGPNumericDomain> {
 public:
  NumericDomain() : Object(CLSID_GPNumericDomain, L"GPNumericDomain") {
    // The setters and admits use fixed positions, so both numbers and the slot of the limit must
    // exist from the start. Two zeros mean no limit.
    numbers_ = {0, 0}, objects_.resize(1);
  }
  HRESULT put_HasLimit(VARIANT_BOOL has) override { return numbers_[0] = has, SetModified(), S_OK; }
  HRESULT put_IncludesLimit(VARIANT_BOOL includes) override {
    return numbers_[1] = includes, SetModified(), S_OK;
  }
  HRESULT put_Limit(double limit) override {
    // The new value is filled before it replaces the old, so a failure leaves the former limit in
    // force. Setting a limit does not switch it on; put_HasLimit does that.
    const auto value = create<IGPDouble>(CLSID_GPDouble);
    if (!value) return E_FAIL;
    RETURN_IF_FAILED(value->put_Value(limit));
    return objects_[0] = query<IUnknown>(value), SetModified(), S_OK;
  }

 protected:
  bool admits(IGPValue* value) override {
    // The value is judged by its text, so text that is no number is refused even when there is no
    // limit.
    Variant number(textOf(value));
    double limit = 0;
    if (FAILED(number.ChangeType(VT_R8))) return false;
    if (const auto given = query<IGPDouble>(objects_[0])) given->get_Value(&limit);
    // The limit is a lower one. With a limit of 0, 0.5 passes and -1 does not, while 0 itself
    // passes only if the limit is included.
    return !numbers_[0] || number.dblVal > limit || (numbers_[1] && number.dblVal == limit);
  }
  // Exactly these counts are needed, since the members index without checking.
  bool holdsTogether() const override { return numbers_.size() == 2 && objects_.size() == 1; }
};

const ClassRegistration classes[] = {
    registerClass<GeoDataDomain>(CLSID_GPGSXGeoDataDomain, L"qiro.GPGSXGeoDataDomain"),
    registerClass<NumericDomain>(CLSID_GPNumericDomain, L"qiro.GPNumericDomain"),
};
// These names repeat what the constructors hand to Object, and the two have to stay the same.
const XmlTypeRegistration xmlTypes[] = {
    {L"GPGSXGeoDataDomain", CLSID_GPGSXGeoDataDomain},
    {L"GPNumericDomain", CLSID_GPNumericDomain},
};

}  // namespace
}  // namespace qiro
