// The data types of raster tools: whatever has cells, shapes or a value can stand for geographic data. What a
// tool takes of it is its domain's business.
#include "framework/utilities/catalog.h"
#include "framework/utilities/elements.h"
#include "framework/utilities/gputilities.h"
#include "platform/com/createinstance.h"
#include "platform/datafiles/catalogpath.h"
#include "platform/geodatabase/clientwords.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/gp/gpdatatype.h"
#include "platform/gp/layervalues.h"
#include "platform/gp/rastersupport.h"
#include "platform/gp/servicevalues.h"
#include "platform/gp/utilities.h"
#include "platform/text/variantvalue.h"

namespace qiro {
namespace {

constexpr DataTypeInfo kGeoData{L"GPGSXGeoData", L"Geographic Data", CLSID_DERasterDataset,
                                CLSID_GPGSXGeoDataType};
constexpr DataTypeInfo kFormulated{L"GPRasterFormulated", L"Raster or Number", CLSID_DERasterDataset,
                                   CLSID_GPRasterFormulatedType};

// "30" is a whole number, "30.5" one with a fraction; null for other texts.
ComPtr<IGPValue> numberOf(const wchar_t* text) {
  Variant number(text);
  if (FAILED(number.ChangeType(VT_R8))) return nullptr;
  const bool isWhole = String(text).FindOneOf(L".,eE") < 0;
  const auto value = create<IGPValue>(isWhole ? CLSID_GPLong : CLSID_GPDouble);
  return value && SUCCEEDED(value->SetAsText(text, nullptr)) ? value : nullptr;
}

// "dem.tif/Band_1": the band in the raster's description; null for other texts.
ComPtr<IGPValue> bandAt(IGPUtilities& utilities, const wchar_t* text) {
  const GPCatalogPath path(text);
  ComPtr<IDataElement> raster;
  ComPtr<IArray> bands;
  if (path.GetPath().IsEmpty() || FAILED(utilities.MakeDataElement(path.GetPath(), nullptr, raster.out())) ||
      !query<IDERasterDataset>(raster))
    return SetErrorInfo(0, nullptr), nullptr;
  raster->get_Children(bands.out());
  for (const auto& band : elementsOf<IDataElement>(bands)) {
    BString name;
    band->get_Name(name.out());
    if (name.CompareNoCase(path.GetFile()) != 0) continue;
    band->put_CatalogPath(text);
    return query<IGPValue>(band);
  }
  return nullptr;
}

// Data on a server goes by its short name, whoever has it.
ComPtr<IDataElement> elementOfOtherOwner(const wchar_t* text) {
  const auto name = meantName(text, currentWorkspace());
  return name && SUCCEEDED(ClientWords::refuse(Place::of(name.get()))) ? elementOfName(name.get()) : nullptr;
}

// `DomainOf` is the interface through which the type learns its domain.
template <const DataTypeInfo& kInfo, class DomainOf>
class GeoDataType final : public Object<GPDataType, DomainOf, IGPRasterMemberType, IDEGeoDatasetType> {
 public:
  GeoDataType() : Object<GPDataType, DomainOf, IGPRasterMemberType, IDEGeoDatasetType>(kInfo) {}

  HRESULT putref_Domain(IGPGSXGeoDataDomain* domain) override { return domain_ = domain, S_OK; }
  // The members of a list have no parameter whose domain would be asked.
  HRESULT ValidateValue(IGPValue* value, IGPDomain* domain, IGPMessage** message) override {
    const auto own = query<IGPDomain>(domain_);
    return GPDataType::ValidateValue(value, domain ? domain : own.get(), message);
  }
  // What exists comes as what it is; a number comes as one; any other text names a raster.
  HRESULT CreateValue(const wchar_t* text, IGPValue** value) override {
    if (!value) return E_POINTER;
    *value = nullptr;
    if (text && *text) {
      const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
      ComPtr<IDataElement> element;
      if (!utilities) return E_FAIL;
      RETURN_IF_FAILED(utilities->FindTableView(text, nullptr, value));
      if (*value) return S_OK;
      if (FAILED(utilities->MakeDataElement(text, nullptr, element.out())))
        element = elementOfOtherOwner(text);
      if (element) return query<IGPValue>(element).copyTo(value);
      SetErrorInfo(0, nullptr);
      if (const auto band = bandAt(*utilities, text)) return band.copyTo(value);
      if (const auto number = numberOf(text)) return number.copyTo(value);
    }
    return GPDataType::CreateValue(text, value);
  }
  HRESULT Assign(IClone* source) override {
    const auto* const other = dynamic_cast<GeoDataType*>(source);
    return other ? (domain_ = other->domain_, S_OK) : E_INVALIDARG;
  }

 protected:
  bool AcceptsDataType(IGPDataType* type) override {
    return query<IDEGeoDatasetType>(type) || query<IGPLayerType>(type) || dataTypeName(type) == L"GPDouble" ||
           dataTypeName(type) == L"GPLong";
  }
  bool AcceptsValue(IGPValue* value) override {
    return query<IDEGeoDataset>(value) || query<IGPLayer>(value) || query<IGPFeatureRecordSetLayer>(value) ||
           query<IGPDouble>(value) || query<IGPLong>(value);
  }

 private:
  ComPtr<IGPGSXGeoDataDomain> domain_;
};
using GeoData = GeoDataType<kGeoData, IGPGSXGeoDataType>;
using RasterFormulated = GeoDataType<kFormulated, IGPRasterDataType>;

const ClassRegistration geoData = registerClass<GeoData>(CLSID_GPGSXGeoDataType, L"qiro.GPGSXGeoDataType");
const ClassRegistration formulated =
    registerClass<RasterFormulated>(CLSID_GPRasterFormulatedType, L"qiro.GPRasterFormulatedType");

}  // namespace
}  // namespace qiro
