// GPCompositeLayerBase: the base of group layer values: a layer value with child layers in order.
#pragma once

#include <vector>

#include "qiro/values/gplayerbase.h"

namespace qiro {

class GPCompositeLayerBase : public GPLayerBase, public IGPCompositeLayer {
 public:
  using Interfaces = InterfaceList<IGPValue, IGPDescribe, IClone, IPersistStream, IXMLSerialize, IGPLayer,
                                   IDEGeoDataset, IGPValueExpression, IGPCompositeLayer>;
  using GPLayerBase::GPLayerBase;
  // A copy has a list of its own; the layers in it are shared.
  GPCompositeLayerBase(const GPCompositeLayerBase& other);
  GPCompositeLayerBase& operator=(const GPCompositeLayerBase& other);

  HRESULT QueryInterface(REFIID id, void** out) override = 0;
  ULONG AddRef() override = 0;
  ULONG Release() override = 0;

  HRESULT get_Count(std::int32_t* count) override;
  HRESULT get_Layer(std::int32_t index, IGPLayer** layer) override;  // S_FALSE while there are none
  HRESULT Add(IGPLayer* layer) override;
  HRESULT Remove(std::int32_t index) override;
  HRESULT Clear() override;
  HRESULT get_Children(IArray** children) override;  // the list itself, not a copy

  HRESULT Empty() override;
  HRESULT Describe(const wchar_t* name, VARIANT* value) override;
  HRESULT get_Extent(IEnvelope** extent) override;  // around all children; S_FALSE for none
  HRESULT get_SpatialReference(ISpatialReference** reference) override;  // of the first child that has one

  HRESULT Assign(IClone* source) override;
  HRESULT IsEqual(IClone* other, VARIANT_BOOL* equal) override;
  HRESULT Load(IStream* stream) override;
  HRESULT Save(IStream* stream, BOOL clearDirty) override;
  HRESULT Serialize(IXMLSerializeData* data) override;
  HRESULT Deserialize(IXMLSerializeData* data) override;

 protected:
  void InitLayers();  // makes the list where there is none

 private:
  ComPtr<IArray> children_;
};

class GPCompositeLayerTypeBase : public GPLayerTypeBase, public IGPCompositeLayerType {
 public:
  using Interfaces = InterfaceList<IGPDataType, IClone, IGPLayerType, IGxFilterInfo, IDEGeoDatasetType,
                                   IGPCompositeLayerType>;
  using GPLayerTypeBase::GPLayerTypeBase;

  HRESULT QueryInterface(REFIID id, void** out) override = 0;
  ULONG AddRef() override = 0;
  ULONG Release() override = 0;

  HRESULT ValidateValue(IGPValue* value, IGPDomain* domain, IGPMessage** message) override;

 protected:
  bool AcceptsDataType(IGPDataType* type) override;
  bool AcceptsValue(IGPValue* value) override;
};

}  // namespace qiro
