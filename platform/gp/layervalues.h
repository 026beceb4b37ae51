// Layers and table views as parameter values.
#pragma once

#include "platform/gp/value.h"

namespace qiro {

struct IDataElement;
struct IDEFeatureClass;
struct IDETable;
struct IFIDSet;
struct IGPFieldInfo;

// Callers reach the methods by their place in the table, so adding or moving one breaks code built
// against this iid. The same holds for the interfaces below.
struct IGPLayer : IUnknown {
  static constexpr GUID iid = "{EA30B18D-2D75-4593-BF44-B3620F41D8DB}"_guid;
  virtual HRESULT get_NameString(BSTR* name) = 0;
  virtual HRESULT put_NameString(const wchar_t* name) = 0;
  virtual HRESULT get_AreaOfInterest(IEnvelope** area) = 0;
  virtual HRESULT putref_AreaOfInterest(IEnvelope* area) = 0;
  // The lower corner comes first, then the upper one. As all four are doubles, the order xMin,
  // xMax, yMin, yMax compiles just as well.
  virtual HRESULT SetAOICoords(double xMin, double yMin, double xMax, double yMax) = 0;
  virtual HRESULT get_DataElement(IDataElement** element) = 0;
  virtual HRESULT putref_DataElement(IDataElement* element) = 0;
};

struct IGPCompositeLayer : IUnknown {
  static constexpr GUID iid = "{2F4A6C8E-1B3D-4F5A-8C7E-9D0B1A2C3E01}"_guid;
  virtual HRESULT get_Count(std::int32_t* count) = 0;
  virtual HRESULT get_Layer(std::int32_t index, IGPLayer** layer) = 0;
  virtual HRESULT Add(IGPLayer* layer) = 0;
  virtual HRESULT Remove(std::int32_t index) = 0;
  virtual HRESULT Clear() = 0;
  virtual HRESULT get_Children(IArray** children) = 0;
};

// Has no name methods; IGPLayer has those, so a caller who needs both has to query for both.
struct IGPFeatureLayer : IUnknown {
  static constexpr GUID iid = "{067B4F1A-9064-4C95-AAEA-61598683C1DF}"_guid;
  virtual HRESULT get_DEFeatureClass(IDEFeatureClass** element) = 0;
  virtual HRESULT putref_DEFeatureClass(IDEFeatureClass* element) = 0;
  virtual HRESULT get_FieldInfo(IGPFieldInfo** info) = 0;
  virtual HRESULT putref_FieldInfo(IGPFieldInfo* info) = 0;
  virtual HRESULT get_FIDSet(IFIDSet** ids) = 0;
  virtual HRESULT putref_FIDSet(IFIDSet* ids) = 0;
  virtual HRESULT get_WhereClause(BSTR* clause) = 0;
  virtual HRESULT put_WhereClause(const wchar_t* clause) = 0;
  virtual HRESULT AddToFIDSet(std::int32_t id) = 0;
};

// Marks the layer of a raster catalog, which no feature layer parameter takes.
struct IGPRasterCatalogLayer : IUnknown {
  // There are no methods to call: whether QueryInterface succeeds is the whole answer.
  static constexpr GUID iid = "{EEB86307-91F0-4A6B-8303-D33EA2B0DB88}"_guid;
};

// Much the same members as IGPFeatureLayer, but with the name included and the where clause ahead
// of the id set. The two tables differ, so a pointer to one must not be used as the other.
struct IGPTableView : IUnknown {
  static constexpr GUID iid = "{54B87A95-1BD1-42B6-ADDF-6DAB68BA8F56}"_guid;
  virtual HRESULT get_NameString(BSTR* name) = 0;
  virtual HRESULT put_NameString(const wchar_t* name) = 0;
  virtual HRESULT get_DETable(IDETable** element) = 0;
  virtual HRESULT putref_DETable(IDETable* element) = 0;
  virtual HRESULT get_FieldInfo(IGPFieldInfo** info) = 0;
  virtual HRESULT putref_FieldInfo(IGPFieldInfo* info) = 0;
  virtual HRESULT get_WhereClause(BSTR* clause) = 0;
  virtual HRESULT put_WhereClause(const wchar_t* clause) = 0;
  virtual HRESULT get_FIDSet(IFIDSet** ids) = 0;
  virtual HRESULT putref_FIDSet(IFIDSet* ids) = 0;
  virtual HRESULT AddToFIDSet(std::int32_t id) = 0;
};

// Separate from IGPTableView, so callers have to query for it.
struct IGPTableViewImpl : IUnknown {
  static constexpr GUID iid = "{2F4A6C8E-1B3D-4F5A-8C7E-9D0B1A2C3E03}"_guid;
  virtual HRESULT get_OriginalDE(IDETable** element) = 0;
};

// The four ids differ in their last digit alone, 0 to 3, so a slip names another class and still
// compiles.
inline constexpr CLSID CLSID_GPLayer = "{5B5A1B5B-7C2E-4C0E-8F65-0A3D0C1B7F30}"_guid;
inline constexpr CLSID CLSID_GPGroupLayer = "{5B5A1B5B-7C2E-4C0E-8F65-0A3D0C1B7F31}"_guid;
inline constexpr CLSID CLSID_GPFeatureLayer = "{5B5A1B5B-7C2E-4C0E-8F65-0A3D0C1B7F32}"_guid;
inline constexpr CLSID CLSID_GPTableView = "{5B5A1B5B-7C2E-4C0E-8F65-0A3D0C1B7F33}"_guid;

}  // namespace qiro
