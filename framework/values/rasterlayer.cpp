// The value of a raster layer, and its data type: a layer value that also knows the map's layer, the
// field that stands for the cells, and what the cells are like.
#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/gp/rastervalues.h"
#include "platform/objects/member.h"
#include "platform/text/streamversion.h"
#include "qiro/values/gplayerbase.h"

namespace qiro {
namespace {

// What every layer value has is kept in GPLayerBase, and what is special to rasters in the fields
// that members() lists. Assigning, comparing, streams and XML handle the base first and the list
// after it, so a field added to the list is taken along by all of them.
class GPRasterLayer final : public Object<GPLayerBase, IGPRasterLayer> {
 public:
  GPRasterLayer() : Object(CLSID_GPRasterLayer, L"GPRasterLayer") {}

  HRESULT get_Field(BSTR* field) override { return answerText(field_.view(), field); }
  HRESULT put_Field(const wchar_t* field) override { return field_ = field, changed(); }
  HRESULT get_Layer(IUnknown** layer) override { return layer_.copyTo(layer); }
  HRESULT putref_Layer(IUnknown* layer) override { return layer_ = layer, changed(); }
  // The dataset itself knows best how many bands it has.
  HRESULT get_BandCount(std::int32_t* count) override {
    // A raster dataset behind the layer wins over the stored number: after put_BandCount(1) on a
    // layer whose dataset has 4 bands, the answer is 4. The stored number is for layers whose data
    // element is something else or not to be had.
    ComPtr<IDataElement> element;
    get_DataElement(element.out());
    const auto dataset = query<IDERasterDataset>(element);
    return dataset && count ? dataset->get_BandCount(count) : answerValue(bandCount_, count);
  }
  HRESULT put_BandCount(std::int32_t count) override { return bandCount_ = count, changed(); }
  HRESULT get_IsInteger(VARIANT_BOOL* integer) override { return answerValue(isInteger_, integer); }
  HRESULT put_IsInteger(VARIANT_BOOL integer) override { return isInteger_ = integer, changed(); }
  HRESULT get_HasTable(VARIANT_BOOL* has) override { return answerValue(hasTable_, has); }
  HRESULT put_HasTable(VARIANT_BOOL has) override { return hasTable_ = has, changed(); }
  HRESULT GetCellSize(double* x, double* y) override {
    // Both pointers are needed; with one of them null neither is written.
    return x && y ? (*x = cellSizeX_, *y = cellSizeY_, S_OK) : E_POINTER;
  }
  HRESULT PutCellSize(double x, double y) override { return cellSizeX_ = x, cellSizeY_ = y, changed(); }

  HRESULT Empty() override {
    members().clearValues();
    return GPLayerBase::Empty();
  }
  // A copy shares the map's layer. From a plain layer value it takes what that has.
  HRESULT Assign(IClone* source) override {
    // Null for a layer value of another class as well as for no source at all; the base's Assign
    // decides which of these it takes.
    auto* const from = dynamic_cast<GPRasterLayer*>(source);
    if (from == this) return S_OK;
    RETURN_IF_FAILED(GPLayerBase::Assign(source));
    // Done only once the base has accepted the source, so a refusal leaves the raster fields
    // alone. After a plain layer they stay cleared, or the cell size and field of the former layer
    // would seem to belong to the new one.
    members().clearValues();
    if (from) members().copyFrom(from->members());
    return S_OK;
  }
  HRESULT IsEqual(IClone* other, VARIANT_BOOL* equal) override {
    RETURN_IF_FAILED(GPLayerBase::IsEqual(other, equal));
    auto* const that = dynamic_cast<GPRasterLayer*>(other);
    // Can only turn the base's answer into false, never into true: both parts have to be equal.
    if (!that || !members().equals(that->members())) *equal = VARIANT_FALSE;
    return S_OK;
  }

  HRESULT Save(IStream* stream, BOOL clearDirty) override {
    RETURN_IF_FAILED(WriteVersion(stream));
    // The base is told not to clear the dirty mark, whatever the caller asked for. That happens
    // after the members are written, so that a failure between the two leaves the value marked as
    // changed.
    RETURN_IF_FAILED(GPLayerBase::Save(stream, false));
    RETURN_IF_FAILED(members().save(stream, clearDirty));
    if (clearDirty) SetClean();
    return S_OK;
  }
  HRESULT Load(IStream* stream) override {
    RETURN_IF_FAILED(ReadVersion(stream));
    RETURN_IF_FAILED(GPLayerBase::Load(stream));
    // The stream holds no layer, so the one from before has to go; it would otherwise stand beside
    // the fields of another layer.
    layer_.reset();
    return members().load(stream);
  }

  HRESULT Serialize(IXMLSerializeData* data) override {
    RETURN_IF_FAILED(GPLayerBase::Serialize(data));
    // Deserialize reads the members under the same condition, and the two have to stay alike.
    return WritesOwnXml() ? members().write(data) : S_OK;
  }
  HRESULT Deserialize(IXMLSerializeData* data) override {
    RETURN_IF_FAILED(GPLayerBase::Deserialize(data));
    return WritesOwnXml() ? members().read(data) : S_OK;
  }

 private:
  // Lets a setter store its value and answer S_OK in one expression.
  HRESULT changed() { return SetModified(), S_OK; }
  // The layer lives in the running map: it is never stored.
  Members members() {
    // Built for each call over this object's own fields, so clearValues, copyFrom and load write
    // straight into them. The order is that of the stream, so a new field goes to the end.
    return {{L"Field", field_, Member::name}, {L"Layer", layer_, Member::passing},
            {L"BandCount", bandCount_},       {L"IsInteger", isInteger_},
            {L"HasTable", hasTable_},         {L"CellSizeX", cellSizeX_},
            {L"CellSizeY", cellSizeY_}};
  }

  String field_;
  ComPtr<IUnknown> layer_;
  std::int32_t bandCount_ = 0;
  VARIANT_BOOL isInteger_ = VARIANT_FALSE, hasTable_ = VARIANT_FALSE;
  double cellSizeX_ = 0, cellSizeY_ = 0;
};

// Takes raster layers, their files and raster datasets.
class GPRasterLayerType final : public Object<GPLayerTypeBase> {
 public:
  GPRasterLayerType() : Object(kInfo) {}

 protected:
  bool AcceptsDataType(IGPDataType* type) override {
    // Adds the types of layer files to what the base accepts.
    return query<IDELayerType>(type) || Object::AcceptsDataType(type);
  }
  bool AcceptsValue(IGPValue* value) override {
    // Goes by the interfaces that a value offers, not by its class. Unlike the check of types
    // above, it does not ask the base as well.
    return query<IGPRasterLayer>(value) || query<IDERasterDataset>(value) || query<IGPMosaicLayer>(value);
  }

 private:
  // Ties the data type to its value class by the two ids, which are also the ones registered
  // below.
  static constexpr DataTypeInfo kInfo{L"GPRasterLayer", L"Raster Layer", CLSID_GPRasterLayer,
                                      CLSID_GPRasterLayerType};
};

const ClassRegistration valueClass = registerClass<GPRasterLayer>(CLSID_GPRasterLayer, L"qiro.GPRasterLayer");
const ClassRegistration typeClass =
    registerClass<GPRasterLayerType>(CLSID_GPRasterLayerType, L"qiro.GPRasterLayerType");
const XmlTypeRegistration xmlType(L"GPRasterLayer", CLSID_GPRasterLayer);

}  // namespace
}  // namespace qiro
