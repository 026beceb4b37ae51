// Maps and the documents that hold them.
//
//   auto document = create<IMapDocument>(CLSID_MapDocument);
//   RETURN_IF_FAILED(document->Open(path, L""));
//
// Opening a document opens no data. Its layers find their data as seen from where the document lies: both may
// have gone elsewhere together.
#pragma once

#include "platform/carto/layer.h"

namespace qiro {

struct IEnumLayer : IUnknown {
  static constexpr GUID iid = "{E3E1B5BE-4076-493F-92ED-215B64CCB7A5}"_guid;
  virtual HRESULT Next(ILayer** layer) = 0;  // S_FALSE and null at the end
  virtual HRESULT Reset() = 0;
};

struct IMap : IUnknown {
  static constexpr GUID iid = "{BD7C1A89-80B3-44AA-92B4-693A372C4E51}"_guid;
  virtual HRESULT get_Name(BSTR* name) = 0;
  virtual HRESULT put_Name(const wchar_t* name) = 0;
  virtual HRESULT get_LayerCount(std::int32_t* count) = 0;
  virtual HRESULT get_Layer(std::int32_t index, ILayer** layer) = 0;  // the layer itself
  // With a kind, only layers that answer it; recursive: members of groups too.
  virtual HRESULT get_Layers(const IID* kind, VARIANT_BOOL recursive, IEnumLayer** layers) = 0;
  virtual HRESULT AddLayer(ILayer* layer) = 0;
  virtual HRESULT DeleteLayer(ILayer* layer) = 0;
  virtual HRESULT get_ReferenceScale(double* scale) = 0;
};

struct IMapEdit : IUnknown {
  static constexpr GUID iid = "{0F6E2C71-3B1D-4C55-9A52-7D1E60C2B540}"_guid;
  virtual HRESULT put_ReferenceScale(double scale) = 0;
  virtual HRESULT MoveLayer(ILayer* layer, std::int32_t index) = 0;  // 0: above all others
};

struct IStandaloneTableCollection : IUnknown {
  static constexpr GUID iid = "{713C87B2-5028-4A92-BB67-0BD396AFB6E0}"_guid;
  virtual HRESULT get_Count(std::int32_t* count) = 0;
  virtual HRESULT get_Table(std::int32_t index, IStandaloneTable** table) = 0;
  virtual HRESULT Add(IStandaloneTable* table) = 0;
  virtual HRESULT Remove(IStandaloneTable* table) = 0;
};

// IMap, IMapEdit, IStandaloneTableCollection, IClone, IPersistStream. New layers go below those that are
// there.
inline constexpr CLSID CLSID_Map = "{0F6E2C71-3B1D-4C55-9A52-7D1E60C2B541}"_guid;

// Layout elements of a page.
struct IPageElement : IUnknown {
  static constexpr GUID iid = "{EB6F932D-33F2-436B-95E5-4D9950B1449C}"_guid;
};
struct IElementContainer : IUnknown {
  static constexpr GUID iid = "{7A120347-B46F-4E25-8242-504C37FB9CA5}"_guid;
  virtual HRESULT Reset() = 0;
  virtual HRESULT Next(IPageElement** element) = 0;  // S_FALSE and null at the end
};
struct IElementContainerEdit : IUnknown {
  static constexpr GUID iid = "{0F6E2C71-3B1D-4C55-9A52-7D1E60C2B542}"_guid;
  virtual HRESULT AddElement(IPageElement* element) = 0;
};
// IElementContainer, IElementContainerEdit, IClone, IPersistStream
inline constexpr CLSID CLSID_PageLayout = "{0F6E2C71-3B1D-4C55-9A52-7D1E60C2B543}"_guid;
// A relative path is one from where the document will lie.
struct IPictureElement : IUnknown {  // asked before IFilePathElement
  static constexpr GUID iid = "{731C8F34-B643-4AC0-A761-478ADC7137F4}"_guid;
  virtual HRESULT get_FilePath(BSTR* path) = 0;  // empty for none
  virtual HRESULT put_FilePath(const wchar_t* path) = 0;
};
struct IFilePathElement : IUnknown {
  static constexpr GUID iid = "{1C937589-623A-4E5C-A24A-A23E40F74F54}"_guid;
  virtual HRESULT get_FilePath(BSTR* path) = 0;
  virtual HRESULT put_FilePath(const wchar_t* path) = 0;
};

// IPageElement, IPictureElement, IClone, IPersistStream
inline constexpr CLSID CLSID_PictureElement = "{0F6E2C71-3B1D-4C55-9A52-7D1E60C2B544}"_guid;

struct IMapDocument : IUnknown {
  static constexpr GUID iid = "{55DDCE61-E40F-498B-9F14-4EC52FE22C6D}"_guid;
  virtual HRESULT New(const wchar_t* path) = 0;  // with one map; on disk once it is saved
  virtual HRESULT Open(const wchar_t* path, const wchar_t* password) = 0;
  virtual HRESULT get_DocumentFilename(BSTR* path) = 0;
  virtual HRESULT get_MapCount(std::int32_t* count) = 0;
  virtual HRESULT get_Map(std::int32_t index, IMap** map) = 0;
  virtual HRESULT get_PageLayout(IUnknown** layout) = 0;  // may be null; may answer IElementContainer
  virtual HRESULT Save(VARIANT_BOOL relativePaths, VARIANT_BOOL thumbnail) = 0;
  virtual HRESULT SaveAs(const wchar_t* path, VARIANT_BOOL relativePaths, VARIANT_BOOL thumbnail) = 0;
  virtual HRESULT Close() = 0;
};
struct IMapDocumentEdit : IUnknown {
  static constexpr GUID iid = "{0F6E2C71-3B1D-4C55-9A52-7D1E60C2B545}"_guid;
  virtual HRESULT AddMap(IMap* map) = 0;
  virtual HRESULT DeleteMap(IMap* map) = 0;
};
// Set on a new document, before it opens anything. Ours connect to no data in any case.
struct IPreOpenSetting : IUnknown {
  static constexpr GUID iid = "{70045109-C82F-4650-A3CC-A9096A5DEDC8}"_guid;
  virtual HRESULT put_ConnectsToData(VARIANT_BOOL connects) = 0;
};
// IMapDocument, IMapDocumentEdit, IPreOpenSetting, IDocumentVersion
inline constexpr CLSID CLSID_MapDocument = "{368790FD-AD89-4F5F-B018-A8A14C7969D3}"_guid;

struct IGlobeDocument : IUnknown {
  static constexpr GUID iid = "{27F0B9E0-B3A8-4DE9-A108-EAA756843A75}"_guid;
  virtual HRESULT New(const wchar_t* path) = 0;
  virtual HRESULT Open(const wchar_t* path, const wchar_t* password) = 0;
  virtual HRESULT get_LayerCount(std::int32_t* count) = 0;
  virtual HRESULT get_Layer(std::int32_t index, ILayer** layer) = 0;
  virtual HRESULT AddLayer(ILayer* layer) = 0;
  virtual HRESULT DeleteLayer(ILayer* layer) = 0;
  virtual HRESULT SaveAs(const wchar_t* path, VARIANT_BOOL relativePaths, VARIANT_BOOL thumbnail) = 0;
  virtual HRESULT Close() = 0;
};
// IGlobeDocument, IPreOpenSetting
inline constexpr CLSID CLSID_GlobeDocument = "{DB8466DD-8B04-40AC-B887-B3213BB18D7B}"_guid;

// Points layers and tables at other data. Old texts are replaced inside the paths of their sources.
struct ILayerRepointer : IUnknown {
  static constexpr GUID iid = "{E448A908-20BE-477E-BB03-B948A4B97EBF}"_guid;
  virtual HRESULT Repoint(ILayer* layer, const wchar_t* oldPath, const wchar_t* newPath,
                          VARIANT_BOOL validate) = 0;
};
inline constexpr CLSID CLSID_LayerRepointer = "{E02BC759-8957-489B-8ECB-80F55EF53758}"_guid;

}  // namespace qiro
