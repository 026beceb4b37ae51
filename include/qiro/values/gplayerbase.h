// GPLayerBase: the base of layer values: a layer's name or path as text, the data element it stands
// for, an area of interest. GPLayerTypeBase: the base of their data types.
//
// The value is empty while it has no name, whatever else it holds.
#pragma once

#include "platform/geodatabase/dataelement.h"
#include "platform/geometry/geometry.h"
#include "platform/gp/domain.h"
#include "platform/gp/gpdatatype.h"
#include "platform/gp/gpvalue.h"
#include "platform/gp/layervalues.h"

namespace qiro {

class GPLayerBase : public GPValue, public IGPLayer, public IDEGeoDataset, public IGPValueExpression {
 public:
  using Interfaces = InterfaceList<IGPValue, IGPDescribe, IClone, IPersistStream, IXMLSerialize, IGPLayer,
                                   IDEGeoDataset, IGPValueExpression>;
  using GPValue::GPValue;

  HRESULT QueryInterface(REFIID id, void** out) override = 0;
  ULONG AddRef() override = 0;
  ULONG Release() override = 0;

  HRESULT IsEmpty(VARIANT_BOOL* empty) override;
  HRESULT Empty() override;
  HRESULT GetAsText(BSTR* text) override;
  // Becomes a copy of the layer that the framework knows by the text; S_FALSE when it knows none: the
  // value holds only the text then.
  HRESULT SetAsText(const wchar_t* text, IGPMessage** message) override;
  HRESULT Describe(const wchar_t* name, VARIANT* value) override;

  HRESULT get_NameString(BSTR* name) override;
  HRESULT put_NameString(const wchar_t* name) override;
  HRESULT get_AreaOfInterest(IEnvelope** area) override;
  HRESULT putref_AreaOfInterest(IEnvelope* area) override;
  HRESULT SetAOICoords(double xMin, double yMin, double xMax, double yMax) override;
  HRESULT get_DataElement(IDataElement** element) override;
  HRESULT putref_DataElement(IDataElement* element) override;

  HRESULT get_Extent(IEnvelope** extent) override;
  HRESULT putref_Extent(IEnvelope* extent) override;
  HRESULT get_SpatialReference(ISpatialReference** reference) override;
  HRESULT putref_SpatialReference(ISpatialReference* reference) override;

  HRESULT get_Resolved(VARIANT_BOOL* resolved) override;
  HRESULT put_Resolved(VARIANT_BOOL) override { return S_OK; }
  HRESULT ResolveValue(IGPVariableManager* variables, IGPValue** value) override;
  HRESULT GetVariableNames(IStringArray** names) override;
  HRESULT get_Variables(IArray** variables) override;
  HRESULT putref_Variables(IArray*) override { return S_OK; }
  HRESULT GetAsText(IGPVariableManager* variables, BSTR* text) override;

  HRESULT Assign(IClone* source) override;
  HRESULT IsEqual(IClone* other, VARIANT_BOOL* equal) override;
  HRESULT Load(IStream* stream) override;
  HRESULT Save(IStream* stream, BOOL clearDirty) override;
  HRESULT Serialize(IXMLSerializeData* data) override;
  HRESULT Deserialize(IXMLSerializeData* data) override;

 protected:
  const String& nameString() const { return name_; }
  const ComPtr<IDataElement>& element() const { return element_; }
  void setElement(const ComPtr<IDataElement>& element) { element_ = element; }

 private:
  String name_;
  ComPtr<IDataElement> element_;
  ComPtr<IEnvelope> area_;
};

class GPLayerTypeBase : public GPDataType,
                        public IGPLayerType,
                        public IGxFilterInfo,
                        public IDEGeoDatasetType {
 public:
  using Interfaces = InterfaceList<IGPDataType, IClone, IGPLayerType, IGxFilterInfo, IDEGeoDatasetType>;
  using GPDataType::GPDataType;

  HRESULT QueryInterface(REFIID id, void** out) override = 0;
  ULONG AddRef() override = 0;
  ULONG Release() override = 0;

  // The layer that the text names, or the element of the dataset; else a value that holds the text.
  HRESULT CreateValue(const wchar_t* text, IGPValue** value) override;
  HRESULT get_OpenGxObjectFilters(IArray** filters) override;
  HRESULT get_SaveGxObjectFilters(IArray** filters) override { return get_OpenGxObjectFilters(filters); }
};

}  // namespace qiro
