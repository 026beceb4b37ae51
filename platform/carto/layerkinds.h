// Kinds of layers beside plain feature, table and group layers, and marks by which a layer says how it
// wants to be treated when maps are taken apart, moved or packaged. An interface without operations is
// such a mark: answering it is all there is to it.
#pragma once

#include "platform/carto/layer.h"

namespace qiro {

struct IMap;
struct IName;
struct IRaster;
struct IRasterRenderer;

struct IRasterLayer : IUnknown {
  static constexpr GUID iid = "{D02371C7-35F7-11D2-B1F2-00C04F8EDEFF}"_guid;
  virtual HRESULT CreateFromFilePath(const wchar_t* path) = 0;
  virtual HRESULT get_Raster(IRaster** raster) = 0;
  virtual HRESULT get_BandCount(std::int32_t* count) = 0;
  virtual HRESULT get_Renderer(IRasterRenderer** renderer) = 0;
  virtual HRESULT putref_Renderer(IRasterRenderer* renderer) = 0;
};
// ILayer, IRasterLayer, ILayerEffects, ILayerDescription, IDataLayer, IGeoDataset, IClone, IPersistStream,
// IXMLSerialize. The raster belongs to the layer: who changes it changes what the layer shows.
inline constexpr CLSID CLSID_RasterLayer = "{0F6E2C71-3B1D-4C55-9A52-7D1E60C2B525}"_guid;
struct IRasterLayerHolder : IUnknown {  // a layer whose data is an inner raster layer
  static constexpr GUID iid = "{7DA80BDC-1295-4DCD-B9E4-B6DBA8456CAF}"_guid;
  virtual HRESULT get_RasterLayer(IRasterLayer** layer) = 0;
};
struct IRasterCatalogLayer : IUnknown {
  static constexpr GUID iid = "{63B8A540-9F2E-4FC9-B322-8051872A43B8}"_guid;
};
struct INetworkLayer : IUnknown {  // on a network dataset
  static constexpr GUID iid = "{17BF54A1-B15A-43E4-9C5F-BB5DD5CD3D47}"_guid;
};

// Layers made of other layers.
struct ILayerHolder : IUnknown {  // layer files keep the layer that it gives in its stead
  static constexpr GUID iid = "{A7597646-0982-4DB1-B110-1E84557CACA1}"_guid;
  virtual HRESULT get_Layer(ILayer** layer) = 0;
};
struct ILayerWrapper : IUnknown {  // stands for an inner layer, whose data is meant
  static constexpr GUID iid = "{0F6E2C71-3B1D-4C55-9A52-7D1E60C2B546}"_guid;
  virtual HRESULT get_InnerLayer(ILayer** layer) = 0;
};
struct IUnwalkedComposite : IUnknown {  // it has a source of its own; its layers are never visited
  static constexpr GUID iid = "{2CEAEB08-168A-4D74-B09A-A2441D9387F7}"_guid;
};
struct IRecordedWholeMarker : IUnknown {  // the same, recorded through its own source
  static constexpr GUID iid = "{D31D4175-791D-42DC-BACA-BA5245B25975}"_guid;
};
struct IClosedComposite : IUnknown {  // the data sources of its layers are left alone
  static constexpr GUID iid = "{50405B5B-D634-4099-98C0-4F139F073BB7}"_guid;
};

// How a layer's data may be exchanged.
struct IHandledLayer : IUnknown {  // ordinary layers: their data can be
  static constexpr GUID iid = "{F46E1188-8275-4BFF-8E55-4291C39B099E}"_guid;
};
struct ILeftAloneLayer : IUnknown {
  static constexpr GUID iid = "{6146F90E-C982-4D94-8CA1-60367A70E45C}"_guid;
};
struct ILeftAloneFeatureClass : IUnknown {  // of a feature class: its layers are left as they are
  static constexpr GUID iid = "{16BDBB71-66D1-4298-BA6A-EA8A4D3D562D}"_guid;
};
struct IReplaceableLayer : IUnknown {  // converted data gets a new layer
  static constexpr GUID iid = "{E0B61CF6-8FDF-4786-ADCA-75B62D1E64ED}"_guid;
};
struct IDatasetObjectSource : IUnknown {  // takes the dataset itself, not its name
  static constexpr GUID iid = "{F4ADBB8D-A0DD-444A-9C4C-E3F73187F961}"_guid;
  virtual HRESULT get_UsesDatasetObject(VARIANT_BOOL* uses) = 0;
  virtual HRESULT putref_Dataset(IUnknown* dataset) = 0;
};
struct IMapAttachment : IUnknown {  // a copy is of no use before it is attached to a map
  static constexpr GUID iid = "{CF22450D-E85E-48DB-9C88-6CCCA8AF755C}"_guid;
  virtual HRESULT Attach(IMap* map, std::int32_t reserved) = 0;
};
struct IReferenceValue : IUnknown {
  static constexpr GUID iid = "{5036CB30-FEF2-4244-82C3-5AFF0C495378}"_guid;
  virtual HRESULT put_ReferenceValue(double value) = 0;
};

// What packages leave out or refuse.
struct ILeavableData
    : IUnknown {  // of a workspace: whether a dataset can stay behind when its map goes offline
  static constexpr GUID iid = "{0F6E2C71-3B1D-4C55-9A52-7D1E60C2B547}"_guid;
  virtual HRESULT get_CanStayBehind(IName* dataset, VARIANT_BOOL* can) = 0;
};
struct INeverPackagedLayer : IUnknown {
  static constexpr GUID iid = "{0F9B7614-D8A3-4236-8945-5815E77AC052}"_guid;
};
struct IRestrictionFlag : IUnknown {
  static constexpr GUID iid = "{68C446C4-0FFB-4DDC-8FF5-2FFEA3F7453E}"_guid;
  virtual HRESULT get_IsRestricted(VARIANT_BOOL* restricted) = 0;
};
struct IRestrictedLayerA : IUnknown {
  static constexpr GUID iid = "{90F4F730-37B9-45F5-8D76-526FB2230D02}"_guid;
  virtual HRESULT get_Source(IUnknown** source) = 0;
  virtual HRESULT get_Restriction(IUnknown** restriction) = 0;  // answers IRestrictionFlag
};
struct IRestrictedLayerB : IUnknown {
  static constexpr GUID iid = "{43519C4B-9A88-4E8E-9681-6B5CA37E5A46}"_guid;
};
struct IRestrictedLayerC : IUnknown {
  static constexpr GUID iid = "{EBD38D72-EF1C-45C6-9F73-4061898EBAC0}"_guid;
};
struct IRuntimeRestrictedLayer : IUnknown {
  static constexpr GUID iid = "{890DB733-1F53-4C78-86CF-8C882A5263EC}"_guid;
};

// Recognised by the class id that it is stored with.
inline constexpr CLSID CLSID_NetworkAnalysisLayer = "{D3719B1E-5D09-4189-8458-00FFE17B952F}"_guid;
inline constexpr CLSID CLSID_ReplacementLayer = "{ADEE4A34-8828-4F02-A113-048DA26D6899}"_guid;

}  // namespace qiro
