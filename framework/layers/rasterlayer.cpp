// The value of a raster layer, and its data type: a layer value that also knows the map's layer, the
// field that stands for the cells, and what the cells are like.
#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/gp/rastervalues.h"
#include "qiro/values/gplayerbase.h"

namespace qiro {
namespace {

constexpr std::uint16_t kStreamVersion = 1;

struct Cells {
  std::int32_t bandCount = 0;
  VARIANT_BOOL isInteger = VARIANT_FALSE;
  VARIANT_BOOL hasTable = VARIANT_FALSE;
  double cellSizeX = 0;
  double cellSizeY = 0;
  friend bool operator==(const Cells&, const Cells&) = default;

  // Calls `step` with the name and the value of every member until one fails.
  template <class Self, class Step>
  static HRESULT each(Self& cells, Step step) {
    RETURN_IF_FAILED(step(L"BandCount", cells.bandCount));
    RETURN_IF_FAILED(step(L"IsInteger", cells.isInteger));
    RETURN_IF_FAILED(step(L"HasTable", cells.hasTable));
    RETURN_IF_FAILED(step(L"CellSizeX", cells.cellSizeX));
    return step(L"CellSizeY", cells.cellSizeY);
  }
};

// The XML of a member, by its type.
struct XmlWriter {
  IXMLSerializeData* data;
  HRESULT operator()(const wchar_t* name, std::int32_t value) { return data->AddInteger(name, value); }
  HRESULT operator()(const wchar_t* name, VARIANT_BOOL value) { return data->AddBoolean(name, value); }
  HRESULT operator()(const wchar_t* name, double value) { return data->AddDouble(name, value); }
};
struct XmlReader {
  IXMLSerializeData* data;
  template <class T>
  HRESULT operator()(const wchar_t* name, T& value) {
    std::int32_t index = -1;
    return data->Find(name, &index) == S_OK ? read(index, &value) : S_OK;
  }
  HRESULT read(std::int32_t index, std::int32_t* value) { return data->GetInteger(index, value); }
  HRESULT read(std::int32_t index, VARIANT_BOOL* value) { return data->GetBoolean(index, value); }
  HRESULT read(std::int32_t index, double* value) { return data->GetDouble(index, value); }
};

class GPRasterLayer final : public Object<GPLayerBase, IGPRasterLayer> {
 public:
  GPRasterLayer() : Object(CLSID_GPRasterLayer, L"GPRasterLayer") {}

  HRESULT get_Field(BSTR* field) override { return answerText(field_.view(), field); }
  HRESULT put_Field(const wchar_t* field) override { return field_ = field, changed(); }
  HRESULT get_Layer(IUnknown** layer) override { return layer_.copyTo(layer); }
  HRESULT putref_Layer(IUnknown* layer) override { return layer_ = layer, changed(); }
  // The dataset itself knows best how many bands it has.
  HRESULT get_BandCount(std::int32_t* count) override {
    ComPtr<IDataElement> element;
    get_DataElement(element.out());
    const auto dataset = query<IDERasterDataset>(element);
    return dataset && count ? dataset->get_BandCount(count) : answerValue(cells_.bandCount, count);
  }
  HRESULT put_BandCount(std::int32_t count) override { return cells_.bandCount = count, changed(); }
  HRESULT get_IsInteger(VARIANT_BOOL* integer) override { return answerValue(cells_.isInteger, integer); }
  HRESULT put_IsInteger(VARIANT_BOOL integer) override { return cells_.isInteger = integer, changed(); }
  HRESULT get_HasTable(VARIANT_BOOL* has) override { return answerValue(cells_.hasTable, has); }
  HRESULT put_HasTable(VARIANT_BOOL has) override { return cells_.hasTable = has, changed(); }
  HRESULT GetCellSize(double* x, double* y) override {
    return x && y ? (*x = cells_.cellSizeX, *y = cells_.cellSizeY, S_OK) : E_POINTER;
  }
  HRESULT PutCellSize(double x, double y) override {
    return cells_.cellSizeX = x, cells_.cellSizeY = y, changed();
  }

  HRESULT Empty() override {
    field_.Empty();
    layer_.reset();
    cells_ = {};
    return GPLayerBase::Empty();
  }
  // A copy shares the map's layer. From a plain layer value it takes what that has.
  HRESULT Assign(IClone* source) override {
    auto* const from = dynamic_cast<GPRasterLayer*>(source);
    if (from == this) return S_OK;
    RETURN_IF_FAILED(GPLayerBase::Assign(source));
    field_ = from ? from->field_ : String();
    layer_ = from ? from->layer_ : nullptr;
    cells_ = from ? from->cells_ : Cells();
    return S_OK;
  }
  HRESULT IsEqual(IClone* other, VARIANT_BOOL* equal) override {
    RETURN_IF_FAILED(GPLayerBase::IsEqual(other, equal));
    const auto* const that = dynamic_cast<GPRasterLayer*>(other);
    const bool same = that && field_.CompareNoCase(that->field_) == 0 && cells_ == that->cells_;
    if (!same) *equal = VARIANT_FALSE;
    return S_OK;
  }

  HRESULT Save(IStream* stream, BOOL clearDirty) override {
    RETURN_IF_FAILED(KelStreamWrite(stream, kStreamVersion));
    RETURN_IF_FAILED(GPLayerBase::Save(stream, false));
    RETURN_IF_FAILED(field_.Write(stream));
    RETURN_IF_FAILED(Cells::each(
        cells_, [&](const wchar_t*, const auto& member) { return KelStreamWrite(stream, member); }));
    if (clearDirty) SetClean();
    return S_OK;
  }
  HRESULT Load(IStream* stream) override {
    std::uint16_t version = 0;
    RETURN_IF_FAILED(KelStreamRead(stream, &version));
    if (version < 1 || version > kStreamVersion) return E_FAIL;
    RETURN_IF_FAILED(GPLayerBase::Load(stream));
    RETURN_IF_FAILED(field_.Read(stream));
    layer_.reset();
    return Cells::each(cells_, [&](const wchar_t*, auto& member) { return KelStreamRead(stream, &member); });
  }

  HRESULT Serialize(IXMLSerializeData* data) override {
    RETURN_IF_FAILED(GPLayerBase::Serialize(data));
    if (!WritesOwnXml()) return S_OK;
    RETURN_IF_FAILED(data->AddText(L"Field", field_));
    return Cells::each(cells_, XmlWriter{data});
  }
  HRESULT Deserialize(IXMLSerializeData* data) override {
    RETURN_IF_FAILED(GPLayerBase::Deserialize(data));
    if (!WritesOwnXml()) return S_OK;
    std::int32_t index = -1;
    BString field;
    if (data->Find(L"Field", &index) == S_OK) RETURN_IF_FAILED(data->GetText(index, field.out()));
    field_ = field.c_str();
    return Cells::each(cells_, XmlReader{data});
  }

 private:
  HRESULT changed() { return SetModified(), S_OK; }

  String field_;
  ComPtr<IUnknown> layer_;  // lives in the running map: never stored
  Cells cells_;
};

// Takes raster layers and raster datasets.
class GPRasterLayerType final : public Object<GPLayerTypeBase> {
 public:
  GPRasterLayerType() : Object(kInfo) {}

 protected:
  bool AcceptsValue(IGPValue* value) override {
    return query<IGPRasterLayer>(value) || query<IDERasterDataset>(value) || query<IGPMosaicLayer>(value);
  }

 private:
  static constexpr DataTypeInfo kInfo{L"GPRasterLayer", L"Raster Layer", CLSID_GPRasterLayer,
                                      CLSID_GPRasterLayerType};
};

const ClassRegistration valueClass = registerClass<GPRasterLayer>(CLSID_GPRasterLayer, L"qiro.GPRasterLayer");
const ClassRegistration typeClass =
    registerClass<GPRasterLayerType>(CLSID_GPRasterLayerType, L"qiro.GPRasterLayerType");
const XmlTypeRegistration xmlType(L"GPRasterLayer", CLSID_GPRasterLayer);

}  // namespace
}  // namespace qiro
