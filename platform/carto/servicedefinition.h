// The definition of a map service (".msd") as somebody sees it who only wants to know what it connects to. Its
// maps, layers and tables are those of a map document without a page; here each has lists of connections,
// texts that can be read and changed. Reading them opens no data.
//
//   const auto definition = create<IMapServiceDefinition>(CLSID_MapServiceDefinition);
//   RETURN_IF_FAILED(definition->Open(L"/services/town.msd"));
//   RETURN_IF_FAILED(definition->get_LayerIds(0, layers.out()));
//   RETURN_IF_FAILED(definition->get_Connections(0, layers[0], qiroConnectionsToData, …));
#pragma once

#include "platform/com/array.h"

namespace qiro {

struct IMapDocument;

enum qiroConnectionList : std::int32_t {
  qiroConnectionsToData = 0,  // that is shown: one, or several for a layer of several datasets
  qiroConnectionsOfJoins = 1,
  qiroConnectionsOfRelates = 2,
};

// Maps are told by their places: several may have one name. An item is a layer, also one in a group, or a table.
// A list of connections is three lists of texts (dataconnection.h), where those at one place belong together.
struct IMapServiceDefinition : IUnknown {
  static constexpr GUID iid = "{7A4F0C52-1E6B-4D0B-9C3E-5B8D2F6A7C01}"_guid;
  virtual HRESULT Open(const wchar_t* path) = 0;
  virtual HRESULT putref_Document(IMapDocument* document) = 0;  // one that is open already
  virtual HRESULT Save(VARIANT_BOOL relativePaths) = 0;
  virtual HRESULT SaveAs(const wchar_t* path, VARIANT_BOOL relativePaths) = 0;
  virtual HRESULT Close() = 0;
  virtual HRESULT get_MapNames(IStringArray** names) = 0;
  virtual HRESULT get_LayerIds(std::int32_t map, IStringArray** items) = 0;
  virtual HRESULT get_TableIds(std::int32_t map, IStringArray** items) = 0;
  virtual HRESULT get_Connections(std::int32_t map, const wchar_t* item, qiroConnectionList list,
                                  IStringArray** workspaces, IStringArray** datasets,
                                  IStringArray** kinds) = 0;
};
struct IMapServiceDefinitionEdit : IUnknown {
  static constexpr GUID iid = "{7A4F0C52-1E6B-4D0B-9C3E-5B8D2F6A7C02}"_guid;
  // As many as there were. Nothing changes when data that is newly named is not there.
  virtual HRESULT put_Connections(std::int32_t map, const wchar_t* item, qiroConnectionList list,
                                  IStringArray* workspaces, IStringArray* datasets, IStringArray* kinds) = 0;
};
// IMapServiceDefinition, IMapServiceDefinitionEdit
inline constexpr CLSID CLSID_MapServiceDefinition = "{7A4F0C52-1E6B-4D0B-9C3E-5B8D2F6A7C03}"_guid;

}  // namespace qiro
