// Layers and standalone tables: a dataset as a map shows it, with a query, a selection and the fields
// that are seen. They live in memory; a layer file keeps one.
//
//   auto layer = create<IFeatureLayer>(CLSID_FeatureLayer);
//   layer->putref_FeatureClass(roads.get());
//   query<ILayerDefinition>(layer)->put_DefinitionExpression(L"LANES > 2");
//
// Layers and tables of features answer one set of interfaces for query and selection, under the ids
// of both kinds.
#pragma once

#include "platform/com/array.h"
#include "platform/com/comptr.h"

namespace qiro {

struct IFeatureClass;
struct IFeatureRenderer;
struct IGPFieldInfo;
struct IName;
struct IQueryFilter;
struct ISelectionSet;
struct ITable;
enum qiroSelectionResultEnum : std::int32_t;

struct ILayer : IUnknown {
  static constexpr GUID iid = "{34C20002-4D3C-11D0-92D8-00805F7C28B0}"_guid;
  virtual HRESULT get_Name(BSTR* name) = 0;
  virtual HRESULT put_Name(const wchar_t* name) = 0;
  virtual HRESULT get_Valid(VARIANT_BOOL* valid) = 0;  // the data is there
  virtual HRESULT get_Visible(VARIANT_BOOL* visible) = 0;
  virtual HRESULT put_Visible(VARIANT_BOOL visible) = 0;
};

struct IFeatureLayer : IUnknown {
  static constexpr GUID iid = "{40A9E885-5533-11D0-98BE-00805F7CED21}"_guid;
  virtual HRESULT get_FeatureClass(IFeatureClass** featureClass) = 0;
  virtual HRESULT putref_FeatureClass(IFeatureClass* featureClass) = 0;
  virtual HRESULT get_DataSourceType(BSTR* type) = 0;  // the dataset's category; empty without data
};
// The feature class as it is shown, joined fields included, and what draws it. Preferred to the class
// of IFeatureLayer where both are offered.
struct IGeoFeatureLayer : IUnknown {
  static constexpr GUID iid = "{DEC16C5D-24A0-4C83-8B08-A68618B94479}"_guid;
  virtual HRESULT get_DisplayFeatureClass(IFeatureClass** featureClass) = 0;
  virtual HRESULT get_Renderer(IFeatureRenderer** renderer) = 0;  // the object itself; may be null
  virtual HRESULT putref_Renderer(IFeatureRenderer* renderer) = 0;
};
struct ILayerEffects : IUnknown {
  static constexpr GUID iid = "{1C26D6FD-AD29-4B6A-8A93-22E94767075E}"_guid;
  virtual HRESULT get_Transparency(std::int16_t* percent) = 0;
  virtual HRESULT put_Transparency(std::int16_t percent) = 0;
  virtual HRESULT get_Brightness(std::int16_t* percent) = 0;
  virtual HRESULT put_Brightness(std::int16_t percent) = 0;
  virtual HRESULT get_Contrast(std::int16_t* percent) = 0;
  virtual HRESULT put_Contrast(std::int16_t percent) = 0;
};
struct ILayerDescription : IUnknown {
  static constexpr GUID iid = "{2425B413-1FFC-4407-B9F0-B4AC9ED50BDE}"_guid;
  virtual HRESULT get_Description(BSTR* text) = 0;
  virtual HRESULT put_Description(const wchar_t* text) = 0;
};

struct IStandaloneTable : IUnknown {
  static constexpr GUID iid = "{6A0F4C2E-7B1D-4E3A-8C95-2D0E1F3B5A01}"_guid;
  virtual HRESULT get_Name(BSTR* name) = 0;
  virtual HRESULT put_Name(const wchar_t* name) = 0;
  virtual HRESULT get_Valid(VARIANT_BOOL* valid) = 0;
  virtual HRESULT get_Table(ITable** table) = 0;
  virtual HRESULT putref_Table(ITable* table) = 0;
};

struct IDataLayer : IUnknown {
  static constexpr GUID iid = "{6CA416B1-E160-11D2-9F4E-00C04F6BC78E}"_guid;
  virtual HRESULT get_DataSourceName(IName** name) = 0;  // may be null
  virtual HRESULT put_DataSourceName(IName* name) = 0;   // the data is opened when it is asked for
  // The folder that the source moves along with: a layer file opened elsewhere looks for its data from
  // there. Empty: the data stays where it is.
  virtual HRESULT get_RelativeBase(BSTR* folder) = 0;
  virtual HRESULT put_RelativeBase(const wchar_t* folder) = 0;
};

// The rows that a layer is about, and those that are selected among them.
struct ILayerDefinition : IUnknown {
  static constexpr GUID iid = "{3E1608CF-FF34-11D1-ADF1-080009EC732A}"_guid;
  virtual HRESULT get_DefinitionExpression(BSTR* expression) = 0;
  virtual HRESULT put_DefinitionExpression(const wchar_t* expression) = 0;
  virtual HRESULT get_DefinitionSelectionSet(ISelectionSet** selection) = 0;  // null for all rows
  virtual HRESULT putref_DefinitionSelectionSet(ISelectionSet* selection) = 0;
};
struct ITableDefinition : IUnknown {
  static constexpr GUID iid = "{7E078FF6-4B77-414E-90A9-8BB352DD1608}"_guid;
  virtual HRESULT get_DefinitionExpression(BSTR* expression) = 0;
  virtual HRESULT put_DefinitionExpression(const wchar_t* expression) = 0;
  virtual HRESULT get_DefinitionSelectionSet(ISelectionSet** selection) = 0;
  virtual HRESULT putref_DefinitionSelectionSet(ISelectionSet* selection) = 0;
};
struct ILayerSelection : IUnknown {
  static constexpr GUID iid = "{9336A280-C9A3-11D1-847E-0000F875B9C6}"_guid;
  virtual HRESULT get_SelectionSet(ISelectionSet** selection) = 0;  // null while nothing was selected
  virtual HRESULT putref_SelectionSet(ISelectionSet* selection) = 0;
  virtual HRESULT Clear() = 0;
  virtual HRESULT NotifySelectionChanged() = 0;
  virtual HRESULT SelectFeatures(IQueryFilter* filter, qiroSelectionResultEnum method,
                                 VARIANT_BOOL justOne) = 0;
};
// Whether the layer has a selection that counts; without one the rows that define it do.
struct ILayerSelectionUse : IUnknown {
  static constexpr GUID iid = "{F8C89CC5-5D06-442F-B1FB-58E7B183E108}"_guid;
  virtual HRESULT get_UsesLayerSelection(VARIANT_BOOL* uses) = 0;
};
struct ISelectionKeeping : IUnknown {
  static constexpr GUID iid = "{2DA6FBB6-D450-4F2D-8C7B-66C5513EA5B2}"_guid;
  virtual HRESULT get_KeepsSelection(VARIANT_BOOL* keeps) = 0;  // when the layer gets other data
};
struct ITableSelection : IUnknown {
  static constexpr GUID iid = "{2C232271-FBAA-11D3-B9D3-00C0F0567A4A}"_guid;
  virtual HRESULT get_SelectionSet(ISelectionSet** selection) = 0;
  virtual HRESULT putref_SelectionSet(ISelectionSet* selection) = 0;
  virtual HRESULT Clear() = 0;
  virtual HRESULT NotifySelectionChanged() = 0;
};

// Which fields are seen under which names; null for all as they are.
struct IFieldInfoHolder : IUnknown {
  static constexpr GUID iid = "{6A0F4C2E-7B1D-4E3A-8C95-2D0E1F3B5A02}"_guid;
  virtual HRESULT get_FieldInfo(IGPFieldInfo** info) = 0;
  virtual HRESULT putref_FieldInfo(IGPFieldInfo* info) = 0;
};

// Settings of fields by name, whatever they are: how a layer shows each of them.
struct IFieldInfoSet : IUnknown {
  static constexpr GUID iid = "{A197E84E-07C6-4499-9924-6C1AA752B0F8}"_guid;
  virtual HRESULT get_Count(std::int32_t* count) = 0;
  virtual HRESULT get_Info(std::int32_t index, IUnknown** info) = 0;
  virtual HRESULT get_Name(std::int32_t index, BSTR* name) = 0;
  virtual HRESULT Add(const wchar_t* name, IUnknown* info) = 0;    // `info` may be null
  virtual HRESULT Find(const wchar_t* name, IUnknown** info) = 0;  // null for none
  virtual HRESULT Drop(const wchar_t* name) = 0;
};
// IFieldInfoSet. What a layer tells of a field is an IGPFieldInfo with the one entry; both views change the
// same settings.
inline constexpr CLSID CLSID_FieldInfoSet = "{6A0F4C2E-7B1D-4E3A-8C95-2D0E1F3B5A13}"_guid;
struct IFieldInfoSetHolder : IUnknown {
  static constexpr GUID iid = "{A241EE34-53B0-4F18-9B01-26DBB92C750A}"_guid;
  virtual HRESULT get_FieldInfoSet(IFieldInfoSet** set) = 0;
  virtual HRESULT putref_FieldInfoSet(IFieldInfoSet* set) = 0;
};

// One text that names where a layer, table or name object comes from.
struct ISourceText : IUnknown {
  static constexpr GUID iid = "{A69F815A-8003-4701-8A2A-5B8AE7DD3586}"_guid;
  virtual HRESULT get_SourceText(BSTR* text) = 0;
};

struct ICompositeLayer : IUnknown {
  static constexpr GUID iid = "{6A0F4C2E-7B1D-4E3A-8C95-2D0E1F3B5A03}"_guid;
  virtual HRESULT get_Count(std::int32_t* count) = 0;
  virtual HRESULT get_Layer(std::int32_t index, ILayer** layer) = 0;
};
struct IGroupLayer : IUnknown {
  static constexpr GUID iid = "{BA119BC4-939A-11D2-A2F4-080009B6F22B}"_guid;
  virtual HRESULT Add(ILayer* layer) = 0;
  virtual HRESULT Delete(ILayer* layer) = 0;
  virtual HRESULT Clear() = 0;
  virtual HRESULT get_Expanded(VARIANT_BOOL* expanded) = 0;
  virtual HRESULT put_Expanded(VARIANT_BOOL expanded) = 0;
};

// ILayer, IFeatureLayer, IGeoFeatureLayer, ILayerEffects, ILayerDescription, IDataLayer, ILayerDefinition,
// ITableDefinition, ILayerSelection, ILayerSelectionUse, IFeatureSearch, IFieldInfoHolder,
// IFieldInfoSetHolder, IDisplayTable, IJoinHost, IRelateCollection, IRelateEdit, ILabelField,
// ILabelClassCollection, ILabelClassCollectionEdit, ILegendInfo, IDataset, IGeoDataset, IClone,
// IPersistStream
inline constexpr CLSID CLSID_FeatureLayer = "{6A0F4C2E-7B1D-4E3A-8C95-2D0E1F3B5A10}"_guid;
// IStandaloneTable, IDataLayer, ITableDefinition, ITableSelection, IFieldInfoHolder, IFieldInfoSetHolder,
// IDisplayTable, IJoinHost, IRelateCollection, IRelateEdit, ILabelField, IDataset, IClone, IPersistStream
inline constexpr CLSID CLSID_StandaloneTable = "{6A0F4C2E-7B1D-4E3A-8C95-2D0E1F3B5A11}"_guid;
// ILayer, ICompositeLayer, IGroupLayer, IClone, IPersistStream
inline constexpr CLSID CLSID_GroupLayer = "{6A0F4C2E-7B1D-4E3A-8C95-2D0E1F3B5A12}"_guid;

// A layer file: one layer in a file that ends in ".lyr".
HRESULT saveLayerFile(ILayer* layer, const wchar_t* path);
HRESULT openLayerFile(const wchar_t* path, ILayer** layer);

}  // namespace qiro
