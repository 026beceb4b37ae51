// GPFeatureLayerBase: the base of feature layer values: a layer value with a where clause, a set of
// object ids and the fields that are seen. It serves as a table view too.
//
// Field information never changes the element that was set: the value shows a copy of it.
#pragma once

#include <memory>

#include "qiro/values/gplayerbase.h"

namespace qiro {

class TableSource;

class GPFeatureLayerBase : public GPLayerBase,
                           public IGPFeatureLayer,
                           public IGPTableView,
                           public IGPTableViewImpl {
 public:
  using Interfaces =
      InterfaceList<IGPValue, IGPDescribe, IClone, IPersistStream, IXMLSerialize, IGPLayer, IDEGeoDataset,
                    IGPValueExpression, IGPFeatureLayer, IGPTableView, IGPTableViewImpl>;
  explicit GPFeatureLayerBase(REFCLSID classId, const wchar_t* dataType = L"");
  GPFeatureLayerBase(const GPFeatureLayerBase& other);
  GPFeatureLayerBase& operator=(const GPFeatureLayerBase& other);
  virtual ~GPFeatureLayerBase();

  HRESULT QueryInterface(REFIID id, void** out) override = 0;
  ULONG AddRef() override = 0;
  ULONG Release() override = 0;

  HRESULT get_DEFeatureClass(IDEFeatureClass** element) override;
  HRESULT putref_DEFeatureClass(IDEFeatureClass* element) override;
  HRESULT get_FieldInfo(IGPFieldInfo** info) override;
  HRESULT putref_FieldInfo(IGPFieldInfo* info) override;
  HRESULT get_FIDSet(IFIDSet** ids) override;
  HRESULT putref_FIDSet(IFIDSet* ids) override;
  HRESULT get_WhereClause(BSTR* clause) override;
  HRESULT put_WhereClause(const wchar_t* clause) override;
  HRESULT AddToFIDSet(std::int32_t id) override;

  HRESULT get_NameString(BSTR* name) override { return GPLayerBase::get_NameString(name); }
  HRESULT put_NameString(const wchar_t* name) override { return GPLayerBase::put_NameString(name); }
  HRESULT get_DETable(IDETable** element) override;
  HRESULT putref_DETable(IDETable* element) override;
  HRESULT get_OriginalDE(IDETable** element) override;
  HRESULT putref_DataElement(IDataElement* element) override;

  HRESULT Empty() override;  // field information and the element as it came stay
  HRESULT Describe(const wchar_t* name, VARIANT* value) override;
  HRESULT Assign(IClone* source) override;
  HRESULT IsEqual(IClone* other, VARIANT_BOOL* equal) override;
  HRESULT Load(IStream* stream) override;
  HRESULT Save(IStream* stream, BOOL clearDirty) override;
  HRESULT Serialize(IXMLSerializeData* data) override;
  HRESULT Deserialize(IXMLSerializeData* data) override;

 protected:
  // Shows the element as it was set, with the fields that the field information leaves.
  void ModifyFields();

 private:
  std::unique_ptr<TableSource> source_;
};

class GPFeatureLayerTypeBase : public GPLayerTypeBase, public IGPFeatureLayerType, public IGPTableViewType {
 public:
  using Interfaces = InterfaceList<IGPDataType, IClone, IGPLayerType, IGxFilterInfo, IDEGeoDatasetType,
                                   IGPFeatureLayerType, IGPTableViewType>;
  using GPLayerTypeBase::GPLayerTypeBase;

  HRESULT QueryInterface(REFIID id, void** out) override = 0;
  ULONG AddRef() override = 0;
  ULONG Release() override = 0;

  HRESULT get_OpenGxObjectFilters(IArray** filters) override;
  HRESULT ValidateValue(IGPValue* value, IGPDomain* domain, IGPMessage** message) override;

 protected:
  bool AcceptsDataType(IGPDataType* type) override;
  bool AcceptsValue(IGPValue* value) override;
};

}  // namespace qiro
